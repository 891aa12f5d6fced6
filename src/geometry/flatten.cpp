// Curves into lines.
//
// A piece of a curve is halved until it differs from its chord by less than the tolerance. Pieces
// that lie wholly outside of the visible area count as flat. Halving ends after 24 times, when the
// numbers are too coarse to tell the halves apart, and when a curve has more points than can be
// seen.
//
// When the shape is going to be stroked, one more point is put near each end of a curve, on its
// tangent: the caps and joins there then take the curve's direction instead of the first chord's.

#include "geometry/flatten.h"

#include <algorithm>
#include <cmath>

#include "config/config.h"
#include "geometry/geometry.h"
#include "geometry/memory_event.h"
#include "geometry/pen.h"

namespace {

constexpr int kHalvings = 24;
constexpr size_t kCurvePointsMax = 100'000;
constexpr double kDegree = 3.14159265358979323846 / 180;

cmnVec2 direction(cmnVec2 from, cmnVec2 to) {
    return cmnVec2Normalize({to.x - from.x, to.y - from.y});
}

struct Ellipse {
    explicit Ellipse(const xamlArcCenter& arc)
        : center(arc.center),
          a{static_cast<float>(std::cos(arc.rotation * kDegree)) * arc.radii.x,
            static_cast<float>(std::sin(arc.rotation * kDegree)) * arc.radii.x},
          b{-static_cast<float>(std::sin(arc.rotation * kDegree)) * arc.radii.y,
            static_cast<float>(std::cos(arc.rotation * kDegree)) * arc.radii.y},
          reach{std::hypot(a.x, b.x), std::hypot(a.y, b.y)} {}

    cmnVec2 at(float angle) const {
        const float c = std::cos(angle), s = std::sin(angle);
        return {center.x + a.x * c + b.x * s, center.y + a.y * c + b.y * s};
    }
    cmnVec2 tangent(float angle) const {
        const float c = std::cos(angle), s = std::sin(angle);
        return cmnVec2Normalize({b.x * c - a.x * s, b.y * c - a.y * s});
    }
    // Holds an arc of less than half a turn between two points.
    cmnRect boxOf(cmnVec2 p, cmnVec2 q) const {
        const auto far = [](float at, float middle, float reach) {
            return at < middle ? middle - reach : at > middle ? middle + reach : at;
        };
        cmnRect box{p.x, p.y, p.x, p.y};
        for (const cmnVec2 end : {p, q}) {
            const cmnVec2 top{far(end.x, center.x, reach.x), far(end.y, center.y, reach.y)};
            box = cmnRectUnion(box, cmnRect{end.x, end.y, end.x, end.y});
            box = cmnRectUnion(box, cmnRect{top.x, top.y, top.x, top.y});
        }
        return box;
    }

    cmnVec2 center;
    cmnVec2 a;  // half axes
    cmnVec2 b;
    cmnVec2 reach;  // half the width and height of the bounding box
};

using Polyline = xamlShape::Vector<cmnVec2>;

// Of one coordinate of a cubic curve, in the curve's units times `scale`.
float xamlBezierFlatness(float a, float b, float c, float d, float scale) {
    return std::max(std::fabs(2 * a + d - 3 * b), std::fabs(2 * d + a - 3 * c)) * scale;
}

// At the middle, which both halves hold.
void xamlBezierSplit(const cmnVec2* p, cmnVec2 (&first)[4], cmnVec2 (&second)[4]) {
    const cmnVec2 between = cmnVec2Midpoint(p[1], p[2]);
    first[0] = p[0];
    first[1] = cmnVec2Midpoint(p[0], p[1]);
    first[2] = cmnVec2Midpoint(first[1], between);
    second[3] = p[3];
    second[2] = cmnVec2Midpoint(p[2], p[3]);
    second[1] = cmnVec2Midpoint(between, second[2]);
    first[3] = second[0] = cmnVec2Midpoint(first[2], second[1]);
}

// What the curves of one shape are flattened with, one at a time, into context.curve.
struct xamlFlatten_t {
    // The matrix leads from the shape to the device.
    xamlFlatten_t(FlattenContext& context, const cmnMatrix& toDevice, float arcRefinement);

    bool isHidden(const cmnRect& box) const {
        return hasHidden && (box.x1 < visible.x0 || box.x0 > visible.x1 || box.y1 < visible.y0 ||
                             box.y0 > visible.y1);
    }
    bool isFull() const { return curve.size() >= kCurvePointsMax; }
    const Polyline& line(cmnVec2 from, cmnVec2 to) {
        curve.clear();
        curve.insert(curve.end(), {from, to});
        return curve;
    }
    void halve(const Ellipse& ellipse, cmnVec2 a, float angleA, cmnVec2 b, float angleB, int left);
    void halve(const cmnVec2* p, int left);
    float flatness(const cmnVec2* p) const {
        return xamlBezierFlatness(p[0].x, p[1].x, p[2].x, p[3].x, scale) +
               xamlBezierFlatness(p[0].y, p[1].y, p[2].y, p[3].y, scale);
    }
    // How far from a curve's end the point on its tangent stands.
    float tangentLength(cmnVec2 end, cmnVec2 next, cmnVec2 tangent) const;
    void addTangentPoints(cmnVec2 startTangent, cmnVec2 endTangent);

    Polyline& curve;
    const float tolerance;
    const float arcRefinement;  // half the pen's thickness; 0 for shapes that are not stroked
    float scale;                // device pixels per unit
    bool hasHidden;             // visible is known
    cmnRect visible;            // in the shape's units, with room around
    float arcTolerance = 0;     // both of the curve at hand
    float threshold = 0;
};

xamlFlatten_t::xamlFlatten_t(FlattenContext& context, const cmnMatrix& toDevice,
                             float arcRefinement)
    : curve(context.curve),
      tolerance(static_cast<float>(context.tolerance())),
      arcRefinement(arcRefinement),
      scale(std::max(std::fabs(toDevice.maxScale()), FLT_EPSILON)) {
    const cmnRect& area = context.visibleArea;
    visible = cmnRectInflate(area, std::max(cmnRectWidth(area), cmnRectHeight(area)));
    cmnMatrix back;
    hasHidden = toDevice.invert(&back);
    if (hasHidden) {
        back.transformRect(&visible);
        hasHidden = cmnRectIsFinite(visible);
    }
}

// Appends the arc from a to b without a.
void xamlFlatten_t::halve(const Ellipse& ellipse, cmnVec2 a, float angleA, cmnVec2 b, float angleB,
                          int left) {
    const float angle = (angleA + angleB) / 2;
    const cmnVec2 middle = ellipse.at(angle);
    const bool flat = cmnVec2Distance(middle, cmnVec2Midpoint(a, b)) <= arcTolerance;
    if (flat || left == 0 || isFull() || std::fabs(angle - angleA) <= FLT_EPSILON ||
        std::fabs(angle - angleB) <= FLT_EPSILON || !std::isfinite(middle.x + middle.y) ||
        (std::fabs(angleA - angleB) < 3.1415925f && isHidden(ellipse.boxOf(a, b)))) {
        curve.push_back(b);
        return;
    }
    halve(ellipse, a, angleA, middle, angle, left - 1);
    halve(ellipse, middle, angle, b, angleB, left - 1);
}

// Appends the curve without its first point.
void xamlFlatten_t::halve(const cmnVec2* p, int left) {
    const auto [x0, x1] = std::minmax({p[0].x, p[1].x, p[2].x, p[3].x});
    const auto [y0, y1] = std::minmax({p[0].y, p[1].y, p[2].y, p[3].y});
    const float bent = flatness(p);
    if (!(bent >= threshold) || left == 0 || isFull() || isHidden({x0, y0, x1, y1})) {
        curve.push_back(p[3]);
        return;
    }
    cmnVec2 first[4], second[4];
    xamlBezierSplit(p, first, second);
    const auto same = [](cmnVec2 v, cmnVec2 w) { return v.x == w.x && v.y == w.y; };
    if ((same(first[3], p[0]) && same(first[2], p[1])) ||
        (same(second[0], p[3]) && same(second[1], p[2]))) {
        curve.push_back(p[3]);
        return;
    }
    halve(first, left - 1);
    halve(second, left - 1);
}

// Far enough for the pen's edge to meet the next line's, but not beyond a quarter of that line.
float xamlFlatten_t::tangentLength(cmnVec2 end, cmnVec2 next, cmnVec2 tangent) const {
    const cmnVec2 chord = direction(end, next);
    const float sine = chord.x * tangent.y - chord.y * tangent.x;
    const float cosine = chord.x * tangent.x + chord.y * tangent.y;
    const float offset = 1.25f * std::max(std::fabs(sine * arcRefinement), 0.25f / scale);
    const float along = cmnVec2Distance(end, next) * std::fabs(cosine);
    return along > offset ? offset : along / 4;
}

void xamlFlatten_t::addTangentPoints(cmnVec2 startTangent, cmnVec2 endTangent) {
    if (curve.size() < 3)
        return;
    const auto add = [&](size_t end, size_t next, size_t at, cmnVec2 tangent) {
        const cmnVec2 offset =
            cmnVec2Scale(tangent, tangentLength(curve[end], curve[next], tangent));
        if (!cmnVec2IsZero(offset))
            curve.insert(curve.begin() + at, cmnVec2Add(curve[end], offset));
    };
    add(0, 1, 1, startTangent);
    const size_t last = curve.size() - 1;
    add(last, last - 1, last, endTangent);
}

const Polyline& xamlFlattenArc(xamlFlatten_t& state, const xamlSegment_t& arc,
                               const cmnVec2* points) {
    const cmnVec2 start = points[0], end = points[2];
    if (points[1].x == 0 || points[1].y == 0 || cmnVec2Equal(start, end))
        return state.line(start, end);
    const xamlArcCenter center = xamlArcSegment_t::centerParams(arc, points);
    const Ellipse ellipse(center);

    // A quarter of a pixel a tolerance; half the height of a small arc, which thus gets two lines.
    // Very flat ones do without.
    float sag = state.tolerance * 0.25f;
    if (center.radii.y * 1000 >= center.radii.x && center.radii.x * 1000 >= center.radii.y) {
        const cmnVec2 top = ellipse.at((center.start + center.end) / 2);
        sag = std::min(sag, cmnVec2Distance(top, cmnVec2Midpoint(start, end)) * state.scale * 0.5f);
    }
    state.arcTolerance = sag / state.scale;
    state.curve.clear();
    state.curve.push_back(start);
    state.halve(ellipse, start, center.start, end, center.end, kHalvings);
    if (state.arcRefinement != 0) {
        const float turn = center.start <= center.end ? 1.0f : -1.0f;
        state.addTangentPoints(cmnVec2Scale(ellipse.tangent(center.start), turn),
                               cmnVec2Scale(ellipse.tangent(center.end), -turn));
    }
    return state.curve;
}

const Polyline& xamlFlattenBezier(xamlFlatten_t& state, const cmnVec2* p) {
    const bool noControls = (cmnVec2Equal(p[1], p[0]) || cmnVec2Equal(p[1], p[3])) &&
                            (cmnVec2Equal(p[2], p[0]) || cmnVec2Equal(p[2], p[3]));
    const cmnVec2 first = direction(p[0], p[1]), middle = direction(p[1], p[2]);
    const cmnVec2 last = direction(p[2], p[3]);
    if (noControls || (cmnVec2Equal(first, middle) && cmnVec2Equal(middle, last)))
        return state.line(p[0], p[3]);

    const float whole = state.flatness(p);
    state.threshold = std::max(1.5f, std::min(1.5f * state.tolerance, whole / 2));
    state.curve.clear();
    state.curve.push_back(p[0]);
    state.halve(p, kHalvings);
    if (state.arcRefinement != 0) {
        state.addTangentPoints(
            cmnVec2Equal(p[1], p[0]) ? direction(p[0], p[2]) : first,
            cmnVec2Equal(p[2], p[3]) ? direction(p[3], p[1]) : cmnVec2Negate(last));
    }
    return state.curve;
}

const Polyline& flattenQuadratic(xamlFlatten_t& state, const cmnVec2* p) {
    if (cmnVec2Equal(p[0], p[2]) && !cmnVec2Equal(p[1], p[0])) {
        state.line(p[0], cmnVec2Midpoint(p[0], p[1]));  // there and back
        state.curve.push_back(p[2]);
        return state.curve;
    }
    if (cmnVec2Equal(p[1], p[0]) || cmnVec2Equal(p[1], p[2]))
        return state.line(p[0], p[2]);
    cmnVec2 cubic[4];
    xamlQuadToCubic({p[0], p[1], p[2]}, cubic);
    return xamlFlattenBezier(state, cubic);
}

// A circle drawn as two half arcs.
bool isEllipse(const xamlShape& shape, const xamlFigure_t& figure) {
    if (figure.segmentCount != 2 || (figure.flags & xamlFigureClosed))
        return false;
    const xamlSegment_t& a = shape.segments[figure.firstSegment];
    const xamlSegment_t& b = shape.segments[figure.firstSegment + 1];
    if (a.kind != xamlSegmentArc || b.kind != xamlSegmentArc || a.angle != b.angle ||
        (a.flags ^ b.flags) & xamlArcClockwise)
        return false;
    const cmnVec2 *p = &shape.points[a.firstPoint], *q = &shape.points[b.firstPoint];
    if (!cmnVec2Equal(p[0], q[2]) || !cmnVec2Equal(p[1], q[1]) || p[1].x == 0 || p[1].y == 0)
        return false;
    const xamlArcCenter first = xamlArcSegment_t::centerParams(a, p),
                        second = xamlArcSegment_t::centerParams(b, q);
    return cmnVec2Equal(first.center, second.center) && cmnVec2Equal(first.radii, second.radii);
}

// Writes the lines of a shape's segments, each curve as a segment of its own.
class PathWriter {
  public:
    PathWriter(FlattenContext& context, const xamlShape& shape, xamlFlatten_t& flatten)
        : sink_(context.path),
          shape_(shape),
          flatten_(flatten),
          doubled_(context.doubledCurvePoints) {}

    void figure(const xamlFigure_t& figure) {
        figureFlags_ = figure.flags;
        if (isEllipse(shape_, figure))
            figureFlags_ |= xamlFigureClosed;
        begun_ = false;
        for (uint32_t i = 0; i < figure.segmentCount; ++i)
            segment(shape_.segments[figure.firstSegment + i]);
    }
    const xamlPathGen& sink() const { return sink_; }

  private:
    void segment(const xamlSegment_t& segment) {
        const cmnVec2* points = &shape_.points[segment.firstPoint];
        const uint8_t flags = segment.flags;
        switch (segment.kind) {
            case xamlSegmentArc:
                write(xamlFlattenArc(flatten_, segment, points), flags | xamlLineFromArc);
                break;
            case xamlSegmentBezier:
                for (uint32_t i = 0; i + 3 < segment.pointCount; i += 3)
                    write(xamlFlattenBezier(flatten_, points + i), flags | xamlLineFromBezier,
                          doubled_);
                break;
            case xamlSegmentQuadratic:
                for (uint32_t i = 0; i + 2 < segment.pointCount; i += 2)
                    write(flattenQuadratic(flatten_, points + i), flags | xamlLineFromBezier,
                          doubled_);
                break;
            default:
                write(std::span(points, segment.pointCount), flags);
        }
    }

    void write(std::span<const cmnVec2> line, int flags, bool doubled = false) {
        cmnMeter::charge(flags & xamlLineFromArc ? cmnCost::arcPoint : cmnCost::newPoint,
                         line.size());
        if (begun_)
            sink_.newSegment(static_cast<uint8_t>(flags));
        else
            sink_.beginFigure(line[0], static_cast<uint8_t>(flags), figureFlags_);
        begun_ = true;
        for (size_t i = 1; i < line.size(); ++i) {
            sink_.newPoint(line[i]);
            if (doubled && i + 1 < line.size())
                sink_.newPoint(line[i]);
        }
    }

    xamlPathGen sink_;
    const xamlShape& shape_;
    xamlFlatten_t& flatten_;
    const bool doubled_;
    uint8_t figureFlags_ = 0;
    bool begun_ = false;  // the figure has its first point
};

}  // namespace

uint32_t xamlToleranceFromGranularity(uint32_t granularity, uint32_t resolution) {
    const uint64_t g = std::min(granularity, 100u);
    const uint64_t r = std::max(resolution, 96u);
    const uint64_t tolerance = g < 51   ? std::max<uint64_t>(g * r / 1000, 1)
                               : g > 95 ? (g - 90) * r / 10
                                        : (g - 45) * r / 100;
    return static_cast<uint32_t>(std::min<uint64_t>(tolerance, UINT32_MAX));
}

FlattenContext::FlattenContext(const cfgBase& configuration)
    : granularity(configuration.flattenGranularity(2)),
      doubledCurvePoints(configuration.flattenCurvesEnabled() &&
                         !configuration.flattenStrokesEnabled()) {}

cmnRect FlattenContext::visibleUnder(const cmnMatrix& toDevice) const {
    cmnMatrix back;
    if (visibleArea == cmnRectUnbounded || !toDevice.invert(&back))
        return cmnRectUnbounded;
    cmnRect visible = visibleArea;
    back.transformRect(&visible);
    return cmnRectIsFinite(visible) ? visible : cmnRectUnbounded;
}

void xamlPathGen::refuse() {
    cmnErrorLog::Add(cmnAboutContent, cmnInvalid, cmnRecordAndThrow, "xamlPathGen::newPoint",
                     "Geometry has too many points; limit: %u",
                     static_cast<uint32_t>(xamlShape::pointsMax));
    throw std::bad_alloc();  // not reached
}

bool xamlPathGen::toGeometry(xamlGeometry& geometry) const {
    if (shape_.figures.empty() || shape_.segments.empty() || shape_.points.empty())
        return false;
    geometry.shape = shape_;
    return true;
}

void xamlGeometry::generatePath(FlattenContext& context, const xamlPen_t* pen,
                                const cmnMatrix& matrix) {
    if (!featureBits())
        return;
    // A geometry squeezed to a line still has a size along it.
    cmnMatrix all;
    if (transform) {
        all = transform->matrix;
        if (all.determinant() == 0) {
            all.set(std::max(std::fabs(all.m11), std::fabs(all.m21)), 0, 0,
                    std::max(std::fabs(all.m21), std::fabs(all.m22)), 0, 0);
        }
    }
    all.multiply(matrix);
    all.multiply(context.deviceMatrix);
    xamlWithMemory("xamlGeometry::generatePath", [&] {
        xamlFlatten_t flatten(context, all, pen ? pen->thickness * 0.5f : 0);
        PathWriter writer(context, shape, flatten);
        for (const xamlFigure_t& figure : shape.figures)
            writer.figure(figure);
        writer.sink().toGeometry(*this);
    });
}
