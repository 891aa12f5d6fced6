// The place t along the gradient is 0 at the origin and 1 on the gradient's ellipse. Where it is t,
// an ellipse lies that is t times as large and as far from the origin.
//
// Everything is reckoned in the ellipse's own measure, in which it is a circle of radius 1 around
// `offset`, seen from the origin. The circle of t has the normal u at t (offset + u), and grows
// there by 1 + offset.u. With the origin inside, circles grow everywhere. With the origin outside,
// they grow within the cone that they all touch, and only their far arcs count: what lies outside
// of the cone is in no ring. With the origin on the ellipse the cone is as wide as a half-plane.
//
// A point p lies on the circle of t when |p - t offset| = t, that is
//
//     (offset.offset - 1) t^2 - 2 (p.offset) t + p.p = 0,
//
// whose root on the far arc is t = p.p / (p.offset + sqrt((p.offset)^2 - (offset.offset - 1) p.p)).
//
// On the device the circle of 1 is an ellipse with the conjugate radii u and v around `center`,
// seen from the origin. It reaches radiusY = sqrt(u.y^2 + v.y^2) up and down. The middles of its
// level chords lie on a line that moves sideways by shear = (u.x u.y + v.x v.y) / radiusY^2 a row,
// and a chord is chordRatio = |u x v| / radiusY^2 times as long as that of a circle of radiusY. So
// all that lies within the far arc of t has one stretch of the row y, which widens as t grows:
//
//     middle = t center.x + shear (y - t center.y)
//     half   = chordRatio sqrt((t radiusY)^2 - (y - t center.y)^2)
//
// Pixels belong to the ring that holds their centre.

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "markup/brushes/radial.h"
#include "markup/brushes/ramp.h"

namespace {

constexpr double kPi = std::numbers::pi;

struct Vector {
    double x;
    double y;
};
Vector operator+(Vector a, Vector b) {
    return {a.x + b.x, a.y + b.y};
}
Vector operator-(Vector a, Vector b) {
    return {a.x - b.x, a.y - b.y};
}
Vector operator*(double f, Vector a) {
    return {f * a.x, f * a.y};
}
double dot(Vector a, Vector b) {
    return a.x * b.x + a.y * b.y;
}

// The gradient as the device sees it.
class Circles {
  public:
    // False when the ellipse has no area on the device.
    bool set(cmnVec2 center, cmnVec2 origin, cmnVec2 radii, const cmnMatrix& m) {
        const cmnVec2 at = m.transformPoint(origin);
        origin_ = {at.x, at.y};
        alongX_ = {double{m.m11} * radii.x, double{m.m12} * radii.x};
        alongY_ = {double{m.m21} * radii.y, double{m.m22} * radii.y};
        offset_ = {(double{center.x} - origin.x) / radii.x,
                   (double{center.y} - origin.y) / radii.y};
        area_ = alongX_.x * alongY_.y - alongX_.y * alongY_.x;
        offsetSquare_ = dot(offset_, offset_);
        // On the ellipse but for rounding: else the half-plane beyond would be full of circles.
        if (std::fabs(offsetSquare_ - 1) < 1e-4) {
            offset_ = 1 / std::sqrt(offsetSquare_) * offset_;
            offsetSquare_ = 1;
        }
        return std::isfinite(1 / area_) && std::isfinite(offsetSquare_) &&
               std::isfinite(origin_.x) && std::isfinite(origin_.y);
    }

    // A row of the device: where it lies within the far arcs.
    class Row {
      public:
        Row(const Circles& circles, double y);

        // The least t whose circle reaches the row; infinite when none does.
        double first() const { return first_; }
        struct Stretch {
            double from;
            double to;
        };
        Stretch at(double t) const {
            const double middle = middle_ + t * middlePerT_,
                         fromCenter = std::fabs(y_ - t * centerY_);
            const double radius = t * radiusY_;
            const double half =
                chordRatio_ *
                std::sqrt(std::max(0.0, (radius - fromCenter) * (radius + fromCenter)));
            return {t < left_.t ? middle - half : left_.x, t < right_.t ? middle + half : right_.x};
        }

      private:
        // Where one side of the cone crosses the row. From that t on, the stretch ends there.
        struct Side {
            double t = INFINITY;
            double x = 0;
        };
        double y_;  // from the origin
        double first_ = INFINITY;
        double radiusY_;
        double centerY_;
        double middle_;  // of the stretch, at t = 0
        double middlePerT_;
        double chordRatio_;
        Side left_;
        Side right_;
    };
    Row row(double y) const { return Row(*this, y); }

    Vector origin() const { return origin_; }
    bool hasCone() const { return offsetSquare_ >= 1; }
    // Half the angle of the arcs that grow, around the offset's direction.
    double halfArc() const { return hasCone() ? std::acos(-1 / std::sqrt(offsetSquare_)) : kPi; }
    double middle() const { return std::atan2(offset_.y, offset_.x); }

    Vector toDevice(Vector p) const { return origin_ + p.x * alongX_ + p.y * alongY_; }
    Vector point(double t, double angle) const {
        return toDevice(t * (offset_ + Vector{std::cos(angle), std::sin(angle)}));
    }
    // The directions, in pixels, of the cone's middle and its sides.
    Vector direction(double angle) const { return point(1, angle) - origin_; }

    struct Place {
        double t;
        double pixels;  // by which circles grow there when t grows by 1
    };
    // False for pixels in no ring.
    bool at(Vector device, Place& out) const {
        const Vector d = device - origin_;
        const Vector p{(d.x * alongY_.y - d.y * alongY_.x) / area_,
                       (d.y * alongX_.x - d.x * alongX_.y) / area_};
        const double along = dot(p, offset_), square = dot(p, p);
        double root = along * along - (offsetSquare_ - 1) * square;
        if (std::fabs(root) <= 1e-9 * along * along)
            root = 0;  // on the cone's side
        if (square == 0 || root < 0 || (hasCone() && along <= 0))
            return false;
        root = std::sqrt(root);
        out.t = along >= 0 ? square / (along + root) : (root - along) / (1 - offsetSquare_);
        const Vector normal = 1 / out.t * (p - out.t * offset_);
        const double growth = 1 + dot(normal, offset_);
        // How t changes from pixel to pixel.
        const Vector slope{(normal.x * alongY_.y - normal.y * alongX_.y) / area_,
                           (normal.y * alongX_.x - normal.x * alongY_.x) / area_};
        out.pixels = growth / std::sqrt(dot(slope, slope));
        return std::isfinite(out.t) && out.pixels > 0 && std::isfinite(out.pixels);
    }

  private:
    Vector origin_;
    Vector alongX_;  // u and v: the units of the ellipse's measure, in pixels
    Vector alongY_;
    Vector offset_;
    double area_;          // u x v
    double offsetSquare_;  // offset.offset
};

Circles::Row::Row(const Circles& circles, double y) : y_(y - circles.origin_.y) {
    // The row through the origin itself is like one close by.
    if (y_ == 0)
        y_ = 1e-9;
    const Vector u = circles.alongX_, v = circles.alongY_;
    const Vector center = circles.offset_.x * u + circles.offset_.y * v;
    const double square = u.y * u.y + v.y * v.y, shear = (u.x * u.y + v.x * v.y) / square;
    radiusY_ = std::sqrt(square);
    centerY_ = center.y;
    middle_ = circles.origin_.x + shear * y_;
    middlePerT_ = center.x - shear * center.y;
    chordRatio_ = std::fabs(circles.area_) / square;
    const double reach = y_ > 0 ? radiusY_ + centerY_ : radiusY_ - centerY_;
    if (reach > 0)
        first_ = std::fabs(y_) / reach;
    if (!circles.hasCone())
        return;
    const Vector inside = circles.direction(circles.middle());
    for (const double angle : {-circles.halfArc(), circles.halfArc()}) {
        const Vector way = circles.direction(circles.middle() + angle);
        if (way.y * y_ <= 0)
            continue;
        const Side side{y_ / way.y, circles.origin_.x + y_ / way.y * way.x};
        const bool isLeft = way.y * (way.x * inside.y - way.y * inside.x) < 0;
        (isLeft ? left_ : right_) = side;
    }
}

// How fast circles grow in the box, as far as they can be seen: from many places on its edge. Seen
// from the origin, every place on a ray grows alike.
class Growth {
  public:
    static uint64_t placesFor(const cmnRectInt& box) {
        return 4 * static_cast<uint64_t>(std::clamp(
                       std::max(double(box.x1) - box.x0, double(box.y1) - box.y0), 16.0, 256.0));
    }

    Growth(const Circles& circles, const cmnRectInt& box) {
        const Vector low{double(box.x0), double(box.y0)}, high{double(box.x1), double(box.y1)};
        const int pieces = static_cast<int>(placesFor(box) / 4);
        const auto look = [&](Vector p) {
            Circles::Place place;
            if (circles.at(p, place))
                places_.push_back(place);
        };
        for (int i = 0; i < pieces; ++i) {
            const double f = double(i) / pieces;
            const Vector across = low + f * (high - low);
            look({across.x, low.y});
            look({high.x, across.y});
            look({low.x + high.x - across.x, high.y});
            look({low.x, low.y + high.y - across.y});
        }
        // A narrow cone may pass between those.
        for (const double angle : {-circles.halfArc(), 0.0, circles.halfArc()})
            alongRay(circles.origin(), circles.direction(circles.middle() + angle), low, high,
                     look);
        std::sort(places_.begin(), places_.end(),
                  [](const auto& a, const auto& b) { return a.t < b.t; });
        for (size_t i = places_.size(); i-- > 1;)
            places_[i - 1].pixels = std::max(places_[i - 1].pixels, places_[i].pixels);
        if (!(circles.origin().x >= low.x && circles.origin().x <= high.x &&
              circles.origin().y >= low.y && circles.origin().y <= high.y) &&
            !places_.empty())
            first_ = places_.front().t;
    }

    bool isHidden() const { return places_.empty(); }
    double first() const { return first_; }
    // A pixel beyond the last circle.
    double end() const { return places_.back().t + 1 / places_.back().pixels; }
    // What t grows by while some circle in the box grows by a pixel. t must not fall.
    double perPixel(double t) {
        while (next_ + 1 < places_.size() && places_[next_].t < t)
            ++next_;
        return 1 / places_[next_].pixels;
    }

  private:
    // Where a ray enters the box and leaves it.
    template <class Look>
    static void alongRay(Vector from, Vector way, Vector low, Vector high, const Look& look) {
        double enter = 0, leave = INFINITY;
        const double starts[] = {from.x, from.y}, ways[] = {way.x, way.y};
        const double lows[] = {low.x, low.y}, highs[] = {high.x, high.y};
        for (int i = 0; i < 2; ++i) {
            const double a = (lows[i] - starts[i]) / ways[i], b = (highs[i] - starts[i]) / ways[i];
            if (ways[i] == 0)
                continue;
            enter = std::max(enter, std::min(a, b));
            leave = std::min(leave, std::max(a, b));
        }
        if (!(enter < leave) || !std::isfinite(leave))
            return;
        look(from + enter * way);
        look(from + leave * way);
    }

    std::vector<Circles::Place> places_;
    double first_ = 0;
    size_t next_ = 0;
};

class CircleRows : public xamlStripRows {
  public:
    CircleRows(const Circles& circles, const xamlVector<double>& ends, int32_t x0, int32_t x1)
        : circles_(circles), ends_(ends), x0_(x0), width_(x1 - x0), runs_(2 * ends.size() + 1) {}

    std::span<const Run> at(int32_t y) override {
        const Circles::Row row = circles_.row(y + 0.5);
        const auto last = static_cast<uint32_t>(ends_.size());
        auto strip = static_cast<uint32_t>(
            std::upper_bound(ends_.begin(), ends_.end(), row.first()) - ends_.begin());
        // From the strip in the middle out to both sides.
        size_t begin = last, end = last;
        int32_t left = width_, right = 0;
        for (;; ++strip) {
            int32_t nextLeft = 0, nextRight = width_;
            if (strip < last) {
                const auto [from, to] = row.at(ends_[strip]);
                nextLeft = column(from);
                nextRight = column(to);
            }
            if (begin == end) {
                runs_[end++] = {nextRight, strip};
            } else {
                if (left > 0)
                    runs_[--begin] = {left, strip};
                if (right < width_)
                    runs_[end++] = {std::max(nextRight, right), strip};
            }
            left = std::min(left, nextLeft);
            right = std::max(right, nextRight);
            if (left <= 0 && right >= width_)
                return {&runs_[begin], end - begin};
        }
    }

    bool beginsBetween(int32_t y0, int32_t y1) const override {
        return circles_.origin().y >= y0 && circles_.origin().y <= y1 + 1.0;
    }

  private:
    // The first one whose centre lies beyond x. Rounding doesn't depend on the left edge: parts of
    // a page that are drawn one by one fit together.
    int32_t column(double x) const {
        constexpr int64_t far = 1 << 30;  // keeps numbers positive, which are cut off then
        const double at = x + (far + 0.5);
        const int64_t edge = far + x0_;
        return at > edge ? at < edge + width_ ? static_cast<int32_t>(int64_t(at) - edge) : width_
                         : 0;
    }

    const Circles circles_;
    const xamlVector<double>& ends_;
    const int32_t x0_;
    const int32_t width_;
    xamlVector<Run> runs_;
};

}  // namespace

void xamlRadialGradientBrush::flatten(const xamlGradientRamp& ramp, const cmnMatrix& toDevice,
                                      const cmnRectInt& box, uint32_t tolerance,
                                      xamlGradientStrips& strips) const {
    xamlStripCutter cutter(ramp, tolerance, opacity_, strips);
    const bool pad = spread() == xamlSpreadPad;
    Circles circles;
    if (cmnRectIsEmpty(box) || !circles.set(center_, origin_, radii_, toDevice) ||
        (!pad && ramp.isUniform()))
        return cutter.fill(pad ? ramp.outerColor() : ramp.colorAt(0.5).color);
    const xamlColor_t rest =
        spread() == xamlSpreadReflect ? ramp.colorAt(0).color : ramp.outerColor();
    cmnMeter::charge(cmnCost::color, Growth::placesFor(box));
    Growth growth(circles, box);
    if (growth.isHidden() || (pad && growth.first() >= 1))
        return cutter.fill(rest);

    const bool endsInside = pad && growth.end() > 1;
    const double end = endsInside ? 1 : growth.end();
    // In boxes beyond all paper, steps are wider than a pixel.
    const double stride = 1 + std::floor((double(box.x1) - box.x0 + box.y1 - box.y0) / 65536);
    constexpr uint32_t stepsMax = 1'000'000;
    double t = growth.first();
    cutter.start(t);
    for (uint32_t step = 1; t < end; ++step) {
        const double next = t + stride * growth.perPixel(t);
        t = next > t && next < end && step < stepsMax ? next : end;
        cutter.follow(t, stride);
    }
    if (endsInside || circles.hasCone())
        cutter.finish(rest);
    else
        cutter.finish();
    strips.fine = true;
}

std::unique_ptr<xamlStripRows> xamlRadialGradientBrush::rows(const cmnMatrix& toDevice, int32_t x0,
                                                             int32_t x1) const {
    Circles circles;
    if (!circles.set(center_, origin_, radii_, toDevice))
        return nullptr;
    return std::make_unique<CircleRows>(circles, strips_.ends, x0, x1);
}
