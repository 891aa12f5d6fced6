// Images come from the image part already as the device shows them; here they are only painted.

#include "device/imo.h"
#include "markup/brushes/image.h"
#include "markup/brushes/tile_paint.h"
#include "markup/brushes/tiler.h"
#include "markup/draw_walker.h"
#include "raster/image.h"

// Goes one of three ways: a single image is drawn once, huge tiles are drawn one by one, and the
// rest are painted by drawTiles from what renderTile makes.
void xamlImageBrush::draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* given,
                          pntBitmap* opacityMask, float opacity, pntBitmap& target,
                          uint32_t& hints) {
    // Exchanges the text and graphics hints for the image one and keeps the others. It comes
    // before the early returns, so it holds even when nothing is painted.
    hints = (hints & ~uint32_t{IMO_HINT_TYPE_TEXT | IMO_HINT_TYPE_GRAPHICS}) | IMO_HINT_TYPE_IMAGE;
    walker.collectHints(hints);
    const xamlContentScope content(walker);
    const xamlBrushCoverage coverage(given, *walker.maskFormat, rect);
    const xamlBrushJob job{rect, walker, coverage, opacityMask, opacity * opacity_, target, hints};
    if (!hasArea())
        return job.paintNothing();
    if (tileMode_ == xamlTileNone)
        return drawOnce(job, viewport_, transformUnder({}));
    const xamlTiler tiles = tiler();
    if (!tiles || cmnRectIsEmpty(rect))
        return job.paintNothing();
    if (tiles.isHuge())
        return drawHugeTiles(job, tiles);
    // Large tiles are not rendered as a whole when only a part can be seen.
    const bool whole = tiles.size().x * tiles.size().y <=
                       static_cast<double>(std::max<uint64_t>(cmnRectArea(rect), 20'000));
    // For a rect of 50 by 50 the limit is 20,000 pixels: a tile of 100 by 150 is rendered whole,
    // one of 200 by 200 is not.
    drawTiles(job, tiles, _renderFormat(*target.format, walker.colors, false), whole);
}

// Each is an image of its own.
void xamlImageBrush::drawHugeTiles(const xamlBrushJob& job, const xamlTiler& tiler) {
    // Along one axis: a tile's viewport, and what a mirror adds that takes the first one there.
    struct Span {
        float from;
        float to;
        float mirror;
    };
    const auto spanOf = [](double from, double to, int64_t cell, bool mirrored) {
        // With a viewport from 10 to 30, cell 1 lies at 30 to 50. Unmirrored, the viewport itself
        // moves there; mirrored, it stays and the mirror is 10 + 30 + 20 = 60, as 60 - x takes 10
        // to 50 and 30 to 30.
        const double way = static_cast<double>(cell) * (to - from);
        return mirrored ? Span{float(from), float(to), float(from + to + way)}
                        : Span{float(from + way), float(to + way), 0};
    };
    // Gathers the coverage of all tiles, so it has to start out empty.
    pntBitmapFeral painted(*job.walker.maskFormat, job.rect);
    painted.alloc();
    painted.clear();
    tiler.eachVisible(job.rect, [&](const xamlTiler::Visible& visible) {
        const auto& [cell, rect, box] = visible.all;
        const bool flipX = tiler.flips(cell) & xamlTiler::flipsX,
                   flipY = tiler.flips(cell) & xamlTiler::flipsY;
        const Span x = spanOf(viewport_.x0, viewport_.x1, cell.across, flipX);
        const Span y = spanOf(viewport_.y0, viewport_.y1, cell.down, flipY);
        cmnMatrix transform{flipX ? -1.0f : 1.0f, 0, 0, flipY ? -1.0f : 1.0f, x.mirror, y.mirror};
        // The mirror works in the brush's own coordinates and so comes before the brush's
        // transform.
        transform.multiply(transformUnder({}));
        pntBitmapFeral own(*job.walker.maskFormat, rect);
        xamlMaskOfParts(visible.parts, own);
        // Limits the tile to its visible parts within what the job covers, so that neighbours
        // don't paint over each other.
        own.copyRect(job.coverage, rect, rect, pntRopAnd);
        drawOnce({rect, job.walker, own, job.opacityMask, job.opacity, job.target, job.hints},
                 {x.from, y.from, x.to, y.to}, transform);
        // Joined in after drawing, so that changes drawOnce makes to this coverage count.
        painted.copyRect(own, rect, rect, pntRopOr);
    });
    // Takes out of the job's coverage whatever no tile has covered.
    job.coverage.copyRect(painted, job.rect, job.rect, pntRopAnd);
}

void xamlImageBrush::drawOnce(const xamlBrushJob& job, const cmnRect& viewport,
                              const cmnMatrix& transform) {
    cmnRect bounds = viewport;
    transform.transformRect(&bounds);
    // Rounded outwards, so that pixels the image touches only in part are included.
    const cmnRectInt part = cmnRectIntersectTo(cmnRectRoundOut(bounds), job.rect);
    if (cmnRectIsEmpty(part))
        return job.paintNothing();
    // Charged after the check above: an image outside the rect costs nothing.
    cmnMeter::charge(cmnCost::image);
    const cmnRef<pntImageTransformed> image = drawable().getTransformed(
        {viewbox_, viewport, transform, profile_},
        _renderFormat(*job.target.format, job.walker.colors, false), part, job.hints, job.walker);
    job.paint(image->pixels(), image->coverage());
}

void xamlImageBrush::renderTile(const xamlBrushJob& job, uint32_t flips, const cmnRectInt* block,
                                const cmnRectInt& part, pntBitmap& pixels, pntBitmap& coverage) {
    cmnMeter::charge(cmnCost::image);
    // A tile's place doesn't matter, and far away numbers are rough.
    const cmnRect viewport{0, 0, cmnRectWidth(viewport_), cmnRectHeight(viewport_)};
    cmnMatrix transform;
    // Flipping about 0 puts a viewport from 0 to 40 at -40 to 0; moveTo below brings the result
    // back to the origin.
    transform.scale(flips & xamlTiler::flipsX ? -1.0f : 1.0f,
                    flips & xamlTiler::flipsY ? -1.0f : 1.0f);
    transform.multiply(transformUnder({}));
    if (block) {
        const auto [width, height] = tiler().size();
        // Stretches the tile to whole device pixels, after all other transforms: a width of 19.6
        // with a block ending at 20 is scaled by 20 / 19.6.
        transform.scale(static_cast<float>(block->x1 / width),
                        static_cast<float>(block->y1 / height));
    }
    // Where the viewbox reaches beyond the image, no edge may be repeated.
    cmnRect all, inside;
    const bool fills = drawable().viewboxPixels(viewbox_, all, inside);
    const cmnRef<pntImageTransformed> image =
        drawable().getTransformedCached({viewbox_, viewport, transform, profile_}, *pixels.format,
                                        part, {fills, fills, fills, fills}, job.hints, job.walker);
    image->moveTo(0, 0);
    const cmnRectInt rect = cmnRectIntersectTo(image->pixels().rect(), part);
    // Leaves pixels and coverage as the caller passed them.
    if (cmnRectIsEmpty(rect))
        return;
    pixels.copyRect(image->pixels(), rect, rect, pntRopCopy);
    // The copied colours keep their meaning only if the flag that they are premultiplied goes with
    // them.
    pixels.planes[0].flags |= image->pixels().planes[0].flags & pntPlanePremultiplied;
    coverage.copyRect(image->coverage(), rect, rect, pntRopCopy);
}
