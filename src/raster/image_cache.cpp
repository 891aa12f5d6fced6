#include "raster/image_cache.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <cstring>

#include "raster/color_encode.h"
#include "raster/color_manager.h"

namespace {

constexpr uint8_t kTilePriority = 48;

bool isClose(float a, float b) {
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
        if (plane.isUniform())
            continue;
        const uint32_t bits = pixels.format->planes[i].storedBits();
        const auto row = [&](int32_t y) {
            return plane.data + static_cast<uint64_t>(y) * plane.stride;
        };
        for (int32_t y = first; y <= last; ++y) {
            const pntSpan_t span = spans[static_cast<size_t>(y)];
            if (span.isEmpty())
                continue;
            if (edges.left && span.start > 0)
                pntCopyPixelInRow(row(y), bits, span.start, span.start - 1);
            if (edges.right && span.end < width)
                pntCopyPixelInRow(row(y), bits, span.end - 1, span.end);
        }
        if (up)
            std::memcpy(row(first - 1), row(first), plane.stride);
        if (down)
            std::memcpy(row(last + 1), row(last), plane.stride);
    }
    for (pntSpan_t& span : spans) {
        if (span.isEmpty())
            continue;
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
    references_ = 0;
}

bool pntImageTransformedCached::matches(const Request& request) const {
    const pntImagePlacement &own = request_.placement, &other = request.placement;
    const cmnMatrix &a = own.transform, &b = other.transform;
    const auto linear = [](const cmnMatrix& m) {
        return m.identity ? std::array{1.0f, 0.0f, 0.0f, 1.0f}
                          : std::array{m.m11, m.m12, m.m21, m.m22};
    };
    return request_.part == request.part && request_.edges == request.edges &&
           own.profile == other.profile && device_ == image_.colors().profileDev() &&
           linear(a) == linear(b) && pntRectNearlyEqual(own.viewbox, other.viewbox) &&
           isClose(cmnRectWidth(own.viewport), cmnRectWidth(other.viewport)) &&
           isClose(cmnRectHeight(own.viewport), cmnRectHeight(other.viewport)) &&
           pntFormatEquals(request_.format, request.format);
}

void pntImageTransformedCached::use(pntDrawContext& context, uint32_t hints) {
    if (!isRendered_)
        render(context, hints);
    if (!isUsed()) {
        moveTo(0, 0);
        if (target_)
            target_->lock();
    }
    isRendered_ = true;
    ++references_;
}

void pntImageTransformedCached::release() noexcept {
    if (--references_ != 0)
        return;
    // A tile that is cut in both directions is hardly asked for again.
    if (request_.edges.any() && isSpanning_) {
        if (target_)
            target_->unlock();
        return;
    }
    std::erase_if(image_.transformed_, [this](const auto& copy) { return copy.get() == this; });
}

void pntImageTransformedCached::setPriority(uint32_t priorityClass) {
    if (target_)
        target_->setPriority(priorityClass);
}

void pntImageTransformedCached::memoryReleased(pntMemBlk&) {
    isRendered_ = false;
}

std::unique_ptr<pntBitmap> pntImageTransformedCached::makeTarget(const pntFormat_t& format,
                                                                 uint32_t width, uint32_t height) {
    if (!request_.edges.any() || !isSpanning_)
        return pntImageTransformed::makeTarget(format, width, height);
    auto target = std::make_unique<pntBitmapManaged>(format, width, height, *this, kTilePriority);
    target->lock();
    return target;
}

cmnRef<pntImageTransformed> pntImage::getTransformedCached(
    const pntImagePlacement& placement, const pntFormat_t& format, const cmnRectInt& part,
    const pntTileEdges& edges, uint32_t hints, pntDrawContext& context) {
    nativeFormat();  // drops the copies that are void with the last page's profiles
    const pntImageTransformed::Request request{placement, format, part, true, edges};
    std::erase_if(transformed_, [](const auto& copy) { return copy->isVoid(); });
    const auto found =
        std::find_if(transformed_.begin(), transformed_.end(),
                     [&](const auto& copy) { return edges.any() && copy->matches(request); });
    if (found != transformed_.end()) {
        (*found)->use(context, hints);
        return cmnRef<pntImageTransformed>::adopt(found->get());
    }
    auto copy = std::make_unique<pntImageTransformedCached>(*this, request);
    copy->use(context, hints);
    transformed_.push_back(std::move(copy));
    return cmnRef<pntImageTransformed>::adopt(transformed_.back().get());
}
