/*
 * Moves the points of a decoded glyph onto pixel edges as its hints ask, then turns design units
 * into the device's grid. The skeleton points of both axes are copied out before anything moves,
 * so each keeps its unfitted position beside the fitted one. On y they go through zones and hints,
 * and the rest of the contour follows; x takes a slant correction in place of the zones, which
 * needs the fitted y. The glyph's reference point is fitted too, and the final mapping measures
 * from it. Hints that name points outside the skeleton end in a FzenFailure.
 */
#include "fonts/own/directory_fitting.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "fonts/core/fixed.h"

// Fitting happens in design units, one axis after the other, y first. The skeleton points of an
// axis move: roots to the nearest pixel edge, the points that depend on a root by a rounded stem or
// along with it, listed points in proportion between two others. All other points of a contour then
// follow the skeleton points before and behind them.

namespace {

using Axis = std::int32_t FzenPoint::*;

// How a distance is rounded, in the low bits of a point's hint flags; the other two are plain.
enum Mode { thinning = 0, thickening = 1, nearest = 2, modeMask = 3 };

// A dependent's flag byte has its mode in bits 0 and 1 and these switches in bits 2 to 4. For a
// root only the bits from 5 up are read: 0x40 gives it two dependents.
enum HintFlags { mayVanish = 4, isStem = 8, hasMinimum = 16, dependentsShift = 5 };

std::int32_t within16Bits(std::int64_t value) {
    // Clamped while still 64 bits wide, so that a huge product cannot wrap when it is narrowed.
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, -0xFFFF, 0xFFFF));
}

// The points stand in ascending glyph index, because fzenSkeletonCollect walks the glyph in order.
// followSkeleton relies on that to share them out among the contours in one pass.
struct Skeleton {
    static constexpr unsigned mostPoints = 96;

    struct Point {
        std::int32_t unfitted, fitted;
        std::int32_t across;  // unfitted, on the other axis
        std::uint16_t index;  // in the glyph
    };

    Point points[mostPoints];
    unsigned count = 0;
    std::uint16_t error;  // for hints that name other points

    std::span<Point> all() { return {points, count}; }
    Point& operator[](unsigned index) {
        // Indexes come from the hints and count the skeleton points of this axis, not the points
        // of the glyph.
        if (index >= count)
            throw FzenFailure{error};
        return points[index];
    }
};

Skeleton fzenSkeletonCollect(const FzenOwnGlyph& glyph, Axis axis) {
    const bool x = axis == &FzenPoint::x;
    Skeleton skeleton;
    skeleton.error = x ? fzenOwnErrorHintsX : fzenOwnErrorHintsY;
    for (std::uint16_t i = 0; i < glyph.pointCount; ++i) {
        const FzenOwnPoint& point = glyph.points[i];
        if (!(point.flags & (x ? FzenOwnPoint::xSkeleton : FzenOwnPoint::ySkeleton)))
            continue;
        if (skeleton.count == Skeleton::mostPoints)
            throw FzenFailure{fzenOwnErrorSkeleton};
        skeleton.points[skeleton.count++] = {point.*axis, point.*axis, x ? point.y : point.x, i};
    }
    return skeleton;
}

// ----- Rounding -------------------------------------------------------------------------------

std::int32_t offsetOf(const FzenAxisScale& scale, int mode) {
    return mode == thinning ? -scale.offset : mode == thickening ? scale.offset : 0;
}

// A distance as whole pixels, in design units again.
std::int32_t fzenStemRound(const FzenAxisScale& scale, std::int32_t distance, int mode = nearest) {
    // With a mantissa of 100, shift 0, half() 50 and offset 20, a distance of 140 gives 190 / 100
    // = 1 pixel for nearest, but 210 / 100 = 2 for thickening. The magnitude is rounded and the
    // sign put back afterwards, so both directions round alike.
    const std::int64_t raised =
        (std::int64_t{std::abs(distance)} << scale.shift) + scale.half() + offsetOf(scale, mode);
    // Thinning can take a short distance below zero; it then counts as no pixels instead of
    // changing direction.
    const std::int64_t pixels = std::max<std::int64_t>(raised, 0) / scale.mantissa;
    const std::int32_t rounded = within16Bits(pixels * scale.mantissa >> scale.shift);
    return distance < 0 ? -rounded : rounded;
}

// What fitting the points of one axis goes by.
struct Ruler {
    // A reference: the scale has to outlive the ruler.
    const FzenAxisScale& scale;
    std::int32_t standardStem;  // 0: stems are not made alike
    std::int32_t levelStep;
};

Ruler rulerOf(const FzenAxisScale& scale, const FzenOwnHints& hints,
              const FzenOwnHints::Stems& stems, const FzenOwnHintGroup& group) {
    // A stem number past the listed ones selects the usual stem.
    const std::int32_t stem = group.stem < stems.count ? stems.listed[group.stem] : stems.usual;
    const bool snaps =
        hints.snapThreshold != 0 && scale.pixel() >= hints.snapThreshold && stem >= scale.pixel();
    return {scale, snaps ? stem : 0, hints.levelStep};
}

std::int32_t fzenStemSnap(const Ruler& ruler, std::int32_t distance, int mode) {
    const std::int32_t half = ruler.scale.pixel() / 2;
    const std::int32_t length = std::abs(distance);
    // With a pixel of 100 and a standard stem of 230, a stem of 270 is taken as 230 and rounds to
    // 2 pixels, where by itself it would round to 3. Distances up to half a pixel are left out, so
    // that they can still round to nothing.
    if (ruler.standardStem && length > half && std::abs(length - ruler.standardStem) <= half)
        distance = distance < 0 ? -ruler.standardStem : ruler.standardStem;
    return fzenStemRound(ruler.scale, distance, mode);
}

// ----- The skeleton ---------------------------------------------------------------------------

void fzenStemFit(const Ruler& ruler, const Skeleton::Point& root, Skeleton::Point& point,
                 int flags) {
    const FzenAxisScale& scale = ruler.scale;
    const int mode = flags & modeMask;
    const std::int32_t distance = point.unfitted - root.unfitted;
    const int away = distance < 0 ? -1 : 1;
    if (flags & isStem) {
        const std::int32_t minimum = 2 * scale.mantissa >> scale.shift;
        std::int32_t stem = fzenStemSnap(ruler, distance, mode);
        // A stem with a minimum collapses onto its root when it rounds to less than two pixels.
        // This comes before the test for vanished stems, so such a stem is not widened to one
        // pixel even without mayVanish.
        if ((flags & hasMinimum) && std::abs(stem) < minimum)
            stem = 0;
        else if (stem == 0 && !(flags & mayVanish))
            stem = away * scale.pixel();
        point.fitted = root.fitted + stem;
        return;
    }
    // A point that is no stem keeps its distance from the root unrounded, apart from the offset of
    // its mode.
    std::int32_t further = offsetOf(scale, mode) >> scale.shift;
    const bool level = std::abs(point.across - root.across) < scale.pixel() + 2 * ruler.levelStep;
    // Thinning takes off no more than what is left of the distance, so this step cannot carry the
    // point past its root. With a pixel of 100, distance 30 and offset -10, 20 remain; these go
    // instead of 25, and the point lands on the root.
    if (ruler.levelStep && level && mode < nearest)
        further += mode == thickening
                       ? scale.pixel() / 4
                       : -std::min(scale.pixel() / 4, std::max(0, std::abs(distance) + further));
    point.fitted = root.fitted + distance + away * further;
}

void fzenHintInterpolate(const FzenOwnHintGroup& group, Skeleton& skeleton) {
    std::uint64_t next = 0;
    for (std::uint64_t pair = 0; pair < group.counts.size; ++pair) {
        // Both ends are copies, so the pair stays fixed even if one of its own points is listed.
        // An end moved by an earlier pair is taken where it now is.
        const Skeleton::Point from = skeleton[group.froms.u8(pair)];
        const Skeleton::Point to = skeleton[group.tos.u8(pair)];
        // `next` runs on through all pairs, so each pair's share of the list is checked before it
        // is read.
        if (!group.listed.has(next, group.counts.u8(pair)))
            throw FzenFailure{skeleton.error};
        const std::int64_t fittedSpan = from.fitted - to.fitted;
        const std::int32_t span = from.unfitted - to.unfitted;
        for (unsigned left = group.counts.u8(pair); left > 0; --left) {
            Skeleton::Point& point = skeleton[group.listed.u8(next++)];
            // If the ends went from 100 to 120 and from 300 to 300, a point at 200 gets 300 +
            // (-100 * -180) / -200 = 210. Ends with the same unfitted position have no proportion,
            // and the point goes to the second one.
            point.fitted = within16Bits(
                to.fitted + (span ? (point.unfitted - to.unfitted) * fittedSpan / span : 0));
        }
    }
}

// Roots move by `offset` before they are rounded.
void fzenHintGroupApply(const FzenOwnHintGroup& group, const Ruler& ruler, std::int32_t offset,
                        Skeleton& skeleton) {
    for (std::uint64_t i = 0; i < group.points.size;) {
        Skeleton::Point& root = skeleton[group.points.u8(i)];
        // A root starts from its present fitted value, which holds the zone alignment on y or the
        // slant correction on x. Dependents are placed by unfitted distances instead, so what they
        // had before is overwritten.
        root.fitted = fzenStemRound(ruler.scale, root.fitted + offset);
        const std::uint64_t end = i + 1 + (group.flags.u8(i) >> dependentsShift);
        if (end > group.points.size)
            throw FzenFailure{skeleton.error};
        for (++i; i < end; ++i)
            fzenStemFit(ruler, root, skeleton[group.points.u8(i)], group.flags.u8(i));
    }
    // Comes last because it measures between points that the loop has fitted.
    fzenHintInterpolate(group, skeleton);
}

// A height at whole pixels from the vertical reference.
std::int32_t fittedHeight(const FzenAxisScale& scale, const FzenOwnHints& hints, std::int32_t y) {
    return fzenStemRound(scale, y - hints.verticalReference) +
           fzenStemRound(scale, hints.verticalReference);
}

// Each point goes with the zone that it lies in, or else the nearest.
void fzenZoneAlign(const FzenAxisScale& scale, const FzenOwnHints& hints, Skeleton& skeleton) {
    // std::ranges::min must not be given an empty range.
    if (hints.zoneCount == 0)
        return;
    for (Skeleton::Point& point : skeleton.all()) {
        const std::int32_t y = point.unfitted;
        // The projection is the distance outside a zone, 0 within it; of equally near zones the
        // first is taken.
        const FzenOwnHints::Zone zone = std::ranges::min(
            std::span(hints.zones, hints.zoneCount), {}, [y](FzenOwnHints::Zone z) {
                return std::max({z.lower - y, y - z.upper, 0});
            });
        const std::int64_t lower = fittedHeight(scale, hints, zone.lower);
        const std::int64_t upper = fittedHeight(scale, hints, zone.upper);
        // Take a zone from 0 to 1000 whose edges are fitted to 0 and 1100: y 500 becomes 550, and
        // y 1020 moves along with the upper edge to 1120. The edges are tested first, so the
        // division is reached only for a zone with some height.
        const std::int64_t moved = y >= zone.upper   ? upper + y - zone.upper
                                   : y <= zone.lower ? lower + y - zone.lower
                                                     : lower + (upper - lower) * (y - zone.lower) /
                                                                   (zone.upper - zone.lower);
        point.fitted = within16Bits(moved + fzenStemRound(scale, hints.baseline));
    }
}

// The glyph's y is fitted already.
void fzenSlantCorrect(const FzenOwnHints& hints, const FzenOwnGlyph& glyph, Skeleton& skeleton) {
    const std::int64_t fittedSlant = hints.fittedSlant ? hints.fittedSlant : hints.slant;
    // At a slant of 8192, a quarter, a point whose y rose from 1000 to 1100 moves by (8192 * 100)
    // >> 15 = 25.
    for (Skeleton::Point& point : skeleton.all())
        point.fitted += static_cast<std::int32_t>((fittedSlant * glyph.points[point.index].y -
                                                   std::int64_t{hints.slant} * point.across) >>
                                                  15);
}

// ----- The other points -----------------------------------------------------------------------

std::int32_t fzenSegmentMap(const Skeleton::Point& from, const Skeleton::Point& to,
                            std::int32_t value) {
    const std::int32_t span = to.unfitted - from.unfitted;
    const std::int32_t along = value - from.unfitted;
    // Values beyond the ends are carried on at the same rate, not held at the end. Where both ends
    // coincide, the point moves along with the first.
    return within16Bits(std::int64_t{from.fitted} +
                        (span ? cmnFixMulDiv(along, to.fitted - from.fitted, span) : along));
}

// Contours with fewer than two skeleton points stay as they are.
void followSkeleton(const Skeleton& skeleton, Axis axis, FzenOwnGlyph& glyph) {
    const Skeleton::Point* next = skeleton.points;
    for (const FzenOwnContour& contour : std::span(glyph.contours, glyph.contourCount)) {
        const Skeleton::Point* const first = next;
        const unsigned end = contour.first + contour.count;
        while (next != skeleton.points + skeleton.count && next->index < end)
            ++next;
        for (const Skeleton::Point* from = first; next - first >= 2 && from != next; ++from) {
            const Skeleton::Point& to = from + 1 == next ? *first : from[1];
            // Starts at the skeleton point itself and stops before the next, so each point is
            // mapped once. In a contour of points 4 to 9 with skeleton points 5 and 8, the first
            // round takes 5, 6 and 7, the second 8, 9 and 4.
            for (unsigned i = from->index; i != to.index; i = i + 1 == end ? contour.first : i + 1)
                glyph.points[i].*axis = fzenSegmentMap(*from, to, glyph.points[i].*axis);
        }
    }
}

// Moves the points and the reference point.
void fit(const FzenSize& size, const FzenOwnHints& hints, FzenOwnGlyph& glyph) {
    // Both are collected before y is fitted, because the x points need their old y for the slant
    // and for the level test.
    Skeleton ys = fzenSkeletonCollect(glyph, &FzenPoint::y);
    Skeleton xs = fzenSkeletonCollect(glyph, &FzenPoint::x);
    fzenZoneAlign(size.y, hints, ys);
    fzenHintGroupApply(glyph.yHints, rulerOf(size.y, hints, hints.yStems, glyph.yHints), 0, ys);
    followSkeleton(ys, &FzenPoint::y, glyph);

    const FzenPoint reference{fzenStemRound(size.x, glyph.reference.x),
                              fittedHeight(size.y, hints, glyph.reference.y)};
    if (hints.slant)
        fzenSlantCorrect(hints, glyph, xs);
    // Roots shift by as much as the reference did, so their distances from it are what gets
    // rounded.
    fzenHintGroupApply(glyph.xHints, rulerOf(size.x, hints, hints.xStems, glyph.xHints),
                       reference.x - glyph.reference.x, xs);
    followSkeleton(xs, &FzenPoint::x, glyph);
    glyph.reference = reference;
}

// ----- To the device --------------------------------------------------------------------------

FzenPoint fzenDesignToDevice(const FzenSize& size, FzenPoint point) {
    const auto grid = [&size](double pixels) {
        // Each product is rounded separately, and then the two are added.
        return fzenRoundToShort(std::ldexp(pixels, size.gridShift));
    };
    return {grid(size.a * point.x) + grid(size.c * point.y),
            grid(size.b * point.x) + grid(size.d * point.y)};
}

// The same for quarter turns, through the scales that fitting used: what it put on the edge of a
// pixel arrives there exactly.
FzenPoint fzenDesignToGrid(const FzenSize& size, FzenPoint point) {
    const auto grid = [&size](const FzenAxisScale& scale, std::int32_t value) {
        return std::clamp(cmnFixDiv(value, scale.mantissa, scale.shift + size.gridShift), -32767,
                          32767);
    };
    // In a quarter turn the matrix only says which axis goes where and which way; the size comes
    // from the scales.
    const auto sign = [](double value) { return (value > 0) - (value < 0); };
    const std::int32_t x = grid(size.x, point.x), y = grid(size.y, point.y);
    return {sign(size.a) * x + sign(size.c) * y, sign(size.b) * x + sign(size.d) * y};
}

void fzenGlyphMap(const FzenSize& size, FzenPoint origin, FzenOwnGlyph& glyph) {
    const auto map = size.rotation ? fzenDesignToGrid : fzenDesignToDevice;
    for (FzenOwnPoint& point : std::span(glyph.points, glyph.pointCount)) {
        // Both coordinates are mapped before either is stored, since a turn makes each depend on
        // the other.
        const FzenPoint mapped =
            map(size, {point.x - glyph.reference.x, point.y - glyph.reference.y});
        point.x = origin.x + mapped.x;
        point.y = origin.y + mapped.y;
    }
}

}  // namespace

void fzenFmt0000GlyphFit(const FzenSize& size, const FzenOwnHints& hints, FzenPoint origin,
                         FzenOwnGlyph& glyph) {
    // Without hints the points and the reference go to the mapping as they were decoded.
    if (glyph.hasHints)
        fit(size, hints, glyph);
    fzenGlyphMap(size, origin, glyph);
}
