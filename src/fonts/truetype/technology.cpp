#include "fonts/truetype/technology.h"

#include <algorithm>
#include <bit>

#include "fonts/core/context.h"
#include "fonts/truetype/embedded_bitmap.h"
#include "fonts/truetype/font.h"
#include "fonts/truetype/glyph.h"

// The entry operations of the technology. Readers below leave a malformed font by throwing; here
// that becomes the operation's result.

namespace {

bool isIn(std::uint16_t value, std::uint16_t first, std::uint16_t last) {
    return value >= first && value <= last;
}

// Ordinary glyph data has format 0; stroke fonts have their own ones.
void readGlyphFormat(FzenTtFont& header, std::uint16_t format) {
    if (isIn(format, 0x0200, 0x02FF) || isIn(format, 0x0602, 0x06FF)) {
        if (format != 0x0202 && format != 0x0602)
            throw FzenFailure{fzenTtErrorGlyphFormat};
        header.formatClass = FzenTtClass::compact;
        const FzenTtBytes& maxp = header.tables.need(fzenTtMaxp);
        const unsigned components = maxp.has(28, 2) ? maxp.u16(28) : 0;
        header.locationBits = static_cast<std::uint8_t>(
            std::bit_width(header.tables.places[fzenTtGlyf].length + 1ull));
        header.componentCountBits =
            static_cast<std::uint8_t>(std::bit_width(std::max(components, 1u)));
    } else if (format == 0x9654 || format == 0x9655) {
        header.formatClass = FzenTtClass::strokes;
    }
    header.isDrawable = format != 0x0202 && format != 0x9654;
    header.globals.isStrokeFont = header.isStrokeFont();
}

// What the tables say about the whole font.
FzenTtFont readHeader(const FzenTtTables& tables, bool mayLackHhea) {
    FzenTtFont header{};
    header.tables = tables;
    const FzenTtBytes& head = tables.need(fzenTtHead);
    if (head.u32(12) != 0x5F0F3CF5)
        throw FzenFailure{fzenTtErrorHead};
    header.unitsPerEm = head.u16(18);
    header.wholePixels = head.u16(16) & 8;
    header.longLocations = head.u16(50) != 0;

    readGlyphFormat(header, head.u16(52));

    if (tables.has(fzenTtHhea) || !mayLackHhea) {
        const FzenTtBytes& hhea = tables.need(fzenTtHhea);
        header.horizontalCount = hhea.u16(34);
        header.descender = hhea.s16(6);
    }
    header.glyphCount = tables.need(fzenTtMaxp).u16(4);
    return header;
}

void allocate(FzenContext& context, FzenFont& font, const FzenTtTables& tables) {
    font.truetype = fzenTtFontAlloc(context, readHeader(tables, font.technologyCode == 3));
    if (!font.truetype)
        throw FzenFailure{fzenErrorNoFontMemory};
    font.unitsPerEm = font.truetype->unitsPerEm;
}

void openFile(FzenContext& context, FzenFont& font, const FzenTtBytes& file) {
    const FzenTtTables tables = fzenTtTablesRead(file, font.faceIndex);
    context.meter.add(tables.listed * fzenCost::listedTable);
    font.hasSubFont = tables.has(fzenTtCff);
    if (!font.hasSubFont && !tables.has(fzenTtGlyf))
        throw FzenFailure{fzenTtErrorNoGlyphs};
    allocate(context, font, tables);
    font.fontFlags = fzenTtAttributes(tables);
    font.cffOffset = tables.places[fzenTtCff].offset;
    font.cffLength = tables.places[fzenTtCff].length;
}

void openContainer(FzenContext& context, FzenFont& font, const FzenTtBytes& data) {
    const FzenTtTables tables = fzenTtContainerRead(context, data, font.faceIndex);
    try {
        if (!tables.has(fzenTtGlyf))
            throw FzenFailure{fzenTtErrorNoGlyphs};
        allocate(context, font, tables);
    } catch (const FzenFailure&) {
        fzenTtContainerClose(tables.container);
        throw;
    }
}

void openHeader(FzenContext& context, FzenFont& font, const FzenTtBytes& header) {
    const FzenTtSegments segments = fzenTtSegmentsRead(header, font.technologyCode);
    allocate(context, font, fzenTtTablesRead(segments.tables, 0));
    font.truetype->segments = segments;
    if (font.technologyCode != 3)
        font.fontFlags = fzenTtHeaderAttributes(header);
}

void fzenTtOpen(FzenContext& context, FzenFont& font) {
    const bool header = font.technologyCode != 0;
    if (!header && !(font.requestTypeBits & fzenTypeInMemory))
        throw FzenFailure{fzenTtErrorDataForm};
    if (!font.fontData)
        throw FzenFailure{fzenTtErrorNoFile};
    const FzenTtBytes data{font.fontData, font.fontDataSize};
    if (header)
        openHeader(context, font, data);
    else if (font.requestFlags & fzenFlagContainer)
        openContainer(context, font, data);
    else
        openFile(context, font, data);
}

void fzenTtClose(FzenContext& context, FzenFont& font) {
    if (font.truetype)
        fzenTtContainerClose(font.truetype->tables.container);
    fzenRelease(context, font.truetype);
}

std::uint16_t fzenTtReselect(FzenContext& context, FzenFont& font) {
    if (font.technologyCode != 0)
        return fzenOk;
    return fzenCmapRequestResolve(context, *font.truetype);
}

// A font whose character map cannot be had is not opened.
std::uint16_t open(FzenContext& context, FzenFont& font) {
    std::uint16_t error = fzenGuarded<fzenTtOpen>(context, font);
    if (!error)
        error = fzenGuarded<fzenTtReselect>(context, font);
    if (error)
        fzenTtClose(context, font);
    return error;
}

std::uint16_t fzenTtSetTransform(FzenContext&, FzenFont& font, std::int32_t m00, std::int32_t m01,
                                 std::int32_t m10, std::int32_t m11) {
    fzenTtTransformSetup(*font.truetype, {m00, m01, m10, m11});
    return fzenOk;
}

std::uint16_t fzenTtGlyphSelect(FzenContext& context, FzenFont& object, std::uint32_t code) {
    // A header brings no glyphs.
    if (object.technologyCode != 0)
        return fzenErrorNotFound;
    FzenTtFont& font = *object.truetype;
    font.code = code;
    if (const std::uint16_t error = fzenTtGlyphIndexGet(context, font, code, object.glyphIndex))
        return error;
    if (context.selected.flags & fzenFlagVertical) {
        const FzenTtMetrics metrics = fzenTtVMetrics(font, object.glyphIndex);
        context.glyph.verticalOrigin = font.descender;
        context.glyph.advanceHeight = metrics.advance;
        context.glyph.topSideBearing = metrics.bearing;
    }
    return fzenOk;
}

std::uint16_t fzenTtGlyphWidth(FzenContext&, FzenFont& font) {
    try {
        return fzenTtHMetrics(*font.truetype, font.glyphIndex).advance;
    } catch (const FzenFailure&) {
        return 0;
    }
}

}  // namespace

const FzenTechTable fzenTrueTypeTechnology = {
    .technology = fzenTrueType,
    .enter = nullptr,
    .leave = nullptr,
    .open = open,
    .close = fzenTtClose,
    .setTransform = fzenTtSetTransform,
    .selectChar = fzenGuarded<fzenTtGlyphSelect, std::uint32_t>,
    .makeGlyph = fzenGuarded<fzenTtGlyphMake, FzenGlyph&>,
    .glyphOutline = fzenTtGlyphOutline,
    .glyphWidth = fzenTtGlyphWidth,
    .nameMatch = nullptr,
    .reselect = fzenGuarded<fzenTtReselect>,
    .strikeFind = fzenGuarded<fzenSbitFind, FzenChar&>,
    .strikeDraw = fzenGuarded<fzenSbitCopy, FzenChar&>,
};
