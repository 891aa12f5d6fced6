// Points and directions of the plane. All functions are pure and work in single precision unless
// they say otherwise.
#pragma once

#include <cfloat>
#include <cmath>

struct cmnVec2 {
    float x = 0;
    float y = 0;
};

inline void cmnVec2Set(cmnVec2* v, float x, float y) {
    *v = {x, y};
}

[[nodiscard]] inline cmnVec2 cmnVec2Abs(cmnVec2 v) {
    return {std::fabs(v.x), std::fabs(v.y)};
}
[[nodiscard]] inline cmnVec2 cmnVec2Add(cmnVec2 a, cmnVec2 b) {
    return {a.x + b.x, a.y + b.y};
}
[[nodiscard]] inline cmnVec2 cmnVec2Scale(cmnVec2 a, float s) {
    return {a.x * s, a.y * s};
}
[[nodiscard]] inline cmnVec2 cmnVec2Negate(cmnVec2 a) {
    return {-a.x, -a.y};
}
[[nodiscard]] inline cmnVec2 cmnVec2Midpoint(cmnVec2 a, cmnVec2 b) {
    return {(a.x + b.x) * 0.5f, (a.y + b.y) * 0.5f};
}

// Both components within FLT_EPSILON.
[[nodiscard]] inline bool cmnVec2Equal(cmnVec2 a, cmnVec2 b) {
    return std::fabs(a.x - b.x) <= FLT_EPSILON && std::fabs(a.y - b.y) <= FLT_EPSILON;
}

// Both components below FLT_EPSILON in magnitude.
[[nodiscard]] inline bool cmnVec2IsZero(cmnVec2 v) {
    return std::fabs(v.x) < FLT_EPSILON && std::fabs(v.y) < FLT_EPSILON;
}

[[nodiscard]] inline float cmnVec2Distance(cmnVec2 a, cmnVec2 b) {
    const float dx = b.x - a.x;
    const float dy = b.y - a.y;
    return std::sqrt(dy * dy + dx * dx);
}

// The direction of v with length 1. A direction within FLT_EPSILON of an axis becomes exactly that
// axis; (0, 0) stays as it is.
[[nodiscard]] cmnVec2 cmnVec2Normalize(cmnVec2 v);

// The angle in radians, in [0, 2 pi), from the unit vector a to the unit vector b, growing from
// the x axis towards the y axis.
[[nodiscard]] float cmnVec2AngleBetween(cmnVec2 a, cmnVec2 b);

// Where the line through p with the given slope (dy/dx; FLT_MAX: vertical) meets the line through
// a and b. The lines must not be parallel, but for a vertical line and a vertical ab, which give
// (p.x, a.y).
[[nodiscard]] cmnVec2 cmnLineIntersect(cmnVec2 p, float slope, cmnVec2 a, cmnVec2 b);
