#pragma once

#include <algorithm>
#include <cstdint>

#include "bitmap/kernels/samples.h"
#include "bitmap/plane.h"

// What conversions between two planes share.

// Without an interleaved alpha.
inline uint32_t pntColourChannels(const pntPlaneFormat_t& format) {
    const uint32_t channels = std::clamp<uint32_t>(format.channels, 1, 32);
    return format.flags & pntPlaneAlpha && channels > 1 ? channels - 1 : channels;
}

// The stored place of each channel; alpha stays last.
struct pntChannelMap {
    uint8_t place[32];
    explicit pntChannelMap(const pntPlaneFormat_t& format) {
        const uint32_t colours = pntColourChannels(format);
        for (uint32_t c = 0; c < 32; ++c) {
            const bool swapped = format.flags & pntPlaneReversed && c < colours;
            place[c] = static_cast<uint8_t>(swapped ? colours - 1 - c : c);
        }
    }
};

inline pntSize_t pntCommonSize(const pntPlane_t& a, const pntPlane_t& b) {
    return {std::min(a.width, b.width), std::min(a.height, b.height)};
}

// A plane with pixels and the one that they are converted into.
struct pntPlanePair {
    const pntPlane_t& source;
    const pntPlaneFormat_t& sourceFormat;
    pntPlane_t& dest;
    const pntPlaneFormat_t& destFormat;

    pntSize_t size() const { return pntCommonSize(source, dest); }
    const uint8_t* sourceRow(int64_t y) const { return source.data + y * sourceStride(); }
    uint8_t* destRow(int64_t y) const { return dest.data + y * destStride(); }
    int64_t sourceStride() const { return static_cast<int64_t>(source.stride); }
    int64_t destStride() const { return static_cast<int64_t>(dest.stride); }
    // Channels that both have; a single one serves all of the destination's.
    uint32_t channels() const {
        const uint32_t wanted = pntColourChannels(destFormat),
                       there = pntColourChannels(sourceFormat);
        return there == 1 ? wanted : std::min(wanted, there);
    }
};

// Integer samples; those of more than 16 bits lose the lower ones.
void pntConvertIntegers(const pntPlanePair& pair);
// Floating and fixed-point samples and shared exponents; integer destinations limit them to 0 to 1.
void pntConvertReal(const pntPlanePair& pair);
// The last sample of each pixel, into a plane of that alone.
void pntExtractAlpha(const pntPlanePair& pair);
// Palette indexes into the colours, or the opacities, that they stand for.
void pntExpandIndexes(const pntPlanePair& pair);
