#pragma once

#include <cstdint>

#include "bitmap/plane.h"

// An alpha plane in the sample size of the colour beside it: as it is, or converted.
class pntMatchingAlpha {
  public:
    pntMatchingAlpha(const pntPlane_t& alpha, const pntPlaneFormat_t& format, uint32_t bits)
        : plane_(&alpha), format_(format) {
        if (format.storedBits() == bits)
            return;
        format_.bits = static_cast<uint16_t>(bits);
        format_.padBits = 0;
        own_.width = alpha.width;
        own_.height = alpha.height;
        alpha.convert(format, own_, format_);
        plane_ = &own_;
    }
    ~pntMatchingAlpha() { own_.freeLocalStorage(); }
    pntMatchingAlpha(const pntMatchingAlpha&) = delete;
    pntMatchingAlpha& operator=(const pntMatchingAlpha&) = delete;

    const pntPlane_t& plane() const { return *plane_; }
    const pntPlaneFormat_t& format() const { return format_; }
    // Of a uniform plane.
    uint32_t value() const {
        const uint8_t* bytes = plane_->pixelSource(format_);
        return format_.bits == 16 ? bytes[0] | bytes[1] << 8 : bytes[0];
    }

  private:
    const pntPlane_t* plane_;
    pntPlane_t own_;
    pntPlaneFormat_t format_;
};
