#pragma once

#include <cstdint>

// The rounded products of 8- and 16-bit samples. Pixel results are defined by these shift forms,
// step by step: they stand for x / 255, x / 65535 and x / 65025, but for a few arguments they come
// out one below or above the rounded quotient, and every kernel keeps exactly that.
// All arithmetic is unsigned and 32 bits wide.

// x: a product of two 8-bit samples. div255(255 * v) == v.
constexpr uint32_t div255(uint32_t x) {
    return (x + 128 + (x >> 8)) >> 8;
}

// x: a product of two 16-bit samples. div65535(65535 * v) == v.
constexpr uint32_t div65535(uint32_t x) {
    return (x + 32768 + (x >> 16)) >> 16;
}

// x: a product of three 8-bit samples, rounded once; at most 255.
constexpr uint32_t div65025(uint32_t x) {
    return (x + 32768 + (x >> 7)) >> 16;
}

// The value that stands for black in 16-bit colour samples; values below it are negative colour.
// Alpha, opacity and mask samples have no such offset.
inline constexpr uint32_t kSc16Zero = 4096;
