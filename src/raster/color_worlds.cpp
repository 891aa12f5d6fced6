/*
 * Converts solid colours and bitmaps between two registered profiles with the imaging services'
 * colour manager. convertColor and convertImage both ask findWorld for the pair's transform, which
 * comes from the kept list or is made from the profiles' data, and then apply it to records that
 * describe the samples. The list is ordered by last use and must hold nothing of a profile that
 * was replaced or removed. Trouble with profiles is logged and answered with false, while passOn
 * turns a lack of memory and the end of the page's allowance into exceptions.
 */
#include "raster/color_worlds.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "bitmap/bitmap.h"
#include "bitmap/encoding.h"
#include "color/transform/world.h"
#include "foundation/attempt.h"
#include "raster/color_encode.h"
#include "resource_parts/profile.h"

namespace {

uint64_t bytesOf(const ImxCmmWorld& world) {
    return static_cast<const CmmWorld*>(world.world)->pair.bytes();
}

template <class... Args>
void report(const char* location, const char* format, const Args&... args) {
    cmnErrorLog::Add(cmnAboutColors, cmnFailed, cmnRecord, location, format, args...);
}

// Throws on what is not for the profiles to answer for: a lack of memory, a cancel and the end of
// the page's allowance.
int32_t passOn(int32_t result) {
    if (result == IMX_ERR_OUTOFMEMORY)
        throw std::bad_alloc();
    // Charging 0 adds no work but throws if the page has been stopped, so that a failure caused by
    // this isn't blamed on the profiles.
    if (result != 0)
        cmnMeter::charge(0);
    return result;
}

// The source only points into the block that is returned, so the caller has to hold the block
// until the world is made.
cmnBlock<uint8_t[]> readProfile(xpsProfile& profile, ImxSource& source) {
    cmnBlock<uint8_t[]> data = pntProfileData(profile, source.size);
    source.kind = IMX_SOURCE_MEMORY;
    source.location = data.get();
    return data;
}

// The colour plane alone.
IMO_BITMAP describe(const pntPlaneFormat_t& format, int32_t width, int32_t height, uint64_t stride,
                    const uint8_t* data) {
    pntPlane_t plane;
    plane.data = const_cast<uint8_t*>(data);
    plane.stride = stride;
    plane.width = width;
    plane.height = height;
    plane.writes = 1;
    IMO_BITMAP record{};
    record.width = static_cast<uint32_t>(width);
    record.height = static_cast<uint32_t>(height);
    record.planeCount = 1;
    record.planes[0] = pntPlaneRecord(format, plane);
    return record;
}

// Gives back the services' error code and leaves throwing to the caller. A uniform source costs
// one pixel and makes the destination solid; otherwise the area that both planes cover is
// converted.
int32_t convertPlane(ImxCmmWorld* world, const pntPlaneFormat_t& sourceFormat,
                     const pntPlane_t& source, const pntPlaneFormat_t& format, pntPlane_t& plane) {
    if (source.isEmpty())
        return IMX_ERR_INVALIDPARAM;
    if (source.isUniform()) {
        uint8_t pixel[sizeof plane.solid] = {};
        const IMO_BITMAP from =
            describe(sourceFormat, 1, 1, sizeof pixel, source.pixelSource(sourceFormat));
        IMO_BITMAP to = describe(format, 1, 1, sizeof pixel, pixel);
        const int32_t result = ImxCmmWorldApplyImageEx(world, &from, &to);
        if (result == 0)
            plane.setSolid(pixel, sizeof pixel);
        return result;
    }
    if (format.channels > world->destChannels)
        plane.eraseColour(format);  // the channels that don't come are 0, as in solid colours
    // Comes before `to` is described, as the record copies the data pointer and stride as they are
    // at that moment.
    plane.settle(format);
    const int32_t width = std::min(source.width, plane.width);
    const int32_t height = std::min(source.height, plane.height);
    const IMO_BITMAP from = describe(sourceFormat, width, height, source.stride, source.data);
    IMO_BITMAP to = describe(format, width, height, plane.stride, plane.data);
    ++plane.writes;
    return ImxCmmWorldApplyImageEx(world, &from, &to);
}

}  // namespace

// Samples are copied as they lie, and the flags say how to read them. Both refusals come before
// the record is touched.
bool pntColorRecord(const pntColor_t& color, IMO_COLOR& record) {
    if (color.flags & pntColorFloat || pntColorSize(color) > sizeof record.samples)
        return false;
    record = {};
    record.channels = color.channels;
    if (!(color.flags & pntColor8Bit))
        record.flags |= IMO_COLOR_16BIT;
    if (color.flags & pntColorReversed)
        record.flags |= IMO_COLOR_REVERSE;
    std::memcpy(record.samples, color.samples, pntColorSize(color));
    return true;
}

IMO_PLANE pntPlaneRecord(const pntPlaneFormat_t& format, const pntPlane_t& plane) {
    IMO_PLANE record{};
    record.bitsPerPixel = static_cast<uint8_t>(format.bits);
    if (pntSampleBits(format) == 16)
        record.flags |= IMO_PLANE_16BIT;
    if (format.flags & pntPlaneReversed)
        record.flags |= IMO_PLANE_REVERSE;
    if (format.flags & pntPlaneTag)
        record.flags |= IMO_PLANE_TAG;
    record.content = plane.writes;
    record.width = static_cast<uint32_t>(plane.width);
    record.height = static_cast<uint32_t>(plane.height);
    record.stride = static_cast<uint32_t>(plane.stride);
    record.data = plane.data;
    return record;
}

// The remainder test wants whole sets of samples: 24 bits with 3 channels of 8 pass, 32 bits leave
// 8 over and fail. The test of the channel count stands before it to keep the divisor from being
// 0, and that for 8 bits is needed because 0 bits would leave no remainder.
bool pntIsConvertible(const pntPlaneFormat_t& format) {
    const pntEncoding encoding = pntEncodingOf(format);
    return (encoding == pntEncoding::U8 || encoding == pntEncoding::U16) && format.padBits == 0 &&
           !(format.flags & pntPlanePalette) && format.channels > 0 &&
           format.bits % (pntSampleBits(format) * format.channels) == 0 && format.bits >= 8;
}

// `size` is set even when the answer is null, so it means something only along with a block.
cmnBlock<uint8_t[]> pntProfileData(xpsProfile& profile, uint32_t& size) {
    const uint64_t bytes = profile.getSize();
    size = static_cast<uint32_t>(bytes);
    if (bytes == 0 || bytes > UINT32_MAX)
        return nullptr;
    cmnBlock<uint8_t[]> data(cmnAllocArray<uint8_t>(bytes));
    if (!data)
        throw std::bad_alloc();
    return profile.readHead(size, data.get()) ? std::move(data) : nullptr;
}

pntOutCmm::pntOutCmm(uint64_t worldBytes) : cmm_(ImxCmmInit()), worldBytes_(worldBytes) {
    if (!cmm_)
        cmnErrorLog::Add(cmnAboutColors, cmnFailed, cmnRecordAndThrow, "pntOutCmm::pntOutCmm",
                         "Failed to initialize color manager");
}

// Members go in reverse order of declaration, so the worlds are destroyed before the context that
// they were made with.
pntOutCmm::~pntOutCmm() = default;

bool pntOutCmm::profileAdd(xpsProfile& profile) {
    // An id that is used again stands for other colours.
    profileRemove(profile);
    profiles_[profile.colorSpace()] = &profile;
    return true;
}

// Goes by the id alone: whichever profile is registered under it is dropped, with the worlds that
// lead from it or to it. Pointers that findWorld gave for those worlds dangle afterwards.
void pntOutCmm::profileRemove(const xpsProfile& profile) {
    const uint32_t id = profile.colorSpace();
    profiles_.erase(id);
    std::erase_if(
        worlds_, [id](const MapNode& node) { return node.source == id || node.destination == id; });
}

// The pointer belongs to worlds_ and is good until a later call makes a world or removes a
// profile. Pairs have a direction: 1 to 7 and 7 to 1 are two worlds.
ImxCmmWorld* pntOutCmm::findWorld(uint32_t sourceSpace, uint32_t destinationSpace) {
    const auto found = std::find_if(worlds_.begin(), worlds_.end(), [&](const MapNode& node) {
        return node.source == sourceSpace && node.destination == destinationSpace;
    });
    if (found != worlds_.end()) {
        // Moves the world to the end and keeps the others in order: A B C with A found becomes B C
        // A.
        std::rotate(found, found + 1, worlds_.end());
        return worlds_.back().world.get();
    }
    World world = makeWorld(sourceSpace, destinationSpace);
    if (!world)
        return nullptr;
    // The new world counts first and is kept whatever its size. Going back from the latest, older
    // ones stay while the sum fits: with a limit of 10, worlds A B C of 4 each and a new one of 4,
    // C makes 8 and stays, B would make 12, so A and B go.
    uint64_t bytes = bytesOf(*world);
    auto kept = worlds_.end();
    while (kept != worlds_.begin() && (bytes += bytesOf(*kept[-1].world)) <= worldBytes_)
        --kept;
    worlds_.erase(worlds_.begin(), kept);
    worlds_.push_back({sourceSpace, destinationSpace, std::move(world)});
    return worlds_.back().world.get();
}

pntOutCmm::World pntOutCmm::makeWorld(uint32_t sourceSpace, uint32_t destinationSpace) {
    const char* location = "pntOutCmm::findWorld";
    const auto source = profiles_.find(sourceSpace);
    const auto destination = profiles_.find(destinationSpace);
    if (source == profiles_.end() || destination == profiles_.end()) {
        report(location, "Failed to locate profiles; sid: %u, did: %u", sourceSpace,
               destinationSpace);
        return nullptr;
    }
    ImxSource from{}, to{};
    const auto sourceData = readProfile(*source->second, from);
    const auto destinationData = readProfile(*destination->second, to);
    if (!sourceData || !destinationData) {
        report(location, "Failed to load profile data; suri: %ls, duri: %ls",
               source->second->name(), destination->second->name());
        return nullptr;
    }
    ImxCmmWorld* world = nullptr;
    const int32_t result = passOn(ImxCmmWorldCreateEx(cmm_.get(), &from, &to, IMX_CMMINTENT_DEFAULT,
                                                      IMX_CMMFLAG_WCS, &world));
    if (result != 0) {
        report(location, "Failed to construct color world for profiles; sid: %u, did: %u, err: %d",
               sourceSpace, destinationSpace, result);
        return nullptr;
    }
    return World(world);
}

bool pntOutCmm::convertColor(uint32_t sourceSpace, const pntColor_t& source,
                             uint32_t destinationSpace, pntColor_t& destination) {
    const char* location = "pntOutCmm::convertColor";
    try {
        ImxCmmWorld* world = findWorld(sourceSpace, destinationSpace);
        if (!world) {
            report(location, "Failed to find colorworld for conversion; sid: %u, did: %u",
                   sourceSpace, destinationSpace);
            return false;
        }
        IMO_COLOR from, to;
        // Stays as it is when either colour doesn't fit a record, so that this is reported like a
        // failed call.
        int32_t result = IMX_ERR_INVALIDPARAM;
        if (pntColorRecord(source, from) && pntColorRecord(destination, to))
            result = passOn(ImxCmmWorldApplyColorEx(world, &from, &to));
        if (result != 0) {
            report(location, "Conversion of solid color failed; err: %d", result);
            return false;
        }
        destination.alpha = source.alpha;
        std::memcpy(destination.samples, to.samples, pntColorSize(destination));
        return true;
    } catch (const std::exception& failure) {
        return cmnCaught(location, failure, cmnAboutColors);
    }
}

bool pntOutCmm::convertImage(const pntBitmap& source, pntBitmap& destination) {
    const char* location = "pntOutCmm::convertImage";
    const pntFormat_t& from = *source.format;
    const pntFormat_t& to = *destination.format;
    if (from.colorSpace == to.colorSpace || to.id == pntFormatAlpha8 || to.id == pntFormatAlpha16) {
        source.convertInto(destination);
        return true;
    }
    ImxCmmWorld* world = findWorld(from.colorSpace, to.colorSpace);
    if (!world) {
        report(location, "Failed to find colorworld for conversion; sid: %u, did: %u",
               from.colorSpace, to.colorSpace);
        return false;
    }
    // Planes that can't be converted end in the throw below, like a failed call. A missing world
    // has already given false, with the destination untouched.
    int32_t result = IMX_ERR_UNSUPPORTED;
    if (pntIsConvertible(from.planes[0]) && pntIsConvertible(to.planes[0]))
        result = passOn(convertPlane(world, from.planes[0], source.planes[0], to.planes[0],
                                     destination.planes[0]));
    if (result != 0)
        cmnErrorLog::Add(cmnAboutColors, cmnFailed, cmnRecordAndThrow, location,
                         "Application of colorworld to source image failed; err: %d", result);
    // The world has seen only planes[0], so alpha is taken over separately.
    if (to.hasAlpha())
        source.convertInto(destination, true);
    return true;
}
