#include "fonts/core/font.h"

#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/core/memory.h"
#include "fonts/core/symbol_sets.h"
#include "fonts/raster/contour_sense.h"

// Open fonts stand in one list, the most recently used first; the font budget evicts from its end.
// A font is known by the address and size of its data, its number, face and kind. A font file with
// CFF outlines takes two objects: the TrueType one, which is in the list, and a PostScript one that
// lives and dies with it.

namespace {

// What tells one font from another.
struct Identity {
    const std::uint8_t* data;
    std::uint64_t dataSize;
    std::uint32_t number;
    std::uint32_t key;  // technology and form of the data
    std::uint16_t face;
};

Identity fzenFontIdentify(const FzenContext& context, std::uint32_t fallbackIndex) {
    if (fallbackIndex)
        return {fzenCollectionData(context.collections.fallbackFonts), 0,
                context.fallback.fonts[fallbackIndex - 1], fzenCollection, 0};
    const FzenFontRequest& request = context.selected;
    return {request.fontData, request.fontDataSize, request.fontNumber,
            (request.typeBits & 0x3C00u) + (request.flags & fzenFlagIdentity), request.faceIndex};
}

// What kind of data the font object reads.
std::uint32_t technologyCode(const FzenContext& context) {
    const FzenFontRequest& request = context.selected;
    const bool header = request.typeBits & fzenTypeHeader;
    if (request.flags & fzenFlagHeaderKind)
        return header ? 3 : 2;
    return (header ? 1 : 0) + (request.flags & fzenFlagIdentity ? 1 : 0);
}

bool isRequested(FzenContext& context, const FzenFont& font, const Identity& identity) {
    if (font.fontData != identity.data || font.fontDataSize != identity.dataSize ||
        font.fontNumber != identity.number || font.faceIndex != identity.face ||
        font.identityKey != identity.key)
        return false;
    const FzenFont& drawing = font.subFont ? *font.subFont : font;
    return !drawing.tech->nameMatch || drawing.tech->nameMatch(context, drawing);
}

const FzenTechTable* technologyOf(const FzenContext& context, std::uint16_t technology) {
    return context.technologies[technology >> 12];
}

// A new object for the current request, not yet opened.
FzenFont* newFont(FzenContext& context, const FzenTechTable& technology, const Identity& identity) {
    auto* font = fzenRecords<FzenFont>(context, 1, FzenBudget::font);
    if (!font)
        return nullptr;
    const FzenFontRequest& request = context.selected;
    font->tech = &technology;
    font->fontData = identity.data;
    font->fontDataSize = identity.dataSize;
    font->fontNumber = identity.number;
    font->faceIndex = identity.face;
    font->identityKey = identity.key;
    font->fallbackStyle = fzenStyleNoFallback;
    font->requestTypeBits = request.typeBits;
    font->requestFlags = request.flags;
    font->technologyCode = technologyCode(context);
    return font;
}

// Opens the PostScript font that draws the glyphs of `font`.
std::uint16_t openSubFont(FzenContext& context, FzenFont& font, const Identity& identity) {
    const FzenTechTable* technology = technologyOf(context, fzenPostScript);
    if (!technology)
        return fzenErrorNotSupported;
    FzenFont* subFont = newFont(context, *technology, identity);
    if (!subFont)
        return fzenErrorNoObjectMemory;
    subFont->parent = &font;
    subFont->hasSubFont = true;
    subFont->cffOffset = font.cffOffset;
    subFont->cffLength = font.cffLength;
    const std::uint16_t error = technology->open(context, *subFont);
    if (error)
        fzenBlockFree(context, subFont);
    else
        font.subFont = subFont;
    return error;
}

std::uint16_t openFont(FzenContext& context, const Identity& identity, FzenFont*& font) {
    const std::uint16_t kind = identity.key & fzenTypeTechnology;
    const FzenTechTable* technology = technologyOf(context, kind);
    if (!technology)
        return fzenErrorNotSupported;
    font = newFont(context, *technology, identity);
    if (!font)
        return fzenErrorNoObjectMemory;
    std::uint16_t error = technology->open(context, *font);
    if (error) {
        fzenRelease(context, font);
        return error;
    }

    context.memory.fonts.addFirst(*font);
    font->inUse = true;  // the sub-font must not evict it
    if (font->hasSubFont)
        error = openSubFont(context, *font, identity);
    if (error)
        fzenFontClose(context, *font);
    return error;
}

// A font given as a header names its symbol set or the range of its codes itself.
std::uint16_t takeHeaderCodes(FzenContext& context, FzenFont& font) {
    const FzenFontRequest& request = context.selected;
    if (!(request.typeBits & fzenTypeHeader) || request.symbolSet == fzenSymbolSetNone)
        return fzenOk;
    if (!context.symbols.wanted) {
        fzenCodeRange(context, request);
        return fzenOk;
    }
    if (fzenSymbolSetSelect(context, request.symbolSet, request.typeBits))
        return fzenOk;
    fzenFontClose(context, font);
    return fzenErrorSymbolSet;
}

}  // namespace

std::uint16_t fzenFontFind(FzenContext& context, std::uint32_t fallbackIndex) {
    const Identity identity = fzenFontIdentify(context, fallbackIndex);
    FzenList<FzenFont>& fonts = context.memory.fonts;
    FzenFont* font = fonts.first;
    while (font && !isRequested(context, *font, identity))
        font = font->next;

    // While the new font is opened, the old one keeps its place: a damaged font must not cost it.
    // Only where there is no room for both it may go; it is opened again when it is needed.
    if (!font) {
        std::uint16_t error = openFont(context, identity, font);
        if (error == fzenErrorNoFontMemory || error == fzenErrorNoObjectMemory) {
            if (context.font)
                context.font->inUse = false;
            error = openFont(context, identity, font);
        }
        if (!error && fallbackIndex == 0)
            error = takeHeaderCodes(context, *font);
        if (error)
            return error;
    } else {
        fonts.moveFirst(*font);
        font->requestTypeBits = context.selected.typeBits;
        font->requestFlags = context.selected.flags;
        if (font->subFont) {
            font->subFont->requestTypeBits = font->requestTypeBits;
            font->subFont->requestFlags = font->requestFlags;
        }
        if (font->tech->reselect) {
            if (const std::uint16_t error = font->tech->reselect(context, *font))
                return error;
        }
    }
    if (context.font)
        context.font->inUse = false;
    font->inUse = true;
    context.font = font;
    return fzenOk;
}

void fzenFontClose(FzenContext& context, FzenFont& font) {
    if (font.subFont) {
        font.subFont->tech->close(context, *font.subFont);
        fzenSenseFree(context, *font.subFont);
        fzenRelease(context, font.subFont);
    }
    font.tech->close(context, font);
    fzenSenseFree(context, font);
    // The size was set up inside the font.
    context.sizedFont = nullptr;
    if (context.font == &font)
        context.font = nullptr;
    context.memory.fonts.remove(font);
    fzenBlockFree(context, &font);
}

void fzenFontCacheFree(FzenContext& context) {
    while (context.memory.fonts.last)
        fzenFontClose(context, *context.memory.fonts.last);
}
