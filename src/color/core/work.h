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

// In steps, for one of each. Functors of plug-in models have theirs in their tables.
namespace CmmCost {
constexpr uint64_t gridNode = 400;  // sampled, for all stages that don't count their own
// Fits.
constexpr uint64_t matrixEntry = 40;     // of a linear system
constexpr uint64_t matrixProducts = 14;  // of those entries, for one step
constexpr uint64_t designEntry = 1000;   // of a system with more equations than unknowns
constexpr uint64_t fittedValue = 10;     // tried
constexpr uint64_t sampleValues = 2;     // that a smooth function passes, for one step
// Gamuts.
constexpr uint64_t tetrahedron = 300;  // built
constexpr uint64_t shape = 10;         // an extent, tetrahedron or triangle that a search looks at
constexpr uint64_t lookup = 500;       // besides its searches, with what is done with the result
// Plug-in models.
constexpr uint64_t functor = 10;
constexpr uint64_t movedValues = 8;  // past a functor that does not take them, for one step
constexpr uint64_t curve = 40;       // evaluated
constexpr uint64_t curvePoint = 200;
// Documents.
constexpr uint64_t xmlNode = 500;
constexpr uint64_t xmlByte = 2;
}  // namespace CmmCost
