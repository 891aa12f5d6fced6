/*
 * Picks, once for each matrix, the function that moves points to device units, so that no point
 * has to look at the matrix's shape again. fzenPsSetTransform stores it in the transform with the
 * scales, stem widths and zones that the hints need. Outline fitting copies these into its
 * FzenPsHints and calls the function for each point. The hinted functions read the edge tables in
 * there, so the edges must be prepared before the call.
 */
#include "fonts/postscript/points.h"

#include <cstdlib>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
#include "fonts/postscript/font.h"

// An output axis that depends on one input axis alone takes its values through that axis' edges;
// any other one is linear. So upright and quarter-turned text is hinted on both axes, slanted text
// on one.

namespace {

// At 30 pixels a font unit nothing is left to hint, and products leave 32 bits.
constexpr std::int32_t wideEntry = 0xF0000;
// Smaller entries are rounding noise.
constexpr std::int32_t leastEntry = 8;

enum Source { linear, fromX, fromY };

// The source is fixed at compile time, so each instance keeps just one of the three ways.
template <Source source>
std::int32_t axis(std::int32_t mx, std::int32_t my, FzenPsHints& hints, FzenPoint p) {
    if (source == fromX)
        return fzenPsThroughEdges(hints.x, p.x);
    if (source == fromY)
        return fzenPsThroughEdges(hints.y, p.y);
    return fzenPsScale(p.x, mx) + fzenPsScale(p.y, my);
}

template <Source x, Source y>
FzenPoint transformed(const FzenPsTransform& t, FzenPsHints& hints, FzenPoint p) {
    return {axis<x>(t.m0, t.m1, hints, p), axis<y>(t.m2, t.m3, hints, p)};
}

// The template arguments name the source of x', then of y'. fzenPsSetTransform compares these
// pointers to learn which edges a choice uses.
constexpr auto fzenPsXformLinear = transformed<linear, linear>;
constexpr auto fzenPsXformSwapHinted = transformed<fromY, fromX>;
constexpr auto fzenPsXformXFromYHinted = transformed<fromY, linear>;
constexpr auto fzenPsXformHinted = transformed<fromX, fromY>;
constexpr auto fzenPsXformXHinted = transformed<fromX, linear>;
constexpr auto fzenPsXformYHinted = transformed<linear, fromY>;
constexpr auto fzenPsXformYFromXHinted = transformed<linear, fromX>;

// Works in doubles: 0xF0000 times 3000 font units is over 2^31, though the result, 1440000, fits
// well.
FzenPoint fzenPsXformLinearWide(const FzenPsTransform& t, FzenPsHints&, FzenPoint p) {
    const auto wide = [p](double mx, double my) {
        return fzenRoundToLong((mx * p.x + my * p.y) / 2048);
    };
    return {wide(t.m0, t.m1), wide(t.m2, t.m3)};
}

bool isWide(std::int32_t entry) {
    // Tests both signs instead of taking the absolute value, which the lowest 32-bit number does
    // not have.
    return entry >= wideEntry || entry <= -wideEntry;
}

FzenPsWidths scaled(const FzenPsWidths& widths, std::int32_t scale) {
    FzenPsWidths result{widths.count, {}};
    // A mirrored axis has a negative scale, but a width must stay positive.
    for (std::int32_t i = 0; i < widths.count; ++i)
        result.values[i] = std::abs(fzenPsScale(widths.values[i], scale));
    return result;
}

void setScales(FzenPsTransform& t, const FzenPsPrivate& values) {
    // Vertical stems have their width along x, so stemSnapV goes with the x scale and stemSnapH
    // with the y scale.
    t.xSnap = scaled(values.stemSnapV, t.xScale);
    t.ySnap = scaled(values.stemSnapH, t.yScale);
    t.zones.count = values.zones.count;
    for (std::int32_t i = 0; i < t.zones.count; ++i)
        t.zones.zones[i] = {fzenPsScale(values.zones.zones[i].round, t.yScale),
                            fzenPsScale(values.zones.zones[i].flat, t.yScale)};
}

}  // namespace

std::uint16_t fzenPsSetTransform(FzenContext& context, FzenFont& font, std::int32_t m0,
                                 std::int32_t m1, std::int32_t m2, std::int32_t m3) {
    FzenPsTransform& t = font.postscript->transform;
    font.postscript->dictionaryChanged = false;
    // Linear with scales of 0, so the early returns below leave a complete transform without
    // hints.
    t = {fzenPsXformLinear, m0, m1, m2, m3, 0, 0, {}, {}, {}};
    if (isWide(m0) || isWide(m1) || isWide(m2) || isWide(m3)) {
        t.point = fzenPsXformLinearWide;
        return fzenOk;
    }
    // Has to come before the choice below: an entry of 7 left in an upright matrix would make an
    // axis look slanted and lose its hints.
    for (std::int32_t* entry : {&t.m0, &t.m1, &t.m2, &t.m3})
        if (std::abs(*entry) < leastEntry)
            *entry = 0;
    if (context.selected.flags & fzenFlagUnhinted)
        return fzenOk;

    // Rows: x' depends on y, on x, on both. Columns: y' depends on y, on x, on both.
    static constexpr decltype(t.point) points[3][3] = {
        {fzenPsXformLinear, fzenPsXformSwapHinted, fzenPsXformXFromYHinted},
        {fzenPsXformHinted, fzenPsXformLinear, fzenPsXformXHinted},
        {fzenPsXformYHinted, fzenPsXformYFromXHinted, fzenPsXformLinear}};
    // Upright text has m1 = m2 = 0, so row 1, column 0: both axes hinted. A quarter turn has m0 =
    // m3 = 0, so row 0, column 1: swapped. A slant with only m2 = 0 gives row 2, column 0: y
    // alone.
    const int row = t.m0 == 0 ? 0 : t.m1 == 0 ? 1 : 2;
    const int column = t.m2 == 0 ? 0 : t.m3 == 0 ? 1 : 2;
    t.point = points[row][column];

    // xScale is the entry that multiplies x in the output axis hinted by it: m0 for x', m2 for y'.
    // yScale below follows the same rule with m3 and m1.
    if (t.point == fzenPsXformHinted || t.point == fzenPsXformXHinted)
        t.xScale = t.m0;
    else if (t.point == fzenPsXformSwapHinted || t.point == fzenPsXformYFromXHinted)
        t.xScale = t.m2;
    if (t.point == fzenPsXformHinted || t.point == fzenPsXformYHinted)
        t.yScale = t.m3;
    else if (t.point == fzenPsXformSwapHinted || t.point == fzenPsXformXFromYHinted)
        t.yScale = t.m1;
    // Needs both scales set. An axis with scale 0 gets widths and zones of 0.
    setScales(t, font.postscript->values);
    return fzenOk;
}
