// Decoders give whole rows, from the top. Any row above their next one costs a new start, and all
// rows before it. Bands go through an upright image as its decoder does: the window moves down and
// keeps the rows that it still shows. They go up an image that lies upside down, and across the
// columns of one that lies on its side: there each window costs a start, and is best as large as
// can be.

#include "raster/image_window.h"

#include <algorithm>
#include <cstring>

#include "foundation/failure.h"
#include "foundation/meter.h"
#include "raster/resample.h"

namespace {

// What the budget takes first has the highest number. A decoder that holds a good part of it goes
// before anything else that is in use; a small one frees little and saves much.
constexpr uint32_t kLargeDecoderPriority = 511;
constexpr uint8_t kWholePriority = 112;
constexpr uint8_t kWindowPriority = 104;
constexpr uint8_t kSmallDecoderPriority = 32;
constexpr uint64_t kSmallDecodersInBudget = 16;

int32_t widthOf(const cmnRectInt& rect) {
    return rect.x1 - rect.x0;
}
int32_t heightOf(const cmnRectInt& rect) {
    return rect.y1 - rect.y0;
}

// The rows of a plane from one on.
xpsImageRows rowsOf(const pntPlane_t& plane, int32_t first) {
    return {plane.data + static_cast<uint64_t>(first) * plane.stride,
            static_cast<uint64_t>(plane.height - first) * plane.stride, plane.stride};
}

// Those of the alpha that comes apart.
xpsImageRows alphaOf(const pntBitmap& bitmap, int32_t first) {
    return bitmap.planeCount() > 1 ? rowsOf(bitmap.planes[1], first) : xpsImageRows{};
}

// The last rows of a bitmap become the first of one of the same width, which may be itself.
void keepRows(const pntBitmap& from, int32_t rows, pntBitmap& to) {
    for (uint32_t i = 0; i < to.planeCount(); ++i) {
        const xpsImageRows kept = rowsOf(from.planes[i], from.planes[i].height - rows);
        std::memmove(to.planes[i].data, kept.data, kept.size);
    }
}

}  // namespace

uint64_t pntBytesOf(const pntFormat_t& format, const cmnRectInt& rect) {
    uint64_t row = 0, bytes = 0;
    for (uint32_t i = 0; i < format.planeCount; ++i)
        row += format.planes[i].strideOf(static_cast<uint64_t>(widthOf(rect)));
    constexpr uint64_t kBeyondAnyMemory = uint64_t{1} << 60;
    return __builtin_mul_overflow(row, static_cast<uint64_t>(heightOf(rect)), &bytes)
               ? kBeyondAnyMemory
               : std::min(bytes, kBeyondAnyMemory);
}

// ---------------------------------------------------------------------------------------- life

pntImageWindow::pntImageWindow(pntImage& image, const pntFormat_t& format,
                               const cmnColorPalette* palette, uint32_t step)
    : pntMemUser(image.manager),
      image_(image),
      step_(static_cast<int32_t>(step)),
      format_(format),
      palette_(palette),
      whole_(image.allPixels(step)),
      decoder_(*this) {}

pntImageWindow::~pntImageWindow() {
    decoder_.unload();
}

void pntImageWindow::setUsed(bool used) {
    if (pixels_)
        pixels_->setPriority(used ? 256 : pntMemMgr::kUnusedPriority);
    if (!used)
        decoder_.unload();
    last_ = {};
    lostPixels_ = lostDecoder_ = false;
}

void pntImageWindow::memoryReleased(pntMemBlk& block) {
    if (&block == &decoder_) {
        lostDecoder_ = lostDecoder_ || image_.decoderMemory() != 0;
    } else {
        isDecoded_ = false;
        lostPixels_ = true;
    }
}

pntImageWindow::Decoder::Decoder(pntImageWindow& window)
    : pntMemBlk(window, kSmallDecoderPriority), image_(window.image_) {}

void pntImageWindow::Decoder::open() {
    if (!isLoaded())
        setSize(0);
    setAside();
}

void pntImageWindow::Decoder::update() {
    const uint64_t bytes = image_.decoderMemory();
    const bool isSmall = bytes <= image_.manager.limit() / kSmallDecodersInBudget;
    setSize(bytes);
    setPriority(isSmall ? kSmallDecoderPriority : kLargeDecoderPriority);
    if (bytes == 0)
        unload();
}

// ------------------------------------------------------------------------------------ the rule

bool pntImageWindow::takesWhole() const {
    return (isDecoded_ && pixels_->rect() == whole_) ||
           (!lostPixels_ && pntBytesOf(format_, whole_) <= manager.limit());
}

// Whether the regions move up. The first one is taken to move away from the nearer edge.
bool pntImageWindow::isAbove(const cmnRectInt& region) const {
    return cmnRectIsEmpty(last_) ? region.y0 > whole_.y1 - region.y1 : region.y0 < last_.y0;
}

// Whether the window can move down to the region with the decoder that is open.
bool pntImageWindow::canGoOnTo(const cmnRectInt& region) const {
    if (!isDecoded_ || !decoder_.isLoaded())
        return false;
    const cmnRectInt own = pixels_->rect();
    return own.x0 <= region.x0 && own.x1 >= region.x1 && own.y0 <= region.y0;
}

// The bytes that can be had without taking from what is in use, less a part for others.
uint64_t pntImageWindow::room() const {
    const uint64_t own = pixels_ && pixels_->data() ? pixels_->size() : 0;
    return std::min(manager.limit(), manager.obtainable() + own) / 4 * 3;
}

cmnRectInt pntImageWindow::choose(const cmnRectInt& region) const {
    const uint64_t all = pntBytesOf(format_, whole_), needed = pntBytesOf(format_, region);
    if (takesWhole() || needed > all / 2)
        return whole_;
    const uint64_t most = std::max(room(), needed);
    const int64_t rows = heightOf(region);
    // The regions of bands differ a little in height.
    const int64_t bandRows = rows + rows / 4;

    if (canGoOnTo(region)) {
        const cmnRectInt own = pixels_->rect();
        const cmnRectInt below{own.x0, region.y0, own.x1, region.y1};
        if (pntBytesOf(format_, below) <= std::max(most, 2 * needed)) {
            cmnRectInt next = rowsAround(below, heightOf(own) >= rows ? heightOf(own) : bandRows);
            next.y0 = std::max(next.y0, own.y0);
            return next;
        }
    }
    const cmnRectInt across{0, region.y0, whole_.x1, region.y1};
    if (pntBytesOf(format_, across) > std::max(most, 2 * needed)) {
        const double times = static_cast<double>(most) / static_cast<double>(needed);
        return columnsAround(region, static_cast<int64_t>(times * widthOf(region)));
    }
    const auto fitting = static_cast<int64_t>(most / pntBytesOf(format_, {0, 0, whole_.x1, 1}));
    const int64_t mostRows = std::max(fitting, rows);
    if (isAbove(region)) {
        const auto top = static_cast<int32_t>(std::max<int64_t>(region.y1 - mostRows, 0));
        return rowsAround({0, top, whole_.x1, region.y1}, mostRows);
    }
    return rowsAround(across, lostDecoder_ ? mostRows : std::min(bandRows, mostRows));
}

// So many rows, at least the region's: further down, and where the image ends further up.
cmnRectInt pntImageWindow::rowsAround(const cmnRectInt& region, int64_t rows) const {
    const auto end = static_cast<int32_t>(std::min<int64_t>(region.y0 + rows, whole_.y1));
    return {region.x0, static_cast<int32_t>(std::max<int64_t>(end - rows, 0)), region.x1, end};
}

// So many columns, at least the region's, on the side to which the regions move.
cmnRectInt pntImageWindow::columnsAround(const cmnRectInt& region, int64_t columns) const {
    const bool toLeft =
        cmnRectIsEmpty(last_) ? region.x0 > whole_.x1 - region.x1 : region.x0 < last_.x0;
    cmnRectInt rect = region;
    if (toLeft)
        rect.x0 = static_cast<int32_t>(std::max<int64_t>(region.x1 - columns, 0));
    else
        rect.x1 = static_cast<int32_t>(std::min<int64_t>(region.x0 + columns, whole_.x1));
    return rect;
}

// -------------------------------------------------------------------------------------- pixels

pntLockedBitmap pntImageWindow::load(const cmnRectInt& region) {
    if (isDecoded_ && cmnRectHolds(pixels_->rect(), region)) {
        last_ = region;
        pixels_->lock();
        return pntLockedBitmap(pixels_.get());
    }
    const cmnRectInt rect = choose(region);
    last_ = region;
    int32_t keptRows = 0;
    if (canGoOnTo(rect) && widthOf(pixels_->rect()) == widthOf(rect))
        keptRows = std::max(pixels_->rect().y1 - rect.y0, 0);
    decoder_.open();
    pntLockedBitmap pixels = moveTo(rect, keptRows);
    decodeFrom(keptRows);
    return pixels;
}

// Gives the bitmap another place; its last rows so far become the first.
pntLockedBitmap pntImageWindow::moveTo(const cmnRectInt& rect, int32_t keptRows) {
    isDecoded_ = false;
    const bool isSameSize = pixels_ && widthOf(pixels_->rect()) == widthOf(rect) &&
                            heightOf(pixels_->rect()) == heightOf(rect);
    std::unique_ptr<pntBitmapManaged> former;
    if (!isSameSize) {
        if (const uint64_t bytes = pntBytesOf(format_, rect); bytes > manager.limit())
            cmnMeter::require(bytes);
        if (keptRows) {
            former = std::move(pixels_);
            former->lock();
        }
        pixels_.reset();
        pntMemUser& owner = *this;
        pixels_ = std::make_unique<pntBitmapManaged>(
            format_, rect, owner, rect == whole_ ? kWholePriority : kWindowPriority);
    }
    pixels_->lock();
    pntLockedBitmap pixels(pixels_.get());
    pixels->x = rect.x0;
    pixels->y = rect.y0;
    pixels->beginWrite();
    keepRows(former ? *former : *pixels, keptRows, *pixels);
    return pixels;
}

// Decodes the bitmap's rows from one on.
void pntImageWindow::decodeFrom(int32_t top) {
    const cmnRectInt rect = pixels_->rect();
    pntPlane_t& colour = pixels_->planes[0];
    colour.palette = palette_;
    const bool good = step_ > 1 ? decodeCoarse(rect, top)
                                : image_.decode({rect.x0, rect.y0 + top, rect.x1, rect.y1},
                                                rowsOf(colour, top), alphaOf(*pixels_, top));
    decoder_.update();
    if (!good) {
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecordAndThrow, "pntImage::loadNative",
                         "decode failed; uri: %ls", image_.name());
    }
    if (image_.isPremultiplied()) {
        colour.flags |= pntPlanePremultiplied;
        pntLimitToAlpha(format_.planes[0], colour, top, colour.height);
    }
    isDecoded_ = true;
}

// In strips of the rows that are shown, from which the pixels are picked.
bool pntImageWindow::decodeCoarse(const cmnRectInt& rect, int32_t top) {
    constexpr uint64_t kStripBytes = 256 << 10;
    const auto [left, upper, width, height] = image_.allPixels();
    const auto most = static_cast<int32_t>(
        std::clamp<uint64_t>(kStripBytes / pntBytesOf(format_, {0, 0, width, 1}), 1, 64));
    pntImageMapping mapping;
    mapping.a = static_cast<uint64_t>(step_) << 32;
    mapping.u = mapping.a / 2;
    mapping.d = uint64_t{1} << 32;
    mapping.width = width;
    mapping.height = most;
    pntBitmapFeral strip(format_, {0, 0, width, most});
    strip.alloc();
    for (int32_t y = rect.y0 + top; y < rect.y1; y += most) {
        const int32_t rows = std::min(most, rect.y1 - y);
        for (int32_t row = 0; row < rows; ++row) {
            const int32_t from = std::min((y + row) * step_ + step_ / 2, height - 1);
            if (!image_.decode({0, from, width, from + 1}, rowsOf(strip.planes[0], row),
                               alphaOf(strip, row)))
                return false;
        }
        const pntSpans spans(static_cast<size_t>(rows), {0, widthOf(rect)});
        for (uint32_t i = 0; i < format_.planeCount; ++i) {
            pntPlane_t shown = pixels_->planes[i];
            shown.data = rowsOf(shown, y - rect.y0).data;
            pntResample(pntFilter::Nearest, mapping, format_.planes[i], {strip.planes[i], 0, 0},
                        shown, rect.x0, 0, spans);
        }
    }
    return true;
}
