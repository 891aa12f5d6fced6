#include "fonts/own/directory_curves.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "fonts/core/fixed.h"
#include "fonts/core/sizing.h"
#include "fonts/core/vector.h"

// A curve is given by three points on it, and runs parallel to its chord at the middle one. Each of
// its halves is the quadratic curve with that tangent at one end, whose control point is equally
// far from both ends. For cubic output, curves that go on smoothly into each other form a run, and
// a run becomes as few cubic curves as stay near its points.
//
// Points come in units of the grid and leave in device units, which are eight times finer.

namespace {

constexpr int fineness = 1 << fzenExtraBits;

using Vector = FzenVector;

Vector between(Vector from, Vector to) {
    return to - from;
}

FzenPoint rounded(Vector v) {
    constexpr double limit = 1 << 28;
    return {fzenRoundWithin(v.x, limit), fzenRoundWithin(v.y, limit)};
}

FzenPoint fine(Vector v) {
    return rounded(fineness * v);
}

// ----- Quadratic halves -----------------------------------------------------------------------

// From the end with the tangent towards the control point, in the direction of the chord; device
// units.
Vector fzenCurveControl(Vector chord, Vector tangent) {
    const double along = dot(tangent, chord);
    if (along == 0)
        return {0, 0};
    const double factor = fineness / 2 * dot(chord, chord);
    return FzenPoint{fzenRoundToShort(factor * tangent.x / along),
                     fzenRoundToShort(factor * tangent.y / along)};
}

// Device units.
struct Quad {
    FzenPoint start, control, end;
};

// Lines stay within the box of the glyph's own points, which hints may have put on pixel edges.
struct Flattener {
    FzenOwnOutline& outline;
    FzenBox box;

    void lineTo(FzenPoint point) const {
        outline.lineTo(
            {std::clamp(point.x, box.xMin, box.xMax), std::clamp(point.y, box.yMin, box.yMax)});
    }

    // Writes the points between the ends.
    void fzenQuadMidpoints(const Quad& curve, int depth) const {
        if (depth == 0)
            return;
        const auto middle = [](FzenPoint a, FzenPoint b) {
            return FzenPoint{(a.x + b.x) >> 1, (a.y + b.y) >> 1};
        };
        const FzenPoint left = middle(curve.start, curve.control);
        const FzenPoint right = middle(curve.control, curve.end);
        const FzenPoint centre = middle(left, right);
        fzenQuadMidpoints({curve.start, left, centre}, depth - 1);
        lineTo(centre);
        fzenQuadMidpoints({centre, right, curve.end}, depth - 1);
    }

    // Each level of halving allows eight times the area between chord and control point. Where the
    // last is hardly needed, three parts take the place of four.
    void fzenCurveFlatten(const Quad& curve) const {
        const Vector first = between(curve.start, curve.control);
        const double area =
            std::floor(std::fabs(cross(between(curve.start, curve.end), first)) / 1024);
        int depth = 0;
        while (depth < 4 && area > 1 << 3 * depth)
            ++depth;
        if (depth < 2 || area >= (1 << 3 * depth) / 2) {
            fzenQuadMidpoints(curve, depth);
            lineTo(curve.end);
            return;
        }
        // With s = t the curve's point there, else the control point of the part from s to t.
        const Vector bend = between(curve.control, curve.end) - first;
        const auto at = [&](double s, double t) {
            return rounded(curve.start + (s + t) * first + s * t * bend);
        };
        for (const double part : {0, 1, 2}) {
            const double s = part / 3, t = (part + 1) / 3;
            fzenQuadMidpoints({at(s, s), at(s, t), at(t, t)}, depth - 2);
            lineTo(at(t, t));
        }
    }
};

// ----- Cubic curves ---------------------------------------------------------------------------

constexpr int halfTurn = 360;  // angles are half degrees

// -359..360; the ratio of the sides counts in sixteenths.
int fzenOwnAngle(Vector v) {
    const double a = std::fabs(v.x), b = std::fabs(v.y);
    int steep = halfTurn / 2;
    if (a != 0 && b != 0) {
        const double ratio = std::floor(16 * std::max(a, b) / std::min(a, b) + 0.5) / 16;
        steep = fzenRoundToShort(std::atan(ratio) * halfTurn / std::numbers::pi);
    }
    int angle = b > a || a == 0 ? steep : halfTurn / 2 - steep;
    if (v.x < 0)
        angle = halfTurn - angle;
    return v.y < 0 ? -angle : angle;
}

// The difference of two angles that repeat after `period`, the short way round.
int turnBetween(int from, int to, int period) {
    return static_cast<int>(std::remainder(to - from, period));
}

// True when the curve from p[2] to p[4] does not go on from that from p[0] to p[2].
bool fzenOwnRunSplit(const FzenPoint* p) {
    const auto bendsLeft = [](const FzenPoint* c) {
        return cross(between(c[0], c[2]), between(c[0], c[1])) < 0;
    };
    const int arriving = 2 * fzenOwnAngle(between(p[1], p[2])) - fzenOwnAngle(between(p[0], p[2]));
    const int leaving = 2 * fzenOwnAngle(between(p[2], p[3])) - fzenOwnAngle(between(p[2], p[4]));
    if (bendsLeft(p) != bendsLeft(p + 2) ||
        std::abs(turnBetween(arriving, leaving, 2 * halfTurn)) >= 11)
        return true;
    // An extreme of the outline stays a point of it.
    const int before = turnBetween(0, arriving, halfTurn / 2);
    const int after = turnBetween(0, leaving, halfTurn / 2);
    return std::min(std::abs(before), std::abs(after)) <= 3 && before * after <= 0;
}

// At `from`, of the circle through three points, towards the other two.
Vector fzenOwnTangent(Vector from, Vector next, Vector last) {
    const Vector near = next - from, far = last - from;
    return dot(near, far) == 0 ? near : near - dot(near, near) / (2 * dot(near, far)) * far;
}

using Points = std::span<const FzenPoint>;

// Within 60 device units, on each axis, of the line from `from` to `to`.
bool isNear(Vector point, Vector from, Vector to) {
    constexpr double tolerance = 60.0 / fineness;
    const Vector line = to - from;
    const double length = dot(line, line);
    const double along = length == 0 ? 0 : std::clamp(dot(point - from, line) / length, 0.0, 1.0);
    const Vector miss = point - (from + along * line);
    return std::fabs(miss.x) <= tolerance && std::fabs(miss.y) <= tolerance;
}

bool isNear(Vector point, Points piece) {
    for (std::size_t i = 1; i < piece.size(); ++i)
        if (isNear(point, piece[i - 1], piece[i]))
            return true;
    return false;
}

// The inner point that lies best on the way from the middle of the chord to `apex`.
Vector middleOf(Points piece, Vector apex) {
    const Vector centre = 0.5 * (Vector(piece.front()) + piece.back());
    return std::ranges::min(piece.subspan(1, piece.size() - 2), {}, [&](Vector point) {
        return std::fabs(cross(point - centre, apex - centre));
    });
}

// Writes the piece as one line or curve, if one will do. The tangents point into the piece.
bool fzenOwnCubicEmit(Points piece, Vector startTangent, Vector endTangent,
                      FzenOwnOutline& outline) {
    const Vector start = piece.front(), end = piece.back();
    const double spread = cross(startTangent, endTangent);
    if (spread == 0) {
        if (!std::ranges::all_of(piece, [&](Vector point) { return isNear(point, start, end); }))
            return false;
        outline.lineTo(fine(end));
        return true;
    }
    // The control points lie on the way to where the tangents meet, so that the curve's own middle
    // is the piece's.
    const Vector apex = start + cross(end - start, endTangent) / spread * startTangent;
    const Vector out = apex - start, in = apex - end;
    if (dot(out, startTangent) <= 0 || dot(in, endTangent) <= 0)
        return false;
    const Vector sum = 4.0 / 3 * (2 * middleOf(piece, apex) - start - end);
    const double alpha = cross(sum, in) / cross(out, in), beta = cross(out, sum) / cross(out, in);
    if (!(alpha >= 0 && beta >= 0) || (alpha > 1 && beta > 1))
        return false;
    const Vector first = start + alpha * out, second = end + beta * in;
    // One curve of the glyph has no points by which to judge the quarters.
    if (piece.size() > 3 && !(isNear(1.0 / 64 * (27 * (start + first) + 9 * second + end), piece) &&
                              isNear(1.0 / 64 * (27 * (end + second) + 9 * first + start), piece)))
        return false;
    outline.cubicTo(fine(first), fine(second), fine(end));
    return true;
}

// `piece` is a whole number of the glyph's curves.
void fzenOwnCubicFit(Points piece, Vector startTangent, Vector endTangent,
                     FzenOwnOutline& outline) {
    if (fzenOwnCubicEmit(piece, startTangent, endTangent, outline))
        return;
    if (piece.size() == 3) {
        for (const int i : {0, 1})
            outline.cubicTo(fine(piece[i]), fine(piece[i + 1]), fine(piece[i + 1]));
        return;
    }
    const std::size_t split = piece.size() / 4 * 2;
    const Vector tangent = fzenOwnTangent(piece[split], piece[split + 1], piece[split + 2]);
    fzenOwnCubicFit(piece.first(split + 1), startTangent, -1 * tangent, outline);
    fzenOwnCubicFit(piece.subspan(split), tangent, endTangent, outline);
}

// ----- Contours -------------------------------------------------------------------------------

struct Contour {
    std::span<const FzenOwnPoint> points;

    FzenPoint operator[](std::size_t index) const { return points[index % points.size()]; }
    bool startsCurve(std::size_t index) const {
        return index < points.size() && !(points[index].flags & FzenOwnPoint::straightAfter);
    }
};

// Writes the run that begins at `start`; gives the point where it ends.
std::size_t writeRun(const Contour& contour, std::size_t start, FzenOwnOutline& outline) {
    constexpr std::size_t longestRun = 24;
    FzenPoint run[longestRun + 1] = {contour[start], contour[start + 1], contour[start + 2]};
    std::size_t last = 2;
    for (; last < longestRun && contour.startsCurve(start + last); last += 2) {
        run[last + 1] = contour[start + last + 1];
        run[last + 2] = contour[start + last + 2];
        if (fzenOwnRunSplit(run + last - 2))
            break;
    }
    fzenOwnCubicFit({run, last + 1}, fzenOwnTangent(run[0], run[1], run[2]),
                    fzenOwnTangent(run[last], run[last - 1], run[last - 2]), outline);
    return start + last;
}

// The same for one curve in its two halves.
std::size_t writeHalves(const Contour& contour, std::size_t start, bool flatten,
                        const Flattener& to) {
    const FzenPoint from = contour[start], middle = contour[start + 1], end = contour[start + 2];
    const Vector tangent = between(from, end);
    const Quad halves[] = {
        {fine(from), rounded(fine(middle) - fzenCurveControl(between(from, middle), tangent)),
         fine(middle)},
        {fine(middle), rounded(fine(middle) + fzenCurveControl(between(middle, end), tangent)),
         fine(end)}};
    for (const Quad& half : halves) {
        if (flatten)
            to.fzenCurveFlatten(half);
        else
            to.outline.quadTo(half.control, half.end);
    }
    return start + 2;
}

FzenBox fineBoxOf(std::span<const FzenOwnPoint> points) {
    const auto [left, right] = std::ranges::minmax(points, {}, &FzenPoint::x);
    const auto [bottom, top] = std::ranges::minmax(points, {}, &FzenPoint::y);
    return {left.x * fineness, right.x * fineness, bottom.y * fineness, top.y * fineness};
}

}  // namespace

void fzenOwnContoursWrite(FzenOwnGlyph& glyph, std::uint16_t kind, std::uint8_t quality,
                          FzenOwnOutline& outline) {
    if (glyph.pointCount == 0)
        return;
    const Flattener flattener{outline, fineBoxOf({glyph.points, glyph.pointCount})};
    for (const FzenOwnContour& stored : std::span(glyph.contours, glyph.contourCount)) {
        const Contour contour{glyph.pointsOf(stored)};
        outline.moveTo(fine(contour[0]), stored.flag);
        for (std::size_t i = 0; i < stored.count;) {
            if (quality < 3 || !contour.startsCurve(i))
                outline.lineTo(fine(contour[++i]));
            else if (kind == fzenKindCubic)
                i = writeRun(contour, i, outline);
            else
                i = writeHalves(contour, i, kind != fzenKindOutline, flattener);
        }
    }
}
