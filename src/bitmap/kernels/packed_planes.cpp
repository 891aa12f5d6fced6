#include "bitmap/kernels/packed_planes.h"

#include <array>

#include "bitmap/kernels/packed_bits.h"

// All masked kernels and the tile fills are one loop. A row is taken in blocks of 32 pixels that
// begin at multiples of 32, which are as many 32-bit words as a pixel has bits, whatever the depth.
// A block's 32 mask bits, cut to the area, are widened to masks of those words; the words then
// become (old AND NOT mask) OR (new AND mask). The new words come from a constant, a tile or a
// source plane. Blocks without a selected pixel are neither read nor written.

namespace {

// Entry n holds the bits of byte n, each repeated kBits times.
template <int kBits>
constexpr std::array<uint32_t, 256> widenedBytes() {
    std::array<uint32_t, 256> table{};
    for (uint32_t byte = 0; byte < 256; ++byte) {
        for (int bit = 0; bit < 8; ++bit) {
            if (byte >> bit & 1)
                table[byte] |= ((1u << kBits) - 1) << bit * kBits;
        }
    }
    return table;
}
constexpr std::array<uint32_t, 256> pntMaskExpandByte2 = widenedBytes<2>();
constexpr std::array<uint32_t, 256> pntMaskExpandByte3 = widenedBytes<3>();
constexpr std::array<uint32_t, 256> pntMaskExpandByte4 = widenedBytes<4>();

// The masks of the words of a block.
template <int kBits>
std::array<uint32_t, kBits> widened(uint32_t mask) {
    const uint32_t a = mask >> 24, b = mask >> 16 & 255, c = mask >> 8 & 255, d = mask & 255;
    if constexpr (kBits == 1) {
        return {mask};
    } else if constexpr (kBits == 2) {
        const auto& table = pntMaskExpandByte2;
        return {table[a] << 16 | table[b], table[c] << 16 | table[d]};
    } else if constexpr (kBits == 3) {
        const auto& table = pntMaskExpandByte3;
        return {table[a] << 8 | table[b] >> 16, table[b] << 16 | table[c] >> 8,
                table[c] << 24 | table[d]};
    } else {
        const auto& table = pntMaskExpandByte4;
        return {table[a], table[b], table[c], table[d]};
    }
}

// The sources of new words: seek(bit) moves to a word of the row by the position of its first bit,
// next() gives it and moves on.

class Constant {
  public:
    explicit Constant(uint32_t word) : word_(word) {}
    void seek(int64_t) {}
    uint32_t next() { return word_; }

  private:
    uint32_t word_;
};

// Bit `from` of the source's row lands on bit `to` of the destination's.
class Plane {
  public:
    Plane(const void* row, int64_t from, int64_t to, int64_t bits)
        : row_(row, from + bits), offset_(from - to) {}
    void seek(int64_t bit) { at_ = bit + offset_; }
    uint32_t next() {
        const uint32_t word = row_.read32(at_);
        at_ += 32;
        return word;
    }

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

    uint32_t next() {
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
        return bits;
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

// Writes the pixels `first` to `end` - 1 of a row where the mask is set; mask bit 0 lies over
// pixel `maskOrigin`.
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
        uint8_t* word = row + x / 8 * kBits;
        if (selected == ~uint32_t{0}) {
            for (int i = 0; i < kBits; ++i, word += 4)
                storeBig(word, source.next());
            continue;
        }
        for (const uint32_t bits : widened<kBits>(selected)) {
            const uint32_t value = source.next();
            if (bits)
                storeBig(word, (loadBig<uint32_t>(word) & ~bits) | (value & bits));
            word += 4;
        }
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
        const Tile source(rowOf(tile, (oy + j) % th), int64_t{tw} * kBits, int64_t{ox} * kBits,
                          first * kBits);
        paintRow<kBits>(rowAt(dest, int64_t{y0} + j), first, end, nullptr, 0, source);
    }
}

template <int kBits>
void tileFillMasked(const pntSurface_t& dest, const pntSurface_t& mask, const pntSurface_t& tile,
                    uint32_t ox, uint32_t oy, uint32_t tw, uint32_t th) {
    for (int32_t r = 0; r < mask.height; ++r) {
        const BitRow selected(rowOf(mask, r), mask.width);
        const Tile source(rowOf(tile, (oy + static_cast<uint32_t>(r)) % th), int64_t{tw} * kBits,
                          int64_t{ox} * kBits, 0);
        paintRow<kBits>(rowAt(dest, r), 0, mask.width, &selected, 0, source);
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
    for (int64_t y = rect.y0; y < rect.y1; ++y) {
        const BitRow selected(static_cast<const uint8_t*>(mask) + (y - rect.y0) * maskStride,
                              rect.x1 - first);
        paintRow<kBits>(static_cast<uint8_t*>(data) + y * stride, first, rect.x1, &selected, first,
                        Constant(kOnes ? ~uint32_t{0} : 0));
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
        for (int64_t r = 0; r < mask.height; ++r) {
            const BitRow selected(rowOf(mask, mask.data ? r : 0), maskX + mask.width);
            const auto paint = [&](int64_t first, auto from) {
                paintRow<kBits>(rowAt(dest, y + r), first, end, mask.data ? &selected : nullptr,
                                areaX - maskX, from);
            };
            if (!source.data) {
                paint(areaX, Constant(static_cast<uint32_t>(source.stride)));
            } else if (tile) {
                paint(areaX,
                      Tile(rowOf(source, (sy + r) % th), tw * kBits, sx * kBits, areaX * kBits));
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
