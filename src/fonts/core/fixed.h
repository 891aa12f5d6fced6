#pragma once

#include <cstdint>

// Fixed-point arithmetic on magnitudes: halves round away from zero, results saturate to
// +-0x7FFFFFFF, and the results for a value and its negative are exact negatives. `bits` is the
// number of fraction bits: 16 for scales, 6 for device units, 14 and 30 for unit vectors.

namespace fzenFixed {

constexpr std::uint32_t magnitude(std::int32_t value) {
    return value < 0 ? 0u - static_cast<std::uint32_t>(value) : static_cast<std::uint32_t>(value);
}

constexpr std::int32_t withSign(std::uint64_t magnitude, bool negative) {
    const auto value = static_cast<std::int32_t>(magnitude > 0x7FFFFFFF ? 0x7FFFFFFF : magnitude);
    return negative ? -value : value;
}

}  // namespace fzenFixed

// a * b / 2^bits, bits 1..31
constexpr std::int32_t cmnFixMul(std::int32_t a, std::int32_t b, unsigned bits) {
    const std::uint64_t product = std::uint64_t{fzenFixed::magnitude(a)} * fzenFixed::magnitude(b);
    return fzenFixed::withSign((product + (std::uint64_t{1} << (bits - 1))) >> bits, (a ^ b) < 0);
}

// a * 2^bits / b, bits 0..31. A zero divisor gives the largest value, negative unless a > 0.
constexpr std::int32_t cmnFixDiv(std::int32_t a, std::int32_t b, unsigned bits) {
    if (b == 0)
        return a > 0 ? 0x7FFFFFFF : -0x7FFFFFFF;
    const std::uint64_t divisor = fzenFixed::magnitude(b);
    const std::uint64_t dividend = std::uint64_t{fzenFixed::magnitude(a)} << bits;
    return fzenFixed::withSign((dividend + (divisor >> 1)) / divisor, (a ^ b) < 0);
}

// a * b / c. A zero factor gives 0, otherwise a zero divisor the largest value.
constexpr std::int32_t cmnFixMulDiv(std::int32_t a, std::int32_t b, std::int32_t c) {
    if (a == 0 || b == 0)
        return 0;
    const bool negative = (a ^ b ^ c) < 0;
    if (c == 0)
        return fzenFixed::withSign(0x7FFFFFFF, negative);
    const std::uint64_t divisor = fzenFixed::magnitude(c);
    const std::uint64_t product = std::uint64_t{fzenFixed::magnitude(a)} * fzenFixed::magnitude(b);
    return fzenFixed::withSign((product + (divisor >> 1)) / divisor, negative);
}

// a + b for coordinates out of fonts: wraps where the sum does not fit.
constexpr std::int32_t fzenWrapAdd(std::int32_t a, std::int32_t b) {
    return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) + static_cast<std::uint32_t>(b));
}

// Nearest integer, halves away from zero, within +-`limit`; not a number gives 0.
constexpr std::int32_t fzenRoundWithin(double value, double limit) {
    const double moved = value < 0 ? value - 0.5 : value + 0.5;
    if (moved >= limit)
        return static_cast<std::int32_t>(limit);
    if (moved <= -limit)
        return static_cast<std::int32_t>(-limit);
    return moved == moved ? static_cast<std::int32_t>(moved) : 0;
}

constexpr std::int16_t fzenRoundToShort(double value) {
    return static_cast<std::int16_t>(fzenRoundWithin(value, 32767));
}

constexpr std::int32_t fzenRoundToLong(double value) {
    return fzenRoundWithin(value, 2147483647);
}
