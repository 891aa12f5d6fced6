// The affine transform of the plane that everything on a page goes through.
//
// Points are row vectors: x' = x m11 + y m21 + dx, y' = x m12 + y m22 + dy. A set identity flag
// means the identity whatever the numbers hold: test it, or use the operations here, which do.
// Every operation here that sets the flag stores 1, 0, 0, 1, 0, 0 with it.
#pragma once

#include "foundation/rect.h"
#include "foundation/vector.h"

struct cmnMatrix {
    bool identity = true;
    float m11 = 1;
    float m12 = 0;
    float m21 = 0;
    float m22 = 1;
    float dx = 0;
    float dy = 0;

    cmnMatrix() = default;
    cmnMatrix(float a11, float a12, float a21, float a22, float x, float y) {
        set(a11, a12, a21, a22, x, y);
    }

    // The flag becomes set exactly when the values are 1, 0, 0, 1, 0, 0.
    void set(float a11, float a12, float a21, float a22, float x, float y);

    // This transform first, then other.
    void multiply(const cmnMatrix& other);
    // Other first, then this transform.
    void premultiply(const cmnMatrix& other);

    // This transform first, then the elementary one. Quarter turns are exact.
    void rotate(float degrees);
    void scale(float sx, float sy);
    void translate(float tx, float ty);

    // False, with out untouched, when the transform has no inverse: such a one squeezes everything
    // to a line or a point, so that there is nothing to draw. Pages may hold them. out may be this.
    [[nodiscard]] bool invert(cmnMatrix* out) const;

    // m11 m22 - m12 m21; 1 for the identity.
    [[nodiscard]] float determinant() const;

    // What the transform is made of. scaleX is negative for mirroring transforms. The angle is in
    // degrees: 0, 90, 180 or 270 when within half a degree of one of them, else in (-180, 180).
    // skewY is always 0. A singular transform gives 0 for what cannot be told.
    struct Parts {
        float scaleX;
        float scaleY;
        float skew;
        float skewY;
        float angle;
    };
    [[nodiscard]] Parts decompose() const;

    // The largest factor by which lengths are stretched; 0 for a singular transform.
    [[nodiscard]] float maxScale() const;

    [[nodiscard]] cmnVec2 transformPoint(cmnVec2 p) const;
    // As transformPoint, without the offset.
    [[nodiscard]] cmnVec2 transformDirection(cmnVec2 v) const;

    // Replaces the rectangle by the bounding box of its four transformed corners.
    void transformRect(cmnRect* rect) const;
};
