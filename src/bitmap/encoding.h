#pragma once

#include "bitmap/format.h"

inline uint32_t pntSampleBits(const pntPlaneFormat_t& format) {
    return format.bits / (format.channels ? format.channels : 1u);
}

// How the samples of a plane are encoded, as conversions tell them apart.
enum class pntEncoding {
    Packed,  // 1 to 4 bits, one sample a pixel
    Five,    // three samples in 16 bits, the first channel in the lowest: 5-5-5 or 5-6-5
    Ten,     // three samples in 32 bits, the first channel in the highest
    U8,
    U16,
    U32,
    Half,
    Float,
    Fix13,
    Fix24,
    Rgbe,
};

inline pntEncoding pntEncodingOf(const pntPlaneFormat_t& format) {
    const uint32_t bits = pntSampleBits(format);
    if (format.flags & pntPlaneSharedExponent)
        return pntEncoding::Rgbe;
    if (format.flags & pntPlaneFloat)
        return pntEncoding::Float;
    if (format.flags & pntPlaneHalf)
        return pntEncoding::Half;
    if (format.flags & pntPlaneFixed)
        return bits == 16 ? pntEncoding::Fix13 : pntEncoding::Fix24;
    if (format.flags & pntPlaneFiveBit)
        return pntEncoding::Five;
    if (format.isPacked())
        return pntEncoding::Packed;
    return bits == 10   ? pntEncoding::Ten
           : bits == 16 ? pntEncoding::U16
           : bits == 32 ? pntEncoding::U32
                        : pntEncoding::U8;
}

// 16-bit samples with 4096 as 0.0 and 12288 as 1.0.
inline bool pntIsBiased(const pntPlaneFormat_t& format) {
    return (format.flags & pntPlaneScrgb) && pntEncodingOf(format) == pntEncoding::U16;
}
