#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "bitmap/band.h"
#include "foundation/matrix.h"
#include "foundation/rect.h"
#include "foundation/ref.h"

class pntImage;
class xpsProfile;
struct pntDrawContext;

// How a brush lays a part of an image onto the device.
struct pntImagePlacement {
    cmnRect viewbox;                // the part, in 1/96 inch from the image's corner
    cmnRect viewport;               // what it fills, in the brush's units
    cmnMatrix transform;            // from those to device pixels
    xpsProfile* profile = nullptr;  // gives the colours their meaning; null: the image does
};

// An image as the device shows it: pixels, and which of them it covers. From pntImage; in use as
// long as there are references.
class pntImageTransformed : public cmnHeapObject {
  public:
    virtual ~pntImageTransformed() = default;

    virtual void addRef() noexcept = 0;
    virtual void release() noexcept = 0;

    // In the format asked for. Has no size when the image covers nothing of the rectangle.
    pntBitmap& pixels() noexcept { return *pixels_; }
    // A coverage mask of the same size and place.
    pntBitmap& coverage() noexcept { return *coverage_; }

    // Of a tile: puts its origin on a device pixel. Both bitmaps then lie where they are drawn.
    void moveTo(int32_t x, int32_t y) noexcept {
        pixels_->x = coverage_->x = left_ + x;
        pixels_->y = coverage_->y = top_ + y;
    }

  protected:
    std::optional<pntBitmapStatic> pixels_;
    std::optional<pntBitmapStatic> coverage_;
    int32_t left_ = 0;
    int32_t top_ = 0;
};
