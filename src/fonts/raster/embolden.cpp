/*
 * Thickens an outline on its way to another sink. fzenBoldSetup turns the requested strength into
 * two device vectors and enlarges the glyph's advance and box, from which the bitmap is sized. A
 * filter made by fzenBoldSink then smears the contours along one vector: curves are split into
 * chords, and lineFrom decides for each edge whether it moves, so that only straight lines are
 * passed on. The filter's state belongs to one contour and needs beginContour, moveTo, edges and
 * endContour in that order.
 */
#include "fonts/raster/embolden.h"

#include <cmath>

#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/core/fixed.h"
#include "fonts/raster/curves.h"

namespace {

FzenBoldFilter& filterOf(void* pass) {
    return *static_cast<FzenBoldFilter*>(pass);
}

// The sign picks one side per axis: x = -10 moves xMin, x = 10 moves xMax, so the box covers the
// old place and the new. Otherwise moved ink would fall outside the bitmap.
void widen(FzenBox& box, FzenPoint vector) {
    std::int32_t& side = vector.x < 0 ? box.xMin : box.xMax;
    std::int32_t& end = vector.y < 0 ? box.yMin : box.yMax;
    side = fzenWrapAdd(side, vector.x);
    end = fzenWrapAdd(end, vector.y);
}

// The escapement grows by the strength, the 16.16 advances by half of it.
void fzenBoldAmounts(FzenGlyph& glyph, std::uint16_t strength, double designWidth) {
    glyph.escapement += fzenRoundToShort(designWidth);
    const std::int32_t factor = 0x10000 + strength;
    glyph.metricsB = cmnFixMul(glyph.metricsB, factor, 16);
    glyph.metricsC = cmnFixMul(glyph.metricsC, factor, 16);
    // Needs metricsB already scaled. 0x94000 gives (0x94000 + 0x8000) >> 16 = 9 and so 144; a zero
    // stays zero.
    if (glyph.metricsA)
        glyph.metricsA =
            static_cast<std::uint16_t>(16 * ((std::int64_t{glyph.metricsB} + 0x8000) >> 16));
}

// Where a vertex of the current edge goes.
FzenPoint placed(const FzenBoldFilter& filter, FzenPoint point, bool kept) {
    if (kept)
        return point;
    return {fzenWrapAdd(point.x, filter.vector.x), fzenWrapAdd(point.y, filter.vector.y)};
}

std::uint16_t forwardLine(FzenContext& context, const FzenBoldFilter& filter, FzenPoint point) {
    return filter.next.lineTo(context, filter.next.pass, point.x, point.y);
}

// The sign of the cross product tells which way an edge faces. With vector (10, 0), flag 1 and no
// mirroring, an edge that rises by 100 gives 1000 and moves, one that falls gives -1000 and stays.
// Other flags swap the two. An edge parallel to the vector gives 0 and goes with the negative
// ones.
std::uint16_t lineFrom(FzenContext& context, FzenBoldFilter& filter, FzenPoint to) {
    const FzenPoint from = filter.previous;
    std::int64_t turn = (std::int64_t{to.y} - from.y) * filter.vector.x -
                        (std::int64_t{to.x} - from.x) * filter.vector.y;
    if (context.size.mirrored)
        turn = -turn;
    const bool positive = turn > 0;
    const bool kept = positive ? filter.flag != 1 : filter.flag == 1;

    const FzenPoint start = placed(filter, from, kept);
    std::uint16_t error = fzenOk;
    if (filter.firstSegment) {
        filter.firstSegment = false;
        filter.firstPositive = positive;
        filter.firstKept = kept;
        error = filter.next.moveTo(context, filter.next.pass, start.x, start.y);
    } else if (positive != filter.positive) {
        // The last edge ended at the other place of this vertex. After one that was moved to (110,
        // 100), an edge that stays first needs this line back to (100, 100).
        error = forwardLine(context, filter, start);
    }
    if (error)
        return error;
    filter.positive = positive;
    filter.previous = to;
    return forwardLine(context, filter, placed(filter, to, kept));
}

std::uint16_t beginContour(FzenContext& context, void* pass, std::uint16_t flag) {
    FzenBoldFilter& filter = filterOf(pass);
    filter.flag = flag;
    filter.firstSegment = true;
    return filter.next.beginContour(context, filter.next.pass, flag);
}

// Sends nothing on: where the start goes depends on the first edge, so lineFrom issues the moveTo.
std::uint16_t fzenBoldMoveTo(FzenContext&, void* pass, std::int32_t x, std::int32_t y) {
    FzenBoldFilter& filter = filterOf(pass);
    filter.first = filter.previous = {x, y};
    return fzenOk;
}

std::uint16_t fzenBoldLineTo(FzenContext& context, void* pass, std::int32_t x, std::int32_t y) {
    return lineFrom(context, filterOf(pass), {x, y});
}

std::uint16_t fzenBoldQuadTo(FzenContext& context, void* pass, std::int32_t cx, std::int32_t cy,
                             std::int32_t x, std::int32_t y) {
    FzenBoldFilter& filter = filterOf(pass);
    return fzenQuadSplit(filter.previous, {cx, cy}, {x, y}, context.size.shift,
                         [&](FzenPoint point) { return lineFrom(context, filter, point); });
}

std::uint16_t fzenBoldCubicTo(FzenContext& context, void* pass, std::int32_t c1x, std::int32_t c1y,
                              std::int32_t c2x, std::int32_t c2y, std::int32_t x, std::int32_t y) {
    FzenBoldFilter& filter = filterOf(pass);
    return fzenCubicSplit(filter.previous, {c1x, c1y}, {c2x, c2y}, {x, y}, context.size.shift,
                          [&](FzenPoint point) { return lineFrom(context, filter, point); });
}

std::uint16_t fzenBoldEndContour(FzenContext& context, void* pass) {
    FzenBoldFilter& filter = filterOf(pass);
    if (filter.previous.x != filter.first.x || filter.previous.y != filter.first.y)
        return fzenErrorOpenContour;
    // The contour must end where its moveTo went. If the first and last edges differ in sense, the
    // last stopped one vector away from there, and this line closes the gap. A contour without
    // edges has no start to return to.
    if (!filter.firstSegment && filter.firstPositive != filter.positive) {
        const FzenPoint end = placed(filter, filter.first, filter.firstKept);
        if (const std::uint16_t error = forwardLine(context, filter, end))
            return error;
    }
    return filter.next.endContour(context, filter.next.pass);
}

}  // namespace

std::uint16_t fzenBoldSetup(FzenContext& context, const FzenFont& font, FzenBoldVectors& vectors) {
    // Strength 0 and both errors leave these zero vectors and an untouched glyph.
    vectors = {};
    const std::uint16_t strength = context.selected.outlineParam;
    if (strength == 0)
        return fzenOk;
    if (strength > 32768)
        return fzenErrorStrength;
    FzenGlyph& glyph = context.glyph;
    if (glyph.unitsPerEmX == 0)
        return fzenNoteDivision;

    const double em = 2.0 * strength / 32768;
    const FzenSize& size = context.size;
    const bool own = fzenIsOwnFormat(font.tech->technology);
    const double width = em * (own ? font.unitsPerEm : glyph.unitsPerEmX);
    const bool rescaled = own && glyph.unitsPerEmX != font.unitsPerEm;
    fzenBoldAmounts(glyph, strength, rescaled ? fzenRescaled(fzenRoundToLong(width)) : width);
    // How far the outline moves, for the matrix to make device units of it. TrueType takes slightly
    // less than 64 a pixel.
    const double length = own ? std::ldexp(width, size.shift)
                              : em * (font.tech->technology == fzenPostScript ? 16 : 63.488);
    // The matrix carries both axes into device units. Strength 1638 is 2 * 1638 / 32768 = 0.09998
    // em; with the factor 63.488 and a = 100 that makes 634.7, rounded to 635.
    vectors.horizontal = {fzenRoundToLong(length * size.a), fzenRoundToLong(length * size.b)};
    vectors.vertical = {fzenRoundToLong(length * size.c), fzenRoundToLong(length * size.d)};
    widen(glyph.box, vectors.horizontal);
    widen(glyph.box, vectors.vertical);
    return fzenOk;
}

FzenOutlineSink fzenBoldSink(FzenBoldFilter& filter, FzenPoint vector,
                             const FzenOutlineSink& next) {
    filter = {};
    filter.vector = vector;
    filter.next = next;
    return {fzenForward<FzenBoldFilter, &FzenOutlineSink::beginGlyph>,
            fzenForward<FzenBoldFilter, &FzenOutlineSink::endGlyph>,
            beginContour,
            fzenBoldEndContour,
            fzenBoldMoveTo,
            fzenBoldLineTo,
            fzenBoldQuadTo,
            fzenBoldCubicTo,
            &filter};
}
