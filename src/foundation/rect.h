// Rectangles in floating point (page or device units) and in whole pixels. Right and bottom edges
// are exclusive. A rectangle is empty when x1 is not above x0 or y1 is not above y0.
#pragma once

#include <cfloat>
#include <cstdint>

#include "foundation/numbers.h"

template <class Number>
struct cmnRectOf {
    Number x0 = 0;
    Number y0 = 0;
    Number x1 = 0;
    Number y1 = 0;

    bool operator==(const cmnRectOf&) const = default;
};

using cmnRect = cmnRectOf<float>;
using cmnRectInt = cmnRectOf<int32_t>;

// The union of an empty one of these with any rectangle is that rectangle.
inline constexpr cmnRect cmnRectEmpty{FLT_MAX, FLT_MAX, -FLT_MAX, -FLT_MAX};
inline constexpr cmnRectInt cmnRectIntEmpty{cmnIntMax, cmnIntMax, cmnIntMin, cmnIntMin};

// Holds every point.
inline constexpr cmnRect cmnRectUnbounded{-FLT_MAX, -FLT_MAX, FLT_MAX, FLT_MAX};
inline constexpr cmnRectInt cmnRectIntUnbounded{cmnIntMin, cmnIntMin, cmnIntMax, cmnIntMax};

template <class Number>
[[nodiscard]] constexpr bool cmnRectIsEmpty(const cmnRectOf<Number>& r) {
    return !(r.x0 < r.x1 && r.y0 < r.y1);
}

// No edge is infinite or not a number.
[[nodiscard]] constexpr bool cmnRectIsFinite(const cmnRect& r) {
    const auto isFinite = [](float edge) { return edge >= -FLT_MAX && edge <= FLT_MAX; };
    return isFinite(r.x0) && isFinite(r.y0) && isFinite(r.x1) && isFinite(r.y1);
}

// Each begins before the other ends, along both axes: those that only touch don't meet.
template <class Number>
[[nodiscard]] constexpr bool cmnRectMeets(const cmnRectOf<Number>& a, const cmnRectOf<Number>& b) {
    return a.x0 < b.x1 && b.x0 < a.x1 && a.y0 < b.y1 && b.y0 < a.y1;
}

// No edge of inner lies beyond that of outer.
template <class Number>
[[nodiscard]] constexpr bool cmnRectHolds(const cmnRectOf<Number>& outer,
                                          const cmnRectOf<Number>& inner) {
    return outer.x0 <= inner.x0 && outer.y0 <= inner.y0 && inner.x1 <= outer.x1 &&
           inner.y1 <= outer.y1;
}

// The common part of a and b; inverted (thus empty) when they have none.
template <class Number>
[[nodiscard]] constexpr cmnRectOf<Number> cmnRectIntersectTo(const cmnRectOf<Number>& a,
                                                             const cmnRectOf<Number>& b) {
    return {a.x0 > b.x0 ? a.x0 : b.x0, a.y0 > b.y0 ? a.y0 : b.y0, a.x1 < b.x1 ? a.x1 : b.x1,
            a.y1 < b.y1 ? a.y1 : b.y1};
}

// The same in place.
template <class Number>
constexpr void cmnRectIntersect(cmnRectOf<Number>* r, const cmnRectOf<Number>& other) {
    *r = cmnRectIntersectTo(*r, other);
}

// The smallest rectangle that holds both. Neither may be empty, unless it is one of the two
// constants above.
template <class Number>
[[nodiscard]] constexpr cmnRectOf<Number> cmnRectUnion(const cmnRectOf<Number>& a,
                                                       const cmnRectOf<Number>& b) {
    return {a.x0 < b.x0 ? a.x0 : b.x0, a.y0 < b.y0 ? a.y0 : b.y0, a.x1 > b.x1 ? a.x1 : b.x1,
            a.y1 > b.y1 ? a.y1 : b.y1};
}

// Grown by d on every side.
[[nodiscard]] constexpr cmnRect cmnRectInflate(const cmnRect& r, float d) {
    return {r.x0 - d, r.y0 - d, r.x1 + d, r.y1 + d};
}

[[nodiscard]] constexpr float cmnRectWidth(const cmnRect& r) {
    return r.x1 - r.x0;
}
[[nodiscard]] constexpr float cmnRectHeight(const cmnRect& r) {
    return r.y1 - r.y0;
}

// Of pixels; 0 for an empty rectangle.
[[nodiscard]] constexpr uint64_t cmnRectArea(const cmnRectInt& r) {
    return cmnRectIsEmpty(r) ? 0
                             : static_cast<uint64_t>(int64_t{r.x1} - r.x0) *
                                   static_cast<uint64_t>(int64_t{r.y1} - r.y0);
}

// Conversions to pixels. Edges saturate at the ends of the 32-bit range; an empty rectangle gives
// cmnRectIntEmpty.

// Every pixel that the rectangle touches: left and top down, right and bottom up.
[[nodiscard]] constexpr cmnRectInt cmnRectRoundOut(const cmnRect& r) {
    if (cmnRectIsEmpty(r)) {
        return cmnRectIntEmpty;
    }
    return {cmnFloorToInt(r.x0), cmnFloorToInt(r.y0), cmnCeilToInt(r.x1), cmnCeilToInt(r.y1)};
}

// Each edge to the nearest pixel, as cmnRoundToPixel.
[[nodiscard]] constexpr cmnRectInt cmnRectRoundNearest(const cmnRect& r) {
    if (cmnRectIsEmpty(r)) {
        return cmnRectIntEmpty;
    }
    return {cmnRoundToPixel(r.x0), cmnRoundToPixel(r.y0), cmnRoundToPixel(r.x1),
            cmnRoundToPixel(r.y1)};
}

// Sizes in pixels: with the edges rounded outwards, and with each edge rounded to nearest. An
// inverted rectangle has a negative size.
[[nodiscard]] constexpr int32_t cmnRectPixelWidth(const cmnRect& r) {
    return cmnSaturate<int32_t>(int64_t{cmnCeilToInt(r.x1)} - cmnFloorToInt(r.x0));
}
[[nodiscard]] constexpr int32_t cmnRectPixelHeight(const cmnRect& r) {
    return cmnSaturate<int32_t>(int64_t{cmnCeilToInt(r.y1)} - cmnFloorToInt(r.y0));
}
[[nodiscard]] constexpr int32_t cmnRectRoundedWidth(const cmnRect& r) {
    return cmnSaturate<int32_t>(int64_t{cmnRoundToPixel(r.x1)} - cmnRoundToPixel(r.x0));
}
[[nodiscard]] constexpr int32_t cmnRectRoundedHeight(const cmnRect& r) {
    return cmnSaturate<int32_t>(int64_t{cmnRoundToPixel(r.y1)} - cmnRoundToPixel(r.y0));
}

// Whether r, its edges rounded to nearest (or outwards), has a pixel in common with pixels. An
// empty r has none.
[[nodiscard]] constexpr bool cmnRectOverlaps(const cmnRect& r, const cmnRectInt& pixels) {
    return cmnRectMeets(cmnRectRoundNearest(r), pixels);
}
[[nodiscard]] constexpr bool cmnRectRoundOutOverlaps(const cmnRect& r, const cmnRectInt& pixels) {
    return cmnRectMeets(cmnRectRoundOut(r), pixels);
}
