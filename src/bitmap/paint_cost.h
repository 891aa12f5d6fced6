#pragma once

#include <cstdint>

#include "bitmap/bitmap.h"

// What painting a part of a bitmap through a coverage mask takes: steps of the page's meter, for
// each plane. pntBitmap::stencilAny and fillTexture charge them, so that whoever paints charges
// nothing.
class pntPaintCost {
  public:
    pntPaintCost(const pntBitmap& mask, const cmnRectInt& rect);

    // Replacing pixels by a colour or a pattern, or by those of a picture.
    uint64_t ofFilling(const pntPlaneFormat_t& plane) const;
    uint64_t ofCopying(const pntPlaneFormat_t& plane) const;
    // Mixing them with a texture, perhaps weighted by an opacity mask.
    uint64_t ofMixing(const pntPlaneFormat_t& plane, bool hasOpacityMask) const;
    // Having the device make so many pixels ready for its planes.
    static uint64_t ofTexture(const pntFormat_t& format, uint64_t pixels);

  private:
    void addRuns(const pntPlane_t& mask, const cmnRectInt& part);
    void addBits(const pntPlane_t& mask, const cmnRectInt& part);

    uint64_t pixels_ = 0;  // in groups of eight, of which some is covered
    uint64_t runs_ = 0;    // of covered pixels side by side
    uint64_t edges_ = 0;   // words of a mask that are covered in part
};
