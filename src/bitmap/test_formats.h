/*
 * Builds a fixed set of pixel formats from short plane descriptions. testPlane fills in one plane,
 * and testFormat puts planes together in list order and derives the format's alpha and tag flags
 * from theirs. Being inline, each constant below is one object shared by all sources that include
 * the header.
 */
#pragma once

#include <initializer_list>

#include "bitmap/format.h"

// Pixel formats as the rasterizer uses them.

inline pntPlaneFormat_t testPlane(uint32_t bits, uint32_t channels, uint32_t flags) {
    pntPlaneFormat_t plane;
    // bits counts a whole pixel of the plane, not one channel: the 48 bits over 3 channels in
    // kScrgbAlpha make 16 each.
    plane.bits = static_cast<uint16_t>(bits);
    plane.channels = static_cast<uint8_t>(channels);
    plane.flags = static_cast<uint16_t>(flags);
    plane.xRes = plane.yRes = 600;
    // Both levels are set whatever the flags are; of the formats below, only the first plane of
    // kScrgbAlpha carries pntPlaneWhiteValue and pntPlaneBlackValue.
    for (uint16_t& sample : plane.white.samples16)
        sample = 12288;
    for (uint16_t& sample : plane.black.samples16)
        sample = 4096;
    return plane;
}

inline pntFormat_t testFormat(uint32_t id, std::initializer_list<pntPlaneFormat_t> planes) {
    pntFormat_t format;
    format.id = id;
    format.xRes = format.yRes = 600;
    for (const pntPlaneFormat_t& plane : planes) {
        // planeCount has to start at 0 in a new format, and the list must not be longer than
        // planes has room for.
        format.planes[format.planeCount++] = plane;
        // kRgbAlphaTag thus gets both flags, kRgb neither.
        if (plane.flags & pntPlaneAlpha)
            format.flags |= pntFormatHasAlpha;
        if (plane.flags & pntPlaneTag)
            format.flags |= pntFormatHasTag;
    }
    return format;
}

inline constexpr uint32_t kTestAlpha = pntPlaneAlpha | pntPlaneBlackOnes;
inline constexpr uint32_t kTestBiased = pntPlaneScrgb | pntPlaneWhiteValue | pntPlaneBlackValue;

inline const pntFormat_t kMaskFormat =
    testFormat(pntFormatMask, {testPlane(1, 1, pntPlaneBlackOnes)});
inline const pntFormat_t kRgb = testFormat(pntFormatSrgb, {testPlane(24, 3, pntPlaneWhiteOnes)});
inline const pntFormat_t kRgbAlpha = testFormat(
    pntFormatSrgbAlpha, {testPlane(24, 3, pntPlaneWhiteOnes), testPlane(8, 1, kTestAlpha)});
inline const pntFormat_t kRgbAlphaTag =
    testFormat(100, {testPlane(24, 3, pntPlaneWhiteOnes), testPlane(8, 1, kTestAlpha),
                     testPlane(2, 1, pntPlaneTag)});
inline const pntFormat_t kScrgbAlpha =
    testFormat(pntFormatScrgbAlpha, {testPlane(48, 3, kTestBiased), testPlane(16, 1, kTestAlpha)});
inline const pntFormat_t kGrayAlpha =
    testFormat(101, {testPlane(8, 1, pntPlaneWhiteOnes), testPlane(8, 1, kTestAlpha)});
inline const pntFormat_t kAlpha8 = testFormat(pntFormatAlpha8, {testPlane(8, 1, kTestAlpha)});
inline const pntFormat_t kAlpha16 = testFormat(pntFormatAlpha16, {testPlane(16, 1, kTestAlpha)});
inline const pntFormat_t kCmyk = testFormat(
    pntFormatBandColor, {testPlane(1, 1, pntPlaneBlackOnes), testPlane(1, 1, pntPlaneBlackOnes),
                         testPlane(1, 1, pntPlaneBlackOnes), testPlane(1, 1, pntPlaneBlackOnes)});
