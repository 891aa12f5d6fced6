// From the figures of a shape to the lines that the pen follows.
//
// Repeated points are left out. Segments that are not stroked break a figure into lines; the pen's
// start and end caps stand at the ends of an open figure, those at breaks are flat, or the dashes'.
//
// A pen whose nib is an ellipse strokes in units in which that is a circle.

#include "geometry/stroke.h"

#include <algorithm>
#include <cmath>

#include "geometry/dashes.h"
#include "geometry/geometry.h"
#include "geometry/memory_event.h"

namespace {

using Line = xamlShape::Vector<StrokePoint>;

// The figure's points in the pen's units, each with the line that begins there. False when a number
// is not finite.
bool collect(const xamlShape& shape, const xamlFigure_t& figure, const xamlPen_t& pen,
             const cmnMatrix& toPen, Line& line) {
    line.clear();
    float finite = 0;
    for (uint32_t i = 0; i < figure.segmentCount; ++i) {
        const xamlSegment_t& segment = shape.segments[figure.firstSegment + i];
        const cmnVec2* points = &shape.points[segment.firstPoint];
        for (uint32_t k = line.empty() ? 0 : 1; k < segment.pointCount; ++k) {
            const cmnVec2 point = toPen.transformPoint(cmnVec2Add(points[k], pen.aside));
            finite += (point.x - point.x) + (point.y - point.y);
            const bool insideCurve = (segment.flags & (xamlLineFromBezier | xamlLineFromArc)) &&
                                     k > 0 && k + 1 < segment.pointCount;
            if (!line.empty() && cmnVec2Equal(line.back().at, point)) {
                line.back().repeated = line.size() > 1;  // not where the figure begins
                continue;
            }
            if (!line.empty())
                line.back().stroked = (segment.flags & xamlSegmentStroked) != 0;
            line.push_back({point, false, insideCurve, false});
        }
    }
    return finite == 0;
}

bool isStroked(const xamlShape& shape, const xamlFigure_t& figure) {
    for (uint32_t i = 0; i < figure.segmentCount; ++i)
        if (shape.segments[figure.firstSegment + i].flags & xamlSegmentStroked)
            return true;
    return false;
}

void strokeFigure(const xamlShape& shape, const xamlFigure_t& figure, const xamlPen_t& pen,
                  const cmnMatrix& toPen, Line& line, xamlStroker& stroker) {
    if (!collect(shape, figure, pen, toPen, line))
        return;
    const bool closed = (figure.flags & xamlFigureClosed) != 0;
    if (line.size() == 1) {
        if (isStroked(shape, figure))
            stroker.outliner().dot(line[0].at, {1, 0}, closed ? xamlCapRound : pen.startCap,
                                   closed ? xamlCapRound : pen.endCap);
        return;
    }
    if (closed) {
        // The last line leads to the first point.
        if (cmnVec2Equal(line.back().at, line[0].at))
            line.pop_back();
        else
            line.back().stroked = true;
        const auto gap = std::find_if(line.begin(), line.end(),
                                      [](const auto& point) { return !point.stroked; });
        if (gap == line.end()) {
            stroker.closed(line);
            return;
        }
        std::rotate(line.begin(), gap + 1, line.end());
    }
    const xamlCap breakCap = pen.isDashed() ? pen.dashCap : xamlCapFlat;
    for (size_t i = 0, end; i < line.size(); i = end + 1) {
        for (end = i; line[end].stroked; ++end) {
        }
        if (end > i) {
            const bool first = i == 0 && !closed, last = end + 1 == line.size() && !closed;
            stroker.open({&line[i], end - i + 1}, first ? pen.startCap : breakCap,
                         last ? pen.endCap : breakCap);
        }
    }
}

}  // namespace

bool xamlStrokeOutline(const xamlGeometry& source, const xamlPen_t& pen, float scale,
                       FlattenContext& context, xamlGeometry& target, const cmnRect& visible) {
    cmnMatrix toPen;
    if (!(pen.thickness > 0) || !pen.nib.invert(&toPen))
        return false;
    cmnRect visibleToPen = visible;
    toPen.transformRect(&visibleToPen);
    return xamlWithMemory("xamlStrokeOutline", [&] {
        xamlStroker stroker(context, pen, scale, visibleToPen);
        for (const xamlFigure_t& figure : source.shape.figures)
            strokeFigure(source.shape, figure, pen, toPen, context.line, stroker);
        if (!stroker.outliner().sink().toGeometry(target))
            return false;
        for (cmnVec2& point : target.shape.points)
            point = pen.nib.transformPoint(point);
        target.fillRule = xamlNonZero;
        return true;
    });
}
