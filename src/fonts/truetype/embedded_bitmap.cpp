/*
 * Finds a ready-made bitmap for the current glyph in 'EBLC' and 'EBDT' and copies it into a
 * character. Both entry points run the same search: output kind, size, slant and weight choose a
 * strike, the strike's ranges lead to an index subtable, and that gives the image's place and
 * format. `fzenSbitFind` turns the metrics into a header; `fzenSbitCopy` searches again and lets
 * `Painter` set the pixels. Nothing is kept between the two, so the request, the size and the
 * glyph index must be the same for both, and the character needs its dimensions before the copy.
 */
#include "fonts/truetype/embedded_bitmap.h"

#include <algorithm>

#include "fonts/core/context.h"
#include "fonts/truetype/font.h"

// 'EBLC' lists strikes, the bitmaps of one size. A strike has ranges of glyphs, each with an index
// subtable that says where in 'EBDT' the images lie. An image has rows of whole bytes or runs on
// from row to row, or is composed of other glyphs' images. Its metrics stand before it, or once for
// all in the index subtable.

namespace {

constexpr int deepestNesting = 8;
constexpr int mostComponents = 256;  // in one composite bitmap, nested ones included
constexpr std::uint32_t mostStrikes = 1000;
// Glyph indexes have 16 bits, so a list of distinct glyphs cannot be longer; larger counts in the
// data are cut to this.
constexpr std::uint32_t mostGlyphs = 0x10000;

constexpr int boldThreshold = 3277;  // of the request's `outlineParam`

enum StrikeFlags : std::uint8_t { strikeBold = 4, strikeItalic = 8 };

// In the order of the bytes in the table. Small and big metrics agree in these first five, so one
// reader serves both.
struct Metrics {
    std::uint8_t height, width;
    std::int8_t bearingX, bearingY;
    std::uint8_t advance;
};

// A glyph's bitmap in a strike.
struct FzenSbitGlyph {
    int format;
    Metrics metrics;
    // Kept beside `image`, which is only a view of this block's bytes.
    FzenTtBlock block;
    FzenTtBytes image;  // within the block, without its metrics
};

struct Strike {
    std::uint64_t ranges;  // where in 'EBLC' its index begins, with the list of ranges
    std::uint32_t rangeCount;
};

// A stretch of 'EBLC' that ends early where the table does.
FzenTtBlock indexBlock(const FzenTtTables& tables, std::uint64_t offset, std::uint64_t length) {
    const std::uint64_t size = tables.places[fzenTtEblc].length;
    return {tables, fzenTtEblc, offset, offset < size ? std::min(length, size - offset) : 0};
}

// Text that leans by 10 to 14 degrees wants an italic strike; any other slant wants the outline.
bool isItalic(const FzenSize& size) {
    return size.c >= 0.1763153076171875 * size.d && size.c < 0.24932861328125 * size.d;
}

// Takes the first strike that matches exactly; there is no scaling from a near size. Leaves
// `strike` alone when it returns false.
bool findStrike(const FzenContext& context, const FzenTtTables& tables, bool bold, Strike& strike) {
    const FzenSize& size = context.size;
    const bool italic = isItalic(size);
    // Rows of a strike run straight across, so `b` must be 0. The positive size is also what
    // `fzenSbitMetrics` relies on when it divides by it.
    if (size.pixelsPerEmX <= 0 || size.pixelsPerEmY <= 0 || size.b != 0 || (size.c != 0 && !italic))
        return false;
    // The count comes from the font, so it is capped, and the loop also stops where the table
    // ends.
    const std::uint32_t count = std::min(indexBlock(tables, 0, 8).bytes().u32(4), mostStrikes);
    const FzenTtBlock block = indexBlock(tables, 0, 8 + 48ull * count);
    const FzenTtBytes& index = block.bytes();
    for (std::uint64_t i = 0; i < count && index.has(8 + 48 * i, 48); ++i) {
        const std::uint8_t* const entry = index.data + 8 + 48 * i;
        const int flags = entry[47];
        // Bytes 44 and 45 are the pixels per em, 46 the bits per pixel. Being bytes, they match no
        // request above 255 pixels, and only images of one bit per pixel are taken.
        if (entry[44] != size.pixelsPerEmX || entry[45] != size.pixelsPerEmY || entry[46] != 1 ||
            bool(flags & strikeBold) != bold || bool(flags & strikeItalic) != italic)
            continue;
        strike = {fzenBig32(entry), fzenBig32(entry + 8)};
        return true;
    }
    return false;
}

Metrics readMetrics(const FzenTtBytes& bytes) {
    const std::uint8_t* const m = bytes.at(0, 5);
    return {m[0], m[1], static_cast<std::int8_t>(m[2]), static_cast<std::int8_t>(m[3]), m[4]};
}

// Where an image lies, from the start of its range's images.
struct Location {
    std::uint64_t offset, length;
};

// The position of a glyph among `count` entries of `size` bytes; `count` when it is not there.
std::uint32_t positionOf(FzenMeter& meter, const FzenTtBytes& list, std::uint32_t count,
                         std::uint32_t size, std::uint32_t glyph) {
    std::uint32_t i = 0;
    while (i < count && list.u16(std::uint64_t{i} * size) != glyph)
        ++i;
    // Charges for the entries passed over, so long linear searches count against the meter.
    meter.add(i * fzenCost::searchedEntry);
    return i;
}

// Formats 1, 3 and 4 store offsets, and an image ends where the next begins; formats 2 and 5 have
// images of one size, which are multiplied out. Formats 4 and 5 list their glyphs and ignore
// `index`. Length 0 means no image: a glyph not listed, an unknown format, or offsets that do not
// increase.
Location fzenSbitIndexLookup(FzenMeter& meter, const FzenTtBytes& subtable, std::uint32_t index,
                             std::uint32_t glyph) {
    const auto between = [](std::uint64_t from, std::uint64_t to) {
        return Location{from, to > from ? to - from : 0};
    };
    switch (subtable.u16(0)) {
        case 1:
            return between(subtable.u32(8 + 4ull * index), subtable.u32(12 + 4ull * index));
        case 2:
            return {std::uint64_t{subtable.u32(8)} * index, subtable.u32(8)};
        case 3:
            return between(subtable.u16(8 + 2ull * index), subtable.u16(10 + 2ull * index));
        case 4: {
            const std::uint32_t count = std::min(subtable.u32(8), mostGlyphs);
            const std::uint64_t i = positionOf(meter, subtable.from(12), count, 4, glyph);
            if (i == count)
                return {};
            // Entries are pairs of glyph and offset from byte 12 on. For entry 1 the image runs
            // from the offset at 18 to the one at 22, so the last glyph needs a further pair
            // behind it.
            return between(subtable.u16(14 + 4 * i), subtable.u16(18 + 4 * i));
        }
        case 5: {
            const std::uint32_t count = std::min(subtable.u32(20), mostGlyphs);
            const std::uint32_t i = positionOf(meter, subtable.from(24), count, 2, glyph);
            if (i == count)
                return {};
            return {std::uint64_t{subtable.u32(8)} * i, subtable.u32(8)};
        }
        default:
            return {};
    }
}

// The bytes of an index subtable for a range of `count` glyphs, by its first 24.
std::uint64_t fzenSbitIndexSize(const FzenTtBytes& head, std::uint64_t count) {
    // Formats 1, 3 and 4 have one entry more than glyphs, for the end of the last image: format 1
    // with 3 glyphs has 8 + 4 * 4 = 24 bytes. Formats 4 and 5 bring their own count and do not use
    // `count`.
    switch (head.u16(0)) {
        case 1:
            return 12 + 4 * count;
        case 3:
            return 10 + 2 * count;
        case 4:
            return 16 + 4ull * head.u32(8);
        case 5:
            return 24 + 2ull * head.u32(20);
        default:
            return 20;
    }
}

FzenTtBlock fzenSbitIndexRead(const FzenTtTables& tables, std::uint64_t offset,
                              std::uint64_t count) {
    return indexBlock(tables, offset,
                      fzenSbitIndexSize(indexBlock(tables, offset, 24).bytes(), count));
}

// The metrics that lead an image of each format: small ones of 5 bytes, big ones of 8.
unsigned metricsSize(int format) {
    constexpr std::uint8_t sizes[] = {0, 5, 5, 0, 0, 0, 8, 8, 5, 8};
    return format < 10 ? sizes[format] : 0;
}

bool findInStrike(const FzenTtFont& font, const Strike& strike, std::uint32_t glyph,
                  FzenSbitGlyph& found) {
    const FzenTtTables& tables = font.tables;
    const FzenTtBlock list = indexBlock(tables, strike.ranges, 8ull * strike.rangeCount);
    const FzenTtBytes& ranges = list.bytes();
    std::uint64_t low = 0;
    std::uint64_t high = strike.rangeCount;
    // Finds the first range whose last glyph is not below `glyph`, which requires ranges in
    // ascending order. With ranges 3 to 5 and 10 to 12, glyph 7 ends at the second, whose first
    // glyph is above it, so there is no bitmap.
    while (low < high) {
        const std::uint64_t middle = (low + high) / 2;
        if (ranges.u16(8 * middle + 2) < glyph)
            low = middle + 1;
        else
            high = middle;
    }
    if (low == strike.rangeCount || ranges.u16(8 * low) > glyph)
        return false;

    const std::uint32_t first = ranges.u16(8 * low);
    // The subtable's offset counts from the strike's list of ranges, not from the start of 'EBLC'.
    const FzenTtBlock index = fzenSbitIndexRead(tables, strike.ranges + ranges.u32(8 * low + 4),
                                                ranges.u16(8 * low + 2) - first + 1);
    const FzenTtBytes& subtable = index.bytes();
    const Location location =
        fzenSbitIndexLookup(*font.globals.meter, subtable, glyph - first, glyph);
    if (location.length == 0)
        return false;
    found.format = subtable.u16(2);
    found.block = {tables, fzenTtEbdt, subtable.u32(4) + location.offset, location.length};
    found.image = found.block.bytes();
    const unsigned leading = metricsSize(found.format);
    const int indexFormat = subtable.u16(0);
    // Format 5 images carry no metrics; index formats 2 and 5 hold them at byte 12 for all their
    // glyphs. Without metrics from either place the glyph counts as not found.
    if (leading)
        found.metrics = readMetrics(found.image);
    else if (found.format == 5 && (indexFormat == 2 || indexFormat == 5))
        found.metrics = readMetrics(subtable.from(12));
    else
        return false;
    found.image = found.image.from(leading);
    return true;
}

bool findStrikeOf(const FzenContext& context, const FzenTtFont& font, Strike& strike) {
    const std::uint16_t kind = fzenOutputKind(context.selected);
    const FzenTtTables& tables = font.tables;
    if ((kind != fzenKindBitmap && kind != fzenKindStrikes) || !tables.has(fzenTtEblc) ||
        !tables.has(fzenTtEbdt))
        return false;
    const bool bold = context.selected.outlineParam > boldThreshold;
    // A bold request falls back to a regular strike, but a regular one never takes a bold strike.
    // The fallback is for a missing strike, not for a glyph that the bold strike lacks.
    return findStrike(context, tables, bold, strike) ||
           (bold && findStrike(context, tables, false, strike));
}

// Copies images into a bitmap, clipped to it.
class Painter {
  public:
    Painter(const FzenTtFont& font, const Strike& strike, FzenChar& to)
        : font_(font), strike_(strike), to_(to) {}

    // Draws at `x`, `y` by the image's format. Formats 1 and 6 pad each row to whole bytes, while
    // 2, 5 and 7 run on: at width 10 the rows are 16 or 10 bits apart. Format 8 has a padding byte
    // between its metrics and the component list.
    std::uint16_t fzenSbitDraw(const FzenSbitGlyph& glyph, int x, int y, int depth) {
        switch (glyph.format) {
            case 1:
            case 6:
                return fzenSbitBits(glyph, (glyph.metrics.width + 7) & ~7, x, y);
            case 2:
            case 5:
            case 7:
                return fzenSbitBits(glyph, glyph.metrics.width, x, y);
            case 8:
                return drawComponents(glyph.image.from(1), x, y, depth);
            case 9:
                return drawComponents(glyph.image, x, y, depth);
            case 3:
            case 4:
                return fzenTtErrorImageObsolete;
            default:
                return fzenTtErrorImageFormat;
        }
    }

  private:
    // `pitch` bits from one row of the image to the next.
    std::uint16_t fzenSbitBits(const FzenSbitGlyph& glyph, std::uint32_t pitch, int left, int top) {
        const Metrics& m = glyph.metrics;
        // Checked once for the whole image, before any pixel is set; the loops below read without
        // further checks.
        if (glyph.image.size * 8 < std::uint64_t{pitch} * m.height)
            return fzenTtErrorImageFormat;
        font_.globals.meter->add(std::uint64_t{m.width} * m.height * fzenCost::imagePixel);
        // Starting at -top and -left skips what lies above or left of the bitmap, since component
        // offsets can be negative.
        for (int row = std::max(0, -top); row < m.height && top + row < to_.height; ++row) {
            std::uint8_t* const to =
                to_.data() + static_cast<std::size_t>(top + row) * to_.bytesPerRow;
            for (int column = std::max(0, -left); column < m.width && left + column < to_.width;
                 ++column) {
                const std::uint32_t bit = row * pitch + column;
                // The leftmost pixel is the highest bit: with a pitch of 16, row 2 and column 3
                // are bit 35, which is mask 0x10 in byte 4. Pixels are only ever set, so
                // overlapping components add up and the bitmap must be cleared beforehand.
                if (glyph.image.data[bit >> 3] & 0x80 >> (bit & 7))
                    to[(left + column) >> 3] |= 0x80 >> ((left + column) & 7);
            }
        }
        return fzenOk;
    }

    // The list is a count and entries of 4 bytes: glyph, x offset, y offset. Components are looked
    // up in the same strike and placed by these offsets alone, not by their own bearings. After an
    // error, the components already drawn stay in the bitmap.
    std::uint16_t drawComponents(const FzenTtBytes& list, int x, int y, int depth) {
        const unsigned count = list.u16(0);
        for (unsigned i = 0; i < count; ++i) {
            FzenSbitGlyph component{};
            // The depth stops composites that contain themselves; the total stops those that
            // branch widely at each level. The counter belongs to the `Painter`, so each copy
            // needs a new one.
            if (depth == deepestNesting || ++components_ > mostComponents ||
                !findInStrike(font_, strike_, list.u16(2 + 4 * i), component))
                return fzenTtErrorImageComponent;
            const auto xOffset = static_cast<std::int8_t>(list.u8(4 + 4 * i));
            const auto yOffset = static_cast<std::int8_t>(list.u8(5 + 4 * i));
            if (const std::uint16_t error =
                    fzenSbitDraw(component, x + xOffset, y + yOffset, depth + 1))
                return error;
        }
        return fzenOk;
    }

    const FzenTtFont& font_;
    const Strike& strike_;
    FzenChar& to_;
    int components_ = 0;
};

void fzenSbitMetrics(const FzenContext& context, const FzenTtFont& font, const Metrics& m,
                     FzenChar& header) {
    const std::uint16_t align = context.rowAlignBits;
    header.width = m.width;
    header.height = m.height;
    header.rows = m.height;
    // Rounds the row up to whole alignment units: with 16 bits, width 10 takes 2 bytes and width
    // 17 takes 4.
    header.bytesPerRow = static_cast<std::uint16_t>(((m.width - 1) / align + 1) * (align / 8));
    header.originX = m.bearingX * 16;
    header.originY = m.bearingY * 16;
    // From pixels to font units: an advance of 9 at 12 pixels per em and 2048 units per em gives
    // 1536.
    header.escapement =
        static_cast<std::uint16_t>(font.unitsPerEm * m.advance / context.size.pixelsPerEmX);
    header.unitsPerEmX = header.unitsPerEmY = font.unitsPerEm;
    header.metricsA = static_cast<std::uint16_t>(m.advance * 16);
    header.metricsB = m.advance * 0x10000;
}

}  // namespace

std::uint16_t fzenSbitFind(FzenContext& context, FzenFont& object, FzenChar& header) {
    const FzenTtFont& font = *object.truetype;
    Strike strike;
    FzenSbitGlyph glyph{};
    if (!findStrikeOf(context, font, strike) ||
        !findInStrike(font, strike, object.glyphIndex, glyph))
        return fzenErrorNotFound;
    fzenSbitMetrics(context, font, glyph.metrics, header);
    // The header is filled in for a blank glyph as well, so its advance can still be used.
    return glyph.metrics.width && glyph.metrics.height ? fzenOk : fzenErrorBlank;
}

std::uint16_t fzenSbitCopy(FzenContext& context, FzenFont& object, FzenChar& character) {
    const FzenTtFont& font = *object.truetype;
    Strike strike;
    FzenSbitGlyph glyph{};
    if (!findStrikeOf(context, font, strike) ||
        !findInStrike(font, strike, object.glyphIndex, glyph))
        return fzenErrorNotFound;
    // Drawn from the top left corner, as the bearings went into the header's origin.
    return Painter(font, strike, character).fzenSbitDraw(glyph, 0, 0, 0);
}
