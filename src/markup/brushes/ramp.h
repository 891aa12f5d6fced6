#pragma once

#include "markup/brushes/gradient.h"
#include "markup/brushes/strips.h"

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

// Cuts a gradient into strips, following it pixel by pixel.
class xamlStripCutter {
  public:
    // Strips are at least `tolerance` pixels wide, but end wherever a stop lies. The opacity goes
    // into their colours.
    xamlStripCutter(const xamlGradientRamp& ramp, uint32_t tolerance, float opacity,
                    xamlGradientStrips& strips)
        : ramp_(ramp), tolerance_(tolerance), opacity_(opacity), strips_(strips) {}

    void start(double t) { at_ = t; }
    // Moves on by some pixels, to t.
    void follow(double t, double pixels);
    // The strip at hand is the last one; or ends here, and the last one has another colour.
    void finish() { add(current_.color); }
    void finish(const xamlColor_t& rest);
    // One colour for all.
    void fill(const xamlColor_t& color);

  private:
    void add(xamlColor_t color);

    const xamlGradientRamp& ramp_;
    const double tolerance_;
    const float opacity_;
    xamlGradientStrips& strips_;
    double at_ = 0;
    bool begun_ = false;
    xamlGradientRamp::Sample current_;
    uint32_t segment_ = 0;  // at the last pixel
    double width_ = 0;
};
