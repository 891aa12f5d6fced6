#include "bitmap/kernels/packed_planes.h"

#include <array>
#include <utility>

#include "bitmap/kernels/packed_bits.h"
#include "bitmap/kernels/pattern.h"

// All masked kernels and the tile fills are one loop. A row is taken in blocks of 32 pixels that
// begin at multiples of 32, which are as many 32-bit words as a pixel has bits, whatever the depth.
// A block's 32 mask bits, cut to the area, are widened to masks of those words; the words then
// become (old AND NOT mask) OR (new AND mask). The new words come from a constant, a tile or a
// source plane. Words without a selected pixel are neither read nor written, and blocks whose
// pixels are all selected are written together, as far as they go.
//
// Words are held as they lie in memory, so that nothing is turned around but what is shifted.

namespace {

uint32_t inMemory(uint32_t word) {
    return __builtin_bswap32(word);
}

// Entry n holds the bits of byte n, each repeated kBits times, as they lie in memory.
template <int kBits>
constexpr std::array<uint32_t, 256> kWidened = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t byte = 0; byte < 256; ++byte) {
        for (int bit = 0; bit < 8 * kBits; ++bit) {
            if (byte << bit / kBits & 128)
                table[byte] |= 128u >> bit % 8 << bit / 8 * 8;
        }
    }
    return table;
}();

// The masks of the words of a block.
template <int kBits>
[[gnu::always_inline]] inline std::array<uint32_t, kBits> widened(uint32_t mask) {
    const auto& table = kWidened<kBits>;
    const uint32_t a = table[mask >> 24], b = table[mask >> 16 & 255], c = table[mask >> 8 & 255],
                   d = table[mask & 255];
    if constexpr (kBits == 1)
        return {inMemory(mask)};
    else if constexpr (kBits == 2)
        return {a | b << 16, c | d << 16};
    else if constexpr (kBits == 3)
        return {a | b << 24, b >> 8 | c << 16, c >> 16 | d << 8};
    else
        return {a, b, c, d};
}

// The sources of new words: seek(bit) moves to the first word of a block by the position of its
// first bit, next(i) gives word i of the block, one after the other, and goes on to the next block.
// fill() writes the words of whole blocks.

template <class Source>
void fillByWords(Source& source, uint8_t* dest, int64_t words) {
    for (; words > 0; --words, dest += 4) {
        const uint32_t word = source.next();
        std::memcpy(dest, &word, 4);
    }
}

// Bit `from` of the source's row lands on bit `to` of the destination's.
class Plane {
  public:
    Plane(const void* row, int64_t from, int64_t to, int64_t bits)
        : row_(row, from + bits), offset_(from - to) {}
    void seek(int64_t bit) { at_ = bit + offset_; }
    uint32_t next(size_t = 0) {
        const uint32_t word = row_.read32(at_);
        at_ += 32;
        return inMemory(word);
    }
    void fill(uint8_t* dest, int64_t words) { fillByWords(*this, dest, words); }

  private:
    BitRow row_;
    int64_t offset_;
    int64_t at_ = 0;
};

// A pattern of `length` bits in words of the machine's own order, the last of which is filled up
// from the pattern's start. Bit `from` of the pattern lands on bit `to` of the row.
class Tile {
  public:
    Tile(const void* row, int64_t length, int64_t from, int64_t to)
        : row_(static_cast<const uint8_t*>(row)),
          length_(length),
          words_((length + 31) / 32),
          step_(32 % length),
          offset_(from - to) {}

    void seek(int64_t bit) {
        at_ = (bit + offset_) % length_;
        if (at_ < 0)
            at_ += length_;
    }

    uint32_t next(size_t = 0) {
        const int64_t index = at_ >> 5;
        const int shift = static_cast<int>(at_ & 31);
        uint32_t bits = word(index) << shift;
        if (index + 1 < words_) {
            if (shift)
                bits |= word(index + 1) >> (32 - shift);
        } else if (const int64_t rest = length_ - at_; rest < 32) {
            // The pattern ends within this word and starts again.
            bits = (bits & ~(~uint32_t{0} >> rest)) | word(0) >> rest;
        }
        at_ += step_;
        if (at_ >= length_)
            at_ -= length_;
        return inMemory(bits);
    }

    void fill(uint8_t* dest, int64_t words) {
        // The row repeats after length_ words, or sooner where length_ and 32 have a common
        // divisor.
        const int64_t period = length_ >> std::min(std::countr_zero(uint64_t(length_)), 5);
        fillByWords(*this, dest, std::min(words, period));
        for (int64_t done = period; done < words; done *= 2) {
            const int64_t more = std::min(done, words - done);
            std::memcpy(dest + 4 * done, dest, static_cast<size_t>(4 * more));
        }
        if (words > period)
            at_ = (at_ + 32 * (words - period)) % length_;
    }

  private:
    uint32_t word(int64_t index) const {
        uint32_t value;
        std::memcpy(&value, row_ + 4 * index, 4);
        return value;
    }

    const uint8_t* row_;
    int64_t length_, words_, step_, offset_;
    int64_t at_ = 0;
};

// The same words in every block.
template <int kBits>
class Constant {
  public:
    // Of a tile whose width divides 32.
    explicit Constant(const Tile& tile) : pattern_(firstBlock(tile).data()) {}
    // Of a word that is laid over every word; 3-bit pixels are all like its first.
    static Constant of(uint32_t word) {
        if constexpr (kBits != 3)
            return Constant(Tile(&word, 32, 0, 0));
        word &= ~(~uint32_t{0} >> kBits);
        for (int filled = kBits; filled < 32; filled *= 2)
            word |= word >> filled;
        return Constant(Tile(&word, kBits, 0, 0));
    }

    void seek(int64_t) {}
    uint32_t next(size_t i) const {
        uint32_t word;
        std::memcpy(&word, pattern_.block() + 4 * i, 4);
        return word;
    }
    void fill(uint8_t* dest, int64_t words) const { pattern_.fill(dest, words / kBits); }

  private:
    static std::array<uint32_t, kBits> firstBlock(Tile tile) {
        std::array<uint32_t, kBits> words;
        tile.seek(0);
        for (uint32_t& word : words)
            word = tile.next();
        return words;
    }

    Pattern<4 * kBits> pattern_;
};

// Calls paint(source) for a row of a tile that is `width` pixels wide; its pixel `from` lands on
// pixel `to`.
template <int kBits, class Paint>
void withTile(const void* row, int64_t width, int64_t from, int64_t to, const Paint& paint) {
    const Tile tile(row, width * kBits, from * kBits, to * kBits);
    if (32 % width == 0)
        paint(Constant<kBits>(tile));
    else
        paint(tile);
}

void mergeWord(uint8_t* at, uint32_t value, uint32_t mask) {
    if (!mask)
        return;
    uint32_t word;
    std::memcpy(&word, at, 4);
    word = (word & ~mask) | (value & mask);
    std::memcpy(at, &word, 4);
}

// Writes the pixels `first` to `end` - 1 of a row where the mask is set; mask bit 0 lies over
// pixel `maskOrigin`, and the mask ends with them.
template <int kBits, class Source>
void paintRow(uint8_t* row, int64_t first, int64_t end, const BitRow* mask, int64_t maskOrigin,
              Source source) {
    bool lost = true;  // the source stands elsewhere
    for (int64_t x = first & ~int64_t{31}; x < end; x += 32) {
        uint32_t selected = mask ? mask->read32(x - maskOrigin) : ~uint32_t{0};
        if (x < first)
            selected &= ~uint32_t{0} >> (first - x);
        if (end - x < 32)
            selected &= ~(~uint32_t{0} >> (end - x));
        if (!selected) {
            if (mask)
                x += mask->equalBits(x + 32 - maskOrigin, false);
            lost = true;
            continue;
        }
        if (lost)
            source.seek(x * kBits);
        lost = false;
        uint8_t* at = row + x / 8 * kBits;
        if (!~selected) {
            const int64_t more =
                mask ? mask->equalBits(x + 32 - maskOrigin, true) : (end - x - 32) & ~int64_t{31};
            source.fill(at, (32 + more) / 32 * kBits);
            x += more;
            continue;
        }
        const auto masks = widened<kBits>(selected);
        const auto merge = [&]<size_t... i>(std::index_sequence<i...>) {
            (mergeWord(at + 4 * i, source.next(i), masks[i]), ...);
        };
        merge(std::make_index_sequence<kBits>());
    }
}

const uint8_t* rowOf(const pntSurface_t& plane, int64_t y) {
    return static_cast<const uint8_t*>(plane.data) + y * plane.stride;
}

uint8_t* rowAt(const pntSurface_t& plane, int64_t y) {
    return static_cast<uint8_t*>(plane.data) + y * plane.stride;
}

template <int kBits>
void tileFill(const pntSurface_t& dest, const pntSurface_t& tile, uint32_t x0, uint32_t y0,
              uint32_t w, uint32_t h, uint32_t ox, uint32_t oy, uint32_t tw, uint32_t th) {
    const int64_t first = x0, end = first + w;
    for (uint32_t j = 0; w && j < h; ++j) {
        withTile<kBits>(rowOf(tile, (oy + j) % th), tw, ox, first, [&](auto source) {
            paintRow<kBits>(rowAt(dest, int64_t{y0} + j), first, end, nullptr, 0, source);
        });
    }
}

template <int kBits>
void tileFillMasked(const pntSurface_t& dest, const pntSurface_t& mask, const pntSurface_t& tile,
                    uint32_t ox, uint32_t oy, uint32_t tw, uint32_t th) {
    for (int32_t r = 0; r < mask.height; ++r) {
        const BitRow selected(rowOf(mask, r), mask.width);
        const uint32_t line = (oy + static_cast<uint32_t>(r)) % th;
        withTile<kBits>(rowOf(tile, line), tw, ox, 0, [&](auto source) {
            paintRow<kBits>(rowAt(dest, r), 0, mask.width, &selected, 0, source);
        });
    }
}

template <int kBits>
void copy(const pntSurface_t& dest, const pntSurface_t& source, uint32_t x0, uint32_t y0,
          uint32_t w, uint32_t h) {
    for (uint32_t j = 0; j < h; ++j) {
        copyBits(rowAt(dest, int64_t{y0} + j), int64_t{x0} * kBits, rowOf(source, j), 0,
                 int64_t{w} * kBits);
    }
}

template <int kBits>
void copyMasked(const pntSurface_t& dest, const pntSurface_t& mask, const pntSurface_t& source,
                uint32_t s) {
    // From the word that holds mask pixel s back to the one that holds mask pixel 0.
    const int64_t back = int64_t{s} * kBits / 32 * 4;
    for (int32_t r = 0; r < mask.height; ++r) {
        const BitRow selected(rowOf(mask, r), mask.width);
        const Plane pixels(rowOf(source, r), 0, int64_t{s} * kBits, int64_t{source.width} * kBits);
        paintRow<kBits>(rowAt(dest, r) - back, s, mask.width, &selected, 0, pixels);
    }
}

template <int kBits, bool kOnes>
void fillRect(void* data, int64_t stride, const pntRect_t& rect) {
    for (int64_t y = rect.y0; y < rect.y1; ++y) {
        fillBits(static_cast<uint8_t*>(data) + y * stride, int64_t{rect.x0} * kBits,
                 int64_t{rect.x1} * kBits, kOnes);
    }
}

template <int kBits, bool kOnes>
void fillMasked(const void* mask, int64_t maskStride, void* data, int64_t stride,
                const pntRect_t& rect) {
    const int64_t first = rect.x0 & ~31;
    const auto constant = Constant<kBits>::of(kOnes ? ~uint32_t{0} : 0);
    for (int64_t y = rect.y0; y < rect.y1; ++y) {
        const BitRow selected(static_cast<const uint8_t*>(mask) + (y - rect.y0) * maskStride,
                              rect.x1 - first);
        paintRow<kBits>(static_cast<uint8_t*>(data) + y * stride, first, rect.x1, &selected, first,
                        constant);
    }
}

struct General {
    const pntSurface_t& dest;
    const pntSurface_t& mask;
    const pntSurface_t& source;
    int64_t sx, sy, tw, th;
    bool tile;
    int64_t x, y;
    int64_t areaX;  // the area's first column; from a source plane, writing begins at x
    int64_t maskX;

    template <int kBits>
    void run() const {
        const int64_t end = areaX + mask.width;
        const auto constant = Constant<kBits>::of(static_cast<uint32_t>(source.stride));
        for (int64_t r = 0; r < mask.height; ++r) {
            const BitRow selected(rowOf(mask, mask.data ? r : 0), maskX + mask.width);
            const auto paint = [&](int64_t first, auto from) {
                paintRow<kBits>(rowAt(dest, y + r), first, end, mask.data ? &selected : nullptr,
                                areaX - maskX, from);
            };
            if (!source.data) {
                paint(areaX, constant);
            } else if (tile) {
                withTile<kBits>(rowOf(source, (sy + r) % th), tw, sx, areaX,
                                [&](auto from) { paint(areaX, from); });
            } else {
                paint(x, Plane(rowOf(source, sy + r), sx * kBits, x * kBits, (end - x) * kBits));
            }
        }
    }
};

}  // namespace

void pntPackedBltMasked(const pntSurface_t& dest, const pntSurface_t& mask,
                        const pntSurface_t& source, uint32_t sx, uint32_t sy, bool tile,
                        uint32_t tw, uint32_t th, bool align, uint32_t x, uint32_t y,
                        uint32_t maskX) {
    const General blit{dest, mask, source, sx, sy, tw, th, tile, x, y, align ? x & ~31u : x, maskX};
    switch (dest.bpp) {
        case 1:
            return blit.run<1>();
        case 2:
            return blit.run<2>();
        case 3:
            return blit.run<3>();
        case 4:
            return blit.run<4>();
    }
}

pntPackedTileFill pntPackedTileFill1Word = tileFill<1>;
pntPackedTileFill pntPackedTileFill1Narrow = tileFill<1>;
pntPackedTileFill pntPackedTileFill1Words = tileFill<1>;
pntPackedTileFill pntPackedTileFill1Any = tileFill<1>;
pntPackedTileFill pntPackedTileFill2Word = tileFill<2>;
pntPackedTileFill pntPackedTileFill2Narrow = tileFill<2>;
pntPackedTileFill pntPackedTileFill2Words = tileFill<2>;
pntPackedTileFill pntPackedTileFill2Any = tileFill<2>;
pntPackedTileFill pntPackedTileFill4Word = tileFill<4>;
pntPackedTileFill pntPackedTileFill4Narrow = tileFill<4>;
pntPackedTileFill pntPackedTileFill4Words = tileFill<4>;
pntPackedTileFill pntPackedTileFill4Any = tileFill<4>;

pntPackedTileFillMasked pntPackedTileFillMasked1Word = tileFillMasked<1>;
pntPackedTileFillMasked pntPackedTileFillMasked1Narrow = tileFillMasked<1>;
pntPackedTileFillMasked pntPackedTileFillMasked1Words = tileFillMasked<1>;
pntPackedTileFillMasked pntPackedTileFillMasked1Any = tileFillMasked<1>;
pntPackedTileFillMasked pntPackedTileFillMasked2Word = tileFillMasked<2>;
pntPackedTileFillMasked pntPackedTileFillMasked2Narrow = tileFillMasked<2>;
pntPackedTileFillMasked pntPackedTileFillMasked2Words = tileFillMasked<2>;
pntPackedTileFillMasked pntPackedTileFillMasked2Any = tileFillMasked<2>;
pntPackedTileFillMasked pntPackedTileFillMasked4Word = tileFillMasked<4>;
pntPackedTileFillMasked pntPackedTileFillMasked4Narrow = tileFillMasked<4>;
pntPackedTileFillMasked pntPackedTileFillMasked4Words = tileFillMasked<4>;
pntPackedTileFillMasked pntPackedTileFillMasked4Any = tileFillMasked<4>;

pntPackedCopy pntPackedCopy1 = copy<1>;
pntPackedCopy pntPackedCopy2 = copy<2>;
pntPackedCopy pntPackedCopy4 = copy<4>;
pntPackedCopyMasked pntPackedCopyMasked1 = copyMasked<1>;
pntPackedCopyMasked pntPackedCopyMasked2 = copyMasked<2>;
pntPackedCopyMasked pntPackedCopyMasked4 = copyMasked<4>;

pntPackedRect pntPackedRectSet1 = fillRect<1, true>;
pntPackedRect pntPackedRectSet2 = fillRect<2, true>;
pntPackedRect pntPackedRectSet3 = fillRect<3, true>;
pntPackedRect pntPackedRectSet4 = fillRect<4, true>;
pntPackedRect pntPackedRectClear1 = fillRect<1, false>;
pntPackedRect pntPackedRectClear2 = fillRect<2, false>;
pntPackedRect pntPackedRectClear3 = fillRect<3, false>;
pntPackedRect pntPackedRectClear4 = fillRect<4, false>;

pntPackedMask pntPackedMaskSet1 = fillMasked<1, true>;
pntPackedMask pntPackedMaskSet2 = fillMasked<2, true>;
pntPackedMask pntPackedMaskSet3 = fillMasked<3, true>;
pntPackedMask pntPackedMaskSet4 = fillMasked<4, true>;
pntPackedMask pntPackedMaskClear1 = fillMasked<1, false>;
pntPackedMask pntPackedMaskClear2 = fillMasked<2, false>;
pntPackedMask pntPackedMaskClear3 = fillMasked<3, false>;
pntPackedMask pntPackedMaskClear4 = fillMasked<4, false>;
