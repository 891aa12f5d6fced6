// A curve is a list of knots, each with what its kind has prepared for the segment behind it; an
// evaluation finds the segment by bisection. An inverse keeps the points that it was made of, so
// that inverting twice gives the first curve again.
#include "color/transform/curves.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "color/core/curve_stage.h"

namespace {

struct Point {
    float x, y;
};

using Points = std::vector<Point>;

// The first knot of the segment that holds a value; the first or the last one for values outside.
template <class Key>
size_t findSegment(size_t knots, float value, Key key) {
    size_t low = 0, high = knots - 1;
    while (high - low > 1) {
        const size_t middle = (low + high) / 2;
        (key(middle) > value ? high : low) = middle;
    }
    return low;
}

// ---- Bezier

class BezierCurve {
  public:
    BezierCurve(const Points& points, bool inverted) : inverted_(inverted) {
        for (const Point& point : points)
            knots_.push_back({point, point, point});
        for (size_t k = 1; k + 1 < points.size(); k++)
            placeControls(knots_[k], points[k - 1], points[k + 1]);
        // No further than the last point: a control point beyond it would bend the curve back.
        knots_.back().in.x = std::min(points.back().x, 255.0f);
        direction_ = points.back().y > points.front().y ? 1.0f : -1.0f;
    }

    BezierCurve inverse() const {
        BezierCurve other = *this;
        other.inverted_ = !inverted_;
        return other;
    }

    float operator()(float value) const {
        const float x = inverted_ ? direction_ * value : value;
        const size_t k =
            findSegment(knots_.size(), x, [&](size_t i) { return turned(knots_[i].at).x; });
        const Knot &low = knots_[k], &high = knots_[std::min(k + 1, knots_.size() - 1)];
        const Point from = turned(low.at), to = turned(high.at);
        if (x <= from.x || from.x >= to.x)
            return from.y;
        if (x >= to.x)
            return to.y;
        return bisect({from, turned(low.out), turned(high.in), to}, x);
    }

  private:
    struct Knot {
        Point at, in, out;  // the point and its two control points
    };

    // The point with the curve's argument as x.
    Point turned(Point p) const { return inverted_ ? Point{direction_ * p.y, p.x} : p; }

    static void placeControls(Knot& knot, Point before, Point after) {
        const Point b = knot.at;
        Point &in = knot.in, &out = knot.out;
        in = {b.x - (b.x - before.x) / 3, b.y - (b.y - before.y) / 3};
        out = {b.x + (after.x - b.x) / 3, b.y + (after.y - b.y) / 3};

        // Both move by the same amount, onto one line with the point.
        const auto squared = [&](Point p) {
            return double(p.x - b.x) * (p.x - b.x) + double(p.y - b.y) * (p.y - b.y);
        };
        const double sum = squared(in) + squared(out);
        const float w = sum != 0 ? float(squared(in) / sum) : 0.0f;
        const Point move = {b.x - (in.x + w * (out.x - in.x)), b.y - (in.y + w * (out.y - in.y))};
        in = {in.x + move.x, in.y + move.y};
        out = {out.x + move.x, out.y + move.y};

        // Along that line they slide back between the neighbours and into the range of values.
        const auto slideToX = [&](Point& p, float x) {
            if (p.x != b.x)
                p = {x, (p.y - b.y) * (x - b.x) / (p.x - b.x) + b.y};
        };
        if (in.x < before.x)
            slideToX(in, before.x);
        if (out.x > after.x)
            slideToX(out, after.x);
        for (Point* p : {&in, &out}) {
            const float y = std::clamp(p->y, 0.0f, 255.0f);
            if (y != p->y && p->y != b.y)
                *p = {(p->x - b.x) * (y - b.y) / (p->y - b.y) + b.x, y};
        }
    }

    // Halves the segment (de Casteljau) until the half that holds x is flat enough.
    static float bisect(const std::array<Point, 4>& segment, float x) {
        constexpr double kFlat = 0.008;
        constexpr int kMostHalvings = 64;
        struct Exact {
            double x, y;
        };
        const auto between = [](Exact a, Exact b) {
            return Exact{(a.x + b.x) / 2, (a.y + b.y) / 2};
        };
        std::array<Exact, 4> p;
        for (size_t i = 0; i < 4; i++)
            p[i] = {segment[i].x, segment[i].y};
        for (int halvings = 1;; halvings++) {
            const Exact a = between(p[0], p[1]), b = between(p[1], p[2]), c = between(p[2], p[3]);
            const Exact left = between(a, b), right = between(b, c), middle = between(left, right);
            p = middle.x > x ? std::array{p[0], a, left, middle}
                             : std::array{middle, right, c, p[3]};
            if (std::abs(p[3].y - p[0].y) <= kFlat || halvings == kMostHalvings)
                return float(middle.y);
        }
    }

    std::vector<Knot> knots_;
    bool inverted_;
    float direction_;  // 1 when y rises, else -1
};

// ---- Splines

// Between points of the same x nothing rises.
double quotient(double rise, double run) {
    return run != 0 ? rise / run : 0;
}

// The second derivatives of the natural cubic spline, by tridiagonal elimination.
std::vector<float> secondDerivatives(const Points& p) {
    const auto slope = [&](size_t i) {
        return quotient(double(p[i + 1].y) - p[i].y, double(p[i + 1].x) - p[i].x);
    };
    std::vector<double> second(p.size()), u(p.size());
    for (size_t i = 1; i + 1 < p.size(); i++) {
        const double width = double(p[i + 1].x) - p[i - 1].x;
        const double share = quotient(double(p[i].x) - p[i - 1].x, width);
        const double pivot = share * second[i - 1] + 2;
        second[i] = quotient(share - 1, pivot);
        u[i] = quotient(quotient(6 * (slope(i) - slope(i - 1)), width) - share * u[i - 1], pivot);
    }
    for (size_t i = p.size() - 1; i-- > 0;)
        second[i] = second[i] * second[i + 1] + u[i];
    return {second.begin(), second.end()};
}

class CubicSpline {
  public:
    explicit CubicSpline(Points points)
        : points_(std::move(points)), second_(secondDerivatives(points_)) {}

    float operator()(float x) const {
        const size_t k = findSegment(points_.size(), x, [&](size_t i) { return points_[i].x; });
        const Point low = points_[k], high = points_[std::min(k + 1, points_.size() - 1)];
        if (x <= low.x || !(low.x < high.x))
            return low.y;
        if (x >= high.x)
            return high.y;
        const float h = high.x - low.x, b = (x - low.x) / h, a = (high.x - x) / h;
        return a * low.y + b * high.y +
               ((a * a * a - a) * second_[k] + (b * b * b - b) * second_[k + 1]) * h * h / 6;
    }

    const Points& points() const { return points_; }

  private:
    Points points_;
    std::vector<float> second_;
};

// `Forward` is the curve that this is the inverse of.
template <class Forward>
class InverseSpline {
  public:
    explicit InverseSpline(const Forward& forward)
        : forward_(forward), spline_(mirrored(forward.points())) {}

    Forward inverse() const { return forward_; }
    float operator()(float y) const { return spline_(y); }

  private:
    static Points mirrored(Points points) {
        for (Point& point : points)
            std::swap(point.x, point.y);
        if (points.back().x < points.front().x)
            std::reverse(points.begin(), points.end());
        return points;
    }

    Forward forward_;
    CubicSpline spline_;
};

struct CubicSplineCurve : CubicSpline {
    using CubicSpline::CubicSpline;
    InverseSpline<CubicSplineCurve> inverse() const {
        return InverseSpline<CubicSplineCurve>(*this);
    }
};

class TaylorCurve {
  public:
    // `derivatives`: the same number for every point, the first derivative first.
    TaylorCurve(Points points, std::vector<float> derivatives)
        : points_(std::move(points)), derivatives_(std::move(derivatives)) {}

    InverseSpline<TaylorCurve> inverse() const { return InverseSpline<TaylorCurve>(*this); }
    const Points& points() const { return points_; }

    float operator()(float x) const {
        const size_t k = findSegment(points_.size(), x, [&](size_t i) { return points_[i].x; });
        const size_t terms = derivatives_.size() / points_.size();
        const float d = x - points_[k].x;
        float sum = 0;
        for (size_t j = terms; j > 0; j--)
            sum = sum / float(j + 1) * d + derivatives_[k * terms + j - 1];
        return sum * d + points_[k].y;
    }

  private:
    Points points_;
    std::vector<float> derivatives_;
};

// As many derivatives of the natural spline as the order has room for. The first one is chosen so
// that the segment ends in the next point, whichever are left out.
std::vector<float> naturalDerivatives(const Points& p, uint32_t order) {
    const std::vector<float> seconds = secondDerivatives(p);
    std::vector<float> derivatives(3 * p.size());
    for (size_t k = 0; k + 1 < p.size(); k++) {
        const double h = double(p[k + 1].x) - p[k].x;
        const double second = order > 2 ? seconds[k] : 0;
        const double third = order > 3 ? quotient(seconds[k + 1] - second, h) : 0;
        const double secant = quotient(double(p[k + 1].y) - p[k].y, h);
        derivatives[3 * k] = float(secant - second * h / 2 - third * h * h / 6);
        derivatives[3 * k + 1] = float(second);
        derivatives[3 * k + 2] = float(third);
    }
    return derivatives;
}

// ---- From the caller's table

// The components `first` to `last` of all points of one channel.
std::vector<float> componentsOf(const CmmCurvePoints& table, uint32_t channel, uint32_t first,
                                uint32_t last) {
    std::vector<float> values;
    const size_t row = size_t(table.channels) * table.components;
    for (size_t start = 0; start < table.values.size(); start += row) {
        for (size_t j = first; j <= last; j++)
            values.push_back(table.values[start + j * table.channels + channel]);
    }
    return values;
}

template <class Make>
CmmStagePtr makeCurves(const CmmCurvePoints& table, Make make) {
    std::vector<decltype(make(Points(), 0u))> curves;
    for (uint32_t channel = 0; channel < table.channels; channel++) {
        const std::vector<float> values = componentsOf(table, channel, 0, 1);
        Points points;
        for (size_t i = 0; i < values.size(); i += 2)
            points.push_back({values[i], values[i + 1]});
        curves.push_back(make(points, channel));
    }
    return CmmCurveStageOf(std::move(curves));
}

CmmStatus makeChannelStage(CmmStagePtr& stage, CmmCurveKind kind, const CmmCurvePoints& table) {
    std::vector<float> ys;
    const size_t row = size_t(table.channels) * table.components;
    for (size_t start = 0; start < table.values.size(); start += row) {
        const auto y = table.values.subspan(start + table.channels, table.channels);
        ys.insert(ys.end(), y.begin(), y.end());
    }
    if (ys.empty())
        kind = CmmCurveKind::Sampled;
    if (kind == CmmCurveKind::Parametric || kind == CmmCurveKind::ParametricInverse) {
        for (float& parameter : ys)
            parameter /= 255;
    }
    return CmmChannelStageCreate(stage, kind, table.channels, ys);
}

}  // namespace

CmmStatus CmmCurveCreate(CmmStagePtr& stage, CmmCurveKind kind, const CmmCurvePoints& points,
                         uint32_t order) {
    using enum CmmCurveKind;
    if (kind < Sampled || kind > SplineInverse || (kind >= Spline && order < 2) ||
        points.channels == 0 || points.channels > CMM_MAX_CHANNELS || points.components < 2 ||
        points.values.size() % (size_t(points.channels) * points.components) != 0)
        return CMM_INVALID;
    if (kind < Bezier || points.values.empty())
        return makeChannelStage(stage, kind, points);

    if (kind <= BezierInverse) {
        stage = makeCurves(points, [&](const Points& p, uint32_t) {
            return BezierCurve(p, kind == BezierInverse);
        });
    } else if (kind <= CubicSplineInverse) {
        stage = makeCurves(points, [](const Points& p, uint32_t) { return CubicSplineCurve(p); });
    } else {
        stage = makeCurves(points, [&](const Points& p, uint32_t channel) {
            return TaylorCurve(p, points.components > order
                                      ? componentsOf(points, channel, 2, order)
                                      : naturalDerivatives(p, order));
        });
    }
    if (kind == CubicSplineInverse || kind == SplineInverse)
        stage = CmmCurveInvert(stage);
    return CMM_OK;
}
