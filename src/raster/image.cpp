// The decoded pixels of an image are one managed bitmap. It holds the whole image when the memory
// budget has room for that; otherwise a window, which moves down the image as bands are drawn.
// Decoders give rows from top to bottom, and only as many are decoded as were asked for. A window
// that moves down keeps the rows that it still shows.

#include "raster/image.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "bitmap/palette.h"
#include "foundation/failure.h"
#include "raster/color_manager.h"
#include "raster/image_cache.h"
#include "raster/image_converted.h"
#include "raster/resample.h"

namespace {

// What is given up first has the highest number; see also setPriorities().
constexpr uint8_t kNativePriority = 112;

}  // namespace

pntImage::pntImage(const char16_t* name, uint32_t kind, opcPackage* package, pntColorMgr& colors,
                   cmnStream* data)
    : xpsImage(name, kind, package, data), pntMemUser(colors.manager), colors_(colors) {}

pntImage::~pntImage() = default;

// ---------------------------------------------------------------------------------------- life

void pntImage::setPriorities(uint32_t native, uint32_t converted, uint32_t transformed) {
    if (native_)
        native_->setPriority(native);
    for (const auto& copy : converted_)
        copy->setPriority(converted);
    for (const auto& copy : transformed_)
        copy->setPriority(transformed);
}

uint32_t pntImage::addRef(uint32_t n) {
    const uint32_t references = xpsImage::addRef(n);
    if (references == n)
        setPriorities(256, 0, 256);
    return references;
}

uint32_t pntImage::release(uint32_t n) {
    const uint32_t left = xpsImage::release(n);
    if (left == 0)
        setPriorities(512, 512, 512);
    return left;
}

void pntImage::discardNow() {
    std::erase_if(transformed_, [](const auto& copy) { return !copy->isUsed(); });
    converted_.clear();
    native_.reset();
    decodedFrom_ = decodedTo_ = 0;
}

void pntImage::memoryReleased(pntMemBlk&) {
    decodedFrom_ = decodedTo_ = 0;
}

// ------------------------------------------------------------------------------------- viewbox

bool pntImage::viewboxPixels(const cmnRect& viewbox, cmnRect& pixels, cmnRect& inside) {
    const xpsImageInfo& info = readInfo();
    const auto width = static_cast<float>(info.width), height = static_cast<float>(info.height);
    const float scaleX = info.xRes / 96, scaleY = info.yRes / 96;
    pixels = {viewbox.x0 * scaleX, viewbox.y0 * scaleY, viewbox.x1 * scaleX, viewbox.y1 * scaleY};

    // Viewboxes are written with a few decimals. Those that almost end at the image's edge mean it.
    const auto snap = [](float& edge, float size) {
        for (const float to : {0.0f, size})
            if (std::fabs(edge - to) < 1.0f / 16)
                edge = to;
    };
    snap(pixels.x0, width);
    snap(pixels.y0, height);
    snap(pixels.x1, width);
    snap(pixels.y1, height);
    inside = cmnRectIntersectTo(pixels, {0, 0, width, height});
    return inside == pixels;
}

cmnRectInt pntImage::wholePixels(const cmnRect& inside) {
    const xpsImageInfo& info = readInfo();
    const auto range = [](float from, float to, uint32_t size, int32_t& first, int32_t& end) {
        first = std::clamp(cmnRoundToInt(from), 0, static_cast<int32_t>(size) - 1);
        end = std::clamp(cmnRoundToInt(to), first + 1, static_cast<int32_t>(size));
    };
    cmnRectInt pixels;
    range(inside.x0, inside.x1, info.width, pixels.x0, pixels.x1);
    range(inside.y0, inside.y1, info.height, pixels.y0, pixels.y1);
    return pixels;
}

// -------------------------------------------------------------------------------------- pixels

bool pntImage::isPremultiplied() {
    return readInfo().format.has(xpsPixelPremultiplied) &&
           nativeFormat().planes[0].flags & pntPlaneAlpha;
}

uint64_t pntImage::bytesOf(const cmnRectInt& rect) const {
    uint64_t row = 0;
    for (uint32_t i = 0; i < nativeFormat_.planeCount; ++i)
        row += nativeFormat_.planes[i].strideOf(static_cast<uint64_t>(rect.x1 - rect.x0));
    return row * static_cast<uint64_t>(rect.y1 - rect.y0);
}

// What to decode when a region is asked for: all when there is room, or when it is most of the
// image anyway. Otherwise a window that reaches further where the next regions will be.
cmnRectInt pntImage::windowFor(const cmnRectInt& region) const {
    const uint64_t own = native_ ? native_->size() : 0;
    const uint64_t room = std::min(manager.limit(), manager.available() + own);
    const uint64_t all = bytesOf(whole_);
    if (all <= room || bytesOf(region) > all / 2)
        return whole_;

    cmnRectInt window = region;
    const auto side = static_cast<int64_t>(whole_.x1);
    const int64_t columns = region.x1 - region.x0, rows = region.y1 - region.y0;
    const auto pixels = static_cast<int64_t>(static_cast<double>(room / 4 * 3) /
                                             static_cast<double>(all) * side * whole_.y1);
    if (rows * side <= std::max(pixels, 2 * rows * columns)) {
        // Whole rows: decoders make them anyway, and can go on below.
        const int64_t spare = std::clamp<int64_t>(pixels / side - rows, 0, rows / 4);
        window = {0, region.y0, whole_.x1,
                  static_cast<int32_t>(std::min<int64_t>(region.y1 + spare, whole_.y1))};
    } else if (const int64_t spare = pixels / rows - columns; spare > 0) {
        // A turned image is drawn column by column, from either side.
        const bool toRight =
            native_ ? region.x1 > native_->rect().x1 : region.x0 < side - region.x1;
        if (toRight)
            window.x1 = static_cast<int32_t>(std::min(region.x1 + spare, side));
        else
            window.x0 = static_cast<int32_t>(std::max<int64_t>(region.x0 - spare, 0));
    }
    return window;
}

// Whether the window can go down to a region, which it then holds.
bool pntImage::canMoveTo(const cmnRectInt& region) const {
    const cmnRectInt own = native_->rect();
    return own.x0 <= region.x0 && own.x1 >= region.x1 && own.y0 < region.y0 &&
           own.y1 - own.y0 >= region.y1 - region.y0;
}

pntLockedBitmap pntImage::loadNative(const cmnRectInt& region) {
    deriveFormat();
    if (native_ && !cmnRectHolds(native_->rect(), region) && canMoveTo(region)) {
        moveWindow(region.y0);
    } else if (!native_ || !cmnRectHolds(native_->rect(), region)) {
        const cmnRectInt window = windowFor(region);
        native_.reset();
        decodedFrom_ = decodedTo_ = 0;
        native_ = std::make_unique<pntBitmapManaged>(nativeFormat_, window, *this, kNativePriority);
    }
    native_->lock();
    pntLockedBitmap pixels(native_.get());
    // Decoders only go down.
    if (decodedFrom_ == decodedTo_ || region.y0 < decodedFrom_) {
        decodedFrom_ = decodedTo_ = region.y0;
        native_->beginWrite();
    }
    if (region.y1 > decodedTo_)
        decodeRows(region.y1);
    return pixels;
}

// Puts the window further down, but not beyond the image's end, with the rows that it still shows.
void pntImage::moveWindow(int32_t top) {
    const auto height = static_cast<int32_t>(native_->height);
    const int32_t to = std::min(top, whole_.y1 - height);
    const int32_t first = std::max(decodedFrom_, to), kept = std::max(decodedTo_ - first, 0);
    for (uint32_t i = 0; kept && i < native_->planeCount(); ++i) {
        const pntPlane_t& plane = native_->planes[i];
        std::memmove(plane.data + static_cast<uint64_t>(first - to) * plane.stride,
                     plane.data + static_cast<uint64_t>(first - native_->y) * plane.stride,
                     static_cast<uint64_t>(kept) * plane.stride);
    }
    native_->y = to;
    decodedFrom_ = first;
    decodedTo_ = first + kept;
}

// Decodes the next rows of the native bitmap, up to one of the image.
void pntImage::decodeRows(int32_t end) {
    const cmnRectInt rect = native_->rect();
    const int32_t first = decodedTo_ - rect.y0, last = end - rect.y0;
    const auto rowsOf = [&](const pntPlane_t& plane) {
        return xpsImageRows{plane.data + static_cast<uint64_t>(first) * plane.stride,
                            static_cast<uint64_t>(last - first) * plane.stride, plane.stride};
    };
    pntPlane_t& colour = native_->planes[0];
    colour.palette = palette_.get();
    if (!decode({rect.x0, decodedTo_, rect.x1, end}, rowsOf(colour),
                native_->planeCount() > 1 ? rowsOf(native_->planes[1]) : xpsImageRows{})) {
        decodedTo_ = decodedFrom_;
        cmnErrorLog::Add(7, 6, cmnRecordAndThrow, "pntImage::loadNative", "decode failed; uri: %ls",
                         name());
    }
    decodedTo_ = end;
    if (!isPremultiplied())
        return;
    colour.flags |= pntPlanePremultiplied;
    pntLimitToAlpha(nativeFormat_.planes[0], colour, first, last);
}

// ------------------------------------------------------------------------------- transparency

bool pntImage::isAlpha() {
    if (!isAlphaTested_ && xpsImage::isAlpha())
        testAlpha();
    isAlphaTested_ = true;
    return isPartlyTransparent_;
}

// Looks at all rows, in the native bitmap when the image fits there and else in one row's memory.
void pntImage::testAlpha() {
    deriveFormat();
    if (!nativeFormat_.hasAlpha())
        return;
    if (readInfo().format.has(xpsPixelAlphaMask)) {
        isOpaque_ = false;
        return;
    }
    const uint32_t index = nativeFormat_.planes[0].flags & pntPlaneAlpha ? 0 : 1;
    if ((native_ && native_->rect() == whole_) || windowFor({0, 0, 1, 1}) == whole_) {
        const pntLockedBitmap pixels = loadNative(whole_);
        isPartlyTransparent_ =
            !pixels->planes[index].scanAlpha(nativeFormat_.planes[index], isOpaque_);
        return;
    }

    struct RowCheck : xpsAlphaCheck {
        RowCheck(const pntFormat_t& format, const cmnRectInt& row, uint32_t index)
            : pixels(format, row), index(index) {
            pixels.alloc();
            pixels.beginWrite();
        }
        xpsImageRows rows(uint32_t plane) {
            if (plane >= pixels.planeCount())
                return {};
            return {pixels.planes[plane].data, pixels.planes[plane].stride, 0};
        }
        bool row(uint32_t) override {
            bool rowOpaque = true;
            twoLevel = pixels.planes[index].scanAlpha(pixels.format->planes[index], rowOpaque);
            opaque = opaque && rowOpaque;
            return twoLevel;
        }
        pntBitmapFeral pixels;
        const uint32_t index;
    } check(nativeFormat_, {0, 0, whole_.x1, 1}, index);
    if (!decodeForAlphaCheck(check.rows(0), check, check.rows(1)))
        cmnErrorLog::Add(7, 6, cmnRecordAndThrow, "pntImage::isAlpha", "Failed to decode scans");
    isPartlyTransparent_ = !check.twoLevel;
    isOpaque_ = check.opaque;
}

// -------------------------------------------------------------------------------------- average

// In strips, so that the size of the image doesn't matter.
void pntImage::averageOf(const cmnRectInt& rect, pntColor_t& color) {
    pntFormat_t format = nativeFormat_;
    if (palette_) {
        // The colours, and the transparency beside them.
        pntPlaneFormat_t& plane = format.planes[0];
        plane.flags = pntPlaneWhiteOnes;
        plane.channels = std::max<uint8_t>((*palette_)[0].channels, 1);
        plane.bits = static_cast<uint16_t>(8 * plane.channels);
    } else {
        pntBitmap::workingFormat(nativeFormat_, format);
    }
    const auto rows = static_cast<int32_t>(
        std::clamp<uint64_t>((1 << 20) / (bytesOf({rect.x0, 0, rect.x1, 1}) + 1), 1, 4096));
    double sums[8] = {}, alpha = 0;
    for (int32_t y = rect.y0; y < rect.y1; y += rows) {
        const cmnRectInt strip{rect.x0, y, rect.x1, std::min(y + rows, rect.y1)};
        const pntLockedBitmap pixels = loadNative(strip);
        const pntBitmapStatic native(*pixels, strip);
        pntBitmapFeral plain(format, strip), mask(colors_.maskFormat, strip);
        plain.alloc();
        native.convertInto(plain);
        mask.planes[0].setBlack();
        plain.averageColor(color, mask);
        const double share = static_cast<double>(strip.y1 - strip.y0) / (rect.y1 - rect.y0);
        for (uint32_t c = 0; c < std::min<uint32_t>(color.channels, 8); ++c)
            sums[c] +=
                share * (color.flags & pntColor16Bit ? color.samples16[c] : color.samples[c]);
        alpha += share * color.alpha;
    }
    constexpr double kRounding = 1e-6;  // what the shares miss of 1
    for (uint32_t c = 0; c < std::min<uint32_t>(color.channels, 8); ++c) {
        if (color.flags & pntColor16Bit)
            color.samples16[c] = static_cast<uint16_t>(sums[c] + kRounding);
        else
            color.samples[c] = static_cast<uint8_t>(sums[c] + kRounding);
    }
    color.alpha = static_cast<float>(alpha);
}

bool pntImage::getAvgColor(xamlColor_t& color, const cmnRect& viewbox, xpsProfile* profile) try {
    cmnRect pixels, inside;
    viewboxPixels(viewbox, pixels, inside);
    nativeFormat();
    color.profile = profile ? profile : profile_ ? profile_ : defaultProfile();
    if (cmnRectIsEmpty(inside)) {
        color.value = {};
        color.value.channels = 3;
        color.value.flags = pntColor8Bit;
        color.value.alpha = 0;
        return true;
    }
    averageOf(wholePixels(inside), color.value);
    color.value.alpha *= cmnRectWidth(inside) * cmnRectHeight(inside) /
                         (cmnRectWidth(pixels) * cmnRectHeight(pixels));
    return true;
} catch (const cmnException&) {
    return false;  // an event already
} catch (const std::exception& failure) {
    cmnErrorLog::Add(8, 6, cmnRecord, "pntImage::getAvgColor",
                     "color conversion failed; Exception - %s", failure.what());
    return false;
}
