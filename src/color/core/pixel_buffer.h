// An image as the colour transforms see it, and arrays of samples.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "color/core/object.h"
#include "color/core/stream.h"

// One plane of a packed image: some of the channels as bit fields, first bit highest.
struct CmmPlaneRecord {
    uint32_t channels = 0;
    uint32_t rowBytes = 0;
    uint32_t bitsPerPixel = 0;
    uint8_t* data = nullptr;           // first row
    std::vector<uint32_t> bitOffsets;  // per channel, within a pixel
    // Per channel. A field of w > 0 bits fills the sample from its top; -w bits are taken as they
    // are, at the sample's low end.
    std::vector<int32_t> bitWidths;
};

constexpr uint32_t CMM_LAYOUT_REVERSED = 0x1000;  // the channels lie in reverse order
constexpr uint32_t CMM_LAYOUT_OFFSETS = 0x2000;   // in another order than 0, 1, 2 ...
constexpr uint32_t CMM_LAYOUT_PLANES = 0x8000;    // in more than one plane

// A copy shares the pixels; CmmPixelBufferClone copies them. Steps and offsets count samples, not
// bytes. In a packed image (planes not empty) `data` is null and the other fields describe the
// interleaved row that CmmPixelUnpack writes.
struct CmmPixelBuffer {
    uint32_t flags = 0;  // channels, sampleBytes << 8, CMM_LAYOUT_*
    uint32_t channels = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t sampleBytes = 0;  // 1 or 2
    uint32_t pixelStep = 0;
    int64_t rowStep = 0;
    uint8_t* data = nullptr;                                 // first sample of the first row
    std::array<int32_t, CMM_MAX_CHANNELS> channelOffsets{};  // always filled
    std::vector<CmmPlaneRecord> planes;
    std::shared_ptr<uint8_t[]> storage;  // pixels of its own, when it has some
    uint32_t storageRows = 0;

    bool packed() const { return !planes.empty(); }
    uint64_t pixelBytes() const { return uint64_t(pixelStep) * sampleBytes; }
    int64_t rowBytes() const { return rowStep * int64_t(sampleBytes); }
    uint8_t* row(uint32_t y) const { return data + int64_t(y) * rowBytes(); }
};

struct CmmPixelLayout {
    uint32_t channels = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t sampleBytes = 0;                       // 0: follows from the pixel's size
    uint32_t bytesPerPixel = 0;                     // 0: channels x sampleBytes
    uint64_t rowStride = 0;                         // bytes; raised to the width of a row
    std::span<const uint32_t> channelOffsets = {};  // bytes; empty: 0, 1, 2 ... samples
    bool ownStorage = false;  // pixels of its own: zeroed, or copied from the data given
};

// CMM_INVALID for an impossible layout.
CmmStatus CmmPixelBufferCreate(CmmPixelBuffer& buffer, const CmmPixelLayout& layout,
                               const void* data = nullptr);

// A packed image with storage of its own: one entry of channelCounts and rowBytes a plane.
CmmStatus CmmPlanarBufferCreate(CmmPixelBuffer& buffer, std::span<const uint32_t> channelCounts,
                                std::span<const uint32_t> rowBytes, uint32_t width, uint32_t height,
                                std::span<const uint32_t> channelOffsets = {});

CmmPixelBuffer CmmPixelBufferClone(const CmmPixelBuffer& buffer);

// Sets the number of rows, then points the buffer at the data or, when it has storage, copies them.
// CMM_INVALID for more rows than the storage has.
CmmStatus CmmPixelBufferSetData(CmmPixelBuffer& buffer, uint32_t height, const void* data);

// Identifies the layout; the pixels do not count.
CmmDigest CmmPixelBufferDigest(const CmmPixelBuffer& buffer);

// A row of a packed image to and from interleaved samples (channel after channel, pixel after
// pixel, width x channels samples of sampleBytes). Only the row's own bits are read or written.
void CmmPixelUnpack(const CmmPixelBuffer& buffer, uint32_t row, void* samples);
void CmmPixelPack(const CmmPixelBuffer& buffer, uint32_t row, const void* samples);

// Numbers in host order: count entries of some channels.
struct CmmSampleArray {
    uint32_t channels = 0;
    uint32_t count = 0;
    CmmValueType type = CMM_VALUE_FLOAT;
    uint32_t bits = 0;  // significant bits of integers (0: all); fraction bits of CMM_VALUE_FIXED
    void* data = nullptr;
};

inline CmmSampleArray CmmFloatSamples(float* data, uint32_t channels, uint32_t count) {
    return {channels, count, CMM_VALUE_FLOAT, 0, data};
}

// Converts what both arrays have. Floats are on the scale of 0 to 255: integers of b bits fill it,
// a fixed-point 1.0 is 255. CMM_UNSUPPORTED for a pair of types without a conversion.
CmmStatus CmmSamplesConvert(const CmmSampleArray& source, const CmmSampleArray& destination);
