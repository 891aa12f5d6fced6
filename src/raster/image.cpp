// What brushes ask of an image without drawing it, and how long its memory lasts. The decoded
// pixels are the matter of its window (image_window.h).

#include "raster/image.h"

#include <algorithm>
#include <cmath>

#include "bitmap/output.h"
#include "bitmap/palette.h"
#include "config/config.h"
#include "foundation/attempt.h"
#include "raster/color_encode.h"
#include "raster/color_manager.h"
#include "raster/image_cache.h"
#include "raster/image_converted.h"
#include "raster/image_window.h"

pntImage::pntImage(const char16_t* name, uint32_t kind, opcPackage* package, pntColorMgr& colors,
                   cmnStream* data)
    : xpsImage(name, kind, package, data), pntMemUser(colors.manager), colors_(colors) {}

// Defined here because the header only declares the types that its unique pointers delete.
pntImage::~pntImage() = default;

// ---------------------------------------------------------------------------------------- life

// The budget takes the memory of unused images first, and converted pixels last.
void pntImage::setUsed(bool used) {
    for (const auto& [step, window] : windows_)
        window->setUsed(used);
    for (const auto& copy : converted_)
        copy->setUsed(used);
    // Tiles that are still drawn from survive this, as dropTiles() stops at the first one in use.
    if (!used)
        dropTiles(0);
}

uint32_t pntImage::addRef(uint32_t n) {
    const uint32_t references = xpsImage::addRef(n);
    // A count equal to what was just added means that there was none before: the image comes into
    // use.
    if (references == n)
        setUsed(true);
    return references;
}

uint32_t pntImage::release(uint32_t n) {
    const uint32_t left = xpsImage::release(n);
    if (left == 0)
        setUsed(false);
    return left;
}

void pntImage::discardNow() {
    dropTiles(0);
    converted_.clear();
    windows_.clear();
}

// ------------------------------------------------------------------------------------- viewbox

bool pntImage::viewboxPixels(const cmnRect& viewbox, cmnRect& pixels, cmnRect& inside) {
    const xpsImageInfo& info = readInfo();
    const auto width = static_cast<float>(info.width), height = static_cast<float>(info.height);
    const float scaleX = info.xRes / 96, scaleY = info.yRes / 96;
    // At 192 dots per inch the scale is 2, so a viewbox from 0 to 48 covers the pixels 0 to 96.
    pixels = {viewbox.x0 * scaleX, viewbox.y0 * scaleY, viewbox.x1 * scaleX, viewbox.y1 * scaleY};

    // Viewboxes are written with a few decimals. Those that almost end at the image's edge mean it.
    const auto snap = [](float& edge, float size) {
        // With a width of 100, an edge at 99.95 becomes 100, while one at 99.9 is more than 1/16
        // away and stays.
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

pntFilter pntImage::filterFor(const cmnRect& viewbox, const cmnRect& box) {
    cmnRect pixels, inside;
    viewboxPixels(viewbox, pixels, inside);
    // Areas are compared, not sides: 200 x 50 pixels in a box of 100 x 100 are not reduced, since
    // equal areas count as enlarged.
    const bool isReduced =
        cmnRectWidth(inside) * cmnRectHeight(inside) > cmnRectWidth(box) * cmnRectHeight(box);
    const cfgBase& configuration = colors_.configuration;
    const uint32_t setting =
        isReduced ? configuration.imageTransformDownscale() : configuration.imageTransformUpscale();
    return setting == 1   ? pntFilter::Bilinear
           : setting == 2 ? pntFilter::Bicubic
                          : pntFilter::Nearest;
}

cmnRectInt pntImage::wholePixels(const cmnRect& inside, uint32_t step) {
    const cmnRectInt all = allPixels(step);
    // With a step of 4, the edges 9 and 9.5 both round to 2; the end is then raised to 3, so one
    // pixel is left. Clamping the first pixel to size - 1 keeps room for that one, even for a
    // range beyond the image.
    const auto range = [step](float from, float to, int32_t size, int32_t& first, int32_t& end) {
        const auto scale = static_cast<float>(step);
        first = std::clamp(cmnRoundToInt(from / scale), 0, size - 1);
        end = std::clamp(cmnRoundToInt(to / scale), first + 1, size);
    };
    cmnRectInt pixels;
    range(inside.x0, inside.x1, all.x1, pixels.x0, pixels.x1);
    range(inside.y0, inside.y1, all.y1, pixels.y0, pixels.y1);
    return pixels;
}

// -------------------------------------------------------------------------------------- pixels

bool pntImage::isPremultiplied() {
    return readInfo().format.has(xpsPixelPremultiplied) && readInfo().format.channels > 1;
}

pntImageWindow& pntImage::window(uint32_t step) {
    // A window is made from the format and the palette, so both must be known first. Windows are
    // made on demand and stay until windows_ is cleared, which ends the references given out here.
    deriveFormat();
    auto found = windows_.find(step);
    if (found == windows_.end()) {
        auto made = std::make_unique<pntImageWindow>(*this, nativeFormat_, palette_.get(), step);
        found = windows_.emplace(step, std::move(made)).first;
    }
    return *found->second;
}

pntLockedBitmap pntImage::loadNative(const cmnRectInt& region, uint32_t step) {
    return window(step).load(region);
}

cmnRectInt pntImage::allPixels(uint32_t step) {
    const xpsImageInfo& info = readInfo();
    // The step must not be 0. A remainder is dropped, 1001 pixels at step 2 being 500, but an
    // image smaller than the step keeps one pixel.
    return {0, 0, static_cast<int32_t>(std::max(info.width / step, 1u)),
            static_cast<int32_t>(std::max(info.height / step, 1u))};
}

// An image of 256 MB with a budget of 64 MB gives ceil(sqrt(8)) = 3, and a ninth of the pixels
// takes about 28 MB. Drawn at half size it gets step 2 instead, as a coarser one would lose pixels
// that the device can show.
uint32_t pntImage::stepFor(const cmnMatrix& matrix) {
    const uint64_t bytes = pntBytesOf(nativeFormat(), allPixels());
    if (matrix.identity || bytes <= manager.limit())
        return 1;
    // So that half of the budget holds it.
    const double fitting = std::ceil(
        std::sqrt(2.0 * static_cast<double>(bytes) / static_cast<double>(manager.limit())));
    // How long one image pixel is on the device, along the axis where it is longer, so that
    // neither axis gets too coarse. If both are 0, the quotient below is infinite and the budget
    // alone decides.
    const double shown =
        std::max(std::hypot(matrix.m11, matrix.m12), std::hypot(matrix.m21, matrix.m22));
    return static_cast<uint32_t>(std::max(std::min(fitting, 1 / shown), 1.0));
}

// ------------------------------------------------------------------------------- transparency

bool pntImage::isAlpha() {
    if (!isAlphaTested_ && xpsImage::isAlpha())
        testAlpha();
    // Set only after the test, so that one that throws is tried again at the next call. Where the
    // base class finds no alpha, the initial values stand: opaque, and nothing partly transparent.
    isAlphaTested_ = true;
    return isPartlyTransparent_;
}

// Looks at all rows, in the window when the image fits there and else in one row's memory.
void pntImage::testAlpha() {
    deriveFormat();
    if (!nativeFormat_.hasAlpha())
        return;
    // A mask can only make holes, so the image counts as having some without a look at its pixels.
    if (readInfo().format.has(xpsPixelAlphaMask)) {
        isOpaque_ = false;
        return;
    }
    // Alpha is either among the samples of the first plane or has the second plane to itself.
    const uint32_t index = nativeFormat_.planes[0].flags & pntPlaneAlpha ? 0 : 1;
    const cmnRectInt firstRow{0, 0, static_cast<int32_t>(readInfo().width), 1};
    // The window then holds the whole image, so asking for the first row is enough to scan them
    // all.
    if (window().takesWhole()) {
        const pntLockedBitmap pixels = loadNative(firstRow);
        isPartlyTransparent_ =
            !pixels->planes[index].scanAlpha(nativeFormat_.planes[index], isOpaque_);
        return;
    }

    struct AlphaScanCheck : xpsAlphaCheck {
        AlphaScanCheck(const pntFormat_t& format, const cmnRectInt& row, uint32_t index)
            : pixels(format, row), index(index) {
            pixels.alloc();
            pixels.beginWrite();
        }
        xpsImageRows rows(uint32_t plane) {
            // An image with a single plane has no second one to offer the decoder.
            if (plane >= pixels.planeCount())
                return {};
            return {pixels.planes[plane].data, pixels.planes[plane].stride, 0};
        }
        // The bitmap has room for one row, so each must be judged before the next replaces it.
        // `opaque` gathers all rows seen, but `twoLevel` is only the last one's answer: the result
        // below relies on the decoding ending at the first row that answers false.
        bool row(uint32_t) override {
            bool rowOpaque = true;
            twoLevel = pixels.planes[index].scanAlpha(pixels.format->planes[index], rowOpaque);
            opaque = opaque && rowOpaque;
            return twoLevel;
        }
        pntBitmapFeral pixels;
        const uint32_t index;
    } check(nativeFormat_, firstRow, index);
    windows_.clear();  // their decoder is the one that reads the rows
    if (!decodeForAlphaCheck(check.rows(0), check, check.rows(1)))
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecordAndThrow, "pntImage::isAlpha",
                         "Failed to decode scans");
    isPartlyTransparent_ = !check.twoLevel;
    isOpaque_ = check.opaque;
}

// -------------------------------------------------------------------------------------- average

// In strips, so that the size of the image doesn't matter.
void pntImage::averageOf(const cmnRectInt& rect, pntColor_t& color) {
    // Reads nativeFormat_ as it is, so the caller must have called nativeFormat() before.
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
    // Strips of about 1 MB: rows of 4000 bytes give 262 of them. A row longer than that gives 0,
    // which is raised to 1, and the added byte keeps the divisor from being 0.
    const auto rows = static_cast<int32_t>(std::clamp<uint64_t>(
        (1 << 20) / (pntBytesOf(nativeFormat_, {rect.x0, 0, rect.x1, 1}) + 1), 1, 4096));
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
        // Strips count by their height. Of 600 rows in strips of 262, the last has 76 and a share
        // of about 0.13.
        const double share = static_cast<double>(strip.y1 - strip.y0) / (rect.y1 - rect.y0);
        for (uint32_t c = 0; c < std::min<uint32_t>(color.channels, 8); ++c)
            sums[c] +=
                share * (color.flags & pntColor16Bit ? color.samples16[c] : color.samples[c]);
        alpha += share * color.alpha;
    }
    constexpr double kRounding = 1e-6;  // what the shares miss of 1
    // `color` still has the flags and channel count that the last strip gave it; only its values
    // are replaced. The casts cut off fractions, so without the small addition a sum of
    // 254.9999999 would turn an even 255 into 254.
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
    color = {};
    // Nothing of the image is in the viewbox, so the answer is fully transparent. Going on would
    // average the one pixel that wholePixels() always gives.
    if (cmnRectIsEmpty(inside)) {
        color.value.channels = 3;
        color.value.flags = pntColor8Bit;
        color.value.alpha = 0;
        return true;
    }
    // Brings the format up to date for averageOf(), which doesn't do so itself.
    nativeFormat();
    const pntImageSpace own = spaceFor(profile), plain = defaultSpace();
    color.profile = own.profile;
    averageOf(wholePixels(inside), color.value);
    // The part outside the image is transparent: with half of the viewbox there, the opacity
    // halves. The divisor can't be 0, as the part inside is not empty.
    color.value.alpha *= cmnRectWidth(inside) * cmnRectHeight(inside) /
                         (cmnRectWidth(pixels) * cmnRectHeight(pixels));
    // As with its pixels, a profile that allows no conversion counts as none.
    pntColor_t shown;
    pntColorShapeFor(colors_.workFormat.planes[0], shown);
    uint32_t hints = 0;
    // A trial whose converted colour is dropped. It only shows whether the output refuses the
    // profile; the answer keeps its samples and at most changes the profile they are read in.
    if (own.id != plain.id &&
        !colors_.convertColor(own.id, color.value, colors_.workFormat.colorSpace, shown, {},
                              hints) &&
        colors_.output.hasRefusedProfile())
        color.profile = plain.profile;
    return true;
} catch (const std::exception& failure) {
    // Exceptions from reading, decoding or converting all end here, when `color` may already be
    // partly filled.
    return cmnCaught("pntImage::getAvgColor", failure, cmnAboutColors);
}
