// The way of a page: its tree is measured where it will lie on the side; passes of handlers then
// rewrite it until only what the rasterizer draws is left, all of it in device pixels; transparent
// elements are put into groups; then the bands are drawn.

#include "filter/side_drawing.h"

#include "bitmap/output.h"
#include "config/config.h"
#include "foundation/failure.h"
#include "markup/band_loop.h"
#include "markup/brushes/handlers.h"
#include "markup/brushes/tiled_rewrite.h"
#include "markup/draw_walker.h"
#include "markup/elements/fixed_page.h"
#include "markup/elements/glyphs_rewrite.h"
#include "markup/grouping.h"
#include "markup/optimize.h"
#include "markup/path/strokes.h"
#include "raster/placement.h"
#include "ticket/settings/color.h"
#include "ticket/settings/page_image.h"
#include "ticket/settings/sheet.h"
#include "ticket/ticket.h"
#include "xps/page.h"

namespace {

constexpr const char* kLocation = "rovConsumer::deliverPage";

// Shared resources that the passes change.
constexpr uint32_t kRewritten = xamlFeatureLinearGradient | xamlFeatureRadialGradient |
                                xamlFeatureStroke | xamlFeatureBezier | xamlFeatureArc;

cmnRect floating(const cmnRectInt& r) {
    return {static_cast<float>(r.x0), static_cast<float>(r.y0), static_cast<float>(r.x1),
            static_cast<float>(r.y1)};
}

class SideDrawing {
  public:
    SideDrawing(const rovSideContext& context, xpsPage& page, ptTicket* ticket, bool isBackSide)
        : context_(context),
          output_(context.output),
          page_(page),
          root_(*page.root()),
          ticket_(ticket),
          matrix_(placement(isBackSide)),
          printable_(floating(output_.media.printable)) {}

    bool run();

  private:
    cmnMatrix placement(bool isBackSide) const;
    cmnRectInt rewrite(const cmnRectInt& content);
    void glyphPass(xamlStOptimize& walker);
    void shapePass(xamlStOptimize& walker);
    void groupPass(xamlStOptimize& walker);
    void draw(cmnRectInt rect, bool color);

    const rovSideContext& context_;
    pntOut& output_;
    xpsPage& page_;
    xamlFixedPage& root_;
    ptTicket* const ticket_;
    const cmnMatrix matrix_;
    const cmnRect printable_;
    xamlStOptimize::LargeObjectLimits largeObjects_{};
};

cmnMatrix SideDrawing::placement(bool isBackSide) const {
    pntPagePlacement place;
    place.mediaSize = page_.mediaSize(ticket_, false);
    place.pageSize = {root_.width, root_.height};
    if (const auto* orientation = ticket_ ? ticket_->get<ptPageOrientation>() : nullptr)
        place.orientation = orientation->code();
    const auto* const turned = ticket_ ? ticket_->get<ptPageRotate180>() : nullptr;
    place.rotate180 = turned && turned->code() == ptRotate180;
    place.backSide = isBackSide;
    return pntPageMatrixBuild(output_.media, place);
}

bool SideDrawing::run() {
    const uint32_t features = root_.featureBits();
    root_.instantiateShared(kRewritten);
    const cmnRectInt content = cmnRectRoundOut(root_.localBounds(matrix_, printable_));
    if (cmnRectIsEmpty(content))
        return false;
    const cmnRectInt rect = rewrite(content);
    if (cmnRectIsEmpty(rect))
        return false;
    draw(rect,
         rovAllowsColor(context_.configuration, ticket_) && xamlNeedsColor(features, output_));
    return true;
}

// ------------------------------------------------------------------------------------- rewriting

cmnRectInt SideDrawing::rewrite(const cmnRectInt& content) {
    context_.colors.pageBegin();
    xamlStOptimize walker(context_.configuration, context_.colors, context_.memory, &page_, ticket_,
                          content, &context_.progress);
    walker.xRes = output_.media.xRes;
    walker.yRes = output_.media.yRes;
    walker.deviceMatrix = matrix_;
    walker.visibleArea = floating(content);
    glyphPass(walker);
    shapePass(walker);
    root_.applyTransform(matrix_);
    walker.deviceMatrix = {};
    const cmnRectInt rect = cmnRectRoundOut(root_.localBounds({}, printable_));
    if (!cmnRectIsEmpty(rect))
        groupPass(walker);
    return rect;
}

void SideDrawing::glyphPass(xamlStOptimize& walker) {
    walker.registerHandler(xamlOptiConvertStrokedGlyphs);
    walker.registerHandler(xamlStOptimize::OptiRemoveInvisible);
    const auto* const black = ticket_ ? ticket_->get<ptPageBlackText>() : nullptr;
    if (black && black->code() == ptBlackTextOn)
        walker.registerHandler(xamlOptiBlackText);
    if (output_.getLargeObjectLimits(largeObjects_.text, largeObjects_.stroke))
        walker.registerHandler(xamlStOptimize::OptiMarkLargeObjects, 1, &largeObjects_);
    // Text that becomes shapes must have done so before shapes are looked at; else one walk serves
    // both passes.
    const cfgBase& configuration = context_.configuration;
    if (configuration.glyphsVectorizeEnabled() || configuration.glyphsGreekEnabled()) {
        walker.registerHandler(xamlOptiGreekVectorize);
        walker.walk(root_);
        walker.handlersClear();
    }
}

void SideDrawing::shapePass(xamlStOptimize& walker) {
    const uint32_t features = root_.featureBits(true);
    if (features & (xamlFeatureBezier | xamlFeatureArc | xamlFeatureRadialGradient))
        walker.registerHandler(xamlOptiInstantiateShared);
    uint64_t copied = 0;
    walker.registerHandler(xamlImageBrushToSolid);
    walker.registerHandler(xamlVisualBrushUnfold, 0, &copied);
    walker.registerHandler(xamlVisualBrushTinyTiles);
    if (features & (xamlFeatureLinearGradient | xamlFeatureRadialGradient))
        walker.registerHandler(xamlGradientToTexture);
    if (features & xamlFeatureStroke)
        walker.registerHandler(xamlOptiStrokeToFill);
    walker.registerHandler(xamlOptiSolidMaskToOpacity);
    walker.walk(root_);
    walker.handlersClear();
}

void SideDrawing::groupPass(xamlStOptimize& walker) {
    walker.registerHandler(xamlStOptimize::OptiFlattenCanvas);
    if (root_.featureBits(true) & xamlFeatureMarkedVisual)
        walker.registerHandler(xamlVisualBrushToSolid);
    walker.walk(root_);
    walker.handlersClear();
    if (root_.featureBits(true) & xamlFeatureTransparency)
        xamlGroupTransparency(root_, context_.configuration);
}

// --------------------------------------------------------------------------------------- drawing

void SideDrawing::draw(cmnRectInt rect, bool color) {
    if (!output_.sideBegin(page_, ticket_, color, rect))
        throw cmnException(kLocation, "Failed to start side of sheet; err: %d", output_.status);
    // What the device makes of a colour may depend on the object.
    const bool caches = !output_.wantsObjectInfo();
    context_.colors.colors.enable(caches);
    context_.colors.textures.enable(caches);
    if (!cmnRectIsEmpty(rect)) {
        xamlStDraw walker(context_.colors, context_.memory, output_, context_.configuration, &page_,
                          ticket_);
        walker.progress = &context_.progress;
        xamlDrawBands(root_, rect, walker, color);
    }
    if (!output_.sideEnd())
        throw cmnException(kLocation, "Failed to end side; err: %d", output_.status);
}

}  // namespace

bool rovDrawSide(const rovSideContext& context, xpsPage& page, ptTicket* ticket, bool isBackSide) {
    return SideDrawing(context, page, ticket, isBackSide).run();
}

bool rovAllowsColor(const cfgBase& configuration, const ptTicket* ticket) {
    const auto* const color = ticket ? ticket->get<ptPageOutputColor>() : nullptr;
    return !(configuration.creationContext().flags & cfgNoColor) &&
           (!color || color->code() == ptColor);
}
