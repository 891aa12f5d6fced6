#pragma once

#include "markup/brushes/gradient.h"

class pntColorMgr;

// The colours of a gradient as it is painted: stops in order, all in one colour space, the first
// one at 0 and the last one at 1.
class xamlGradientRamp {
  public:
    // `bounds` are those of the object that is painted. Throws when a colour cannot be converted.
    xamlGradientRamp(const xamlGradientBrush& brush, pntColorMgr& colors, const cmnRect& bounds);

    struct Sample {
        xamlColor_t color;
        uint32_t segment;  // between which stops it lies
    };
    // Anywhere along the gradient, by the spread method.
    Sample colorAt(double t) const;

    // Beyond the far end of a radial gradient.
    const xamlColor_t& outerColor() const;
    // Has one colour from 0 to 1.
    bool isUniform() const;

  private:
    void convert(pntColorMgr& colors, bool scRgb, const cmnRect& bounds);
    void cutToUnit();

    xamlGradientStops stops_;
    const uint32_t spread_;
};
