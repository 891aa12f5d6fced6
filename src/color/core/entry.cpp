/*
 * Turns calls from outside into engine operations and their statuses into result numbers. Work
 * done here, such as loading a profile or describing pixel buffers, runs in a lambda under
 * result(), while loading a world and applying it to an image pass straight through. A single
 * colour takes the same path as an image, through CmmWorkersRun and the world's pair.
 */
#include "color/core/entry.h"

namespace {

// The guard comes first, so a std::bad_alloc becomes CMM_OUT_OF_MEMORY and then 2. An exception
// that CmmGuard doesn't catch ends the program, since it is noexcept.
template <class Function>
int32_t result(Function&& function) {
    return CmmResultFromError(CmmGuard(function));
}

// A colour is an image of one pixel; no memory is taken for it.
CmmStatus colorBuffer(CmmPixelBuffer& buffer, const CmmColorFormat& format, const void* samples) {
    return CmmPixelBufferCreate(buffer,
                                {.channels = format.channels,
                                 .width = 1,
                                 .height = 1,
                                 .bytesPerPixel = format.bytesPerPixel,
                                 .channelOffsets = format.channelOffsets},
                                samples);
}

}  // namespace

int32_t CmmProfileLoadMemory(CmmProfilePtr& profile, const CmmSource& source) {
    // Cleared before anything can fail, so that no early return leaves the caller's old profile in
    // place.
    profile.reset();
    return result([&] {
        std::unique_ptr<CmmStream> stream;
        CMM_TRY(CmmSourceStreamOpen(stream, source));
        auto read = std::make_shared<CmmProfile>();
        CMM_TRY(CmmProfileRead(*read, *stream));
        // Handed over only after the whole read has succeeded; a half-read profile is dropped with
        // the local pointer.
        profile = std::move(read);
        return CMM_OK;
    });
}

int32_t CmmWorldLoad(CmmWorldPtr& world, std::span<const CmmProfilePtr> profiles,
                     std::span<const uint32_t> intents, uint32_t flags,
                     const CmmFileReader& files) {
    return CmmResultFromError(CmmWorldCreate(world, profiles, intents, flags, files));
}

int32_t CmmImageBufferCreate(CmmPixelBuffer& buffer, bool ownStorage, uint32_t channels,
                             uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                             uint64_t rowStride, std::span<const uint32_t> channelOffsets) {
    return result([&] {
        // C++ wants these named fields in the order in which the struct declares them.
        return CmmPixelBufferCreate(buffer, {.channels = channels,
                                             .width = width,
                                             .height = height,
                                             .bytesPerPixel = bytesPerPixel,
                                             .rowStride = rowStride,
                                             .channelOffsets = channelOffsets,
                                             .ownStorage = ownStorage});
    });
}

int32_t CmmWorldApplyImage(CmmContext& context, const CmmWorld& world, const CmmPixelBuffer& source,
                           const CmmPixelBuffer& destination) {
    // No guard here: CmmWorkersRun has to report its failures as a status.
    return CmmResultFromError(CmmWorkersRun(context, world.pair, source, destination));
}

int32_t CmmWorldApplyColor(CmmContext& context, const CmmWorld& world, const uint8_t* source,
                           uint32_t channels, uint8_t* destination) {
    // One byte a channel on both sides: with channels = 4 the destination pixel is 4 bytes, in
    // order.
    return CmmWorldApplyColorEx(context, world, {3, 3}, source, {channels, channels}, destination);
}

int32_t CmmWorldApplyColorEx(CmmContext& context, const CmmWorld& world,
                             const CmmColorFormat& sourceFormat, const void* source,
                             const CmmColorFormat& destinationFormat, void* destination) {
    return result([&] {
        CmmPixelBuffer from, to;
        // CMM_TRY leaves only the lambda, so result() still translates the status. Both buffers
        // must be accepted before the world runs.
        CMM_TRY(colorBuffer(from, sourceFormat, source));
        CMM_TRY(colorBuffer(to, destinationFormat, destination));
        return CmmWorkersRun(context, world.pair, from, to);
    });
}
