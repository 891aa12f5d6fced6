/*
 * Replaces brushes whose tiles are too small to be seen by solid brushes of their mean colour, and
 * cuts visuals to their viewbox. Image brushes are averaged at once from their pixels. Visual
 * brushes take two handlers: the first marks a brush and changes its transform so that one tile
 * fills a fixed square, and a later pass draws that square and averages it. Between the two, a
 * marked brush no longer has the transform it was read with. Visual brushes are made the element's
 * own before they are changed.
 */
#include "markup/brushes/tiled_rewrite.h"

#include "config/config.h"
#include "markup/brushes/image.h"
#include "markup/brushes/solid.h"
#include "markup/brushes/visual.h"
#include "markup/draw_walker.h"
#include "markup/elements/canvas.h"
#include "markup/factory.h"
#include "raster/image.h"

namespace {

cmnMatrix elementMatrix(const xamlStOptimize& walker, const xamlStOptimize::iterator& at) {
    cmnMatrix matrix = at.matrix();
    matrix.multiply(walker.deviceMatrix);
    return matrix;
}

// From 1/96 inch to device pixels.
cmnVec2 inPixels(float size, const xamlStOptimize& walker) {
    // At 600 dpi, a size of 1.28 becomes 8 pixels.
    return {size * static_cast<float>(walker.xRes) / 96,
            size * static_cast<float>(walker.yRes) / 96};
}

template <class Visit>
void eachVisualBrush(xamlElement& element, const Visit& visit) {
    for (xamlUse<xamlBrush>& use : element.brushes())
        if (use && use->kind() == xamlKindVisualBrush && static_cast<xamlVisualBrush&>(*use).visual)
            visit(use);
}

// To be called before a visual brush is changed, as the brush and its visual may both be shared.
// The reference is taken after instantiate(), which may put another object into the use.
xamlVisualBrush& ownBrush(xamlUse<xamlBrush>& use) {
    use.instantiate();
    auto& brush = static_cast<xamlVisualBrush&>(*use);
    brush.visual.instantiate();
    return brush;
}

}  // namespace

void xamlImageBrushToSolid(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*) {
    for (xamlUse<xamlBrush>& use : at.current()->brushes()) {
        if (!use || use->kind() != xamlKindImageBrush)
            continue;
        const auto& brush = static_cast<xamlImageBrush&>(*use);
        if (cmnRef<xamlBrush> solid = brush.flattenIfTiny(walker, elementMatrix(walker, at)))
            use = std::move(solid);
    }
}

// Null means that the brush stays: it isn't repeated, has no area, is large enough, or its mean
// colour can't be had.
cmnRef<xamlBrush> xamlImageBrush::flattenIfTiny(const xamlStOptimize& walker,
                                                const cmnMatrix& matrix) const {
    const cmnVec2 thresholds = inPixels(walker.configuration.tinyTilesImgThreshold(), walker);
    if (tileMode_ == xamlTileNone || !hasArea() ||
        !isTinyTile(transformUnder(matrix), thresholds, true))
        return nullptr;
    cmnRect pixels, inside;
    drawable().viewboxPixels(viewbox_, pixels, inside);
    cmnMeter::charge(cmnCost::image);
    cmnMeter::charge(cmnCost::averagedPixel, cmnRectArea(cmnRectRoundOut(inside)));
    xamlColor_t color;
    if (!drawable().getAvgColor(color, viewbox_, profile_))
        return nullptr;
    return xamlFactory::makeSolidColorBrush(color, opacity_);
}

// -------------------------------------------------------------------------------------- unfolding

void xamlVisualBrushUnfold(xamlStOptimize&, xamlStOptimize::iterator& at, void*) {
    eachVisualBrush(*at.current(), [](xamlUse<xamlBrush>& use) { ownBrush(use).unfoldTiles(); });
}

void xamlVisualBrush::unfoldTiles() {
    // A second run would wrap the visual in one more canvas, since it has a clip by then.
    if (std::exchange(unfolded_, true))
        return;
    // An element's clip is subject to its own transform, while the viewbox is not. So a
    // transformed visual needs a canvas around it, as does one that has a clip already.
    if (!visual->clip() && !visual->renderTransform()) {
        visual->setClip(xamlFactory::makeGeometryFromRect(viewbox_));
        return;
    }
    cmnRef<xamlCanvas> canvas = xamlFactory::makeCanvas({}, &viewbox_);
    canvas->appendChild(visual.ref());
    visual = cmnRef<xamlElement>(canvas);
}

// ------------------------------------------------------------------------------------- tiny tiles

// The square on which the visuals of tiny tiles are laid out, in device pixels.
static constexpr float kSquare = 200;

void xamlVisualBrushTinyTiles(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*) {
    eachVisualBrush(*at.current(), [&](xamlUse<xamlBrush>& use) {
        ownBrush(use).markIfTiny(walker, elementMatrix(walker, at));
    });
}

void xamlVisualBrush::markIfTiny(const xamlStOptimize& walker, const cmnMatrix& matrix) {
    // An empty viewport would lead to a division by zero below.
    if (!isTiled() || !hasArea())
        return;
    // The thresholds are for what repeats itself: a tile together with its mirror images.
    const cmnVec2 thresholds = inPixels(walker.configuration.tinyTilesVisBrushThreshold(), walker);
    const cmnMatrix toDevice = transformUnder(matrix);
    cmnMatrix repeated;
    repeated.scale(tileMode_ == xamlTileFlipX || tileMode_ == xamlTileFlipXY ? 2.0f : 1.0f,
                   tileMode_ == xamlTileFlipY || tileMode_ == xamlTileFlipXY ? 2.0f : 1.0f);
    repeated.multiply(toDevice);
    // A single tile is tested as well, because doubling can hide it: a FlipX tile 0.6 pixels wide
    // repeats after 1.2 pixels, which is more than a pixel across.
    if (!isTinyTile(toDevice, {}, false) && !isTinyTile(repeated, thresholds, false))
        return;

    cmnMatrix fromDevice;
    if (!matrix.invert(&fromDevice))
        return;
    // Leads from the viewport to the square and back through the element's matrix, so that
    // transformUnder(matrix) ends in the square. A viewport that begins at 3 and is 0.5 wide is
    // scaled by 400: its end at 3.5 lands on 200.
    cmnMatrix own;
    own.translate(-viewport_.x0, -viewport_.y0);
    own.scale(kSquare / cmnRectWidth(viewport_), kSquare / cmnRectHeight(viewport_));
    own.multiply(fromDevice);
    transform_ = cmnMake<xamlMatrix>(own);
    tiny_ = true;
}

void xamlVisualBrushToSolid(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*) {
    eachVisualBrush(*at.current(), [&](xamlUse<xamlBrush>& use) {
        if (static_cast<xamlVisualBrush&>(*use).isTiny())
            use = ownBrush(use).flattenToSolid(walker, at.matrix());
    });
}

cmnRef<xamlBrush> xamlVisualBrush::flattenToSolid(xamlStOptimize& walker, const cmnMatrix& matrix) {
    // Marked brushes inside the visual have to be solid before it is drawn here.
    if (visual->featureBits(true) & xamlFeatureMarkedVisual)
        walker.walk(*visual, xamlVisualTransform(*this, matrix));
    cmnMatrix toDevice = matrix;
    toDevice.multiply(walker.deviceMatrix);
    // This changes the visual itself, and its bounds have to follow before it is drawn.
    visual->applyTransform(contentMatrix(transformUnder(toDevice)));
    visual->localBounds({}, cmnRectUnbounded);

    constexpr cmnRectInt square{0, 0, static_cast<int32_t>(kSquare), static_cast<int32_t>(kSquare)};
    cmnMeter::charge(cmnCost::averagedPixel, cmnRectArea(square));
    pntColorMgr& colors = walker.colors;
    pntBitmapFeral pixels(colors.workAlphaFormat, square), painted(colors.maskFormat, square);
    pixels.alloc();
    pixels.clear();
    painted.alloc();
    painted.clear();
    xamlStDraw drawing(colors, walker.memory, colors.output, walker.configuration, walker.page,
                       walker.ticket);
    drawing.contentDepth = 1;
    drawing.clips.push(square);
    visual->draw(square, drawing, &painted, pixels);

    // The mean of what was painted. It lets through what was not, but half at most.
    pixels.premultiply();
    xamlColor_t color;
    color.profile = colors.profileBlend();
    pixels.averageColor(color.value, painted);
    // The brush's opacity isn't part of the mean, so it is handed on to the new brush.
    return xamlFactory::makeSolidColorBrush(color, opacity_);
}
