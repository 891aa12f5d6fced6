/*
 * Turns a plane of palette indexes into finished destination pixels. pntExpandIndexes first checks
 * the index depth, then builds a table with one ready pixel for each possible index, of colours or
 * of alpha as the destination's flags say, and last maps the plane through it. Changing a colour's
 * encoding thus costs one pass over the palette, not over the bitmap. Packed indexes go to the
 * unpacking kernels, 8-bit ones through a plain loop here; both read the table through the same
 * pointers.
 */
#include <algorithm>
#include <cstring>
#include <vector>

#include "bitmap/encoding.h"
#include "bitmap/kernels/palette.h"
#include "bitmap/palette.h"
#include "bitmap/plane_pair.h"
#include "foundation/failure.h"

// Palette indexes become pixels through a table of destination pixels, one for every value that an
// index can have.

namespace {

// The destination's pixels for every index, those beyond the palette's colours 0.
class IndexTable {
  public:
    // Makes room for 2^indexBits pixels: 4-bit indexes and 3-byte pixels take 16 * 3 = 48 bytes.
    // The resize also zeroes them. The pointers are taken after it, so data_ must not grow later.
    // Moving a table keeps its buffer and the pointers into it; a copy would still point into the
    // original.
    IndexTable(uint32_t indexBits, uint32_t pixelBytes)
        : bytes_(pixelBytes), pixels_(size_t{1} << indexBits) {
        data_.resize(pixels_.size() * bytes_);
        for (size_t i = 0; i < pixels_.size(); ++i)
            pixels_[i] = data_.data() + i * bytes_;
    }
    uint8_t* operator[](size_t i) { return data_.data() + i * bytes_; }
    const void* const* pixels() const { return pixels_.data(); }
    size_t count() const { return pixels_.size(); }

  private:
    size_t bytes_;
    std::vector<const void*> pixels_;
    std::vector<uint8_t> data_;
};

// `place` counts samples, not bytes. The value is on the 16-bit scale for both widths; the narrow
// case keeps its high byte without rounding, so 0x12FF is stored as 0x12.
void putSample(uint8_t* pixel, uint32_t place, bool wide, uint32_t value16) {
    if (wide) {
        const auto sample = static_cast<uint16_t>(value16);
        std::memcpy(pixel + 2 * place, &sample, 2);
    } else {
        pixel[place] = static_cast<uint8_t>(value16 >> 8);
    }
}

IndexTable colourTable(const cmnColorPalette& palette, uint32_t indexBits,
                       const pntPlaneFormat_t& format) {
    IndexTable table(indexBits, format.storedBits() / 8);
    const pntChannelMap to(format);
    const bool wide = pntEncodingOf(format) == pntEncoding::U16;
    // Stops at the shorter of the two: ten colours leave entries 10 to 15 of a 4-bit table at 0,
    // and colours that no index can reach are passed over.
    for (size_t i = 0; i < std::min<size_t>(table.count(), palette.count()); ++i) {
        const pntColor_t& color = palette[static_cast<uint32_t>(i)];
        // A colour with one channel, or with none stated, spreads its first sample over all colour
        // channels. Otherwise the channels that both sides have are written and the others stay 0.
        const uint32_t there = std::max<uint32_t>(color.channels, 1);
        const uint32_t channels =
            there == 1 ? pntColourChannels(format) : std::min(there, pntColourChannels(format));
        for (uint32_t c = 0; c < channels; ++c) {
            // Reversed colours are read from the end: with three channels, c = 0 takes sample 2.
            const uint32_t from = there == 1                       ? 0
                                  : color.flags & pntColorReversed ? there - 1 - c
                                                                   : c;
            // Times 257 repeats the byte: 0x80 becomes 0x8080 and 0xFF becomes 0xFFFF. The high
            // byte that putSample keeps is then the old value again.
            const uint32_t value =
                color.flags & pntColor16Bit ? color.samples16[from] : color.samples[from] * 257u;
            putSample(table[i], to.place[c], wide, value);
        }
    }
    return table;
}

IndexTable alphaTable(const cmnColorPalette& palette, uint32_t indexBits,
                      const pntPlaneFormat_t& format) {
    IndexTable table(indexBits, format.storedBits() / 8);
    for (size_t i = 0; i < std::min<size_t>(table.count(), palette.count()); ++i) {
        // The clamp keeps the scaled values within their sample. At 8 bits 0.5 gives 127.5 + 0.5 =
        // 128, shifted up because putSample takes the high byte; 32-bit alpha stores the float
        // itself.
        const float alpha = std::clamp(palette[static_cast<uint32_t>(i)].alpha, 0.0f, 1.0f);
        if (format.storedBits() == 32)
            std::memcpy(table[i], &alpha, 4);
        else if (format.storedBits() == 16)
            putSample(table[i], 0, true, static_cast<uint32_t>(alpha * 65535 + 0.5f));
        else
            putSample(table[i], 0, false, static_cast<uint32_t>(alpha * 255 + 0.5f) << 8);
    }
    return table;
}

pntPaletteExpand& paletteKernel(uint32_t indexBits, bool wide, uint32_t channels) {
    static pntPaletteExpand* const kKernels[3][2][4] = {
        {{&pntPaletteExpand1To8x1, &pntPaletteExpand1To8x3, &pntPaletteExpand1To8x4,
          &pntPaletteExpand1To8xN},
         {&pntPaletteExpand1To16x1, &pntPaletteExpand1To16x3, &pntPaletteExpand1To16x4,
          &pntPaletteExpand1To16xN}},
        {{&pntPaletteExpand2To8x1, &pntPaletteExpand2To8x3, &pntPaletteExpand2To8x4,
          &pntPaletteExpand2To8xN},
         {&pntPaletteExpand2To16x1, &pntPaletteExpand2To16x3, &pntPaletteExpand2To16x4,
          &pntPaletteExpand2To16xN}},
        {{&pntPaletteExpand4To8x1, &pntPaletteExpand4To8x3, &pntPaletteExpand4To8x4,
          &pntPaletteExpand4To8xN},
         {&pntPaletteExpand4To16x1, &pntPaletteExpand4To16x3, &pntPaletteExpand4To16x4,
          &pntPaletteExpand4To16xN}},
    };
    // Depths 1, 2 and 4 use rows 0, 1 and 2. A depth of 3 would land on the row for 4, so
    // checkIndexes has to come first.
    const int column = channels == 1 ? 0 : channels == 3 ? 1 : channels == 4 ? 2 : 3;
    return *kKernels[indexBits == 4 ? 2 : indexBits - 1][wide][column];
}

void expand(const pntPlanePair& p, const IndexTable& table) {
    const uint32_t indexBits = p.sourceFormat.storedBits();
    const uint32_t bytes = p.destFormat.storedBits() / 8;
    const pntSize_t size = p.size();
    if (indexBits < 8) {
        const bool wide = pntEncodingOf(p.destFormat) == pntEncoding::U16;
        // Counted from the stored bytes, so padding is moved along with the samples: 32 bits of
        // 8-bit samples give 4, and 48 bits of 16-bit samples give 6 / 2 = 3.
        const uint32_t channels = bytes / (wide ? 2 : 1);
        const pntSurface_t from{p.source.data, p.sourceStride(), 0,         0,
                                size.width,    size.height,      indexBits, nullptr};
        const pntSurface_t to{
            p.dest.data, p.destStride(), 0, 0, size.width, size.height, p.destFormat.storedBits(),
            nullptr};
        paletteKernel(indexBits, wide, channels)(from, to, table.pixels());
        return;
    }
    for (int32_t y = 0; y < size.height; ++y) {
        const uint8_t* index = p.sourceRow(y);
        uint8_t* pixel = p.destRow(y);
        for (int32_t x = 0; x < size.width; ++x, pixel += bytes)
            std::memcpy(pixel, table.pixels()[index[x]], bytes);
    }
}

bool checkIndexes(const pntPlane_t& plane, const pntPlaneFormat_t& format) {
    const uint32_t bits = format.storedBits();
    if (plane.palette && (bits == 1 || bits == 2 || bits == 4 || bits == 8))
        return true;
    // A missing palette is reported as depth 0, whatever depth the plane has.
    cmnErrorLog::Add(cmnAboutImages, cmnInvalid, cmnRecord, "pntBitmap::Plane_t::convertPaletted",
                     "Illegal bitdepth for palette index: %i", plane.palette ? bits : 0);
    return false;
}

}  // namespace

// Where the check fails, the destination stays as it was and the log entry is the only sign, since
// nothing is returned.
void pntExpandIndexes(const pntPlanePair& p) {
    if (!checkIndexes(p.source, p.sourceFormat))
        return;
    const auto table = p.destFormat.flags & pntPlaneAlpha ? alphaTable : colourTable;
    expand(p, table(*p.source.palette, p.sourceFormat.storedBits(), p.destFormat));
}
