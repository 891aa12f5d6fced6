// Tiles form a lattice. Its coordinates are linear in those of the device: a pixel's tile is found
// by rounding down those of its middle, wherever it lies.
//
// Upright tiles have their edges between two rows or columns of pixels. Where, is said by one sum
// alone, so that a tile has the same pixels wherever it is asked for.

#include "markup/brushes/tiler.h"

#include <cfloat>
#include <map>

// Divides the plane into repeated tiles and works out which pixels belong to which. The
// constructor reduces transform and viewport to two edge vectors, their bounding box and the
// inverse mapping from device to lattice; the const methods only read these, and they are
// meaningful only where good_ came out true. An upright lattice is cut into strips of columns and
// rows, which blockFrom pairs into rectangles, while runFrom follows a lattice along one pixel
// row. eachVisible gathers such parts by cell for its callback, and innerSpan finds the stretch of
// a row well within a tile.
xamlTiler::xamlTiler(const cmnMatrix& transform, const cmnRect& viewport, xamlTileMode mode)
    : mirrorsX_(mode == xamlTileFlipX || mode == xamlTileFlipXY),
      mirrorsY_(mode == xamlTileFlipY || mode == xamlTileFlipXY) {
    constexpr double furthest = 1e15;
    const double width = double{viewport.x1} - viewport.x0;
    const double height = double{viewport.y1} - viewport.y0;
    const cmnMatrix m = transform.identity ? cmnMatrix() : transform;
    // Over a page, what single precision takes from whole pixels would add up to rows and columns.
    const auto wayOf = [](double length, float from, float to, float perUnitX, float perUnitY) {
        // The tolerance grows with the coordinates, not the length, since subtracting large floats
        // leaves their error behind. From 900 to 1000 at scale 1 it is about 0.00023, so 99.9999
        // becomes 100 but 99.99 stays.
        const double rough = FLT_EPSILON * (std::fabs(double{from}) + std::fabs(double{to}));
        const auto pixels = [&](double perUnit) {
            const double way = length * perUnit, whole = std::round(way);
            return std::fabs(way - whole) <= rough * std::fabs(perUnit) ? whole : way;
        };
        return Corner{pixels(perUnitX), pixels(perUnitY)};
    };
    right_ = wayOf(width, viewport.x0, viewport.x1, m.m11, m.m12);
    below_ = wayOf(height, viewport.y0, viewport.y1, m.m21, m.m22);
    // A quarter turn may have left a trace of the other axis.
    const auto isTrace = [](double a, double b) { return std::fabs(a) <= std::fabs(b) * 1e-6; };
    const bool isTurned = isTrace(right_.x, below_.x) && isTrace(below_.y, right_.y);
    isUpright_ = isTurned != (isTrace(below_.x, right_.x) && isTrace(right_.y, below_.y));
    // The trace has to be exactly zero: blockFrom looks at step.x first, so a tiny remainder there
    // would make a vertical vector count columns.
    if (isUpright_)
        (isTurned ? right_.x : right_.y) = (isTurned ? below_.y : below_.x) = 0;

    const Corner at{double{viewport.x0} * m.m11 + double{viewport.y0} * m.m21 + m.dx,
                    double{viewport.x0} * m.m12 + double{viewport.y0} * m.m22 + m.dy};
    // A vector pointing left or up moves the box's top left corner away from the viewport's own
    // origin.
    corner_ = {at.x + std::min(right_.x, 0.0) + std::min(below_.x, 0.0),
               at.y + std::min(right_.y, 0.0) + std::min(below_.y, 0.0)};
    size_ = {std::fabs(right_.x) + std::fabs(below_.x), std::fabs(right_.y) + std::fabs(below_.y)};
    // Inverts the matrix of the two vectors. A zero area gives infinities or NaN, which fail the
    // comparisons in isPlaced, so a flat lattice ends with good_ false.
    const double area = right_.x * below_.y - right_.y * below_.x;
    across_.x = below_.y / area;
    across_.y = -below_.x / area;
    down_.x = -right_.y / area;
    down_.y = right_.x / area;
    const auto isPlaced = [&](Axis& axis) {
        axis.start = -(at.x * axis.x + at.y * axis.y);
        return std::fabs(axis.start) < furthest && std::fabs(axis.x) + std::fabs(axis.y) < 1e5;
    };
    good_ = width > 0 && height > 0 && isPlaced(across_) && isPlaced(down_);
}

xamlTiler::Strip xamlTiler::stripOf(int32_t pixel, double corner, double size) {
    const auto edge = [&](double number) { return cmnRoundToPixel(corner + number * size); };
    const double number = std::floor((cmnPixelMiddle(pixel) - corner) / size);
    // An edge exactly on a pixel's middle can round either way. With corner 0.5 and size 2, pixel
    // 0 gets number 0, yet that strip starts at 1 if 0.5 rounds up; the pixel then goes to strip
    // -1. The min and max below keep the pixel inside its strip even where tiles are narrower than
    // a pixel.
    const int32_t from = edge(number), to = edge(number + 1);
    // Rounding may have led to a neighbour.
    if (from > pixel)
        return {number - 1, std::min(edge(number - 1), pixel), from};
    if (to <= pixel)
        return {number + 1, to, std::max(edge(number + 2), pixel + 1)};
    return {number, from, to};
}

std::vector<xamlTiler::Strip> xamlTiler::columnsIn(const cmnRectInt& rect) const {
    std::vector<Strip> columns;
    // Each strip ends beyond the pixel it was asked for, so the loop advances. The first and last
    // may reach outside the rectangle.
    for (int32_t x = rect.x0; isUpright_ && x < rect.x1; x = columns.back().to)
        columns.push_back(stripOf(x, corner_.x, size_.x));
    return columns;
}

xamlTiler::Part xamlTiler::blockFrom(int32_t x, int32_t y, const Strip& column,
                                     const Strip& row) const {
    // Strips count rightwards and downwards, cells along the vectors. If right_.x is -10 and the
    // origin is at 50, strip 0 covers 40 to 50 as cell 0, and strip 1 is cell -1.
    const auto along = [&](const Corner& step) {
        return static_cast<int64_t>(step.x > 0   ? column.number
                                    : step.x < 0 ? -column.number
                                    : step.y > 0 ? row.number
                                                 : -row.number);
    };
    const cmnRectInt block{column.from, row.from, column.to, row.to};
    return {{along(right_), along(below_)}, {x, y, block.x1, block.y1}, block};
}

xamlTiler::Part xamlTiler::runFrom(int32_t x, int32_t y) const {
    const Corner middle{cmnPixelMiddle(x), cmnPixelMiddle(y)};
    double run = cmnIntMax;  // up to the next tile
    const auto cellOf = [&](const Axis& axis) {
        const double place = axis.at(middle), cell = std::floor(place);
        // Counts the pixels whose middles stay in the cell. From place 3.6, a step of 0.25 gives
        // ceil(1.6) = 2 pixels; a step of -0.25 gives floor(2.4) + 1 = 3, as the lower bound still
        // belongs to the cell.
        if (axis.x > 0)
            run = std::min(run, std::ceil((cell + 1 - place) / axis.x));
        else if (axis.x < 0)
            run = std::min(run, std::floor((place - cell) / -axis.x) + 1);
        return static_cast<int64_t>(cell);
    };
    const Cell cell{cellOf(across_), cellOf(down_)};
    const Corner corner = cornerOf(cell);
    const int32_t left = cmnRoundToPixel(corner.x), top = cmnRoundToPixel(corner.y);
    // The size is rounded up apart from the position, so blocks keep equal dimensions from cell to
    // cell unless saturated.
    const auto end = [](int32_t from, double size) {
        return cmnSaturate<int32_t>(int64_t{from} + cmnCeilToInt(size));
    };
    return {cell,
            {x, y, cmnTruncToInt(x + std::max(run, 1.0)), y + 1},
            {left, top, end(left, size_.x), end(top, size_.y)}};
}

void xamlTiler::eachVisible(const cmnRectInt& rect,
                            const std::function<void(const Visible&)>& visit) const {
    constexpr double fewestRows = 32;
    // The inverse of an axis's length is the distance between two opposite edges; the longer axis
    // gives the smaller distance.
    const double thickness =
        1 / std::max(std::hypot(across_.x, across_.y), std::hypot(down_.x, down_.y));
    const double rows = isUpright_ ? cmnIntMax : std::max(2 * thickness, fewestRows);
    // Slanted tiles yield a part per row, so bands limit how many the map holds at once. A tile
    // crossing several bands is visited once in each, with only that band's parts, and the
    // reference passed to visit dies with the band.
    for (int32_t top = rect.y0, bottom; top < rect.y1; top = bottom) {
        bottom = std::min(cmnTruncToInt(top + rows), rect.y1);
        std::map<Cell, Visible> all;
        eachPart({rect.x0, top, rect.x1, bottom}, [&](const Part& part) {
            Visible& tile = all.try_emplace(part.cell, Visible{part, {}}).first->second;
            tile.all.pixels = cmnRectUnion(tile.all.pixels, part.pixels);
            tile.parts.push_back(part.pixels);
        });
        for (const auto& [cell, tile] : all)
            visit(tile);
    }
}

xamlTiler::Span xamlTiler::innerSpan(int32_t x, int32_t y, int32_t width) const {
    // Tiles are rendered in single precision.
    const double margin = cmnPixelSlack / 4 + std::max(size_.x, size_.y) * 4 * FLT_EPSILON;
    Span span{0, width};
    for (const Axis& axis : {across_, down_}) {
        // Here x and y count from the corner of the bounding box of cell 0, whose inside has
        // places from 0 to 1 on both axes.
        const double place =
            axis.at({corner_.x + cmnPixelMiddle(x), corner_.y + cmnPixelMiddle(y)});
        const double low = (std::fabs(axis.x) + std::fabs(axis.y)) * margin, high = 1 - low;
        // The row runs parallel to these edges, so one place decides for all its pixels and there
        // is nothing to divide by.
        if (axis.x == 0) {
            if (place < low || place > high)
                return {};
            continue;
        }
        const bool isSteep = std::fabs(axis.x) > std::fabs(axis.y);
        // A negative axis.x swaps the bounds, hence the sorting. With place 0.05, step 0.1 and low
        // 0.1 they are 0.5 and 8.5, leaving pixels 1 to 8. A row that misses the tile can end with
        // start at or past end.
        const auto [from, to] = std::minmax({(low - place) / axis.x, (high - place) / axis.x});
        if (const int32_t start = cmnCeilToInt(from); start > span.start) {
            span.start = start;
            span.steepStart = isSteep;
        }
        if (const int32_t end = cmnCeilToInt(to); end < span.end) {
            span.end = end;
            span.steepEnd = isSteep;
        }
    }
    return span;
}
