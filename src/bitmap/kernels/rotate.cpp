#include "bitmap/kernels/rotate.h"

#include <algorithm>

#include "bitmap/kernels/packed_bits.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

// A quarter turn is a transposition in which one side is read backwards: a clockwise turn reads the
// source's rows from the bottom, a counter-clockwise one writes the destination's rows from the
// bottom. Both come down to transposing with signed strides.
//
// Every row lies on another memory page, so that each visit to a row should move much of it. Pixels
// of up to 8 bits therefore pass through two buffers: lines of 64 bytes are gathered from many
// rows, transposed there in squares, and written as longer lines. Larger pixels are moved directly,
// in tiles narrow enough for the source's lines to stay in the nearest cache.

namespace {

constexpr int kLine = 64;  // bytes, as the caches take them

struct Area {
    const uint8_t* source;
    int64_t sourceStride;
    uint8_t* dest;
    int64_t destStride;
    int64_t width;  // of the source
    int64_t height;
};

// Transposes a square of pixels held in words, first pixel in the top bits: the halves that lie
// across the diagonal change places, then the halves of each quarter, down to single pixels. As
// many rows as change places with rows equally far away are worked on at once, up to four.
template <int kBits, int kShift = 32>
inline __attribute__((always_inline)) void swapHalves(uint64_t* rows) {
    constexpr int kSide = 64 / kBits;
    constexpr int kStep = kShift / kBits;
    constexpr int kTogether = std::min(kStep, 4);
    constexpr uint64_t kLow = ~uint64_t{0} / ((uint64_t{1} << kShift) + 1);  // of each 2 * kShift
    // (An alias would lose the attribute.)
    typedef uint64_t Rows __attribute__((vector_size(8 * kTogether)));
#pragma GCC unroll 16
    for (int done = 0; done < kSide / 2; done += kTogether) {
        uint64_t* at = rows + done / kStep * 2 * kStep + done % kStep;
        Rows upper, lower;
        std::memcpy(&upper, at, sizeof upper);
        std::memcpy(&lower, at + kStep, sizeof lower);
        const Rows swapped = (upper ^ lower >> kShift) & kLow;
        upper ^= swapped;
        lower ^= swapped << kShift;
        std::memcpy(at, &upper, sizeof upper);
        std::memcpy(at + kStep, &lower, sizeof lower);
    }
    if constexpr (kShift > kBits) {
        swapHalves<kBits, kShift / 2>(rows);
    }
}

// Squares of one word a row. Most of a 1-bit page is blank, and so are most of its squares.
template <int kBits>
struct Square {
    static constexpr int kSide = 64 / kBits;

    static inline __attribute__((always_inline)) void transpose(const uint8_t* from, int fromStride,
                                                                uint8_t* to, int toStride) {
        alignas(32) uint64_t rows[kSide];
        uint64_t any = 0;
        for (int i = 0; i < kSide; ++i)
            any |= rows[i] = loadBig<uint64_t>(from + i * fromStride);
        if (any)
            swapHalves<kBits>(rows);
        for (int i = 0; i < kSide; ++i)
            storeBig(to + i * toStride, rows[i]);
    }
};

// 16 x 16 bytes: each pass interleaves rows that are 8 apart, and the fourth has all in place.
template <>
struct Square<8> {
    static constexpr int kSide = 16;
    using Row = uint8_t __attribute__((vector_size(16)));

    static inline __attribute__((always_inline)) void interleave(const Row* from, Row* to) {
#pragma GCC unroll 8
        for (int i = 0; i < 8; ++i) {
            to[2 * i] = __builtin_shufflevector(from[i], from[i + 8], 0, 16, 1, 17, 2, 18, 3, 19, 4,
                                                20, 5, 21, 6, 22, 7, 23);
            to[2 * i + 1] = __builtin_shufflevector(from[i], from[i + 8], 8, 24, 9, 25, 10, 26, 11,
                                                    27, 12, 28, 13, 29, 14, 30, 15, 31);
        }
    }

    static inline __attribute__((always_inline)) void transpose(const uint8_t* from, int fromStride,
                                                                uint8_t* to, int toStride) {
        Row rows[kSide], other[kSide];
#pragma GCC unroll 16
        for (int i = 0; i < kSide; ++i)
            std::memcpy(&rows[i], from + i * fromStride, sizeof(Row));
        interleave(rows, other);
        interleave(other, rows);
        interleave(rows, other);
        interleave(other, rows);
#pragma GCC unroll 16
        for (int i = 0; i < kSide; ++i)
            std::memcpy(to + i * toStride, &rows[i], sizeof(Row));
    }
};

template <int kBits>
struct Buffers {
    static constexpr int kSide = kLine * 8 / kBits;                    // columns, and rows gathered
    static constexpr int kRun = std::min(16 * kLine, 131072 / kSide);  // bytes of a row written

    alignas(kLine) uint8_t gathered[kSide * kLine];
    alignas(kLine) uint8_t turned[kSide * kRun];

    // Takes `rows` lines of `columns` pixels; zeros fill the last squares.
    void gather(const uint8_t* from, int64_t stride, int64_t columns, int64_t rows) {
        const auto bytes = static_cast<size_t>((columns * kBits + 7) / 8);
        if (columns == kSide) {
            for (int64_t i = 0; i < rows; ++i, from += stride) {
                // The next tile's part of the row, which may begin anywhere in a cache line.
                __builtin_prefetch(from + kLine);
                __builtin_prefetch(from + 2 * kLine - 1);
                std::memcpy(gathered + i * kLine, from, kLine);
            }
        } else {
            std::memset(gathered, 0, sizeof gathered);
            for (int64_t i = 0; i < rows; ++i, from += stride) {
                std::memcpy(gathered + i * kLine, from, bytes);
            }
        }
        const int64_t whole = (rows + Square<kBits>::kSide - 1) & -Square<kBits>::kSide;
        std::memset(gathered + rows * kLine, 0, static_cast<size_t>((whole - rows) * kLine));
    }

    // `first`: the place of the first gathered row in the written ones.
    inline __attribute__((always_inline)) void turn(int64_t columns, int64_t rows, int64_t first) {
        constexpr int kSquare = Square<kBits>::kSide;
        for (int64_t x = 0; x < columns; x += kSquare) {
            for (int64_t y = 0; y < rows; y += kSquare) {
                Square<kBits>::transpose(gathered + y * kLine + x * kBits / 8, kLine,
                                         turned + x * kRun + (first + y) * kBits / 8, kRun);
            }
        }
    }
};

#if defined(__x86_64__)
// The same code with vectors of four rows.
template <int kBits>
__attribute__((target("avx2"))) void turnWide(Buffers<kBits>& buffers, int64_t columns,
                                              int64_t rows, int64_t first) {
    buffers.turn(columns, rows, first);
}
#endif

template <int kBits>
void turnSquares(Buffers<kBits>& buffers, int64_t columns, int64_t rows, int64_t first) {
#if defined(__x86_64__)
    static const bool wide = __builtin_cpu_supports("avx2");
    if (wide)
        return turnWide(buffers, columns, rows, first);
#endif
    buffers.turn(columns, rows, first);
}

template <int kBits>
void transposePacked(const Area& area) {
    Buffers<kBits> buffers;
    constexpr int64_t kSide = buffers.kSide;
    constexpr int64_t kTall = buffers.kRun * 8 / kBits;
    for (int64_t y = 0; y < area.height; y += kTall) {
        const int64_t rows = std::min(kTall, area.height - y);
        const auto bytes = static_cast<size_t>(kBits < 8 ? (rows + 7) / 8 * kBits : rows);
        for (int64_t x = 0; x < area.width; x += kSide) {
            const int64_t columns = std::min(kSide, area.width - x);
            const uint8_t* from = area.source + y * area.sourceStride + x * kBits / 8;
            for (int64_t done = 0; done < rows; done += kSide) {
                const int64_t part = std::min(kSide, rows - done);
                buffers.gather(from + done * area.sourceStride, area.sourceStride, columns, part);
                turnSquares(buffers, columns, part, done);
            }
            uint8_t* to = area.dest + x * area.destStride + y * kBits / 8;
            for (int64_t i = 0; i < columns; ++i, to += area.destStride) {
                std::memcpy(to, buffers.turned + i * buffers.kRun, bytes);
            }
        }
    }
}

// Columns `first` to `columns` - 1 of a tile.
template <int kBytes>
void transposeTile(const Area& tile, int64_t first, int64_t columns) {
    for (int64_t x = first; x < columns; ++x) {
        const uint8_t* from = tile.source + x * kBytes;
        uint8_t* to = tile.dest + x * tile.destStride;
        for (int64_t y = 0; y < tile.height; ++y, from += tile.sourceStride, to += kBytes) {
            std::memcpy(to, from, kBytes);
        }
    }
}

#if defined(__x86_64__)

// 4 x 4 pixels of 3 bytes: widened to words, transposed, and closed up again. Gives the number of
// columns done. A row is read 16 bytes at a time: tile.width tells how many pixels it still has.
__attribute__((target("ssse3"))) int64_t transposeShuffled24(const Area& tile, int64_t columns) {
    const __m128i widen = _mm_setr_epi8(0, 1, 2, -1, 3, 4, 5, -1, 6, 7, 8, -1, 9, 10, 11, -1);
    const __m128i close = _mm_setr_epi8(0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, -1, -1, -1, -1);
    const int64_t stride = tile.sourceStride;
    const int64_t rows = tile.height & ~int64_t{3};
    int64_t x = 0;
    for (; x + 4 <= columns && x + 6 <= tile.width; x += 4) {
        const uint8_t* from = tile.source + x * 3;
        uint8_t* to = tile.dest + x * tile.destStride;
        for (int64_t y = 0; y < rows; y += 4, from += 4 * stride, to += 12) {
            const auto row = [&](int i) __attribute__((target("ssse3"))) {
                return _mm_shuffle_epi8(
                    _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + i * stride)), widen);
            };
            const auto store = [&](int i, __m128i pixels) __attribute__((target("ssse3"))) {
                pixels = _mm_shuffle_epi8(pixels, close);
                const int last = _mm_cvtsi128_si32(_mm_srli_si128(pixels, 8));
                _mm_storel_epi64(reinterpret_cast<__m128i*>(to + i * tile.destStride), pixels);
                std::memcpy(to + i * tile.destStride + 8, &last, 4);
            };
            const __m128i a = row(0), b = row(1), c = row(2), d = row(3);
            const __m128i ab = _mm_unpacklo_epi32(a, b), cd = _mm_unpacklo_epi32(c, d);
            store(0, _mm_unpacklo_epi64(ab, cd));
            store(1, _mm_unpackhi_epi64(ab, cd));
            const __m128i ab2 = _mm_unpackhi_epi32(a, b), cd2 = _mm_unpackhi_epi32(c, d);
            store(2, _mm_unpacklo_epi64(ab2, cd2));
            store(3, _mm_unpackhi_epi64(ab2, cd2));
        }
        Area rest = tile;
        rest.source += rows * stride;
        rest.dest += rows * 3;
        rest.height -= rows;
        transposeTile<3>(rest, x, x + 4);
    }
    return x;
}

#endif

template <int kBytes>
void transposeBytes(const Area& area) {
    constexpr int64_t kColumns = std::max(8, 48 / kBytes);
    constexpr int64_t kRows = 256;
#if defined(__x86_64__)
    static const bool shuffles = kBytes == 3 && __builtin_cpu_supports("ssse3");
#endif
    for (int64_t y = 0; y < area.height; y += kRows) {
        for (int64_t x = 0; x < area.width; x += kColumns) {
            Area tile = area;
            tile.source += y * area.sourceStride + x * kBytes;
            tile.dest += x * area.destStride + y * kBytes;
            tile.width -= x;
            tile.height = std::min(kRows, area.height - y);
            for (int64_t i = 0; i < tile.height; ++i) {
                __builtin_prefetch(tile.source + i * area.sourceStride + kColumns * kBytes);
            }
            const int64_t columns = std::min(kColumns, tile.width);
            int64_t done = 0;
#if defined(__x86_64__)
            if (shuffles)
                done = transposeShuffled24(tile, columns);
#endif
            transposeTile<kBytes>(tile, done, columns);
        }
    }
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
