#pragma once

#include <memory>

#include "bitmap/band.h"
#include "raster/image.h"

struct pntDrawContext;

// A part of an image in a format that is drawn, kept within the memory budget.
class pntImageClrCnvrted : public cmnHeapObject, public pntMemUser {
  public:
    // The profile gives the colours their meaning; null: the image does.
    pntImageClrCnvrted(pntImage& image, const pntFormat_t& format, xpsProfile* profile,
                       uint32_t step, bool isPremultiplied);
    ~pntImageClrCnvrted() override;

    bool matches(const pntFormat_t& format, const xpsProfile* profile, uint32_t step,
                 bool isPremultiplied) const;

    // Whether it should hold all that is shown of the image: when that is small, for the next who
    // draws it; else when bands need much of it, until the budget takes it from a page.
    bool takesWhole(const cmnRectInt& view, bool needsMuch) const;
    // At least the pixels of the region, each at its place in the image.
    pntLockedBitmap getBitmap(const cmnRectInt& region, pntDrawContext& context, uint32_t hints);

    // A page begins to use the image, or the last one has ended.
    void setUsed(bool used);
    void memoryReleased(pntMemBlk& block) override;

  private:
    pntImage& image_;
    const pntFormat_t format_;
    xpsProfile* const profile_;
    const uint32_t step_;
    const bool isPremultiplied_;
    const xpsProfile* const device_;  // the page's device profile; they all share one colour space
    std::unique_ptr<pntBitmapManaged> bitmap_;
    bool isConverted_ = false;
    bool isLost_ = false;  // since a page began to use the image
};

// Whether the pixels of an image, read in the profile, can't be drawn as if they were in a format.
bool pntFormatNeedsConversion(pntImage& image, const pntFormat_t& format, xpsProfile* profile);

// Converts decoded pixels of an image into a bitmap of the same size; colours don't stay
// premultiplied. A profile whose content allows no conversion counts as none, after an event; where
// that doesn't help, the destination is background. Any other failure is thrown.
void pntImageConvert(pntImage& image, const pntBitmap& source, pntBitmap& destination,
                     xpsProfile* profile, pntDrawContext& context, uint32_t hints);
