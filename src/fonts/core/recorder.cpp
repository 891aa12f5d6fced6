/*
 * Turns the callbacks of one outline run into a finished FzenChar. fzenOutlineRecord hands
 * fzenOutlineRun a sink on a local Recorder; the callbacks append to the context's shared work
 * buffers, while the Recorder holds the counts that say how much of them is in use. Curves are
 * stored, raised to cubics or split into lines as the kind of output asks. The character is
 * allocated after the run, when the counts are final, so the buffers must stay untouched until
 * copyParts has read them.
 */
#include <algorithm>
#include <cstring>

#include "fonts/core/character.h"
#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/core/fixed.h"
#include "fonts/raster/curves.h"
#include "fonts/raster/metrics.h"

// Records an outline: points, contours and segment codes gather in three buffers of the work
// budget, and the finished character takes one block of exactly their size.

namespace {

struct Recorder {
    // The kind being recorded: fzenKindOutline in place of the requested polyline on a second
    // attempt.
    std::uint16_t kind;
    std::int32_t shift;
    // End of the last segment, where the next curve starts: the sink's curve callbacks don't pass
    // a start.
    FzenPoint point;
    // Totals over all contours, and so the next free index in each buffer.
    std::uint32_t pointCount, contourCount, segmentCount;
};

Recorder& recorderOf(void* pass) {
    return *static_cast<Recorder*>(pass);
}

FzenPoint* pointsOf(FzenContext& context) {
    return reinterpret_cast<FzenPoint*>(context.buffers.points.data);
}

FzenContour* contoursOf(FzenContext& context) {
    return reinterpret_cast<FzenContour*>(context.buffers.contours.data);
}

// Adds a segment with its points to the open contour.
template <std::size_t count>
std::uint16_t add(FzenContext& context, Recorder& recorder, FzenSegment code,
                  const FzenPoint (&points)[count]) {
    FzenWorkBuffers& buffers = context.buffers;
    // Both buffers get room before anything is written, so a failure leaves the counts and the
    // contour as they were. The 64-bit sum keeps a large count from wrapping before it is checked.
    if (!fzenBufferRoom(context, buffers.points,
                        (recorder.pointCount + std::uint64_t{count}) * sizeof(FzenPoint)) ||
        !fzenBufferRoom(context, buffers.segments, recorder.segmentCount + std::uint64_t{1}))
        return fzenErrorNoOutlineMemory;
    std::copy(points, points + count, pointsOf(context) + recorder.pointCount);
    buffers.segments.data[recorder.segmentCount] = code;
    recorder.pointCount += count;
    recorder.segmentCount += 1;
    // The open contour is the last one begun. Without a beginContour before it, contourCount - 1
    // would wrap.
    FzenContour& contour = contoursOf(context)[recorder.contourCount - 1];
    contour.pointCount += count;
    contour.segmentCount += 1;
    recorder.point = points[count - 1];
    return fzenOk;
}

std::uint16_t beginContour(FzenContext& context, void* pass, std::uint16_t flag) {
    Recorder& recorder = recorderOf(pass);
    if (!fzenBufferRoom(context, context.buffers.contours,
                        (recorder.contourCount + std::uint64_t{1}) * sizeof(FzenContour)))
        return fzenErrorNoOutlineMemory;
    // A contour starts empty and notes where its segments and points will begin. add keeps its
    // counts current, so endContour has nothing left to do.
    contoursOf(context)[recorder.contourCount++] = {0, 0, recorder.segmentCount,
                                                    recorder.pointCount, flag};
    return fzenOk;
}

std::uint16_t moveTo(FzenContext& context, void* pass, std::int32_t x, std::int32_t y) {
    return add(context, recorderOf(pass), fzenSegmentMove, {{x, y}});
}

std::uint16_t lineTo(FzenContext& context, void* pass, std::int32_t x, std::int32_t y) {
    return add(context, recorderOf(pass), fzenSegmentLine, {{x, y}});
}

std::uint16_t cubicTo(FzenContext& context, void* pass, std::int32_t c1x, std::int32_t c1y,
                      std::int32_t c2x, std::int32_t c2y, std::int32_t x, std::int32_t y) {
    Recorder& recorder = recorderOf(pass);
    if (recorder.kind != fzenKindPolyline)
        return add(context, recorder, fzenSegmentCubic, {{c1x, c1y}, {c2x, c2y}, {x, y}});
    return fzenCubicSplit(recorder.point, {c1x, c1y}, {c2x, c2y}, {x, y}, recorder.shift,
                          [&](FzenPoint point) { return lineTo(context, pass, point.x, point.y); });
}

std::uint16_t quadTo(FzenContext& context, void* pass, std::int32_t cx, std::int32_t cy,
                     std::int32_t x, std::int32_t y) {
    Recorder& recorder = recorderOf(pass);
    const FzenPoint start = recorder.point;
    if (recorder.kind == fzenKindPolyline)
        return fzenQuadSplit(start, {cx, cy}, {x, y}, recorder.shift, [&](FzenPoint point) {
            return lineTo(context, pass, point.x, point.y);
        });
    if (recorder.kind == fzenKindOutline)
        return add(context, recorder, fzenSegmentQuad, {{cx, cy}, {x, y}});
    // A quadratic equals the cubic whose controls lie two thirds of the way from each end to the
    // quadratic's control: from 0 over 30 to 60 they are 20 and 40. The sum is 64 bits wide so
    // that it can't overflow; the division truncates towards zero.
    const auto control = [](std::int64_t end, std::int64_t middle) {
        return static_cast<std::int32_t>((end + 2 * middle) / 3);
    };
    return add(
        context, recorder, fzenSegmentCubic,
        {{control(start.x, cx), control(start.y, cy)}, {control(x, cx), control(y, cy)}, {x, y}});
}

// The sink keeps the recorder's address, so the recorder must outlive it. Assigning new contents
// to the recorder leaves the sink valid.
FzenOutlineSink fzenSinkRecording(Recorder& recorder) {
    return {fzenIgnore, fzenIgnore, beginContour, fzenIgnore, moveTo,
            lineTo,     quadTo,     cubicTo,      &recorder};
}

// Makes a contour run backwards from its end, which is its start, too.
void turn(FzenContext& context, FzenContour& contour) {
    std::uint8_t* codes = context.buffers.segments.data + contour.firstSegment;
    FzenPoint* points = pointsOf(context) + contour.firstPoint;
    // The move stays in front and only the codes after it are reversed, while the points are
    // reversed whole, controls included. Move, line, cubic over p0, p1, c1, c2, p0 becomes move,
    // cubic, line over p0, c2, c1, p1, p0. This needs a closed contour and at least one segment.
    std::reverse(codes + 1, codes + contour.segmentCount);
    std::reverse(points, points + contour.pointCount);
    contour.flag = 1;
}

// Copies the recorded parts behind the header, in the order in which FzenChar finds them.
void copyParts(FzenContext& context, const Recorder& recorder, FzenChar& character) {
    std::uint8_t* to = character.data();
    // Each part starts where the one before ended, so the three sizes must add up to what
    // fzenOutlineRecord allocated behind the header.
    const auto copy = [&to](const FzenWorkBuffer& buffer, std::uint64_t size) {
        std::memcpy(to, buffer.data, size);
        to += size;
    };
    copy(context.buffers.points, recorder.pointCount * sizeof(FzenPoint));
    copy(context.buffers.contours, recorder.contourCount * sizeof(FzenContour));
    copy(context.buffers.segments, recorder.segmentCount);
}

}  // namespace

std::uint16_t fzenOutlineRecord(FzenContext& context, const FzenGlyphWork& work,
                                FzenChar*& character) {
    const FzenGlyph& glyph = context.glyph;
    const FzenPoint turned = fzenTurnShift(context, *work.font);
    const std::int32_t shift = context.size.shift;
    // Pixels become device units before the origin comes off: with shift 4, 3 pixels and an origin
    // of 10 give 3 * 16 - 10 = 38.
    const FzenPoint offset{
        static_cast<std::int32_t>(std::int64_t{turned.x} * (1 << shift) - glyph.originX),
        static_cast<std::int32_t>(std::int64_t{turned.y} * (1 << shift) - glyph.originY)};

    Recorder recorder;
    const FzenOutlineSink sink = fzenSinkRecording(recorder);
    const auto record = [&](std::uint16_t kind) {
        // A full reset, so that a second run writes over the first from the start of the buffers.
        recorder = {kind, shift, {}, 0, 0, 0};
        const std::uint16_t error = fzenOutlineRun(context, work, sink, offset.x, offset.y);
        context.meter.add(recorder.pointCount * fzenCost::recordedPoint);
        return error;
    };
    std::uint16_t error = record(fzenOutputKind(context.selected));
    // Split curves can take many more points than kept ones, so a polyline that finds no room is
    // run once more with its curves.
    if (error == fzenErrorNoOutlineMemory && recorder.kind == fzenKindPolyline)
        error = record(fzenKindOutline);
    if (error)
        return error;
    if (recorder.segmentCount == 0)
        return fzenBlankChar(context, work, character);
    if (recorder.kind == fzenKindCubic) {
        for (std::uint32_t i = 0; i < recorder.contourCount; ++i) {
            FzenContour& contour = contoursOf(context)[i];
            // Cubic output has its contours in the PostScript sense, flag 1. An empty contour has
            // no move to keep in front and is left alone.
            if (contour.flag == 0 && contour.segmentCount)
                turn(context, contour);
        }
    }

    const std::uint64_t size = recorder.pointCount * sizeof(FzenPoint) +
                               recorder.contourCount * sizeof(FzenContour) + recorder.segmentCount;
    character = static_cast<FzenChar*>(fzenCharAlloc(context, sizeof(FzenChar) + size));
    if (!character)
        return fzenErrorNoOutlineMemory;
    fzenCharMetricsSet(context, work, *character);
    character->dataSize = static_cast<std::uint32_t>(size);
    // A coordinate times 2^unitExponent is in pixels. With shift 6 and scaleDown 2 the exponent is
    // -4, so 64 units are 4 pixels.
    character->unitExponent = static_cast<std::int16_t>(context.size.scaleDown - shift);
    character->pointCount = recorder.pointCount;
    character->contourCount = recorder.contourCount;
    character->segmentCount = recorder.segmentCount;
    character->box = {fzenWrapAdd(glyph.box.xMin, offset.x), fzenWrapAdd(glyph.box.xMax, offset.x),
                      fzenWrapAdd(glyph.box.yMin, offset.y), fzenWrapAdd(glyph.box.yMax, offset.y)};
    copyParts(context, recorder, *character);
    return fzenOk;
}
