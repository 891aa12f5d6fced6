// An opaque visual draws itself into the band, through the coverage that the brush has to fill.
// Otherwise it draws into a bitmap, which is then painted like an image.
//
// Tiles that are few, or too large to keep, are drawn in the same way: each in its place, cut to
// the pixels that belong to it. Others are rendered once and copied.

#include "markup/brushes/tile_hairlines.h"
#include "markup/brushes/tile_paint.h"
#include "markup/brushes/tiler.h"
#include "markup/brushes/visual.h"
#include "markup/draw_walker.h"
#include "markup/elements/paint.h"

namespace {

constexpr double kKeptPixelsMax = 1 << 20;  // of the box around a tile

}  // namespace

void xamlVisualBrush::settle() {
    if (settled_)
        return;
    visual.instantiate();
    visual->applyTransform(contentMatrix(transformUnder({})));
    if (opacity_ != 1.0f)
        visual->setOpacity(visual->opacity() * opacity_);
    settled_ = true;
}

void xamlVisualBrush::draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* given,
                           pntBitmap* opacityMask, float opacity, pntBitmap& target,
                           uint32_t& hints) {
    walker.collectHints(hints);
    const xamlContentScope content(walker);
    const xamlBrushCoverage coverage(given, *walker.maskFormat, rect);
    const xamlBrushJob job{rect, walker, coverage, opacityMask, opacity, target, hints};
    if (!visual || !hasArea())
        return job.paintNothing();
    if (isTiled())
        return drawTiled(job);
    settle();
    cmnRect bounds = viewport_;
    transformUnder({}).transformRect(&bounds);
    const cmnRectInt area = cmnRectIntersectTo(cmnRectRoundOut(bounds), rect);
    if (cmnRectIsEmpty(area))
        job.paintNothing();
    else if (opacity == 1.0f && !opacityMask)
        drawDirectly(job, area);
    else
        drawTexture(job, area);
}

void xamlVisualBrush::drawDirectly(const xamlBrushJob& job, const cmnRectInt& area) {
    cmnMeter::charge(cmnCost::element);
    job.walker.clips.pushBitmap(job.coverage);
    const pntClipScope clip(job.walker.clips);
    job.coverage.clear();
    drawContent(area, job.walker, job.coverage, job.target);
}

void xamlVisualBrush::drawTexture(const xamlBrushJob& job, const cmnRectInt& area) {
    xamlScratchBitmap pixels(_renderFormat(*job.target.format, job.walker.colors, true), area,
                             job.walker);
    pntBitmapFeral painted(*job.walker.maskFormat, area);
    painted.alloc();
    painted.clear();
    xamlStDraw inner(job.walker);
    inner.clips.push(area);
    inner.originX = job.walker.originX + area.x0 - job.target.x;
    inner.originY = job.walker.originY + area.y0 - job.target.y;
    drawContent(area, inner, painted, pixels);
    job.paint(pixels, painted, isTiled() ? xamlImageOrTileFailure : xamlVisualFailure);
}

void xamlVisualBrush::drawContent(const cmnRectInt& area, xamlStDraw& walker, pntBitmap& coverage,
                                  pntBitmap& target) {
    if (isTiled())
        drawInPlace(area, walker, coverage, target);
    else
        visual->draw(area, walker, &coverage, target);
}

// ----------------------------------------------------------------------------------------- tiles

// From the visual's units to a tile, with the corner of the box around it at the given place.
cmnMatrix xamlVisualBrush::tileMatrix(uint32_t flips, xamlTiler::Corner corner) const {
    // A trifle larger, so that rounding leaves no pixel on its edge unpainted.
    constexpr float growth = 1.0f / 32;  // in pixels
    const cmnMatrix toDevice = transformUnder({});
    const auto factor = [&](uint32_t flip, float length) {
        return (flips & flip ? -1 : 1) * (1 + growth / length);
    };
    const float x =
        factor(xamlTiler::flipsX, cmnRectWidth(viewport_) * std::hypot(toDevice.m11, toDevice.m12));
    const float y = factor(xamlTiler::flipsY,
                           cmnRectHeight(viewport_) * std::hypot(toDevice.m21, toDevice.m22));
    cmnMatrix matrix{x,
                     0,
                     0,
                     y,
                     (viewbox_.x0 + viewbox_.x1) / 2 * (1 - x),
                     (viewbox_.y0 + viewbox_.y1) / 2 * (1 - y)};
    matrix.multiply(contentMatrix(toDevice));
    matrix.translate(static_cast<float>(corner.x), static_cast<float>(corner.y));
    return matrix;
}

// A copy of the visual there that is ready for drawing. `block`: the pixels of an upright tile.
cmnRef<xamlElement> xamlVisualBrush::tileAt(uint32_t flips, xamlTiler::Corner corner,
                                            const cmnRectInt* block) const {
    const cmnMatrix matrix = tileMatrix(flips, corner);
    cmnRef<xamlElement> tile = xamlCopy(*visual);
    tile->applyTransform(matrix);
    if (opacity_ != 1.0f)
        tile->setOpacity(tile->opacity() * opacity_);
    if (block) {
        cmnRect exact = viewbox_;
        matrix.transformRect(&exact);
        xamlKeepHairlines(*tile, exact, *block);
    } else {
        xamlKeepSlantedHairlines(*tile, viewbox_, matrix, tileMode_);
    }
    tile->localBounds({}, cmnRectUnbounded);
    return tile;
}

void xamlVisualBrush::drawTiled(const xamlBrushJob& job) {
    const xamlTiler tiles = tiler();
    if (!tiles || cmnRectIsEmpty(job.rect))
        return job.paintNothing();
    // By the whole area, not by the band: all bands must come to the same pixels.
    const bool few =
        2 * tiles.size().x >= cmnRectWidth(bounds_) && 2 * tiles.size().y >= cmnRectHeight(bounds_);
    if (few && job.opacity == 1.0f && !job.opacityMask &&
        !(featureBits() & xamlFeatureTransparency))
        drawDirectly(job, job.rect);
    else if (few || tiles.size().x * tiles.size().y > kKeptPixelsMax)
        drawTexture(job, job.rect);
    else
        drawTiles(job, tiles, _renderFormat(*job.target.format, job.walker.colors, true), true);
}

void xamlVisualBrush::drawInPlace(const cmnRectInt& area, xamlStDraw& walker, pntBitmap& coverage,
                                  pntBitmap& target) {
    const xamlTiler tiles = tiler();
    auto earlier = std::exchange(placed_, {});
    tiles.eachVisible(area, [&](const xamlTiler::Visible& visible) {
        const auto& [cell, rect, box] = visible.all;
        std::optional<pntBitmapFeral> mask;
        if (tiles.isUpright()) {
            walker.clips.push(rect);
        } else {
            mask.emplace(*walker.maskFormat, rect);
            xamlMaskOfParts(visible.parts, *mask);
            walker.clips.pushBitmap(*mask);
        }
        const pntClipScope clip(walker.clips);
        cmnMeter::charge(cmnCost::element);
        placed_.insert(earlier.extract(cell));
        cmnRef<xamlElement>& tile = placed_[cell];
        if (!tile)
            tile =
                tileAt(tiles.flips(cell), tiles.cornerOf(cell), tiles.isUpright() ? &box : nullptr);
        tile->draw(rect, walker, &coverage, target);
    });
}

void xamlVisualBrush::renderTile(const xamlBrushJob& job, uint32_t flips, const cmnRectInt* block,
                                 const cmnRectInt& part, pntBitmap& pixels, pntBitmap& coverage) {
    // In the middle of its pixels and not stretched: whatever is a pixel wide holds the centre of
    // one.
    const xamlTiler::Corner size = tiler().size(),
                            corner = block ? xamlTiler::Corner{(block->x1 - size.x) / 2,
                                                               (block->y1 - size.y) / 2}
                                           : xamlTiler::Corner{0, 0};
    cmnMeter::charge(cmnCost::element);
    xamlStDraw inner(job.walker);
    inner.clips.push(part);
    tileAt(flips, corner, block)->draw(part, inner, &coverage, pixels);
}
