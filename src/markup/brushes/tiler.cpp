// Tiles form a lattice. Its coordinates are linear in those of the device: a pixel's tile is found
// by rounding them down, wherever the pixel lies, and so is the place in its row where the next
// tile begins.

#include "markup/brushes/tiler.h"

#include <map>

xamlTiler::xamlTiler(const cmnMatrix& transform, const cmnRect& viewport, xamlTileMode mode,
                     const cmnRect& content) {
    constexpr double furthest = 1e15;
    const double width = double{viewport.x1} - viewport.x0;
    const double height = double{viewport.y1} - viewport.y0;
    const cmnMatrix m = transform.identity ? cmnMatrix() : transform;
    right_ = {width * m.m11, width * m.m12};
    below_ = {height * m.m21, height * m.m22};
    const Corner at{double{viewport.x0} * m.m11 + double{viewport.y0} * m.m21 + m.dx,
                    double{viewport.x0} * m.m12 + double{viewport.y0} * m.m22 + m.dy};
    corner_ = {at.x + std::min(right_.x, 0.0) + std::min(below_.x, 0.0),
               at.y + std::min(right_.y, 0.0) + std::min(below_.y, 0.0)};
    size_ = {std::fabs(right_.x) + std::fabs(below_.x), std::fabs(right_.y) + std::fabs(below_.y)};
    // A quarter turn may have left a trace of the other axis.
    const auto isNone = [](double a, double b, double of) {
        return std::min(std::fabs(a), std::fabs(b)) <= of * 1e-6;
    };
    isUpright_ =
        isNone(right_.x, below_.x, size_.x) && isNone(right_.y, below_.y, size_.y) &&
        (std::fabs(right_.x) > std::fabs(below_.x)) != (std::fabs(right_.y) > std::fabs(below_.y));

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
    if (!good_)
        return;
    across_.mirrors = mode == xamlTileFlipX || mode == xamlTileFlipXY;
    down_.mirrors = mode == xamlTileFlipY || mode == xamlTileFlipXY;
    across_.low = content.x0;
    across_.high = content.x1;
    down_.low = content.y0;
    down_.high = content.y1;
    if (!isHuge())
        box_ = {-2, -2, cmnCeilToInt(size_.x) + 2, cmnCeilToInt(size_.y) + 2};
}

void xamlTiler::eachVisible(const cmnRectInt& rect,
                            const std::function<void(const Visible&)>& visit) const {
    constexpr double fewestRows = 32;
    const double thickness =
        1 / std::max(std::hypot(across_.x, across_.y), std::hypot(down_.x, down_.y));
    const double rows = isUpright_ ? cmnIntMax : std::max(2 * thickness, fewestRows);
    for (int32_t top = rect.y0, bottom; top < rect.y1; top = bottom) {
        bottom = std::min(cmnTruncToInt(top + rows), rect.y1);
        std::map<Cell, Visible> all;
        eachRun({rect.x0, top, rect.x1, bottom}, [&](int32_t y, int32_t x0, int32_t x1,
                                                     const Cell& cell) {
            Visible& tile = all.try_emplace(cell, Visible{cell, cmnRectIntEmpty, {}}).first->second;
            tile.runs.push_back({x0, y, x1, y + 1});
            tile.rect = cmnRectUnion(tile.rect, tile.runs.back());
        });
        for (const auto& [cell, tile] : all)
            visit(tile);
    }
}
