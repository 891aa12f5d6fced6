#include "platform/thread.h"

#include <doctest/doctest.h>

#include <atomic>

TEST_CASE("Manual events let everybody through, automatic ones a single waiter") {
    platformEvent manual(true, true);
    CHECK(manual.wait(0));
    CHECK(manual.wait(0));
    manual.reset();
    CHECK_FALSE(manual.wait(1));

    platformEvent automatic(false, true);
    CHECK(automatic.wait(0));
    CHECK_FALSE(automatic.wait(0));
}

TEST_CASE("Two threads hand work over by events") {
    platformEvent ask(false), answer(false);
    int value = 0;
    platformThread thread;
    REQUIRE(thread.start([&] {
        while (ask.wait() && value >= 0) {
            value *= 2;
            answer.set();
        }
    }));
    CHECK_FALSE(thread.start([] {}));
    int wrong = 0;
    for (int i = 0; i < 1000; ++i) {
        value = i;
        ask.set();
        answer.wait();
        wrong += value != 2 * i;
    }
    CHECK(wrong == 0);
    CHECK_FALSE(thread.wait(0));
    value = -1;
    ask.set();
    CHECK(thread.wait(platformEvent::forever));
    thread.join();
    CHECK(thread.start([] {}));
}

TEST_CASE("A thread gets the stack it asks for") {
    constexpr size_t size = 64 << 20;
    std::atomic<uint32_t> sum = 0;
    platformThread thread;
    REQUIRE(thread.start(
        [&] {
            volatile char area[size * 3 / 4];
            for (size_t at = 0; at < sizeof area; at += 4096)
                area[at] = 1;
            sum = uint32_t(area[0]) + uint32_t(area[4096 * 1000]);
        },
        size));
    thread.join();
    CHECK(sum == 2);
}
