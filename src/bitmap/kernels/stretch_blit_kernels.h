#pragma once

#include <cstdint>

#include "bitmap/kernels/surface.h"

// The members of pntRopStretchBlt's grid under names of their own: family, then the depths, then
// the direction.
//   pntRopCopy, pntRopNot, pntRopAndNot   source, NOT source, dest AND NOT source
//   pntStretchOr                          dest OR source
//   pntStretchRop                         takes the code of the operation as an argument
//   Pal1To24          1-bit palette indices to 24-bit pixels
//   8, 16To24         between planes without palette
//   Mirror            left to right; without it, equal depths come as plain names for unscaled
//                     blits and with Stretch or Scaled for the others
// `rect` comes with x0 <= x1 and y0 <= y1; all else is as in stretch_blit.h.

struct pntStretchCell {
    uint32_t sourceBits;
    uint32_t destBits;
    bool palette;
    bool mirrored;

    // Does nothing when there is no way from the source's pixels to the destination's.
    void blit(const pntSurface_t& dest, const pntSurface_t& source, const pntRect_t& rect,
              const pntRect_t& clip, uint32_t code, bool upsideDown) const;
};

template <uint32_t kCode>
struct pntStretchKernel : pntStretchCell {
    void operator()(const pntSurface_t& dest, const pntSurface_t& source, const pntRect_t& rect,
                    const pntRect_t& clip, bool upsideDown) const {
        blit(dest, source, rect, clip, kCode, upsideDown);
    }
};

struct pntStretchRopKernel : pntStretchCell {
    void operator()(const pntSurface_t& dest, const pntSurface_t& source, const pntRect_t& rect,
                    const pntRect_t& clip, uint32_t code, bool upsideDown) const {
        blit(dest, source, rect, clip, code, upsideDown);
    }
};

#define PNT_STRETCH_PAIR(Kernel, name, sourceBits, destBits, palette)     \
    inline constexpr Kernel name{{sourceBits, destBits, palette, false}}; \
    inline constexpr Kernel name##Mirror{{sourceBits, destBits, palette, true}};

#define PNT_STRETCH_PALETTE(Kernel, family, bits)                     \
    PNT_STRETCH_PAIR(Kernel, family##Pal##bits##To8, bits, 8, true)   \
    PNT_STRETCH_PAIR(Kernel, family##Pal##bits##To16, bits, 16, true) \
    PNT_STRETCH_PAIR(Kernel, family##Pal##bits##To24, bits, 24, true) \
    PNT_STRETCH_PAIR(Kernel, family##Pal##bits##To32, bits, 32, true) \
    PNT_STRETCH_PAIR(Kernel, family##Pal##bits##To48, bits, 48, true)

#define PNT_STRETCH_EQUAL(Kernel, family, bits, Scaled)       \
    PNT_STRETCH_PAIR(Kernel, family##bits, bits, bits, false) \
    inline constexpr Kernel family##bits##Scaled = family##bits;

#define PNT_STRETCH_FAMILY(Kernel, family, Scaled)          \
    PNT_STRETCH_PALETTE(Kernel, family, 1)                  \
    PNT_STRETCH_PALETTE(Kernel, family, 4)                  \
    PNT_STRETCH_PALETTE(Kernel, family, 8)                  \
    PNT_STRETCH_EQUAL(Kernel, family, 1, Scaled)            \
    PNT_STRETCH_EQUAL(Kernel, family, 2, Scaled)            \
    PNT_STRETCH_EQUAL(Kernel, family, 4, Scaled)            \
    PNT_STRETCH_EQUAL(Kernel, family, 8, Scaled)            \
    PNT_STRETCH_EQUAL(Kernel, family, 16, Scaled)           \
    PNT_STRETCH_EQUAL(Kernel, family, 24, Scaled)           \
    PNT_STRETCH_EQUAL(Kernel, family, 32, Scaled)           \
    PNT_STRETCH_EQUAL(Kernel, family, 48, Scaled)           \
    PNT_STRETCH_PAIR(Kernel, family##16To24, 16, 24, false) \
    PNT_STRETCH_PAIR(Kernel, family##32To24, 32, 24, false)

PNT_STRETCH_FAMILY(pntStretchKernel<0xCC>, pntRopCopy, Stretch)
PNT_STRETCH_FAMILY(pntStretchKernel<0x33>, pntRopNot, Stretch)
PNT_STRETCH_FAMILY(pntStretchKernel<0x22>, pntRopAndNot, Stretch)
PNT_STRETCH_FAMILY(pntStretchKernel<0xEE>, pntStretchOr, Scaled)
PNT_STRETCH_FAMILY(pntStretchRopKernel, pntStretchRop, Scaled)

#undef PNT_STRETCH_FAMILY
#undef PNT_STRETCH_EQUAL
#undef PNT_STRETCH_PALETTE
#undef PNT_STRETCH_PAIR
