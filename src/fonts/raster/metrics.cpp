/*
 * Fills in a character's header: its advance, and where its bitmap lies in sixteenths of a pixel.
 * Both allow for glyphs turned in vertical text and for an escapement prescribed by the work
 * record, in which the glyph is centred.
 */
#include "fonts/raster/metrics.h"

#include "fonts/core/character.h"
#include "fonts/core/context.h"
#include "fonts/core/fixed.h"

namespace {

bool isTurned(const FzenContext& context) {
    return (context.selected.flags & fzenFlagVertical) && context.glyph.quarterTurn;
}

// Sixteenths of a pixel, halves away from zero.
std::int32_t sixteenths(std::int64_t distance, std::int32_t shift) {
    // Rounding the magnitude treats both signs alike: with a shift of 6, 2 gives (32 + 32) >> 6 =
    // 1 and -2 gives -1, where shifting the negative sum would give 0.
    const std::int64_t half = (std::int64_t{1} << shift) >> 1;
    const std::int64_t size = ((distance < 0 ? -distance : distance) * 16 + half) >> shift;
    return static_cast<std::int32_t>(distance < 0 ? -size : size);
}

}  // namespace

FzenPoint fzenTurnShift(const FzenContext& context, const FzenFont& font) {
    if (!isTurned(context) || font.unitsPerEm == 0)
        return {0, 0};
    // The glyph turns around its origin; this brings it back into its em square.
    const double em = font.unitsPerEm;
    // With an em of 1000 and a vertical origin of -200, up is -0.2 and back is -0.8; a matrix of a
    // = 0, b = 100, c = -100, d = 0 then gives (80, -20).
    const double up = context.glyph.verticalOrigin / em;
    const double back = -(em + context.glyph.verticalOrigin) / em;
    const FzenSize& m = context.size;
    return {fzenRoundToLong(up * m.a + back * m.c), fzenRoundToLong(up * m.b + back * m.d)};
}

void fzenCharMetricsSet(const FzenContext& context, const FzenGlyphWork& work,
                        FzenChar& character) {
    const FzenGlyph& glyph = context.glyph;
    character.escapement = glyph.escapement;
    if (isTurned(context) && glyph.advanceHeight)
        character.escapement = glyph.advanceHeight;
    // Comes last because a prescribed escapement overrides both others; 0 means none.
    if (work.escapement)
        character.escapement = work.escapement;
    character.unitsPerEmX = glyph.unitsPerEmX;
    character.unitsPerEmY = glyph.unitsPerEmY;
    character.metricsA = glyph.metricsA;
    character.metricsB = glyph.metricsB;
    character.metricsC = glyph.metricsC;
}

void fzenCharOriginSet(const FzenContext& context, const FzenGlyphWork& work, std::int64_t left,
                       std::int64_t top, FzenChar& character) {
    const FzenGlyph& glyph = context.glyph;
    const FzenSize& size = context.size;
    const FzenPoint turned = fzenTurnShift(context, *work.font);
    character.originX = sixteenths(left - glyph.originX, size.shift) + 16 * turned.x;
    character.originY = sixteenths(top - glyph.originY, size.shift) + 16 * turned.y;
    if (work.escapement && glyph.unitsPerEmX) {
        // Half of the spare width goes before the glyph: 600 prescribed against 500 leaves 50
        // units, or 5 pixels where 1000 units make 100. A narrower escapement gives a negative
        // shift.
        const int room = (work.escapement - glyph.escapement) / 2;
        // The matrix of a mirrored glyph points backwards.
        const double ems = (glyph.symmetry & 2 ? -size.em : size.em) * room / glyph.unitsPerEmX;
        character.originX += fzenRoundToLong(16 * ems * size.a);
        character.originY += fzenRoundToLong(16 * ems * size.b);
    }
}
