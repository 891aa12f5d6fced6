/*
 * Changes planes and whole bitmaps from one pixel format to another. pntPlane_t::convert first
 * deals with planes of a single colour, then prepares the destination and hands the pair to the
 * routine that suits both formats. splitAlpha separates colour from alpha, in one pass where it
 * can. For bitmaps, workingFormat describes the planes to draw in, and convertInto fills a
 * destination's planes by matching them to the source's by what they hold: alpha, tags or colour.
 */
#include <algorithm>

#include "bitmap/bitmap.h"
#include "bitmap/encoding.h"
#include "bitmap/fill.h"
#include "bitmap/plane_pair.h"
#include "device/imo.h"
#include "foundation/failure.h"

// Conversion of planes and bitmaps between pixel formats, colours unchanged.

static bool isOneAlpha(const pntPlaneFormat_t& format) {
    // True for a plane of nothing but opacity. Palette planes are left out, as their indexes may
    // stand for colours too; a channel count of 0 is taken as one channel.
    return format.flags & pntPlaneAlpha && !(format.flags & pntPlanePalette) &&
           format.channels <= 1;
}

void pntPlane_t::convert(const pntPlaneFormat_t& format, pntPlane_t& destination,
                         const pntPlaneFormat_t& destinationFormat) const {
    // Samples are neither multiplied nor divided by alpha on the way, so the destination takes
    // over the source's state.
    destination.flags =
        (destination.flags & ~pntPlanePremultiplied) | (flags & pntPlanePremultiplied);
    if (isWhite()) {
        destination.setWhite();
        destination.writes = std::max(destination.writes, 1u);
        return;
    }
    if (isBlack()) {
        destination.setBlack();
        ++destination.writes;
        return;
    }
    if (isSolid()) {
        // As a plane of one pixel.
        alignas(8) uint8_t pixel[64] = {};
        // With its flags cleared the copy counts as ordinary pixels, so the nested call goes past
        // the shortcuts above and ends. The flag for premultiplied colour is lost on the copy
        // only; the destination has it already.
        pntPlane_t one = *this, result;
        one.flags = 0;
        one.data = one.solid;
        one.stride = sizeof one.solid;
        result.data = pixel;
        result.stride = sizeof pixel;
        one.width = one.height = result.width = result.height = 1;
        one.convert(format, result, destinationFormat);
        destination.setSolid(pixel);
        ++destination.writes;
        return;
    }
    // Neither of one colour nor backed by memory: there is nothing to convert, and the destination
    // keeps its content.
    if (!data)
        return;
    const pntPlanePair pair{*this, format, destination, destinationFormat};
    if (pair.channels() < pntColourChannels(destinationFormat)) {
        // The channels that don't come are 0, as in solid colours.
        destination.eraseColour(destinationFormat);
        // The routine chosen below writes only the channels that the source has, so the zeros must
        // be real pixels by then.
        destination.settle(destinationFormat);
    }
    destination.prepare(destinationFormat, {0, 0, destination.width, destination.height});
    ++destination.writes;

    if (format.flags & pntPlanePalette && !(destinationFormat.flags & pntPlanePalette)) {
        if (destinationFormat.isPacked()) {  // by way of bytes
            // The first call expands the indexes to one byte a pixel, the second packs the bytes.
            // The plane between them starts with a size only; its pixels come from the first call
            // and have to be freed here.
            pntPlaneFormat_t byteFormat = destinationFormat;
            byteFormat.bits = 8;
            pntPlane_t bytes;
            bytes.width = width;
            bytes.height = height;
            convert(format, bytes, byteFormat);
            bytes.convert(byteFormat, destination, destinationFormat);
            bytes.freeLocalStorage();
            return;
        }
        pntExpandIndexes(pair);
    } else if (isOneAlpha(destinationFormat) ||
               (format.flags & pntPlaneAlpha && destinationFormat.storedBits() == 1)) {
        // Tested before the sample encodings, so that a source with colour and alpha yields its
        // alpha channel, whatever its samples are, and not its colour.
        pntExtractAlpha(pair);
    } else if (format.flags &
               (pntPlaneHalf | pntPlaneFloat | pntPlaneFixed | pntPlaneSharedExponent)) {
        pntConvertReal(pair);
    } else if (pntIsBiased(format) != pntIsBiased(destinationFormat)) {
        // The destination is already prepared and counted as written, but no pixels are converted;
        // the caller learns of it only through the event.
        cmnErrorLog::Add(cmnAboutImages, cmnInvalid, cmnRecord, "pntBitmap::Plane_t::convert",
                         "No conversion between linear and other samples");
    } else {
        // A source with a palette gets here only if the destination has one too: indexes stay
        // indexes and need the source's palette. For other sources an earlier palette is dropped.
        destination.palette = format.flags & pntPlanePalette ? palette : nullptr;
        pntConvertIntegers(pair);
    }
}

void pntPlane_t::splitAlpha(const pntPlaneFormat_t& format, pntPlane_t& colour,
                            const pntPlaneFormat_t& colourFormat, pntPlane_t& alpha,
                            const pntPlaneFormat_t& alphaFormat) const {
    // One pass where colour and alpha keep their depth, as most images do.
    const bool reverse = (format.flags ^ colourFormat.flags) & pntPlaneReversed;
    // One pass needs real pixels, equal encodings, no padding and exactly one channel more than
    // the colour plane. Four channels of 8 bits into three of 8 and an alpha of 8 qualify; with a
    // 1-bit alpha the same source takes two conversions.
    const bool plain = !isUniform() && data && !(format.flags & pntPlanePalette) &&
                       format.padBits == 0 && colourFormat.channels + 1 == format.channels &&
                       pntEncodingOf(format) == pntEncodingOf(colourFormat) &&
                       colourFormat.padBits == 0;
    const uint32_t bits = pntEncodingOf(format) == pntEncoding::U8    ? 8
                          : pntEncodingOf(format) == pntEncoding::U16 ? 16
                                                                      : 0;
    if (!plain || bits == 0 || alphaFormat.storedBits() != bits) {
        convert(format, colour, colourFormat);
        convert(format, alpha, alphaFormat);
        // convert() copied the flag to both planes, but it describes colour and has no meaning for
        // alpha.
        alpha.flags &= ~pntPlanePremultiplied;
        return;
    }
    // Has to come first, as the data pointers and strides of both planes are read after it.
    colour.prepare(colourFormat, {0, 0, colour.width, colour.height});
    alpha.prepare(alphaFormat, {0, 0, alpha.width, alpha.height});
    colour.flags = (colour.flags & ~pntPlanePremultiplied) | (flags & pntPlanePremultiplied);
    ++colour.writes;
    ++alpha.writes;
    const auto colourStride = static_cast<int64_t>(colour.stride);
    const auto alphaStride = static_cast<int64_t>(alpha.stride);
    if (bits == 8) {
        // The size is what source and colour have in common. Alpha isn't asked, so it must be at
        // least as large.
        pntSplitAlpha8N(format.channels, data, static_cast<int64_t>(stride),
                        pntCommonSize(*this, colour), colour.data, colourStride, alpha.data,
                        alphaStride, reverse, false);
    } else {
        pntSplitAlpha16N(format.channels, data, static_cast<int64_t>(stride),
                         pntCommonSize(*this, colour), colour.data, colourStride, alpha.data,
                         alphaStride, reverse);
    }
}

// ----------------------------------------------------------------------------------------- bitmaps

namespace {

void setPlaneFormat(pntFormat_t& format, uint32_t index, uint32_t channels, uint32_t sampleBits,
                    uint16_t flags) {
    // Sets only the members below; the caller has cleared the rest. The bits are those of a whole
    // pixel, 3 channels of 16 making 48.
    pntPlaneFormat_t& plane = format.planes[index];
    plane.flags = flags;
    plane.channels = static_cast<uint8_t>(channels);
    plane.bits = static_cast<uint16_t>(channels * sampleBits);
    plane.xRes = format.xRes;
    plane.yRes = format.yRes;
    if (flags & pntPlaneWhiteValue) {
        // Three samples are set even for a plane of one channel: 12288, the 1.0 of biased samples,
        // for white and 4096, their 0.0, for black.
        for (pntColor_t* color : {&plane.white, &plane.black}) {
            color->channels = 3;
            color->flags = pntColor16Bit | pntColorBiased;
            std::fill_n(color->samples16, 3, color == &plane.white ? 12288 : 4096);
        }
    }
}

// The channels count colour only; alpha gets a plane of its own with the same sample depth.
struct Working {
    uint32_t id;
    uint32_t space;
    uint32_t channels;
    uint32_t sampleBits;
};

constexpr uint16_t kBiased =
    pntPlaneScrgb | pntPlaneWhiteValue | pntPlaneBlackValue;  // with explicit white and black

// The colour plane for a native one; id 0 when there is none.
Working chooseWorking(const pntPlaneFormat_t& native, bool alpha) {
    // A channel count of 0 is taken as 1, so that it can divide. Alpha is among the channels here:
    // 64 bits in 4 channels make samples of 16.
    const uint32_t channels = std::max<uint32_t>(native.channels, 1);
    const uint32_t sample = native.bits / channels;
    if (native.flags & pntPlaneScrgb) {
        if (alpha)
            return {7, pntSpaceScrgb, 3, 16};
        return channels == 1 ? Working{18, pntSpaceScgray, 1, 16}
                             : Working{6, pntSpaceScrgb, 3, 16};
    }
    if (alpha) {
        // Gray with alpha has to be looked for first: at 16 bits the general test below would make
        // an sRGB plane of one channel out of it.
        if (sample < 9 && channels == 2)
            return {17, pntSpaceSgray, 1, 8};
        if (sample >= 16 && channels == 2)
            return {22, pntSpaceSgray, 1, 16};
        if (sample == 16 || sample == 32)
            return {20, pntSpaceSrgb, channels - 1, 16};
        return sample == 8 ? Working{3, pntSpaceSrgb, channels - 1, 8} : Working{};
    }
    if (native.flags & pntPlaneFiveBit || sample == 8)
        return {2, pntSpaceSrgb, 3, 8};
    // A pixel of 32 bits in 3 channels gives 10 by integer division; such samples are widened to
    // 16, since 8 bits could not hold them.
    if (sample == 10 || sample == 16)
        return {19, pntSpaceSrgb, 3, 16};
    return sample == 32 ? Working{19, pntSpaceSrgb, channels, 16} : Working{};
}

}  // namespace

bool pntBitmap::workingFormat(const pntFormat_t& native, pntFormat_t& working) {
    constexpr uint32_t kEncoded =
        pntPlaneHalf | pntPlaneFloat | pntPlaneFixed | pntPlaneSharedExponent | pntPlaneFiveBit;
    const pntPlaneFormat_t& plane = native.planes[0];
    // Only the first plane decides whether a working format is needed. On either false result
    // `working` stays untouched.
    const bool interleaved = plane.flags & pntPlaneAlpha && plane.channels >= 2;
    if (!(plane.flags & kEncoded) && plane.padBits == 0 && !interleaved)
        return false;
    // A pixel of 32 bits in 4 channels, one of them alpha, has samples of 8 bits and becomes a
    // colour plane of 3 * 8 = 24 bits and an alpha plane of 8.
    const Working choice = chooseWorking(plane, native.hasAlpha());
    if (choice.id == 0) {
        cmnErrorLog::Add(cmnAboutImages, cmnInvalid, cmnRecord, "pntBitmap::workingFormat",
                         "No format to draw pixels of %u bits and %u channels in", plane.bits,
                         plane.channels);
        return false;
    }
    // Clears the result before the native resolution is read, so the two arguments must be
    // different objects.
    working = {};
    working.id = choice.id;
    working.colorSpace = choice.space;
    working.xRes = native.xRes;
    working.yRes = native.yRes;
    working.planeCount = 1;
    const bool biased = choice.space == pntSpaceScrgb || choice.space == pntSpaceScgray;
    setPlaneFormat(working, 0, choice.channels, choice.sampleBits,
                   biased ? kBiased : uint16_t{pntPlaneWhiteOnes});
    if (native.hasAlpha()) {
        working.planeCount = 2;
        working.flags = pntFormatHasAlpha;
        // Alpha is as deep as a colour sample, which is one of the conditions for the single pass
        // in splitAlpha.
        setPlaneFormat(working, 1, 1, choice.sampleBits, pntPlaneAlpha | pntPlaneBlackOnes);
    }
    return true;
}

void pntBitmap::convertInto(pntBitmap& destination, bool alphaOnly) const {
    const pntFormat_t& to = *destination.format;
    const int alpha = alphaPlaneIndex(), tag = tagPlaneIndex();
    const bool interleaved = alpha == 0 && (format->planes[0].channels >= 2 ||
                                            format->planes[0].flags & pntPlanePalette);
    // Fills colour and alpha together; the loop below would go through plane 0 once for each.
    if (interleaved && !alphaOnly && to.planeCount >= 2 && to.planes[1].flags & pntPlaneAlpha) {
        planes[0].splitAlpha(format->planes[0], destination.planes[0], to.planes[0],
                             destination.planes[1], to.planes[1]);
        return;
    }
    // Counts through the source's colour planes, so that they reach the destination's colour
    // planes in order.
    uint32_t next = 0;
    for (uint32_t i = 0; i < to.planeCount; ++i) {
        pntPlane_t& plane = destination.planes[i];
        const pntPlaneFormat_t& planeFormat = to.planes[i];
        if (alphaOnly && !(planeFormat.flags & pntPlaneAlpha))
            continue;
        int from = -1;
        if (planeFormat.flags & pntPlaneAlpha) {
            from = alpha;
            if (alpha < 0) {
                // A source without alpha is opaque throughout, which black stands for in an alpha
                // plane.
                plane.setBlack();
                ++plane.writes;
            }
        } else if (planeFormat.flags & pntPlaneTag) {
            from = tag;
            if (tag < 0) {
                // Without tags in the source, the whole plane is marked as image.
                pntPlane_t image;
                pntTagFillInit(IMO_HINT_TYPE_IMAGE, planeFormat, image);
                plane.fillSolid(planeFormat, image, {0, 0, plane.width, plane.height}, {});
            }
        } else {
            // Passes over planes that hold only alpha or tags. One with colour and alpha together
            // is kept, since it is the source of the colour as well.
            while (next < format->planeCount &&
                   (isOneAlpha(format->planes[next]) || format->planes[next].flags & pntPlaneTag))
                ++next;
            // Once the source's colour planes run out this is -1, and the destination plane keeps
            // what it has.
            from = next < format->planeCount ? static_cast<int>(next++) : -1;
        }
        if (from >= 0)
            planes[from].convert(format->planes[from], plane, planeFormat);
    }
}
