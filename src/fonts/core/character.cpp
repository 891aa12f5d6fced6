#include "fonts/core/character.h"

#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/raster/contour_sense.h"
#include "fonts/raster/metrics.h"
#include "fonts/raster/scan.h"

// One character from code to record: select it in its font, set up the size, let the technology
// make the glyph, then record its outline or scan-convert it.

namespace {

// Selects the character, sets up its font for size and transform, and makes the glyph.
std::uint16_t fzenCharPrepare(FzenContext& context, std::uint32_t code, FzenGlyphWork& work) {
    context.glyph = {};
    if (const std::uint16_t error = fzenCharSelect(context, code))
        return error;
    work.font = &fzenDrawingFont(*context.font);
    return fzenSizeSetup(context, context.selected, *work.font);
}

// Makes the glyph of the prepared character.
std::uint16_t fzenGlyphPrepare(FzenContext& context, FzenGlyphWork& work) {
    FzenFont& font = *work.font;
    if (font.tech->technology == fzenPostScript &&
        fzenOutputKind(context.selected) == fzenKindOutline)
        return fzenErrorOutputKind;
    if (const std::uint16_t error = font.tech->makeGlyph(context, font, context.glyph))
        return error;
    return fzenBoldSetup(context, font, work.bold);
}

// The character from one of the font's own bitmaps; 64 when it has none that fits.
std::uint16_t fzenCharBitmapMake(FzenContext& context, const FzenGlyphWork& work,
                                 FzenChar*& character) {
    const FzenTechTable& tech = *work.font->tech;
    if (!tech.strikeFind)
        return fzenErrorNotFound;
    FzenChar header{};
    const std::uint16_t found = tech.strikeFind(context, *work.font, header);
    if (found != fzenOk && found != fzenErrorBlank)
        return fzenErrorNotFound;

    header.dataSize = found == fzenOk ? std::uint32_t{header.bytesPerRow} * header.rows : 0;
    character = static_cast<FzenChar*>(
        fzenCharAlloc(context, sizeof(FzenChar) + std::uint64_t{header.dataSize}));
    if (!character)
        return fzenErrorNoBitmapMemory;
    *character = header;
    character->fromStrike = true;
    if (found == fzenErrorBlank)
        return found;
    if (tech.strikeDraw(context, *work.font, *character) == fzenOk)
        return fzenOk;
    fzenRelease(context, character);
    return fzenErrorNotFound;
}

// Finds the contours of the glyph that run the wrong way round, at a size of its own. Unhinted, so
// that the font's programs need not run for that size.
std::uint16_t findContourSense(FzenContext& context, std::uint32_t code) {
    const FzenFontRequest selected = context.selected;
    FzenFontRequest& reference = context.selected;
    reference.typeBits = (selected.typeBits & ~fzenKindMask) | fzenKindBitmap | fzenTypeNonZero;
    reference.flags |= fzenFlagUnhinted;
    reference.matrix[0] = reference.matrix[3] = 4;
    reference.matrix[1] = reference.matrix[2] = 0;
    reference.matrixFractionBits = 2;
    reference.sizeX = reference.sizeY = 84972;
    reference.sizeFractionBits = 8;
    reference.outlineParam = 0;

    FzenGlyphWork work{};
    std::uint16_t error = fzenCharPrepare(context, code, work);
    if (!error)
        error = fzenGlyphPrepare(context, work);
    if (!error)
        error = fzenScanSense(context, work);
    context.selected = selected;
    return error;
}

// Looks up the senses of the prepared character's contours; finds them first when need be.
std::uint16_t takeContourSense(FzenContext& context, std::uint32_t code, FzenGlyphWork& work) {
    const FzenFont& font = *work.font;
    work.sense = fzenSenseFind(font, font.glyphIndex);
    if (work.sense)
        return fzenOk;
    // Without them the glyph is drawn as it stands.
    const bool found = findContourSense(context, code) == fzenOk;
    const std::uint16_t error = fzenCharPrepare(context, code, work);
    if (found && !error)
        work.sense = fzenSenseFind(*work.font, work.font->glyphIndex);
    return error;
}

// The sink with the two emboldening filters in front of it, when the request wants them.
FzenOutlineSink fzenSinkLayers(const FzenFontRequest& request, const FzenBoldVectors& vectors,
                               FzenBoldFilter (&filters)[2], const FzenOutlineSink& sink) {
    if (request.outlineParam == 0)
        return sink;
    return fzenBoldSink(filters[0], vectors.horizontal,
                        fzenBoldSink(filters[1], vectors.vertical, sink));
}

std::uint16_t makeByKind(FzenContext& context, std::uint32_t code, FzenGlyphWork& work,
                         FzenChar*& character) {
    const std::uint16_t kind = fzenOutputKind(context.selected);
    if (kind > fzenKindCubic && kind != fzenKindStrikes)
        return fzenErrorOutputKind;
    std::uint16_t error = fzenCharPrepare(context, code, work);
    if (!error && (kind == fzenKindBitmap || kind == fzenKindStrikes)) {
        const std::uint16_t result = fzenCharBitmapMake(context, work, character);
        if (result != fzenErrorNotFound)
            return result;
        if (kind == fzenKindStrikes)
            return fzenErrorOutputKind;
    }
    if (!error && (context.selected.flags & fzenFlagContourSense))
        error = takeContourSense(context, code, work);
    if (!error)
        error = fzenGlyphPrepare(context, work);
    if (error == fzenErrorBlank || (!error && context.glyph.contours == 0))
        return fzenBlankChar(context, work, character);
    if (error)
        return error;
    return kind == fzenKindBitmap ? fzenScanCharBitmap(context, work, character)
                                  : fzenOutlineRecord(context, work, character);
}

}  // namespace

std::uint16_t fzenCharMake(FzenContext& context, std::uint32_t code, std::uint16_t escapement,
                           FzenChar*& character) {
    FzenGlyphWork work{};
    work.escapement = escapement;
    character = nullptr;
    context.memory.refused = false;
    context.meter.add(fzenCost::character);
    const std::uint16_t result = makeByKind(context, code, work, character);
    if (result != fzenOk && result != fzenErrorBlank)
        fzenRelease(context, character);
    else
        context.substitution.code = fzenNoSubstitution;
    // Most characters need little; what a large one took goes back.
    fzenBuffersTrim(context, 8192);
    return result;
}

std::uint16_t fzenOutlineRun(FzenContext& context, const FzenGlyphWork& work,
                             const FzenOutlineSink& sink, std::int32_t xOffset,
                             std::int32_t yOffset) {
    FzenBoldFilter bold[2];
    FzenOutlineSink first = fzenSinkLayers(context.selected, work.bold, bold, sink);
    FzenSenseFilter sense;
    if (work.sense)
        first = fzenSenseSink(sense, *work.sense, first);
    return work.font->tech->glyphOutline(context, *work.font, first, xOffset, yOffset);
}

std::uint16_t fzenBlankChar(FzenContext& context, const FzenGlyphWork& work, FzenChar*& character) {
    character = static_cast<FzenChar*>(fzenCharAlloc(context, sizeof(FzenChar)));
    if (!character)
        return fzenErrorNoOutlineMemory;
    fzenCharMetricsSet(context, work, *character);
    return fzenErrorBlank;
}
