// The place t along the gradient is 0 at the origin and 1 on the gradient's ellipse. Where it is t,
// an ellipse lies that is t times as large and as far from the origin.
//
// Everything is reckoned in the ellipse's own measure, in which it is a circle of radius 1 around
// `offset`, seen from the origin. The circle of t has the normal u at t (offset + u), and grows
// there by 1 + offset.u. With the origin inside, circles grow everywhere. With the origin outside,
// they grow within the cone that they all touch, and only their far arcs count: what lies outside
// of the cone is in no ring. With the origin on the ellipse the cone is as wide as a half-plane.
//
// A ring lies between the arcs of two places. It is cut open where arcs end, at the cone's sides or
// opposite the centre, so that it is one outline. Neighbours share their points exactly.

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "markup/brushes/radial.h"
#include "markup/brushes/strips.h"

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

using Line = std::vector<cmnVec2>;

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
        lean_ = dot(offset_, offset_);
        return std::isfinite(1 / area_) && std::isfinite(lean_) && std::isfinite(origin_.x) &&
               std::isfinite(origin_.y);
    }

    Vector origin() const { return origin_; }
    bool hasCone() const { return lean_ >= 1; }
    // Half the angle of the arcs that grow, around the offset's direction.
    double halfArc() const { return hasCone() ? std::acos(-1 / std::sqrt(lean_)) : kPi; }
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
        double root = along * along - (lean_ - 1) * square;
        if (std::fabs(root) <= 1e-9 * along * along)
            root = 0;  // on the cone's side
        if (square == 0 || root < 0 || (hasCone() && along <= 0))
            return false;
        root = std::sqrt(root);
        out.t = along >= 0 ? square / (along + root) : (root - along) / (1 - lean_);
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
    Vector alongX_;  // of a unit of the ellipse's measure, in pixels
    Vector alongY_;
    Vector offset_;
    double area_;
    double lean_;  // the offset's square
};

// How fast circles grow in the box, as far as they can be seen: from many places on its edge. Seen
// from the origin, every place on a ray grows alike.
class Growth {
  public:
    Growth(const Circles& circles, const cmnRectInt& box) {
        const Vector low{double(box.x0), double(box.y0)}, high{double(box.x1), double(box.y1)};
        constexpr int pieces = 256;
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

class Rings {
  public:
    Rings(const Circles& circles, xamlGradientStrips& strips)
        : circles_(circles), strips_(strips), box_(strips.box()) {
        const cmnVec2 origin = pixel(circles.origin());
        inner_ = {origin};
        sides_[0] = sides_[1] = {origin};
    }

    // From the last ring's outer arc to that of t.
    void add(double t, const xamlColor_t& color) {
        Line outer = arc(t);
        Line outline = inner_;
        outline.insert(outline.end(), outer.rbegin(), outer.rend());
        strips_.add(color, {outline});
        if (circles_.hasCone()) {
            sides_[0].push_back(outer.front());
            sides_[1].push_back(outer.back());
        }
        inner_ = std::move(outer);
    }

    // All that lies in no ring.
    void addRest(const xamlColor_t& color) {
        Line hole = inner_;
        if (circles_.hasCone()) {
            hole = sides_[0];
            hole.insert(hole.end(), inner_.begin() + 1, inner_.end());
            hole.insert(hole.end(), sides_[1].rbegin() + 1, sides_[1].rend());
        }
        const cmnVec2 corners[] = {
            pixel({double(box_.x0), double(box_.y0)}), pixel({double(box_.x1), double(box_.y0)}),
            pixel({double(box_.x1), double(box_.y1)}), pixel({double(box_.x0), double(box_.y1)})};
        strips_.add(color, {corners, hole});
    }

  private:
    static cmnVec2 pixel(Vector p) { return {static_cast<float>(p.x), static_cast<float>(p.y)}; }

    // Fine where it can be seen. A closed one ends with its first point.
    Line arc(double t) const {
        const double half = circles_.halfArc(), middle = circles_.middle();
        constexpr int pieces = 8;
        double from = middle - half;
        Vector a = circles_.point(t, from);
        Line line{pixel(a)};
        for (int i = 1; i <= pieces; ++i) {
            const double to = middle - half + 2 * half * i / pieces;
            const Vector b = circles_.point(t, to);
            halve(line, t, from, a, to, b, 24);
            from = to;
            a = b;
        }
        if (!circles_.hasCone())
            line.back() = line.front();
        return line;
    }
    void halve(Line& line, double t, double from, Vector a, double to, Vector b, int left) const {
        const double middle = (from + to) / 2;
        const Vector m = circles_.point(t, middle);
        const Vector bend = m - 0.5 * (a + b);
        const double away = std::sqrt(dot(bend, bend));
        if (away < 0.125 || left == 0 || isHidden(a, b, 2 * away + 1)) {
            line.push_back(pixel(b));
            return;
        }
        halve(line, t, from, a, middle, m, left - 1);
        halve(line, t, middle, m, to, b, left - 1);
    }
    bool isHidden(Vector a, Vector b, double margin) const {
        return std::max(a.x, b.x) < box_.x0 - margin || std::min(a.x, b.x) > box_.x1 + margin ||
               std::max(a.y, b.y) < box_.y0 - margin || std::min(a.y, b.y) > box_.y1 + margin;
    }

    const Circles& circles_;
    xamlGradientStrips& strips_;
    const cmnRectInt box_;
    Line inner_;
    Line sides_[2];  // of the cone, from the origin on
};

}  // namespace

void xamlRadialGradientBrush::flatten(const xamlGradientRamp& ramp, const cmnMatrix& toDevice,
                                      uint32_t tolerance, xamlGradientStrips& strips) const {
    const bool pad = spread() == xamlSpreadPad;
    Circles circles;
    if (cmnRectIsEmpty(strips.box()) || !circles.set(center_, origin_, radii_, toDevice) ||
        (!pad && ramp.isUniform()))
        return strips.fill(pad ? ramp.outerColor() : ramp.colorAt(0.5).color);
    const xamlColor_t rest =
        spread() == xamlSpreadReflect ? ramp.colorAt(0).color : ramp.outerColor();
    Growth growth(circles, strips.box());
    if (growth.isHidden() || (pad && growth.first() >= 1))
        return strips.fill(rest);

    const bool endsInside = pad && growth.end() > 1;
    const double end = endsInside ? 1 : growth.end();
    const cmnRectInt& box = strips.box();
    // In boxes beyond all paper, steps are wider than a pixel.
    const double stride = 1 + std::floor((double(box.x1) - box.x0 + box.y1 - box.y0) / 65536);
    constexpr uint32_t stepsMax = 1'000'000;
    double t = growth.first();
    xamlStripWalk walk(ramp, t, tolerance);
    Rings rings(circles, strips);
    for (uint32_t step = 1; t < end; ++step) {
        const double next = t + stride * growth.perPixel(t);
        t = next > t && next < end && step < stepsMax ? next : end;
        xamlColor_t color;
        if (walk.endsAt(t, stride, t == end, color))
            rings.add(t, color);
    }
    if (endsInside || circles.hasCone())
        rings.addRest(rest);
    strips.fine = true;
}
