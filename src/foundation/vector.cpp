#include "foundation/vector.h"

#include <numbers>

namespace {

// v when its x or y lies within FLT_EPSILON of length (1 for a unit vector): exactly that axis.
bool snapToAxis(cmnVec2* v, float length) {
    if (std::fabs(std::fabs(v->x) - length) <= FLT_EPSILON) {
        *v = {v->x > 0 ? 1.0f : -1.0f, 0};
        return true;
    }
    if (std::fabs(std::fabs(v->y) - length) <= FLT_EPSILON) {
        *v = {0, v->y > 0 ? 1.0f : -1.0f};
        return true;
    }
    return false;
}

double angleOf(cmnVec2 direction) {
    const double x = direction.x < -1 ? -1.0 : direction.x > 1 ? 1.0 : direction.x;
    return direction.y >= 0 ? std::acos(x) : 2 * std::numbers::pi - std::acos(x);
}

}  // namespace

cmnVec2 cmnVec2Normalize(cmnVec2 v) {
    const float length = std::sqrt(v.x * v.x + v.y * v.y);
    if (!(length > 0)) {
        return {0, 0};
    }
    if (!snapToAxis(&v, length)) {
        v = cmnVec2Scale(v, 1 / length);
        snapToAxis(&v, 1);
    }
    return v;
}

float cmnVec2AngleBetween(cmnVec2 a, cmnVec2 b) {
    const float angle = static_cast<float>(angleOf(b) - angleOf(a));
    return angle < 0 ? angle + 6.2831855f : angle;
}

cmnVec2 cmnLineIntersect(cmnVec2 p, float slope, cmnVec2 a, cmnVec2 b) {
    const float m = slope;
    if (m == FLT_MAX) {
        if (a.x == b.x || a.y == b.y) {
            return {p.x, a.y};
        }
        return {p.x, (b.y - a.y) / (b.x - a.x) * (p.x - a.x) + a.y};
    }
    if (a.y == b.y) {
        return {(a.y - p.y) / m + p.x, a.y};
    }
    if (a.x == b.x) {
        return {a.x, (a.x - p.x) * m + p.y};
    }
    const float s = (b.y - a.y) / (b.x - a.x);
    return {(p.y - a.y + a.x * s - p.x * m) / (s - m),
            ((a.x - p.x) * s * m + p.y * s - a.y * m) / (s - m)};
}
