/*
 * Checks the meter's arithmetic with allowances small enough to follow by hand. Meters are scoped
 * by blocks, because the destructor is what settles the allowance and the outer meter. An active
 * error log shows which refusals are recorded.
 */
#include "foundation/meter.h"

#include <doctest/doctest.h>

#include "foundation/failure.h"
#include "foundation/progress.h"

TEST_CASE("a page ends with its allowance, and says so once") {
    cmnErrorLog log;
    log.activate();
    cmnAllowance page{1000, 100};
    {
        const cmnMeter meter(page);
        // 60 units at 3 steps per 2 cost 90; the 10 below use up the rest exactly.
        cmnMeter::charge({3, 2}, 60);
        CHECK(cmnMeter::spend(10));
        CHECK_THROWS_WITH_AS(
            cmnMeter::charge(1),
            "cmnMeter::charge: Page is too complex; it takes more work than a page may",
            cmnException);
        CHECK(!cmnMeter::spend(0));
        CHECK_THROWS_AS(cmnMeter::charge(0), cmnException);
    }
    CHECK(log.count() == 1);
    CHECK(cmnMeter::spend(1000));

    cmnAllowance memory{1000, 100'000};
    {
        const cmnMeter meter(memory);
        cmnMeter::promise(300);
        cmnMeter::take(500);
        // 1000 - 300 - (500 + 16) leaves 184, less than the 316 asked for.
        CHECK_THROWS_AS(cmnMeter::hold(300), cmnException);
        cmnMeter::giveBack(500);
    }
    CHECK(memory.memory == 1000);
    CHECK(log.count() == 2);
}

TEST_CASE("a meter counts in the one around it, and a cancel is heard in both") {
    cmnErrorLog log;
    log.activate();
    cmnProgress progress;
    cmnAllowance job{1000, 1000}, page{500, 5000};
    {
        const cmnMeter around(job);
        const cmnMeter counting(progress);
        {
            const cmnMeter meter(page);
            cmnMeter::charge(600);
            cmnMeter::hold(84);
        }
        // 5000 - 600 steps and 500 - (84 + 16) bytes.
        CHECK((page.work == 4400 && page.memory == 400));
        // The job had 1000 steps, so 400 are left.
        CHECK(!cmnMeter::spend(401));
    }
    CHECK(job.work < 0);
    CHECK(log.empty());

    const cmnMeter counting(progress);
    const cmnMeter meter(page);
    progress.cancel();
    CHECK(!cmnMeter::spend(0));
    CHECK_THROWS_WITH_AS(cmnMeter::charge(0), "cmnMeter::charge: Cancel detected", cmnException);
    CHECK(log.empty());
}
