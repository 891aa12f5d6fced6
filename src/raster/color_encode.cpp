#include "raster/color_encode.h"

#include <algorithm>
#include <cstring>

#include "bitmap/encoding.h"
#include "foundation/numbers.h"

// Encodings meet in pairs: 8 and 16 bits through integers, as planes of pixels are converted, so
// that a solid colour and an image of it come out the same.

namespace {

constexpr int32_t kBiasedZero = 4096;
constexpr int32_t kBiasedRange = 8192;

enum class Encoding { U8, U16, Biased, Float };

Encoding encodingOf(const pntColor_t& color) {
    return color.flags & pntColorFloat    ? Encoding::Float
           : color.flags & pntColor8Bit   ? Encoding::U8
           : color.flags & pntColorBiased ? Encoding::Biased
                                          : Encoding::U16;
}

// Biased samples reach beyond 0 and 1.
int32_t unbias(int32_t v, int32_t largest) {
    return std::clamp(v - kBiasedZero, 0, kBiasedRange) * int64_t{largest} / kBiasedRange;
}

float toFloat(const pntColor_t& color, uint32_t i) {
    switch (encodingOf(color)) {
        case Encoding::U8:
            return static_cast<float>(color.samples[i]) / 255.0f;
        case Encoding::U16:
            return static_cast<float>(color.samples16[i]) / 65535.0f;
        case Encoding::Biased:
            return static_cast<float>(color.samples16[i] - kBiasedZero) / kBiasedRange;
        case Encoding::Float:
            break;
    }
    return color.samplesFloat[i];
}

uint8_t to8(const pntColor_t& color, uint32_t i) {
    switch (encodingOf(color)) {
        case Encoding::Float:
            return cmnSaturate<uint8_t>(cmnRoundToInt(double{color.samplesFloat[i]} * 255));
        case Encoding::Biased:
            return static_cast<uint8_t>(unbias(color.samples16[i], 255));
        case Encoding::U16:
            return static_cast<uint8_t>(color.samples16[i] >> 8);
        case Encoding::U8:
            break;
    }
    return color.samples[i];
}

uint16_t to16(const pntColor_t& color, uint32_t i) {
    switch (encodingOf(color)) {
        case Encoding::Float:
            return cmnSaturate<uint16_t>(cmnRoundToInt(double{color.samplesFloat[i]} * 65535));
        case Encoding::Biased:
            return static_cast<uint16_t>(unbias(color.samples16[i], 65535));
        case Encoding::U8:
            return static_cast<uint16_t>(color.samples[i] * 257);
        case Encoding::U16:
            break;
    }
    return color.samples16[i];
}

uint16_t toBiased(const pntColor_t& color, uint32_t i) {
    switch (encodingOf(color)) {
        case Encoding::Float:
            return cmnSaturate<uint16_t>(
                cmnRoundToInt(double{color.samplesFloat[i]} * kBiasedRange + kBiasedZero));
        case Encoding::U8:
            return static_cast<uint16_t>(color.samples[i] * kBiasedRange / 255 + kBiasedZero);
        case Encoding::U16:
            return static_cast<uint16_t>(int64_t{color.samples16[i]} * kBiasedRange / 65535 +
                                         kBiasedZero);
        case Encoding::Biased:
            break;
    }
    return color.samples16[i];
}

bool colorEquals(const pntColor_t& a, const pntColor_t& b) {
    return a.channels == b.channels && a.flags == b.flags && a.alpha == b.alpha &&
           std::memcmp(a.samples, b.samples, sizeof a.samples) == 0;
}

bool planeEquals(const pntPlaneFormat_t& a, const pntPlaneFormat_t& b) {
    return a.flags == b.flags && a.bits == b.bits && a.channels == b.channels &&
           a.padBits == b.padBits && a.xRes == b.xRes && a.yRes == b.yRes &&
           colorEquals(a.white, b.white) && colorEquals(a.black, b.black);
}

}  // namespace

void rovColorEncode(const pntColor_t& source, pntColor_t& destination) {
    const pntColor_t from = source;  // may be the destination
    destination.alpha = from.alpha;
    destination.flags = static_cast<uint16_t>((destination.flags & ~pntColorPremultiplied) |
                                              (from.flags & pntColorPremultiplied));
    const Encoding encoding = encodingOf(destination);
    const uint32_t count = std::min<uint32_t>(
        destination.channels, sizeof destination.samples / pntColorSampleSize(destination));
    std::memset(destination.samples, 0, sizeof destination.samples);
    for (uint32_t c = 0; c < count; ++c) {
        const uint32_t to = destination.flags & pntColorReversed ? count - 1 - c : c;
        if (c >= from.channels) {
            if (encoding == Encoding::Biased)
                destination.samples16[to] = kBiasedZero;
            continue;
        }
        const uint32_t i = from.flags & pntColorReversed ? from.channels - 1 - c : c;
        switch (encoding) {
            case Encoding::U8:
                destination.samples[to] = to8(from, i);
                break;
            case Encoding::U16:
                destination.samples16[to] = to16(from, i);
                break;
            case Encoding::Biased:
                destination.samples16[to] = toBiased(from, i);
                break;
            case Encoding::Float:
                destination.samplesFloat[to] = toFloat(from, i);
                break;
        }
    }
}

uint32_t pntColorHash(const pntColor_t& color) {
    uint64_t head = 0;
    std::memcpy(&head, color.samples, std::min<size_t>(sizeof head, pntColorSize(color)));
    return static_cast<uint32_t>((head * 0x9E3779B97F4A7C15u) >> 32);
}

void pntColorReverse(pntColor_t& color) {
    const uint32_t size = pntColorSampleSize(color);
    for (uint32_t i = 0, j = color.channels; j > i + 1; ++i) {
        --j;
        std::swap_ranges(color.samples + i * size, color.samples + (i + 1) * size,
                         color.samples + j * size);
    }
    color.flags ^= pntColorReversed;
}

void pntColorShapeFor(const pntPlaneFormat_t& format, pntColor_t& color) {
    color.channels = format.channels;
    color.flags = pntSampleBits(format) == 16 ? pntColor16Bit : pntColor8Bit;
    if (format.flags & pntPlaneReversed)
        color.flags |= pntColorReversed;
    if (format.flags & pntPlaneScrgb)
        color.flags |= pntColorBiased;
}

bool pntFormatEquals(const pntFormat_t& a, const pntFormat_t& b) {
    return a.colorSpace == b.colorSpace && a.flags == b.flags && a.planeCount == b.planeCount &&
           a.xRes == b.xRes && a.yRes == b.yRes &&
           std::equal(a.planes, a.planes + a.planeCount, b.planes, planeEquals);
}
