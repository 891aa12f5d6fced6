#pragma once

#include "bitmap/format.h"

// Writes the samples of a colour in another encoding: the destination's flags and channel count say
// which. It also gets the source's alpha. Channels that the source lacks become 0.
void rovColorEncode(const pntColor_t& source, pntColor_t& destination);

// Bytes of one sample.
constexpr uint32_t pntColorSampleSize(const pntColor_t& color) {
    return color.flags & pntColor8Bit ? 1 : color.flags & pntColorFloat ? 4 : 2;
}
// Bytes of all samples.
constexpr uint32_t pntColorSize(const pntColor_t& color) {
    return color.channels * pntColorSampleSize(color);
}
// Of the samples; equal ones have equal hashes whatever lies behind them.
uint32_t pntColorHash(const pntColor_t& color);
// Turns the order of the channels round, and pntColorReversed with it.
void pntColorReverse(pntColor_t& color);

// Encoding and channel count of colours that become pixels of a plane.
void pntColorShapeFor(const pntPlaneFormat_t& format, pntColor_t& color);

// Whether pixels of both formats are the same bytes and mean the same; ids don't count.
bool pntFormatEquals(const pntFormat_t& a, const pntFormat_t& b);
