// A few kilobytes can ask for any amount of work: every use of a resource is a copy, dashes,
// curves, strips and tiles are made by the million from a few numbers, and small streams unpack to
// vast ones. The meter in force is the thread's, like its error log, since the work is done by
// constructors, decoders and engines that know no page.
//
// The base allowance of a page is 50 seconds of steps, and a step takes 0.4 to 2.4 nanoseconds
// (bench/meter prints them). So whatever would be done within 20 seconds is printed, and what is
// refused has taken two minutes at most.

#include "foundation/meter.h"

#include <algorithm>
#include <utility>

#include "foundation/failure.h"
#include "foundation/progress.h"

namespace {

constexpr uint64_t kMost = uint64_t{1} << 56;             // of one charge: sums stay in range
constexpr uint64_t kBlockOverhead = 16;                   // bytes
constexpr cmnAllowance kBase{512 << 20, 50'000'000'000};  // of a page
constexpr cmnAllowance kPerByte{500, 20'000};             // that it takes in the archive
constexpr cmnAllowance kEndless{int64_t{1} << 62, int64_t{1} << 62};

thread_local cmnMeter* active = nullptr;

int64_t limited(uint64_t amount) {
    return static_cast<int64_t>(std::min(amount, kMost));
}

cmnAllowance forBytes(uint64_t storedBytes, cmnAllowance base, cmnAllowance perByte) {
    const auto bytes = static_cast<int64_t>(std::min<uint64_t>(storedBytes, UINT32_MAX));
    return {base.memory + bytes * perByte.memory, base.work + bytes * perByte.work};
}

cmnAllowance smaller(const cmnAllowance& a, const cmnAllowance& b) {
    return {std::min(a.memory, b.memory), std::min(a.work, b.work)};
}

}  // namespace

cmnAllowance cmnAllowance::ofPage(uint64_t storedBytes) {
    return forBytes(storedBytes, kBase, kPerByte);
}

cmnAllowance cmnAllowance::ofResources(uint64_t storedBytes) {
    return forBytes(storedBytes, {0, 0}, kPerByte);
}

cmnAllowance cmnAllowance::ofPaper(uint64_t squareInches) {
    constexpr int64_t a3 = 194, most = 100 * a3;
    const int64_t more = static_cast<int64_t>(std::min<uint64_t>(squareInches, most)) - a3;
    if (more <= 0)
        return {0, 0};
    return {kBase.memory / a3 * more, kBase.work / a3 * more};
}

cmnAllowance cmnAllowance::ofDictionary(uint64_t storedBytes) {
    return forBytes(storedBytes, {4 << 20, 500'000'000}, {2000, 20'000});
}

cmnMeter::cmnMeter(const cmnProgress& progress) : cmnMeter(nullptr, &progress) {}

cmnMeter::cmnMeter(cmnAllowance& allowance)
    : cmnMeter(&allowance, active ? active->progress_ : nullptr) {}

cmnMeter::cmnMeter(cmnAllowance* allowance, const cmnProgress* progress)
    : outer_(active),
      progress_(progress),
      allowance_(allowance),
      given_(smaller(allowance ? *allowance : kEndless, outer_ ? outer_->left_ : kEndless)),
      left_(given_) {
    active = this;
}

cmnMeter::~cmnMeter() {
    const cmnAllowance used{given_.memory - left_.memory - promised_, given_.work - left_.work};
    if (allowance_)
        *allowance_ -= used;
    if (outer_)
        outer_->left_ -= used;
    active = outer_;
}

bool cmnMeter::spend(uint64_t steps) noexcept {
    return !active || !active->isStopped(steps);
}

bool cmnMeter::isInForce() noexcept {
    return active;
}

void cmnMeter::charge(uint64_t steps) {
    if (spend(steps))
        return;
    if (active->progress_ && active->progress_->cancelled())
        throw cmnException("cmnMeter::charge", "Cancel detected");
    active->refuse("Page is too complex; it takes more work than a page may");
}

void cmnMeter::take(uint64_t bytes) {
    hold(bytes);
    charge(cmnCost::block.steps + cmnCost::freshBytes.of(bytes));
}

void cmnMeter::hold(uint64_t bytes) {
    if (active)
        active->need(bytes + kBlockOverhead);
}

void cmnMeter::giveBack(uint64_t bytes) noexcept {
    if (active)
        active->left_.memory += limited(bytes + kBlockOverhead);
}

void cmnMeter::promise(uint64_t bytes) {
    if (active) {
        active->need(bytes);
        active->promised_ += limited(bytes);
    }
}

uint64_t cmnMeter::memoryLeft() noexcept {
    return active ? static_cast<uint64_t>(std::max<int64_t>(active->left_.memory, 0)) : kMost;
}

// A page that has used up its work stays stopped: its allowance is below zero then.
bool cmnMeter::isStopped(uint64_t steps) noexcept {
    if (progress_ && progress_->cancelled())
        return true;
    if (limited(steps) <= left_.work) {
        left_.work -= limited(steps);
        return false;
    }
    left_.work = -1;
    return true;
}

void cmnMeter::need(uint64_t bytes) {
    if (limited(bytes) > left_.memory)
        refuse("Page is too complex; it takes more memory than a page may");
    left_.memory -= limited(bytes);
}

void cmnMeter::refuse(const char* message) {
    constexpr const char* location = "cmnMeter::charge";
    left_.work = -1;
    if (!std::exchange(refused_, true))
        cmnErrorLog::Add(cmnAboutContent, cmnInvalid, cmnRecord, location, message);
    throw cmnException(location, message).recorded();
}
