#pragma once

#include <atomic>
#include <cstdint>

// One for each job: carries the cancel request to every component that works on the job. Each tests
// it between steps and ends its work when it is set. Once set it stays set. Any thread may call.
class cmnProgress {
  public:
    virtual ~cmnProgress() = default;
    // Called at job begin (0), document begin (1) and each page delivery (2).
    virtual void step(uint32_t) {}

    void cancel() noexcept { flags_.fetch_or(cancelBit); }
    bool cancelled() const noexcept { return flags_.load(std::memory_order_relaxed) & cancelBit; }

  private:
    static constexpr uint32_t cancelBit = 1;
    std::atomic<uint32_t> flags_{0};
};

// The pipeline filter's progress object.
class cmnProgressPipeline : public cmnProgress {};
