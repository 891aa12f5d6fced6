// Tiles are copied side by side into a sheet, which is then painted at once, as if it were one
// large image. Each pixel of the sheet belongs to one tile and is copied from there, row by row: no
// pixel is left out between tiles, and none is painted twice.

#include "markup/brushes/tile_paint.h"

#include <algorithm>

#include "bitmap/kernels/packed_bits.h"
#include "geometry/mask_rows.h"
#include "markup/brushes/tiler.h"
#include "markup/draw_walker.h"
#include "markup/elements/paint.h"

namespace {

constexpr uint8_t kTilePriority = 32;

// Pixels of 8, 16, 24, 32 or 48 bits in every plane.
bool pntFormatHasBytePlanes(const pntFormat_t& format) {
    return std::all_of(format.planes, format.planes + format.planeCount,
                       [](const pntPlaneFormat_t& plane) {
                           const uint32_t bits = plane.storedBits();
                           return bits == 48 || (bits % 8 == 0 && bits <= 32);
                       });
}

}  // namespace

void xamlBrushJob::paint(const pntBitmap& pixels, const pntBitmap& painted,
                         const xamlTextureFailure& failure) const {
    const cmnRectInt area =
        cmnRectIntersectTo(rect, cmnRectIntersectTo(pixels.rect(), painted.rect()));
    if (cmnRectIsEmpty(area) || !painted.isDirty())
        return paintNothing();
    coverage.copyRect(painted, area, area, pntRopAnd);
    coverage.clearOutside(area);
    if (!coverage.isDirty())
        return;
    cmnMeter::charge(cmnCost::blendedPixel, cmnRectArea(area));
    pntBitmapStatic view(pixels, area);
    // Patterns of the device keep their place on the side.
    view.x = area.x0 - target.x + walker.originX;
    view.y = area.y0 - target.y + walker.originY;
    const cmnRef<pntTexture> texture =
        walker.colors.textureImage(view, *target.format, walker.objectBounds, hints);
    if (!texture)
        throw cmnException(failure.location, failure.text);
    target.fillTexture(coverage, *texture, area, opacity, opacityMask);
}

void xamlMaskOfRuns(std::span<const cmnRectInt> runs, pntBitmapFeral& mask) {
    mask.alloc();
    mask.beginWrite();
    MaskRows rows(mask);
    for (const cmnRectInt& run : runs)
        rows.setRow(run.y0, run.x0, run.x1);
}

// ------------------------------------------------------------------------------------------ rows

xamlTileRows::xamlTileRows(pntBitmap& pixels, pntBitmap& coverage) {
    for (pntBitmap* bitmap : {&pixels, &coverage}) {
        bitmap->beginWrite();
        for (uint32_t i = 0; i < bitmap->planeCount(); ++i)
            planes_[count_++] = {bitmap->planes[i].data, bitmap->planes[i].stride,
                                 bitmap->format->planes[i].storedBits()};
    }
}

void xamlTileRows::copy(const xamlTileRows& from, int32_t fromX, int32_t fromY, int32_t x,
                        int32_t y, int32_t count) {
    for (uint32_t i = 0; i < count_; ++i) {
        const Plane &source = from.planes_[i], &own = planes_[i];
        const int64_t bits = own.bits;
        copyBits(own.data + static_cast<uint64_t>(y) * own.stride, bits * x,
                 source.data + static_cast<uint64_t>(fromY) * source.stride, bits * fromX,
                 bits * count);
    }
}

// ------------------------------------------------------------------------------------------ tile

xamlTile::xamlTile(const pntFormat_t& format, const pntFormat_t& maskFormat, const cmnRectInt& part,
                   pntMemMgr& memory)
    : pntMemUser(memory),
      part(part),
      format_(format),
      maskFormat_(maskFormat),
      pixels_(format_, part, *this, kTilePriority),
      coverage_(maskFormat_, part, *this, kTilePriority) {}

bool xamlTile::lock() {
    pixels_.lock();
    coverage_.lock();
    if (isRendered_)
        return false;
    cmnMeter::charge(cmnCost::mixedPixel, cmnRectArea(part));
    pixels_.clear();
    coverage_.clear();
    isRendered_ = true;
    return true;
}

void xamlTile::unlock() {
    pixels_.unlock();
    coverage_.unlock();
}

void xamlTile::repeatEdges(const xamlTiler& tiler, uint32_t flips) {
    struct Span {
        int32_t start = 0;
        int32_t end = 0;
    };
    xamlTileRows rows(pixels_, coverage_);
    const int32_t width = part.x1 - part.x0, height = part.y1 - part.y0;
    std::vector<Span> spans(static_cast<size_t>(height));
    tiler.eachInnerRun(flips, part, [&](int32_t y, int32_t x0, int32_t x1) {
        Span& span = spans[static_cast<size_t>(y - part.y0)];
        if (span.start == span.end)
            span.start = x0 - part.x0;
        span.end = x1 - part.x0;
    });
    // Up and down first, since a level edge that is a little turned has long steps.
    for (int distance = 0; distance < 2; ++distance) {
        const std::vector<Span> inner = spans;
        const auto extend = [&](int32_t y, int32_t from) {
            if (from < 0 || from >= height)
                return;
            const Span other = inner[static_cast<size_t>(from)];
            Span& own = spans[static_cast<size_t>(y)];
            const auto take = [&](int32_t x0, int32_t x1) {
                if (x0 < x1)
                    rows.copy(rows, x0, from, x0, y, x1 - x0);
            };
            if (other.start == other.end)
                return;
            if (own.start == own.end) {
                take(other.start, other.end);
                own = other;
                return;
            }
            take(other.start, std::min(other.end, own.start));
            take(std::max(other.start, own.end), other.end);
            own = {std::min(own.start, other.start), std::max(own.end, other.end)};
        };
        for (int32_t y = 0; y < height; ++y) {
            extend(y, y - 1);
            extend(y, y + 1);
        }
        for (int32_t y = 0; y < height; ++y) {
            Span& span = spans[static_cast<size_t>(y)];
            if (span.start == span.end)
                continue;
            if (span.start > 0) {
                rows.copy(rows, span.start, y, span.start - 1, y, 1);
                --span.start;
            }
            if (span.end < width) {
                rows.copy(rows, span.end - 1, y, span.end, y, 1);
                ++span.end;
            }
        }
    }
}

// --------------------------------------------------------------------------------------- drawing

const pntFormat_t& xamlTiledBrush::_renderFormat(const pntFormat_t& target,
                                                 const pntColorMgr& colors, bool tagged) {
    const struct {
        const pntFormat_t& band;
        const pntFormat_t& plain;
        const pntFormat_t& tagged;
    } devices[] = {
        {colors.bandFormat, colors.deviceFormat, colors.deviceFormatTagged},
        {colors.bandGrayFormat, colors.deviceGrayFormat, colors.deviceGrayFormatTagged},
    };
    for (const auto& device : devices) {
        if ((target.id == device.band.id || target.id == device.plain.id ||
             target.id == device.tagged.id) &&
            pntFormatHasBytePlanes(device.plain))
            return tagged && target.id != device.plain.id ? device.tagged : device.plain;
    }
    if (target.id == pntFormatAlpha8 || target.id == pntFormatAlpha16)
        return target;
    if (target.hasAlpha())
        return tagged ? colors.workAlphaFormatTagged : colors.workAlphaFormat;
    return tagged ? colors.workFormatTagged : colors.workFormat;
}

xamlTileSheet::xamlTileSheet(const xamlBrushJob& job, const pntFormat_t& format)
    : job_(job), pixels_(format, job.rect, job.walker), painted_(*job.walker.maskFormat, job.rect) {
    cmnMeter::charge(cmnCost::mixedPixel, cmnRectArea(job.rect));
    painted_.alloc();
    painted_.clear();
    rows_.emplace(pixels_, painted_);
}

void xamlTileSheet::copy(const xamlTileInUse& from, pntPoint_t position, const cmnRectInt& pixels) {
    pixels_.planes[0].flags |= from.tile.pixels().planes[0].flags & pntPlanePremultiplied;
    const cmnRectInt &part = from.tile.part, &rect = job_.rect;
    for (int32_t y = pixels.y0; y < pixels.y1; ++y)
        rows_->copy(from.rows(), pixels.x0 - position.x - part.x0, y - position.y - part.y0,
                    pixels.x0 - rect.x0, y - rect.y0, pixels.x1 - pixels.x0);
}

xamlTile& xamlTiledBrush::keptTile(uint32_t number, const pntFormat_t& format,
                                   const cmnRectInt& part, xamlStDraw& walker) {
    std::unique_ptr<xamlTile>& tile = tiles_[number];
    if (!tile || tile->format().id != format.id || tile->part != part)
        tile = std::make_unique<xamlTile>(format, *walker.maskFormat, part, walker.manager);
    return *tile;
}

void xamlTiledBrush::drawTiles(const xamlBrushJob& job, const xamlTiler& tiler,
                               const pntFormat_t& format, bool whole) {
    xamlTileSheet sheet(job, format);
    const auto use = [&](xamlTile& tile, uint32_t flips, std::optional<xamlTileInUse>& out) {
        out.emplace(tile, [&] {
            renderTile(job, flips, tile.part, tile.pixels(), tile.coverage());
            tile.repeatEdges(tiler, flips);
        });
    };
    if (whole) {
        std::optional<xamlTileInUse> inUse[4];
        tiler.eachRun(
            job.rect, [&](int32_t y, int32_t x0, int32_t x1, const xamlTiler::Cell& cell) {
                const uint32_t flips = tiler.flips(cell);
                if (!inUse[flips])
                    use(keptTile(flips, format, tiler.box(), job.walker), flips, inUse[flips]);
                sheet.copy(*inUse[flips], tiler.position(cell), {x0, y, x1, y + 1});
            });
    } else {
        tiler.eachVisible(job.rect, [&](const xamlTiler::Visible& visible) {
            const pntPoint_t at = tiler.position(visible.cell);
            const cmnRectInt& r = visible.rect;
            xamlTile tile(format, *job.walker.maskFormat,
                          {r.x0 - at.x - 2, r.y0 - at.y - 2, r.x1 - at.x + 2, r.y1 - at.y + 2},
                          job.walker.manager);
            std::optional<xamlTileInUse> inUse;
            use(tile, tiler.flips(visible.cell), inUse);
            for (const cmnRectInt& run : visible.runs)
                sheet.copy(*inUse, at, run);
        });
    }
    sheet.paint();
}
