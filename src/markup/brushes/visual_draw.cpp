// An opaque visual draws itself into the band, through the coverage that the brush has to fill.
// Otherwise it draws into a bitmap, which is then painted like an image.

#include "markup/brushes/tile_paint.h"
#include "markup/brushes/tiler.h"
#include "markup/brushes/visual.h"
#include "markup/draw_walker.h"
#include "markup/elements/paint.h"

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
    settle();
    if (isTiled()) {
        return drawTiles(job, {transformUnder({}), viewport_, xamlTilePlain},
                         _renderFormat(*target.format, walker.colors, true));
    }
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
    job.walker.clips.pushBitmap(job.coverage);
    const pntClipScope clip(job.walker.clips);
    job.coverage.clear();
    visual->draw(area, job.walker, &job.coverage, job.target);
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
    visual->draw(area, inner, &painted, pixels);
    job.paint(pixels, painted);
}

void xamlVisualBrush::renderTile(const xamlBrushJob& job, uint32_t, const cmnRectInt& part,
                                 pntBitmap& pixels, pntBitmap& coverage) {
    xamlStDraw inner(job.walker);
    inner.clips.push(part);
    visual->draw(part, inner, &coverage, pixels);
}
