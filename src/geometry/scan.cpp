// Filled shapes into coverage masks.
//
// An edge covers the rows whose centres it passes, its upper end excluded. All edges that meet the
// rectangle hang in a list for the row in which they begin; going down the rows, those that pass
// the current one stand in the active array, sorted by x. They hardly change places from row to
// row, so that an insertion sort is done at once; where it is not, it gives way to a real one. The
// x of an edge depends on its points and the row only, not on the rectangle: bands fit together,
// and so do shapes that share an edge.

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "bitmap/band.h"
#include "geometry/geometry.h"
#include "geometry/mask_rows.h"
#include "geometry/memory_event.h"
#include "geometry/pen.h"
#include "geometry/scan_context.h"

namespace {

bool isBefore(const ScanEdge& a, const ScanEdge& b) {
    return a.x < b.x;
}
void moveTo(ScanEdge& edge, int32_t row) {
    edge.x = static_cast<float>(edge.start + row * edge.slope);
}

void sortByX(ScanContext::Vector<ScanEdge>& edges) {
    if (edges.size() > 16)
        cmnMeter::charge(cmnCost::crossing, edges.size() * std::bit_width(edges.size()));
    std::sort(edges.begin(), edges.end(), isBefore);
}

// Drops the edges that have ended and moves the others to the row, in order of x.
void advance(ScanContext::Vector<ScanEdge>& active, int32_t row) {
    size_t count = 0, moves = 0;
    for (ScanEdge edge : active) {
        if (edge.lastRow < row)
            continue;
        moveTo(edge, row);
        size_t k = count++;
        if (moves <= 8 * active.size())
            for (; k > 0 && isBefore(edge, active[k - 1]); --k, ++moves)
                active[k] = active[k - 1];
        active[k] = edge;
    }
    active.resize(count);
    if (moves > 8 * count)
        sortByX(active);
}

// Adds the edges that begin in the row; `first` is the list of them.
void start(ScanContext& context, uint32_t first, int32_t row) {
    auto &active = context.active, &starting = context.starting;
    starting.clear();
    for (; first; first = context.edges[first - 1].next) {
        starting.push_back(context.edges[first - 1]);
        moveTo(starting.back(), row);
    }
    sortByX(starting);
    size_t old = active.size(), added = starting.size();
    active.resize(old + added);
    while (added > 0) {
        ScanEdge& last = active[old + added - 1];
        last = old > 0 && isBefore(starting[added - 1], active[old - 1]) ? active[--old]
                                                                         : starting[--added];
    }
}

// Calls span(from, to) for every covered stretch of a row, from left to right, and endRow() after
// every row. Stretches may touch.
template <class Sink>
void scanRows(const cmnRectInt& rect, xamlFillRule rule, ScanContext& context, Sink& sink) {
    const int32_t inside = rule == xamlEvenOdd ? 1 : -1;  // mask of the windings that cover
    auto& active = context.active;
    active.clear();
    uint64_t crossings = 0;
    for (int32_t row = rect.y0; row < rect.y1; ++row) {
        constexpr int32_t chargedRows = 16;  // at a time
        if ((row - rect.y0) % chargedRows == 0)
            cmnMeter::charge(cmnCost::crossing, std::exchange(crossings, 0));
        advance(active, row);
        const uint32_t first = context.firstOfRow[static_cast<size_t>(int64_t{row} - rect.y0)];
        if (first)
            start(context, first, row);

        int32_t winding = 0;
        float from = 0;
        for (const ScanEdge& edge : active) {
            const bool covered = (winding & inside) != 0;
            winding += edge.winding;
            if (covered == ((winding & inside) != 0))
                continue;
            if (covered)
                sink.span(from, edge.x);
            else
                from = edge.x;
        }
        sink.endRow();
        crossings += active.size() + 2;
    }
    cmnMeter::charge(cmnCost::crossing, crossings);
}

// Sets the bits of a mask.
class BitSink {
  public:
    BitSink(pntBitmap& mask, const cmnRectInt& rect) : rows_(mask), rect_(rect), row_(rect.y0) {}
    void span(float from, float to) {
        rows_.setRow(row_, std::max(cmnTruncToInt(from), rect_.x0),
                     std::min(cmnTruncToInt(to), rect_.x1));
    }
    void endRow() { ++row_; }

  private:
    MaskRows rows_;
    const cmnRectInt rect_;
    int32_t row_;
};

// Writes the runs of a run plane.
class RunSink {
  public:
    RunSink(ScanContext& context, const cmnRectInt& rect, int32_t leftLimit)
        : context_(context),
          runs_(context.runs),
          left_(rect.x0),
          limit_(leftLimit),
          width_(rect.x1 - rect.x0) {
        context.rowEnds.clear();
        context.rowEnds.reserve(context.firstOfRow.size());
        runs_.clear();
    }
    void span(float from, float to) {
        const uint16_t start = column(from), end = column(to);
        if (start >= end)
            return;
        if (runs_.size() > rowStart_ && runs_.back() >= start) {
            runs_.back() = end;
        } else {
            runs_.push_back(start);
            runs_.push_back(end);
        }
    }
    void endRow() {
        if (runs_.size() == rowStart_ || runs_.back() != width_)
            runs_.push_back(static_cast<uint16_t>(width_));
        rowStart_ = runs_.size();
        if (rowStart_ > UINT32_MAX)
            throw std::bad_alloc();
        context_.rowEnds.push_back(static_cast<uint32_t>(rowStart_));
    }

  private:
    uint16_t column(float x) const {
        const int64_t column = int64_t{cmnRoundToPixel(x)} - left_;
        return static_cast<uint16_t>(std::clamp<int64_t>(column, limit_, width_));
    }

    ScanContext& context_;
    ScanContext::Vector<uint16_t>& runs_;
    const int32_t left_;
    const int32_t limit_;
    const int32_t width_;
    size_t rowStart_ = 0;
};

}  // namespace

xamlFillClass xamlGeometry::classify() const {
    if (shape.figures.empty() || shape.segments.empty() || shape.points.empty())
        return xamlFillClass::Nothing;
    if (shape.figures.size() != 1)
        return xamlFillClass::Any;
    if (!(shape.figures[0].flags & xamlFigureFilled))
        return xamlFillClass::Nothing;
    const std::optional<cmnRect> rect = figureRect(shape.figures[0]);
    if (!rect)
        return xamlFillClass::Any;
    return cmnRectIsFinite(*rect) ? xamlFillClass::Rect : xamlFillClass::Nothing;
}

cmnRectInt xamlGeometry::rectBounds() const {
    return cmnRectRoundNearest(*figureRect(shape.figures[0]));
}

void xamlGeometry::fillMask(const cmnRectInt& rect, ScanContext& context, pntBitmap& mask) const {
    const cmnRectInt whole = mask.rect(), part = cmnRectIntersectTo(rect, whole);
    if (cmnRectIsEmpty(part))
        return;
    if (classify() == xamlFillClass::Rect && cmnRectHolds(rectBounds(), whole) &&
        cmnRectHolds(rect, whole)) {
        mask.planes[0].setBlack();
        return;
    }
    xamlWithMemory("xamlGeometry::fillMask", [&] {
        if (!collectEdges(part, context))
            return;
        mask.beginWrite();
        BitSink sink(mask, part);
        scanRows(part, fillRule, context, sink);
    });
}

// Finds the edges that pass rows of the rectangle. False when there are none, and when some point
// is not finite.
bool xamlGeometry::collectEdges(const cmnRectInt& rect, ScanContext& context) const {
    auto& edges = context.edges;
    edges.clear();
    context.firstOfRow.assign(static_cast<size_t>(int64_t{rect.y1} - rect.y0), 0);
    float finite = 0;  // stays 0 while all points are
    const auto add = [&](cmnVec2 p, cmnVec2 q) {
        finite += (p.x - p.x) + (p.y - p.y);
        const int32_t winding = p.y <= q.y ? 1 : -1;
        if (winding < 0)
            std::swap(p, q);
        const int32_t first = std::max(cmnRoundToPixel(p.y), rect.y0);
        const int32_t end = std::min(cmnRoundToPixel(q.y), rect.y1);
        if (first >= end)
            return;
        const double slope = cmnDiffRatio(q.x, p.x, q.y, p.y);
        uint32_t& head = context.firstOfRow[static_cast<size_t>(int64_t{first} - rect.y0)];
        edges.push_back(
            {p.x + (cmnPixelMiddle(0) - p.y) * slope, slope, 0, end - 1, winding, head});
        head = static_cast<uint32_t>(edges.size());
    };
    edges_.eachNear(shape, rect, 0, xamlEdgeFilled,
                    [&](const xamlEdgeRun& run) { run.eachEdge(shape, add); });
    return !edges.empty() && finite == 0;
}

uint32_t xamlGeometry::scanConvert(const cmnRectInt& rect, ScanContext& context,
                                   int32_t leftLimit) const {
    constexpr const char* location = "xamlGeometry::scanConvert";
    if (cmnRectIsEmpty(rect))
        return 0;
    const int64_t width = int64_t{rect.x1} - rect.x0;
    if (width > UINT16_MAX) {
        cmnErrorLog::Add(cmnAboutImages, cmnNoMemory, cmnRecordAndThrow, location,
                         "Coverage mask too wide; width: %u, limit: 65535",
                         static_cast<uint32_t>(width));
    }
    return xamlWithMemory(location, [&]() -> uint32_t {
        if (!collectEdges(rect, context))
            return 0;
        RunSink sink(context, rect, leftLimit);
        scanRows(rect, fillRule, context, sink);
        return static_cast<uint32_t>(context.runs.size());
    });
}

std::unique_ptr<pntBitmapFeral> xamlGeometry::coverageMask(const cmnRectInt& rect,
                                                           ScanContext& context,
                                                           int32_t leftLimit) const {
    return xamlWithMemory("xamlGeometry::coverageMask", [&]() -> std::unique_ptr<pntBitmapFeral> {
        if (context.thinPen)
            return lineMask(rect, context, leftLimit);
        const uint32_t count = scanConvert(rect, context, leftLimit);
        if (count == 0)
            return nullptr;
        return std::make_unique<pntBitmapFeral>(*context.maskFormat, rect, context.rowEnds.data(),
                                                context.runs.data(), count);
    });
}
