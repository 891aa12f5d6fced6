#pragma once

#include <cstdint>
#include <vector>

#include "bitmap/plane.h"
#include "foundation/matrix.h"
#include "foundation/memory.h"
#include "foundation/rect.h"

enum class pntFilter { Nearest, Bilinear, Bicubic };

// Columns start to end - 1 of one row; empty when start is not below end.
struct pntSpan_t {
    int32_t start;
    int32_t end;

    bool isEmpty() const { return start >= end; }
};
using pntSpans = std::vector<pntSpan_t, cmnAllocator<pntSpan_t>>;

// Where in an image the pixels of its device rectangle come from. Positions have 32 fraction bits
// and count from the corner of the shown part of the image; they belong to the centres of device
// pixels, which count from the rectangle's corner.
struct pntImageMapping {
    // Wrap around where nothing is drawn.
    uint64_t a = 0, b = 0;  // change of u and v per column
    uint64_t c = 0, d = 0;  // per row
    uint64_t u = 0, v = 0;  // at the corner pixel
    int32_t width = 0;      // of the shown part, at least 1
    int32_t height = 0;

    // `matrix` takes pixels of the image to the device, where they fill a box of the given size:
    // its centre shows the centre of the part. False when the matrix squeezes them to nothing.
    bool set(const cmnMatrix& matrix, cmnVec2 deviceSize, int32_t width, int32_t height);

    // The pixels of the part that a filter may read for a rectangle of device pixels; never empty.
    cmnRectInt sourceOf(const cmnRectInt& rect) const;
};

// A plane of pixels of the image. The memory may hold some of them only.
struct pntResampleSource {
    const pntPlane_t& plane;
    // Pixel (0, 0) of the plane, counted from the corner of the shown part.
    int32_t x;
    int32_t y;
};

// Whether pixels can be interpolated: samples of 8 or 16 bits or floats, no palette indexes.
bool pntCanInterpolate(const pntPlaneFormat_t& format);

// Draws the spans of the rows of `destination`, whose corner is the device pixel (x, y). Both
// planes have the same format. Pixels beyond the edge of the shown part are those at the edge.
// Planes that can't be interpolated are drawn with the nearest pixels.
void pntResample(pntFilter filter, const pntImageMapping& mapping, const pntPlaneFormat_t& format,
                 const pntResampleSource& source, pntPlane_t& destination, int32_t x, int32_t y,
                 const pntSpans& spans);

// The weights of four neighbours for a position between the middle two, from 0 to 1.
void pntCubicBSplineWeights(float position, float (&weights)[4]);

// Premultiplied colour is never above its alpha. Where a file says otherwise, this puts it right in
// some rows of a plane with interleaved alpha.
void pntLimitToAlpha(const pntPlaneFormat_t& format, pntPlane_t& plane, int32_t firstRow,
                     int32_t endRow);
