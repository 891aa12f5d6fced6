// Colours are converted by the output, which takes whole samples of 8 or 16 bits and alpha in a
// plane of its own. Pixels of other kinds are first brought into such a form; of indexed ones only
// the palette is converted.

#include "raster/image_converted.h"

#include <algorithm>

#include "bitmap/encoding.h"
#include "bitmap/palette.h"
#include "foundation/failure.h"
#include "foundation/meter.h"
#include "raster/color_encode.h"
#include "raster/color_manager.h"
#include "raster/draw_context.h"

namespace {

// Large ones go before windows of decoded pixels (image_window.cpp), of which they are made.
constexpr uint8_t kSmallPriority = 80;
constexpr uint8_t kLargePriority = 108;

// Counts four bytes a pixel against a 64th of the budget. With a limit of 64 MiB that is 1 MiB, so
// 512 x 511 pixels are small and 512 x 512 are not.
bool isSmall(const cmnRectInt& rect, const pntMemMgr& memory) {
    return 4 * cmnRectArea(rect) < memory.limit() / 64;
}

// Of pixels that are drawn; the colours of white and black don't matter to them.
constexpr uint32_t kPixelFlags =
    0xFFFF & ~(pntPlaneWhiteOnes | pntPlaneWhiteValue | pntPlaneBlackOnes | pntPlaneBlackValue);

// The exclusive or leaves the flags in which the two differ, and the mask drops those that don't
// matter here.
bool isSamePlane(const pntPlaneFormat_t& a, const pntPlaneFormat_t& b) {
    return a.bits == b.bits && a.padBits == b.padBits && a.channels == b.channels &&
           ((a.flags ^ b.flags) & kPixelFlags) == 0;
}

bool isAlphaAlone(const pntFormat_t& format) {
    return format.planeCount == 1 && format.planes[0].flags & pntPlaneAlpha;
}

bool convertIndexed(const pntBitmap& source, uint32_t space, pntBitmap& destination,
                    pntDrawContext& context, uint32_t hints) {
    const cmnColorPalette& colors = *source.planes[0].palette;
    pntPalette from(colors.count()), to(colors.count());
    std::copy(colors.begin(), colors.end(), from.begin());
    from.profileId = space;
    to.profileId = destination.format->colorSpace;
    // The first entry takes its shape from the destination before the conversion, as the new
    // colours are written for that plane and not for the source.
    pntColorShapeFor(destination.format->planes[0], to[0]);
    if (!context.colors.convertPalette(from, to, context.objectBounds, hints))
        return false;
    // The view shares the pixels of the source but has its own plane records, so the palette can
    // be exchanged without touching the source. The new palette lives on this stack and must last
    // until convertInto is done.
    pntBitmapStatic view(*source.format, source.width, source.height, source.planes);
    view.planes[0].palette = &to;
    view.convertInto(destination);
    return true;
}

bool convertColours(const pntBitmap& source, uint32_t space, pntBitmap& destination,
                    pntDrawContext& context, uint32_t hints) {
    pntFormat_t format = *source.format;
    const bool another = pntBitmap::workingFormat(*source.format, format);
    format.colorSpace = space;
    format.id = context.colors.newFormatId();
    const auto convert = [&](const pntBitmap& pixels) {
        // Equal spaces come here only with premultiplied pixels, since convertFrom has copied the
        // others already. They need no conversion, just the undoing below.
        if (space != destination.format->colorSpace) {
            cmnMeter::charge(cmnCost::convertedPixel, cmnRectArea(pixels.rect()));
            return context.colors.convertImage(pixels, destination, context.objectBounds, hints);
        }
        pixels.convertInto(destination);
        return true;
    };
    // Pixels that already have a working form are read in place, under a format that names their
    // space. All others go through a copy.
    if (!another && !(source.planes[0].flags & pntPlanePremultiplied))
        return convert(pntBitmapStatic(format, source.width, source.height, source.planes));
    pntBitmapFeral working(format, cmnRectInt{0, 0, static_cast<int32_t>(source.width),
                                              static_cast<int32_t>(source.height)});
    working.alloc();
    working.clear();  // some pixels may have no way there
    source.convertInto(working);
    // Must precede the conversion: a colour multiplied by its alpha would be converted as if it
    // were a darker one.
    working.undoPreMultAlpha();
    return convert(working);
}

bool convertFrom(uint32_t space, const pntBitmap& source, pntBitmap& destination,
                 pntDrawContext& context, uint32_t hints) {
    const pntFormat_t& to = *destination.format;
    const bool premultiplied = source.planes[0].flags & pntPlanePremultiplied;
    // Alpha has no colour space, and equal spaces need no conversion unless the colours have to be
    // divided by alpha first.
    if (isAlphaAlone(to) || (space == to.colorSpace && !premultiplied)) {
        source.convertInto(destination);
        return true;
    }
    const auto convert =
        source.format->planes[0].flags & pntPlanePalette ? convertIndexed : convertColours;
    return convert(source, space, destination, context, hints);
}

}  // namespace

// Planes that the image has beyond those of the format don't count, so colours with alpha in a
// second plane can be drawn as they are in a format of one plane. The count is compared before the
// planes, which keeps the comparison within those that the image fills.
bool pntFormatNeedsConversion(pntImage& image, const pntFormat_t& format, xpsProfile* profile) {
    const pntFormat_t& own = image.nativeFormat();
    return image.spaceFor(profile).id != format.colorSpace || own.planeCount < format.planeCount ||
           image.isPremultiplied() ||
           !std::equal(format.planes, format.planes + format.planeCount, own.planes, isSamePlane);
}

void pntImageConvert(pntImage& image, const pntBitmap& source, pntBitmap& destination,
                     xpsProfile* profile, pntDrawContext& context, uint32_t hints) {
    cmnMeter::charge(cmnCost::encodedPixel, cmnRectArea(source.rect()));
    const uint32_t own = image.spaceFor(profile).id, plain = image.defaultSpace().id;
    if (convertFrom(own, source, destination, context, hints))
        return;
    // The second try reads the pixels in the default space, passing over both the named and the
    // embedded profile. It is made only where that space differs, as the same one would be refused
    // again.
    if (context.output.hasRefusedProfile() && own != plain &&
        convertFrom(plain, source, destination, context, hints))
        return;
    // A failed conversion ends with a cleared destination and no exception; with another status
    // the caller can't go on.
    if (context.output.status != pntOutConversion)
        throw cmnException("pntImageClrCnvrted::Convert", "Failed to convert an image; err: %d",
                           context.output.status);
    destination.clear();
}

// ---------------------------------------------------------------------------------------- copies

pntImageClrCnvrted::pntImageClrCnvrted(pntImage& image, const pntFormat_t& format,
                                       xpsProfile* profile, uint32_t step, bool isPremultiplied)
    : pntMemUser(image.manager),
      image_(image),
      format_(format),
      profile_(profile),
      step_(step),
      isPremultiplied_(isPremultiplied),
      device_(image.colors().profileDev()) {
    if (profile && !image.colors().addProfile(profile))
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecordAndThrow,
                         "pntImageClrCnvrted::pntImageClrCnvrted",
                         "Failed to add brush's profile to color manager.");
}

pntImageClrCnvrted::~pntImageClrCnvrted() = default;

// Profiles are compared by address. The device profile was noted when the copy was made, so on a
// page with another one the copy no longer matches and a new one is made.
bool pntImageClrCnvrted::matches(const pntFormat_t& format, const xpsProfile* profile,
                                 uint32_t step, bool isPremultiplied) const {
    return profile == profile_ && step == step_ && isPremultiplied == isPremultiplied_ &&
           device_ == image_.colors().profileDev() && pntFormatEquals(format, format_);
}

// The bitmap object stays, and getBitmap fills it again when needed. The loss is noted so that
// takesWhole stops asking for large copies on this page.
void pntImageClrCnvrted::memoryReleased(pntMemBlk&) {
    isConverted_ = false;
    isLost_ = true;
}

// The loss is forgotten at both ends of a page's use, so the next page may try to hold the whole
// again.
void pntImageClrCnvrted::setUsed(bool used) {
    if (bitmap_)
        bitmap_->setPriority(used ? 0 : pntMemMgr::kUnusedPriority);
    isLost_ = false;
}

// With a limit of 64 MiB, a view of 2000 x 2000 pixels takes 16,000,000 bytes: too many to be
// small, but under half the limit, so it is held whole if much of it is needed and none was lost.
bool pntImageClrCnvrted::takesWhole(const cmnRectInt& view, bool needsMuch) const {
    return isSmall(view, manager) ||
           (needsMuch && !isLost_ && 4 * cmnRectArea(view) < manager.limit() / 2);
}

pntLockedBitmap pntImageClrCnvrted::getBitmap(const cmnRectInt& region, pntDrawContext& context,
                                              uint32_t hints) {
    // The intersection equals the region only if the bitmap covers all of it; a partial overlap is
    // converted anew.
    if (isConverted_ && cmnRectIntersectTo(bitmap_->rect(), region) == region) {
        bitmap_->lock();
        return pntLockedBitmap(bitmap_.get());
    }
    // Decoding comes before the old copy is given up: if it throws, what was converted before
    // still counts.
    pntLockedBitmap native = image_.loadNative(region, step_);
    isConverted_ = false;
    // A bitmap of the same region is filled again, as after its memory was taken. Otherwise the
    // old one goes first, so that the budget needn't hold both.
    if (!bitmap_ || bitmap_->rect() != region) {
        bitmap_.reset();
        bitmap_ = std::make_unique<pntBitmapManaged>(
            format_, region, *this, isSmall(region, manager) ? kSmallPriority : kLargePriority);
    }
    bitmap_->lock();
    pntLockedBitmap converted(bitmap_.get());
    pntImageConvert(image_, pntBitmapStatic(*native, region), *converted, profile_, context, hints);
    if (isPremultiplied_) {
        cmnMeter::charge(cmnCost::encodedPixel, cmnRectArea(region));
        converted->premultiply();
    }
    isConverted_ = true;
    return converted;
}

pntImageClrCnvrted& pntImage::getClrCnvrted(const pntFormat_t& format, xpsProfile* profile,
                                            uint32_t step, bool isPremultiplied) {
    // Comes before the search, because it may empty the list when the default profile has changed.
    // The reference returned below ends in the same way; adding further copies doesn't move it.
    nativeFormat();
    for (const auto& copy : converted_)
        if (copy->matches(format, profile, step, isPremultiplied))
            return *copy;
    converted_.push_back(
        std::make_unique<pntImageClrCnvrted>(*this, format, profile, step, isPremultiplied));
    return *converted_.back();
}
