#pragma once

#include <cstdint>

// Conversion of planes between sample formats, and separation of interleaved alpha. An alpha
// sample is the last one of its pixel. Formats, little-endian:
//   8, 16   unsigned, s / 255 and s / 65535
//   Sc16    unsigned 16 bits, (s - 4096) / 8192
//   F32     float; Half: half float
//   Fix13   signed 16 bits, s / 8192; Fix24: signed 32 bits, s / 2^24
//   Rgbe    four bytes: three mantissas and a shared exponent
// Values outside the destination's range are limited to it. Rows of a 1-bit alpha plane take whole
// bytes, first pixel in bit 7; bits beyond the last pixel become 0. A width or height below 1
// writes nothing. Source and destinations do not overlap.

struct pntSize_t {
    int32_t width;
    int32_t height;
};

// The first `channels` samples of each source pixel of `sourceBits` bits; the others are skipped.
using pntSampleConvert = void (*const)(uint32_t channels, uint32_t sourceBits, const void* source,
                                       int64_t sourceStride, pntSize_t size, void* dest,
                                       int64_t destStride);
extern pntSampleConvert pntSampleConvertF32ToSc16;
extern pntSampleConvert pntSampleConvertHalfToF32, pntSampleConvertHalfToSc16;
extern pntSampleConvert pntSampleConvertFix13ToF32, pntSampleConvertFix13ToSc16;
extern pntSampleConvert pntSampleConvertFix24ToF32, pntSampleConvertFix24ToSc16;

// Four bytes to three samples.
using pntSampleConvertRgbe = void (*const)(const void* source, int64_t sourceStride, pntSize_t size,
                                           void* dest, int64_t destStride);
extern pntSampleConvertRgbe pntSampleConvertRgbeToF32, pntSampleConvertRgbeToSc16;

// Colour samples to one plane, alpha to another. `channels` counts the source's samples, alpha
// included. Rev: the colour samples in reversed order.
using pntSplitAlpha = void (*const)(uint32_t channels, const void* source, int64_t sourceStride,
                                    pntSize_t size, void* colour, int64_t colourStride, void* alpha,
                                    int64_t alphaStride);
extern pntSplitAlpha pntSplitAlphaF32To8, pntSplitAlphaF32To8Rev;
extern pntSplitAlpha pntSplitAlphaF32To16, pntSplitAlphaF32To16Rev;

// The same for a fixed count: three colours and alpha (8x4: four colours and alpha). The alpha
// beside Sc16 colour is 16-bit.
using pntSplitAlphaFixed = void (*const)(const void* source, int64_t sourceStride, pntSize_t size,
                                         void* colour, int64_t colourStride, void* alpha,
                                         int64_t alphaStride);
extern pntSplitAlphaFixed pntSplitAlphaF32ToSc16, pntSplitAlphaHalfToSc16;
extern pntSplitAlphaFixed pntSplitAlphaFix13ToSc16, pntSplitAlphaFix24ToSc16;
extern pntSplitAlphaFixed pntSplitAlpha8, pntSplitAlpha8Rev, pntSplitAlpha8x4, pntSplitAlpha16;

// The order chosen by the caller.
using pntSplitAlphaN = void (*const)(uint32_t channels, const void* source, int64_t sourceStride,
                                     pntSize_t size, void* colour, int64_t colourStride,
                                     void* alpha, int64_t alphaStride, bool reverse);
extern pntSplitAlphaN pntSplitAlpha16N, pntSplitAlpha8To16N;

// The alpha plane's depth, too: 1 bit (set unless the sample is 0), otherwise 8 bits.
using pntSplitAlphaTo8N = void (*const)(uint32_t channels, const void* source, int64_t sourceStride,
                                        pntSize_t size, void* colour, int64_t colourStride,
                                        void* alpha, int64_t alphaStride, bool reverse,
                                        bool oneBit);
extern pntSplitAlphaTo8N pntSplitAlpha8N, pntSplitAlpha16To8N;

// Only the last of `channels` samples, to an alpha plane of 1, 8 or 16 bits or of floats.
using pntAlphaExtract = void (*const)(uint32_t channels, const void* source, int64_t sourceStride,
                                      pntSize_t size, void* alpha, int64_t alphaStride);
extern pntAlphaExtract pntAlphaExtractF32To1, pntAlphaExtractF32To8, pntAlphaExtractF32To16;
extern pntAlphaExtract pntAlphaExtract32To32;
extern pntAlphaExtract pntAlphaExtractHalfTo1, pntAlphaExtractHalfTo8;
extern pntAlphaExtract pntAlphaExtractHalfTo16, pntAlphaExtractHalfToF32;
extern pntAlphaExtract pntAlphaExtractFix24To1, pntAlphaExtractFix24To8;
extern pntAlphaExtract pntAlphaExtractFix24To16, pntAlphaExtractFix24ToF32;
extern pntAlphaExtract pntAlphaExtractFix13To1, pntAlphaExtractFix13To8;
extern pntAlphaExtract pntAlphaExtractFix13To16, pntAlphaExtractFix13ToF32;
extern pntAlphaExtract pntAlphaExtract8To8, pntAlphaExtract8To16;
extern pntAlphaExtract pntAlphaExtract16To8, pntAlphaExtract16To16;
