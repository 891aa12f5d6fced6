#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

#include "bitmap/kernels/surface.h"

// A plane of any depth that is read and written pixel by pixel, as the plain form that the tests
// compare kernels with. Pixels are strings of bits, first bit first. The memory ends with the last
// row, so that a sanitizer sees any access beyond it.
class TestPlane {
  public:
    TestPlane(int bits, int64_t width, int64_t height)
        : bits(bits),
          width(width),
          height(height),
          stride((width * bits + 31) / 32 * 4),
          bytes(static_cast<size_t>(stride * height)) {}

    static TestPlane random(std::mt19937& dice, int bits, int64_t width, int64_t height) {
        TestPlane plane(bits, width, height);
        for (uint8_t& byte : plane.bytes)
            byte = static_cast<uint8_t>(dice());
        return plane;
    }

    uint64_t get(int64_t x, int64_t y) const {
        uint64_t value = 0;
        for (int64_t bit = x * bits; bit < (x + 1) * bits; ++bit) {
            value = value << 1 | (bytes[y * stride + bit / 8] >> (7 - bit % 8) & 1);
        }
        return value;
    }

    void set(int64_t x, int64_t y, uint64_t value) {
        for (int64_t bit = (x + 1) * bits - 1; bit >= x * bits; --bit, value >>= 1) {
            uint8_t& byte = bytes[y * stride + bit / 8];
            const int mask = 128 >> bit % 8;
            byte = static_cast<uint8_t>(value & 1 ? byte | mask : byte & ~mask);
        }
    }

    uint8_t* at(int64_t x, int64_t y) { return bytes.data() + y * stride + x * bits / 8; }

    pntSurface_t surface() {
        return {bytes.data(),
                stride,
                0,
                0,
                static_cast<int32_t>(width),
                static_cast<int32_t>(height),
                static_cast<uint32_t>(bits),
                nullptr};
    }

    int bits;
    int64_t width;
    int64_t height;
    int64_t stride;
    std::vector<uint8_t> bytes;
};

// A number from `low` to `high`, both included.
inline int64_t roll(std::mt19937& dice, int64_t low, int64_t high) {
    return std::uniform_int_distribution<int64_t>(low, high)(dice);
}

// Blank, full and mixed stretches, as masks have them.
inline TestPlane randomMask(std::mt19937& dice, int64_t width, int64_t height) {
    TestPlane mask = TestPlane::random(dice, 1, width, height);
    for (auto at = mask.bytes.begin(); at != mask.bytes.end();) {
        const auto end = at + std::min<int64_t>(roll(dice, 1, 50), mask.bytes.end() - at);
        const int64_t kind = roll(dice, 0, 2);
        if (kind)
            std::fill(at, end, static_cast<uint8_t>(kind == 1 ? 0 : 255));
        at = end;
    }
    return mask;
}
