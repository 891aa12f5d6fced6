// Colours are the same along parallel lines, and on the device, too, these are straight and
// parallel whatever the transforms are: the place along the gradient is a linear function of x and
// y there. Pixels belong to the strip that holds their centre.

#include "markup/brushes/linear.h"

#include <algorithm>
#include <cmath>

#include "markup/brushes/ramp.h"

namespace {

// The place along the gradient, by device coordinates.
struct Linear {
    double perX;  // change from pixel to pixel
    double perY;
    cmnVec2 start;  // where the gradient is at 0

    double _paramAt(double x, double y) const {
        return (x - start.x) * perX + (y - start.y) * perY;
    }
};

// False when the gradient has no length on the device.
bool onDevice(cmnVec2 start, cmnVec2 end, const cmnMatrix& m, Linear& out) {
    const double x = double{end.x} - start.x, y = double{end.y} - start.y;
    const double area = (double{m.m11} * m.m22 - double{m.m12} * m.m21) * (x * x + y * y);
    out = {(x * m.m22 - y * m.m12) / area, (y * m.m11 - x * m.m21) / area, m.transformPoint(start)};
    return std::isfinite(out.perX) && std::isfinite(out.perY) && std::isfinite(out.start.x) &&
           std::isfinite(out.start.y) && (out.perX != 0 || out.perY != 0);
}

class LinearRows : public xamlStripRows {
  public:
    LinearRows(const Linear& gradient, const xamlGradientStrips& strips, int32_t x0, int32_t x1)
        : gradient_(gradient),
          strips_(strips),
          x0_(x0),
          width_(x1 - x0),
          runs_(strips.ends.size() + 1) {}

    // Where a strip ends doesn't depend on the left edge, not even in the last digit: parts of a
    // page that are drawn one by one fit together.
    std::span<const Run> at(int32_t y) override {
        if (count_ > 0 && gradient_.perY == 0)
            return {runs_.data(), count_};  // as in the row before
        const double t = gradient_._paramAt(0.5, y + 0.5), pixels = 1 / gradient_.perX;
        uint32_t strip = strips_.at(gradient_._paramAt(x0_ + 0.5, y + 0.5));
        count_ = 0;
        const auto add = [&](double place) {
            // The first pixel whose centre lies beyond it.
            const double next = std::floor((place - t) * pixels) + 1 - x0_;
            const int32_t end = next < width_ ? static_cast<int32_t>(std::max(next, 0.0)) : width_;
            runs_[count_++] = {end, strip};
            return end < width_;
        };
        // From the strip before on, of which rounding may have left a pixel.
        if (gradient_.perX > 0) {
            strip -= strip > 0;
            while (strip < strips_.ends.size() && add(strips_.ends[strip]))
                ++strip;
        } else if (gradient_.perX < 0) {
            strip += strip < strips_.ends.size();
            while (strip > 0 && add(strips_.ends[strip - 1]))
                --strip;
        }
        if (count_ == 0 || runs_[count_ - 1].end < width_)
            runs_[count_++] = {width_, strip};
        return {runs_.data(), count_};
    }

  private:
    const Linear gradient_;
    const xamlGradientStrips& strips_;
    const int32_t x0_;
    const int32_t width_;
    xamlVector<Run> runs_;
    size_t count_ = 0;
};

}  // namespace

void xamlLinearGradientBrush::flatten(const xamlGradientRamp& ramp, const cmnMatrix& toDevice,
                                      const cmnRectInt& box, uint32_t tolerance,
                                      xamlGradientStrips& strips) const {
    xamlStripCutter cutter(ramp, tolerance, opacity_, strips);
    Linear gradient;
    if (!onDevice(start_, end_, toDevice, gradient) || cmnRectIsEmpty(box))
        return cutter.fill(spread() == xamlSpreadPad ? ramp.outerColor() : ramp.colorAt(0.5).color);
    // From the corner of the box where the gradient is lowest to the opposite one.
    const double width = double(box.x1) - box.x0, height = double(box.y1) - box.y0;
    const double across = gradient.perX * width, down = gradient.perY * height;
    const double corner = gradient._paramAt(box.x0, box.y0);
    const double begin = corner + std::min(across, 0.0) + std::min(down, 0.0);
    const double length = std::fabs(across) + std::fabs(down);
    // In boxes beyond all paper, steps are wider than a pixel.
    const double stride = 1 + std::floor((width + height) / 65536);
    const double perStep = std::max(std::fabs(gradient.perX), std::fabs(gradient.perY)) * stride;
    cutter.start(begin);
    for (int step = 1; (step - 1) * perStep < length; ++step)
        cutter.follow(begin + step * perStep, stride);
    cutter.finish();

    const int ends = std::abs(int(strips.at(corner)) - int(strips.at(corner + across)));
    strips.fine = ends > 0 && width / (ends + 1) < 33;
}

std::unique_ptr<xamlStripRows> xamlLinearGradientBrush::rows(const cmnMatrix& toDevice, int32_t x0,
                                                             int32_t x1) const {
    Linear gradient;
    if (!onDevice(start_, end_, toDevice, gradient))
        return nullptr;
    return std::make_unique<LinearRows>(gradient, strips_, x0, x1);
}
