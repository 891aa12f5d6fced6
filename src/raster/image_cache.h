#pragma once

#include "raster/image.h"
#include "raster/resample.h"

// A tile of an image with edges. One that isn't cut in both directions is kept by the image for the
// next brushes that ask for the same, within the memory budget: its pixels may go while nobody uses
// it.
//
// (The owner of memory comes first: it outlives the memory.)
class pntImageTransformedCached : public pntMemUser, public pntImageTransformed {
  public:
    pntImageTransformedCached(pntImage& image, const Request& request);

    // Where only the offset of the transform differs, the tile is the same.
    bool matches(const Request& request) const;
    // Tiles that match have the same.
    static uint32_t hashOf(const Request& request);

    bool isUsed() const { return references_ != 0; }
    // Whether it outlasts its last reference; known once it was used.
    bool isKept() const { return isSpanning_; }

    // Adds a reference; throws when the pixels can't be made.
    void use(pntDrawContext& context, uint32_t hints);
    void release() noexcept override;

    void memoryReleased(pntMemBlk& block) override;

  protected:
    std::unique_ptr<pntBitmap> makeTarget(const pntFormat_t& format, uint32_t width,
                                          uint32_t height) override;

  private:
    const xpsProfile* const device_;  // as in pntImageClrCnvrted
    bool isRendered_ = false;
};

// Copies the pixels at the ends of the spans one further on the sides that are asked for, and the
// first and last covered row one up and down. There is room for it in the planes and the spans.
void pntExtendCoveredSpans(pntBitmap& pixels, pntSpans& spans, const pntTileEdges& edges);
