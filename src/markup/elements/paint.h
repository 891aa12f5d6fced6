#pragma once

#include <cstdint>
#include <optional>

#include "bitmap/band.h"
#include "foundation/rect.h"
#include "raster/clip.h"
#include "tree/vector.h"

class xamlBrush;
class xamlElement;
class xamlStDraw;

// A bitmap for the time of one drawing operation: transparent, or opaque white. It is the first to
// lose its memory once it is unlocked. How many are nested is up to the page, which is charged.
class xamlScratchBitmap final : public pntBitmapManaged {
  public:
    xamlScratchBitmap(const pntFormat_t& format, const cmnRectInt& rect, pntMemUser& owner,
                      bool opaque = false)
        : pntBitmapManaged(format, rect, owner, 255) {
        cmnMeter::hold(size());
        cmnMeter::charge(cmnCost::filledBytes, size());
        setPriority(512);
        if (width != 0 && height != 0)
            lock();
        clear(opaque);
    }
    ~xamlScratchBitmap() override { cmnMeter::giveBack(size()); }
};

// The clip in force while an element is drawn: its own one, when it has one, within that of its
// surroundings.
class xamlClipScope {
  public:
    // `wanted` are device pixels.
    xamlClipScope(const xamlElement& element, xamlStDraw& walker, const pntBitmap& target,
                  const cmnRectInt& wanted);

    // What is left of them; may be empty.
    const cmnRectInt& rect() const noexcept { return rect_; }

  private:
    std::optional<pntClipScope> own_;
    cmnRectInt rect_;
};

// What feature bits tell the device: the IMO_HINT_TYPE_* bits of what there is, and the
// IMO_HINT_INFO_* bits of its colours and origin; an element's with its flags.
uint32_t xamlTypeHints(uint32_t features);
uint32_t xamlInfoHints(uint32_t features);
uint32_t xamlInfoHints(xamlElement& element);

// How an element paints a shape through a mask: narrows the mask to the clip in force, renders the
// element's opacity mask, lets the brush paint through both, and adds the mask to the coverage
// bitmap. All happens within the rectangle, which the mask holds. Hints are IMO_HINT_* bits.
void xamlPaint(const xamlElement& element, xamlBrush& brush, pntBitmap& mask,
               const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage, pntBitmap& target,
               uint32_t hints);

// The last step of it: the mask's pixels join the coverage bitmap, or leave it while the walker
// carves, unless the element belongs to an opacity anchor.
void xamlMergeCoverage(const xamlElement& element, const pntBitmap& mask, const cmnRectInt& rect,
                       const xamlStDraw& walker, pntBitmap& coverage);

// The rectangle with its left edge moved left, to a multiple of 32 pixels from the band's. Masks
// begin there, so that their words and the band's hold the same pixels.
cmnRectInt xamlAlignLeft(const cmnRectInt& rect, const pntBitmap& band);
