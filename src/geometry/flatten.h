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

// A vertex of a polyline that is going to be stroked.
struct StrokePoint {
    cmnVec2 at;
    bool stroked;      // the line that begins here
    bool insideCurve;  // of a flattened curve: the join is round
    bool repeated;     // the shape had the point more than once: a miter is cut short
};

// What flattening and stroking need besides the shape. The optimizing walker derives from this.
struct FlattenContext {
    FlattenContext() = default;
    // Takes the settings for curves from the configuration.
    explicit FlattenContext(const cfgBase& configuration);

    uint32_t granularity = 0;         // of curves, 0 to 100
    bool doubledCurvePoints = false;  // inner points of flattened Bezier curves are written twice
    uint32_t xRes = 96;
    uint32_t yRes = 96;
    cmnMatrix deviceMatrix;  // from page to device
    // The part of the device that is rendered. Curves far outside are flattened coarsely.
    cmnRect visibleArea = cmnRectUnbounded;

    // A box around the visible area in the units from which the matrix leads to the device;
    // cmnRectUnbounded where numbers cannot tell.
    cmnRect visibleUnder(const cmnMatrix& toDevice) const;

    // In device pixels.
    uint32_t tolerance() const {
        return xamlToleranceFromGranularity(granularity, xRes < yRes ? xRes : yRes);
    }

    // Scratch, kept from shape to shape.
    xamlShape path;  // what is being generated
    xamlShape::Vector<cmnVec2> curve;
    xamlShape::Vector<cmnVec2> backward;
    xamlShape::Vector<StrokePoint> line;
    xamlShape::Vector<StrokePoint> dash;
};

// A sink of polylines: writes figures, segments and points into a shape, which it empties first.
// Throws, with an event, beyond xamlShape::pointsMax points; std::bad_alloc without memory.
class xamlPathGen {
  public:
    explicit xamlPathGen(xamlShape& shape) : shape_(shape) { shape.clear(); }

    // Flags are those of xamlFigure_t and xamlSegment_t.
    void newFigure(uint8_t flags) {
        shape_.figures.push_back({flags, static_cast<uint32_t>(shape_.segments.size()), 0});
    }
    // Begins at the last point.
    void newSegment(uint8_t flags) {
        const uint32_t last = static_cast<uint32_t>(shape_.points.size()) - 1;
        shape_.segments.push_back({xamlSegmentLine, flags, last, 1, 0});
        ++shape_.figures.back().segmentCount;
    }
    void newPoint(cmnVec2 point) {
        if (shape_.points.size() >= xamlShape::pointsMax)
            refuse();
        shape_.points.push_back(point);
        ++shape_.segments.back().pointCount;
    }
    // A figure with a segment that begins at the point.
    void beginFigure(cmnVec2 point, uint8_t segmentFlags, uint8_t figureFlags) {
        newFigure(figureFlags);
        shape_.points.push_back(point);
        newSegment(segmentFlags);
    }

    // Replaces the geometry's shape by a copy of what was written; its transform stays. False, and
    // nothing changed, when nothing was written.
    bool toGeometry(xamlGeometry& geometry) const;

    // Ends the page, with an event about too many points.
    [[noreturn]] static void refuse();

  private:
    xamlShape& shape_;
};
