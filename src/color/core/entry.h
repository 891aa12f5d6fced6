// The engine as its callers outside see it: every operation is guarded and answers with a result
// number, 0 for success (CmmResultFromError).
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "color/core/workers.h"
#include "color/transform/world.h"

// Loads an ICC profile or a WCS document from memory or a file; on failure `profile` is null.
int32_t CmmProfileLoadMemory(CmmProfilePtr& profile, const CmmSource& source);

int32_t CmmWorldLoad(CmmWorldPtr& world, std::span<const CmmProfilePtr> profiles,
                     std::span<const uint32_t> intents, uint32_t flags,
                     const CmmFileReader& files = {});

// An image without pixels yet (CmmPixelBufferSetData); its sample size follows from the pixel's
// size. Offsets are in bytes, one a channel, or none.
int32_t CmmImageBufferCreate(CmmPixelBuffer& buffer, bool ownStorage, uint32_t channels,
                             uint32_t width, uint32_t height, uint32_t bytesPerPixel,
                             uint64_t rowStride, std::span<const uint32_t> channelOffsets = {});

int32_t CmmWorldApplyImage(CmmContext& context, const CmmWorld& world, const CmmPixelBuffer& source,
                           const CmmPixelBuffer& destination);

// One colour of three 8-bit channels into one of some 8-bit channels.
int32_t CmmWorldApplyColor(CmmContext& context, const CmmWorld& world, const uint8_t* source,
                           uint32_t channels, uint8_t* destination);

struct CmmColorFormat {
    uint32_t channels = 0;
    uint32_t bytesPerPixel = 0;
    std::span<const uint32_t> channelOffsets = {};  // bytes; none: in order
};
int32_t CmmWorldApplyColorEx(CmmContext& context, const CmmWorld& world,
                             const CmmColorFormat& sourceFormat, const void* source,
                             const CmmColorFormat& destinationFormat, void* destination);
