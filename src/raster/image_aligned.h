#pragma once

#include "raster/image_layout.h"

// Draws an image whose axes are those of the device, with the nearest pixels: planes are turned,
// mirrored and stretched as a whole.
class pntAlignedTransfer {
  public:
    explicit pntAlignedTransfer(const pntImageLayout& layout);

    // Planes of 1, 2, 4, 8, 16, 24, 32 and 48 bits a pixel can be drawn.
    static bool fastDepth(const pntPlaneFormat_t& format);

    // The pixels, counted from the view's corner, that a part of the layout's rectangle shows. The
    // part counts from the rectangle's corner.
    cmnRectInt sourceOf(const cmnRectInt& part) const;

    // Draws that part of one plane. `source` has its pixel (0, 0) `at` one of the view and holds
    // what sourceOf() tells; the part's corner goes `to` a pixel of the destination.
    void draw(const pntPlaneFormat_t& format, const pntPlane_t& source, pntPoint_t at,
              const cmnRectInt& part, pntPlane_t& destination, pntPoint_t to) const;

  private:
    void charge(const pntPlaneFormat_t& format, const cmnRectInt& part) const;
    pntPoint_t turn(const pntPlaneFormat_t& format, const pntPlane_t& source, pntPoint_t at,
                    const cmnRectInt& part, pntPlane_t& turned) const;

    int32_t viewWidth_;
    int32_t viewHeight_;
    int32_t width_;  // on the device
    int32_t height_;
    bool turned_;  // clockwise by 90 degrees, before it is mirrored
    bool mirrored_;
    bool upsideDown_;
};
