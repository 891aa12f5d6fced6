#pragma once

#include <cstdint>

#include "bitmap/format.h"
#include "foundation/memory.h"

// The colours that the pixels of an indexed plane stand for.
class cmnColorPalette : public cmnHeapObject {
  public:
    // Room for `count` colours, rounded up to 2, 4, 16 or 256, and for every index of `indexBits`
    // bits. The colours are transparent at first. Throws without memory.
    explicit cmnColorPalette(uint32_t count, uint32_t indexBits = 0);
    cmnColorPalette(const cmnColorPalette&) = delete;
    cmnColorPalette& operator=(const cmnColorPalette&) = delete;
    virtual ~cmnColorPalette() = default;

    uint32_t count() const { return count_; }
    pntColor_t* begin() const { return entries_.get(); }
    pntColor_t* end() const { return entries_.get() + count_; }
    pntColor_t& operator[](uint32_t i) const { return entries_[i]; }

  private:
    uint32_t count_;
    cmnBlock<pntColor_t[]> entries_;
};

class pntPalette : public cmnColorPalette {
  public:
    using cmnColorPalette::cmnColorPalette;

    // Black to white in 8-bit gray, for every index of 1 to 4 bits; or white to black.
    void makeGrayRamp(bool whiteFirst);

    uint32_t profileId = 0;  // of the profile that the colours are in
};
