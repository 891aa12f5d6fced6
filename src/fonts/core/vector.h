#pragma once

#include "fonts/core/char_record.h"

// A place or direction in the plane, for geometry that whole numbers are too coarse for.
struct FzenVector {
    double x, y;

    constexpr FzenVector(double x, double y) : x(x), y(y) {}
    constexpr FzenVector(FzenPoint point) : x(point.x), y(point.y) {}

    bool operator==(const FzenVector&) const = default;
    friend FzenVector operator+(FzenVector a, FzenVector b) { return {a.x + b.x, a.y + b.y}; }
    friend FzenVector operator-(FzenVector a, FzenVector b) { return {a.x - b.x, a.y - b.y}; }
    friend FzenVector operator*(double factor, FzenVector a) {
        return {factor * a.x, factor * a.y};
    }
    friend double dot(FzenVector a, FzenVector b) { return a.x * b.x + a.y * b.y; }
    friend double cross(FzenVector a, FzenVector b) { return a.x * b.y - a.y * b.x; }

    FzenVector left() const { return {-y, x}; }
};
