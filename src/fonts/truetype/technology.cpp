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
        header.locationBits =
            static_cast<std::uint8_t>(std::bit_width(header.tables[fzenTtGlyf].size + 1));
        header.componentCountBits =
            static_cast<std::uint8_t>(std::bit_width(std::max(components, 1u)));
    } else if (format == 0x9654 || format == 0x9655) {
        header.formatClass = FzenTtClass::strokes;
    }
    header.isDrawable = format != 0x0202 && format != 0x9654;
    header.globals.isStrokeFont = header.isStrokeFont();
}

// What the tables say about the whole font.
FzenTtFont readHeader(const FzenTtTables& tables) {
    FzenTtFont header{};
    header.tables = tables;
    const FzenTtBytes& head = tables.need(fzenTtHead);
    if (head.u32(12) != 0x5F0F3CF5)
        throw FzenFailure{fzenTtErrorHead};
    header.unitsPerEm = head.u16(18);
    header.wholePixels = head.u16(16) & 8;
    header.longLocations = head.u16(50) != 0;

    readGlyphFormat(header, head.u16(52));

    const FzenTtBytes& hhea = tables.need(fzenTtHhea);
    header.horizontalCount = hhea.u16(34);
    header.descender = hhea.s16(6);
    header.glyphCount = tables.need(fzenTtMaxp).u16(4);
    return header;
}

std::uint16_t fzenTtOpen(FzenContext& context, FzenFont& font) {
    // Plain font files in memory; headers with segments and compressed containers are not.
    if (!(font.requestTypeBits & fzenTypeInMemory) || (font.requestFlags & fzenFlagContainer) ||
        font.technologyCode != 0)
        return fzenTtErrorDataForm;
    const FzenTtTables tables = fzenTtTablesRead(font);
    font.hasSubFont = bool(tables[fzenTtCff]);
    if (!font.hasSubFont && !tables[fzenTtGlyf])
        return fzenTtErrorNoGlyphs;
    FzenTtFont* const opened = fzenTtFontAlloc(context, readHeader(tables));
    if (!opened)
        return fzenErrorNoFontMemory;
    font.truetype = opened;
    font.unitsPerEm = opened->unitsPerEm;
    font.fontFlags = fzenTtAttributes(tables);
    if (font.hasSubFont) {
        font.cffOffset = static_cast<std::uint64_t>(tables[fzenTtCff].data - font.fontData);
        font.cffLength = tables[fzenTtCff].size;
    }
    return fzenOk;
}

void fzenTtClose(FzenContext& context, FzenFont& font) {
    fzenRelease(context, font.truetype);
}

std::uint16_t fzenTtReselect(FzenContext& context, FzenFont& font) {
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
