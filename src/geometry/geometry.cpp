// Shapes: how they are made and copied, their bounds, and transforms moved into their points.
//
// An arc is stored by its end points and radii, as markup gives it. Whatever needs the curve itself
// works with the ellipse's centre and the angles where the arc starts and ends (centerParams).

#include "geometry/geometry.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "geometry/memory_event.h"
#include "tree/walkers.h"

namespace {

constexpr float pi = std::numbers::pi_v<float>;
constexpr double degree = std::numbers::pi / 180;

// The point goes in as a box without width or height, so this relies on cmnRectUnion taking such a
// box as a place and not as nothing.
void extend(cmnRect& r, cmnVec2 p) {
    r = cmnRectUnion(r, cmnRect{p.x, p.y, p.x, p.y});
}

// A curve lies within the control points of its two halves.
void extendByCubic(cmnRect& r, const cmnVec2* p) {
    // One step of halving at the middle of the curve. The box gets tighter than that of the four
    // control points: for heights 0, 100, 100, 0 the points below reach 75, which is the curve's
    // true top, and not 100. The midpoint b is left out because it is a control point of neither
    // half.
    const cmnVec2 a = cmnVec2Midpoint(p[0], p[1]), b = cmnVec2Midpoint(p[1], p[2]);
    const cmnVec2 c = cmnVec2Midpoint(p[2], p[3]);
    const cmnVec2 ab = cmnVec2Midpoint(a, b), bc = cmnVec2Midpoint(b, c);
    for (const cmnVec2 point : {p[0], a, ab, cmnVec2Midpoint(ab, bc), bc, c, p[3]})
        extend(r, point);
}
void extendByQuadratic(cmnRect& r, const cmnVec2* p) {
    const cmnVec2 a = cmnVec2Midpoint(p[0], p[1]), b = cmnVec2Midpoint(p[1], p[2]);
    for (const cmnVec2 point : {p[0], a, cmnVec2Midpoint(a, b), b, p[2]})
        extend(r, point);
}

// The end points and the points where x or y turns round, with a device pixel to spare.
void extendByArc(cmnRect& r, const xamlSegment_t& arc, const cmnVec2* p, float scale) {
    extend(r, p[0]);
    extend(r, p[2]);
    // Without a radius, or with equal ends, there is no ellipse to compute: centerParams would
    // divide by zero. The end points are then the whole extent.
    if (p[1].x == 0 || p[1].y == 0 || cmnVec2Equal(p[0], p[2]))
        return;
    cmnMeter::charge(cmnCost::arc);
    const xamlArcCenter a = xamlArcSegment_t::centerParams(arc, p);
    const float c = static_cast<float>(std::cos(a.rotation * degree));
    const float s = static_cast<float>(std::sin(a.rotation * degree));
    // An arc that is not clockwise has its end below its start, so the two are put in order first.
    const float low = std::min(a.start, a.end), high = std::max(a.start, a.end);
    // The angles where the derivative of x, then that of y, is zero. Each formula gives one angle,
    // and the others follow at steps of pi.
    const float turns[] = {std::atan2(-s * a.radii.y, c * a.radii.x),
                           std::atan2(c * a.radii.y, s * a.radii.x)};
    for (const float turn : turns) {
        // An arc sweeps at most a full turn, so three candidates from here cover it. With low 1,
        // high 5 and turn 0 they are 0, 3.14 and 6.28, and only 3.14 lies on the arc.
        float t = turn + pi * std::floor((low - turn) / pi);  // not above low
        for (int i = 0; i < 3; ++i, t += pi) {
            if (t > low && t < high) {
                const float x = a.radii.x * std::cos(t), y = a.radii.y * std::sin(t);
                extend(r, {a.center.x + c * x - s * y, a.center.y + s * x + c * y});
            }
        }
    }
    // One device pixel in the shape's own units: at scale 4 that is 0.25. A scale near zero would
    // blow the box up, so a whole unit is taken instead.
    r = cmnRectInflate(r, std::fabs(scale) < FLT_EPSILON ? 1.0f : 1.0f / scale);
}

void extendBySegment(cmnRect& r, const xamlSegment_t& segment, const cmnVec2* p, float scale) {
    switch (segment.kind) {
        case xamlSegmentArc:
            extendByArc(r, segment, p, scale);
            break;
        case xamlSegmentBezier:
            // Consecutive curves share a point: 7 points are two cubics, at 0 and 3. Points left
            // over that don't complete a curve are ignored. The sum stands on the left because
            // pointCount - 3 would wrap round for short segments.
            for (uint32_t i = 0; i + 3 < segment.pointCount; i += 3)
                extendByCubic(r, p + i);
            break;
        case xamlSegmentQuadratic:
            for (uint32_t i = 0; i + 2 < segment.pointCount; i += 2)
                extendByQuadratic(r, p + i);
            break;
        default:
            for (uint32_t i = 0; i < segment.pointCount; ++i)
                extend(r, p[i]);
    }
}

// The ellipse of an arc under the linear part of a matrix. Its half axes become two conjugate half
// diameters u and v; the new axes are the singular vectors of the matrix that has them as columns.
void transformEllipse(const cmnMatrix& matrix, cmnVec2& radii, float& rotation) {
    // The half axes as vectors, a and b, are sent through the matrix to become u and v. The offset
    // plays no part, as radii and rotation don't depend on position.
    const double c = std::cos(rotation * degree), s = std::sin(rotation * degree);
    const double ax = c * radii.x, ay = s * radii.x, bx = -s * radii.y, by = c * radii.y;
    const double ux = ax * matrix.m11 + ay * matrix.m21, uy = ax * matrix.m12 + ay * matrix.m22;
    const double vx = bx * matrix.m11 + by * matrix.m21, vy = bx * matrix.m12 + by * matrix.m22;
    // When u and v are already square to each other, t stays 0 and the axes keep their order. For
    // lengths 3 and 5 atan2(0, -16) would give pi, so t would be a quarter turn and the radii
    // would change places. For a circle, rounding noise alone would pick the angle.
    const double uu = ux * ux + uy * uy, vv = vx * vx + vy * vy, uv = ux * vx + uy * vy;
    // Points u cos t + v sin t are farthest from the centre where tan 2t = 2 uv / (uu - vv).
    const double t =
        std::fabs(uv) <= 1e-6 * std::sqrt(uu * vv) ? 0 : 0.5 * std::atan2(2 * uv, uu - vv);
    const double ct = std::cos(t), st = std::sin(t);
    const double x = ux * ct + vx * st, y = uy * ct + vy * st;
    radii = {static_cast<float>(std::hypot(x, y)),
             static_cast<float>(std::hypot(vx * ct - ux * st, vy * ct - uy * st))};
    rotation = static_cast<float>(std::atan2(y, x) / degree);
}

}  // namespace

// Turns and divides the chord so that the ellipse becomes a unit circle, finds the centre there
// and maps it back. Besides radii that aren't 0 it needs two different end points: with equal ones
// reach is 0 and the centre is not a number.
xamlArcCenter xamlArcSegment_t::centerParams(const xamlSegment_t& arc, const cmnVec2* points) {
    const cmnVec2 p = points[0], q = points[2];
    double rx = std::fabs(points[1].x), ry = std::fabs(points[1].y);
    // Turning a circle changes nothing, so its angle is dropped.
    const double rotation = rx == ry ? 0 : std::fmod(double{arc.angle}, 360.0);
    const double c = std::cos(rotation * degree), s = std::sin(rotation * degree);

    // Half the way from end to start, in the ellipse's own axes and in radii.
    const double hx = (double{p.x} - q.x) / 2, hy = (double{p.y} - q.y) / 2;
    const double x = c * hx + s * hy, y = c * hy - s * hx;
    const double reach = std::sqrt(x / rx * (x / rx) + y / ry * (y / ry));
    // More than 1 means the chord is longer than the ellipse can span. Both radii grow until it is
    // a diameter: radii of 5 and a chord from 0,0 to 20,0 give reach 2, radii of 10 and the centre
    // 10,0.
    if (reach > 1) {
        rx *= reach;
        ry *= reach;
    }
    // The centre stands square to the chord's middle, on the unit circle's terms.
    double away = reach > 1 ? 0 : std::sqrt(std::max(0.0, 1 / (reach * reach) - 1));
    // Two centres fit, one on either side of the chord. The two flags together choose the side.
    if (((arc.flags & xamlArcLarge) != 0) == ((arc.flags & xamlArcClockwise) != 0))
        away = -away;
    // From 0,0 to 10,10 with radii of 10, clockwise and not large: u is (-0.5, -0.5), away is 1
    // and c is (-0.5, 0.5). The centre becomes 0,10, and the arc runs from -pi/2 to 0.
    const double ux = x / rx, uy = y / ry, cx = away * uy, cy = -away * ux;

    xamlArcCenter out;
    out.center = {static_cast<float>(c * cx * rx - s * cy * ry + (double{p.x} + q.x) / 2),
                  static_cast<float>(s * cx * rx + c * cy * ry + (double{p.y} + q.y) / 2)};
    out.radii = {static_cast<float>(rx), static_cast<float>(ry)};
    out.rotation = static_cast<float>(rotation);
    // Angles on the unit circle, before the radii stretch it; on an ellipse they are not the
    // directions seen from the centre.
    out.start = static_cast<float>(std::atan2(uy - cy, ux - cx));
    out.end = static_cast<float>(std::atan2(-uy - cy, -ux - cx));
    // The sign of end - start carries the direction, so end is moved by a full turn where atan2
    // left it on the wrong side. Clockwise from 3 to -3 becomes 3 to 3.28.
    if (arc.flags & xamlArcClockwise) {
        if (out.end <= out.start)
            out.end += 2 * pi;
    } else if (out.end >= out.start) {
        out.end -= 2 * pi;
    }
    return out;
}

// Each inner control point lies two thirds of the way from its end to the quadratic's control
// point. Heights 0, 30, 0 become 0, 20, 20, 0, and both curves are 15 high in the middle.
void xamlQuadToCubic(const cmnVec2 (&quadratic)[3], cmnVec2 (&cubic)[4]) {
    const auto third = [](cmnVec2 end, cmnVec2 control) {
        return cmnVec2{end.x + (control.x - end.x) * (2 / 3.0f),
                       end.y + (control.y - end.y) * (2 / 3.0f)};
    };
    cubic[0] = quadratic[0];
    cubic[1] = third(quadratic[0], quadratic[1]);
    cubic[2] = third(quadratic[2], quadratic[1]);
    cubic[3] = quadratic[2];
}

xamlGeometry::xamlGeometry(std::span<const cmnRect> rects, xamlFillRule fillRule)
    : xamlNode(xamlKindGeometry), fillRule(fillRule) {
    xamlWithMemory("xamlGeometry::(ctor)", [&] {
        shape.figures.reserve(rects.size());
        shape.segments.reserve(rects.size());
        shape.points.reserve(rects.size() * 4);
        for (const cmnRect& r : rects) {
            // Taken before the push, this is the place of both the figure and its only segment;
            // the points start at four times that. The third rectangle has segment 2 and points 8
            // to 11. The last side comes from the closed flag, not from a fifth point.
            const uint32_t index = static_cast<uint32_t>(shape.figures.size());
            shape.figures.push_back({xamlFigureClosed | xamlFigureFilled, index, 1});
            shape.segments.push_back({xamlSegmentLine, xamlSegmentStroked, index * 4, 4, 0});
            shape.points.insert(shape.points.end(),
                                {{r.x0, r.y0}, {r.x1, r.y0}, {r.x1, r.y1}, {r.x0, r.y1}});
        }
    });
}

// The transform is copied, so changing it in one geometry leaves the other alone. The edge index
// is not taken over: a copy has none until its own localBounds builds it.
xamlGeometry::xamlGeometry(const xamlGeometry& other)
    : xamlNode(other),
      transform(other.transform ? xamlCopy(*other.transform) : nullptr),
      fillRule(other.fillRule),
      bounds_(other.bounds_) {
    xamlWithMemory("xamlGeometry::xamlGeometry", [&] { shape = other.shape; });
}

xamlGeometry::xamlGeometry(const xamlGeometry& other, xamlStClone& walker)
    : xamlNode(other), fillRule(other.fillRule), bounds_(other.bounds_) {
    transform =
        xamlResolveAgain(other.transform.get(), walker, xamlResourceClass::Matrix,
                         "xamlGeometry::xamlGeometry", "Unable to resolve transform resource");
    xamlWithMemory("xamlGeometry::xamlGeometry", [&] { shape = other.shape; });
}

// Acts only when every feature is asked for. A shared transform is then replaced by a private
// copy.
void xamlGeometry::instantiateShared(uint32_t mask) {
    if (mask == xamlFeatureAll && transform && transform->isShared())
        transform = xamlCopy(*transform);
}

void xamlGeometry::trackResources(xamlTrackSet& used) {
    if (transform && transform->isShared())
        used.insert(transform.get());
}

// Read from the segments at each call, so the bits are 0 once generatePath has left only lines.
// Quadratic curves count as Bezier.
uint32_t xamlGeometry::featureBits(bool) {
    uint32_t bits = 0;
    for (const xamlSegment_t& segment : shape.segments) {
        if (segment.kind == xamlSegmentArc)
            bits |= xamlFeatureArc;
        else if (segment.kind != xamlSegmentLine)
            bits |= xamlFeatureBezier;
    }
    return bits;
}

// Collects the box in the shape's own units and transforms it last, so under a rotation it can be
// larger than the shape needs. It also renews the edge index, and must be called again after the
// points change. Bounds that are not finite become empty.
cmnRect xamlGeometry::localBounds(const cmnMatrix& matrix, const cmnRect& clip) {
    bounds_ = cmnRectEmpty;
    if (!shape.empty()) {
        cmnMeter::charge(cmnCost::point, shape.points.size());
        const cmnMatrix all = xamlTransformUnder(transform.get(), matrix);
        const float scale = all.maxScale();
        for (const xamlFigure_t& figure : shape.figures) {
            cmnRect own = cmnRectEmpty;
            for (uint32_t i = 0; i < figure.segmentCount; ++i) {
                const xamlSegment_t& segment = shape.segments[figure.firstSegment + i];
                extendBySegment(own, segment, &shape.points[segment.firstPoint], scale);
            }
            bounds_ = cmnRectUnion(bounds_, own);
        }
        all.transformRect(&bounds_);
        if (!cmnRectIsFinite(bounds_))
            bounds_ = cmnRectEmpty;
    }
    cmnRectIntersect(&bounds_, clip);
    // The index holds edges in device pixels, so it is built only when no transform is left to
    // apply to the points.
    edges_.clear();
    if (xamlTransformUnder(transform.get(), matrix).identity)
        edges_.build(shape);
    return bounds_;
}

void xamlGeometry::applyTransform(const cmnMatrix& matrix) {
    // Combined before the reset below, which drops the geometry's own transform. The edge index
    // goes too, as it describes the points before they move.
    const cmnMatrix all = xamlTransformUnder(transform.get(), matrix);
    transform.reset();
    edges_.clear();
    if (all.identity)
        return;
    // Radii stand among the points: they are set aside while those move.
    const bool mirrors = all.determinant() < 0;
    xamlShape::Vector<cmnVec2> radii;
    xamlWithMemory("xamlGeometry::applyTransform", [&] {
        for (xamlSegment_t& segment : shape.segments) {
            if (segment.kind != xamlSegmentArc)
                continue;
            radii.push_back(shape.points[segment.firstPoint + 1]);
            transformEllipse(all, radii.back(), segment.angle);
            // A mirror image runs the other way round.
            if (mirrors)
                segment.flags ^= xamlArcClockwise;
        }
    });
    for (cmnVec2& point : shape.points)
        point = all.transformPoint(point);
    // Moving the points has spoilt the radii: an offset of 100 would make 105 of a radius of 5.
    // Both loops meet the arcs in the same order, so the saved values fall into their own places.
    auto saved = radii.begin();
    for (const xamlSegment_t& segment : shape.segments)
        if (segment.kind == xamlSegmentArc)
            shape.points[segment.firstPoint + 1] = *saved++;
}

std::optional<cmnRect> xamlGeometry::figureRect(const xamlFigure_t& figure, const cmnMatrix& matrix,
                                                float slack) const {
    if (figure.segmentCount != 1)
        return {};
    const xamlSegment_t& line = shape.segments[figure.firstSegment];
    const cmnVec2* const points = &shape.points[line.firstPoint];
    if (line.kind != xamlSegmentLine ||
        (line.pointCount != 4 && !(line.pointCount == 5 && cmnVec2Equal(points[4], points[0]))))
        return {};
    cmnVec2 p[4];
    std::copy_n(points, 4, p);
    if (transform || !matrix.identity) {
        const cmnMatrix all = xamlTransformUnder(transform.get(), matrix);
        for (cmnVec2& corner : p)
            corner = all.transformPoint(corner);
    }
    // False for values that are not a number, so a figure with such corners is not a rectangle.
    const auto isSame = [slack](float a, float b) { return std::fabs(a - b) <= slack; };
    // The corners may run along x first, as 0,0 9,0 9,5 0,5, or along y first, as 0,0 0,5 9,5 9,0.
    // A quarter turn makes one into the other.
    const bool acrossFirst = isSame(p[0].y, p[1].y) && isSame(p[1].x, p[2].x) &&
                             isSame(p[2].y, p[3].y) && isSame(p[3].x, p[0].x);
    const bool downFirst = isSame(p[0].x, p[1].x) && isSame(p[1].y, p[2].y) &&
                           isSame(p[2].x, p[3].x) && isSame(p[3].y, p[0].y);
    if (!acrossFirst && !downFirst)
        return {};
    // Opposite corners settle the box, and sorting them allows for any starting corner and for
    // mirrored shapes. With slack, the small offsets of the other two corners are dropped.
    return cmnRect{std::min(p[0].x, p[2].x), std::min(p[0].y, p[2].y), std::max(p[0].x, p[2].x),
                   std::max(p[0].y, p[2].y)};
}

bool xamlGeometry::isAxisAlignedRect(const cmnMatrix& matrix) const {
    if (shape.figures.size() != 1)
        return false;
    // No slack is passed, so the sides must be exactly along the axes after the transform.
    const std::optional<cmnRect> rect = figureRect(shape.figures[0], matrix);
    return rect && !cmnRectIsEmpty(*rect);
}
