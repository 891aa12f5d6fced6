#pragma once

#include "bitmap/kernels/packed_bits.h"
#include "bitmap/kernels/pattern.h"

// One colour through a row of mask bits, in planes of whole bytes: mask bit `first` lies over the
// pixel at `dest`, and the mask ends with the row. What is full is filled at once, and so is the
// only run among 64 pixels, as thin lines have it. Of several runs mix(dest, bits) paints the
// pixels whose bits are set, the first one's the highest. It may write all 64, but gets none beyond
// the row.
template <int kBytes, class Mix>
void fillMaskedRow(uint8_t* dest, int64_t width, const BitRow& mask, int64_t first,
                   const Pattern<kBytes>& colour, const Mix& mix) {
    const int64_t last = std::max<int64_t>(width - 64, 0);
    for (int64_t x = 0; x < width; x += 64) {
        x = std::min(x, last);  // the last step ends with the row, and may repeat some pixels
        const uint64_t bits = mask.read64(first + x);
        uint8_t* at = dest + x * kBytes;
        const int begin = std::countl_zero(bits), count = std::popcount(bits);
        if (!bits) {
            x += mask.equalBits(first + x + 64, false);
        } else if (!~bits) {
            const int64_t more = mask.equalBits(first + x + 64, true);
            colour.fill(at, 64 + more);
            x += more;
        } else if (std::countl_one(bits << begin) == count) {
            colour.fill(at + begin * kBytes, count);
        } else if (width >= 64) {
            mix(at, bits);
        } else {
            uint8_t few[64 * kBytes] = {};
            const auto bytes = static_cast<size_t>(width) * kBytes;
            std::memcpy(few, at, bytes);
            mix(few, bits);
            std::memcpy(at, few, bytes);
        }
    }
}

// The AVX2 form; only for processors that have it.
template <int kBytes>
void fillMaskedRowAvx2(uint8_t* dest, int64_t width, const BitRow& mask, int64_t first,
                       const Pattern<kBytes>& colour);
