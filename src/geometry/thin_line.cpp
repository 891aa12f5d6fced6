// Lines of whole pixels.
//
// A line is looked at along its longer direction, the major axis, and crossed step by step along
// the other one: each row of a flat line, each column of a steep one, gets one run of pixels. Where
// a run lies follows from the step alone, so that only steps are made whose runs may be seen.
//
// A line of one pixel takes those to which its points round. So it may stand half a pixel beside
// its shape, and outside a clip that is as narrow.

#include <algorithm>
#include <cmath>

#include "bitmap/band.h"
#include "geometry/edges.h"
#include "geometry/geometry.h"
#include "geometry/mask_rows.h"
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

inline cmnRect boxOf(cmnVec2 p, cmnVec2 q) {
    return {std::min(p.x, q.x), std::min(p.y, q.y), std::max(p.x, q.x), std::max(p.y, q.y)};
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
    const int64_t dx = cmnRoundToPixel(q.x) - x, height = cmnRoundToPixel(q.y) - y;
    const int64_t width = std::abs(dx), sign = dx < 0 ? -1 : 1;
    const int64_t first = std::max<int64_t>(rect.y0 - y, 0);
    const int64_t last = std::min<int64_t>(rect.y1 - 1 - y, height);
    MaskRows rows(mask);
    if (width < height) {
        // Row i has the pixel (2 i width + height - 1) / (2 height) columns from the start.
        int64_t column = (2 * first * width + height - 1) / (2 * height);
        int64_t rest = 2 * first * width + height - 1 - column * 2 * height;
        for (int64_t i = first; i <= last; ++i) {
            const int64_t at = x + sign * column;
            if (at >= rect.x0 && at < rect.x1)
                rows.setPixel(static_cast<int32_t>(at), static_cast<int32_t>(y + i));
            rest += 2 * width;
            const int64_t next = rest >= 2 * height;
            column += next;
            rest -= next * 2 * height;
        }
        return;
    }
    // The run of row i ends (2 i + 1) width / (2 height) pixels from the start. The numbers are
    // small enough for doubles, which divide faster.
    const auto runEnd = [&](int64_t i) {
        return i < 0         ? -1
               : i >= height ? width
                             : static_cast<int64_t>(static_cast<double>((2 * i + 1) * width) /
                                                    static_cast<double>(2 * height));
    };
    for (int64_t i = first, end = runEnd(first - 1); i <= last; ++i) {
        const int64_t a = x + sign * (end + 1);
        end = runEnd(i);
        const int64_t b = x + sign * end;
        rows.setRow(static_cast<int32_t>(y + i),
                    static_cast<int32_t>(std::max<int64_t>(std::min(a, b), rect.x0)),
                    static_cast<int32_t>(std::min<int64_t>(std::max(a, b) + 1, rect.x1)));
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
    const cmnRect near = grown(rect, reach);
    cmnRectInt marked = cmnRectIntEmpty;
    const auto add = [&](cmnVec2 p, cmnVec2 q) {
        cmnRect box = boxOf(p, q);
        if (box.y1 < near.y0 || box.y0 > near.y1 || box.x1 < near.x0 || box.x0 > near.x1 ||
            !std::isfinite(p.x + p.y + q.x + q.y))
            return;
        if (!cmnRectHolds(near, box)) {
            if (!cutFar(rect, p, q))
                return;
            const xamlLinePart part = xamlLineInside(p, q, near);
            if (part.isEmpty())
                return;
            box = boxOf(pointAt(p, q, part.from), pointAt(p, q, part.to));
        }
        const cmnRectInt own =
            cmnRectIntersectTo(cmnRectRoundOut(cmnRectInflate(box, reach)), rect);
        if (cmnRectIsEmpty(own))
            return;
        const bool steep = std::fabs(q.x - p.x) < std::fabs(q.y - p.y);
        const int32_t steps = steep ? own.x1 - own.x0 : own.y1 - own.y0;
        cmnMeter::charge(cmnCost::line.of(1) +
                         cmnCost::lineRun.of(static_cast<uint64_t>(steps) * width));
        context.lines.push_back({p, q, own});
        marked = cmnRectUnion(marked, own);
    };
    const bool hasCaps = xamlCapsMark(context.thinPen->startCap, context.thinPen->endCap);
    edges_.eachNear(shape, rect, reach, xamlEdgeStroked,
                    [&](const xamlEdgeRun& run) { run.eachLine(shape, hasCaps, add); });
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
