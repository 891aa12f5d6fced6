#pragma once

#include <cstdint>
#include <memory>

#include "bitmap/band.h"
#include "raster/image.h"

// What of an image is decoded at the moment, and the decoder that stays open for the rows below.
// Both are within the job's memory budget, and are made again after it has taken them.
//
// The rule: an image that fits the budget is decoded once, whole. Of a larger one, and of one that
// the budget has taken while a page used it, there is a window. That is hardly more than the region
// asked for as long as the decoder can go on to the next; where the decoder has to begin anew, it
// takes the room there is, in the direction in which the regions move.
class pntImageWindow : public cmnHeapObject, private pntMemUser {
  public:
    // The image has been read. It outlives the window, as do the format of its pixels and its
    // palette, which may be null. The window shows one pixel of each `step` across and down, as if
    // the image had no others.
    pntImageWindow(pntImage& image, const pntFormat_t& format, const cmnColorPalette* palette,
                   uint32_t step);
    ~pntImageWindow() override;

    // At least the pixels of a region of the image, each at its place; valid until the next call.
    // Throws when they can't be decoded.
    pntLockedBitmap load(const cmnRectInt& region);
    // Whether load() holds the whole image, whatever the region.
    bool takesWhole() const;

    // A page begins to use the image, or the last one has ended.
    void setUsed(bool used);

  private:
    // Stands in the budget for the memory of the open decoder.
    class Decoder : public pntMemBlk {
      public:
        explicit Decoder(pntImageWindow& window);
        // Before a decode. A decoder that waits for another image makes way.
        void open();
        // After it: takes note of what is still open.
        void update();

      private:
        void allocateNotify() override {}
        void freeData() override { image_.closeDecoder(); }
        uint64_t dataSize() override { return 0; }

        pntImage& image_;
    };

    void memoryReleased(pntMemBlk& block) override;

    bool isAbove(const cmnRectInt& region) const;
    bool canGoOnTo(const cmnRectInt& region) const;
    uint64_t room() const;
    cmnRectInt choose(const cmnRectInt& region) const;
    cmnRectInt rowsAround(const cmnRectInt& region, int64_t rows) const;
    cmnRectInt columnsAround(const cmnRectInt& region, int64_t columns) const;
    pntLockedBitmap moveTo(const cmnRectInt& rect, int32_t keptRows);
    void decodeFrom(int32_t top);
    bool decodeCoarse(const cmnRectInt& rect, int32_t top);

    pntImage& image_;
    const int32_t step_;
    const pntFormat_t& format_;
    const cmnColorPalette* const palette_;
    const cmnRectInt whole_;

    std::unique_ptr<pntBitmapManaged> pixels_;
    bool isDecoded_ = false;  // all rows of the bitmap
    Decoder decoder_;

    // Since a page began to use the image.
    cmnRectInt last_{};  // the region asked for before; empty: none
    bool lostPixels_ = false;
    bool lostDecoder_ = false;
};

// The memory of a rectangle's pixels.
uint64_t pntBytesOf(const pntFormat_t& format, const cmnRectInt& rect);
