#pragma once

#include <cstdint>

#include "foundation/matrix.h"
#include "foundation/rect.h"
#include "tree/shape.h"

class cfgBase;
class xamlGeometry;

// Flattening tolerance in device pixels, from a granularity setting (0 fine to 100 coarse) and a
// resolution in dots per inch.
uint32_t xamlToleranceFromGranularity(uint32_t granularity, uint32_t resolution);

// What flattening and stroking need besides the shape. The shapes and points are scratch, kept to
// be reused. The optimizing walker derives from this.
struct FlattenContext {
    // Takes the curve settings from the configuration.
    explicit FlattenContext(const cfgBase& configuration);
    FlattenContext() = default;

    // Granularity of curves, 0 to 100, and the tolerance that comes from it.
    uint32_t granularity = 0;
    uint32_t tolerance() const {
        return xamlToleranceFromGranularity(granularity, xRes < yRes ? xRes : yRes);
    }
    // Inner points of flattened Bezier curves are written twice.
    bool doubledCurvePoints = false;
    uint32_t xRes = 96;
    uint32_t yRes = 96;
    cmnMatrix deviceMatrix;  // from page to device
    // The part of the device that is rendered. What lies far outside is flattened coarsely.
    cmnRect visibleArea = cmnRectUnbounded;

    xamlShape path;                     // what is being generated
    xamlShape::Vector<cmnVec2> curve;   // the polyline of one curve
    xamlShape::Vector<cmnVec2> pieces;  // curve pieces still to be looked at, or backward points
};

// A sink of polylines: writes figures, segments and points into a shape, which it empties first.
// Throws, with an event, when there is no memory or beyond xamlShape::pointsMax points.
class xamlPathGen {
  public:
    explicit xamlPathGen(xamlShape& shape) : shape_(shape) { shape.clear(); }

    // Flags are those of xamlFigure_t and xamlSegment_t.
    void newFigure(uint8_t flags);
    // Begins at the last point.
    void newSegment(uint8_t flags);
    void newPoint(cmnVec2 point);
    // A figure with a segment that begins at the point.
    void beginFigure(cmnVec2 point, uint8_t segmentFlags, uint8_t figureFlags);

    // Replaces the geometry's shape by a copy of what was written; its transform stays. False, and
    // nothing changed, when nothing was written.
    bool toGeometry(xamlGeometry& geometry) const;

  private:
    xamlShape& shape_;
};
