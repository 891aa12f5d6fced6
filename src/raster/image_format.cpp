// What the decoded pixels of an image are in terms of the rasterizer, and which profile gives their
// colours a meaning: the one embedded in the file when it has as many channels as the pixels, else
// a default one, which may change from page to page.

#include <algorithm>
#include <bit>

#include "bitmap/palette.h"
#include "foundation/failure.h"
#include "package/package.h"
#include "raster/color_manager.h"
#include "raster/image.h"
#include "raster/image_cache.h"
#include "raster/image_converted.h"

namespace {

// Colours have room for eight samples of any encoding.
constexpr uint32_t kMostChannels = 8;

// In whole dots per inch.
uint32_t resolutionOf(float value) {
    // A resolution of 0 becomes 1, and 95.99 becomes 96. The upper end is what 16 bits can hold.
    return static_cast<uint32_t>(std::clamp(cmnRoundToInt(value), 1, 65535));
}

uint16_t encodingFlags(const xpsPixelFormat& pixels) {
    uint32_t flags = 0;
    if (pixels.has(xpsPixelHalf))
        flags |= pntPlaneHalf;
    if (pixels.has(xpsPixelFloat))
        flags |= pntPlaneFloat;
    if (pixels.has(xpsPixelFixed))
        flags |= pntPlaneFixed;
    if (pixels.has(xpsPixelSharedExponent))
        flags |= pntPlaneSharedExponent;
    // Any of the extended encodings also marks the plane as scRGB, which is the one flag that
    // fits() has to test.
    if (flags)
        flags |= pntPlaneScrgb;
    return static_cast<uint16_t>(flags);
}

// Whether there are kernels for such pixels. Palette indexes and samples of less than a byte stand
// alone in theirs.
bool hasKernels(const xpsPixelFormat& pixels) {
    const uint32_t sample = pixels.bitsPerChannel, stored = pixels.bitsPerPixel;
    // One channel of 1, 2, 4 or 8 bits passes; 3 bits don't, nor does a small sample with padding
    // around it.
    if (pixels.has(xpsPixelIndexed) || sample <= 4)
        return pixels.channels == 1 && stored == sample && stored <= 8 &&
               std::has_single_bit(stored);
    if (sample == 5 || sample == 10)
        return pixels.channels == 3 && stored == (sample == 5 ? 16 : 32);
    // Whole samples may have spare room: three channels of 8 bits stored in 32 pass, as 32 is a
    // multiple of 8, at least 24 and at most 72. The one sample above the limit of colours is room
    // for alpha.
    return (sample == 8 || sample == 16 || sample == 32) && stored % sample == 0 &&
           stored >= pixels.channels * sample && stored <= (kMostChannels + 1) * sample;
}

}  // namespace

const xpsImageInfo& pntImage::readInfo() {
    if (const xpsImageInfo* info = this->info())
        return *info;
    cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecordAndThrow, "pntImage::loadDim",
                     "%ls: Could not retrieve image dimensions", name());
    throw cmnException("pntImage::loadDim", "%ls: Could not retrieve image dimensions", name());
}

// Fills the first plane, but for its resolution.
pntImage::Default pntImage::chooseLayout(const xpsImageInfo& info) {
    const xpsPixelFormat& pixels = info.format;
    pntPlaneFormat_t& plane = nativeFormat_.planes[0];
    // Padding is what the stored size has beyond the bits in use: 24 bits of colour in 32 give 8.
    const auto layout = [&](uint32_t bits, uint32_t stored, uint32_t flags) {
        plane.bits = static_cast<uint16_t>(bits);
        plane.padBits = static_cast<uint8_t>(stored - bits);
        plane.channels = static_cast<uint8_t>(pixels.channels);
        plane.flags = static_cast<uint16_t>(flags);
    };
    const uint32_t stored = pixels.bitsPerPixel;
    const uint16_t encoding = encodingFlags(pixels);

    // Stands before the general case, where three channels of 5 bits would give 15 bits even when
    // the green one has 6 and all 16 are used.
    if (pixels.channels == 3 && stored == 16 && pixels.bitsPerChannel == 5) {
        layout(pixels.has(xpsPixelFiveBit) ? 15 : 16, 16, pntPlaneReversed | pntPlaneFiveBit);
        return Default::PageRgb;
    }
    if (pixels.has(xpsPixelTenBit)) {
        layout(30, 32, 0);
        return Default::PageRgb;
    }
    if (pixels.has(xpsPixelGray | xpsPixelBilevel)) {
        layout(stored, stored, encoding);
        return encoding ? Default::Scgray : Default::Sgray;
    }
    if (pixels.has(xpsPixelIndexed)) {
        layout(stored, stored, pntPlanePalette);
        return Default::PageRgb;
    }
    // Four channels of 8 bits use all 32 bits, three of them in 32 leave 8 as padding. The minimum
    // keeps the padding from going below zero.
    const uint32_t used = std::min(pixels.channels * pixels.bitsPerChannel, stored);
    layout(used, stored, encoding | (pixels.has(xpsPixelBgr) ? pntPlaneReversed : 0));
    if (encoding)
        return Default::Scrgb;
    // Alpha in a plane of its own isn't among the channels, so nothing is taken off for it. Five
    // unnamed channels with alpha leave four colours and count as inks; four with alpha leave
    // three and count as RGB.
    const uint32_t colours = pixels.channels - (pixels.has(xpsPixelAlphaPlane) ? 0
                                                : pixels.has(xpsPixelAlpha)    ? 1
                                                                               : 0);
    const bool inks = pixels.has(xpsPixelCmyk) || (pixels.has(xpsPixelChannels) && colours >= 4);
    return inks ? Default::PageCmyk : Default::PageRgb;
}

void pntImage::deriveFormat() {
    // The plane count tells that everything below was done. It is set near the end, so if a step
    // throws, the next call starts over.
    if (nativeFormat_.planeCount)
        return;
    const xpsImageInfo& info = readInfo();
    const xpsPixelFormat& pixels = info.format;
    const bool apart = pixels.has(xpsPixelAlphaPlane);
    // Alpha that is the only channel isn't taken off, or no colour would be left: a single channel
    // counts as one, and RGBA as three.
    const bool within = pixels.has(xpsPixelAlpha) && !apart && pixels.channels > 1;
    const uint32_t colours = pixels.channels - within;
    if (colours == 0 || colours > kMostChannels || !hasKernels(pixels)) {
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecordAndThrow, "pntImage::deriveFormat",
                         "%ls: Pixels of %u channels and %u bits can't be drawn", name(),
                         pixels.channels, pixels.bitsPerPixel);
    }
    loadEmbedded();

    // Clears what an earlier attempt may have left, as flags are added with "or" further down.
    nativeFormat_ = {};
    default_ = chooseLayout(info);
    if (within)
        nativeFormat_.planes[0].flags |= pntPlaneAlpha;
    if (apart) {
        nativeFormat_.planes[1].flags = pntPlaneAlpha | pntPlaneBlackOnes;
        nativeFormat_.planes[1].bits = pixels.has(xpsPixelAlphaMask) ? 1 : 8;
        nativeFormat_.planes[1].channels = 1;
    }
    if (within || apart)
        nativeFormat_.flags |= pntFormatHasAlpha;

    makePalette(info);
    // Follows the palette and the alpha flag, since fits() counts the colours from both. An
    // embedded profile that doesn't fit is passed over without an error.
    profile_ = embedded_ && fits(*embedded_) ? embedded_ : nullptr;
    nativeFormat_.xRes = resolutionOf(info.xRes);
    nativeFormat_.yRes = resolutionOf(info.yRes);
    nativeFormat_.planeCount = apart ? 2 : 1;
    for (pntPlaneFormat_t& plane : nativeFormat_.planes) {
        plane.xRes = nativeFormat_.xRes;
        plane.yRes = nativeFormat_.yRes;
    }
}

// The colours of the file, or those of gray pixels of less than a byte.
void pntImage::makePalette(const xpsImageInfo& info) {
    pntPlaneFormat_t& plane = nativeFormat_.planes[0];
    if (info.format.has(xpsPixelIndexed)) {
        auto count = static_cast<uint32_t>(info.palette.size());
        // The number of entries comes from the file and may be less than the bits could address.
        palette_ = std::make_unique<pntPalette>(count, plane.bits);
        std::copy(info.palette.begin(), info.palette.end(), palette_->begin());
    } else if (plane.bits < 8) {
        palette_ = std::make_unique<pntPalette>(1u << plane.bits);
        palette_->makeGrayRamp(info.format.has(xpsPixelMinIsWhite));
        // From here on the gray samples are indexes into a ramp, 16 entries for 4 bits, so that a
        // conversion touches the ramp and not every pixel. The default space stays the gray one
        // chosen before.
        plane.flags = pntPlanePalette;
    }
}

// A profile must have as many channels as the pixels; extended samples take scRGB only.
bool pntImage::fits(xpsProfile& profile) const {
    const pntPlaneFormat_t& plane = nativeFormat_.planes[0];
    const bool within = plane.flags & pntPlaneAlpha && plane.channels > 1;
    // Indexed pixels have one channel but the colours of their palette: with RGB entries a profile
    // of three channels fits. Without a palette, RGBA pixels count three.
    const uint32_t colours = palette_ ? (*palette_)[0].channels : plane.channels - within;
    uint32_t channels = 0;
    return profile.componentCount(channels) && channels == colours &&
           (!(plane.flags & pntPlaneScrgb) || profile.signature() == xpsSignature("RGBd"));
}

pntImageSpace pntImage::defaultSpace() const {
    // Where there is no profile, the space alone still says how the colours are read.
    const auto spaceOf = [](xpsProfile* profile, uint32_t without) {
        return pntImageSpace{profile, profile ? profile->colorSpace() : without};
    };
    switch (default_) {
        case Default::Scrgb:
            return spaceOf(colors_.profileBuiltIn(pntSpaceScrgb), pntSpaceScrgb);
        case Default::Sgray:
            return spaceOf(colors_.profileBuiltIn(pntSpaceSgray), pntSpaceSgray);
        case Default::Scgray:
            return spaceOf(colors_.profileBuiltIn(pntSpaceScgray), pntSpaceScgray);
        case Default::PageCmyk:
            return spaceOf(colors_.profileCmyk(), pntSpaceNone);  // inks have no meaning then
        case Default::PageRgb:
            break;
    }
    return spaceOf(colors_.profileRgb(), pntSpaceSrgb);
}

pntImageSpace pntImage::spaceFor(xpsProfile* named) {
    // Calls deriveFormat and not nativeFormat, which would come back here through
    // refreshDefaultProfile. The named profile goes first, then the embedded one, then the
    // default; a named one that doesn't fit, or gets no id from the color manager, is passed over.
    deriveFormat();
    if (named && fits(*named))
        if (const uint32_t id = colors_.addProfile(named))
            return {named, id};
    return profile_ ? pntImageSpace{profile_, profile_->colorSpace()} : defaultSpace();
}

void pntImage::refreshDefaultProfile() {
    // With an embedded profile that fits, the space doesn't depend on the page, and after the
    // first call nothing is dropped. An id of 0 means that the format was never completed.
    const uint32_t space = spaceFor(nullptr).id;
    if (nativeFormat_.id && nativeFormat_.colorSpace == space)
        return;
    nativeFormat_.colorSpace = space;
    // The space is part of the format, so a changed one needs a new id.
    nativeFormat_.id = colors_.newFormatId();
    if (palette_)
        palette_->profileId = space;
    // Copies and tiles were made from colours read in the old space. References to copies from
    // getClrCnvrted end here.
    converted_.clear();
    dropTiles(0);
}

// The reference stays good, but a later call can change the space and the id behind it when the
// page's profile is another.
const pntFormat_t& pntImage::nativeFormat() {
    deriveFormat();
    refreshDefaultProfile();
    return nativeFormat_;
}

void pntImage::loadEmbedded() {
    constexpr const char* location = "pntImage::loadEmbedded";
    xpsProfile* const profile = embeddedProfile();
    // A second attempt at the format, after a failure further on, finds the profile in place and
    // doesn't add it again.
    if (embedded_ || !profile)
        return;
    if (!profile->_query())
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecordAndThrow, location,
                         "Failed to get component count from profile. part: %ls", name());
    // Leaves the image without an embedded profile, so that the default gives its colours a
    // meaning.
    if (profile->channels() == 0)
        return;
    if (profile->signature() == xpsSignature("sRGB")) {
        // All such images share one profile, and what is converted with it.
        embedded_ = colors_.profileBuiltIn(pntSpaceSrgb);
        // Where there is no such built-in profile, the one from the file is used after all.
        if (embedded_)
            return;
    }
    if (!colors_.addProfile(profile))
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecordAndThrow, location,
                         "Failed to add embedded color profile.");
    // Set last, so that it names only a profile the color manager has accepted.
    embedded_ = profile;
}
