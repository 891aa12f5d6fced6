// An opaque visual draws itself into the band, through the coverage that the brush has to fill.
// Otherwise it draws into a bitmap, which is then painted like an image.
//
// Tiles that are few, or too large to keep, are drawn in the same way: each in its place, cut to
// the pixels that belong to it. Others are rendered once and copied. Upright ones are then rendered
// for each of the sizes that they take in whole pixels, so that no row or column has to be left
// out.

#include "markup/brushes/tile_hairlines.h"
#include "markup/brushes/tile_paint.h"
#include "markup/brushes/tiler.h"
#include "markup/brushes/visual.h"
#include "markup/draw_walker.h"
#include "markup/elements/paint.h"

namespace {

constexpr uint64_t kKeptPixelsMax = 1 << 20;    // of the box around a tile
constexpr uint64_t kLockedPixelsMax = 1 << 16;  // of tiles that stay in memory side by side

void render(xamlElement& content, const xamlBrushJob& job, const cmnRectInt& part,
            pntBitmap& pixels, pntBitmap& coverage) {
    cmnMeter::charge(cmnCost::element);
    xamlStDraw inner(job.walker);
    inner.clips.push(part);
    content.draw(part, inner, &coverage, pixels);
}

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
    cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(job.rect));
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
    const pntFormat_t& format = _renderFormat(*job.target.format, job.walker.colors, true);
    if (few && job.opacity == 1.0f && !job.opacityMask &&
        !(featureBits() & xamlFeatureTransparency))
        drawDirectly(job, job.rect);
    else if (few || tiles.isHuge() || cmnRectArea(tiles.box()) > kKeptPixelsMax)
        drawTexture(job, job.rect);
    else if (tiles.isUpright())
        drawBlocks(job, tiles, format);
    else
        drawTiles(job, tiles, format, true);
}

void xamlVisualBrush::drawInPlace(const cmnRectInt& area, xamlStDraw& walker, pntBitmap& coverage,
                                  pntBitmap& target) {
    const xamlTiler tiles = tiler();
    auto earlier = std::exchange(placed_, {});
    // Within the clip that was pushed for the tile.
    const auto draw = [&](const xamlTiler::Cell& cell, const cmnRectInt& rect,
                          const cmnRectInt* block) {
        const pntClipScope clip(walker.clips);
        cmnMeter::charge(cmnCost::element);
        cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(rect));
        placed_.insert(earlier.extract(cell));
        cmnRef<xamlElement>& tile = placed_[cell];
        if (!tile)
            tile = tileAt(tiles.flips(cell), tiles.cornerOf(cell), block);
        tile->draw(rect, walker, &coverage, target);
    };
    if (tiles.isUpright()) {
        tiles.eachBlock(area, [&](const xamlTiler::Cell& cell, const cmnRectInt& block) {
            const cmnRectInt rect = cmnRectIntersectTo(block, area);
            walker.clips.push(rect);
            draw(cell, rect, &block);
        });
        return;
    }
    tiles.eachVisible(area, [&](const xamlTiler::Visible& visible) {
        pntBitmapFeral mask(*walker.maskFormat, visible.rect);
        xamlMaskOfRuns(visible.runs, mask);
        walker.clips.pushBitmap(mask);
        draw(visible.cell, visible.rect, nullptr);
    });
}

// The content lies in the middle of its pixels and is not stretched: whatever is a pixel wide holds
// the centre of one.
void xamlVisualBrush::drawBlocks(const xamlBrushJob& job, const xamlTiler& tiler,
                                 const pntFormat_t& format) {
    xamlTileSheet sheet(job, format);
    std::optional<xamlTileInUse> inUse[keptTiles];
    tiler.eachBlock(job.rect, [&](const xamlTiler::Cell& cell, const cmnRectInt& block) {
        const cmnRectInt part{0, 0, block.x1 - block.x0, block.y1 - block.y0};
        const uint32_t flips = tiler.flips(cell);
        const uint32_t number = flips | (part.x1 & 1) << 2 | (part.y1 & 1) << 3;
        std::optional<xamlTileInUse>& use = inUse[number];
        if (!use || use->tile.part != part) {
            use.reset();
            xamlTile& tile = keptTile(number, format, part, job.walker);
            use.emplace(tile, [&] {
                const xamlTiler::Corner corner{(part.x1 - tiler.size().x) / 2,
                                               (part.y1 - tiler.size().y) / 2};
                render(*tileAt(flips, corner, &part), job, part, tile.pixels(), tile.coverage());
            });
        }
        sheet.copy(*use, {block.x0, block.y0}, cmnRectIntersectTo(block, job.rect));
        if (cmnRectArea(part) > kLockedPixelsMax)
            use.reset();
    });
    sheet.paint();
}

void xamlVisualBrush::renderTile(const xamlBrushJob& job, uint32_t flips, const cmnRectInt& part,
                                 pntBitmap& pixels, pntBitmap& coverage) {
    render(*tileAt(flips, {0, 0}, nullptr), job, part, pixels, coverage);
}
