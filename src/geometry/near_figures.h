/*
 * Walks the figures group by group, passes over groups whose rows, widened by the reach, miss the
 * rectangle, and charges the meter for a group's points before visiting its figures.
 */
#pragma once

#include <limits>

#include "foundation/meter.h"
#include "foundation/numbers.h"
#include "geometry/geometry.h"

template <class Visit>
void xamlGeometry::eachFigureNear(const cmnRectInt& rect, float reach, Visit&& visit) const {
    constexpr float endless = std::numeric_limits<float>::infinity();
    /* Without groups, a single endless one holds all figures. */
    const FigureGroup all{shape.figures.size(), shape.points.size(), -endless, endless};
    size_t i = 0;
    for (const FigureGroup& group : groups_.empty() ? std::span(&all, 1) : std::span(groups_)) {
        if (cmnRoundToInt(group.bottom + reach) >= rect.y0 &&
            cmnRoundToInt(group.top - reach) <= rect.y1) {
            cmnMeter::charge(cmnCost::point, group.points);
            for (; i < group.end; ++i)
                visit(shape.figures[i]);
        }
        /* Moves on past skipped groups too, or the next group would visit their figures. */
        i = group.end;
    }
}
