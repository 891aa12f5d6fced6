// A hairline takes the pixel to its right or below it. At the edge of an upright tile, where that
// would be the next tile's, it takes the tile's last one.
//
// A slanted edge and a line along it are two stairs with different steps, which would leave the
// line in dots. It moves in by as much as its pixels can stray, and reaches out over the tile at
// its ends, where the next tile goes on with it.

#include "markup/brushes/tile_hairlines.h"

#include <algorithm>
#include <cmath>

#include "geometry/edge_runs.h"
#include "geometry/flatten.h"
#include "markup/path/path.h"

namespace {

constexpr float kSlack = 0.125f;  // in pixels: so far outside is still on the edge

template <class Visit>
void eachHairlineShape(xamlElement& tile, const Visit& visit) {
    for (xamlIterator at(tile); at.current(); at.next()) {
        if (at.current()->kind() != xamlKindPath)
            continue;
        auto& path = static_cast<xamlPath&>(*at.current());
        if (path.data && path.penInForce().deviceThickness == 1)
            visit(path.data->shape);
    }
}

// Two opposite edges of a tile, between which one coordinate of the viewbox runs from `from` to
// `to`.
struct EdgePair {
    enum class Side { None, From, To };

    cmnVec2 perPixel;  // the coordinate's change
    float start;       // its value at the device's origin
    cmnVec2 perUnit;   // the way of a point when it alone grows by 1
    float from;
    float to;
    bool mirrors;  // each of the two meets itself in the next tile, not the other one

    float at(cmnVec2 p) const { return start + p.x * perPixel.x + p.y * perPixel.y; }
    float slack() const { return kSlack * std::hypot(perPixel.x, perPixel.y); }
    // Of a line's pixels: half a pixel in x and in y when its ends are rounded, the same when the
    // tile is laid on whole pixels, and half a step of the line.
    float stray() const {
        const float x = std::fabs(perPixel.x), y = std::fabs(perPixel.y);
        return std::min(x + y + std::max(x, y) / 2, (to - from) / 2);
    }

    // The edge that a point lies on, or so near that its pixel may be outside.
    Side sideOf(cmnVec2 p) const {
        const float place = at(p);
        if (place < from - slack() || place > to + slack())
            return Side::None;
        return place < from + stray() ? Side::From : place > to - stray() ? Side::To : Side::None;
    }
    Side sideOf(cmnVec2 p, cmnVec2 q) const {
        constexpr float shortest = 2;  // in pixels; less is a piece of a curve
        const bool along = std::fabs(at(q) - at(p)) <= slack() && cmnVec2Distance(p, q) >= shortest;
        return along ? sideOf(p) : Side::None;
    }

    // Moves a point so that the centre of its pixel lies so far inside of an edge.
    void put(cmnVec2& p, Side side, float inside) const {
        const float wanted = side == Side::From ? from + inside : to - inside;
        p = cmnVec2Add(p, cmnVec2Scale(perUnit, wanted - at({p.x + 0.5f, p.y + 0.5f})));
    }
};

// Moves the lines of a shape that run along a pair of edges, and lets them run out over the other
// two.
void keepAlong(const EdgePair& edges, const EdgePair& ends, xamlShape& shape) {
    using Side = EdgePair::Side;
    const auto eachLine = [&](const auto& visit) {
        xamlEachEdgeRun(shape, [&](const xamlEdgeRun& run) {
            if (run.uses & xamlEdgeStroked)
                run.eachLine(shape, true,
                             [&](cmnVec2 p, cmnVec2 q) { visit(p, q, edges.sideOf(p, q)); });
        });
    };
    bool atFrom = false, atTo = false;
    eachLine([&](cmnVec2, cmnVec2, Side side) {
        atFrom = atFrom || side == Side::From;
        atTo = atTo || side == Side::To;
    });
    if (!atFrom && !atTo)
        return;

    // Hairlines have no joins: each can be a figure of its own.
    xamlShape lines;
    xamlPathGen sink(lines);
    eachLine([&](cmnVec2 p, cmnVec2 q, Side side) {
        if (side != Side::None) {
            // The two sides of a frame are one line on the page.
            if (atFrom && !edges.mirrors)
                side = Side::From;
            for (cmnVec2* end : {&p, &q}) {
                edges.put(*end, side, edges.stray());
                if (const Side crossed = ends.sideOf(*end); crossed != Side::None)
                    ends.put(*end, crossed, -ends.stray());
            }
        }
        sink.beginFigure(p, xamlSegmentStroked, 0);
        sink.newPoint(q);
    });
    shape = std::move(lines);
}

}  // namespace

void xamlKeepHairlines(xamlElement& tile, const cmnRect& exact, const cmnRectInt& pixels) {
    const auto keep = [](float& at, float from, float to, int32_t first, int32_t end) {
        if (at >= from - kSlack && at <= to + kSlack)
            at = std::clamp(at, static_cast<float>(first), static_cast<float>(end - 1));
    };
    eachHairlineShape(tile, [&](xamlShape& shape) {
        for (cmnVec2& point : shape.points) {
            keep(point.x, exact.x0, exact.x1, pixels.x0, pixels.x1);
            keep(point.y, exact.y0, exact.y1, pixels.y0, pixels.y1);
        }
    });
}

void xamlKeepSlantedHairlines(xamlElement& tile, const cmnRect& viewbox, const cmnMatrix& matrix,
                              xamlTileMode mode) {
    cmnMatrix back;
    if (!matrix.invert(&back))
        return;
    const bool flipsX = mode == xamlTileFlipX || mode == xamlTileFlipXY;
    const bool flipsY = mode == xamlTileFlipY || mode == xamlTileFlipXY;
    const EdgePair across{{back.m11, back.m21}, back.dx,    {matrix.m11, matrix.m12},
                          viewbox.x0,           viewbox.x1, flipsX};
    const EdgePair down{{back.m12, back.m22}, back.dy,    {matrix.m21, matrix.m22},
                        viewbox.y0,           viewbox.y1, flipsY};
    eachHairlineShape(tile, [&](xamlShape& shape) {
        keepAlong(across, down, shape);
        keepAlong(down, across, shape);
    });
}
