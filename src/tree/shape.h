#pragma once

#include <cstdint>
#include <vector>

#include "foundation/vector.h"
#include "tree/vector.h"

// The records of a geometry: figures of segments over one array of points. A segment's first point
// is the end of the segment before it, or the figure's start; consecutive segments share it.

enum xamlFigureFlag : uint8_t {
    xamlFigureClosed = 0x1,
    xamlFigureFilled = 0x2,
};

struct xamlFigure_t {
    uint8_t flags = 0;  // xamlFigureFlag
    uint32_t firstSegment = 0;
    uint32_t segmentCount = 0;
};

enum xamlSegmentKind : uint8_t {
    xamlSegmentArc = 1,  // three points: start, radii, end
    xamlSegmentBezier = 2,
    xamlSegmentLine = 3,
    xamlSegmentQuadratic = 4,
};

enum xamlSegmentFlag : uint8_t {
    xamlSegmentStroked = 0x01,
    xamlArcLarge = 0x02,
    xamlArcClockwise = 0x04,
    xamlLineFromArc = 0x08,
    xamlLineFromBezier = 0x10,
};

struct xamlSegment_t {
    xamlSegmentKind kind = xamlSegmentLine;
    uint8_t flags = xamlSegmentStroked;  // xamlSegmentFlag
    uint32_t firstPoint = 0;
    uint32_t pointCount = 1;  // the first included; 3 for an arc
    float angle = 0;          // of an arc, in degrees
};

struct xamlShape {
    template <class T>
    using Vector = xamlVector<T>;

    // More points than this are refused.
    static constexpr size_t pointsMax = 50'000'000;

    Vector<xamlFigure_t> figures;
    Vector<xamlSegment_t> segments;
    Vector<cmnVec2> points;

    uint64_t bytes() const noexcept {
        return xamlBytesOf(figures) + xamlBytesOf(segments) + xamlBytesOf(points);
    }
    bool empty() const noexcept { return figures.empty(); }
    void clear() noexcept {
        figures.clear();
        segments.clear();
        points.clear();
    }
};
