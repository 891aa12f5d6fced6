// A path becomes a coverage mask of the part that is being drawn, through which its brush paints.

#include "device/imo.h"
#include "markup/draw_walker.h"
#include "markup/elements/paint.h"
#include "markup/path/path.h"

namespace {

// While it lives, shapes are drawn as lines of the pen's whole pixels; without a pen as areas.
class ThinPenScope {
  public:
    ThinPenScope(ScanContext& context, const xamlPen_t* pen) : context_(context) {
        context.thinPen = pen;
    }
    ~ThinPenScope() { context_.thinPen = nullptr; }
    ThinPenScope(const ThinPenScope&) = delete;
    ThinPenScope& operator=(const ThinPenScope&) = delete;

  private:
    ScanContext& context_;
};

}  // namespace

// The covered pixels of a rectangle, which shrinks to what they take; null when there are none.
std::unique_ptr<pntBitmapFeral> xamlPath::coverageOf(cmnRectInt& rect, xamlStDraw& walker,
                                                     const pntBitmap& target) {
    const pntFormat_t& format = *walker.maskFormat;
    if (!stroke() && data->classify() == xamlFillClass::Rect) {
        cmnRectIntersect(&rect, data->rectBounds());
        if (cmnRectIsEmpty(rect))
            return nullptr;
        auto mask = std::make_unique<pntBitmapFeral>(format, rect);
        mask->planes[0].setBlack();
        return mask;
    }
    const ThinPenScope scope(walker, stroke() ? &penInForce() : nullptr);
    const cmnRectInt aligned = xamlAlignLeft(rect, target);
    auto covered = data->coverageMask(aligned, walker, rect.x0 - aligned.x0);
    // That of a thin stroke is no larger than its lines.
    rect = !covered   ? cmnRectIntEmpty
           : stroke() ? cmnRectIntersectTo(rect, covered->rect())
                      : covered->contentBounds(rect);
    if (cmnRectIsEmpty(rect))
        return nullptr;
    // One colour is painted run by run. Everything else works on bits.
    if (fill() && fill()->kind() == xamlKindSolidColorBrush && !opacityMask() &&
        !walker.clips.mask())
        return covered;
    cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(rect));
    if (stroke())
        return covered;
    auto mask = std::make_unique<pntBitmapFeral>(format, xamlAlignLeft(rect, target));
    mask->alloc();
    mask->copyRect(*covered, rect, rect, pntRopCopy);
    return mask;
}

void xamlPath::draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                    pntBitmap& target) {
    if (fill() && stroke())
        throw cmnException("xamlPath::draw",
                           "Only a stroke or a fill brush can be passed to draw.");
    xamlBrush* brush = stroke() ? stroke().get() : fill().get();
    if (!data || !brush)
        return;
    if (walker.contentDepth == 0)
        walker.objectBounds = deviceBounds();
    const cmnRectInt wanted = cmnRectIntersectTo(cmnRectRoundOut(deviceBounds()), rect);
    if (cmnRectIsEmpty(wanted))
        return;
    const xamlClipScope clip(*this, walker, target, wanted);
    cmnRectInt drawn = clip.rect();
    if (cmnRectIsEmpty(drawn))
        return;
    if (const auto mask = coverageOf(drawn, walker, target))
        xamlPaint(*this, *brush, *mask, drawn, walker, coverage, target,
                  IMO_HINT_TYPE_GRAPHICS | xamlInfoHints(*this) |
                      (stroke() ? IMO_HINT_INFO_THINLINE : 0));
}
