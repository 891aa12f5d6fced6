/*
 * Checks how steps spent inside the parts of CmmWorkersShare and CmmWorkersForEach reach the meter
 * of the calling thread, and how a limit comes back as CMM_STOPPED. Two cases run the sharing
 * calls under a TestMeter; the last spends steps under CmmGuard alone, where CMM_MAX_STEPS is the
 * limit.
 */
#include "color/core/work.h"

#include <atomic>

#include "color/core/test_meter.h"
#include "color/core/workers.h"

TEST_CASE("the caller hears of all threads' steps, and can end them") {
    const auto work = [](uint32_t) {
        for (int i = 0; i < 100; i++)
            CmmSpend(1'000'000);
        return CMM_OK;
    };
    TestMeter whole;
    CHECK(whole.run([&] { return CmmWorkersShare(64, work); }) == CMM_OK);
    // 64 parts of 100 times 1,000,000 steps, more than 32 bits can count.
    CHECK(whole.steps == 6'400'000'000);

    TestMeter half{.most = whole.steps / 2};
    CHECK(half.run([&] { return CmmWorkersShare(64, work); }) == CMM_STOPPED);

    TestMeter none{.most = 0};
    CHECK(none.run([&] {
        CmmWorkersForEach(64, [&](uint32_t part) { (void)work(part); });
        return CMM_OK;
    }) == CMM_STOPPED);
}

TEST_CASE("a caller that waits for another thread can end its work") {
    // On one core no thread is started, so the caller would wait for itself forever.
    if (CmmCoreCount() == 1)
        return;
    TestMeter caller{.most = 50'000'000};
    std::atomic<bool> helped = false;
    const auto work = [&](uint32_t) {
        if (std::this_thread::get_id() == caller.thread) {
            // The caller spends nothing here, so the stop has to come from the other thread's
            // steps.
            helped.wait(false);
            return CMM_OK;
        }
        helped = true;
        helped.notify_one();
        for (uint32_t i = 0; i < UINT32_MAX; i++)
            CmmSpend(1'000'000);
        return CMM_OK;
    };
    CHECK(caller.run([&] { return CmmWorkersShare(2, work); }) == CMM_STOPPED);
}

TEST_CASE("without a meter the engine has a limit of its own, for each call") {
    const auto spend = [](uint64_t steps) {
        return CmmGuard([&] {
            const CmmWork outer, inner;
            CmmSpend(steps);
            return CMM_OK;
        });
    };
    CHECK(spend(CMM_MAX_STEPS) == CMM_OK);
    CHECK(spend(CMM_MAX_STEPS) == CMM_OK);
    CHECK(spend(CMM_MAX_STEPS + 1) == CMM_STOPPED);
    CmmSpend(CMM_MAX_STEPS + 1);  // nobody follows it
}
