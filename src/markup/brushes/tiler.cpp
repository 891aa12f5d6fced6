// Tiles form a lattice. Its coordinates are linear in those of the device: a pixel's tile is found
// by rounding them down, wherever the pixel lies, and so is the place in its row where the next
// tile begins.

#include "markup/brushes/tiler.h"

xamlTiler::xamlTiler(const cmnMatrix& transform, const cmnRect& viewport, xamlTileMode mode,
                     const cmnRect& content) {
    constexpr double largest = 1 << 24;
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
    const double boxWidth = std::fabs(right_.x) + std::fabs(below_.x);
    const double boxHeight = std::fabs(right_.y) + std::fabs(below_.y);

    const double area = right_.x * below_.y - right_.y * below_.x;
    across_.x = below_.y / area;
    across_.y = -below_.x / area;
    down_.x = -right_.y / area;
    down_.y = right_.x / area;
    const auto isPlaced = [&](Axis& axis) {
        axis.start = -(at.x * axis.x + at.y * axis.y);
        return std::fabs(axis.start) < furthest && std::fabs(axis.x) + std::fabs(axis.y) < 1e5;
    };
    good_ = width > 0 && height > 0 && boxWidth < largest && boxHeight < largest &&
            isPlaced(across_) && isPlaced(down_);
    if (!good_)
        return;
    across_.mirrors = mode == xamlTileFlipX || mode == xamlTileFlipXY;
    down_.mirrors = mode == xamlTileFlipY || mode == xamlTileFlipXY;
    across_.low = content.x0;
    across_.high = content.x1;
    down_.low = content.y0;
    down_.high = content.y1;
    box_ = {-2, -2, cmnCeilToInt(boxWidth) + 2, cmnCeilToInt(boxHeight) + 2};
}
