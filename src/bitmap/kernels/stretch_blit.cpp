#include "bitmap/kernels/stretch_blit.h"

#include <algorithm>

#include "bitmap/kernels/packed_bits.h"
#include "bitmap/kernels/stretch_blit_kernels.h"

// Every blit is the product of three choices: how a source pixel becomes a destination pixel (the
// cell of the grid), which source pixel lands where, and the raster operation.
//
// The rectangle is worked on in strips narrow enough for buffers on the stack. For a strip, the
// source column of each of its columns is worked out once. Each source row that occurs is then
// derived once into a line of destination pixels, and the operation combines that line with every
// destination row that shows it. All operations work bit by bit, so that combining knows nothing of
// pixels: a line of packed pixels begins at the same bit of its first byte as the destination's.
//
// Where widths and depths are equal and nothing is mirrored, the source row itself is the line.

namespace {

constexpr int kStrip = 1024;

// Source pixels at `columns` of `row`, as destination pixels that begin `phase` bits after the
// top of `line`.
using Derive = void (*)(uint8_t* line, int phase, const uint8_t* row, const int32_t* columns,
                        int count, const void* palette);

template <int kBits>
unsigned packedPixel(const uint8_t* row, int32_t column) {
    constexpr int kPerByte = 8 / kBits;
    const unsigned field = static_cast<unsigned>(column) % kPerByte;
    const unsigned shift = 8 - kBits * (field + 1);
    return row[static_cast<unsigned>(column) / kPerByte] >> shift & ((1 << kBits) - 1);
}

template <int kBits>
void derivePacked(uint8_t* line, int phase, const uint8_t* row, const int32_t* columns, int count,
                  const void*) {
    unsigned gathered = 0;
    int used = phase;
    for (int i = 0; i < count; ++i) {
        gathered = gathered << kBits | packedPixel<kBits>(row, columns[i]);
        used += kBits;
        if (used == 8) {
            *line++ = static_cast<uint8_t>(gathered);
            used = 0;
        }
    }
    if (used)
        *line = static_cast<uint8_t>(gathered << (8 - used));
}

template <int kBytes>
void deriveBytes(uint8_t* line, int, const uint8_t* row, const int32_t* columns, int count,
                 const void*) {
    for (int i = 0; i < count; ++i, line += kBytes) {
        std::memcpy(line, row + int64_t{columns[i]} * kBytes, kBytes);
    }
}

template <int kBits, int kBytes>
void derivePalette(uint8_t* line, int, const uint8_t* row, const int32_t* columns, int count,
                   const void* palette) {
    constexpr int kEntry = kBytes == 6 ? 8 : 4;
    for (int i = 0; i < count; ++i, line += kBytes) {
        const unsigned index = packedPixel<kBits>(row, columns[i]);
        std::memcpy(line, static_cast<const uint8_t*>(palette) + index * kEntry, kBytes);
    }
}

// floor(i * 255 / 31)
constexpr uint8_t widened5(unsigned field) {
    return static_cast<uint8_t>(field * 255 / 31);
}

void derive16To24(uint8_t* line, int, const uint8_t* row, const int32_t* columns, int count,
                  const void*) {
    for (int i = 0; i < count; ++i, line += 3) {
        const uint8_t* pixel = row + int64_t{columns[i]} * 2;
        const unsigned fields = pixel[0] | pixel[1] << 8;
        line[0] = widened5(fields & 31);
        line[1] = widened5(fields >> 5 & 31);
        line[2] = widened5(fields >> 10 & 31);
    }
}

void derive32To24(uint8_t* line, int, const uint8_t* row, const int32_t* columns, int count,
                  const void*) {
    for (int i = 0; i < count; ++i, line += 3) {
        std::memcpy(line, row + int64_t{columns[i]} * 4, 3);
    }
}

struct Conversion {
    uint32_t sourceBits;
    uint32_t destBits;
    bool palette;
    Derive derive;
};

constexpr Conversion kConversions[] = {
    {1, 8, true, derivePalette<1, 1>},  {1, 16, true, derivePalette<1, 2>},
    {1, 24, true, derivePalette<1, 3>}, {1, 32, true, derivePalette<1, 4>},
    {1, 48, true, derivePalette<1, 6>}, {4, 8, true, derivePalette<4, 1>},
    {4, 16, true, derivePalette<4, 2>}, {4, 24, true, derivePalette<4, 3>},
    {4, 32, true, derivePalette<4, 4>}, {4, 48, true, derivePalette<4, 6>},
    {8, 8, true, derivePalette<8, 1>},  {8, 16, true, derivePalette<8, 2>},
    {8, 24, true, derivePalette<8, 3>}, {8, 32, true, derivePalette<8, 4>},
    {8, 48, true, derivePalette<8, 6>}, {1, 1, false, derivePacked<1>},
    {2, 2, false, derivePacked<2>},     {4, 4, false, derivePacked<4>},
    {8, 8, false, deriveBytes<1>},      {16, 16, false, deriveBytes<2>},
    {24, 24, false, deriveBytes<3>},    {32, 32, false, deriveBytes<4>},
    {48, 48, false, deriveBytes<6>},    {16, 24, false, derive16To24},
    {32, 24, false, derive32To24},
};

const Conversion* findConversion(const pntStretchCell& cell) {
    for (const Conversion& each : kConversions) {
        if (each.sourceBits == cell.sourceBits && each.destBits == cell.destBits &&
            each.palette == cell.palette) {
            return &each;
        }
    }
    return nullptr;
}

// Combines `count` bits of the source, from bit `from` of its row, with the destination from bit
// `to`.
using Apply = void (*)(uint8_t* dest, int64_t to, const uint8_t* source, int64_t from,
                       int64_t count);

template <class Combine>
void apply(uint8_t* dest, int64_t to, const uint8_t* source, int64_t from, int64_t count) {
    const int phase = static_cast<int>(to & 7);
    dest += to >> 3;
    if (phase == (from & 7)) {
        combineBits(dest, source + (from >> 3), phase, count, Combine());
        return;
    }
    // Bits that lie differently in their bytes are first moved to the destination's places.
    constexpr int64_t kPiece = 8 * 512;
    uint8_t line[kPiece / 8];
    for (int64_t done = 0; done < count;) {
        const int skip = done ? 0 : phase;
        const int64_t piece = std::min(kPiece - skip, count - done);
        copyBits(line, skip, source, from + done, piece);
        combineBits(dest + (phase + done) / 8, line, skip, piece, Combine());
        done += piece;
    }
}

struct Not {
    template <class Word>
    Word operator()(Word, Word source) const {
        return static_cast<Word>(~source);
    }
};
struct AndNot {
    template <class Word>
    Word operator()(Word dest, Word source) const {
        return static_cast<Word>(dest & ~source);
    }
};
struct Xor {
    template <class Word>
    Word operator()(Word dest, Word source) const {
        return static_cast<Word>(dest ^ source);
    }
};
struct And {
    template <class Word>
    Word operator()(Word dest, Word source) const {
        return static_cast<Word>(dest & source);
    }
};
struct Or {
    template <class Word>
    Word operator()(Word dest, Word source) const {
        return static_cast<Word>(dest | source);
    }
};

Apply operation(uint32_t code) {
    switch (code) {
        case 0x22:
            return apply<AndNot>;
        case 0x33:
            return apply<Not>;
        case 0x66:
            return apply<Xor>;
        case 0x88:
            return apply<And>;
        case 0xEE:
            return apply<Or>;
        default:
            return copyBits;
    }
}

// The quotients first / size, (first + step) / size, ..., (first + (count - 1) * step) / size.
class Steps {
  public:
    Steps(int64_t first, int64_t step, int64_t size)
        : value_(first / size),
          rest_(first % size),
          whole_(step / size),
          part_(step % size),
          size_(size) {}

    int64_t next() {
        const int64_t value = value_;
        value_ += whole_;
        rest_ += part_;
        if (rest_ >= size_) {
            rest_ -= size_;
            ++value_;
        }
        return value;
    }

  private:
    int64_t value_, rest_, whole_, part_, size_;
};

// The clipped part of a blit: destination row by row, with the source row that it shows.
struct Rows {
    uint8_t* dest;
    int64_t destStep;
    const uint8_t* source;
    int64_t sourceStride;
    int64_t count;
    int64_t offset;  // of the first row within the rectangle, as the source is read
    int64_t sourceHeight;
    int64_t height;

    template <class Row>
    void each(Row row) const {
        Steps steps(offset * sourceHeight, sourceHeight, height);
        for (int64_t i = 0; i < count; ++i) {
            row(dest + i * destStep, source + steps.next() * sourceStride);
        }
    }
};

}  // namespace

void pntStretchCell::blit(const pntSurface_t& dest, const pntSurface_t& source,
                          const pntRect_t& rect, const pntRect_t& clip, uint32_t code,
                          bool upsideDown) const {
    const Conversion* conversion = findConversion(*this);
    const int64_t x0 = std::max(rect.x0, clip.x0), x1 = std::min(rect.x1, clip.x1);
    const int64_t y0 = std::max(rect.y0, clip.y0), y1 = std::min(rect.y1, clip.y1);
    if (!conversion || x0 >= x1 || y0 >= y1)
        return;

    const int64_t width = int64_t{rect.x1} - rect.x0;
    const int64_t sourceWidth = std::max(source.width, 0);
    const int64_t firstRow = upsideDown ? y1 - 1 : y0;
    const Rows rows{
        static_cast<uint8_t*>(dest.data) + (firstRow - dest.y) * dest.stride,
        upsideDown ? -dest.stride : dest.stride,
        static_cast<const uint8_t*>(source.data) + source.y * source.stride,
        source.stride,
        y1 - y0,
        upsideDown ? rect.y1 - y1 : y0 - rect.y0,
        std::abs(int64_t{source.height}),
        int64_t{rect.y1} - rect.y0,
    };
    const Apply combine = operation(code);
    const int64_t left = x0 - dest.x;

    if (!palette && !mirrored && sourceBits == destBits && width == sourceWidth) {
        const int64_t from = (source.x + x0 - rect.x0) * sourceBits;
        rows.each([&](uint8_t* to, const uint8_t* line) {
            combine(to, left * destBits, line, from, (x1 - x0) * destBits);
        });
        return;
    }

    int32_t columns[kStrip];
    uint8_t line[kStrip * 6 + 1];
    Steps steps((x0 - rect.x0) * sourceWidth, sourceWidth, width);
    for (int64_t done = 0; done < x1 - x0; done += kStrip) {
        const int count = static_cast<int>(std::min<int64_t>(kStrip, x1 - x0 - done));
        for (int i = 0; i < count; ++i) {
            columns[i] = static_cast<int32_t>(source.x + steps.next());
        }
        // Mirrored, the strips lie from right to left, each with its columns reversed.
        if (mirrored)
            std::reverse(columns, columns + count);
        const int64_t first = mirrored ? x1 - x0 - done - count : done;
        const int64_t to = (left + first) * destBits;
        const int phase = static_cast<int>(to & 7);
        const uint8_t* shown = nullptr;
        rows.each([&](uint8_t* row, const uint8_t* from) {
            if (from != shown) {
                conversion->derive(line, phase, from, columns, count, source.palette);
            }
            shown = from;
            combine(row, to, line, phase, int64_t{count} * destBits);
        });
    }
}

void pntRopStretchBlt(const pntSurface_t& dest, const pntSurface_t& source, const pntRect_t& rect,
                      const pntRect_t& clip, uint32_t code) {
    const auto ordered = [](const pntRect_t& r) {
        return pntRect_t{std::min(r.x0, r.x1), std::min(r.y0, r.y1), std::max(r.x0, r.x1),
                         std::max(r.y0, r.y1)};
    };
    const bool clips =
        clip.x0 != rect.x0 || clip.y0 != rect.y0 || clip.x1 != rect.x1 || clip.y1 != rect.y1;
    const pntRect_t area = ordered(rect);
    const bool indexed = source.palette && source.bpp <= 8;
    const pntStretchCell cell{source.bpp, dest.bpp, indexed, rect.x1 < rect.x0};
    cell.blit(dest, source, area, clips ? clip : area, code, rect.y1 < rect.y0);
}
