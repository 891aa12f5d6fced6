#include "bitmap/kernels/rotate.h"

#include <algorithm>
#include <array>

#include "bitmap/kernels/packed_bits.h"

// A quarter turn is a transposition in which one side is read backwards: a clockwise turn reads the
// source's rows from the bottom, a counter-clockwise one writes the destination's rows from the
// bottom. Both come down to transposing with signed strides.
//
// Pixels of up to 8 bits are transposed in squares of one 64-bit word a row: 64 x 64 pixels at 1
// bit, 8 x 8 at 8 bits. Larger pixels are moved one by one. Either way the area is cut into tiles
// whose source and destination lines stay in the nearest caches.

namespace {

struct Area {
    const uint8_t* source;
    int64_t sourceStride;
    uint8_t* dest;
    int64_t destStride;
    int64_t width;  // of the source
    int64_t height;
};

// Calls tile(column, row, columns, rows) for the tiles of an area.
template <class Tile>
void eachTile(int64_t width, int64_t height, int64_t side, Tile tile) {
    for (int64_t y = 0; y < height; y += side) {
        for (int64_t x = 0; x < width; x += side) {
            tile(x, y, std::min(side, width - x), std::min(side, height - y));
        }
    }
}

// Transposes a square of pixels held in words, first pixel in the top bits: the halves that lie
// across the diagonal change places, then the halves of each quarter, down to single pixels.
template <int kBits>
void transposeSquare(std::array<uint64_t, 64 / kBits>& rows) {
    uint64_t mask = ~uint64_t{0} >> 32;
    for (int shift = 32; shift >= kBits; shift >>= 1, mask ^= mask << shift) {
        const int step = shift / kBits;
        for (int group = 0; group < 64 / kBits; group += 2 * step) {
            for (int i = group; i < group + step; ++i) {
                const uint64_t swapped = (rows[i] ^ rows[i + step] >> shift) & mask;
                rows[i] ^= swapped;
                rows[i + step] ^= swapped << shift;
            }
        }
    }
}

// One square, or the part of one that the area has: D[c][r] = S[r][c].
template <int kBits>
void transposePart(const uint8_t* source, int64_t sourceStride, uint8_t* dest, int64_t destStride,
                   int columns, int rows) {
    constexpr int kSide = 64 / kBits;
    std::array<uint64_t, kSide> square{};
    uint64_t any = 0;
    if (columns == kSide) {
        for (int r = 0; r < rows; ++r, source += sourceStride) {
            any |= square[r] = loadBig<uint64_t>(source);
        }
    } else {
        for (int r = 0; r < rows; ++r, source += sourceStride) {
            any |= square[r] = BitRow(source, columns * kBits).read64(0);
        }
    }
    if (any)
        transposeSquare<kBits>(square);
    if (rows == kSide) {
        for (int c = 0; c < columns; ++c, dest += destStride)
            storeBig(dest, square[c]);
        return;
    }
    const size_t bytes = kBits < 8 ? (rows + 7) / 8 * kBits : rows;
    for (int c = 0; c < columns; ++c, dest += destStride) {
        uint8_t line[8];
        storeBig(line, square[c]);
        std::memcpy(dest, line, bytes);
    }
}

template <int kBits>
void transposePacked(const Area& area) {
    constexpr int64_t kSide = 64 / kBits;
    eachTile(area.width, area.height, 8 * kSide, [&](int64_t x0, int64_t y0, int64_t w, int64_t h) {
        eachTile(w, h, kSide, [&](int64_t x, int64_t y, int64_t columns, int64_t rows) {
            x += x0, y += y0;
            transposePart<kBits>(area.source + y * area.sourceStride + x * kBits / 8,
                                 area.sourceStride, area.dest + x * area.destStride + y * kBits / 8,
                                 area.destStride, static_cast<int>(columns),
                                 static_cast<int>(rows));
        });
    });
}

template <int kBytes>
void transposeBytes(const Area& area) {
    eachTile(area.width, area.height, 32, [&](int64_t x0, int64_t y0, int64_t w, int64_t h) {
        for (int64_t x = x0; x < x0 + w; ++x) {
            const uint8_t* from = area.source + y0 * area.sourceStride + x * kBytes;
            uint8_t* to = area.dest + x * area.destStride + y0 * kBytes;
            for (int64_t y = 0; y < h; ++y, from += area.sourceStride, to += kBytes) {
                std::memcpy(to, from, kBytes);
            }
        }
    });
}

template <int kBits, bool kClockwise>
void quarterTurn(const pntSurface_t& dest, const pntSurface_t& source) {
    if (source.width <= 0 || source.height <= 0)
        return;
    Area area{static_cast<const uint8_t*>(source.data),
              source.stride,
              static_cast<uint8_t*>(dest.data),
              dest.stride,
              source.width,
              source.height};
    if (kClockwise) {
        area.source += (area.height - 1) * area.sourceStride;
        area.sourceStride = -area.sourceStride;
    } else {
        area.dest += (area.width - 1) * area.destStride;
        area.destStride = -area.destStride;
    }
    if constexpr (kBits <= 8) {
        transposePacked<kBits>(area);
    } else {
        transposeBytes<kBits / 8>(area);
    }
}

// The pixels of a word in reversed order.
template <int kBits>
uint64_t reversed(uint64_t word) {
    word = __builtin_bswap64(word);
    if (kBits <= 4)
        word = (word & 0x0F0F0F0F0F0F0F0F) << 4 | (word >> 4 & 0x0F0F0F0F0F0F0F0F);
    if (kBits <= 2)
        word = (word & 0x3333333333333333) << 2 | (word >> 2 & 0x3333333333333333);
    if (kBits <= 1)
        word = (word & 0x5555555555555555) << 1 | (word >> 1 & 0x5555555555555555);
    return word;
}

// A row of up to 8 bits a pixel, written in groups of `kBits == 1 ? 8 : 32` bits.
template <int kBits>
void reverseRow(uint8_t* dest, const uint8_t* source, int64_t width) {
    constexpr int64_t kGroup = kBits == 1 || kBits == 8 ? 1 : 4;
    const int64_t bits = width * kBits;
    const BitRow row(source, bits);
    int64_t left = (bits + 8 * kGroup - 1) / (8 * kGroup) * kGroup;
    for (int64_t end = bits; left > 0; left -= 8, end -= 64, dest += 8) {
        const uint64_t word = reversed<kBits>(row.read64(end - 64));
        if (left >= 8) {
            storeBig(dest, word);
        } else {
            uint8_t line[8];
            storeBig(line, word);
            std::memcpy(dest, line, static_cast<size_t>(left));
        }
    }
}

template <int kBits>
void halfTurn(const pntSurface_t& dest, const pntSurface_t& source) {
    constexpr int kBytes = kBits / 8;
    const int64_t width = source.width;
    if (width <= 0)
        return;
    for (int64_t y = 0; y < source.height; ++y) {
        const uint8_t* from = static_cast<const uint8_t*>(source.data) + y * source.stride;
        uint8_t* to = static_cast<uint8_t*>(dest.data) + (source.height - 1 - y) * dest.stride;
        if constexpr (kBits <= 8) {
            reverseRow<kBits>(to, from, width);
        } else {
            to += (width - 1) * kBytes;
            for (int64_t x = 0; x < width; ++x, from += kBytes, to -= kBytes) {
                std::memcpy(to, from, kBytes);
            }
        }
    }
}

// Whole bytes: the last one takes along whatever lies beyond the area's width.
template <int kBits>
void copyRows(const pntSurface_t& dest, const pntSurface_t& source) {
    if (source.width <= 0)
        return;
    const size_t bytes = (size_t{kBits} * static_cast<size_t>(source.width) + 7) / 8;
    for (int64_t y = 0; y < source.height; ++y) {
        std::memcpy(static_cast<uint8_t*>(dest.data) + y * dest.stride,
                    static_cast<const uint8_t*>(source.data) + y * source.stride, bytes);
    }
}

struct Turns {
    uint32_t bits;
    pntRotateKernel byQuarter[4];
};

template <int kBits>
constexpr Turns kTurns{
    kBits, {copyRows<kBits>, quarterTurn<kBits, true>, halfTurn<kBits>, quarterTurn<kBits, false>}};

constexpr Turns kDepths[] = {kTurns<1>,  kTurns<2>,  kTurns<4>,  kTurns<8>,
                             kTurns<16>, kTurns<24>, kTurns<32>, kTurns<48>};

}  // namespace

void pntRotate(const pntSurface_t& dest, const pntSurface_t& source, uint32_t angle) {
    angle %= 360;
    if (angle % 90)
        return;
    for (const Turns& turns : kDepths) {
        if (turns.bits == source.bpp)
            turns.byQuarter[angle / 90](dest, source);
    }
}

pntRotateKernel pntRotate2By0 = copyRows<2>;
pntRotateKernel pntRotate4By0 = copyRows<4>;
pntRotateKernel pntRotate1By90 = quarterTurn<1, true>;
pntRotateKernel pntRotate2By90 = quarterTurn<2, true>;
pntRotateKernel pntRotate4By90 = quarterTurn<4, true>;
pntRotateKernel pntRotate8By90 = quarterTurn<8, true>;
pntRotateKernel pntRotate16By90 = quarterTurn<16, true>;
pntRotateKernel pntRotate24By90 = quarterTurn<24, true>;
pntRotateKernel pntRotate32By90 = quarterTurn<32, true>;
pntRotateKernel pntRotate48By90 = quarterTurn<48, true>;
pntRotateKernel pntRotate1By180 = halfTurn<1>;
pntRotateKernel pntRotate2By180 = halfTurn<2>;
pntRotateKernel pntRotate4By180 = halfTurn<4>;
pntRotateKernel pntRotate8By180 = halfTurn<8>;
pntRotateKernel pntRotate16By180 = halfTurn<16>;
pntRotateKernel pntRotate24By180 = halfTurn<24>;
pntRotateKernel pntRotate32By180 = halfTurn<32>;
pntRotateKernel pntRotate48By180 = halfTurn<48>;
pntRotateKernel pntRotate1By270 = quarterTurn<1, false>;
pntRotateKernel pntRotate2By270 = quarterTurn<2, false>;
pntRotateKernel pntRotate4By270 = quarterTurn<4, false>;
pntRotateKernel pntRotate8By270 = quarterTurn<8, false>;
pntRotateKernel pntRotate16By270 = quarterTurn<16, false>;
pntRotateKernel pntRotate24By270 = quarterTurn<24, false>;
pntRotateKernel pntRotate32By270 = quarterTurn<32, false>;
pntRotateKernel pntRotate48By270 = quarterTurn<48, false>;
