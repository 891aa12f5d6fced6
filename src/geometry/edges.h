#pragma once

#include <algorithm>

#include "foundation/rect.h"
#include "tree/shape.h"

// A part of a line, which itself runs from 0 to 1.
struct xamlLinePart {
    double from = 0;
    double to = 1;

    bool isEmpty() const { return !(from <= to); }
};

// What lies inside of the box of the line from p to q.
inline xamlLinePart xamlLineInside(cmnVec2 p, cmnVec2 q, const cmnRect& box) {
    xamlLinePart part;
    const auto cut = [&](double start, double end, double low, double high) {
        if (start != end) {
            const double a = (low - start) / (end - start), b = (high - start) / (end - start);
            part = {std::max(part.from, std::min(a, b)), std::min(part.to, std::max(a, b))};
        } else if (start < low || start > high) {
            part.to = -1;
        }
    };
    cut(p.x, q.x, box.x0, box.x1);
    cut(p.y, q.y, box.y0, box.y1);
    return part;
}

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
