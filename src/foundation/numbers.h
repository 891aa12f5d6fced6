// Conversions from floating point to 32-bit integers that saturate, and small exact helpers.
// Values at or beyond the integer range give its nearest end; not-a-number gives 0.
#pragma once

#include <cstdint>

inline constexpr int32_t cmnIntMax = INT32_MAX;
inline constexpr int32_t cmnIntMin = INT32_MIN;

// Drops the fraction: 1.9 -> 1, -1.9 -> -1.
constexpr int32_t cmnTruncToInt(double value) {
    if (value < 2147483648.0) {
        return value > -2147483648.0 ? static_cast<int32_t>(value) : cmnIntMin;
    }
    return value != value ? 0 : cmnIntMax;
}

// std::floor without the library call.
constexpr int32_t cmnFloorToInt(double value) {
    const int32_t whole = cmnTruncToInt(value);
    return whole > value && whole != cmnIntMin ? whole - 1 : whole;
}

constexpr int32_t cmnCeilToInt(double value) {
    const int32_t whole = cmnTruncToInt(value);
    return whole < value && whole != cmnIntMax ? whole + 1 : whole;
}

// The nearest integer, halves up: 0.5 -> 1, -0.5 -> 0. The sum is formed in double precision, so
// that it is exact for every float.
constexpr int32_t cmnRoundToInt(double value) {
    return cmnFloorToInt(value + 0.5);
}

// Which pixels something covers. All that lays things on pixels needs these: shapes and lines,
// pictures, tiles, letters, and thicknesses that become whole pixels. On round numbers edges often
// lie on the middle of pixels, and single precision puts them a little before or behind. So what is
// up to this much less than a half still counts as a half: things of equal size cover as many
// pixels wherever they lie, and leave no gaps between them.
inline constexpr double cmnPixelSlack = 1.0 / 256;
// The pixel at whose beginning an edge lies, halves up.
constexpr int32_t cmnRoundToPixel(double edge) {
    return cmnFloorToInt(edge + (0.5 + cmnPixelSlack));
}
// The same seen from the pixel: it belongs to what this point of it lies in.
constexpr double cmnPixelMiddle(int32_t pixel) {
    return pixel + (0.5 - cmnPixelSlack);
}
// Whether something is as long as a threshold, both in pixels, or shorter by rounding only.
constexpr bool cmnIsAsLongAs(double length, double threshold) {
    return length >= threshold - cmnPixelSlack;
}

// The nearest value of a narrower integer range: cmnSaturate<uint8_t>(300) -> 255.
template <class Target>
constexpr Target cmnSaturate(int64_t value) {
    static_assert(sizeof(Target) <= 4);
    constexpr int64_t lowest =
        static_cast<Target>(-1) < 0 ? -(int64_t{1} << (sizeof(Target) * 8 - 1)) : 0;
    constexpr int64_t highest = lowest < 0 ? -lowest - 1 : (int64_t{1} << (sizeof(Target) * 8)) - 1;
    return static_cast<Target>(value < lowest ? lowest : value > highest ? highest : value);
}

// (a - b) / (c - d); the slope of a line through two points.
constexpr double cmnDiffRatio(double a, double b, double c, double d) {
    return (a - b) / (c - d);
}

// a b - c d.
constexpr double cmnDet2(double a, double b, double c, double d) {
    return a * b - c * d;
}
