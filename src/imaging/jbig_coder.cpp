// The code of a stripe is a number within an interval that every decision narrows: to its lower
// part for the value that is the more probable one in the decision's context, to its upper part for
// the other. Whenever the interval has become less than half of its greatest size, it is doubled
// until it no longer is, the context's estimate moves on, and the upper bits of the interval's base
// leave as bytes. Those may still get a carry, so the last one that is not 0xFF and all behind it
// wait. A byte 0xFF is followed by 0, which tells it from the start of a marker.
#include "imaging/jbig_coder.h"

#include <bit>

namespace {

constexpr uint32_t kMostEmptyAnswers = 16;

// The base is 0000 cbbb bbbb bsss xxxx xxxx xxxx xxxx: carry, next byte, spacer, fraction.
constexpr uint32_t kByteShift = 19;
constexpr uint32_t kCarry = 1u << 27;

struct State {
    uint16_t lessProbableSize;
    uint8_t afterLessProbable;
    uint8_t afterMoreProbable;
    uint8_t swaps;  // the less probable value becomes the more probable one when it comes
};

// T.82, table 24.
constexpr State kStates[113] = {
    {0x5A1D, 1, 1, 1},     {0x2586, 14, 2, 0},    {0x1114, 16, 3, 0},    {0x080B, 18, 4, 0},
    {0x03D8, 20, 5, 0},    {0x01DA, 23, 6, 0},    {0x00E5, 25, 7, 0},    {0x006F, 28, 8, 0},
    {0x0036, 30, 9, 0},    {0x001A, 33, 10, 0},   {0x000D, 35, 11, 0},   {0x0006, 9, 12, 0},
    {0x0003, 10, 13, 0},   {0x0001, 12, 13, 0},   {0x5A7F, 15, 15, 1},   {0x3F25, 36, 16, 0},
    {0x2CF2, 38, 17, 0},   {0x207C, 39, 18, 0},   {0x17B9, 40, 19, 0},   {0x1182, 42, 20, 0},
    {0x0CEF, 43, 21, 0},   {0x09A1, 45, 22, 0},   {0x072F, 46, 23, 0},   {0x055C, 48, 24, 0},
    {0x0406, 49, 25, 0},   {0x0303, 51, 26, 0},   {0x0240, 52, 27, 0},   {0x01B1, 54, 28, 0},
    {0x0144, 56, 29, 0},   {0x00F5, 57, 30, 0},   {0x00B7, 59, 31, 0},   {0x008A, 60, 32, 0},
    {0x0068, 62, 33, 0},   {0x004E, 63, 34, 0},   {0x003B, 32, 35, 0},   {0x002C, 33, 9, 0},
    {0x5AE1, 37, 37, 1},   {0x484C, 64, 38, 0},   {0x3A0D, 65, 39, 0},   {0x2EF1, 67, 40, 0},
    {0x261F, 68, 41, 0},   {0x1F33, 69, 42, 0},   {0x19A8, 70, 43, 0},   {0x1518, 72, 44, 0},
    {0x1177, 73, 45, 0},   {0x0E74, 74, 46, 0},   {0x0BFB, 75, 47, 0},   {0x09F8, 77, 48, 0},
    {0x0861, 78, 49, 0},   {0x0706, 79, 50, 0},   {0x05CD, 48, 51, 0},   {0x04DE, 50, 52, 0},
    {0x040F, 50, 53, 0},   {0x0363, 51, 54, 0},   {0x02D4, 52, 55, 0},   {0x025C, 53, 56, 0},
    {0x01F8, 54, 57, 0},   {0x01A4, 55, 58, 0},   {0x0160, 56, 59, 0},   {0x0125, 57, 60, 0},
    {0x00F6, 58, 61, 0},   {0x00CB, 59, 62, 0},   {0x00AB, 61, 63, 0},   {0x008F, 61, 32, 0},
    {0x5B12, 65, 65, 1},   {0x4D04, 80, 66, 0},   {0x412C, 81, 67, 0},   {0x37D8, 82, 68, 0},
    {0x2FE8, 83, 69, 0},   {0x293C, 84, 70, 0},   {0x2379, 86, 71, 0},   {0x1EDF, 87, 72, 0},
    {0x1AA9, 87, 73, 0},   {0x174E, 72, 74, 0},   {0x1424, 72, 75, 0},   {0x119C, 74, 76, 0},
    {0x0F6B, 74, 77, 0},   {0x0D51, 75, 78, 0},   {0x0BB6, 77, 79, 0},   {0x0A40, 77, 48, 0},
    {0x5832, 80, 81, 1},   {0x4D1C, 88, 82, 0},   {0x438E, 89, 83, 0},   {0x3BDD, 90, 84, 0},
    {0x34EE, 91, 85, 0},   {0x2EAE, 92, 86, 0},   {0x299A, 93, 87, 0},   {0x2516, 86, 71, 0},
    {0x5570, 88, 89, 1},   {0x4CA9, 95, 90, 0},   {0x44D9, 96, 91, 0},   {0x3E22, 97, 92, 0},
    {0x3824, 99, 93, 0},   {0x32B4, 99, 94, 0},   {0x2E17, 93, 86, 0},   {0x56A8, 95, 96, 1},
    {0x4F46, 101, 97, 0},  {0x47E5, 102, 98, 0},  {0x41CF, 103, 99, 0},  {0x3C3D, 104, 100, 0},
    {0x375E, 99, 93, 0},   {0x5231, 105, 102, 0}, {0x4C0F, 106, 103, 0}, {0x4639, 107, 104, 0},
    {0x415E, 103, 99, 0},  {0x5627, 105, 106, 1}, {0x50E7, 108, 107, 0}, {0x4B85, 109, 103, 0},
    {0x5597, 110, 109, 0}, {0x504F, 111, 107, 0}, {0x5A10, 110, 111, 1}, {0x5522, 112, 109, 0},
    {0x59EB, 112, 111, 1},
};

}  // namespace

// ---- Output

void JbigOutput::write(std::span<const uint8_t> bytes) {
    for (const uint8_t byte : bytes)
        put(byte);
    if (used_ == size_)
        renew();
}

void JbigOutput::flush() {
    if (buffer_)
        callback_(user_, &buffer_, &used_);
    dropBuffer();
}

void JbigOutput::dropBuffer() {
    buffer_ = nullptr;
    size_ = used_ = 0;
}

// Requires a full buffer, or none.
bool JbigOutput::renew() {
    used_ = 0;
    for (uint32_t answers = 0; answers < kMostEmptyAnswers && !hasFailed_; ++answers) {
        callback_(user_, &buffer_, &size_);
        if (buffer_ && size_ != 0)
            return true;
        size_ = 0;
    }
    dropBuffer();
    hasFailed_ = true;
    return false;
}

// ---- Coder

void JbigCoder::forget() {
    estimates_.fill({kStates[0].lessProbableSize, 0, 0});
}

void JbigCoder::begin() {
    interval_ = 2 * kLeastInterval;
    base_ = 0;
    freeBits_ = 11;
    pendingOnes_ = 0;
    hasPending_ = false;
}

// The more probable value only takes a constant off the interval until that is too small.
void JbigCoder::codeRun(JbigDecision decision, uint32_t count) {
    const Estimate& estimate = estimates_[decision.context];
    for (; count > 0; --count) {
        if (decision.pixel == estimate.moreProbable) {
            const uint32_t spare = interval_ - kLeastInterval, step = estimate.lessProbableSize;
            const uint32_t plain = uint64_t{count} * step <= spare ? count : spare / step;
            interval_ -= plain * step;
            count -= plain;
            if (count == 0)
                return;
        }
        code(decision);
    }
}

// Takes the size of the interval's lower part, and gives the interval after the decision.
uint32_t JbigCoder::adapt(uint32_t interval, JbigDecision decision) {
    Estimate& estimate = estimates_[decision.context];
    const State& state = kStates[estimate.state];
    const bool isExpected = decision.pixel == estimate.moreProbable;
    // Where the lower part is the smaller one, the two values exchange their parts.
    if (isExpected == (interval < state.lessProbableSize)) {
        base_ += interval;
        interval = state.lessProbableSize;
    }
    estimate.state = isExpected ? state.afterMoreProbable : state.afterLessProbable;
    estimate.moreProbable ^= isExpected ? 0 : state.swaps;
    estimate.lessProbableSize = kStates[estimate.state].lessProbableSize;

    const uint32_t doublings = std::countl_zero(interval) - std::countl_zero(kLeastInterval);
    uint32_t shifts = doublings;
    while (shifts >= freeBits_) {
        shifts -= freeBits_;
        base_ <<= freeBits_;
        byteOut();
    }
    base_ <<= shifts;
    freeBits_ -= shifts;
    return interval << doublings;
}

void JbigCoder::byteOut() {
    const uint32_t byte = base_ >> kByteShift;
    if (byte == 0xFF) {
        ++pendingOnes_;
    } else {
        releasePending(base_ >= kCarry);
        pending_ = static_cast<uint8_t>(byte);
        hasPending_ = true;
    }
    base_ &= (1u << kByteShift) - 1;
    freeBits_ = 8;
}

void JbigCoder::releasePending(bool carry) {
    if (hasPending_)
        putStuffed(static_cast<uint8_t>(pending_ + carry));
    for (; pendingOnes_ > 0; --pendingOnes_)
        putStuffed(carry ? 0x00 : 0xFF);
}

void JbigCoder::putStuffed(uint8_t byte) {
    output_.put(byte);
    if (byte == 0xFF)
        output_.put(0);
}

// Takes the number of the interval that ends in most zeros; decoders supply those themselves.
void JbigCoder::end() {
    const uint32_t round = (base_ + interval_ - 1) & 0xFFFF0000;
    const uint32_t code = (round < base_ ? round + kLeastInterval : round) << freeBits_;
    const auto first = static_cast<uint8_t>(code >> kByteShift);
    const auto second = static_cast<uint8_t>(code >> (kByteShift - 8));
    const bool carry = code >= kCarry, hasMore = first != 0 || second != 0;
    if (carry && !hasMore)
        pendingOnes_ = 0;
    releasePending(carry);
    if (hasMore)
        putStuffed(first);
    if (second != 0)
        putStuffed(second);
}
