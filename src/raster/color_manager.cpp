/*
 * Takes the colours and images of a page from their own spaces to the device's. Profiles get ids
 * first, because pageBegin builds the page's formats from the blend profile and the output's
 * media, and textures are then chosen by the ids of those formats. Single colours are re-encoded
 * on the spot or pass through a cache, while images go straight to the output, into one scratch
 * bitmap that stays locked as long as a texture views it.
 */
#include "raster/color_manager.h"

#include <algorithm>

#include "bitmap/output.h"
#include "bitmap/palette.h"
#include "config/config.h"
#include "foundation/attempt.h"
#include "raster/color_encode.h"

// Ids tell spaces and formats apart everywhere, and the output knows profiles by theirs alone. The
// id of the device's own space is shared by all profiles that take its place, so whatever was kept
// under it goes with each of them.

namespace {

// Colours have room for eight samples of any encoding.
constexpr uint32_t kMostChannels = 8;

template <class... Args>
void report(const char* location, const char* format, const Args&... args) {
    cmnErrorLog::Add(cmnAboutColors, cmnFailed, cmnRecord, location, format, args...);
}

// The format and its planes get one resolution, so makePlane can leave it out. An alpha plane
// anywhere in the list marks the whole format.
pntFormat_t makeFormat(uint32_t id, uint32_t space, const pntFormat_t& resolution,
                       std::initializer_list<pntPlaneFormat_t> planes) {
    pntFormat_t format;
    format.id = id;
    format.colorSpace = space;
    format.xRes = resolution.xRes;
    format.yRes = resolution.yRes;
    for (const pntPlaneFormat_t& plane : planes) {
        pntPlaneFormat_t& own = format.planes[format.planeCount++];
        own = plane;
        own.xRes = resolution.xRes;
        own.yRes = resolution.yRes;
        if (plane.flags & pntPlaneAlpha)
            format.flags |= pntFormatHasAlpha;
    }
    return format;
}

pntPlaneFormat_t makePlane(uint32_t flags, uint32_t bits, uint32_t channels) {
    pntPlaneFormat_t plane;
    plane.flags = static_cast<uint16_t>(flags);
    plane.bits = static_cast<uint16_t>(bits);
    plane.channels = static_cast<uint8_t>(channels);
    return plane;
}

pntColor_t biasedGray(uint16_t sample) {
    pntColor_t color;
    color.channels = 3;
    color.flags = pntColor16Bit | pntColorBiased;
    std::fill_n(color.samples16, 3, sample);
    return color;
}

// A palette as an image: one pixel wide, a row for each entry.
pntFormat_t paletteFormat(const pntPalette& palette, const pntFormat_t& resolution) {
    // The first entry speaks for the whole palette, so all entries must share encoding and channel
    // count. Three channels of 8 bits make a plane of 3 * 1 * 8 = 24 bits.
    const pntColor_t& first = palette[0];
    return makeFormat(pntFormatNone, palette.profileId, resolution,
                      {makePlane(first.flags & pntColorReversed ? pntPlaneReversed : 0,
                                 first.channels * pntColorSampleSize(first) * 8, first.channels)});
}

class PaletteView : public pntBitmapStatic {
  public:
    PaletteView(const pntFormat_t& format, const pntPalette& palette)
        : pntBitmapStatic(format, 1, palette.count()) {
        static_assert(sizeof(pntColor_t) == 40);
        // A row is as long as a whole colour, so the next row starts at the next entry's samples,
        // and writing one pixel a row leaves the other fields of the colour alone. The view points
        // into the palette, which has to outlive it.
        pntPlane_t plane = planes[0];
        plane.data = palette[0].samples;
        plane.stride = sizeof(pntColor_t);
        plane.writes = 1;
        setPlaneRecord(0, plane);
    }
};

}  // namespace

// scratch_ can take alphaFormat here because the page formats are a base class and exist before
// the members. It stays empty until an image is converted.
pntColorMgr::pntColorMgr(const cfgBase& configuration, pntOut& output, pntMemMgr& memory)
    : pntMemUser(memory),
      configuration(configuration),
      output(output),
      colors(output, configuration),
      textures(output, configuration),
      scratch_(alphaFormat, 0, 0, *this, 255) {}

// forget takes the profile out of profiles_, which is what ends the loop.
pntColorMgr::~pntColorMgr() {
    while (!profiles_.empty())
        forget(*profiles_.back());
}

// ------------------------------------------------------------------------------------ profiles

bool pntColorMgr::registerProfile(xpsProfile& profile, uint32_t id, bool withOutput) {
    // Id and owner are set before the output sees the profile, since the output knows it by that
    // id. A refusal undoes the registration, so the same profile can be tried again.
    profiles_.push_back(&profile);
    profile.setRegistered(id, this);
    if (!withOutput || output.profileAdd(profile))
        return true;
    forget(profile);
    return false;
}

// Built-in profiles keep their ids.
void pntColorMgr::forget(xpsProfile& profile) {
    const uint32_t id = profile.colorSpace();
    profile.setRegistered(id <= pntSpaceScgray ? id : pntSpaceNone, nullptr);
    std::erase(profiles_, &profile);
    // The emptied slot lets addProfile register a built-in space anew. The cast is there because
    // std::replace wants the old and the new value to be of one type.
    std::replace(std::begin(builtIn_), std::end(builtIn_), &profile,
                 static_cast<xpsProfile*>(nullptr));
}

void pntColorMgr::profileGone(xpsProfile& profile) {
    // No use of the profile may outlast it. A lost blend profile becomes null, which pageBegin
    // takes for sRGB.
    for (xpsProfile** use : {&blend_, &defaultCmyk_, &defaultRgb_})
        if (*use == &profile)
            *use = nullptr;
    // dropDevice knows whether the output was ever given the profile, and it also voids the cached
    // colours.
    if (&profile == device_)
        return dropDevice();
    output.profileRemove(profile);
    forget(profile);
}

uint32_t pntColorMgr::addProfile(xpsProfile* profile) {
    const char* location = "pntColorMgr::addProfile";
    if (!profile)
        return pntSpaceSrgb;
    const uint32_t id = profile->colorSpace();
    if (id > pntSpaceScgray)
        return id;
    if (id == pntSpaceNone) {
        // The counter moves on after a success alone: if 8 is next and the output refuses, 8 is
        // still there for the next try. It never goes back, so the id of a forgotten profile is
        // not given to another.
        if (registerProfile(*profile, nextProfileId_))
            return nextProfileId_++;
        report(location, "Failed to register profile with output module; uri: %ls, err: %d",
               profile->name(), output.status);
        return 0;
    }
    // The first profile of a built-in space takes the slot. A later one with the same id gets the
    // same answer but is not registered.
    xpsProfile*& slot = builtIn_[id - pntSpaceSrgb];
    if (slot)
        return id;
    if (!registerProfile(*profile, id)) {
        report(location, "Failed to register standard profile with output module; err: %d",
               output.status);
        return 0;
    }
    slot = profile;
    return id;
}

bool pntColorMgr::setProfileBlend(xpsProfile* profile) {
    if (!profile) {
        // The built-in may not have been added yet; blend_ is null then, which counts as sRGB.
        const bool linear = configuration.blendColorSpace() == 1;
        blend_ = profileBuiltIn(linear ? pntSpaceScrgb : pntSpaceSrgb);
        return true;
    }
    const uint32_t id = addProfile(profile);
    if (id == 0) {
        report("pntColorMgr::setProfileBlend", "Failed to add blend space color profile; uri: %ls",
               profile->name());
        return false;
    }
    // For a built-in space the registered profile is used, which may be another object than the
    // one passed in.
    blend_ = id <= pntSpaceScgray ? profileBuiltIn(id) : profile;
    return true;
}

bool pntColorMgr::setProfileCmyk(xpsProfile* profile) {
    // Null clears the default: addProfile answers pntSpaceSrgb for it, so the report below has a
    // profile to name. The default is set before the outcome of addProfile is known and stays if
    // that fails.
    defaultCmyk_ = profile;
    if (addProfile(profile))
        return true;
    report("pntColorMgr::setProfileCmyk", "Unable to add CMYK profile; uri: %ls", profile->name());
    return false;
}

bool pntColorMgr::setProfileRgb(xpsProfile* profile) {
    // Same order and same treatment of null as in setProfileCmyk.
    defaultRgb_ = profile;
    if (addProfile(profile))
        return true;
    report("pntColorMgr::setProfileRgb", "Unable to add RGB profile; uri: %ls", profile->name());
    return false;
}

// Every device profile has the same id: what was converted with the last one is void.
void pntColorMgr::dropDevice() {
    if (!device_)
        return;
    // The output has to let go while the profile still has its id, which forget takes away. An
    // unregistered profile was not handed over, so there is nothing to remove.
    if (!deviceUnregistered_)
        output.profileRemove(*device_);
    forget(*device_);
    device_ = nullptr;
    colors.clear();
}

bool pntColorMgr::setProfileDev(xpsProfile* profile, bool unregistered) {
    const bool fits = profile && output.isProfileCompatible(*profile);
    // Naming the same profile again must not cost the cached colours, so this comes before
    // dropDevice.
    if (fits && profile == device_ && unregistered == deviceUnregistered_)
        return true;
    dropDevice();
    if (!fits)
        return true;
    // A profile that was numbered as an ordinary one gives up that id and its place in the output,
    // so that it can take the device's id.
    const uint32_t id = profile->colorSpace();
    if (id >= pntSpaceFirstFree) {
        output.profileRemove(*profile);
        forget(*profile);
    }
    // dropDevice clears nothing if there was no device profile, but colours converted for the
    // device's own space are void now as well.
    colors.clear();
    deviceUnregistered_ = unregistered;
    // A profile that still has an id here, such as a built-in one, can't take the device's.
    // device_ is null at this point, so a failure leaves the device without a profile.
    if (profile->colorSpace() != pntSpaceNone ||
        !registerProfile(*profile, pntSpaceDevice, !unregistered)) {
        report("pntColorMgr::setProfileDev", "Failed to install device override profile; uri: %ls",
               profile->name());
        return false;
    }
    device_ = profile;
    return true;
}

// --------------------------------------------------------------------------------- page formats

void pntColorMgr::pageBegin() {
    // Views of the scratch bitmap are gone, and its format may be about to change.
    scratch_.resize(0, 0);

    deviceFormat = deviceFormatTagged = output.media.colorDevice;
    deviceGrayFormat = deviceGrayFormatTagged = output.media.grayDevice;
    bandFormat = output.media.colorBand;
    bandGrayFormat = output.media.grayBand;
    maskFormat =
        makeFormat(pntFormatMask, pntSpaceNone, bandFormat, {makePlane(pntPlaneBlackOnes, 1, 1)});
    if (textures.setFormats(bandFormat, bandGrayFormat))
        colors.clear();

    uint32_t tagBits = 0;
    const bool tagged = output.getTagDepth(tagBits);
    uint32_t space = addProfile(blend_);
    // sRGB steps in for a blend profile that the output refuses, and for scRGB beside tags of 24
    // bits.
    if (space == 0 || (space == pntSpaceScrgb && tagged && tagBits == 24))
        space = pntSpaceSrgb;
    // blend_ follows the fallback, so that profileBlend agrees with the work formats. Later pages
    // then start from sRGB too.
    if (space == pntSpaceSrgb)
        blend_ = profileBuiltIn(pntSpaceSrgb);
    makeWorkFormats(space);
    // The copies are taken after the work formats are made and before tags are added, which leaves
    // the plain formats without a tag plane.
    workFormatTagged = workFormat;
    workAlphaFormatTagged = workAlphaFormat;
    if (tagged)
        addTagPlanes(tagBits);
}

void pntColorMgr::makeWorkFormats(uint32_t space) {
    const pntPlaneFormat_t alpha8 = makePlane(pntPlaneAlpha | pntPlaneBlackOnes, 8, 1);
    const pntPlaneFormat_t alpha16 = makePlane(pntPlaneAlpha | pntPlaneBlackOnes, 16, 1);
    const auto make = [&](uint32_t id, std::initializer_list<pntPlaneFormat_t> planes) {
        return makeFormat(id, space, deviceFormat, planes);
    };
    if (space == pntSpaceScrgb) {
        // Three samples of 16 bits make 48. On the biased scale, 4096 + 8192 * value, white isn't
        // all ones, so the plane states both ends: 12288 for 1 and 4096 for 0.
        pntPlaneFormat_t color =
            makePlane(pntPlaneWhiteValue | pntPlaneBlackValue | pntPlaneScrgb, 48, 3);
        color.white = biasedGray(12288);
        color.black = biasedGray(4096);
        workFormat = make(pntFormatScrgb, {color});
        workAlphaFormat = make(pntFormatScrgbAlpha, {color, alpha16});
        alphaFormat = make(pntFormatAlpha16, {alpha16});
        return;
    }
    alphaFormat = makeFormat(pntFormatAlpha8, pntSpaceSrgb, deviceFormat, {alpha8});
    if (space == pntSpaceSrgb) {
        const pntPlaneFormat_t color = makePlane(pntPlaneWhiteOnes | pntPlaneReversed, 24, 3);
        workFormat = make(pntFormatSrgb, {color});
        workAlphaFormat = make(pntFormatSrgbAlpha, {color, alpha8});
        return;
    }
    // Other spaces have no fixed format ids. While space and resolution stay as they were, the
    // last page's formats are kept with their ids; after a change new ids tell the formats from
    // the old ones.
    if (workAlphaFormat.colorSpace == space && workAlphaFormat.xRes == deviceFormat.xRes &&
        workAlphaFormat.yRes == deviceFormat.yRes)
        return;
    const pntPlaneFormat_t color = makePlane(pntPlaneWhiteOnes, 24, 3);
    workAlphaFormat = make(newFormatId(), {color, alpha8});
    workFormat = make(newFormatId(), {color});
}

void pntColorMgr::addTagPlanes(uint32_t bits) {
    const auto add = [bits](pntFormat_t& format, uint32_t id) {
        pntPlaneFormat_t tag = makePlane(pntPlaneTag | pntPlaneBlackOnes, bits, 1);
        tag.xRes = format.xRes;
        tag.yRes = format.yRes;
        // The tag goes last, so the planes before it keep their places: in workAlphaFormatTagged
        // colour is 0, alpha 1 and the tag 2.
        format.planes[format.planeCount++] = tag;
        format.flags |= pntFormatHasTag;
        format.id = id;
    };
    // The work formats get new ids on each page with tags, while the device formats have fixed
    // ones.
    add(workAlphaFormatTagged, newFormatId());
    add(workFormatTagged, newFormatId());
    add(deviceFormatTagged, pntFormatDeviceColorTag);
    add(deviceGrayFormatTagged, pntFormatDeviceGrayTag);
}

// --------------------------------------------------------------------------------- conversions

bool pntColorMgr::convertColor(uint32_t sourceSpace, const pntColor_t& source,
                               uint32_t destinationSpace, pntColor_t& destination,
                               const cmnRect& bounds, uint32_t& hints) {
    // Checked before anything is written, since a ninth sample would have no room in a colour.
    if (source.channels > kMostChannels || destination.channels > kMostChannels) {
        report("pntColorMgr::convertColor", "Color has too many channels; src: %u, dst: %u",
               uint32_t{source.channels}, uint32_t{destination.channels});
        return false;
    }
    // The output filters the hints before the cache gets them, and the caller sees the result even
    // if no conversion follows.
    output.filterHints(hints);
    if (sourceSpace == destinationSpace) {
        rovColorEncode(source, destination);
        return true;
    }
    if (!(source.flags & pntColorFloat))
        return colors.convertColor(sourceSpace, source, destinationSpace, destination, bounds,
                                   hints);
    // The output takes integers.
    pntColor_t samples;
    // scRGB values may lie outside 0 to 1, which the biased encoding can hold: -0.5 becomes 0 and
    // 2.0 becomes 20480. For other spaces the samples get 16 bits if the destination has them,
    // otherwise 8.
    samples.channels = source.channels;
    samples.flags = source.flags & pntColorReversed;
    if (sourceSpace == pntSpaceScrgb)
        samples.flags |= pntColor16Bit | pntColorBiased;
    else
        samples.flags |= destination.flags & pntColor16Bit ? pntColor16Bit : pntColor8Bit;
    rovColorEncode(source, samples);
    return colors.convertColor(sourceSpace, samples, destinationSpace, destination, bounds, hints);
}

bool pntColorMgr::convertImage(const pntBitmap& source, pntBitmap& destination,
                               const cmnRect& bounds, uint32_t& hints) {
    return output.convertImage(source, destination, bounds, hints) ||
           cmnFail(cmnAboutImages, cmnFailed, "pntColorMgr::convertImage",
                   "Output module failed to color convert image; err: %d", output.status);
}

bool pntColorMgr::convertPalette(const pntPalette& source, pntPalette& destination,
                                 const cmnRect& bounds, uint32_t& hints) {
    const char* location = "pntColorMgr::convertPalette";
    // A copy, because the loop below writes to the entry it comes from. Each palette needs at
    // least one entry, as the first gives the shape.
    const pntColor_t wanted = destination[0];
    if (source[0].channels > kMostChannels || wanted.channels > kMostChannels ||
        source.count() != destination.count()) {
        report(location, "Palettes don't match; channels: %u to %u, entries: %u to %u",
               uint32_t{source[0].channels}, uint32_t{wanted.channels}, source.count(),
               destination.count());
        return false;
    }
    // The conversion fills in samples and nothing else, so each entry gets its encoding, channel
    // count and alpha beforehand.
    for (uint32_t i = 0; i < destination.count(); ++i) {
        destination[i] = wanted;
        destination[i].alpha = source[i].alpha;
    }
    const pntFormat_t sourceFormat = paletteFormat(source, bandFormat);
    const pntFormat_t destinationFormat = paletteFormat(destination, bandFormat);
    // With the palette seen as an image, the output is called once, however many entries there
    // are.
    PaletteView to(destinationFormat, destination);
    return output.convertImage(PaletteView(sourceFormat, source), to, bounds, hints) ||
           cmnFail(cmnAboutImages, cmnFailed, location,
                   "Output module failed to color convert palette; err: %d", output.status);
}

// ------------------------------------------------------------------------------------- textures

cmnRef<pntTexture> pntColorMgr::_textureColor(uint32_t space, const pntColor_t& color,
                                              const pntFormat_t& format, const cmnRect& bounds,
                                              uint32_t& hints) {
    const char* location = "pntColorMgr::_textureColor";
    // The band's planes are made of whole device pixels. A colour for the band is therefore
    // encoded like a device pixel, while the texture is still asked for in the band's format.
    const pntFormat_t& pixels = format.id == bandFormat.id       ? deviceFormat
                                : format.id == bandGrayFormat.id ? deviceGrayFormat
                                                                 : format;
    pntColor_t own;
    pntColorShapeFor(pixels.planes[0], own);
    if (!convertColor(space, color, format.colorSpace, own, bounds, hints)) {
        report(location, "Failed to convert color from source to destination colorspace");
        return {};
    }
    cmnRef<pntTexture> texture;
    // Making a texture may throw. The exception stops here and becomes a null answer.
    try {
        texture = textures.solidTexture(format.colorSpace, own, format, bounds, hints);
    } catch (const std::exception& failure) {
        cmnCaught(location, failure, cmnAboutColors);
    }
    if (!texture)
        report(location, "Failed to construct texture for color");
    return texture;
}

// The format that an image has to have before it can become a texture of the wanted one; null when
// it has that already. An image without tags needs none: the texture gets them.
const pntFormat_t* pntColorMgr::conversionTarget(const pntFormat_t& image,
                                                 const pntFormat_t& wanted) {
    // The band's planes are made of the device's pixels.
    struct Family {
        const pntFormat_t* plain;
        const pntFormat_t* tagged;
        const pntFormat_t* band;
    };
    // On pages without tags the plain and the tagged format share an id, and the choice below
    // still comes out right.
    const Family families[] = {
        {&deviceFormat, &deviceFormatTagged, &bandFormat},
        {&deviceGrayFormat, &deviceGrayFormatTagged, &bandGrayFormat},
        {&workFormat, &workFormatTagged, nullptr},
        {&workAlphaFormat, &workAlphaFormatTagged, nullptr},
        {&alphaFormat, &alphaFormat, nullptr},
    };
    for (const auto& [plain, tagged, band] : families) {
        const pntFormat_t* target = plain;
        // For the device and its band the image keeps its tags if it has them. An image in
        // workFormat that is wanted as bandFormat has to become deviceFormat first; one in
        // deviceFormatTagged can stay as it is.
        if (band && (wanted.id == band->id || wanted.id == plain->id))
            target = image.hasTag() ? tagged : plain;
        else if (wanted.id == tagged->id && image.id != plain->id)
            target = tagged;
        else if (wanted.id != tagged->id && wanted.id != plain->id)
            continue;
        return image.id == target->id ? nullptr : target;
    }
    // Outside the page's formats the colour space alone decides.
    if (image.colorSpace == wanted.colorSpace)
        return nullptr;
    scratch_.resize(0, 0);  // may have that format still
    // Kept in a member because the answer points to it and is used after this call.
    requestFormat_ = wanted;
    return &requestFormat_;
}

// On success the scratch bitmap is locked.
bool pntColorMgr::convertToScratch(const pntBitmap& image, const pntFormat_t& target,
                                   const cmnRect& bounds, uint32_t& hints) {
    cmnMeter::charge(cmnCost::convertedPixel, cmnRectArea(image.rect()));
    // The last image's storage goes before the new format comes, since number and size of the
    // planes may differ.
    for (pntPlane_t& plane : scratch_.planes) {
        plane.freeLocalStorage();
        plane = {};
    }
    scratch_.unload();
    scratch_.setFormatAndSize(target, image.width, image.height);
    // With the image's position the texture covers the same pixels of the page.
    scratch_.x = image.x;
    scratch_.y = image.y;
    // The lock comes first, as convertImage expects both bitmaps to be locked.
    scratch_.lock();
    if (convertImage(image, scratch_, bounds, hints))
        return true;
    // A lock left behind would make textureImage refuse the next image.
    scratch_.unlock();
    return false;
}

cmnRef<pntTexture> pntColorMgr::textureImage(const pntBitmap& image, const pntFormat_t& format,
                                             const cmnRect& bounds, uint32_t& hints) {
    const char* location = "pntColorMgr::textureImage";
    // A lock means that a texture still views the pixels which the next conversion would
    // overwrite.
    if (scratch_.isLocked()) {
        report(location, "The texture of the last image is still in use");
        return {};
    }
    const pntBitmap* source = &image;
    cmnRef<pntTexture> texture;
    try {
        if (const pntFormat_t* target = conversionTarget(*image.format, format)) {
            if (!convertToScratch(image, *target, bounds, hints)) {
                report(location, "Failed to color convert source image");
                return {};
            }
            source = &scratch_;
        }
        texture = textures.imageTexture(*source, format, bounds, hints);
    } catch (const std::exception& failure) {
        cmnCaught(location, failure, cmnAboutColors);
    }
    if (!texture)
        report(location, "Failed to texture image data");
    // A cache-exempt texture of the scratch bitmap takes the lock over and so holds off the next
    // image. Otherwise the lock is undone here, also when making the texture failed or threw after
    // the conversion.
    if (texture && texture->isCacheExempt() && source == &scratch_)
        texture->keepLocked(scratch_);
    else
        scratch_.unlock();
    return texture;
}
