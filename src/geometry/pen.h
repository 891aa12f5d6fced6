#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "foundation/matrix.h"
#include "tree/vector.h"

enum xamlCap : uint8_t {
    xamlCapFlat = 0,
    xamlCapRound = 1,
    xamlCapSquare = 2,
    xamlCapTriangle = 3,
};

// Whether a line without length leaves a dot.
constexpr bool xamlCapsMark(xamlCap start, xamlCap end) {
    return start != xamlCapFlat || end != xamlCapFlat;
}

enum xamlJoin : uint8_t {
    xamlJoinMiter = 0,
    xamlJoinBevel = 1,
    xamlJoinRound = 2,
};

// How a path is stroked. What paints the stroke is the path's matter.
struct xamlPen_t {
    using Dashes = xamlVector<float>;

    float dashOffset = 0;   // in thicknesses, as the dashes are
    float miterLimit = 10;  // longest miter, from the vertex, in half thicknesses
    float thickness = 1;    // in the geometry's units
    cmnMatrix nib;          // makes the round pen an ellipse; dashes keep their lengths
    cmnVec2 aside;          // from the line to where the nib follows it; diagonal lines need it
    // Leads from the square between (-1, -1) and (1, 1) to a pixel around its place, before the nib
    // is applied: dots, and lines shorter than that, cover it besides their outlines.
    std::optional<cmnMatrix> dotPixel;
    uint32_t deviceThickness = 0;  // of a thin stroke, in device pixels; 0: not computed
    float pixelAspect = 1;  // along the finer axis of the device it is so many times as thick
    xamlCap dashCap = xamlCapFlat;
    xamlCap endCap = xamlCapFlat;
    xamlCap startCap = xamlCapFlat;
    xamlJoin lineJoin = xamlJoinMiter;
    // Dash, gap, dash ...; an even number. An empty list strokes solid, but a path with one is
    // never taken for a plain rectangle or a thin stroke.
    std::optional<Dashes> dashes;

    bool isDashed() const noexcept { return dashes && !dashes->empty(); }
};
