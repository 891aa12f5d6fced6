#pragma once

#include <algorithm>
#include <cstdint>

// How long a font may keep the engine busy, in operators or steps of like cost. One task, a glyph
// or the preparation of a size, gets milliseconds. But a document may ask for thousands of tasks:
// so what each takes beyond the usual is counted, and once a font has had enough, its tasks get
// the usual and no more.

struct FzenWorkAccount {
    static constexpr std::int32_t mostWork = 1'000'000;
    static constexpr std::int64_t mostExcess = 16 * std::int64_t{mostWork};

    std::int64_t excess;

    bool isSpent() const { return excess > mostExcess; }
};

// Lives as long as one task. Fills `left`, which the task counts down, and charges the account
// however the task ends.
class FzenWorkAllowance {
  public:
    FzenWorkAllowance(FzenWorkAccount& account, std::int32_t usual, std::int32_t& left)
        : account_(account), left_(left) {
        left = account.isSpent() ? usual : FzenWorkAccount::mostWork;
        leftAfterUsual_ = left - usual;
    }
    ~FzenWorkAllowance() { account_.excess += std::max(0, leftAfterUsual_ - left_); }

    FzenWorkAllowance(const FzenWorkAllowance&) = delete;
    FzenWorkAllowance& operator=(const FzenWorkAllowance&) = delete;

  private:
    FzenWorkAccount& account_;
    const std::int32_t& left_;
    std::int32_t leftAfterUsual_;
};
