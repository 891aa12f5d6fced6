/*
 * Turns packed palette indices into whole pixels by copying bytes from the caller's entries,
 * without regard to what the bytes mean. One template serves pixel sizes known at compile time;
 * the other takes the size from the destination's bpp and looks up each index by itself. Both take
 * width and height from the source, so the destination must have room for that area.
 */
#include "bitmap/kernels/palette.h"

#include <algorithm>

#include "bitmap/kernels/packed_bits.h"

// Pixels of a fixed size are written half an index byte at a time: four, two or one pixels, from a
// table of all sixteen combinations that is built once per call.

namespace {

template <int kBits, int kBytes>
void expand(const pntSurface_t& source, const pntSurface_t& dest, const void* const* entries) {
    constexpr int kPixels = 4 / kBits;
    constexpr int kChunk = kPixels * kBytes;
    uint8_t table[16][kChunk];
    // Reads every entry of the index depth, even those the image does not use, so each must point
    // to a full pixel.
    for (int half = 0; half < 16; ++half) {
        for (int i = 0; i < kPixels; ++i) {
            // The first pixel sits in the top bits. With 2 bits and half = 6 (0110), i = 0 gives
            // index 1 and i = 1 gives index 2.
            const int index = half >> (4 - kBits * (i + 1)) & ((1 << kBits) - 1);
            std::memcpy(table[half] + i * kBytes, entries[index], kBytes);
        }
    }
    for (int64_t y = 0; y < source.height; ++y) {
        const uint8_t* from = static_cast<const uint8_t*>(source.data) + y * source.stride;
        uint8_t* to = static_cast<uint8_t*>(dest.data) + y * dest.stride;
        int32_t left = source.width;
        for (; left >= 2 * kPixels; left -= 2 * kPixels, ++from, to += 2 * kChunk) {
            std::memcpy(to, table[*from >> 4], kChunk);
            std::memcpy(to + kChunk, table[*from & 15], kChunk);
        }
        // At most two turns, high half first. At 1 bit and width 13 five pixels are left: four
        // from the high half, one from the low. The shortened copy keeps bytes after the row's
        // last pixel untouched.
        for (int half = 1; left > 0; left -= kPixels, to += kChunk, --half) {
            std::memcpy(to, table[*from >> 4 * half & 15],
                        static_cast<size_t>(std::min(left, kPixels) * kBytes));
        }
    }
}

template <int kBits>
void expandAny(const pntSurface_t& source, const pntSurface_t& dest, const void* const* entries) {
    const size_t bytes = dest.bpp / 8;
    for (int64_t y = 0; y < source.height; ++y) {
        const uint8_t* from = static_cast<const uint8_t*>(source.data) + y * source.stride;
        uint8_t* to = static_cast<uint8_t*>(dest.data) + y * dest.stride;
        for (int64_t bit = 0; bit < int64_t{source.width} * kBits; bit += kBits, to += bytes) {
            // No index crosses a byte, as kBits divides 8. At 2 bits, pixel 5 has bit = 10: byte
            // 1, shifted by 4.
            const int index = from[bit >> 3] >> (8 - kBits - (bit & 7)) & ((1 << kBits) - 1);
            std::memcpy(to, entries[index], bytes);
        }
    }
}

}  // namespace

// The second argument is bytes per pixel. The pointers are const, so they have external linkage
// only through the header's extern declarations.
pntPaletteExpand pntPaletteExpand1To8x1 = expand<1, 1>;
pntPaletteExpand pntPaletteExpand1To8x3 = expand<1, 3>;
pntPaletteExpand pntPaletteExpand1To8x4 = expand<1, 4>;
pntPaletteExpand pntPaletteExpand1To8xN = expandAny<1>;
pntPaletteExpand pntPaletteExpand1To16x1 = expand<1, 2>;
pntPaletteExpand pntPaletteExpand1To16x3 = expand<1, 6>;
pntPaletteExpand pntPaletteExpand1To16x4 = expand<1, 8>;
pntPaletteExpand pntPaletteExpand1To16xN = expandAny<1>;
pntPaletteExpand pntPaletteExpand2To8x1 = expand<2, 1>;
pntPaletteExpand pntPaletteExpand2To8x3 = expand<2, 3>;
pntPaletteExpand pntPaletteExpand2To8x4 = expand<2, 4>;
pntPaletteExpand pntPaletteExpand2To8xN = expandAny<2>;
pntPaletteExpand pntPaletteExpand2To16x1 = expand<2, 2>;
pntPaletteExpand pntPaletteExpand2To16x3 = expand<2, 6>;
pntPaletteExpand pntPaletteExpand2To16x4 = expand<2, 8>;
pntPaletteExpand pntPaletteExpand2To16xN = expandAny<2>;
pntPaletteExpand pntPaletteExpand4To8x1 = expand<4, 1>;
pntPaletteExpand pntPaletteExpand4To8x3 = expand<4, 3>;
pntPaletteExpand pntPaletteExpand4To8x4 = expand<4, 4>;
pntPaletteExpand pntPaletteExpand4To8xN = expandAny<4>;
pntPaletteExpand pntPaletteExpand4To16x1 = expand<4, 2>;
pntPaletteExpand pntPaletteExpand4To16x3 = expand<4, 6>;
pntPaletteExpand pntPaletteExpand4To16x4 = expand<4, 8>;
pntPaletteExpand pntPaletteExpand4To16xN = expandAny<4>;
