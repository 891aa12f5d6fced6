#pragma once

#include <cstdint>
#include <memory>
#include <optional>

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

// Sides of a tile that get one more device pixel, so that tiles meet without a seam.
struct pntTileEdges {
    bool left = false;
    bool top = false;
    bool right = false;
    bool bottom = false;

    bool any() const { return left || top || right || bottom; }
    bool operator==(const pntTileEdges&) const = default;
};

// An image as the device shows it: pixels, and which of them it covers. Made by pntImage, which
// outlives it. The bitmaps are there as long as there are references.
class pntImageTransformed : public cmnHeapObject {
  public:
    virtual ~pntImageTransformed() = default;

    void addRef() noexcept { ++references_; }
    virtual void release() noexcept;

    // In the format asked for. Has no size when the image covers nothing of the rectangle.
    pntBitmap& pixels() noexcept { return *pixels_; }
    // A coverage mask of the same size and place.
    pntBitmap& coverage() noexcept { return *coverage_; }

    // Of a tile: puts its origin on a device pixel. Both bitmaps then lie where they are drawn.
    void moveTo(int32_t x, int32_t y) noexcept;

  protected:
    friend class pntImage;

    struct Request {
        pntImagePlacement placement;
        pntFormat_t format;
        cmnRectInt part;
        bool isTile;  // `part` then counts from the tile's origin
        pntTileEdges edges;
    };
    pntImageTransformed(pntImage& image, const Request& request)
        : image_(image), request_(request) {}

    // Makes the bitmaps and locks them; throws when that fails.
    void render(pntDrawContext& context, uint32_t hints);
    // Memory for all planes, loaded and locked.
    virtual std::unique_ptr<pntBitmap> makeTarget(const pntFormat_t& format, uint32_t width,
                                                  uint32_t height);

    pntImage& image_;
    const Request request_;
    uint32_t references_ = 1;
    std::unique_ptr<pntBitmap> target_;
    // The bitmaps show the tile from one side to the other, across or down.
    bool isSpanning_ = false;

  private:
    pntFormat_t targetFormat_;  // the planes of the pixels, of their transparency, of the coverage
    pntFormat_t maskFormat_;
    std::optional<pntBitmapStatic> pixels_;
    std::optional<pntBitmapStatic> coverage_;
    int32_t left_ = 0;  // where the bitmaps lie when the tile's origin is at (0, 0)
    int32_t top_ = 0;
};
