/*
 * Fits a viewbox of the image into its viewport and sends the result through the placement's
 * transform, which yields the corners, box, whole-pixel rectangle, filter and matrix that drawing
 * starts from. The order matters: the matrix decides the step, the step decides the view, and a
 * step above 1 then changes the matrix. The members count only after an answer of true, since a
 * false one can leave them old or half set.
 */
#include "raster/image_layout.h"

#include <algorithm>
#include <cmath>

#include "foundation/failure.h"
#include "raster/image.h"

namespace {

cmnMatrix withoutOffset(const cmnMatrix& matrix) {
    return matrix.identity ? cmnMatrix()
                           : cmnMatrix(matrix.m11, matrix.m12, matrix.m21, matrix.m22, 0, 0);
}

}  // namespace

bool pntImageLayout::set(pntImage& image, const pntImagePlacement& placement, bool isTile) {
    cmnRect pixels, inside;
    const bool whole = image.viewboxPixels(placement.viewbox, pixels, inside);
    const cmnRect& viewport = placement.viewport;
    if (cmnRectIsEmpty(inside) || cmnRectIsEmpty(viewport))
        return false;

    const float scaleX = cmnRectWidth(viewport) / cmnRectWidth(pixels);
    const float scaleY = cmnRectHeight(viewport) / cmnRectHeight(pixels);
    cmnRect shown = viewport;
    // Where the viewbox reaches beyond the image, the viewport is cut in proportion: 300 pixels
    // asked of an image 200 wide, in a viewport 600 wide, give a scale of 2 and end at 400.
    if (!whole) {
        shown = {viewport.x0 + (inside.x0 - pixels.x0) * scaleX,
                 viewport.y0 + (inside.y0 - pixels.y0) * scaleY,
                 viewport.x0 + (inside.x1 - pixels.x0) * scaleX,
                 viewport.y0 + (inside.y1 - pixels.y0) * scaleY};
    }

    const cmnMatrix turned = withoutOffset(placement.transform);
    matrix = cmnMatrix();
    matrix.scale(scaleX, scaleY);
    matrix.multiply(turned);
    step = image.stepFor(matrix);
    view = image.wholePixels(inside, step);
    // The view is already in coarse pixels, each as large as step fine ones, so this scaling has
    // to come before the rest.
    if (step > 1) {
        cmnMatrix coarse;
        coarse.scale(static_cast<float>(step), static_cast<float>(step));
        coarse.multiply(matrix);
        matrix = coarse;
    }
    cmnMatrix place = placement.transform;
    // The box is that of the whole viewport, not of the part shown, so a gap beside the image
    // stays in the tile.
    if (isTile) {
        cmnRect box = viewport;
        turned.transformRect(&box);
        place = turned;
        place.translate(-box.x0, -box.y0);
    }
    corners[0] = place.transformPoint({shown.x0, shown.y0});
    corners[1] = place.transformPoint({shown.x1, shown.y0});
    corners[2] = place.transformPoint({shown.x1, shown.y1});
    corners[3] = place.transformPoint({shown.x0, shown.y1});
    const auto [left, right] =
        std::minmax({corners[0].x, corners[1].x, corners[2].x, corners[3].x});
    const auto [top, bottom] =
        std::minmax({corners[0].y, corners[1].y, corners[2].y, corners[3].y});
    bounds = {left, top, right, bottom};
    filter = image.filterFor(placement.viewbox, bounds);
    // One sum finds a NaN or infinity in any edge, before they are rounded to integers.
    if (!std::isfinite(left + top + right + bottom) || matrix.determinant() == 0)
        return false;
    constexpr float kFarthest = 1 << 30;
    if (left < -kFarthest || top < -kFarthest || right > kFarthest || bottom > kFarthest) {
        cmnErrorLog::Add(
            cmnAboutImages, cmnNotSupported, cmnRecord, "pntImageTransformed::prepare",
            "%ls: Image would be %u pixels wide", image.name(),
            cmnSaturate<uint32_t>(static_cast<int64_t>(std::min(right - left, 1e10f))));
        return false;
    }

    rect = {cmnRoundToPixel(left), cmnRoundToPixel(top), cmnRoundToPixel(right),
            cmnRoundToPixel(bottom)};
    if (isTile) {  // which never vanishes
        rect.x1 = std::max(rect.x1, rect.x0 + 1);
        rect.y1 = std::max(rect.y1, rect.y0 + 1);
    }
    // 180 degrees are 2 quarters, a whole number; 45 degrees are 0.5 and not aligned.
    const cmnMatrix::Parts parts = matrix.decompose();
    const float quarters = parts.angle / 90;
    isAligned = std::fabs(parts.skew) < FLT_EPSILON && quarters == std::floor(quarters);
    return true;
}
