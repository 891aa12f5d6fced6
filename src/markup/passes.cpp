// A page's tree is measured where it will lie on the side; passes of handlers then rewrite it until
// only what the rasterizer draws is left, all of it in device pixels; last, transparent elements
// are put into groups.

#include "markup/passes.h"

#include "bitmap/output.h"
#include "config/config.h"
#include "markup/brushes/handlers.h"
#include "markup/brushes/tiled_rewrite.h"
#include "markup/elements/canvas.h"
#include "markup/elements/fixed_page.h"
#include "markup/elements/glyphs.h"
#include "markup/optimize.h"
#include "markup/path/strokes.h"
#include "markup/path/table_rules.h"
#include "raster/color_manager.h"
#include "ticket/settings/color.h"
#include "ticket/settings/page_image.h"
#include "ticket/ticket.h"

namespace {

// Shared resources that the passes change.
constexpr uint32_t kRewritten = xamlFeatureStroke | xamlFeatureBezier | xamlFeatureArc;

// Levels of handlers. Objects are marked as large while they still are text and strokes.
constexpr uint32_t kMarking = 1;
constexpr uint32_t kRewriting = 2;

// Whole pixels stay exact as floats up to 16,777,216.
cmnRect floating(const cmnRectInt& r) {
    return {static_cast<float>(r.x0), static_cast<float>(r.y0), static_cast<float>(r.x1),
            static_cast<float>(r.y1)};
}

// Serves one page, once. The walker is shared by the passes, and handlers stay registered until
// they are cleared, so one pass can leave its handlers to the walk of the next. Job and root are
// held by reference and must outlive the object.
class Passes {
  public:
    Passes(const xamlPassContext& job, xamlFixedPage& root, const cmnRectInt& content)
        : job_(job),
          root_(root),
          walker_(job.configuration, job.colors, job.memory, job.page, job.ticket, content) {
        // Resolution and visible area must be set before the first walk; handlers get at them
        // through the walker.
        walker_.xRes = job.output.media.xRes;
        walker_.yRes = job.output.media.yRes;
        walker_.visibleArea = floating(content);
    }

    cmnRectInt run(const cmnMatrix& toDevice, const cmnRect& printable);

  private:
    void glyphPass();
    void shapePass();
    void groupPass();

    const xamlPassContext& job_;
    xamlFixedPage& root_;
    xamlStOptimize walker_;
    // The marking handler keeps a pointer to this, and may run as late as the walk in shapePass. A
    // local variable of glyphPass would be gone by then.
    xamlStOptimize::LargeObjectLimits largeObjects_{};
};

// The first two passes see the tree in page units, with the matrix in the walker. Then the matrix
// is worked into the tree and taken out of the walker; left in, it would count twice, and under a
// scale of 2 a coordinate 5 would become 20 instead of 10.
cmnRectInt Passes::run(const cmnMatrix& toDevice, const cmnRect& printable) {
    walker_.deviceMatrix = toDevice;
    glyphPass();
    shapePass();
    root_.applyTransform(toDevice);
    walker_.deviceMatrix = {};
    if (job_.configuration.flattenThinStrokesEnabled())
        xamlKeepTableRules(root_);
    // Measured again, since the passes may have changed what is visible. Rounding goes outward:
    // 10.2 to 19.6 becomes 10 to 20.
    const cmnRectInt rect = cmnRectRoundOut(root_.localBounds({}, printable));
    if (!cmnRectIsEmpty(rect))
        groupPass();
    return rect;
}

void Passes::glyphPass() {
    walker_.registerHandler(xamlGlyphsStroked::OptiConvertStrokedGlyphs);
    walker_.registerHandler(xamlStOptimize::OptiRemoveInvisible);
    // Both the ticket and its setting may be absent; text is then left as it is.
    const auto* const black = job_.ticket ? job_.ticket->get<ptPageBlackText>() : nullptr;
    if (black && black->code() == ptBlackTextOn)
        walker_.registerHandler(xamlGlyphs::OptiBlackText);
    if (job_.output.getLargeObjectLimits(largeObjects_.text, largeObjects_.stroke))
        walker_.registerHandler(xamlStOptimize::OptiMarkLargeObjects, kMarking, &largeObjects_);
    // Text that becomes shapes must have done so before shapes are looked at; else one walk serves
    // both passes.
    const cfgBase& configuration = job_.configuration;
    // After this walk the handlers are cleared, or shapePass would run them a second time. Without
    // it they stay registered on purpose.
    if (configuration.glyphsVectorizeEnabled() || configuration.glyphsGreekEnabled()) {
        walker_.registerHandler(xamlGlyphs::OptiGreekVectorize, kRewriting);
        walker_.walk(root_);
        walker_.handlersClear();
    }
}

void Passes::shapePass() {
    // Read after a possible glyph walk, so that shapes made from text count. Handlers for features
    // that the page lacks are not registered.
    const uint32_t features = root_.featureBits(true);
    if (features & (xamlFeatureBezier | xamlFeatureArc | xamlFeatureRadialGradient))
        walker_.registerHandler(xamlOptiInstantiateShared, kRewriting);
    walker_.registerHandler(xamlImageBrushToSolid, kRewriting);
    walker_.registerHandler(xamlVisualBrushUnfold, kRewriting);
    walker_.registerHandler(xamlVisualBrushTinyTiles, kRewriting);
    if (features & (xamlFeatureLinearGradient | xamlFeatureRadialGradient))
        walker_.registerHandler(xamlGradientToTexture, kRewriting);
    if (features & xamlFeatureStroke)
        walker_.registerHandler(xamlOptiStrokeToFill, kRewriting);
    walker_.registerHandler(xamlOptiSolidMaskToOpacity, kRewriting);
    walker_.walk(root_);
    walker_.handlersClear();
}

void Passes::groupPass() {
    walker_.registerHandler(xamlCanvas::OptiFlattenCanvas);
    // Asked again, because the marks can come from the walk before. The same holds for
    // transparency below, which is read after flattening.
    if (root_.featureBits(true) & xamlFeatureMarkedVisual)
        walker_.registerHandler(xamlVisualBrushToSolid);
    walker_.walk(root_);
    walker_.handlersClear();
    if (root_.featureBits(true) & xamlFeatureTransparency)
        root_.groupTransparency(job_.configuration);
}

}  // namespace

cmnRectInt xamlRunPasses(const xamlPassContext& job, xamlFixedPage& root, const cmnMatrix& toDevice,
                         const cmnRectInt& printable) {
    const uint64_t dots = uint64_t{job.output.media.xRes} * job.output.media.yRes;
    // The pixel area divided by the dots per unit of area gives the paper's size: 4800 by 6600
    // pixels at 600 by 600 give 88. It is added to what the page has left, and the divisor is at
    // least 1 in case a resolution is zero.
    root.allowance += cmnAllowance::ofPaper(cmnRectArea(printable) / std::max<uint64_t>(dots, 1));
    // Lives until the function returns, so all the work below is counted, and only after the
    // allowance was raised.
    const cmnMeter meter(root.allowance);
    // Comes before measuring and before any handler, so that a change made for one use of a
    // resource doesn't reach the others.
    root.instantiateShared(kRewritten);
    const cmnRectInt content = cmnRectRoundOut(root.localBounds(toDevice, floating(printable)));
    // A page with nothing to show leaves before the color manager is told of it.
    if (cmnRectIsEmpty(content))
        return content;
    job.colors.pageBegin();
    return Passes(job, root, content).run(toDevice, floating(printable));
}
