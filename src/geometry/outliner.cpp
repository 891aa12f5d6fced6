// Strokes into outlines.
//
// A stroke is the union of its pieces: a rectangle for each line, a wedge at the outer side of each
// corner, and the caps. The outline is what remains when the edges that these pieces share are left
// out: the left side of the line, the end cap, the right side backwards, the start cap. All pieces
// turn the same way, so that the non-zero rule covers their union wherever the stroke overlaps
// itself.
//
// At the inner side of a corner the outline takes the way over the corner itself, which is that of
// the two rectangles, or the shortcut to where the two offset lines meet. The shortcut takes one
// turn away from a kite, so both rectangles must hold that, and no other corner may take it, too.

#include "geometry/outliner.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kPi = 3.14159265358979323846;

cmnVec2 along(cmnVec2 at, cmnVec2 direction, float length) {
    return {at.x + direction.x * length, at.y + direction.y * length};
}
cmnVec2 normal(cmnVec2 direction) {
    return {-direction.y, direction.x};
}
float cosineOf(cmnVec2 a, cmnVec2 b) {
    return a.x * b.x + a.y * b.y;
}

// The angle whose chord stays within the tolerance on a circle; at most a sixth of a turn, and not
// finer than for circles of many metres.
double stepOf(double radius, double tolerance) {
    radius = std::max(radius, 1.0);
    const double sag = std::min(tolerance * 0.25, radius * (1 - std::cos(kPi / 6)));
    return std::max(2 * std::acos(1 - sag / radius), 2 * kPi / 4096);
}

}  // namespace

xamlStrokeFill::xamlStrokeFill(FlattenContext& context, const xamlPen_t& pen, float scale)
    : sink_(context.path),
      left_(context.curve),
      right_(context.backward),
      pen_(pen),
      half_(pen.thickness * 0.5f),
      arcStep_(stepOf(std::fabs(double{half_} * scale), context.tolerance())) {}

xamlStrokeFill::Edge xamlStrokeFill::edge(cmnVec2 from, cmnVec2 to) {
    const double dx = double{to.x} - from.x, dy = double{to.y} - from.y;
    const double length = std::sqrt(dx * dx + dy * dy);
    return {{static_cast<float>(dx / length), static_cast<float>(dy / length)},
            static_cast<float>(length)};
}

// Appends the points around `center` that lie between `from` and that point turned by the angle.
void xamlStrokeFill::arc(Points& out, cmnVec2 center, cmnVec2 from, double angle) {
    const int pieces = static_cast<int>(std::ceil(std::fabs(angle) / arcStep_ - 1e-6));
    if (out.size() > xamlShape::pointsMax)
        xamlPathGen::refuse();
    const double c = std::cos(angle / pieces), s = std::sin(angle / pieces);
    double x = double{from.x} - center.x, y = double{from.y} - center.y;
    for (int i = 1; i < pieces; ++i) {
        const double turned = x * c - y * s;
        y = x * s + y * c;
        x = turned;
        out.push_back({static_cast<float>(center.x + x), static_cast<float>(center.y + y)});
    }
}

// From the left side to the right one, as seen in the direction that the cap faces.
void xamlStrokeFill::cap(cmnVec2 at, cmnVec2 facing, xamlCap kind) {
    const cmnVec2 end = kind == xamlCapSquare ? along(at, facing, half_) : at;
    const cmnVec2 left = along(end, normal(facing), half_);
    left_.push_back(left);
    if (kind == xamlCapRound)
        arc(left_, at, left, -kPi);
    else if (kind == xamlCapTriangle)
        left_.push_back(along(at, facing, half_));
    left_.push_back(along(end, normal(facing), -half_));
}

void xamlStrokeFill::join(const StrokePoint& vertex, const Edge& before, Edge& after) {
    const cmnVec2 d0 = before.direction, d1 = after.direction, at = vertex.at;
    const cmnVec2 n0 = normal(d0), n1 = normal(d1);
    if (cmnVec2Equal(d0, d1)) {
        left_.push_back(along(at, n1, half_));
        right_.push_back(along(at, n1, -half_));
        return;
    }
    // The offset lines of either side meet on the bisector, h tan(angle / 2) from the corner.
    const float cross = d0.x * d1.y - d0.y * d1.x, turn = 1 + cosineOf(d0, d1);
    const bool leftIsInner = cross >= 0;
    const cmnVec2 bisector{n0.x + n1.x, n0.y + n1.y};
    const float inner = leftIsInner ? half_ : -half_;
    Points &innerSide = leftIsInner ? left_ : right_, &outerSide = leftIsInner ? right_ : left_;

    // Along either line the kite is h tan(angle / 2) long, or h sin(angle) where that is more.
    const float kite = turn > 1e-4f ? std::fabs(cross) * half_ / std::min(turn, 1.0f) : INFINITY;
    if (kite <= std::min(before.room, after.room)) {
        after.room -= kite;
        innerSide.push_back(along(at, bisector, inner / turn));
    } else {
        innerSide.insert(innerSide.end(), {along(at, n0, inner), at, along(at, n1, inner)});
    }
    outerJoin(outerSide, vertex, along(at, n0, -inner), along(at, n1, -inner),
              along(at, bisector, -inner / turn), before, after);
}

// `from` and `to` are the ends of the two offset lines, `tip` the point where they meet.
void xamlStrokeFill::outerJoin(Points& side, const StrokePoint& vertex, cmnVec2 from, cmnVec2 to,
                               cmnVec2 tip, const Edge& before, const Edge& after) {
    const float cosine = cosineOf(before.direction, after.direction);
    if (vertex.insideCurve || pen_.lineJoin == xamlJoinRound) {
        const double angle = std::acos(std::clamp(double{cosine}, -1.0, 1.0));
        if (angle <= arcStep_) {
            side.push_back(tip);
            return;
        }
        side.push_back(from);
        arc(side, vertex.at, from, &side == &left_ ? -angle : angle);
        side.push_back(to);
        return;
    }
    if (pen_.lineJoin == xamlJoinBevel) {
        side.insert(side.end(), {from, to});
        return;
    }
    // Half the angle between the lines' normals. A miter is 1 / c half thicknesses long, from the
    // corner; one beyond the limit is cut square to the bisector.
    const float c = std::sqrt(std::max(0.0f, (1 + cosine) / 2));
    const float s = std::sqrt(std::max(0.0f, (1 - cosine) / 2));
    const float limit = vertex.repeated ? 1.0f : std::clamp(pen_.miterLimit, 1.0f, 1e6f);
    if (c * limit >= 1) {
        side.push_back(tip);
        return;
    }
    const float rest = half_ * (limit - c) / s;
    side.insert(side.end(),
                {along(from, before.direction, rest), along(to, after.direction, -rest)});
}

template <class Iterator>
void xamlStrokeFill::write(Iterator begin, Iterator end) {
    cmnMeter::charge(cmnCost::newPoint, static_cast<uint64_t>(end - begin));
    sink_.beginFigure(*begin, 0, xamlFigureFilled);
    while (++begin != end)
        sink_.newPoint(*begin);
}

void xamlStrokeFill::open(std::span<const StrokePoint> line, xamlCap startCap, xamlCap endCap) {
    left_.clear();
    right_.clear();
    Edge before = edge(line[0].at, line[1].at);
    cap(line[0].at, cmnVec2Negate(before.direction), startCap);
    for (size_t i = 1; i + 1 < line.size(); ++i) {
        Edge after = edge(line[i].at, line[i + 1].at);
        join(line[i], before, after);
        before = after;
    }
    cap(line.back().at, before.direction, endCap);
    left_.insert(left_.end(), right_.rbegin(), right_.rend());
    write(left_.begin(), left_.end());
    if (isWithinPixel(line, xamlCapsMark(startCap, endCap)))
        coverPixel(cmnVec2Midpoint(line[0].at, line.back().at));
}

void xamlStrokeFill::closed(std::span<const StrokePoint> line) {
    left_.clear();
    right_.clear();
    Edge before = edge(line.back().at, line[0].at);
    for (size_t i = 0; i < line.size(); ++i) {
        Edge after = edge(line[i].at, line[i + 1 < line.size() ? i + 1 : 0].at);
        join(line[i], before, after);
        before = after;
    }
    write(left_.begin(), left_.end());
    write(right_.rbegin(), right_.rend());
}

void xamlStrokeFill::dot(cmnVec2 at, cmnVec2 direction, xamlCap startCap, xamlCap endCap) {
    if (!xamlCapsMark(startCap, endCap))
        return;
    left_.clear();
    cap(at, cmnVec2Negate(direction), startCap);
    cap(at, direction, endCap);
    write(left_.begin(), left_.end());
    coverPixel(at);
}

// Whether the line is shorter than a pixel along both axes, so that its outline might lie between
// the pixels. Without caps, next to nothing is only what rounding leaves at the end of a line.
bool xamlStrokeFill::isWithinPixel(std::span<const StrokePoint> line, bool hasCaps) const {
    if (!pen_.dotPixel)
        return false;
    constexpr double pixel = 2, nothing = pixel / 64;  // as wide as the square of dotPixel
    const cmnMatrix& m = *pen_.dotPixel;
    const double area = cmnDet2(m.m11, m.m22, m.m12, m.m21);
    double length = 0;
    for (const StrokePoint& point : line) {
        const double x = double{point.at.x} - line[0].at.x, y = double{point.at.y} - line[0].at.y;
        length = std::max({length, std::fabs(cmnDet2(x, m.m22, y, m.m21) / area),
                           std::fabs(cmnDet2(y, m.m11, x, m.m12) / area)});
        if (!(length < pixel))
            return false;
    }
    return hasCaps || length > nothing;
}

// For dots and lines that might fall between the pixels.
void xamlStrokeFill::coverPixel(cmnVec2 at) {
    if (!pen_.dotPixel)
        return;
    // Turns the same way as all pieces.
    const float y = pen_.dotPixel->determinant() > 0 ? 1.0f : -1.0f;
    left_.clear();
    for (const cmnVec2 corner : {cmnVec2{-1, -y}, {-1, y}, {1, y}, {1, -y}})
        left_.push_back(cmnVec2Add(at, pen_.dotPixel->transformPoint(corner)));
    write(left_.begin(), left_.end());
}
