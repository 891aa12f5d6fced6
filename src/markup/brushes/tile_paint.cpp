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

// Given to both bitmaps of a xamlTile, its pixels and its coverage.
constexpr uint8_t kTilePriority = 32;
// An area of 65536, such as 256 by 256. In drawTiles an upright tile of 300 by 300, with its 90000
// pixels, is let go after each copy, a smaller one stays locked for the next.
constexpr uint64_t kLockedPixelsMax = 1 << 16;  // of tiles that stay in memory side by side

// Pixels of 8, 16, 24, 32 or 48 bits in every plane.
bool pntFormatHasBytePlanes(const pntFormat_t& format) {
    return std::all_of(format.planes, format.planes + format.planeCount,
                       [](const pntPlaneFormat_t& plane) {
                           const uint32_t bits = plane.storedBits();
                           // 48 is named because the limit of 32 would shut it out. 1 and 4 bits
                           // fail for not being whole bytes, 40 and 64 for being too large.
                           return bits == 48 || (bits % 8 == 0 && bits <= 32);
                       });
}

}  // namespace

// Narrows the job's own coverage to what was painted, then fills the target through it. The
// coverage is changed for good, so a job can't be painted a second time with the mask it came
// with.
void xamlBrushJob::paint(const pntBitmap& pixels, const pntBitmap& painted,
                         const xamlTextureFailure& failure) const {
    const cmnRectInt whole =
        cmnRectIntersectTo(rect, cmnRectIntersectTo(pixels.rect(), painted.rect()));
    if (cmnRectIsEmpty(whole) || !painted.isDirty())
        return paintNothing();
    cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(whole));
    coverage.copyRect(painted, whole, whole, pntRopAnd);
    // The copy above touches only this rectangle. Without this, coverage around it would still be
    // set, though there are no pixels for it.
    coverage.clearOutside(whole);
    // Pictures may be clear in most places.
    cmnRectInt area = pixels.contentBounds(coverage.contentBounds(whole));
    if (cmnRectIsEmpty(area))
        return;
    constexpr int32_t step = 24;  // whole pixels also of planes of lower resolution
    // Moves the corner back to a multiple of 24 from the left of the whole. With that at 10 and
    // content from 75 on, 65 % 24 is 17, and the area begins at 58, which is 10 + 48. It can't get
    // in front of the whole.
    area.x0 -= (area.x0 - whole.x0) % step;
    area.y0 -= (area.y0 - whole.y0) % step;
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

// Allocates the mask itself. Parts are in the same coordinates as the mask's rectangle, with their
// right and bottom ends excluded: one from row 3 to 5 sets rows 3 and 4, an empty one sets none.
void xamlMaskOfParts(std::span<const cmnRectInt> parts, pntBitmapFeral& mask) {
    mask.alloc();
    mask.beginWrite();
    MaskRows rows(mask);
    for (const cmnRectInt& part : parts)
        for (int32_t y = part.y0; y < part.y1; ++y)
            rows.setRow(y, part.x0, part.x1);
}

// ------------------------------------------------------------------------------------------ rows

xamlTileRows::xamlTileRows(pntBitmap& pixels, pntBitmap& coverage) {
    // The planes of both bitmaps go into one list, so that a single copy moves colour and coverage
    // together. The addresses are read once, after beginWrite: the bitmaps must keep their memory
    // in place for as long as these rows are used.
    for (pntBitmap* bitmap : {&pixels, &coverage}) {
        bitmap->beginWrite();
        for (uint32_t i = 0; i < bitmap->planeCount(); ++i)
            planes_[count_++] = {bitmap->planes[i].data, bitmap->planes[i].stride,
                                 bitmap->format->planes[i].storedBits()};
    }
}

// Places are counted from the top left of each bitmap, not on the page. Both sides need the same
// planes in the same order, since the pixel size is taken from the receiving one.
void xamlTileRows::copy(const xamlTileRows& from, int32_t fromX, int32_t fromY, int32_t x,
                        int32_t y, int32_t count) {
    for (uint32_t i = 0; i < count_; ++i) {
        const Plane &source = from.planes_[i], &own = planes_[i];
        const int64_t bits = own.bits;
        // Offsets are in bits because a mask's pixels may be smaller than a byte: pixel 10 begins
        // at bit 240 in a plane of 24 bits, but at bit 10, inside a byte, in one of 1 bit.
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

// True tells the caller to render: both bitmaps are then locked and cleared. False means that they
// still hold what was rendered before. Either way unlock has to follow.
bool xamlTile::lock() {
    pixels_.lock();
    coverage_.lock();
    if (isRendered_)
        return false;
    cmnMeter::charge(cmnCost::filledBytes, pixels_.size() + coverage_.size());
    pixels_.clear();
    coverage_.clear();
    isRendered_ = true;
    return true;
}

// Leaves isRendered_ as it is, so that the next lock can do without rendering.
void xamlTile::unlock() {
    pixels_.unlock();
    coverage_.unlock();
}

// Widens what a slanted tile has painted by copying its outermost pixels outwards, with their
// coverage. A span holds the columns of a row that are filled so far, counted from the left of the
// part, and grows with each copy.
void xamlTile::repeatEdges(const xamlTiler& tiler) {
    using Span = xamlTiler::Span;
    xamlTileRows rows(pixels_, coverage_);
    const int32_t width = part.x1 - part.x0, height = part.y1 - part.y0;
    std::vector<Span> spans;
    for (int32_t y = part.y0; y < part.y1; ++y)
        spans.push_back(tiler.innerSpan(part.x0, y, width));
    cmnMeter::charge(cmnCost::tileRow, 8 * spans.size());
    const auto sideways = [&](bool steep) {
        for (int32_t y = 0; y < height; ++y) {
            Span& span = spans[static_cast<size_t>(y)];
            if (span.isEmpty())
                continue;
            // A span from 5 to 9 has its last pixel in column 8. Pixel 5 goes to column 4 and
            // pixel 8 to column 9, which makes it 4 to 10. At the border of the part it stays.
            if (span.steepStart == steep && span.start > 0) {
                rows.copy(rows, span.start, y, span.start - 1, y, 1);
                --span.start;
            }
            if (span.steepEnd == steep && span.end < width) {
                rows.copy(rows, span.end - 1, y, span.end, y, 1);
                ++span.end;
            }
        }
    };
    const auto upAndDown = [&] {
        // Rows take only what their neighbours had before this step. Otherwise a row just filled
        // would hand its pixels on to the next, and one step would run down the whole part.
        const std::vector<Span> before = spans;
        for (int32_t y = 0; y < height; ++y) {
            Span& own = spans[static_cast<size_t>(y)];
            for (const int32_t from : {y - 1, y + 1}) {
                const Span other =
                    from < 0 || from >= height ? Span{} : before[static_cast<size_t>(from)];
                const auto take = [&](int32_t x0, int32_t x1) {
                    if (x0 < x1)
                        rows.copy(rows, x0, from, x0, y, x1 - x0);
                };
                if (other.isEmpty())
                    continue;
                // A row that the tile doesn't reach takes over the neighbour's span whole,
                // including which of its ends are steep.
                if (own.isEmpty()) {
                    take(other.start, other.end);
                    own = other;
                    continue;
                }
                // Only what sticks out on either side is taken, and own pixels stay. With 10 to 20
                // here and 8 to 23 there, columns 8 to 10 and 20 to 23 are copied, and the span
                // becomes 8 to 23.
                take(other.start, std::min(other.end, own.start));
                take(std::max(other.start, own.end), other.end);
                own.start = std::min(own.start, other.start);
                own.end = std::max(own.end, other.end);
            }
        }
    };
    // Across each edge, so that rows and columns go on: a flat one may have long steps.
    for (int distance = 0; distance < 2; ++distance) {
        sideways(true);
        upAndDown();
        sideways(false);
    }
}

// --------------------------------------------------------------------------------------- drawing

const pntFormat_t& xamlTiledBrush::_renderFormat(const pntFormat_t& target,
                                                 const pntColorMgr& colors, bool tagged) {
    // The members are references, so what is returned is the colour manager's own format and
    // outlives this table.
    const struct {
        const pntFormat_t& band;
        const pntFormat_t& plain;
        const pntFormat_t& tagged;
    } devices[] = {
        {colors.bandFormat, colors.deviceFormat, colors.deviceFormatTagged},
        {colors.bandGrayFormat, colors.deviceGrayFormat, colors.deviceGrayFormatTagged},
    };
    for (const auto& device : devices) {
        // If the plain device format has pixels smaller than a byte, the target isn't matched here
        // and falls through to the formats below.
        if ((target.id == device.band.id || target.id == device.plain.id ||
             target.id == device.tagged.id) &&
            pntFormatHasBytePlanes(device.plain))
            return tagged && target.id != device.plain.id ? device.tagged : device.plain;
    }
    // Comes before the question for alpha, so that a target of alpha alone keeps its format,
    // tagged or not.
    if (target.id == pntFormatAlpha8 || target.id == pntFormatAlpha16)
        return target;
    if (target.hasAlpha())
        return tagged ? colors.workAlphaFormatTagged : colors.workAlphaFormat;
    return tagged ? colors.workFormatTagged : colors.workFormat;
}

xamlTileSheet::xamlTileSheet(const xamlBrushJob& job, const pntFormat_t& format)
    : job_(job), pixels_(format, job.rect, job.walker), painted_(*job.walker.maskFormat, job.rect) {
    // The sheet starts with an empty mask. Only pixels whose coverage is copied in from a tile
    // will count when it is painted.
    cmnMeter::charge(cmnCost::maskPixels, cmnRectArea(job.rect));
    painted_.alloc();
    painted_.clear();
    // Must come last, as it takes the addresses of both bitmaps' memory.
    rows_.emplace(pixels_, painted_);
}

void xamlTileSheet::copy(const xamlTileInUse& from, const cmnRectInt& box,
                         const cmnRectInt& pixels) {
    // The bytes are copied as they are, so the sheet must take over whether they are
    // premultiplied. Once set, the flag holds for all of it.
    pixels_.planes[0].flags |= from.tile.pixels().planes[0].flags & pntPlanePremultiplied;
    const cmnRectInt &part = from.tile.part, &rect = job_.rect;
    cmnMeter::charge(cmnCost::tileRow, static_cast<uint64_t>(pixels.y1 - pixels.y0));
    cmnMeter::charge(cmnCost::tilePixels, cmnRectArea(pixels));
    // From the page to the tile's corner, then to where its bitmap begins. With a box at 100 and a
    // part that begins at -2, page column 100 is column 2 of the tile; in a sheet that begins at
    // 90 it is column 10.
    for (int32_t y = pixels.y0; y < pixels.y1; ++y)
        rows_->copy(from.rows(), pixels.x0 - box.x0 - part.x0, y - box.y0 - part.y0,
                    pixels.x0 - rect.x0, y - rect.y0, pixels.x1 - pixels.x0);
}

xamlTiler xamlTiledBrush::tiler() const {
    return {transformUnder({}), viewport_, tileMode_};
}

xamlTile& xamlTiledBrush::keptTile(uint32_t number, const pntFormat_t& format,
                                   const cmnRectInt& part, xamlStDraw& walker) {
    std::unique_ptr<xamlTile>& tile = tiles_[number];
    // Replacing a tile destroys the old one, so nobody may have it in use at that time.
    if (!tile || tile->format().id != format.id || tile->part != part)
        tile = std::make_unique<xamlTile>(format, *walker.maskFormat, part, walker.manager);
    return *tile;
}

void xamlTiledBrush::drawTiles(const xamlBrushJob& job, const xamlTiler& tiler,
                               const pntFormat_t& format, bool whole) {
    xamlTileSheet sheet(job, format);
    const bool isUpright = tiler.isUpright();
    // As many pixels as repeatEdges makes rounds, each of which goes one further out.
    const int32_t around = isUpright ? 0 : 2;  // of repeated edges
    // Relative to the tile's corner, so that tiles of equal size compare equal wherever they lie.
    // A slanted box of 100 by 50 gives -2, -2, 102, 52.
    const auto fromCorner = [around](const cmnRectInt& box, const cmnRectInt& pixels) {
        return cmnRectInt{pixels.x0 - box.x0 - around, pixels.y0 - box.y0 - around,
                          pixels.x1 - box.x0 + around, pixels.y1 - box.y0 + around};
    };
    using InUse = std::optional<xamlTileInUse>;
    const auto use = [&](InUse& out, xamlTile& tile, const xamlTiler::Part& of) {
        out.emplace(tile, [&] {
            const cmnRectInt block = fromCorner(of.box, of.box);
            renderTile(job, tiler.flips(of.cell), isUpright ? &block : nullptr, tile.part,
                       tile.pixels(), tile.coverage());
            if (!isUpright)
                tile.repeatEdges(tiler);
        });
    };
    if (whole) {
        InUse inUse[keptTiles];
        tiler.eachPart(job.rect, [&](const xamlTiler::Part& part) {
            const cmnRectInt all = fromCorner(part.box, part.box);
            // Flips and odd sizes choose the slot: an unflipped tile of 101 by 50 gets 4, one of
            // 100 by 50 gets 0. Where rounding makes neighbours differ by a pixel, they don't push
            // each other out.
            const uint32_t number = tiler.flips(part.cell) | (all.x1 & 1) << 2 | (all.y1 & 1) << 3;
            InUse& tile = inUse[number];
            if (!tile || tile->tile.part != all) {
                // Lets go of the old tile before keptTile may destroy it.
                tile.reset();
                use(tile, keptTile(number, format, all, job.walker), part);
            }
            sheet.copy(*tile, part.box, part.pixels);
            if (isUpright && cmnRectArea(all) > kLockedPixelsMax)
                tile.reset();
        });
    } else {
        tiler.eachVisible(job.rect, [&](const xamlTiler::Visible& visible) {
            const cmnRectInt& box = visible.all.box;
            // Only the visible pixels and their border get memory, and the tile is gone after its
            // parts are copied.
            xamlTile tile(format, *job.walker.maskFormat, fromCorner(box, visible.all.pixels),
                          job.walker.manager);
            // Declared after the tile, so that it is destroyed before it.
            InUse inUse;
            use(inUse, tile, visible.all);
            for (const cmnRectInt& part : visible.parts)
                sheet.copy(*inUse, box, part);
        });
    }
    // Once, after all copies: coverage and opacity are applied to the sheet as a whole, not tile
    // by tile.
    sheet.paint();
}
