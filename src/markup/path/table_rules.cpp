// A rule is a rectangle along the axes: long, thin, and in one opaque colour. Areas and patterns
// are drawn as such rectangles, too, and must not grow or get darker. Those that touch are
// therefore looked at as a whole: when that covers the centre of some pixel, its rows stay as they
// are.

#include "markup/path/table_rules.h"

#include <span>

#include "markup/path/path.h"
#include "markup/rect_index.h"

namespace {

constexpr float kSlack = cmnPixelSlack;
constexpr float kShortest = 10;    // in pixels
constexpr size_t kMost = 100'000;  // on a page; one with more has a picture of them, and stays

// Thin rectangles that run the same way, as if all were level.
class Strips {
  public:
    explicit Strips(float cmnVec2::*across) : across_(across) {}

    size_t size() const { return boxes_.size(); }
    void add(const cmnRect& box, std::span<cmnVec2> corners) {
        boxes_.push_back(box);
        corners_.push_back(corners);
    }

    // Gives rows to those that would get none.
    void keep() {
        cmnMeter::charge(cmnCost::element, boxes_.size());
        RectIndex rest(boxes_);
        std::vector<uint32_t> touching;
        for (uint32_t i = 0; i < boxes_.size(); ++i) {
            if (!rest.has(i) || !isLost(boxes_[i]) || !isLong(boxes_[i]))
                continue;
            rest.remove(i);
            touching.assign(1, i);
            cmnRect whole = boxes_[i];
            for (size_t k = 0; k < touching.size(); ++k) {
                const cmnRect box = boxes_[touching[k]];
                whole = cmnRectUnion(whole, box);
                rest.take(around(box), touching);
            }
            if (isLost(whole))
                moveToRow(touching, (double{whole.y0} + whole.y1) / 2);
        }
    }

  private:
    static bool isLong(const cmnRect& box) { return cmnIsAsLongAs(cmnRectWidth(box), kShortest); }
    static bool isLost(const cmnRect& box) {
        return cmnRoundToPixel(box.y0) == cmnRoundToPixel(box.y1);
    }
    // What touches a strip overlaps this. The steps of a slanting line only meet at their corners.
    static cmnRect around(const cmnRect& box) {
        const float corner = std::min(1.0f, cmnRectWidth(box) / 4);
        return {box.x0 + corner, box.y0 - kSlack, box.x1 - corner, box.y1 + kSlack};
    }

    void moveToRow(std::span<const uint32_t> strips, double middle) {
        const auto row = static_cast<float>(cmnRoundToPixel(middle - 0.5));
        for (const uint32_t i : strips) {
            const cmnRect& box = boxes_[i];
            if (!isLong(box))
                continue;
            const double half = (double{box.y0} + box.y1) / 2;
            for (cmnVec2& corner : corners_[i])
                corner.*across_ = corner.*across_ < half ? row : row + 1;
        }
    }

    float cmnVec2::*const across_;
    std::vector<cmnRect> boxes_;
    std::vector<std::span<cmnVec2>> corners_;
};

bool mayHoldRules(xamlPath& path) {
    return path.data && path.fill() && path.fill()->kind() == xamlKindSolidColorBrush &&
           !path.has(xamlStrokeConverted) && !(path.featureBits() & xamlFeatureTransparency) &&
           // Else figures are cut out where they cover each other.
           (path.data->fillRule == xamlNonZero || path.data->shape.figures.size() == 1);
}

}  // namespace

void xamlKeepTableRules(xamlElement& page) {
    Strips level(&cmnVec2::y), upright(&cmnVec2::x);
    for (xamlIterator at(page); at.current(); at.next()) {
        cmnMeter::charge(cmnCost::visit);
        if (at.current()->kind() != xamlKindPath)
            continue;
        auto& path = static_cast<xamlPath&>(*at.current());
        if (!mayHoldRules(path))
            continue;
        xamlShape& shape = path.data->shape;
        cmnMeter::charge(cmnCost::point, shape.figures.size());
        for (const xamlFigure_t& figure : shape.figures) {
            const std::optional<cmnRect> rect = path.data->figureRect(figure, {}, kSlack);
            if (!rect || !(figure.flags & xamlFigureFilled))
                continue;
            const float width = cmnRectWidth(*rect), height = cmnRectHeight(*rect);
            if (!(std::min(width, height) > kSlack && std::min(width, height) < 1))
                continue;
            if (level.size() + upright.size() == kMost)
                return;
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
