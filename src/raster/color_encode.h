#pragma once

#include "bitmap/format.h"

// Writes the samples of a colour in another encoding: the destination's flags and channel count say
// which. It also gets the source's alpha. Channels that the source lacks become 0.
void rovColorEncode(const pntColor_t& source, pntColor_t& destination);

// Bytes of one sample.
constexpr uint32_t pntColorSampleSize(const pntColor_t& color) {
    return color.flags & pntColor8Bit ? 1 : color.flags & pntColorFloat ? 4 : 2;
}
// Turns the order of the channels round, and pntColorReversed with it.
void pntColorReverse(pntColor_t& color);

// The encoding of colours that become pixels of a plane.
void pntColorShapeFor(const pntPlaneFormat_t& format, pntColor_t& color);
