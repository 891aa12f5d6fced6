#pragma once

#include <algorithm>
#include <cstdint>

#include "foundation/meter.h"
#include "foundation/rect.h"
#include "tree/shape.h"

// What the edges of a figure are there for. The one that closes an open figure is there for filling
// alone; it is marked like the edges before it, and eachLine() leaves it out.
enum xamlEdgeUse : uint8_t {
    xamlEdgeFilled = 0x1,
    xamlEdgeStroked = 0x2,
    xamlEdgeDot = 0x4,   // with the one before: all points of the figure are the same
    xamlEdgeOpen = 0x8,  // of an open figure
};

inline bool xamlHasLength(const xamlShape& shape, const xamlFigure_t& figure) {
    const xamlSegment_t& last = shape.segments[figure.firstSegment + figure.segmentCount - 1];
    const cmnVec2* points = &shape.points[shape.segments[figure.firstSegment].firstPoint];
    return std::any_of(points, &shape.points[last.firstPoint] + last.pointCount,
                       [&](cmnVec2 point) { return !cmnVec2Equal(point, *points); });
}

// Edges that follow each other in a figure and have the same uses; or those of whole figures that
// follow each other and have as many edges each.
struct xamlEdgeRun {
    static constexpr uint32_t longest = 64;

    uint32_t first;       // of the points
    uint32_t end;         // the point where the last edge ends: the next one, or the figure's start
    uint8_t count;        // of edges
    uint8_t figures = 1;  // with so many edges each
    uint8_t uses = 0;     // xamlEdgeUse

    uint32_t edges() const { return uint32_t{count} * figures; }
    bool closesFigure() const { return end != first + count; }

    // Calls visit(p, q) for all edges.
    template <class Visit>
    void eachEdge(const xamlShape& shape, Visit&& visit) const {
        each(shape, true, visit);
    }
    // For the lines that a pen draws. Of those without length it draws only dots, and open ones
    // only when it has caps.
    template <class Visit>
    void eachLine(const xamlShape& shape, bool hasCaps, Visit&& visit) const {
        const bool isDot = (uses & xamlEdgeDot) != 0, isOpen = (uses & xamlEdgeOpen) != 0;
        if (isDot && isOpen && !hasCaps)
            return;
        each(shape, !isOpen, [&](cmnVec2 p, cmnVec2 q) {
            if (isDot || !cmnVec2Equal(p, q))
                visit(p, q);
        });
    }

  private:
    template <class Visit>
    void each(const xamlShape& shape, bool closing, Visit&& visit) const {
        for (uint32_t figure = 0; figure < edges(); figure += count) {
            const cmnVec2* const points = &shape.points[first + figure];
            for (uint32_t i = 0; i + 1 < count; ++i)
                visit(points[i], points[i + 1]);
            if (closing || !closesFigure())
                visit(points[count - 1], shape.points[end + figure]);
        }
    }
};

// Calls visit(run) for all edges of a shape.
template <class Visit>
void xamlEachEdgeRun(const xamlShape& shape, Visit&& visit) {
    for (const xamlFigure_t& figure : shape.figures) {
        if (figure.segmentCount == 0)
            continue;
        const bool isClosed = (figure.flags & xamlFigureClosed) != 0;
        const int fill =
            (figure.flags & xamlFigureFilled ? xamlEdgeFilled : 0) | (isClosed ? 0 : xamlEdgeOpen);
        const int stroke = xamlEdgeStroked | (xamlHasLength(shape, figure) ? 0 : xamlEdgeDot);
        const uint32_t start = shape.segments[figure.firstSegment].firstPoint;
        xamlEdgeRun run{start, 0, 0};
        const auto flush = [&](uint32_t end) {
            if (run.count > 0) {
                run.end = end;
                visit(run);
            }
            run.first += run.count;
            run.count = 0;
        };
        const auto add = [&](uint32_t edges, bool stroked) {
            const auto uses = static_cast<uint8_t>(fill | (stroked ? stroke : 0));
            if (uses != run.uses)
                flush(run.first + run.count);
            run.uses = uses;
            while (edges > 0) {
                if (run.count == xamlEdgeRun::longest)
                    flush(run.first + run.count);
                const uint32_t more = std::min(edges, xamlEdgeRun::longest - run.count);
                run.count = static_cast<uint8_t>(run.count + more);
                edges -= more;
            }
        };
        for (uint32_t i = 0; i < figure.segmentCount; ++i) {
            const xamlSegment_t& segment = shape.segments[figure.firstSegment + i];
            add(segment.pointCount - 1, (segment.flags & xamlSegmentStroked) != 0);
        }
        // Of an open figure it goes along with the others.
        add(1, isClosed || (run.uses & xamlEdgeStroked));
        flush(start);
    }
}

// The runs of a shape from top to bottom. A band looks only at those that reach into its rows, and
// passes by the others in groups: a long curve and a plan of small figures in any order cost it
// what is near it.
class xamlEdgeIndex {
  public:
    // Of a shape in device pixels. One of few points needs none.
    void build(const xamlShape& shape);
    void clear() noexcept {
        runs_.clear();
        groups_.clear();
    }

    // Calls visit(run) for the edges of the shape that have a use and come within `reach` pixels of
    // the rectangle's rows, and for some others. All of them when there is no index.
    template <class Visit>
    void eachNear(const xamlShape& shape, const cmnRectInt& rect, float reach, xamlEdgeUse use,
                  Visit&& visit) const {
        if (runs_.empty()) {
            cmnMeter::charge(cmnCost::point, shape.points.size());
            return xamlEachEdgeRun(shape, [&](const xamlEdgeRun& run) {
                if (run.uses & use)
                    visit(run);
            });
        }
        // Edges cover pixels up to one beyond them.
        const float top = static_cast<float>(rect.y0) - reach - 1;
        const float bottom = static_cast<float>(rect.y1) + reach + 1;
        cmnMeter::charge(cmnCost::compare, groups_.size());
        const Placed* next = runs_.data();
        for (const Group& group : groups_) {
            const Placed* run = next;
            next += group.size;
            if (group.top > bottom)
                return;
            if (group.bottom < top)
                continue;
            uint64_t points = group.size;
            for (; run != next; ++run) {
                if (run->bottom < top || run->top > bottom || !(run->edges.uses & use))
                    continue;
                points += run->edges.edges();
                visit(run->edges);
            }
            cmnMeter::charge(cmnCost::point, points);
        }
    }

  private:
    struct Placed {
        float top;
        float bottom;
        xamlEdgeRun edges;
    };
    struct Group {
        float top;
        float bottom;
        uint32_t size;
    };

    template <class Visit>
    static void eachPlaced(const xamlShape& shape, Visit&& visit);

    xamlVector<Placed> runs_;  // by their top
    xamlVector<Group> groups_;
};
