#pragma once

#include "tree/shape.h"

// Calls visit(from, to, stroked) for every line of a figure, the one that closes it included. That
// line is there for filling also when the figure is open; it is stroked only when it is closed.
template <class Visit>
void xamlVisitEdges(const xamlShape& shape, const xamlFigure_t& figure, Visit&& visit) {
    if (figure.segmentCount == 0)
        return;
    const xamlSegment_t* segments = &shape.segments[figure.firstSegment];
    const cmnVec2 start = shape.points[segments->firstPoint];
    cmnVec2 last = start;
    for (uint32_t i = 0; i < figure.segmentCount; ++i) {
        const cmnVec2* points = &shape.points[segments[i].firstPoint];
        const bool stroked = (segments[i].flags & xamlSegmentStroked) != 0;
        for (uint32_t k = 1; k < segments[i].pointCount; ++k) {
            visit(last, points[k], stroked);
            last = points[k];
        }
    }
    visit(last, start, (figure.flags & xamlFigureClosed) != 0);
}
