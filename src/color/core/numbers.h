// Conversions of channel values to integers that are defined for every value.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <limits>
#include <span>

// Cuts off the fraction; values out of range become the nearest limit, not-a-number becomes 0.
template <class Integer>
constexpr Integer CmmToInteger(double value) {
    constexpr double low = double(std::numeric_limits<Integer>::min());
    constexpr double high = double(std::numeric_limits<Integer>::max());
    if (value != value)
        return 0;
    if (value <= low)
        return std::numeric_limits<Integer>::min();
    if (value >= high)
        return std::numeric_limits<Integer>::max();
    return Integer(value);
}

// A channel value within 0 to 255; not-a-number becomes 0.
constexpr float CmmClampChannel(float value) {
    return value > 0.0f ? (value < 255.0f ? value : 255.0f) : 0.0f;
}

// A colour in the engine's encoding of XYZ as the three s15Fixed16 numbers of a profile.
constexpr std::array<int32_t, 3> CmmXyzNumber(std::span<const float, 3> xyz) {
    const auto fixed = [](double value) { return CmmToInteger<int32_t>(value / 127.5 * 65536); };
    return {fixed(xyz[0]), fixed(xyz[1]), fixed(xyz[2])};
}
constexpr std::array<int32_t, 3> CMM_D50_NUMBER = {63189, 65536, 54060};
