// Lines of whole pixels.
//
// A line is looked at along its longer direction, the major axis, and crossed step by step along
// the other one: each row of a flat line, each column of a steep one, gets one run of pixels. Where
// a run lies follows from the step alone, so that only steps inside the rectangle are made.

#include "geometry/thin_line.h"

#include <algorithm>
#include <cmath>

#include "geometry/edges.h"
#include "geometry/mask_rows.h"
#include "geometry/pen.h"
#include "geometry/scan_context.h"

namespace {

// Cuts the line to the rectangle grown by 65536 pixels, which keeps all numbers small. False when
// nothing is left.
bool cutFar(const cmnRectInt& rect, cmnVec2& p, cmnVec2& q) {
    constexpr double far = 65536;
    const double low[] = {rect.x0 - far, rect.y0 - far}, high[] = {rect.x1 + far, rect.y1 + far};
    const double from[] = {p.x, p.y}, way[] = {double{q.x} - p.x, double{q.y} - p.y};
    double t0 = 0, t1 = 1;
    for (int i = 0; i < 2; ++i) {
        if (way[i] == 0) {
            if (from[i] < low[i] || from[i] > high[i])
                return false;
            continue;
        }
        const double a = (low[i] - from[i]) / way[i], b = (high[i] - from[i]) / way[i];
        t0 = std::max(t0, std::min(a, b));
        t1 = std::min(t1, std::max(a, b));
    }
    if (!(t0 <= t1))
        return false;
    const auto at = [&](double t) {
        return cmnVec2{static_cast<float>(from[0] + way[0] * t),
                       static_cast<float>(from[1] + way[1] * t)};
    };
    if (t1 < 1)
        q = at(t1);
    if (t0 > 0)
        p = at(t0);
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
    const int64_t x = cmnRoundToInt(p.x), y = cmnRoundToInt(p.y);
    const int64_t dx = cmnRoundToInt(q.x) - x, dy = cmnRoundToInt(q.y) - y;
    const bool steep = std::abs(dx) < dy;
    Pixels pixels(mask, rect, steep);
    const int64_t major = steep ? y : x, minor = steep ? x : y;
    const int64_t length = steep ? dy : std::abs(dx), steps = steep ? std::abs(dx) : dy;
    const int64_t majorSign = !steep && dx < 0 ? -1 : 1, minorSign = steep && dx < 0 ? -1 : 1;

    // Pixels from the start to the end of the run of each step.
    const auto runEnd = [&](int64_t step) {
        return step < 0 ? -1 : step >= steps ? length : (2 * step + 1) * length / (2 * steps);
    };
    const Range& seen = pixels.minor();
    const int64_t first = minorSign > 0 ? seen.from - minor : minor - (seen.to - 1);
    const int64_t last = minorSign > 0 ? seen.to - 1 - minor : minor - seen.from;
    for (int64_t i = std::max<int64_t>(first, 0); i <= std::min(last, steps); ++i) {
        const int64_t a = major + majorSign * (runEnd(i - 1) + 1);
        const int64_t b = major + majorSign * runEnd(i);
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
    const Range whole{cmnRoundToInt(std::min(a.major, b.major)),
                      cmnRoundToInt(std::max(a.major, b.major) + 1)};

    const End &low = a.minor <= b.minor ? a : b, &high = a.minor <= b.minor ? b : a;
    const int64_t first = cmnRoundToInt(low.minor), end = cmnRoundToInt(high.minor + 1);
    if (end - first == 1) {
        const double thickness = static_cast<double>(width) * minorFactor;
        const double middle = a.major <= b.major ? a.minor : b.minor;
        const int64_t side = cmnRoundToInt(middle - thickness / 2);
        const int64_t sideEnd = side + static_cast<int64_t>(thickness);
        for (int64_t i = std::max(side, pixels.minor().from);
             i < std::min(sideEnd, pixels.minor().to); ++i)
            pixels.run(i, whole);
        return;
    }
    const double slope = (high.major - low.major) / (high.minor - low.minor);
    const double half = halfRun(width, std::fabs(slope), majorFactor, minorFactor);
    for (int64_t i = std::max(first, pixels.minor().from); i < std::min(end, pixels.minor().to);
         ++i) {
        const double middle = low.major + static_cast<double>(i - first) * slope;
        const int64_t from = cmnRoundToInt(middle - half);
        const int64_t to = from + cmnRoundToInt(2 * half + 1);
        pixels.run(i, {std::max(from, whole.from), std::min(to, whole.to)});
    }
}

}  // namespace

void xamlDrawThinLines(const xamlShape& shape, const cmnRectInt& rect, ScanContext& context,
                       pntBitmap& mask) {
    const uint32_t width = context.thinPen->deviceThickness;
    if (width == 0)
        return;
    mask.beginWrite();
    const bool hairline = width == 1 && context.xRes == context.yRes;
    const PixelFactors factors = pixelFactors(context);
    const auto draw = [&](cmnVec2 p, cmnVec2 q, bool stroked) {
        if (!stroked || cmnVec2Equal(p, q) || !std::isfinite(p.x + p.y + q.x + q.y) ||
            !cutFar(rect, p, q))
            return;
        if (hairline)
            drawHairline(mask, rect, p, q);
        else
            drawWide(mask, rect, p, q, width, factors);
    };
    for (const xamlFigure_t& figure : shape.figures)
        xamlVisitEdges(shape, figure, draw);
}
