// Lines of whole pixels.
//
// A line is looked at along its longer direction, the major axis, and crossed step by step along
// the other one: each row of a flat line, each column of a steep one, gets one run of pixels. Where
// a run lies follows from the step alone, so that only steps are made whose runs may be seen.

#include <algorithm>
#include <cmath>

#include "bitmap/band.h"
#include "geometry/edges.h"
#include "geometry/geometry.h"
#include "geometry/mask_rows.h"
#include "geometry/near_figures.h"
#include "geometry/pen.h"
#include "geometry/scan_context.h"

namespace {

cmnVec2 pointAt(cmnVec2 p, cmnVec2 q, double t) {
    return {static_cast<float>(p.x + (double{q.x} - p.x) * t),
            static_cast<float>(p.y + (double{q.y} - p.y) * t)};
}

cmnRect grown(const cmnRectInt& rect, float by) {
    return cmnRectInflate({static_cast<float>(rect.x0), static_cast<float>(rect.y0),
                           static_cast<float>(rect.x1), static_cast<float>(rect.y1)},
                          by);
}

cmnRect boxOf(cmnVec2 p, cmnVec2 q) {
    return cmnRectUnion(cmnRect{p.x, p.y, p.x, p.y}, {q.x, q.y, q.x, q.y});
}

// Cuts the line to the rectangle grown by 65536 pixels, which keeps all numbers small. False when
// nothing is left.
bool cutFar(const cmnRectInt& rect, cmnVec2& p, cmnVec2& q) {
    const cmnRect near = grown(rect, 65536);
    if (cmnRectHolds(near, boxOf(p, q)))
        return true;
    const xamlLinePart part = xamlLineInside(p, q, near);
    if (part.isEmpty())
        return false;
    const cmnVec2 from = p, to = q;
    if (part.to < 1)
        q = pointAt(from, to, part.to);
    if (part.from > 0)
        p = pointAt(from, to, part.from);
    return true;
}

// The part of the rectangle where a line may mark pixels, at most `reach` beside its points.
cmnRectInt markedBy(cmnVec2 p, cmnVec2 q, const cmnRectInt& rect, float reach) {
    const xamlLinePart part = xamlLineInside(p, q, grown(rect, reach));
    if (part.isEmpty())
        return cmnRectIntEmpty;
    const cmnRect box = boxOf(pointAt(p, q, part.from), pointAt(p, q, part.to));
    return cmnRectIntersectTo(cmnRectRoundOut(cmnRectInflate(box, reach)), rect);
}

struct Range {
    int64_t from;
    int64_t to;  // exclusive
};

// The mask with x and y exchanged for steep lines: runs go along the major axis.
class Pixels {
  public:
    Pixels(pntBitmap& mask, const cmnRectInt& rect, bool steep)
        : rows_(mask),
          steep_(steep),
          major_{steep ? rect.y0 : rect.x0, steep ? rect.y1 : rect.x1},
          minor_{steep ? rect.x0 : rect.y0, steep ? rect.x1 : rect.y1} {}

    const Range& minor() const { return minor_; }
    // The step lies inside minor().
    void run(int64_t step, Range run) {
        const int32_t from = static_cast<int32_t>(std::max(run.from, major_.from));
        const int32_t to = static_cast<int32_t>(std::min(run.to, major_.to));
        if (steep_)
            rows_.setColumn(static_cast<int32_t>(step), from, to);
        else
            rows_.setRow(static_cast<int32_t>(step), from, to);
    }

  private:
    MaskRows rows_;
    const bool steep_;
    const Range major_;
    const Range minor_;
};

// One pixel wide, both end pixels included. Halfway between two pixels the line stays with the one
// nearer to its upper end.
void drawHairline(pntBitmap& mask, const cmnRectInt& rect, cmnVec2 p, cmnVec2 q) {
    if (p.y > q.y)
        std::swap(p, q);
    const int64_t x = cmnRoundToPixel(p.x), y = cmnRoundToPixel(p.y);
    const int64_t dx = cmnRoundToPixel(q.x) - x, dy = cmnRoundToPixel(q.y) - y;
    const bool steep = std::abs(dx) < dy;
    Pixels pixels(mask, rect, steep);
    const int64_t major = steep ? y : x, minor = steep ? x : y;
    const int64_t length = steep ? dy : std::abs(dx), steps = steep ? std::abs(dx) : dy;
    const int64_t majorSign = !steep && dx < 0 ? -1 : 1, minorSign = steep && dx < 0 ? -1 : 1;

    // Pixels from the start to the end of the run of each step.
    const auto runEnd = [&](int64_t step) {
        // (2 step + 1) length / (2 steps); the numbers are small enough for doubles, which divide
        // faster.
        return step < 0        ? -1
               : step >= steps ? length
                               : static_cast<int64_t>(static_cast<double>((2 * step + 1) * length) /
                                                      static_cast<double>(2 * steps));
    };
    const Range& seen = pixels.minor();
    const int64_t first = minorSign > 0 ? seen.from - minor : minor - (seen.to - 1);
    const int64_t last = minorSign > 0 ? seen.to - 1 - minor : minor - seen.from;
    int64_t i = std::max<int64_t>(first, 0);
    for (int64_t end = runEnd(i - 1); i <= std::min(last, steps); ++i) {
        const int64_t a = major + majorSign * (end + 1);
        end = runEnd(i);
        const int64_t b = major + majorSign * end;
        pixels.run(minor + minorSign * i, {std::min(a, b), std::max(a, b) + 1});
    }
}

// How many pixels along each axis make a unit of thickness where pixels are not square.
struct PixelFactors {
    float x = 1;
    float y = 1;
};
PixelFactors pixelFactors(const ScanContext& context) {
    const float ratio = static_cast<float>(context.xRes) / static_cast<float>(context.yRes);
    if (ratio < 1)
        return {1, std::floor(1 / ratio + 0.5f)};
    return {std::floor(ratio), 1};
}

// Half the length of the runs. The thickness is measured along the axis or the diagonal that is
// next to the line's normal.
double halfRun(double width, double slope, float majorFactor, float minorFactor) {
    constexpr double steepest = 2.4142135623730951;  // tan(3 pi / 8)
    const double across = minorFactor * slope;
    return width / 2 * (slope > steepest ? across : 0.70710678 * (across + majorFactor));
}

void drawWide(pntBitmap& mask, const cmnRectInt& rect, cmnVec2 p, cmnVec2 q, uint32_t width,
              PixelFactors factors) {
    struct End {
        double major;
        double minor;
    };
    const bool steep = std::fabs(q.x - p.x) < std::fabs(q.y - p.y);
    const End a = steep ? End{p.y, p.x} : End{p.x, p.y}, b = steep ? End{q.y, q.x} : End{q.x, q.y};
    const float majorFactor = steep ? factors.y : factors.x;
    const float minorFactor = steep ? factors.x : factors.y;
    Pixels pixels(mask, rect, steep);
    // The line reaches half its width beyond the box of its ends, where the next line goes on.
    const auto around = [width](double from, double to, float factor) {
        const double thickness = static_cast<double>(width) * factor;
        return Range{
            cmnRoundToPixel(std::min(from, to) - thickness / 2),
            cmnRoundToPixel(std::max(from, to) - thickness / 2) + static_cast<int64_t>(thickness)};
    };
    const Range whole = around(a.major, b.major, majorFactor);
    const Range steps = around(a.minor, b.minor, minorFactor);
    const bool isLevel = a.minor == b.minor;
    const double slope = isLevel ? 0 : (b.major - a.major) / (b.minor - a.minor);
    const double half = halfRun(width, std::fabs(slope), majorFactor, minorFactor);
    for (int64_t i = std::max(steps.from, pixels.minor().from);
         i < std::min(steps.to, pixels.minor().to); ++i) {
        const double middle = a.major + (static_cast<double>(i) + 0.5 - a.minor) * slope;
        pixels.run(i, isLevel ? whole
                              : Range{std::max<int64_t>(cmnRoundToPixel(middle - half), whole.from),
                                      std::min<int64_t>(cmnRoundToPixel(middle + half), whole.to)});
    }
}

}  // namespace

// Finds the stroked lines that may mark pixels of the rectangle, at most `reach` beside their
// points. Answers the part of it where these pixels are.
cmnRectInt xamlGeometry::collectLines(const cmnRectInt& rect, uint32_t width, float reach,
                                      ScanContext& context) const {
    context.lines.clear();
    cmnRectInt marked = cmnRectIntEmpty;
    const auto add = [&](cmnVec2 p, cmnVec2 q, bool stroked) {
        if (!stroked || cmnVec2Equal(p, q) || !std::isfinite(p.x + p.y + q.x + q.y) ||
            !cutFar(rect, p, q))
            return;
        const cmnRectInt own = markedBy(p, q, rect, reach);
        if (cmnRectIsEmpty(own))
            return;
        const bool steep = std::fabs(q.x - p.x) < std::fabs(q.y - p.y);
        const int32_t steps = steep ? own.x1 - own.x0 : own.y1 - own.y0;
        cmnMeter::charge(cmnCost::line);
        cmnMeter::charge(cmnCost::lineRun, static_cast<uint64_t>(steps) * width);
        context.lines.push_back({p, q, own});
        marked = cmnRectUnion(marked, own);
    };
    eachFigureNear(rect, reach,
                   [&](const xamlFigure_t& figure) { xamlVisitEdges(shape, figure, add); });
    return marked;
}

std::unique_ptr<pntBitmapFeral> xamlGeometry::lineMask(const cmnRectInt& rect, ScanContext& context,
                                                       int32_t leftLimit) const {
    const uint32_t width = context.thinPen->deviceThickness;
    const PixelFactors factors = pixelFactors(context);
    const bool hairlines = width == 1 && context.xRes == context.yRes;
    const float reach =
        hairlines ? 2 : static_cast<float>(width) * std::max(factors.x, factors.y) + 1;
    cmnRectInt marked = cmnRectIntEmpty;
    if (width > 0)
        marked =
            collectLines({rect.x0 + leftLimit, rect.y0, rect.x1, rect.y1}, width, reach, context);
    if (cmnRectIsEmpty(marked))
        return nullptr;
    marked.x0 -= (marked.x0 - rect.x0) % 32;
    cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(marked));
    auto mask = std::make_unique<pntBitmapFeral>(*context.maskFormat, marked);
    mask->alloc();
    mask->clear();
    mask->beginWrite();
    for (const ThinLine& line : context.lines) {
        if (hairlines)
            drawHairline(*mask, line.marked, line.from, line.to);
        else
            drawWide(*mask, line.marked, line.from, line.to, width, factors);
    }
    return mask;
}
