// Dashes: the pattern is laid along a line, and each dash is stroked as a line of its own, with the
// corners that it passes. In a closed line the dash that runs over its first point is one dash.
// Where a line cannot be seen, whole rounds of the pattern are skipped.

#include "geometry/dashes.h"

#include "geometry/edges.h"

#include <algorithm>
#include <cmath>

namespace {

// Splits a line into dashes in one walk and hands each dash that may be seen to the outliner.
// open() and closed() first ask whether the pattern is drawable and otherwise pass the line on
// whole. Then follow() takes one straight piece at a time, while the pattern state carries the
// unfinished dash or gap across corners. The points of the running dash gather in a buffer
// borrowed from the context; it is empty during a gap, and begin() must come before add() and
// end() for these to have an effect.
constexpr double kDashesMax = 1e6;
constexpr double kFinestPattern = 0.25;  // in pixels

// How far from its line a dash may reach.
float reachOf(const xamlPen_t& pen) {
    // In half thicknesses: the corner of a square cap lies about 1.41 from the line's end, so 1.5
    // covers it.
    constexpr float squareCap = 1.5f;
    return pen.thickness / 2 *
           (pen.lineJoin == xamlJoinMiter ? pen.miterLimit + squareCap : squareCap);
}

}  // namespace

// Appends to the pieces, so it may run only once per state. A total of zero or NaN makes the
// offset NaN too, which isDrawable() turns down. A negative offset wraps: -1 in a pattern of 3
// becomes 2.
void xamlDashState::init(const xamlPen_t& pen) {
    for (const float length : *pen.dashes) {
        pieces.push_back(double{length} * pen.thickness);
        total = length >= 0 ? total + pieces.back() : NAN;
    }
    offset = std::fmod(double{pen.dashOffset} * pen.thickness, total);
    if (offset < 0)
        offset += total;
}

void xamlDashState::restart() {
    cmnMeter::charge(cmnCost::dash, pieces.size());
    double rest = offset;
    // With pieces 4 and 2 and offset 5, this stops in the gap with 1 left. Testing rest > 0 keeps
    // a first dash of length zero from being skipped at offset 0.
    for (piece = 0; rest > 0 && rest >= pieces[piece] && piece + 1 < pieces.size(); ++piece)
        rest -= pieces[piece];
    left = std::max(pieces[piece] - rest, 0.0);
    switches = 0;
}

void xamlDashState::nextPiece() {
    cmnMeter::charge(cmnCost::newPoint);
    ++switches;
    piece = piece + 1 < pieces.size() ? piece + 1 : 0;
    left = pieces[piece];
}

xamlStroker::xamlStroker(FlattenContext& context, const xamlPen_t& pen, float scale,
                         const cmnRect& visible)
    : outliner_(context, pen, scale * pen.nib.maxScale()),
      pen_(pen),
      scale_(scale),
      near_(cmnRectInflate(visible, reachOf(pen))),
      dash_(context.dash) {
    dash_.clear();
    if (pen.isDashed())
        pattern_.init(pen);
}

double xamlStroker::lengthOf(cmnVec2 from, cmnVec2 to) const {
    const cmnMatrix& nib = pen_.nib;
    const double dx = double{to.x} - from.x, dy = double{to.y} - from.y;
    const double x = dx * nib.m11 + dy * nib.m21, y = dx * nib.m12 + dy * nib.m22;
    return std::sqrt(x * x + y * y);
}

bool xamlStroker::isDrawable(std::span<const StrokePoint> line, bool closed) const {
    // Written as a negated comparison so that NaN fails it as well.
    if (!(pattern_.total * scale_ >= kFinestPattern) || !std::isfinite(pattern_.total) ||
        !std::isfinite(pattern_.offset))
        return false;
    double length = closed ? lengthOf(line.back().at, line[0].at) : 0;
    float farthest = 0;
    for (size_t i = 0; i < line.size(); ++i) {
        if (i > 0)
            length += lengthOf(line[i - 1].at, line[i].at);
        farthest = std::max({farthest, std::fabs(line[i].at.x), std::fabs(line[i].at.y)});
    }
    const double dashes = length / pattern_.total * static_cast<double>(pattern_.pieces.size()) / 2;
    return dashes <= kDashesMax && pattern_.total > double{farthest} * FLT_EPSILON;
}

void xamlStroker::begin(cmnVec2 at, xamlCap startCap) {
    dash_.clear();
    dash_.push_back({at, true, false, false});
    startCap_ = startCap;
}

void xamlStroker::add(const StrokePoint& point) {
    // Dropping a repeated point leaves a dash without length as a single point, which end() draws
    // as a dot.
    if (!dash_.empty() && !cmnVec2Equal(dash_.back().at, point.at))
        dash_.push_back(point);
}

void xamlStroker::end(xamlCap endCap) {
    cmnRect box = cmnRectEmpty;
    for (const StrokePoint& point : dash_)
        box = cmnRectUnion(box, {point.at.x, point.at.y, point.at.x, point.at.y});
    if (!dash_.empty() && cmnRectMeets(box, near_)) {
        if (dash_.size() == 1)
            outliner_.dot(dash_[0].at, direction_, startCap_, endCap);
        else
            outliner_.open(dash_, startCap_, endCap);
    }
    dash_.clear();
}

void xamlStroker::follow(const StrokePoint& from, const StrokePoint& to, bool stopAtSwitch) {
    const double length = lengthOf(from.at, to.at);
    const double x = (double{to.at.x} - from.at.x) / length;
    const double y = (double{to.at.y} - from.at.y) / length;
    const double unit = std::sqrt(x * x + y * y);
    direction_ = {static_cast<float>(x / unit), static_cast<float>(y / unit)};
    const auto pointAt = [&](double at) {
        return cmnVec2{static_cast<float>(from.at.x + x * at),
                       static_cast<float>(from.at.y + y * at)};
    };
    const xamlLinePart seen = xamlLineInside(from.at, to.at, near_);
    double at = 0;
    // A switch exactly at the end of this piece is left for the next one, with nothing left of the
    // pattern's piece; open() deals with it after the last.
    while (length - at > pattern_.left) {
        at += pattern_.left;
        if (pattern_.inDash()) {
            add({pointAt(at), true, false, false});
            end(pen_.dashCap);
        }
        pattern_.nextPiece();
        if (stopAtSwitch)
            return;
        const double hidden =
            (seen.isEmpty() || at > seen.to * length ? length : seen.from * length) - at;
        // Whole rounds leave the place in the pattern as it was: with 10 hidden and a total of 3,
        // it moves on by 9. No dash is open here, so none is cut.
        if (hidden > pattern_.total)
            at += std::floor(hidden / pattern_.total) * pattern_.total;
        if (pattern_.inDash())
            begin(pointAt(at), pen_.dashCap);
    }
    pattern_.left -= length - at;
    add(to);
}

void xamlStroker::open(std::span<const StrokePoint> line, xamlCap startCap, xamlCap endCap) {
    if (!pen_.isDashed() || !isDrawable(line, false)) {
        outliner_.open(line, startCap, endCap);
        return;
    }
    pattern_.restart();
    if (pattern_.inDash())
        begin(line[0].at, startCap);
    for (size_t i = 1; i < line.size(); ++i)
        follow(line[i - 1], line[i]);
    // A gap that ends with the line still has the dot behind it.
    if (!pattern_.inDash() && pattern_.left <= pattern_.total * 1e-4) {
        // With pieces 0 and 2, a line of length 4 gets its dots at 0 and 2 from follow() and the
        // one at 4 here. The tolerance absorbs rounding in the summed lengths.
        pattern_.nextPiece();
        if (pattern_.left == 0)
            begin(line.back().at, pen_.dashCap);
    }
    end(endCap);
}

void xamlStroker::closed(std::span<const StrokePoint> line) {
    if (!pen_.isDashed() || !isDrawable(line, true)) {
        outliner_.closed(line);
        return;
    }
    // A dash that runs at the first point waits for the end of the line, which may belong to it.
    const auto next = [&](size_t i) -> const StrokePoint& {
        return line[i + 1 < line.size() ? i + 1 : 0];
    };
    pattern_.restart();
    const bool beginsInDash = pattern_.inDash();
    for (size_t i = 0; i < line.size(); ++i)
        follow(line[i], next(i));
    if (beginsInDash && pattern_.switches == 0) {
        outliner_.closed(line);
        return;
    }
    // The first pass left out the opening dash, since begin() had not been called. Now it is added
    // to the dash still open, or begun afresh after a gap. With pieces 4 and 2, offset 1 and a
    // length of 8, the dash from 5 to 8 goes on to 3.
    if (beginsInDash) {
        if (dash_.empty())
            begin(line[0].at, pen_.dashCap);
        pattern_.restart();
        for (size_t i = 0; i < line.size() && pattern_.switches == 0; ++i)
            follow(line[i], next(i), true);
    }
    end(pen_.dashCap);
}
