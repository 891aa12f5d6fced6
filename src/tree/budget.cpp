// A few kilobytes of markup can ask for any amount of work: every use of a resource is a copy, and
// dashes, curves, strips and tiles are made by the million from a few numbers. The budget in force
// is the thread's, like its error log, since the copies are made by constructors that know no
// walker.
//
// The figures keep a page of a file below 100 KB within 1 GB and about ten seconds.

#include "tree/budget.h"

#include <algorithm>
#include <utility>

#include "foundation/failure.h"
#include "foundation/progress.h"

namespace {

constexpr uint64_t kMost = uint64_t{1} << 56;  // of one charge: sums stay in range
constexpr uint64_t kBlockOverhead = 16;        // bytes
constexpr uint64_t kBlockSteps = 40;
constexpr uint64_t kBytesPerStep = 2;  // of fresh memory

thread_local xamlBudget* active = nullptr;

int64_t limited(uint64_t amount) {
    return static_cast<int64_t>(std::min(amount, kMost));
}

xamlAllowance forBytes(uint64_t storedBytes, xamlAllowance base, xamlAllowance perByte) {
    const auto bytes = static_cast<int64_t>(std::min<uint64_t>(storedBytes, UINT32_MAX));
    return {base.memory + bytes * perByte.memory, base.work + bytes * perByte.work};
}

}  // namespace

xamlAllowance xamlAllowance::ofMarkup(uint64_t storedBytes) {
    return forBytes(storedBytes, {512 << 20, 5'000'000'000}, {500, 20'000});
}

xamlAllowance xamlAllowance::ofDictionary(uint64_t storedBytes) {
    return forBytes(storedBytes, {4 << 20, 50'000'000}, {2000, 20'000});
}

xamlBudget::xamlBudget(xamlAllowance& allowance, const cmnProgress* progress, double scale)
    : allowance_(allowance),
      progress_(progress),
      outer_(active),
      scale_(scale),
      work_(static_cast<int64_t>(
          std::min(static_cast<double>(allowance.work) * scale, double{kMost}))) {
    active = this;
}

xamlBudget::~xamlBudget() {
    allowance_.memory += promised_;
    allowance_.work = static_cast<int64_t>(static_cast<double>(work_) / scale_);
    active = outer_;
}

void xamlBudget::charge(uint64_t steps) {
    if (xamlBudget* const budget = active)
        budget->spend(steps);
}

void xamlBudget::take(uint64_t bytes) {
    if (xamlBudget* const budget = active) {
        budget->hold(bytes + kBlockOverhead);
        budget->spend(kBlockSteps + bytes / kBytesPerStep);
    }
}

void xamlBudget::giveBack(uint64_t bytes) noexcept {
    if (xamlBudget* const budget = active)
        budget->allowance_.memory += limited(bytes + kBlockOverhead);
}

void xamlBudget::promise(uint64_t bytes) {
    if (xamlBudget* const budget = active) {
        budget->hold(bytes);
        budget->promised_ += limited(bytes);
    }
}

uint64_t xamlBudget::memoryLeft() noexcept {
    return active ? static_cast<uint64_t>(active->allowance_.memory) : kMost;
}

void xamlBudget::spend(uint64_t steps) {
    if (progress_ && progress_->cancelled())
        throw cmnException("xamlBudget::charge", "Cancel detected");
    if (limited(steps) > work_)
        refuse("Page is too complex; it takes more work than a page may");
    work_ -= limited(steps);
}

void xamlBudget::hold(uint64_t bytes) {
    if (limited(bytes) > allowance_.memory)
        refuse("Page is too complex; it takes more memory than a page may");
    allowance_.memory -= limited(bytes);
}

void xamlBudget::refuse(const char* message) {
    constexpr const char* location = "xamlBudget::charge";
    if (!std::exchange(refused_, true))
        cmnErrorLog::Add(5, 1, cmnRecord, location, message);
    throw cmnException(location, message);
}
