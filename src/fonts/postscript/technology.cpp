/*
 * Connects CFF and Type 1 fonts to the font engine through one table of operations. Opening tells
 * the two formats apart by their first bytes; selecting and drawing then go to the matching reader
 * and charstring interpreter. The glyph is recorded in an outline that the context holds for all
 * fonts together, so makeGlyph has to finish it before glyphOutline can replay it, with no other
 * glyph in between. The operations on fonts and glyphs also need the state that enter allocates.
 */
#include "fonts/postscript/technology.h"

#include <algorithm>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
#include "fonts/core/sizing.h"
#include "fonts/postscript/cff.h"
#include "fonts/postscript/font.h"
#include "fonts/postscript/type1_charstring.h"
#include "fonts/postscript/type1_private.h"
#include "fonts/postscript/type1_reader.h"
#include "fonts/postscript/type2_charstring.h"

// The entry operations of the technology. Readers and the interpreters leave a malformed font by
// throwing; here that becomes the operation's result.

namespace {

std::uint16_t enter(FzenContext& context) {
    context.postscript = fzenRecords<FzenPsState>(context, 1, FzenBudget::work);
    return context.postscript ? fzenOk : fzenErrorNoListMemory;
}

// After a failed enter there is no state, hence the test. The outline goes first because it is
// reached through the state.
void leave(FzenContext& context) {
    if (context.postscript)
        fzenPsOutlineFree(context, context.postscript->outline);
    fzenRelease(context, context.postscript);
}

// The arrays hang on the font's record, so the record goes last. This also cleans up after an open
// that failed halfway.
void fzenPsClose(FzenContext& context, FzenFont& font) {
    FzenT1Font& type1 = font.postscript->type1;
    fzenRelease(context, type1.decrypted);
    fzenRelease(context, type1.subrs);
    fzenRelease(context, type1.glyphs);
    fzenRelease(context, type1.dictionaries);
    fzenRelease(context, font.postscript);
}

std::uint16_t fzenPsOpen(FzenContext& context, FzenFont& font) {
    context.meter.begin();
    fzenPsOutlineFree(context, context.postscript->outline);  // the font may need the room
    // Without data the size is zero, so the format test below reads no bytes.
    FzenPsBytes bytes{font.fontData, font.fontData ? font.fontDataSize : 0};
    if (font.parent)
        bytes = {font.fontData + font.cffOffset, font.cffLength};
    font.postscript = fzenRecords<FzenPsFont>(context, 1, FzenBudget::font);
    if (!font.postscript)
        return fzenErrorNoFontMemory;
    FzenPsFont& ps = *font.postscript;
    ps.dictionary = fzenPsNoDictionary;
    // For fonts without a matrix: the em of the OpenType font around them, or the usual one.
    const int unitsPerEm = font.parent && font.parent->unitsPerEm ? font.parent->unitsPerEm : 1000;
    // 1000 units give 0.001 on the diagonal. It is set before parsing, so that a matrix in the
    // font can take its place.
    ps.topMatrix[0] = ps.topMatrix[3] = 1.0 / unitsPerEm;

    // The major version, and the size of offsets. Type 1 programs start otherwise.
    const bool isCff =
        bytes.size >= 4 && bytes.data[0] < 37 && bytes.data[3] >= 1 && bytes.data[3] <= 4;
    // A text program starts with '%', which is 37, and a segmented one with 128, so neither passes
    // for CFF. The two flags are separate because one chooses the reader and the other the
    // interpreter, and CFF also allows charstrings of the Type 1 kind.
    ps.isType1 = ps.hasType1CharStrings = !isCff;
    const std::uint16_t error = isCff ? fzenGuarded<fzenCffOpen>(context, font, bytes)
                                      : fzenGuarded<fzenT1ParseTop>(context, font, bytes);
    if (error)
        fzenPsClose(context, font);
    return error;
}

// Makes the glyph current. Drawing and measuring take no code of their own, so this has to come
// before them.
void fzenPsGlyphSelect(FzenContext& context, FzenFont& font, std::uint32_t code) {
    context.meter.begin();
    (font.postscript->isType1 ? fzenT1GlyphSelect : fzenCffGlyphSelect)(context, font, code);
}

// Records the current glyph, or as much of it as gives its width; that width, 16.16.
std::int32_t runGlyph(FzenContext& context, FzenPsFont& font, FzenT1Mode mode) {
    context.meter.begin();
    // Only the Type 1 interpreter is given the mode; the other call is the same for a width and
    // for a whole glyph.
    return font.hasType1CharStrings ? fzenT1Run(context, font, mode) : fzenT2Glyph(context, font);
}

// The advance, from the charstring. An OpenType font's tables know better where the charstring
// leaves it out.
std::uint16_t advanceOf(FzenContext& context, FzenFont& font, std::int32_t width) {
    const FzenPsFont& ps = *font.postscript;
    // A width equal to the default counts as left out, even if the charstring states it.
    // Fixed-pitch fonts keep the charstring's value.
    if (font.parent && !ps.isFixedPitch && width == ps.values.defaultWidth)
        return font.parent->tech->glyphWidth(context, *font.parent);
    // Rounds 16.16 to the nearest unit: 500.5 becomes 501. The sum is made in 64 bits so that a
    // width near the upper limit does not overflow.
    return static_cast<std::uint16_t>((std::int64_t{width} + 0x8000) >> 16);
}

void fzenPsGlyphMake(FzenContext& context, FzenFont& font, FzenGlyph& glyph) {
    FzenPsFont& ps = *font.postscript;
    // The transform depends on the font dictionary, so it is set again after a change of
    // dictionary, but only if there was one before. A font that never got a size ends in the throw
    // below.
    if (ps.dictionaryChanged && ps.transform.point)
        fzenPsTransformSet(context, font);
    if (!ps.transform.point)
        throw FzenFailure{fzenPsErrorNotSized};

    FzenPsState& state = *context.postscript;
    const std::int32_t width = runGlyph(context, ps, FzenT1Mode::whole);
    // Has to follow the run and precede the reading of contours and box, since it finishes the
    // recorded outline with the hints and the transform.
    fzenPsEndGlyph(context, state.outline, state.hints, ps.transform);

    glyph.contours = state.outline.contours;
    if (glyph.contours)
        glyph.box = state.outline.box;
    glyph.unitsPerEmX = glyph.unitsPerEmY = font.unitsPerEm;
    glyph.escapement = advanceOf(context, font, width);
    // A font with no units per em would divide by zero, so its metrics stay untouched. Otherwise
    // ems is the advance in 16.16: 500 of 1000 units give 32768, which the size then scales.
    if (font.unitsPerEm) {
        const double ems = 65536.0 * glyph.escapement / font.unitsPerEm;
        glyph.metricsB = fzenRoundToLong(ems * context.size.a);
        glyph.metricsC = fzenRoundToLong(ems * context.size.b);
    }
}

// Replays the codes and points that the last fzenPsGlyphMake left in the context; the font itself
// is not needed. A line or a move takes one point, a cubic three.
std::uint16_t fzenPsGlyphOutline(FzenContext& context, FzenFont&, const FzenOutlineSink& sink,
                                 std::int32_t xOffset, std::int32_t yOffset) {
    const FzenPsOutline& outline = context.postscript->outline;
    const FzenPoint* from = outline.points;
    const auto next = [&from, xOffset, yOffset] {
        const FzenPoint p = *from++;
        return FzenPoint{fzenWrapAdd(p.x, xOffset), fzenWrapAdd(p.y, yOffset)};
    };
    std::uint16_t error = sink.beginGlyph(context, sink.pass);
    for (std::uint32_t i = 0; i < outline.codeCount && !error; ++i) {
        const FzenPoint p = next();
        if (outline.codes[i] == fzenSegmentLine) {
            error = sink.lineTo(context, sink.pass, p.x, p.y);
        } else if (outline.codes[i] == fzenSegmentCubic) {
            // The two declarations are evaluated from left to right, so the second control point
            // is read before the end point.
            const FzenPoint c2 = next(), end = next();
            error = sink.cubicTo(context, sink.pass, p.x, p.y, c2.x, c2.y, end.x, end.y);
        } else {
            // A move also ends the contour before it. The first move has none to end, and the last
            // contour is ended behind the loop.
            if (i > 0)
                error = sink.endContour(context, sink.pass);
            if (!error)
                error = sink.beginContour(context, sink.pass, 1);
            if (!error)
                error = sink.moveTo(context, sink.pass, p.x, p.y);
        }
    }
    if (!error && outline.codeCount)
        error = sink.endContour(context, sink.pass);
    return error ? error : sink.endGlyph(context, sink.pass);
}

// The result is a width and has no room for an error number, so a failure is caught here and gives
// 0.
std::uint16_t fzenPsGlyphWidth(FzenContext& context, FzenFont& font) {
    try {
        return advanceOf(context, font, runGlyph(context, *font.postscript, FzenT1Mode::width));
    } catch (const FzenFailure&) {
        return 0;
    }
}

// Fonts of one set differ in their names, multiple-master fonts in their design values.
bool fzenPsNameMatch(FzenContext& context, const FzenFont& font) {
    // The requested name is only compared for CFF data that stands alone. Without axes the
    // comparison of design values covers nothing and holds.
    const FzenPsFont& ps = *font.postscript;
    return (font.parent || ps.isType1 || fzenCffIsRequested(context, ps)) &&
           std::equal(ps.masters.requested, ps.masters.requested + ps.masters.axes,
                      context.selected.designValues);
}

}  // namespace

// Designated initializers have to keep the order in which the struct declares its fields.
// Functions that may throw FzenFailure go through fzenGuarded, except the width, which catches it
// itself.
const FzenTechTable fzenPostScriptTechnology = {
    .technology = fzenPostScript,
    .enter = enter,
    .leave = leave,
    .open = fzenPsOpen,
    .close = fzenPsClose,
    .setTransform = fzenPsSetTransform,
    .selectChar = fzenGuarded<fzenPsGlyphSelect, std::uint32_t>,
    .makeGlyph = fzenGuarded<fzenPsGlyphMake, FzenGlyph&>,
    .glyphOutline = fzenPsGlyphOutline,
    .glyphWidth = fzenPsGlyphWidth,
    .nameMatch = fzenPsNameMatch,
    .reselect = nullptr,
    .strikeFind = nullptr,
    .strikeDraw = nullptr,
};
