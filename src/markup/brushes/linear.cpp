// Colours are the same along parallel lines, and on the device, too, these are straight and
// parallel whatever the transforms are: the place along the gradient is a linear function of x and
// y there.
//
// The box to be covered is followed from the corner where the gradient begins, or ends, along two
// sides to the opposite corner. Each strip lies between two of those lines, which begin on that way
// and end on the other two sides.

#include <array>
#include <cmath>

#include "config/config.h"
#include "markup/brushes/linear.h"
#include "markup/brushes/strips.h"

namespace {

struct Linear {
    double perX;  // change from pixel to pixel
    double perY;
    cmnVec2 start;  // where the gradient is at 0

    double at(double x, double y) const { return (x - start.x) * perX + (y - start.y) * perY; }
};

// False when the gradient has no length on the device.
bool onDevice(cmnVec2 start, cmnVec2 end, const cmnMatrix& m, Linear& out) {
    const double x = double{end.x} - start.x, y = double{end.y} - start.y;
    const double area = (double{m.m11} * m.m22 - double{m.m12} * m.m21) * (x * x + y * y);
    out = {(x * m.m22 - y * m.m12) / area, (y * m.m11 - x * m.m21) / area, m.transformPoint(start)};
    return std::isfinite(out.perX) && std::isfinite(out.perY) && std::isfinite(out.start.x) &&
           std::isfinite(out.start.y) && (out.perX != 0 || out.perY != 0);
}

// Walks along the box, whose corner at the start is (0, 0); y runs up where the lines rise.
class BoxWalk {
  public:
    BoxWalk(const Linear& gradient, const xamlGradientRamp& ramp, uint32_t tolerance,
            xamlGradientStrips& strips)
        : strips_(strips),
          box_(strips.box()),
          rises_(gradient.perX * gradient.perY < 0),
          width_(double(box_.x1) - box_.x0),
          height_(double(box_.y1) - box_.y0),
          perX_(std::fabs(gradient.perX)),
          perY_(std::fabs(gradient.perY)),
          begin_(gradient.at(box_.x0, rises_ ? box_.y1 - 1.0 : box_.y0)),
          sign_((gradient.perX != 0 ? gradient.perX : gradient.perY) < 0 ? -1 : 1),
          stride_(1 + std::floor((width_ + height_) / 65536)),
          walk_(ramp, begin_, tolerance) {}

    void run() {
        // Lines that stray less than half a pixel count as upright or level.
        if (perY_ * height_ < perX_ * 0.5) {
            side(width_, perX_, 0, [this](double x) { box({last_, 0, x, height_}); });
        } else if (perX_ * width_ < perY_ * 0.5) {
            side(height_, perY_, 0, [this](double y) { box({0, last_, width_, y}); });
            count_ = 0;
        } else {
            side(width_, perX_, 0, [this](double x) { slanted({x, 0}, x * perX_); });
            const double before = width_ * perX_;
            const int count = count_;
            side(height_, perY_, before, [&](double y) {
                slanted({width_, y}, before + y * perY_);
            });
            count_ = count;
        }
        strips_.fine = count_ > 0 && width_ / count_ < 33;
    }

  private:
    struct Point {
        double x;
        double y;
    };
    struct Box {
        double x0, y0, x1, y1;
    };

    // Emits the strips that end along one side. `before` is how far the gradient has come.
    template <class Emit>
    void side(double length, double perPixel, double before, const Emit& emit) {
        // Where the gradient changes slowly along a side, strips are long there.
        const double pixels = perPixel / std::max(perX_, perY_);
        last_ = 0;
        for (double at = 0; at < length;) {
            const double step = std::min(stride_, length - at);
            at += step;
            const double t = begin_ + sign_ * (before + at * perPixel);
            if (!walk_.endsAt(t, step * pixels, at == length, color_))
                continue;
            emit(at);
            last_ = at;
            ++count_;
        }
    }

    cmnVec2 device(Point p) const {
        return {static_cast<float>(box_.x0 + p.x),
                static_cast<float>(rises_ ? box_.y1 - p.y : box_.y0 + p.y)};
    }
    void box(const Box& b) {
        const std::array<cmnVec2, 4> corners{device({b.x0, b.y0}), device({b.x1, b.y0}),
                                             device({b.x1, b.y1}), device({b.x0, b.y1})};
        strips_.add(color_, {corners});
    }
    // Up to the line that begins at a point of the way.
    void slanted(Point from, double distance) {
        const double down = distance / perY_;
        const Point to =
            down < height_ ? Point{0, down}
                           : Point{std::min((distance - height_ * perY_) / perX_, width_), height_};
        std::array<cmnVec2, 5> corners{device(from_), device(from), device(to)};
        size_t count = 3;
        if (to_.x == 0 && to_.y < height_ && to.y == height_)
            corners[count++] = device({0, height_});
        corners[count++] = device(to_);
        strips_.add(color_, {std::span(corners.data(), count)});
        from_ = from;
        to_ = to;
    }

    xamlGradientStrips& strips_;
    const cmnRectInt box_;
    const bool rises_;
    const double width_;
    const double height_;
    const double perX_;
    const double perY_;
    const double begin_;
    const int sign_;
    const double stride_;  // pixels from look to look; more than one in boxes beyond all paper
    xamlStripWalk walk_;
    xamlColor_t color_;
    double last_ = 0;
    Point from_{0, 0};  // of the last line
    Point to_{0, 0};
    int count_ = 0;
};

}  // namespace

void xamlLinearGradientBrush::flatten(const xamlGradientRamp& ramp, const cmnMatrix& toDevice,
                                      uint32_t tolerance, xamlGradientStrips& strips) const {
    Linear gradient;
    if (onDevice(start_, end_, toDevice, gradient) && !cmnRectIsEmpty(strips.box()))
        BoxWalk(gradient, ramp, tolerance, strips).run();
    else
        strips.fill(spread() == xamlSpreadPad ? ramp.outerColor() : ramp.colorAt(0.5).color);
}
