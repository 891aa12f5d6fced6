#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "bitmap/band.h"
#include "foundation/rect.h"

class xamlGeometry;
struct ScanContext;

// An area that drawing may touch: a rectangle in device pixels, and within it a coverage mask.
struct pntClip {
    class Stack;

    cmnRectInt rect;
    const pntBitmap* mask = nullptr;      // null when the rectangle alone tells
    std::unique_ptr<pntBitmapFeral> own;  // the mask, unless it is that of an enclosing clip
    uint32_t nesting = 0;                 // later pushes that narrowed nothing and share this entry
};

// The clips in force. Each push narrows the area, each pop undoes one push.
//
// Drawing also hands a rectangle down from element to element, and touches nothing outside of it.
// A clip that is a rectangle inside of the one in force narrows only that.
class pntClip::Stack {
  public:
    // The format outlives the stack.
    explicit Stack(const pntFormat_t& maskFormat) : maskFormat_(&maskFormat) {}

    bool empty() const noexcept { return entries_.empty(); }
    // Of the clip in force; the stack must not be empty.
    const cmnRectInt& rect() const noexcept { return entries_.back().rect; }
    // Holds every enclosing clip, too.
    const pntBitmap* mask() const noexcept { return entries_.back().mask; }

    void push(const cmnRectInt& rect);
    // Narrows to a geometry of polylines in device pixels whose bounds are known. The answer is
    // `rect` cut to the new clip. Masks begin on a multiple of 32 pixels from bandX. Throws without
    // memory; then nothing is pushed.
    cmnRectInt pushGeometry(const xamlGeometry& geometry, ScanContext& context, int32_t bandX,
                            const cmnRectInt& rect);
    // Narrows to the covered pixels of a mask.
    void pushBitmap(const pntBitmap& mask);
    void pop() noexcept;

  private:
    pntClip inherit(const cmnRectInt& rect) const;
    void pushRect(const cmnRectInt& rect);
    void pushMask(const pntBitmap& source, const cmnRectInt& sourceRect, const cmnRectInt& maskRect,
                  pntClip entry);

    const pntFormat_t* maskFormat_;
    std::vector<pntClip> entries_;
};

// Pops at the end of a block what was pushed at its begin.
class pntClipScope {
  public:
    explicit pntClipScope(pntClip::Stack& stack) : stack_(&stack) {}
    pntClipScope(pntClipScope&& other) noexcept : stack_(std::exchange(other.stack_, nullptr)) {}
    pntClipScope& operator=(pntClipScope&&) = delete;
    ~pntClipScope() {
        if (stack_)
            stack_->pop();
    }

  private:
    pntClip::Stack* stack_;
};
