// Colours and images on their way into the device's pixels. A module with the newer functions
// converts between all spaces. One with the older ones takes sRGB, last channel first, for its own
// two spaces; without any it gets sRGB in their place. All else is converted by the profiles.

#include <algorithm>
#include <optional>

#include "bitmap/band.h"
#include "bitmap/fill.h"
#include "filter/device_output/output.h"
#include "foundation/failure.h"
#include "raster/color_encode.h"
#include "resource_parts/profile.h"

namespace {

// Colour spaces go to the module under their own numbers.
static_assert(+pntSpaceSrgb == +IMO_SPACE_SRGB && +pntSpaceScrgb == +IMO_SPACE_SCRGB &&
              +pntSpaceSgray == +IMO_SPACE_SGRAY && +pntSpaceScgray == +IMO_SPACE_SCGRAY &&
              +pntSpaceDevice == +IMO_SPACE_DEVICE_COLOR &&
              +pntSpaceDeviceGray == +IMO_SPACE_DEVICE_GRAY &&
              +pntSpaceFirstFree == +IMO_SPACE_FIRST_PROFILE);

// Tells which conversions have to pass through sRGB when the module lacks convertColorEx:
// convertColor and convertImage send these two targets there and leave the others to the profiles.
bool isDeviceSpace(uint32_t space) {
    return space == pntSpaceDevice || space == pntSpaceDeviceGray;
}

// Sets the layout only, not the samples. Whoever fills the colour next reads the wanted encoding
// from it, and the module's older function gets the samples as they are, so they must be three
// reversed bytes.
void shapeSrgb(pntColor_t& color) {
    color.channels = 3;
    color.flags = pntColor8Bit | pntColorReversed;
}

// Takes nothing but the resolution from `like`. There is no tag and no alpha plane, so neither
// passes through an intermediate image in this format; convertImage carries both over from the
// source itself.
pntFormat_t srgbFormat(const pntFormat_t& like) {
    pntFormat_t format;
    format.id = pntFormatSrgb;
    format.colorSpace = pntSpaceSrgb;
    format.planeCount = 1;
    format.xRes = format.planes[0].xRes = like.xRes;
    format.yRes = format.planes[0].yRes = like.yRes;
    format.planes[0].flags = pntPlaneWhiteOnes | pntPlaneReversed;
    format.planes[0].bits = 24;
    format.planes[0].channels = 3;
    return format;
}

// Fills the destination's tag plane, if it has one. A source with tags has them converted; for one
// without, the whole plane gets the single kind that the hints stand for.
void convertTags(const pntBitmap& source, pntBitmap& destination, uint32_t hints) {
    const int to = destination.tagPlaneIndex(), from = source.tagPlaneIndex();
    if (to < 0)
        return;
    pntPlane_t& plane = destination.planes[to];
    const pntPlaneFormat_t& format = destination.format->planes[to];
    if (from >= 0) {
        source.planes[from].convert(source.format->planes[from], plane, format);
    } else {
        // A plane made up from the hints serves as the solid colour of the fill.
        pntPlane_t kind;
        pntTagFillInit(hints, format, kind);
        plane.fillSolid(format, kind, pntBitmap::planeRect(plane), {});
    }
}

// Null when it can't be read; the callers' callers tell.
cmnBlock<uint8_t[]> readProfile(xpsProfile& profile, uint32_t& size) {
    // A null block makes isProfileCompatible answer no and profileAdd fail with pntOutBadFile.
    // Exceptions other than cmnException still pass through.
    try {
        return pntProfileData(profile, size);
    } catch (const cmnException&) {
        return nullptr;
    }
}

}  // namespace

// --------------------------------------------------------------------------------------- hints

void rovOut::filterHints(uint32_t& hints) {
    // Only the richest of the three colour classes stays: colour, grey and black-white together
    // become colour, grey and black-white become grey.
    if (hints & IMO_HINT_INFO_COLOR)
        hints &= ~(IMO_HINT_INFO_GRAY | IMO_HINT_INFO_BW);
    else if (hints & IMO_HINT_INFO_GRAY)
        hints &= ~IMO_HINT_INFO_BW;
    // Thin lines and application data are told only to a module that asked for them.
    if (!wants(IMO_OPTION_THINLINE_HINTS))
        hints &= ~IMO_HINT_INFO_THINLINE;
    if (!wantsAppDataHints())
        hints &= ~IMO_HINT_INFO_APPDATA;
}

// Squeezes the hints into the one byte of the older functions. A missing colour class stands for
// colour there, as there is no bit of its own for it.
uint8_t rovHintsToColorHints(uint32_t hints) {
    constexpr uint32_t kTypes = 0xFFF;
    // The four types are the same bits.
    uint32_t out = hints & (IMO_HINT_TYPE_TEXT | IMO_HINT_TYPE_GRAPHICS | IMO_HINT_TYPE_PATTERN |
                            IMO_HINT_TYPE_IMAGE);
    // Thin lines have no bit of their own either and borrow the one for black-white images. It
    // counts only when graphics is the sole type: graphics with a thin line gives graphics and
    // IMAGE_BW, but text and graphics with a thin line don't get it.
    if (hints & IMO_HINT_INFO_THINLINE && (hints & kTypes) == IMO_HINT_TYPE_GRAPHICS)
        out |= IMO_CLRHINT_IMAGE_BW;
    // The class is told for patterns and images alone, and grey wins over black-white.
    if (hints & (IMO_HINT_TYPE_PATTERN | IMO_HINT_TYPE_IMAGE) && !(hints & IMO_HINT_INFO_COLOR)) {
        if (hints & IMO_HINT_INFO_GRAY)
            out |= IMO_CLRHINT_IMAGE_GRAY;
        else if (hints & IMO_HINT_INFO_BW)
            out |= IMO_CLRHINT_IMAGE_BW;
    }
    if (hints & IMO_HINT_INFO_APPDATA)
        out |= IMO_CLRHINT_APPDATA;
    return static_cast<uint8_t>(out);
}

// The way back loses something. The byte can't tell the colour class for certain, so all three are
// set and the two image class bits are dropped; filterHints would make colour of that. Thin lines
// don't come back.
uint32_t rovColorHintsToHints(uint8_t colorHints) {
    uint32_t out = colorHints & (IMO_CLRHINT_TEXT | IMO_CLRHINT_GRAPHICS | IMO_CLRHINT_PATTERN |
                                 IMO_CLRHINT_IMAGE);
    if (colorHints & IMO_CLRHINT_APPDATA)
        out |= IMO_HINT_INFO_APPDATA;
    return out | IMO_HINT_INFO_BW | IMO_HINT_INFO_GRAY | IMO_HINT_INFO_COLOR;
}

// The bounds stay all zero when the module doesn't want them or when they are empty, so a zero
// rectangle means that there is nothing to tell.
IMO_OBJINFO rovOut::objectInfo(uint32_t hints, const cmnRect& bounds) {
    IMO_OBJINFO info{};
    info.hints = hints;
    if (wantsObjectInfo() && !cmnRectIsEmpty(bounds)) {
        const cmnRectInt r = cmnRectRoundNearest(bounds);
        info.bounds = {r.x0, r.y0, r.x1, r.y1};
    }
    return info;
}

// ------------------------------------------------------------------------------------- colours

bool rovOut::convertColor(uint32_t sourceSpace, const pntColor_t& source, uint32_t destinationSpace,
                          pntColor_t& destination, const cmnRect& bounds, uint32_t& hints) {
    // `destination` must come in with its layout set, since its flags name the encoding that the
    // module has to write. The hints go both ways: the module may change them, and on success the
    // caller gets its version.
    const auto function = module_.functions.convertColorEx;
    if (!function) {
        if (isDeviceSpace(destinationSpace))
            return convertSrgbColor(sourceSpace, source, destinationSpace, destination, hints);
        return colors_.convertColor(sourceSpace, source, destinationSpace, destination)
                   ? succeed()
                   : fail(pntOutConversion);
    }
    IMO_COLOR from, to;
    if (!pntColorRecord(source, from) || !pntColorRecord(destination, to))
        return fail(pntOutConversion);
    // Kept because the module writes into the same record.
    const uint16_t encoding = to.flags;
    IMO_OBJINFO info = objectInfo(hints, bounds);
    if (!mapImoError(function(module_.handle, sourceSpace, &from, destinationSpace, &to, &info)))
        return false;
    // The module may choose the number of channels but not the encoding. More samples than the
    // record holds are refused before anything is taken over, so a failure leaves `destination` as
    // it was.
    if (to.flags != encoding || to.channels * pntColorSampleSize(destination) > sizeof to.samples)
        return fail(pntOutConversion);
    destination.channels = to.channels;
    // The alpha doesn't come from the module's record but straight from the source.
    destination.alpha = source.alpha;
    std::copy(std::begin(to.samples), std::end(to.samples), destination.samples);
    hints = info.hints;
    return succeed();
}

// Goes in two steps: first any source space to 8-bit sRGB, by plain encoding or by the profiles,
// then from there to the device by the module's function.
bool rovOut::convertSrgbColor(uint32_t sourceSpace, const pntColor_t& source,
                              uint32_t destinationSpace, pntColor_t& destination, uint32_t& hints) {
    pntColor_t srgb;
    shapeSrgb(srgb);
    if (sourceSpace == pntSpaceSrgb)
        rovColorEncode(source, srgb);
    else if (!colors_.convertColor(sourceSpace, source, pntSpaceSrgb, srgb))
        return fail(pntOutConversion);

    const auto function = module_.functions.convertColor;
    if (function) {
        // The layout of the result comes from the sheet's own formats, so the media must have been
        // settled before.
        const bool isColor = destinationSpace == pntSpaceDevice;
        const pntPlaneFormat_t& pixel = (isColor ? media.colorDevice : media.grayDevice).planes[0];
        uint8_t colorHints = rovHintsToColorHints(hints);
        // The caller's layout is dropped, and samples that the module doesn't write stay zero.
        destination = {};
        if (!mapImoError(function(module_.handle, moduleFormat(destinationSpace), &colorHints, 1,
                                  srgb.samples, destination.samples)))
            return fail(pntOutConversion);
        // One byte stands for one channel: 32 bits make four channels, 24 make three. Pixels of
        // less than a byte would give zero and count as one channel.
        destination.channels = static_cast<uint8_t>(std::max(pixel.bits / 8, 1));
        destination.flags = pntColor8Bit;
        if (pixel.flags & pntPlaneReversed)
            destination.flags |= pntColorReversed;
        hints = rovColorHintsToHints(colorHints);
    } else {
        // Without a function the caller gets sRGB with its layout as well, whatever layout it
        // asked for.
        destination = srgb;
    }
    destination.alpha = 1;
    return succeed();
}

// -------------------------------------------------------------------------------------- images

IMO_BITMAP rovImageRecord(const pntBitmap& image, uint32_t format, bool withTags) {
    // Describes the first plane and, on demand, the tag plane, which becomes the record's second
    // wherever it stands in the image. `withTags` needs an image that has a tag plane, as its
    // index is used unchecked.
    IMO_BITMAP record{};
    record.format = format;
    record.x = image.x;
    record.y = image.y;
    record.width = image.width;
    record.height = image.height;
    const auto add = [&](uint32_t i) {
        const pntPlane_t& plane = image.planes[i];
        IMO_PLANE& to = record.planes[record.planeCount++];
        to = pntPlaneRecord(image.format->planes[i], plane);
        // Read at this moment, so writes to a destination must be counted before its record is
        // made.
        to.content = plane.writes != 0;
    };
    add(0);
    if (withTags)
        add(static_cast<uint32_t>(image.tagPlaneIndex()));
    return record;
}

// One plane that is uniform or has no data is enough to have the whole image copied; otherwise no
// copy is made.
rovSettledImage::rovSettledImage(const pntBitmap& image) : image_(image) {
    const bool isSettled =
        std::none_of(image.planes, image.planes + image.planeCount(),
                     [](const pntPlane_t& plane) { return plane.isUniform() || !plane.data; });
    if (isSettled)
        return;
    auto copy = std::make_unique<pntBitmapFeral>(*image.format, image.rect());
    copy->alloc();
    copy->copyRect(image, image.rect(), image.rect(), pntRopCopy);
    copy->settle();
    copy_ = std::move(copy);
}

// Where the two formats are in one colour space, only the ids of the sheet's own tell them apart.
uint32_t rovOut::moduleFormat(const pntFormat_t& format) const {
    // The ids come first because a space can't tell grey from colour when both of the sheet's
    // formats use the same one. Other formats go by their space.
    switch (format.id) {
        case pntFormatDeviceColor:
        case pntFormatDeviceColorTag:
        case pntFormatBandColor:
            return colorFormat_;
        case pntFormatDeviceGray:
        case pntFormatDeviceGrayTag:
        case pntFormatBandGray:
            return grayFormat_;
        default:
            return moduleFormat(format.colorSpace);
    }
}

uint32_t rovOut::moduleFormat(uint32_t space) const {
    // Grey needs a space that belongs to the grey format alone. One that both share counts as
    // colour, and so does one that is neither's.
    return space == media.grayDevice.colorSpace && space != media.colorDevice.colorSpace
               ? grayFormat_
               : colorFormat_;
}

bool rovOut::convertImage(const pntBitmap& source, pntBitmap& destination, const cmnRect& bounds,
                          uint32_t& hints) {
    const pntFormat_t& from = *source.format;
    const pntFormat_t& to = *destination.format;
    // No colours change here: either the space stays the same or the target holds nothing but
    // alpha.
    if (from.colorSpace == to.colorSpace || to.id == pntFormatAlpha8 || to.id == pntFormatAlpha16) {
        source.convertInto(destination);
        return succeed();
    }
    // Has to come before the colours: the module may be handed the finished tag plane, and it may
    // change the hints from which the tags are filled.
    convertTags(source, destination, hints);
    const bool done = module_.functions.convertImageEx
                          ? convertByModule(source, destination, bounds, hints)
                      : isDeviceSpace(to.colorSpace) ? convertSrgbImage(source, destination, hints)
                                                     : convertByProfiles(source, destination);
    if (!done)
        return false;
    // The conversions above deal with colours, so the alpha is added from the source at the end.
    if (to.hasAlpha())
        source.convertInto(destination, true);
    return succeed();
}

bool rovOut::convertByProfiles(const pntBitmap& source, pntBitmap& destination) {
    return colors_.convertImage(source, destination) ? succeed() : fail(pntOutConversion);
}

bool rovOut::convertByModule(const pntBitmap& source, pntBitmap& destination, const cmnRect& bounds,
                             uint32_t& hints) {
    if (!pntIsConvertible(source.format->planes[0]) ||
        !pntIsConvertible(destination.format->planes[0]))
        return fail(pntOutUnsupported);
    // The tag planes go along only as a pair; with one missing, neither record has any.
    const bool tagged = source.format->hasTag() && destination.format->hasTag();
    const rovSettledImage image(source);
    destination.settle();
    // Counted before the record is made, which otherwise could tell the module that the plane is
    // empty.
    ++destination.planes[0].writes;
    const IMO_BITMAP from = rovImageRecord(image.get(), source.format->colorSpace, tagged);
    IMO_BITMAP to = rovImageRecord(destination, destination.format->colorSpace, tagged);
    // This hint tells the module that the records have a tag plane. It is for this call only and
    // is taken out again before the hints go back to the caller.
    IMO_OBJINFO info = objectInfo(hints | (tagged ? IMO_HINT_INFO_TAGS : 0), bounds);
    if (!mapImoError(module_.functions.convertImageEx(module_.handle, &from, &to, &info)))
        return false;
    hints = info.hints & ~IMO_HINT_INFO_TAGS;
    return true;
}

bool rovOut::convertSrgbImage(const pntBitmap& source, pntBitmap& destination, uint32_t hints) {
    const pntFormat_t format = srgbFormat(*source.format);
    std::optional<pntBitmapManaged> converted;
    const pntBitmap* srgb = &source;
    // Alpha does no harm, since only the first plane is used from here on.
    if (source.format->id != pntFormatSrgb && source.format->id != pntFormatSrgbAlpha) {
        converted.emplace(format, source.rect(), memory_, uint8_t{255});
        converted->lock();
        if (!convertByProfiles(source, *converted))
            return false;
        srgb = &*converted;
    }
    pntPlane_t& plane = destination.planes[0];
    const auto function = module_.functions.convertImage;
    // Without a function the sRGB pixels are merely brought into the layout of the device's plane.
    if (!function) {
        srgb->planes[0].convert(srgb->format->planes[0], plane, destination.format->planes[0]);
        return true;
    }
    const rovSettledImage image(*srgb);
    // Only the first plane is handed over. The tags were already written by convertTags.
    plane.settle(destination.format->planes[0]);
    ++plane.writes;
    const IMO_BITMAP from = rovImageRecord(image.get(), IMO_SPACE_SRGB, false);
    IMO_BITMAP to =
        rovImageRecord(destination, moduleFormat(destination.format->colorSpace), false);
    // The hints go one way here, so the caller's stay as they are.
    return mapImoError(function(module_.handle, rovHintsToColorHints(hints), &from, &to));
}

// ------------------------------------------------------------------------------------ profiles

bool rovOut::isProfileCompatible(xpsProfile& profile) {
    const ImoFunctionTable& functions = module_.functions;
    if (!functions.profileAdd || !functions.query)
        return false;
    // Only whether the query succeeds counts. No buffer for an answer is passed, and a profile
    // that can't be read is not compatible.
    uint32_t size = 0, answerSize = 0;
    const auto data = readProfile(profile, size);
    return data && functions.query(module_.handle, IMO_QUERY_PROFILE_COMPATIBLE, size, data.get(),
                                   &answerSize, nullptr) == IMO_ERR_SUCCESS;
}

bool rovOut::profileAdd(xpsProfile& profile) {
    const auto function = module_.functions.profileAdd;
    if (!function)
        return colors_.profileAdd(profile) ? succeed() : fail(pntOutColorSystem);
    // The module gets the whole profile under the number of its colour space, by which
    // profileRemove names it later.
    uint32_t size = 0;
    const auto data = readProfile(profile, size);
    return data ? mapImoError(function(module_.handle, profile.colorSpace(), size, data.get()))
                : fail(pntOutBadFile);
}

// Nothing is reported; the module's answer is dropped.
void rovOut::profileRemove(xpsProfile& profile) {
    if (const auto function = module_.functions.profileRemove)
        function(module_.handle, profile.colorSpace());
    else
        colors_.profileRemove(profile);
}
