// How long the engine takes is up to the data that it gets. It therefore counts what it does, in
// steps of about a nanosecond of one core, and tells them to whoever has called it.
#pragma once

#include <atomic>
#include <cstdint>

// Follows the work that is done for a caller.
struct CmmMeter {
    // Takes the steps since the last call and answers whether to go on; if not, the engine ends
    // with CMM_STOPPED. Only called on the thread that has called the engine. Null: nobody counts,
    // and the engine stops by itself after CMM_MAX_STEPS.
    bool (*spend)(void* caller, uint64_t steps) = nullptr;
    void* caller = nullptr;
};

constexpr uint64_t CMM_MAX_STEPS = 30'000'000'000;

// While one exists, the meter is told of all steps of this thread, and of those that help it
// (core/workers.h). Within another one it does nothing.
class CmmWork {
  public:
    explicit CmmWork(const CmmMeter& meter = {});
    ~CmmWork();
    CmmWork(const CmmWork&) = delete;
    CmmWork& operator=(const CmmWork&) = delete;

    // That of this thread; null when nobody follows it.
    static CmmWork* current();
    // Tells the meter at once. False when it wants no more, and always from then on.
    static bool goesOn() noexcept;

    // While one exists, this thread helps with the work, which may be null.
    class Share {
      public:
        explicit Share(CmmWork* work);
        ~Share();
        Share(const Share&) = delete;
        Share& operator=(const Share&) = delete;
    };

  private:
    bool take(uint64_t steps) noexcept;

    const CmmMeter meter_;
    const bool outermost_;
    uint64_t unmetered_ = 0;            // steps, without a meter
    std::atomic<uint64_t> others_ = 0;  // steps of helping threads that the meter has to hear of
    std::atomic<bool> stopped_ = false;
};

// What a thread has done since it last told its work of it.
struct CmmThreadSteps {
    uint64_t taken = 0;
    uint64_t due = UINT64_MAX;
    CmmWork* work = nullptr;
    bool helps = false;
};
inline thread_local constinit CmmThreadSteps CmmOwnSteps;

// Throws CmmStopped once the caller wants no more.
void CmmTellSteps();

// Counts work of this thread, before it is done. Requires a guard around it, as memory does.
inline void CmmSpend(uint64_t steps) {
    CmmThreadSteps& own = CmmOwnSteps;
    if ((own.taken += steps) >= own.due)
        CmmTellSteps();
}
