#pragma once

#include <cstdint>

#include "device/imo.h"

// Whether a module's plane has memory with pixels of that many bits, in samples of 8 bits at most,
// for `width` x `height` of them. A plane that gives no size of its own is taken to be that large.
inline bool imxPlaneHolds(const IMO_PLANE& plane, uint32_t bitsPerPixel, uint32_t width,
                          uint32_t height) {
    constexpr uint32_t kOtherForms = IMO_PLANE_IMMEDIATE | IMO_PLANE_WHITENESS |
                                     IMO_PLANE_BLACKNESS | IMO_PLANE_ERASURE | IMO_PLANE_16BIT;
    const bool hasSize = plane.width != 0 || plane.height != 0;
    return plane.data && !(plane.flags & kOtherForms) && plane.bitsPerPixel == bitsPerPixel &&
           (!hasSize || (plane.width >= width && plane.height >= height)) &&
           (height <= 1 || uint64_t{plane.stride} * 8 >= uint64_t{width} * bitsPerPixel);
}

inline uint8_t* imxPlaneRow(const IMO_PLANE& plane, uint32_t y) {
    return static_cast<uint8_t*>(plane.data) + size_t{y} * plane.stride;
}
