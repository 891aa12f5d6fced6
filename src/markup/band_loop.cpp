/*
 * Draws a side as a run of bands, between renderBegin and renderEnd of the output and under a clip
 * to the side. For each band the queue first puts back the elements that begin above its lower
 * edge; their bounds and features then decide whether the band is skipped, trimmed or drawn in
 * gray, and at last it is painted and delivered. One pntBand and one walker serve all bands, so
 * position, size and clip are set anew each time. An exception on the way leaves without
 * renderEnd.
 */
#include "markup/band_loop.h"

#include <algorithm>

#include "markup/band_queue.h"
#include "markup/draw_walker.h"
#include "markup/elements/fixed_page.h"

namespace {

constexpr const char* kLocation = "xamlNode::draw";

class BandLoop {
  public:
    BandLoop(xamlFixedPage& page, const cmnRectInt& side, xamlStDraw& walker, bool fullColor)
        : page_(page),
          side_(side),
          walker_(walker),
          output_(walker.output),
          band_(walker.colors.bandFormat, walker.colors.bandGrayFormat, side, walker.configuration,
                walker.output),
          skips_(output_.hasBandSkip()),
          trims_(output_.trimsToContent()),
          choosesFormat_(fullColor && output_.hasHeteroBanding()) {
        // Holds for the whole side unless choosesFormat_ is set. A side without fullColor stays
        // gray, whatever its bands contain.
        band_.setFormat(fullColor ? band_.colorFormat() : band_.grayFormat());
    }

    void run() {
        // At least 1, or the loop in this method would never advance; the upper limit keeps the
        // value positive as an int32_t.
        const int32_t rows = static_cast<int32_t>(std::clamp(band_.maxHeight(), 1u, 0x7FFFFFFFu));
        const cmnMeter meter(page_.allowance);
        xamlBandQueue queue(page_, side_.y0, rows);
        for (int32_t top = side_.y0, bottom; top < side_.y1; top = bottom) {
            // Added in 64 bits, since top + rows can pass the int32_t range. A side from 0 to 40
            // with 16 rows ends its bands at 16, 32 and 40.
            bottom = static_cast<int32_t>(std::min(int64_t{top} + rows, int64_t{side_.y1}));
            cmnMeter::charge(cmnCost::element);
            if (pntConsumer* const consumer = output_.getConsumer())
                consumer->purgeNow();
            // Has to precede drawBand(), whose bounds and painting see just the elements that are
            // in the page.
            queue.admit(bottom);
            walker_.manager.nextBand();
            drawBand({side_.x0, top, side_.x1, bottom});
        }
    }

  private:
    void drawBand(const cmnRectInt& whole) {
        cmnRectInt content = cmnRectIntEmpty;
        uint32_t features = 0;
        if (skips_ || trims_ || choosesFormat_)
            page_.accumulateBounds(whole, &content, &features);
        if (skips_ && cmnRectIsEmpty(content))
            return;
        cmnRectInt rect = whole;
        if (trims_ && content != whole)
            output_.trimRect(content, rect);
        // Whatever trimRect() answers, the band stays within its own rows and columns, and an
        // empty answer means the whole of it.
        cmnRectIntersect(&rect, whole);
        if (cmnRectIsEmpty(rect))
            rect = whole;
        if (choosesFormat_)
            band_.setFormat(xamlNeedsColor(features, output_) ? band_.colorFormat()
                                                              : band_.grayFormat());
        band_.resize(static_cast<uint32_t>(rect.x1 - rect.x0),
                     static_cast<uint32_t>(rect.y1 - rect.y0));
        band_.x = rect.x0;
        band_.y = rect.y0;
        band_.clear();
        paint(rect, whole.y1);
        // Catches what the bounds can't tell: content that lies in the band but left no mark
        // there.
        if (skips_ && !band_.isDirty())
            return;
        if (!output_.outputBand(band_)) {
            throw cmnException(kLocation, "Out module failed on band delivery; err: %d",
                               output_.status);
        }
    }

    void paint(const cmnRectInt& rect, int32_t nextTop) {
        walker_.clips.push(rect);
        const pntClipScope clip(walker_.clips);
        // Begins at the foot of the untrimmed band, as rows that trimming cut off don't come
        // again. Band 0 to 16 trimmed to 2 to 10 still leaves 16 onwards.
        walker_.remaining = {static_cast<float>(side_.x0), static_cast<float>(nextTop),
                             static_cast<float>(side_.x1), static_cast<float>(side_.y1)};
        walker_.originX = rect.x0;
        walker_.originY = rect.y0;
        page_.draw(rect, walker_, nullptr, band_);
    }

    xamlFixedPage& page_;
    const cmnRectInt side_;
    xamlStDraw& walker_;
    pntOut& output_;
    pntBand band_;
    const bool skips_;
    const bool trims_;
    const bool choosesFormat_;
};

}  // namespace

// Colour always needs it. Otherwise hasOptimizeGray() rules it out; with hasOptimizeBw() alone,
// gray needs it and black doesn't; with neither, even a page without features does.
bool xamlNeedsColor(uint32_t features, pntOut& output) {
    const uint32_t printed = xamlPrintedFeatures(features);
    return printed & xamlFeatureColor ||
           (!output.hasOptimizeGray() && (printed & xamlFeatureGray || !output.hasOptimizeBw()));
}

void xamlDrawBands(xamlFixedPage& page, const cmnRectInt& side, xamlStDraw& walker,
                   bool fullColor) {
    walker.clips.push(side);
    const pntClipScope clip(walker.clips);
    if (!walker.output.renderBegin()) {
        throw cmnException(kLocation, "Failed to start side on output; err: %d",
                           walker.output.status);
    }
    BandLoop(page, side, walker, fullColor).run();
    if (!walker.output.renderEnd()) {
        throw cmnException(kLocation, "Failed to deliver side end to output; err: %d",
                           walker.output.status);
    }
}
