#include "fonts/raster/scan.h"

#include <cstring>

#include "fonts/core/character.h"
#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/raster/contour_sense.h"
#include "fonts/raster/edges.h"
#include "fonts/raster/metrics.h"
#include "fonts/raster/stroke.h"

// Places the glyph's box on the pixel grid, allocates the bitmap, and runs the outline through the
// edge walker (edges.h) and the fill, or the centre lines of a stroke glyph through the pen
// (stroke.h).

namespace {

constexpr std::int64_t longestSide = 32767;
constexpr std::int64_t largestBitmap = 0x3FFF9B;  // bytes

// The pixels that a glyph may touch: whole pixels around the centres inside its box.
struct PixelBox {
    std::int64_t left, bottom;  // device units, on pixel edges
    std::int64_t columns, rows;
};

PixelBox fzenPixelBox(const FzenBox& box, std::int32_t shift) {
    const std::int64_t unit = std::int64_t{1} << shift;
    const std::int64_t half = unit >> 1;
    PixelBox pixels;
    pixels.left = (box.xMin + half) & -unit;
    pixels.bottom = -((half - box.yMin) & -unit);
    pixels.columns = (box.xMax + half - pixels.left) >> shift;
    pixels.rows = (box.yMax + half - pixels.bottom) >> shift;
    // A flat part between two rows still gets one.
    if (pixels.rows == 0 && box.yMin != box.yMax)
        pixels.rows = 1;
    return pixels;
}

bool isTooLarge(const PixelBox& pixels) {
    return pixels.columns < 0 || pixels.columns > longestSide || pixels.rows < 0 ||
           pixels.rows > longestSide;
}

FzenScanState makePass(const FzenContext& context, const PixelBox& pixels) {
    FzenScanState pass{};
    pass.shift = context.size.shift;
    pass.half = (1 << pass.shift) >> 1;
    pass.rows = static_cast<std::int32_t>(pixels.rows);
    pass.lastColumn = static_cast<std::int32_t>(pixels.columns);
    pass.mirrored = context.size.mirrored;
    return pass;
}

// The outline moves so that the box's corner comes to 0, 0 and the scanlines run through the
// centres of pixel rows.
std::uint16_t fzenScanRender(FzenContext& context, const FzenGlyphWork& work,
                             const PixelBox& pixels, const FzenOutlineSink& sink) {
    const std::int64_t half = (std::int64_t{1} << context.size.shift) >> 1;
    return fzenOutlineRun(context, work, sink, static_cast<std::int32_t>(-pixels.left),
                          static_cast<std::int32_t>(half - pixels.bottom));
}

// The edges of a pass, walked and filled.
void countEdges(FzenContext& context, const FzenScanState& pass) {
    context.meter.add(pass.lines * fzenCost::line + pass.runCount * fzenCost::run +
                      pass.crossingCount * fzenCost::crossing);
}

std::uint16_t beginTrail(FzenContext& context, FzenScanState& pass) {
    const std::uint64_t size = (pass.rows + std::uint64_t{2}) * pass.bytesPerRow;
    if (!fzenBufferRoom(context, context.buffers.trail, size))
        return fzenErrorNoBitmapMemory;
    std::memset(context.buffers.trail.data, 0, size);
    pass.dropout = true;
    pass.trail = {context.buffers.trail.data, pass.bytesPerRow, pass.rows, pass.lastColumn};
    return fzenOk;
}

// Hands on the contours from `first` to before `end`.
struct PartFilter {
    std::uint32_t first, end;
    FzenOutlineSink next;
    std::uint32_t contours;  // begun so far
};

template <auto callback, class... Arguments>
std::uint16_t forwardInPart(FzenContext& context, void* pass, Arguments... arguments) {
    const PartFilter& filter = *static_cast<PartFilter*>(pass);
    if (filter.contours <= filter.first || filter.contours > filter.end)
        return fzenOk;
    return fzenForward<PartFilter, callback>(context, pass, arguments...);
}

std::uint16_t beginInPart(FzenContext& context, void* pass, std::uint16_t flag) {
    ++static_cast<PartFilter*>(pass)->contours;
    return forwardInPart<&FzenOutlineSink::beginContour>(context, pass, flag);
}

// The sink that takes one part of the glyph into `next`. `filter` must outlive it.
FzenOutlineSink fzenPartSelect(PartFilter& filter, const FzenGlyph& glyph, unsigned part,
                               const FzenOutlineSink& next) {
    if (glyph.partCount < 2)
        return next;
    filter = {part ? glyph.partEnds[part - 1] : 0u, glyph.partEnds[part], next, 0};
    return {fzenIgnore,
            fzenIgnore,
            beginInPart,
            forwardInPart<&FzenOutlineSink::endContour>,
            forwardInPart<&FzenOutlineSink::moveTo>,
            forwardInPart<&FzenOutlineSink::lineTo>,
            forwardInPart<&FzenOutlineSink::quadTo>,
            forwardInPart<&FzenOutlineSink::cubicTo>,
            &filter};
}

// Fills one part, or all of a glyph that has none, into cleared rows.
std::uint16_t fillPart(FzenContext& context, const FzenGlyphWork& work, const PixelBox& pixels,
                       unsigned part, std::uint8_t* bitmap, std::uint32_t bytesPerRow) {
    const auto render = [&](const FzenOutlineSink& sink) {
        PartFilter filter;
        return fzenScanRender(context, work, pixels,
                              fzenPartSelect(filter, context.glyph, part, sink));
    };
    FzenScanState pass = makePass(context, pixels);
    pass.bytesPerRow = bytesPerRow;
    pass.bitmap = bitmap;
    if (context.size.dropout) {
        if (const std::uint16_t error = beginTrail(context, pass))
            return error;
        // The trail lies on the inner side of the contours, whichever way round they run.
        FzenAreaPass sum;
        if (const std::uint16_t error = render(fzenAreaSink(sum)))
            return error;
        if (sum.area != 0)
            pass.mirrored = sum.area < 0;
    }
    const bool edgeLists = context.size.edgeLists || context.glyph.isStroked;
    std::uint16_t error = render(fzenScanInstall(pass, edgeLists));
    countEdges(context, pass);
    if (!error) {
        if (edgeLists)
            error = fzenEdgeListFill(context, pass);
        else
            fzenParityFill(pass);
    }
    if (!error && pass.dropout)
        pass.trail.fzenScanEdgeMerge(pass.bitmap);
    return error;
}

void fzenPartMerge(const std::uint8_t* part, FzenChar& character) {
    for (std::uint32_t i = 0; i < character.dataSize; ++i)
        character.data()[i] |= part[i];
}

// Each part is filled by itself, so that parts which overlap do not cancel each other.
std::uint16_t fzenCompoundRender(FzenContext& context, const FzenGlyphWork& work,
                                 const PixelBox& pixels, FzenChar& character) {
    std::uint16_t error =
        fillPart(context, work, pixels, 0, character.data(), character.bytesPerRow);
    for (unsigned part = 1; !error && part < context.glyph.partCount; ++part) {
        const FzenHeldBlock rows(context, fzenCharAlloc(context, character.dataSize));
        if (!rows.data())
            return fzenErrorNoBitmapMemory;
        error = fillPart(context, work, pixels, part, rows.data(), character.bytesPerRow);
        fzenPartMerge(rows.data(), character);
    }
    return error;
}

std::uint16_t fzenScanBitmapBegin(FzenContext& context, const FzenGlyphWork& work,
                                  const PixelBox& pixels, FzenChar& character) {
    return context.glyph.pen ? fzenStrokeRender(context, work, character)
                             : fzenCompoundRender(context, work, pixels, character);
}

bool hasInk(const FzenChar& character, std::int32_t column) {
    const std::uint8_t* byte = character.data() + (column >> 3);
    for (int row = 0; row < character.rows; ++row, byte += character.bytesPerRow)
        if (*byte & 0x80 >> (column & 7))
            return true;
    return false;
}

}  // namespace

std::uint16_t fzenScanCharBitmap(FzenContext& context, const FzenGlyphWork& work,
                                 FzenChar*& character) {
    PixelBox pixels = fzenPixelBox(context.glyph.box, context.size.shift);
    // The pen counts its rows from the pixel above the box.
    if (context.glyph.pen)
        ++pixels.rows;
    if (isTooLarge(pixels))
        return fzenErrorTooLarge;
    if (pixels.rows == 0)
        return fzenBlankChar(context, work, character);
    // One column more than the box has: the crossings of right edges lie there.
    const std::int64_t bytesPerRow =
        (pixels.columns / context.rowAlignBits + 1) * (context.rowAlignBits / 8);
    const std::int64_t size = bytesPerRow * pixels.rows;
    if (size > largestBitmap)
        return fzenErrorTooLarge;

    character = static_cast<FzenChar*>(fzenCharAlloc(context, sizeof(FzenChar) + size));
    if (!character)
        return fzenErrorNoBitmapMemory;
    fzenCharMetricsSet(context, work, *character);
    character->dataSize = static_cast<std::uint32_t>(size);
    character->bytesPerRow = static_cast<std::uint16_t>(bytesPerRow);
    character->rows = static_cast<std::uint16_t>(pixels.rows);
    character->width = static_cast<std::int16_t>(pixels.columns);
    character->height = static_cast<std::int16_t>(pixels.rows);
    fzenCharOriginSet(context, work, pixels.left,
                      pixels.bottom + (pixels.rows << context.size.shift), *character);

    const std::uint16_t error = fzenScanBitmapBegin(context, work, pixels, *character);
    // Drop-out ink of right edges lies in the last column.
    if (!error && context.size.dropout && character->width < longestSide &&
        hasInk(*character, character->width))
        ++character->width;
    return error;
}

std::uint16_t fzenScanSense(FzenContext& context, const FzenGlyphWork& work) {
    if (context.glyph.contours == 0 || context.glyph.isStroked)
        return fzenContourSenseStore(context, *work.font, work.font->glyphIndex, nullptr, 0);
    const PixelBox pixels = fzenPixelBox(context.glyph.box, context.size.shift);
    if (isTooLarge(pixels))
        return fzenErrorTooLarge;
    FzenScanState pass = makePass(context, pixels);
    std::uint16_t error = fzenScanRender(context, work, pixels, fzenScanInstall(pass, true));
    countEdges(context, pass);
    if (error)
        return error;

    auto* turned = fzenRecords<std::uint8_t>(context, pass.contours + 1, FzenBudget::work);
    if (!turned)
        return fzenErrorNoListMemory;
    error = fzenContourSenseScan(context, pass, turned);
    if (!error)
        error = fzenContourSenseStore(context, *work.font, work.font->glyphIndex, turned,
                                      pass.contours);
    fzenBlockFree(context, turned);
    return error;
}
