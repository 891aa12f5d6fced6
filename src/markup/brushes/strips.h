#pragma once

#include <initializer_list>
#include <span>

#include "foundation/matrix.h"
#include "foundation/rect.h"
#include "foundation/vector.h"
#include "markup/brushes/ramp.h"
#include "markup/elements/canvas.h"

class xamlStOptimize;

// What a gradient becomes where one element paints with it: strips, each in one colour, on a canvas
// for a visual brush.
class xamlGradientStrips {
  public:
    // `element` leads from the element's units to those of the page, in which the bounds are given.
    xamlGradientStrips(const xamlStOptimize& walker, const cmnMatrix& element,
                       const cmnRect& bounds, float opacity);

    // The pixels of the device that the strips have to cover. Empty when nothing can be painted.
    const cmnRectInt& box() const noexcept { return box_; }
    // From the element's units to the device.
    const cmnMatrix& toDevice() const noexcept { return toDevice_; }

    // An area within outlines in device pixels, by the even-odd rule. Strips that touch each other
    // must have the same points there.
    void add(const xamlColor_t& color, std::initializer_list<std::span<const cmnVec2>> outlines);
    // One colour takes the place of all strips.
    void fill(const xamlColor_t& color);
    bool fine = false;  // see xamlVisualBrush::fineStrips

    cmnRef<xamlBrush> toBrush();

  private:
    xamlColor_t weighted(xamlColor_t color) const {
        color.value.alpha *= opacity_;
        return color;
    }

    cmnMatrix toDevice_;
    cmnMatrix fromDevice_;
    cmnRectInt box_;
    const float opacity_;
    cmnRef<xamlCanvas> canvas_;
    cmnRef<xamlBrush> single_;
};

// Follows a gradient pixel by pixel and finds the places where strips end.
class xamlStripWalk {
  public:
    // Strips are at least `tolerance` pixels wide, but end wherever a stop lies.
    xamlStripWalk(const xamlGradientRamp& ramp, double t, double tolerance)
        : ramp_(ramp), at_(ramp.colorAt(t)), tolerance_(tolerance) {}

    // Moves on by some pixels, to t. True when the strip ends there; it has the given colour.
    bool endsAt(double t, double pixels, bool last, xamlColor_t& color);

  private:
    const xamlGradientRamp& ramp_;
    xamlGradientRamp::Sample at_;  // the strip's
    uint32_t segment_ = at_.segment;
    const double tolerance_;
    double width_ = 0;
};
