/*
 * Checks that CmmWorkersRun cuts an image into bands only where these cannot disturb each other,
 * that a failing band is reported, and that bands overlap in time. Increment serves as the
 * transform: its calls and rows, summed under a mutex across threads, tell how the image was cut,
 * and its effect on the bytes is compared with that of one direct apply(). Meeting succeeds only
 * if a second thread enters apply() while the first waits there.
 */
#include "color/core/workers.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <set>
#include <thread>

namespace {

// Adds 1 to every byte, and notes how much was done.
struct Increment final : CmmTransform {
    mutable std::mutex mutex;
    mutable uint32_t calls = 0;
    mutable uint32_t rows = 0;
    uint8_t* failingRow = nullptr;

    CmmStatus apply(uint32_t, const CmmPixelBuffer& source,
                    const CmmPixelBuffer& destination) const override {
        const uint32_t height = std::min(source.height, destination.height);
        for (uint32_t y = 0; y < height; y++) {
            for (uint32_t x = 0; x < source.width; x++)
                destination.row(y)[x] = uint8_t(source.row(y)[x] + 1);
        }
        const std::lock_guard lock(mutex);
        calls++;
        rows += height;
        // Found by address, so only the band that holds the row fails, whichever thread has it.
        // Its bytes are already changed by then.
        if (failingRow && source.row(0) <= failingRow && failingRow < source.row(height))
            return CMM_SINGULAR;
        return CMM_OK;
    }
};

CmmPixelBuffer image(uint8_t* data, uint32_t width, uint32_t height, uint64_t stride = 0) {
    CmmPixelBuffer buffer;
    REQUIRE(CmmPixelBufferCreate(buffer,
                                 {.channels = 1,
                                  .width = width,
                                  .height = height,
                                  .sampleBytes = 1,
                                  .rowStride = stride},
                                 data) == CMM_OK);
    return buffer;
}

}  // namespace

TEST_CASE("images are split where their bands cannot meet, with the same result") {
    std::vector<uint8_t> memory(200000);
    uint8_t* const data = memory.data();
    struct Case {
        const char* what;
        CmmPixelBuffer source, destination;
        bool split;
    };
    // 512 x 100 is just the 51200 pixels of CMM_SPLIT_PIXELS. Two such images touch without
    // overlapping when they start 51200 bytes apart, and share a byte at 51199.
    const Case cases[] = {
        {"large", image(data, 512, 100), image(data + 100000, 512, 100), true},
        {"one pixel less", image(data, 51199, 1), image(data + 100000, 51199, 1), false},
        {"adjacent", image(data, 512, 100), image(data + 51200, 512, 100), true},
        {"overlapping by a byte", image(data, 512, 100), image(data + 51199, 512, 100), false},
        {"in place", image(data, 512, 100), image(data, 512, 100), true},
        {"in place, other rows", image(data, 512, 100), image(data, 512, 100, 600), false},
        {"few rows to write", image(data, 512, 100), image(data + 100000, 512, 3), true},
    };
    CmmContext context(4);
    for (const Case& c : cases) {
        CAPTURE(c.what);
        // Bytes 512 apart differ by 2, so a row taken from the wrong place shows.
        for (size_t i = 0; i < memory.size(); i++)
            memory[i] = uint8_t(i * 7 + i / 256);
        std::vector<uint8_t> before = memory;
        Increment increment;
        REQUIRE(CmmWorkersRun(context, increment, c.source, c.destination) == CMM_OK);
        CHECK((increment.calls > 1) == c.split);
        CHECK(increment.rows == std::min(c.source.height, c.destination.height));

        const std::vector<uint8_t> result = memory;
        // The direct call must start from the same bytes, as some cases work in place.
        memory = before;
        REQUIRE(increment.apply(0, c.source, c.destination) == CMM_OK);
        CHECK(memory == result);
    }
}

TEST_CASE("a failure in one band fails the whole call, and the context works on") {
    std::vector<uint8_t> data(512 * 400);
    const CmmPixelBuffer buffer = image(data.data(), 512, 400);
    CmmContext context(99);
    CHECK(context.workers() == CMM_MAX_WORKERS);
    Increment increment;
    // Row 300 opens band 24 of the 32 that 8 workers get: 400 * 24 / 32 = 300.
    increment.failingRow = data.data() + 512 * 300;
    CHECK(CmmWorkersRun(context, increment, buffer, buffer) == CMM_SINGULAR);
    // The failure does not keep the other bands from being done.
    CHECK(increment.rows == 400);
    increment.failingRow = nullptr;
    for (int i = 0; i < 200; i++)
        REQUIRE(CmmWorkersRun(context, increment, buffer, buffer) == CMM_OK);
    CHECK(increment.rows == 201 * 400);
    // One failed call and 200 good ones add 201 to each byte, which started at 0.
    CHECK(std::count(data.begin(), data.end(), uint8_t(201)) == 512 * 400);
}

TEST_CASE("bands are worked on at the same time") {
    // Whoever comes first waits for another.
    struct Meeting final : CmmTransform {
        mutable std::mutex mutex;
        mutable std::condition_variable come;
        mutable std::set<std::thread::id> threads;

        CmmStatus apply(uint32_t, const CmmPixelBuffer&, const CmmPixelBuffer&) const override {
            std::unique_lock lock(mutex);
            threads.insert(std::this_thread::get_id());
            come.notify_all();
            const auto hasMet = [this] { return threads.size() > 1; };
            // Waiting gives up the lock, so another thread can enter. Were the bands done one
            // after the other, the first would time out and return CMM_SINGULAR. Ids stay in the
            // set, so later bands do not wait.
            return come.wait_for(lock, std::chrono::minutes(1), hasMet) ? CMM_OK : CMM_SINGULAR;
        }
    } meeting;
    std::vector<uint8_t> data(512 * 400);
    const CmmPixelBuffer buffer = image(data.data(), 512, 400);
    CmmContext context(2);
    CHECK(CmmWorkersRun(context, meeting, buffer, buffer) == CMM_OK);
}
