#pragma once

#include <array>
#include <cstdint>

// What stands before the palette of a Windows bitmap file whose rows run from top to bottom, each
// filled up to 32 bits.
struct pntBmpHeaders {
    static constexpr uint32_t kFileHeaderSize = 14;
    static constexpr uint32_t kSize = kFileHeaderSize + 40;  // with the info header

    int32_t width;
    int32_t height;
    uint32_t bitsPerPixel;
    uint32_t paletteEntries = 0;
    uint32_t xRes = 72;  // dots per inch
    uint32_t yRes = 72;

    uint64_t rowBytes() const {
        return (static_cast<uint64_t>(width) * bitsPerPixel + 31) / 32 * 4;
    }
    // The format holds at most UINT32_MAX.
    uint64_t fileSize() const;
    std::array<uint8_t, kSize> bytes() const;
};

// A 16-bit sample with 4096 as 0.0 and 12288 as 1.0, as an 8-bit one with the transfer curve of
// ITU-R BT.709.
uint8_t pntScRgb16To8(uint16_t value);
