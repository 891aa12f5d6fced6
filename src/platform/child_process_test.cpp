/*
 * Starts real child processes and looks at what passes between them and the test: answers and
 * shared memory do, ordinary memory and signal handlers' work don't. Each case calls start() once
 * and then run() for one step at a time; a run() that fails is the end of that child's use.
 */
#include "platform/child_process.h"

#include <doctest/doctest.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdlib>

namespace {

struct Count {
    uint8_t* shared;
    int32_t steps = 0;

    static int32_t step(void* self) {
        Count& count = *static_cast<Count*>(self);
        // The third step crashes the child, after two that show its count going on.
        if (++count.steps == 3)
            std::abort();
        *count.shared = static_cast<uint8_t>(count.steps * 10);
        return count.steps;
    }
};

}  // namespace

TEST_CASE("A child keeps its memory from step to step, and takes nobody along when it crashes") {
    platformSharedMemory memory(1);
    Count count{memory.data()};
    platformChildProcess child;
    CHECK(child.run() < 0);  // there is none yet
    REQUIRE(child.start(Count::step, &count) == ERROR_SUCCESS);
    CHECK(child.run() == 1);
    CHECK(child.run() == 2);
    CHECK(*memory.data() == 20);
    // The steps counted in the child's copy of this object, made when it was started.
    CHECK(count.steps == 0);
    CHECK(child.run() < 0);
    // The first failure is the crash itself, seen as a closed socket instead of an answer; this
    // one finds nobody to send the request to.
    CHECK(child.run() < 0);
}

TEST_CASE("No signal that this process handles disturbs a child") {
    static std::atomic<int> heard = 0;
    const auto former = std::signal(SIGUSR1, [](int) { ++heard; });
    platformChildProcess child;
    const auto step = [](void*) -> int32_t {
        // The child has this signal blocked, so it stays pending, the inherited handler doesn't
        // run and the answer is 0.
        raise(SIGUSR1);
        return heard;
    };
    REQUIRE(child.start(step, nullptr) == ERROR_SUCCESS);
    CHECK(child.run() == 0);
    raise(SIGUSR1);
    CHECK(heard == 1);  // this process still does
    std::signal(SIGUSR1, former);
}

TEST_CASE("Nobody waits for a child whose step is no longer wanted") {
    platformChildProcess child;
    REQUIRE(child.start([](void*) -> int32_t { return pause(); }, nullptr) == ERROR_SUCCESS);
    int asked = 0;
    // run() asks after each wait of 50 milliseconds without an answer, so the second question ends
    // it after about a tenth of a second. The step itself would never return.
    CHECK(child.run([&] { return ++asked == 2; }) < 0);
    CHECK(asked == 2);
}
