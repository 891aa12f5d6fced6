/*
 * Draws a glyph by writing its outline into a reused shape and filling that, and builds such
 * shapes contour by contour. Measuring and drawing each write the outline anew, so neither depends
 * on the other. In the writer, begin must come before add, which works on the last figure.
 */
#include "raster/glyphs/shape_glyph.h"

#include <algorithm>

#include "foundation/failure.h"
#include "geometry/flatten.h"
#include "geometry/geometry.h"
#include "geometry/scan_context.h"

// Counts the control points of curves too, so the box may be larger than the ink.
cmnRect pntShapeGlyph::bounds(const cmnMatrix& matrix, cmnVec2 position) {
    shape_.clear();
    cmnRect all = cmnRectEmpty;
    if (writeGeom(matrix.transformPoint(position), shape_))
        for (const cmnVec2& point : shape_.points)
            all = cmnRectUnion(all, {point.x, point.y, point.x, point.y});
    return all;
}

bool pntShapeGlyph::render(pntBitmap& mask, const cmnRectInt& rect, ScanContext& context,
                           const cmnMatrix& matrix, cmnVec2 position) {
    shape_.clear();
    if (!writeGeom(matrix.transformPoint(position), shape_))
        return false;
    const bool curved =
        std::any_of(shape_.segments.begin(), shape_.segments.end(),
                    [](const xamlSegment_t& s) { return s.kind != xamlSegmentLine; });
    xamlGeometry geometry(std::move(shape_), xamlNonZero);
    // Curves are first flattened for the context's resolution; outlines of lines alone go straight
    // to filling.
    if (curved) {
        FlattenContext flatten;
        flatten.xRes = context.xRes;
        flatten.yRes = context.yRes;
        geometry.generatePath(flatten, nullptr, {});
    }
    geometry.fillMask(rect, context, mask);
    // Takes the shape back so that its memory serves the next glyph.
    shape_ = std::move(geometry.shape);
    return true;
}

void pntContourWriter::begin(cmnVec2 start) {
    shape_.figures.push_back(
        {xamlFigureClosed | xamlFigureFilled, static_cast<uint32_t>(shape_.segments.size()), 0});
    shape_.points.push_back(cmnVec2Add(start, offset_));
}

// Makes the last segment of the contour one of that kind.
void pntContourWriter::extend(xamlSegmentKind kind) {
    if (shape_.points.size() >= xamlShape::pointsMax)
        xamlPathGen::refuse();
    xamlFigure_t& figure = shape_.figures.back();
    // Without the count, a new contour could lengthen the last segment of the contour before it.
    if (figure.segmentCount && shape_.segments.back().kind == kind)
        return;
    xamlSegment_t segment;
    segment.kind = kind;
    // A segment starts where the last one ended: begin stores point 0, a line adds point 1, and a
    // curve after it gets firstPoint 1.
    segment.firstPoint = static_cast<uint32_t>(shape_.points.size()) - 1;
    shape_.segments.push_back(segment);
    ++figure.segmentCount;
}
