/*
 * Sets a font object's matrix and em size from the matrices of the font program, and finds out
 * whether a character code leads straight to a glyph number.
 */
#include "fonts/postscript/font.h"

#include <algorithm>
#include <cmath>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"

namespace {

// Symbol sets of stand-alone fonts.
constexpr std::uint16_t encodingCodes = 0x8100;
constexpr std::uint16_t glyphCodes = 0x8200;

}  // namespace

void fzenPsMatrixSet(FzenFont& font, const double* dictionary) {
    const FzenPsFont& ps = *font.postscript;
    const double* const top = ps.topMatrix;
    double* const matrix = font.fontMatrix;
    if (dictionary && ps.hasTopMatrix) {
        // The dictionary's matrix applies first, then the top one: plain scales of 0.5 and 0.002
        // give 0.001.
        for (const int row : {0, 2})
            for (const int column : {0, 1})
                matrix[row + column] =
                    dictionary[row] * top[column] + dictionary[row + 1] * top[2 + column];
    } else {
        std::copy_n(dictionary ? dictionary : top, 4, matrix);
    }
    // A scale of 0.001 gives 1000 units. The sign is dropped, and 0 gives 0 instead of a division
    // by zero.
    font.unitsPerEm =
        matrix[0] == 0 ? 0 : static_cast<std::uint16_t>(fzenRoundToShort(1 / std::fabs(matrix[0])));
}

std::optional<std::uint32_t> fzenPsGlyphNumber(FzenContext& context, FzenFont& font,
                                               std::uint32_t code) {
    if (font.parent) {
        FzenFont& parent = *font.parent;
        // The font around this one decides, whatever the symbol set, and leaves its answer in its
        // own glyphIndex.
        if (const std::uint16_t error = parent.tech->selectChar(context, parent, code))
            throw FzenFailure{error};
        return parent.glyphIndex;
    }
    const std::uint16_t symbolSet = context.selected.symbolSet;
    if (symbolSet == glyphCodes || symbolSet == fzenSymbolSetGlyphs)
        return code;
    if (symbolSet != encodingCodes)
        throw FzenFailure{fzenPsErrorNoNumber};
    return std::nullopt;
}
