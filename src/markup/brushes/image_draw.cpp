// Images come from the image part already as the device shows them; here they are only painted.

#include "device/imo.h"
#include "markup/brushes/image.h"
#include "markup/brushes/tile_paint.h"
#include "markup/brushes/tiler.h"
#include "markup/draw_walker.h"
#include "raster/image.h"

void xamlImageBrush::draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* given,
                          pntBitmap* opacityMask, float opacity, pntBitmap& target,
                          uint32_t& hints) {
    hints = (hints & ~uint32_t{IMO_HINT_TYPE_TEXT | IMO_HINT_TYPE_GRAPHICS}) | IMO_HINT_TYPE_IMAGE;
    walker.collectHints(hints);
    const xamlContentScope content(walker);
    const xamlBrushCoverage coverage(given, *walker.maskFormat, rect);
    const xamlBrushJob job{rect, walker, coverage, opacityMask, opacity * opacity_, target, hints};
    if (!hasArea())
        return job.paintNothing();
    if (tileMode_ == xamlTileNone)
        return drawOnce(job);
    const cmnRect share = contentShare();
    if (cmnRectIsEmpty(share))
        return job.paintNothing();
    drawTiles(job, {transformUnder({}), viewport_, tileMode_, share},
              _renderFormat(*target.format, walker.colors, false));
}

void xamlImageBrush::drawOnce(const xamlBrushJob& job) {
    cmnRect bounds = viewport_;
    const cmnMatrix transform = transformUnder({});
    transform.transformRect(&bounds);
    const cmnRectInt part = cmnRectIntersectTo(cmnRectRoundOut(bounds), job.rect);
    if (cmnRectIsEmpty(part))
        return job.paintNothing();
    const cmnRef<pntImageTransformed> image = drawable().getTransformed(
        {viewbox_, viewport_, transform, profile_},
        _renderFormat(*job.target.format, job.walker.colors, false), part, job.hints, job.walker);
    if (!image)
        throw cmnException("xamlImageBrush::draw", "Could not reference image");
    job.paint(image->pixels(), image->coverage());
}

void xamlImageBrush::renderTile(const xamlBrushJob& job, uint32_t flips, const cmnRectInt& part,
                                pntBitmap& pixels, pntBitmap& coverage) {
    // Mirrored within the viewport.
    cmnMatrix transform;
    const bool x = flips & xamlTiler::flipsX, y = flips & xamlTiler::flipsY;
    if (x || y) {
        transform.set(x ? -1.0f : 1.0f, 0, 0, y ? -1.0f : 1.0f, x ? viewport_.x0 + viewport_.x1 : 0,
                      y ? viewport_.y0 + viewport_.y1 : 0);
    }
    transform.multiply(transformUnder({}));
    const cmnRef<pntImageTransformed> image =
        drawable().getTransformedCached({viewbox_, viewport_, transform, profile_}, *pixels.format,
                                        part, {true, true, true, true}, job.hints, job.walker);
    if (!image)
        throw cmnException("xamlImageBrush::draw", "Could not reference image");
    image->moveTo(0, 0);
    const cmnRectInt rect = cmnRectIntersectTo(image->pixels().rect(), part);
    if (cmnRectIsEmpty(rect))
        return;
    pixels.copyRect(image->pixels(), rect, rect, pntRopCopy);
    pixels.planes[0].flags |= image->pixels().planes[0].flags & pntPlanePremultiplied;
    coverage.copyRect(image->coverage(), rect, rect, pntRopCopy);
}
