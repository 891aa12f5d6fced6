#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/core/font.h"

// A character is looked for in the request's font, then in each font of its fallback list. Requests
// with fzenFlagAlternate go round a second time, for the fonts' sign for a missing character. The
// own formats may know a space by its width alone: a collection's font answers with it before any
// other font is asked, a directory font after all have been.

namespace {

// Requests whose codes are glyph indexes or the font's own mean nothing to another font.
bool mayLookFurther(const FzenContext& context) {
    const FzenFontRequest& request = context.selected;
    return (context.symbols.wanted || (request.flags & fzenFlagGlyphCodes)) &&
           request.symbolSet != fzenSymbolSetGlyphs && request.symbolSet != 0x8100 &&
           request.symbolSet != 0x8200;
}

std::uint16_t selectInCurrent(FzenContext& context, std::uint32_t code) {
    FzenFont& font = fzenDrawingFont(*context.font);
    return font.tech->selectChar(context, font, code);
}

// Makes the request's font current and starts the search there.
std::uint16_t findPrimary(FzenContext& context) {
    if (const std::uint16_t error = fzenFontFind(context, 0))
        return error;
    const FzenFont& font = *context.font;
    fzenCocFallbackList(context, font);
    context.fallback.index = 0;
    context.fallback.primaryUnits = font.tech->technology == fzenCollection ? font.unitsPerEm : 0;
    return fzenOk;
}

// `result` is the answer of the font asked last. False when no font has the character.
bool searchFallbacks(FzenContext& context, std::uint32_t code, std::uint16_t& result) {
    FzenFallback& fallback = context.fallback;
    if (context.selected.flags & fzenFlagGlyphCodes)
        code = context.substitutionCode;
    while (result != fzenOk && fallback.index < fallback.count) {
        result = fzenFontFind(context, ++fallback.index);
        if (result == fzenOk)
            result = selectInCurrent(context, code);
    }
    return result == fzenOk;
}

bool searchAlternate(FzenContext& context, std::uint32_t code) {
    context.symbols.alternateLookup = true;
    std::uint16_t result = findPrimary(context);
    if (result == fzenOk) {
        result = selectInCurrent(context, code);
        searchFallbacks(context, code, result);
    }
    context.symbols.alternateLookup = false;
    return result == fzenOk;
}

std::uint16_t makeSpace(FzenContext& context, std::uint32_t code) {
    return context.font->tech->spaceMake(context, *context.font, code);
}

}  // namespace

std::uint16_t fzenCharSelect(FzenContext& context, std::uint32_t code) {
    if (const std::uint16_t error = findPrimary(context))
        return error;
    std::uint16_t result = selectInCurrent(context, code);
    if (result == fzenOk || context.selected.symbolSet == fzenSymbolSetGlyphs)
        return result;
    const std::uint16_t technology = fzenTechnologyOf(context.selected);
    if (technology == fzenCollection && makeSpace(context, code) == fzenErrorBlank)
        return fzenErrorBlank;
    if (!mayLookFurther(context) || searchFallbacks(context, code, result))
        return result;

    if (technology == fzenOwnFormat) {
        if (const std::uint16_t error = findPrimary(context))
            return error;
        const std::uint16_t space = makeSpace(context, code);
        return space ? space : result;
    }
    const bool found =
        (context.selected.flags & fzenFlagAlternate) && searchAlternate(context, code);
    return found ? fzenOk : fzenErrorNoCharacter;
}
