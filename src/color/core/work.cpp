/*
 * Gathers the steps that each thread counts for itself and passes them on in batches. Once a
 * thread's count is due, CmmTellSteps has goesOn empty it into take, which asks the meter or,
 * without one, compares with the limit.
 */
#include "color/core/work.h"

#include <utility>

#include "color/core/object.h"

namespace {

// Few enough for a cancel to be heard at once.
constexpr uint64_t kTellAfter = 4'000'000;

}  // namespace

CmmWork::CmmWork(const CmmMeter& meter) : meter_(meter), outermost_(!CmmOwnSteps.work) {
    if (outermost_)
        CmmOwnSteps = {.due = kTellAfter, .work = this};
}

CmmWork::~CmmWork() {
    if (!outermost_)
        return;
    // Tells the steps still uncounted, so it has to come before the record is cleared.
    goesOn();
    CmmOwnSteps = {};
}

CmmWork* CmmWork::current() {
    return CmmOwnSteps.work;
}

bool CmmWork::goesOn() noexcept {
    CmmThreadSteps& own = CmmOwnSteps;
    return !own.work || own.work->take(std::exchange(own.taken, 0));
}

bool CmmWork::take(uint64_t steps) noexcept {
    // Helpers leave their steps in others_ for the owner's next call, as the meter may be called
    // on its thread alone.
    if (CmmOwnSteps.helps) {
        others_ += steps;
        return !stopped_;
    }
    steps += others_.exchange(0);
    // After a stop the meter is not asked again.
    if (!stopped_) {
        stopped_ = meter_.spend ? !meter_.spend(meter_.caller, steps)
                                : (unmetered_ += steps) > CMM_MAX_STEPS;
    }
    return !stopped_;
}

CmmWork::Share::Share(CmmWork* work) {
    if (work)
        CmmOwnSteps = {.due = kTellAfter, .work = work, .helps = true};
}

CmmWork::Share::~Share() {
    CmmWork::goesOn();
    CmmOwnSteps = {};
}

void CmmTellSteps() {
    if (!CmmWork::goesOn())
        throw CmmStopped();
}
