#include "markup/path/device_pen.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "config/config.h"
#include "foundation/numbers.h"
#include "markup/optimize.h"

namespace {

// Widths that are as wide as pixels are a little wider, for rounding. On round numbers both edges
// of a diagonal line would then run through the centres of pixels and take them, so such lines also
// stand a little aside.
constexpr float kSpare = 1.0f / 256;
constexpr cmnVec2 kAside{1.0f / 64, 1.0f / 64};

uint32_t wholePixels(double length) {
    return static_cast<uint32_t>(std::max(cmnRoundToPixel(length), 0));
}

// Stretches the plane, where it has to, until the matrix makes no unit of it shorter than 1.
cmnMatrix stretchToOne(const cmnMatrix& m) {
    // A circle becomes an ellipse, whose axes are at right angles in the plane, too. The squares of
    // the two are the eigenvalues of M M'.
    const double xx = double{m.m11} * m.m11 + double{m.m12} * m.m12,
                 xy = double{m.m11} * m.m21 + double{m.m12} * m.m22,
                 yy = double{m.m21} * m.m21 + double{m.m22} * m.m22;
    const double area = double{m.m11} * m.m22 - double{m.m12} * m.m21;
    const double apart = std::hypot(xx - yy, 2 * xy), longer = (xx + yy + apart) / 2,
                 shorter = area * area / longer;
    if (!(shorter > 0) || shorter >= 1)
        return {};
    const double alongShorter = 1 / std::sqrt(shorter),
                 alongLonger = std::max(1 / std::sqrt(longer), 1.0);
    const double mean = (alongLonger + alongShorter) / 2;
    const double rest = apart > 0 ? (alongLonger - alongShorter) / 2 / apart : 0;
    const auto x = static_cast<float>(mean + rest * (xx - yy)),
               y = static_cast<float>(mean - rest * (xx - yy)),
               both = static_cast<float>(rest * 2 * xy);
    return {x, both, both, y, 0, 0};
}

class DevicePen {
  public:
    DevicePen(xamlPen_t& pen, const cmnMatrix& toDevice, const xamlStOptimize& walker)
        : pen_(pen),
          toDevice_(toDevice),
          configuration_(walker.configuration),
          low_(std::min(walker.xRes, walker.yRes)),
          pixels_{static_cast<float>(walker.xRes) / static_cast<float>(low_),
                  static_cast<float>(walker.yRes) / static_cast<float>(low_)},
          thinnest_(widthInPixels(configuration_.thinStrokeMinWidth())) {}

    // Whether the stroke is a thin one, whose pen then has its thickness in device pixels.
    bool makeThin() {
        if (pen_.dashes)
            return false;
        const uint32_t thickest =
            std::max(widthInPixels(configuration_.thinStrokeMaxWidth()), thinnest_);
        const float scale = std::max(std::fabs(toDevice_.maxScale()), FLT_EPSILON);
        const auto inPixels = [&](float scale) {
            return std::max(wholePixels(double{pen_.thickness} * scale), thinnest_);
        };
        if (inPixels(scale) > thickest)
            return false;
        pen_.pixelAspect = std::max(pixels_.x, pixels_.y);
        pen_.deviceThickness = inPixels(scale / pen_.pixelAspect);
        return true;
    }

    void widen() {
        cmnMatrix toUnits;
        if (!toDevice_.invert(&toUnits))
            return;
        toUnits.dx = toUnits.dy = 0;
        const float least = static_cast<float>(thinnest_) + kSpare;
        cmnMatrix inThinnestLines = toDevice_;
        inThinnestLines.scale(pen_.thickness / least / pixels_.x,
                              pen_.thickness / least / pixels_.y);
        pen_.nib = stretchToOne(inThinnestLines);
        cmnMatrix toPen;
        if (!pen_.nib.invert(&toPen))
            return;
        if (!pen_.nib.identity)
            pen_.aside = toUnits.transformDirection(kAside);
        toUnits.multiply(toPen);
        addDotPixel(toUnits);
    }

  private:
    // Dots that are much larger than a pixel have one anyway.
    void addDotPixel(const cmnMatrix& toPen) {
        const float half = (1 + kSpare) / 2;
        const cmnVec2 at = pen_.nib.identity ? kAside : cmnVec2{};  // else the line stands there
        cmnMatrix pixel{pixels_.x * half, 0, 0, pixels_.y * half, at.x, at.y};
        pixel.multiply(toPen);
        const float reach = std::max(std::hypot(pixel.m11 + pixel.m21, pixel.m12 + pixel.m22),
                                     std::hypot(pixel.m11 - pixel.m21, pixel.m12 - pixel.m22));
        if (pen_.thickness / 2 < 2 * reach)
            pen_.dotPixel = pixel;
    }

    // From 1/96 inch; at least one.
    uint32_t widthInPixels(float width) const {
        return std::max(wholePixels(double{width} * low_ / 96), 1u);
    }

    xamlPen_t& pen_;
    const cmnMatrix& toDevice_;
    const cfgBase& configuration_;
    const uint32_t low_;       // dots per inch along the device's coarser axis
    const cmnVec2 pixels_;     // along either axis to one of the coarser axis
    const uint32_t thinnest_;  // line, in pixels of the coarser axis
};

}  // namespace

void xamlFitPen(xamlPen_t& pen, const cmnMatrix& toDevice, const xamlStOptimize& walker) {
    if (!walker.configuration.flattenThinStrokesEnabled())
        return;
    DevicePen fitted(pen, toDevice, walker);
    if (!fitted.makeThin())
        fitted.widen();
}
