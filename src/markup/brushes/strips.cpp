#include "markup/brushes/strips.h"

#include "markup/brushes/solid.h"
#include "markup/brushes/visual.h"
#include "markup/optimize.h"
#include "markup/path/path.h"

xamlGradientStrips::xamlGradientStrips(const xamlStOptimize& walker, const cmnMatrix& element,
                                       const cmnRect& bounds, float opacity)
    : toDevice_(element), opacity_(opacity) {
    toDevice_.multiply(walker.deviceMatrix);
    cmnRect device = bounds;
    walker.deviceMatrix.transformRect(&device);
    box_ = toDevice_.invert(&fromDevice_) ? cmnRectRoundOut(device) : cmnRectIntEmpty;
}

void xamlGradientStrips::add(const xamlColor_t& color,
                             std::initializer_list<std::span<const cmnVec2>> outlines) {
    xamlShape shape;
    for (const std::span<const cmnVec2> outline : outlines) {
        const auto first = static_cast<uint32_t>(shape.points.size());
        shape.figures.push_back(
            {xamlFigureClosed | xamlFigureFilled, static_cast<uint32_t>(shape.segments.size()), 1});
        shape.segments.push_back(
            {xamlSegmentLine, xamlSegmentStroked, first, static_cast<uint32_t>(outline.size()), 0});
        for (const cmnVec2 point : outline)
            shape.points.push_back(fromDevice_.transformPoint(point));
    }
    if (!canvas_) {
        canvas_ = xamlFactory::makeCanvas();
        canvas_->aliased = true;
    }
    const xamlColor_t own = weighted(color);
    canvas_->appendChild(xamlFactory::makePathWithColors(
        xamlFactory::makeGeometryFromPoints(std::move(shape), xamlEvenOdd), &own, nullptr, 0));
}

void xamlGradientStrips::fill(const xamlColor_t& color) {
    single_ = xamlFactory::makeSolidColorBrush(weighted(color));
}

cmnRef<xamlBrush> xamlGradientStrips::toBrush() {
    if (single_)
        return single_;
    cmnRect area{static_cast<float>(box_.x0), static_cast<float>(box_.y0),
                 static_cast<float>(box_.x1), static_cast<float>(box_.y1)};
    fromDevice_.transformRect(&area);
    cmnRef<xamlVisualBrush> brush = xamlFactory::makeVisualBrush(area, area, xamlTileNone);
    brush->visual = cmnRef<xamlElement>(canvas_);
    brush->fineStrips = fine;
    brush->coversAll = true;
    return brush;
}

bool xamlStripWalk::endsAt(double t, double pixels, bool last, xamlColor_t& color) {
    const xamlGradientRamp::Sample next = ramp_.colorAt(t);
    const bool atStop = next.segment != segment_;
    segment_ = next.segment;
    width_ += pixels;
    if (!last && ((!atStop && width_ < tolerance_) || xamlColor_t::equals(next.color, at_.color)))
        return false;
    color = at_.color;
    at_ = next;
    width_ = 0;
    return true;
}
