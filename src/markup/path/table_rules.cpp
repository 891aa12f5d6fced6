// A rule is a rectangle along the axes: long, thin, and in one opaque colour. Areas, hatches and
// patterns are drawn as such rectangles, too, and must not grow, close or get darker. So a lost one
// only gets its row of pixels where no other thin rectangle has that row or one beside it.

#include "markup/path/table_rules.h"

#include <algorithm>
#include <map>
#include <span>
#include <vector>

#include "markup/factory.h"
#include "markup/path/path.h"

namespace {

constexpr float kSlack = cmnPixelSlack;
constexpr float kShortest = 10;    // in pixels
constexpr size_t kMost = 100'000;  // on a page; one with more has a picture of them, and stays

struct Run {
    float x0, x1;
    float before = 0;  // length of all runs in front of it
};

// How much of a row of pixels is taken.
class Taken {
  public:
    explicit Taken(std::vector<Run> runs) : runs_(std::move(runs)) {
        std::ranges::sort(runs_, {}, &Run::x0);
        size_t last = 0;
        for (const Run& run : runs_) {
            Run& before = runs_[last];
            if (run.x0 <= before.x1)
                before.x1 = std::max(before.x1, run.x1);
            else
                runs_[++last] = {run.x0, run.x1, before.before + before.x1 - before.x0};
        }
        runs_.resize(std::min(runs_.size(), last + 1));
    }

    float between(float x0, float x1) const { return upTo(x1) - upTo(x0); }

  private:
    float upTo(float x) const {
        const auto next = std::ranges::upper_bound(runs_, x, {}, &Run::x0);
        if (next == runs_.begin())
            return 0;
        const Run& run = next[-1];
        return run.before + std::min(x, run.x1) - run.x0;
    }

    std::vector<Run> runs_;
};

// Thin rectangles that run the same way, as if all were level.
class Strips {
  public:
    explicit Strips(float cmnVec2::*across) : across_(across) {}

    void add(const cmnRect& box, std::span<cmnVec2> corners) {
        const int32_t row = cmnRoundToPixel(box.y0);
        if (row != cmnRoundToPixel(box.y1))
            take(row, {box.x0, box.x1});
        else if (cmnIsAsLongAs(cmnRectWidth(box), kShortest))
            lost_[cmnRoundToPixel((double{box.y0} + box.y1 - 1) / 2)].push_back({box, corners});
    }

    // Gives rows to those that would get none.
    void keep() {
        for (const auto& [row, strips] : lost_) {
            const Taken taken(std::move(taken_[row]));
            for (const auto& [box, corners] : strips) {
                if (taken.between(box.x0, box.x1) > cmnRectWidth(box) / 2)
                    continue;
                take(row, {box.x0, box.x1});
                const double middle = (double{box.y0} + box.y1) / 2;
                for (cmnVec2& corner : corners)
                    corner.*across_ = static_cast<float>(corner.*across_ < middle ? row : row + 1);
            }
        }
    }

  private:
    struct Strip {
        cmnRect box;
        std::span<cmnVec2> corners;
    };

    void take(int32_t row, const Run& run) {
        for (const int32_t beside : {row - 1, row, row + 1})
            taken_[beside].push_back(run);
    }

    float cmnVec2::*const across_;
    std::map<int32_t, std::vector<Strip>> lost_;  // by the row in which their middles lie
    std::map<int32_t, std::vector<Run>> taken_;   // by the row that has them in it or beside it
};

bool mayHoldRules(xamlPath& path) {
    return path.data && path.fill() && path.fill()->kind() == xamlKindSolidColorBrush &&
           !path.has(xamlStrokeConverted) && !(path.featureBits() & xamlFeatureTransparency);
}

// The rectangles of a shape that has nothing else, when none covers another; they may touch.
std::vector<cmnRect> rectsApart(const xamlGeometry& data) {
    std::vector<cmnRect> rects;
    if (data.shape.figures.size() > kMost)
        return {};
    for (const xamlFigure_t& figure : data.shape.figures) {
        const std::optional<cmnRect> rect = data.figureRect(figure, {}, kSlack);
        if (!rect || !(figure.flags & xamlFigureFilled))
            return {};
        rects.push_back(*rect);
    }
    cmnMeter::charge(cmnCost::handle, rects.size());
    // From top to bottom: as long as none covers another, those that a level line meets lie side by
    // side, and a further one can only cover its neighbours.
    std::vector<cmnRect> tops;
    for (const cmnRect& rect : rects)
        if (const cmnRect inside = cmnRectInflate(rect, -kSlack / 2); !cmnRectIsEmpty(inside))
            tops.push_back(inside);
    std::vector<cmnRect> bottoms = tops;
    std::ranges::sort(tops, {}, &cmnRect::y0);
    std::ranges::sort(bottoms, {}, &cmnRect::y1);
    std::map<float, float> row;  // where each begins and ends
    auto above = bottoms.begin();
    for (const cmnRect& rect : tops) {
        for (; above->y1 <= rect.y0; ++above)
            row.erase(above->x0);
        const auto next = row.lower_bound(rect.x0);
        if ((next != row.end() && next->first < rect.x1) ||
            (next != row.begin() && std::prev(next)->second > rect.x0))
            return {};
        row.emplace_hint(next, rect.x0, rect.x1);
    }
    return rects;
}

// Rules that are moved may come to cover figures beside them, and neither may be cut out there.
// Rectangles that lie apart are made to add up: they look the same under either fill rule, and
// whichever way they run. False for all else that is filled by the even-odd rule.
bool addUp(cmnRef<xamlGeometry>& data) {
    if (data->shape.figures.size() == 1)
        return true;
    const std::vector<cmnRect> rects = rectsApart(*data);
    if (!rects.empty())
        data = xamlFactory::makeGeometryFromRects(rects, xamlNonZero);
    return data->fillRule == xamlNonZero;
}

}  // namespace

void xamlKeepTableRules(xamlElement& page) {
    Strips level(&cmnVec2::y), upright(&cmnVec2::x);
    size_t count = 0;
    for (xamlIterator at(page); at.current(); at.next()) {
        cmnMeter::charge(cmnCost::visit);
        if (at.current()->kind() != xamlKindPath)
            continue;
        auto& path = static_cast<xamlPath&>(*at.current());
        if (!mayHoldRules(path))
            continue;
        cmnMeter::charge(cmnCost::point, path.data->shape.figures.size());
        if (!addUp(path.data))
            continue;
        xamlShape& shape = path.data->shape;
        for (const xamlFigure_t& figure : shape.figures) {
            const std::optional<cmnRect> rect = path.data->figureRect(figure, {}, kSlack);
            if (!rect || !(figure.flags & xamlFigureFilled))
                continue;
            const float width = cmnRectWidth(*rect), height = cmnRectHeight(*rect);
            if (!(std::min(width, height) > kSlack && std::min(width, height) < 1))
                continue;
            if (++count > kMost)
                return;
            cmnMeter::charge(cmnCost::element);
            const xamlSegment_t& line = shape.segments[figure.firstSegment];
            const std::span<cmnVec2> corners{&shape.points[line.firstPoint], line.pointCount};
            if (width > height)
                level.add(*rect, corners);
            else
                upright.add({rect->y0, rect->x0, rect->y1, rect->x1}, corners);
        }
    }
    level.keep();
    upright.keep();
}
