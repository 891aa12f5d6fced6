#pragma once

#include <cstdint>
#include <cstring>

// What the pixels of a bitmap mean: colour values, planes and pixel formats.
//
// A bitmap is up to eight planes over one rectangle. Rows run from top to bottom. Packed planes (1
// to 4 bits per pixel) hold pixels from the most significant bit of each byte on, their rows fill
// up to 32 bits; byte planes hold samples in channel order, 16-bit samples little-endian.

inline constexpr uint32_t pntPlanesMax = 8;

// Encodings of a colour's samples.
enum pntColorFlag : uint16_t {
    pntColor8Bit = 0x1,
    pntColor16Bit = 0x2,
    pntColorFloat = 0x4,
    pntColorReversed = 0x8,        // last channel first: blue, green, red
    pntColorPremultiplied = 0x10,  // by alpha; ignored when encodings are compared
    pntColorBiased = 0x20,         // 16 bits, 4096 is 0.0 and 12288 is 1.0
};

struct pntColor_t {
    union {
        uint8_t samples[32];  // also the raw pixel, where a plane's value is meant
        uint16_t samples16[16];
        float samplesFloat[8];
    };
    float alpha;
    uint8_t channels;
    uint16_t flags;  // pntColorFlag

    pntColor_t() : samples{}, alpha(1.0f), channels(0), flags(0) {}
};

// Ids of the colour profiles that formats and colours name; from 7 on those of the job.
enum pntColorSpace : uint32_t {
    pntSpaceNone = 0,
    pntSpaceSrgb = 1,
    pntSpaceScrgb = 2,
    pntSpaceSgray = 3,
    pntSpaceScgray = 4,
    pntSpaceDevice = 5,
    pntSpaceDeviceGray = 6,
    pntSpaceFirstFree = 7,
};

enum pntPlaneFormatFlag : uint16_t {
    pntPlaneWhiteOnes = 0x1,   // white has all bits set
    pntPlaneWhiteValue = 0x2,  // white is the value `white`; without either it is all zeros
    pntPlaneBlackOnes = 0x4,
    pntPlaneBlackValue = 0x8,  // as for white
    pntPlaneAlpha = 0x10,
    pntPlanePalette = 0x20,  // pixels are indexes into the plane's palette
    pntPlaneReversed = 0x40,
    // Extended range: alone 16-bit samples with 4096 as 0.0 and 12288 as 1.0; in decoded images
    // together with one of the next four.
    pntPlaneScrgb = 0x80,
    pntPlaneHalf = 0x100,
    pntPlaneFloat = 0x200,
    pntPlaneFixed = 0x400,           // 13 fraction bits of 16, or 24 of 32
    pntPlaneSharedExponent = 0x800,  // 32 bits: three mantissas and an exponent
    pntPlaneFiveBit = 0x1000,        // 5-bit channels in 16 bits; with pntPlaneReversed
    pntPlaneTag = 0x2000,            // the kind of object of each pixel
};

struct pntPlaneFormat_t {
    uint16_t flags = 0;    // pntPlaneFormatFlag
    uint16_t bits = 0;     // per pixel: 1 to 4, 8, 16, 24, 32 or 48
    uint8_t channels = 0;  // samples per pixel
    uint8_t padBits = 0;   // stored behind the bits of each pixel
    uint32_t xRes = 0;     // the format's, unless that has pntFormatMixedRes
    uint32_t yRes = 0;
    pntColor_t white;
    pntColor_t black;

    uint32_t storedBits() const { return uint32_t{bits} + padBits; }
    bool isPacked() const { return storedBits() < 8; }
    // Bytes from one row to the next: the row's bits filled up to a multiple of 32.
    uint64_t strideOf(uint64_t width) const { return (width * storedBits() + 31) / 32 * 4; }
};

// Two formats with the same id are the same format.
enum pntFormatId : uint32_t {
    pntFormatNone = 0,
    pntFormatMask = 1,  // one plane of 1 bit; a set bit is covered
    pntFormatSrgb = 4,
    pntFormatSrgbAlpha = 5,
    pntFormatScrgb = 6,
    pntFormatScrgbAlpha = 7,
    pntFormatDeviceColor = 8,  // whole pixels in the device's colours
    pntFormatDeviceColorTag = 9,
    pntFormatBandColor = 10,  // the same in the device's planes
    pntFormatDeviceGray = 11,
    pntFormatDeviceGrayTag = 12,
    pntFormatBandGray = 13,
    pntFormatAlpha8 = 14,  // alpha alone; colour conversions leave these two out
    pntFormatAlpha16 = 15,
    pntFormatFirstFree = 100,
};

enum pntFormatFlag : uint32_t {
    pntFormatHasAlpha = 0x1,  // in the last plane
    pntFormatHasTag = 0x2,
    pntFormatMixedRes = 0x4000,  // planes have resolutions of their own
};

struct pntFormat_t {
    uint32_t id = pntFormatNone;
    uint32_t colorSpace = pntSpaceNone;
    uint32_t flags = 0;  // pntFormatFlag
    uint32_t planeCount = 0;
    uint32_t xRes = 0;  // dots per inch
    uint32_t yRes = 0;
    pntPlaneFormat_t planes[pntPlanesMax];

    bool hasAlpha() const { return (flags & pntFormatHasAlpha) != 0; }
    bool hasTag() const { return (flags & pntFormatHasTag) != 0; }
};
