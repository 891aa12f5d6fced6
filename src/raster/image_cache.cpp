/*
 * Keeps transformed pieces of an image for brushes that repeat them, and widens what such a piece
 * covers by a pixel where its edges ask for that. getTransformedCached() looks for a tile by hash
 * and then by a full comparison, makes one if there is none, and hands it out with a reference.
 * use() and release() count these references: the pixels are locked while there are some, and may
 * be taken back by the memory budget afterwards. A tile that lost its pixels stays in the list and
 * is rendered again at its next use.
 */
#include "raster/image_cache.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cfloat>
#include <cmath>
#include <cstring>

#include "raster/color_encode.h"
#include "raster/color_manager.h"

namespace {

constexpr uint8_t kTilePriority = 48;
constexpr uint32_t kMostTiles = 64;  // of an image, besides those in use

// The part of a transform that counts for a tile.
std::array<float, 4> linearOf(const cmnMatrix& m) {
    // The offset is left out, as a tile is counted from its own origin. An identity matrix is
    // known by its flag, so its elements are not read.
    return m.identity ? std::array{1.0f, 0.0f, 0.0f, 1.0f} : std::array{m.m11, m.m12, m.m21, m.m22};
}

bool isClose(float a, float b) {
    // The bound is absolute, not relative: where both values are 1 or more, only equal ones pass.
    return std::fabs(a - b) < FLT_EPSILON;
}
bool pntRectNearlyEqual(const cmnRect& a, const cmnRect& b) {
    return isClose(a.x0, b.x0) && isClose(a.y0, b.y0) && isClose(a.x1, b.x1) && isClose(a.y1, b.y1);
}

void pntCopyPixelInRow(uint8_t* row, uint32_t bits, int32_t from, int32_t to) {
    if (bits >= 8) {
        std::memcpy(row + static_cast<int64_t>(to) * bits / 8,
                    row + static_cast<int64_t>(from) * bits / 8, bits / 8);
        return;
    }
    // Pixels begin at the high end of a byte: with 2 bits, pixel 5 is in byte 1, shifted by 4.
    const auto shift = [bits](int32_t x) {
        return 8 - bits - (static_cast<uint32_t>(x) * bits & 7);
    };
    const uint32_t mask = (1u << bits) - 1;
    const uint32_t pixel = row[static_cast<uint32_t>(from) * bits / 8] >> shift(from) & mask;
    uint8_t& byte = row[static_cast<uint32_t>(to) * bits / 8];
    byte = static_cast<uint8_t>((byte & ~(mask << shift(to))) | pixel << shift(to));
}

}  // namespace

void pntExtendCoveredSpans(pntBitmap& pixels, pntSpans& spans, const pntTileEdges& edges) {
    const auto width = static_cast<int32_t>(pixels.width);
    const auto rows = static_cast<int32_t>(spans.size());
    // If no row is covered these values stay, so that neither `up` nor `down` holds and the loops
    // over rows don't run.
    int32_t first = rows, last = -1;
    for (int32_t y = 0; y < rows; ++y) {
        if (!spans[static_cast<size_t>(y)].isEmpty()) {
            first = std::min(first, y);
            last = y;
        }
    }
    const bool up = edges.top && first > 0 && first < rows;
    const bool down = edges.bottom && last >= 0 && last + 1 < rows;
    for (uint32_t i = 0; i < pixels.planeCount(); ++i) {
        const pntPlane_t& plane = pixels.planes[i];
        // All its pixels are the same already, so there is nothing to copy.
        if (plane.isUniform())
            continue;
        const uint32_t bits = pixels.format->planes[i].storedBits();
        const auto row = [&](int32_t y) {
            return plane.data + static_cast<uint64_t>(y) * plane.stride;
        };
        // The spans must keep their old ends until all planes are done, since each plane finds its
        // outermost pixels by them.
        for (int32_t y = first; y <= last; ++y) {
            const pntSpan_t span = spans[static_cast<size_t>(y)];
            if (span.isEmpty())
                continue;
            if (edges.left && span.start > 0)
                pntCopyPixelInRow(row(y), bits, span.start, span.start - 1);
            if (edges.right && span.end < width)
                pntCopyPixelInRow(row(y), bits, span.end - 1, span.end);
        }
        // After the sides, so that the copied row brings its widened ends along and the corners
        // are filled too.
        if (up)
            std::memcpy(row(first - 1), row(first), plane.stride);
        if (down)
            std::memcpy(row(last + 1), row(last), plane.stride);
    }
    for (pntSpan_t& span : spans) {
        if (span.isEmpty())
            continue;
        // Takes or adds one only where the bitmap has room: in a width of 10, a span from 2 to 10
        // becomes 1 to 10.
        span.start -= edges.left && span.start > 0;
        span.end += edges.right && span.end < width;
    }
    if (up)
        spans[static_cast<size_t>(first - 1)] = spans[static_cast<size_t>(first)];
    if (down)
        spans[static_cast<size_t>(last + 1)] = spans[static_cast<size_t>(last)];
}

// ----------------------------------------------------------------------------------------- tiles

pntImageTransformedCached::pntImageTransformedCached(pntImage& image, const Request& request)
    : pntMemUser(image.manager),
      pntImageTransformed(image, request),
      device_(image.colors().profileDev()) {
    // Each use() adds a reference, the first one included, so the count starts at none.
    references_ = 0;
}

// Of the viewport only the size matters, since its place doesn't change the tile. A change of the
// device's profile makes older tiles unfit.
bool pntImageTransformedCached::matches(const Request& request) const {
    const pntImagePlacement &own = request_.placement, &other = request.placement;
    return request_.part == request.part && request_.edges == request.edges &&
           own.profile == other.profile && device_ == image_.colors().profileDev() &&
           linearOf(own.transform) == linearOf(other.transform) &&
           pntRectNearlyEqual(own.viewbox, other.viewbox) &&
           isClose(cmnRectWidth(own.viewport), cmnRectWidth(other.viewport)) &&
           isClose(cmnRectHeight(own.viewport), cmnRectHeight(other.viewport)) &&
           pntFormatEquals(request_.format, request.format);
}

// Of what must be exactly equal.
uint32_t pntImageTransformedCached::hashOf(const Request& request) {
    // Viewbox and viewport are left out because matches() allows them small differences: tiles
    // that match must have the same hash, or they would not be found.
    uint32_t hash = 0;
    const auto add = [&hash](uint32_t value) { hash = (std::rotl(hash, 5) ^ value) * 0x9E3779B1; };
    for (const float value : linearOf(request.placement.transform))
        add(std::bit_cast<uint32_t>(value + 0.0f));  // -0 equals 0
    const cmnRectInt& part = request.part;
    for (const int32_t edge : {part.x0, part.y0, part.x1, part.y1})
        add(static_cast<uint32_t>(edge));
    return hash;
}

void pntImageTransformedCached::use(pntDrawContext& context, uint32_t hints) {
    if (!isRendered_)
        render(context, hints);
    if (!isUsed()) {
        // The last user may have left the tile at another place.
        moveTo(0, 0);
        if (target_)
            target_->lock();
    }
    // Not reached when rendering throws, so the tile then counts as neither rendered nor used.
    isRendered_ = true;
    ++references_;
}

void pntImageTransformedCached::release() noexcept {
    if (--references_ != 0)
        return;
    // A tile outside the list has no other owner and deletes itself. One that is kept only unlocks
    // its pixels, so that the budget can have them.
    if (!isKept())
        delete this;
    else if (target_)
        target_->unlock();
}

void pntImageTransformedCached::memoryReleased(pntMemBlk&) {
    // The tile itself remains, and the next use() renders it again.
    isRendered_ = false;
}

std::unique_ptr<pntBitmap> pntImageTransformedCached::makeTarget(const pntFormat_t& format,
                                                                 uint32_t width, uint32_t height) {
    if (!isKept())
        return pntImageTransformed::makeTarget(format, width, height);
    auto target = std::make_unique<pntBitmapManaged>(format, width, height, *this, kTilePriority);
    target->lock();
    return target;
}

// Those that were not used for longest go first, up to one that is in use.
void pntImage::dropTiles(uint32_t most) {
    // Stops at the first tile in use, even if unused ones follow it, so more than `most` may
    // remain.
    while (tiles_.count() > most && !tiles_.oldest()->isUsed())
        tiles_.dropOldest();
}

cmnRef<pntImageTransformed> pntImage::getTransformedCached(
    const pntImagePlacement& placement, const pntFormat_t& format, const cmnRectInt& part,
    const pntTileEdges& edges, uint32_t hints, pntDrawContext& context) {
    nativeFormat();  // drops the tiles that are void with the last page's profiles
    const pntImageTransformed::Request request{placement, format, part, true, edges};
    if (!edges.any()) {
        const auto tile =
            cmnRef<pntImageTransformed>::adopt(new pntImageTransformed(*this, request));
        tile->render(context, hints);
        return tile;
    }
    const uint32_t hash = pntImageTransformedCached::hashOf(request);
    const auto matches = [&](const auto& tile) { return tile->matches(request); };
    if (const auto* found = tiles_.find(hash, matches)) {
        (*found)->use(context, hints);
        return cmnRef<pntImageTransformed>::adopt(found->get());
    }
    auto made = std::make_unique<pntImageTransformedCached>(*this, request);
    made->use(context, hints);
    pntImageTransformedCached* const tile = made.get();
    if (tile->isKept()) {
        // Makes room for one more. The new tile is not in the list yet and can't be dropped by
        // this.
        dropTiles(kMostTiles - 1);
        tiles_.add(hash, std::move(made));
    } else {
        // Gives up ownership without deleting: the tile's own release() does that with the last
        // reference.
        made.release();
    }
    return cmnRef<pntImageTransformed>::adopt(tile);
}
