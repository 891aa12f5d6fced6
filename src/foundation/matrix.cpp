/*
 * Builds, combines, inverts, splits and applies affine transforms of row vectors. The identity
 * flag steers nearly every method: a flagged matrix takes a shortcut and its numbers are not read.
 * New values go through set, directly or by the constructor, which derives the flag again, so
 * numbers and flag change together. The elementary operations act after what the matrix already
 * does.
 */
#include "foundation/matrix.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

// a first, then b; neither flagged.
cmnMatrix product(const cmnMatrix& a, const cmnMatrix& b) {
    // The constructor calls set, so a product that comes out as exactly 1, 0, 0, 1, 0, 0 is
    // flagged again.
    return {a.m11 * b.m11 + a.m12 * b.m21,      a.m11 * b.m12 + a.m12 * b.m22,
            a.m21 * b.m11 + a.m22 * b.m21,      a.m21 * b.m12 + a.m22 * b.m22,
            a.dx * b.m11 + a.dy * b.m21 + b.dx, a.dx * b.m12 + a.dy * b.m22 + b.dy};
}

// The tolerance is absolute. Floats around 90 lie further apart than FLT_EPSILON, so near 90, 180
// and 270 only the exact value passes; near 0 tiny angles do too.
bool near(float a, float b) {
    return std::fabs(a - b) <= FLT_EPSILON;
}

// Angles in [-180, 180]: a quarter turn within half a degree becomes 0, 90, 180 or 270.
float snapQuarterTurn(float degrees) {
    // For -90.3 this is -1; the distance to -90 is 0.3, so the angle snaps and comes back as 270.
    const float quarters = std::round(degrees / 90);
    if (std::fabs(degrees - quarters * 90) > 0.5f) {
        return degrees;
    }
    return quarters < 0 ? 360 + quarters * 90 : quarters * 90;
}

}  // namespace

void cmnMatrix::set(float a11, float a12, float a21, float a22, float x, float y) {
    // Exact comparison on purpose of the flag: a matrix that is merely close to the identity must
    // keep its numbers in use.
    identity = a11 == 1 && a12 == 0 && a21 == 0 && a22 == 1 && x == 0 && y == 0;
    m11 = a11;
    m12 = a12;
    m21 = a21;
    m22 = a22;
    dx = x;
    dy = y;
}

void cmnMatrix::multiply(const cmnMatrix& other) {
    // product ignores the flags, and flagged operands may hold other numbers, so both flags are
    // tested before it runs.
    if (other.identity) {
        return;
    }
    *this = identity ? other : product(*this, other);
}

void cmnMatrix::premultiply(const cmnMatrix& other) {
    if (other.identity) {
        return;
    }
    *this = identity ? other : product(other, *this);
}

void cmnMatrix::rotate(float degrees) {
    if (near(degrees, 0)) {
        return;
    }
    float cosine;
    float sine;
    // The cosine of a rounded pi / 2 is not quite 0, so quarter turns get their values directly.
    if (near(degrees, 90)) {
        cosine = 0, sine = 1;
    } else if (near(degrees, 180)) {
        cosine = -1, sine = 0;
    } else if (near(degrees, 270)) {
        cosine = 0, sine = -1;
    } else {
        const double radians = degrees * std::numbers::pi / 180;
        cosine = static_cast<float>(std::cos(radians));
        sine = static_cast<float>(std::sin(radians));
    }
    multiply({cosine, sine, -sine, cosine, 0, 0});
}

void cmnMatrix::scale(float sx, float sy) {
    if (sx == 1 && sy == 1) {
        return;
    }
    // Start from the identity's values here, not from the fields, which a set flag makes
    // meaningless. Otherwise the offset is scaled too, as scaling comes last.
    if (identity) {
        set(sx, 0, 0, sy, 0, 0);
    } else {
        set(m11 * sx, m12 * sy, m21 * sx, m22 * sy, dx * sx, dy * sy);
    }
}

void cmnMatrix::translate(float tx, float ty) {
    if (tx == 0 && ty == 0) {
        return;
    }
    if (identity) {
        set(1, 0, 0, 1, tx, ty);
    } else {
        set(m11, m12, m21, m22, dx + tx, dy + ty);
    }
}

bool cmnMatrix::invert(cmnMatrix* out) const {
    if (identity) {
        *out = cmnMatrix();
        return true;
    }
    // In double precision, where the two products are exact: nearly singular transforms keep a
    // usable inverse.
    const double a = m11, b = m12, c = m21, d = m22, x = dx, y = dy;
    // A zero determinant makes this infinite, which the next test catches. The copies above let
    // out be this matrix.
    const double factor = 1 / (a * d - b * c);
    if (!std::isfinite(factor)) {
        return false;
    }
    const double values[] = {d * factor,
                             -b * factor,
                             -c * factor,
                             a * factor,
                             (y * c - d * x) * factor,
                             (x * b - y * a) * factor};
    // Written as a negation so that NaN fails as well. Nothing is stored until all six values fit
    // a float, which keeps out untouched on failure.
    for (double value : values) {
        if (!(std::fabs(value) <= FLT_MAX)) {
            return false;
        }
    }
    out->set(static_cast<float>(values[0]), static_cast<float>(values[1]),
             static_cast<float>(values[2]), static_cast<float>(values[3]),
             static_cast<float>(values[4]), static_cast<float>(values[5]));
    return true;
}

float cmnMatrix::determinant() const {
    return identity ? 1 : m11 * m22 - m12 * m21;
}

cmnMatrix::Parts cmnMatrix::decompose() const {
    if (identity) {
        return {1, 1, 0, 0, 0};
    }
    const float det = determinant();
    const float sign = det >= 0 ? 1.0f : -1.0f;
    const float length = std::sqrt(m11 * m11 + m12 * m12);
    // Without a first row there is no direction to take an angle from; only the length of the
    // second row is left to report.
    if (!(length > 0)) {
        return {0, std::sqrt(m21 * m21 + m22 * m22), 0, 0, 0};
    }
    Parts parts{};
    parts.scaleX = length * sign;
    // For an even scale with a turn, the determinant is length squared; taking length itself
    // avoids the rounding of the division.
    parts.scaleY = m11 == m22 && m21 == -m12 ? length : det / parts.scaleX;
    // Rounding can push the quotient just past 1, where acos gives NaN.
    const float cosine = std::clamp(m11 / parts.scaleX, -1.0f, 1.0f);
    const float angle = static_cast<float>(std::acos(cosine) * 180 / std::numbers::pi);
    // acos covers only 0 to 180; the sign of the sine picks the half. With rows (0, -1) and (1,
    // 0), 90 becomes -90 and then 270.
    parts.angle = snapQuarterTurn(m12 / parts.scaleX < 0 ? -angle : angle);
    if (det != 0) {
        parts.skew = (m22 * m12 + m21 * m11) * sign / det;
        if (std::fabs(parts.skew) < 0.00018f) {
            parts.skew = 0;
        }
    }
    return parts;
}

float cmnMatrix::maxScale() const {
    if (identity) {
        return 1;
    }
    if (determinant() == 0) {
        return 0;
    }
    const float a = std::fabs(m11), b = std::fabs(m12), c = std::fabs(m21), d = std::fabs(m22);
    const float largest = std::max({a, b, c, d});
    // Axes map to axes here, so the largest entry is the exact answer.
    if ((b == 0 && c == 0) || (a == 0 && d == 0)) {
        return largest;
    }
    // The image of the unit diagonal.
    constexpr float sqrtHalf = 0.70710678f;
    // The entries have lost their signs, so terms cannot cancel: rows (1, 1) and (-1, 1) give x =
    // y = 1.414 and a result of 2.
    const float x = (a + c) * sqrtHalf;
    const float y = (b + d) * sqrtHalf;
    return std::max(largest, std::sqrt(x * x + y * y));
}

cmnVec2 cmnMatrix::transformDirection(cmnVec2 v) const {
    if (identity) {
        return v;
    }
    return {v.x * m11 + v.y * m21, v.x * m12 + v.y * m22};
}

cmnVec2 cmnMatrix::transformPoint(cmnVec2 p) const {
    if (identity) {
        return p;
    }
    return {p.x * m11 + p.y * m21 + dx, p.x * m12 + p.y * m22 + dy};
}

void cmnMatrix::transformRect(cmnRect* rect) const {
    if (identity) {
        return;
    }
    // All four are computed before the rectangle is overwritten. After a turn any corner may be
    // the extreme one.
    const cmnVec2 corners[] = {
        transformPoint({rect->x0, rect->y0}), transformPoint({rect->x1, rect->y0}),
        transformPoint({rect->x0, rect->y1}), transformPoint({rect->x1, rect->y1})};
    *rect = {corners[0].x, corners[0].y, corners[0].x, corners[0].y};
    for (const cmnVec2& corner : corners) {
        *rect = cmnRectUnion(*rect, {corner.x, corner.y, corner.x, corner.y});
    }
}
