#pragma once

#include <cstdint>
#include <span>

#include "tree/brush.h"
#include "tree/node.h"
#include "tree/transform.h"

class pntBitmap;
class xamlGeometry;
class xamlParent;
class xamlStDraw;

// Bits 0 to 15 of an element's flag word cache its feature bits; the rest:
enum xamlElementFlag : uint32_t {
    xamlAnchored = 0x10000,      // member of an opacity anchor
    xamlOverlay = 0x40000,       // content that the system adds to the page
    xamlMarked = 0x80000,        // for the pass that is running
    xamlLargeObject = 0x100000,  // text or stroke beyond the device's large-object limits
    // From 0x200000 on: each class for itself.
};

// A node that stands in the page: it has a place among its parent's children, draws, and carries
// the properties common to all visible content.
class xamlElement : public xamlNode {
  public:
    xamlParent* parent() const noexcept { return parent_; }
    xamlElement* nextSibling() const noexcept { return next_; }
    xamlElement* prevSibling() const noexcept { return previous_; }
    virtual xamlElement* firstChild() const { return nullptr; }
    virtual xamlElement* lastChild() const { return nullptr; }
    // Takes the element out of its parent; the answer holds it.
    cmnRef<xamlElement> unlink();
    // Takes the element off the member list of the opacity anchor that it stands in.
    void unlinkFromAnchor();

    bool has(uint32_t flag) const noexcept { return (flags_ & flag) != 0; }
    void set(uint32_t flag, bool on = true) noexcept {
        flags_ = on ? flags_ | flag : flags_ & ~flag;
    }
    bool isAnchored() const noexcept { return has(xamlAnchored); }
    // Marks the element, its content and that of its visual brushes as xamlOverlay, which is the
    // flag's name for bit 18: what the system adds is no content of the document.
    virtual void setBit18() { set(xamlOverlay); }

    uint32_t featureBits(bool recompute = false) final;
    void setFeatureBits(uint32_t bits) noexcept { flags_ = (flags_ & ~0xFFFFu) | bits; }
    // After the element itself has changed; what is below it keeps its bits.
    void forgetFeatureBits() noexcept { setFeatureBits(0); }

    const cmnRect& deviceBounds() const override { return bounds_; }
    void setDeviceBounds(const cmnRect& bounds) noexcept { bounds_ = bounds; }
    // The integer bounds of the leaves that meet the clip join `bounds`, their feature bits `bits`.
    // Either may be null; without bounds every leaf counts.
    virtual void accumulateBounds(const cmnRectInt& clip, cmnRectInt* bounds, uint32_t* bits);
    // Cannot leave a mark on the page: singular transform, opacity 0, nothing inside or nothing to
    // paint with.
    virtual bool isInvisible(const cmnMatrix& transform) const;

    // Paints the part inside `rect` (device pixels) into the target. When there is a coverage
    // bitmap, the painted pixels are added to it, or taken out while the walker carves.
    virtual void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                      pntBitmap& target) = 0;

    virtual xamlGeometry* clip() const { return nullptr; }
    virtual void setClip(cmnRef<xamlGeometry> /*clip*/) {}
    virtual void setRenderTransform(cmnRef<xamlMatrix> /*transform*/) {}
    virtual void setOpacity(float /*opacity*/) {}
    virtual xamlBrush* opacityMask() const { return nullptr; }
    virtual void setOpacityMask(cmnRef<xamlBrush> /*mask*/) {}
    // All that the element paints with: opacity mask, fill and stroke. Some may be null.
    virtual std::span<xamlUse<xamlBrush>> brushes() { return {}; }

    // For whoever edits a tree. No step of a printed page's way calls these: localBounds culls and
    // measures there, and brushes make their textures as they draw.

    // Takes xamlMarked off the element and all below it.
    virtual void clearBit19Tree() { set(xamlMarked, false); }
    // Removes what lies outside the rectangle (device pixels).
    virtual void cullOutside(const cmnRect& /*rect*/) {}
    // The bounds again, from those of the children; cut to the clip.
    virtual cmnRect updateBounds(const cmnRect& clip);
    // Makes the textures that drawing will need; false when drawing has to do without.
    virtual bool prepareTextures(xamlStDraw& /*walker*/) { return false; }

  protected:
    explicit xamlElement(xamlKind kind) noexcept : xamlNode(kind) {}
    // Without links and flags.
    xamlElement(const xamlElement& other) noexcept : xamlNode(other), bounds_(other.bounds_) {}

    virtual uint32_t computeFeatureBits() = 0;

    cmnRect bounds_{0, 0, 0, 0};
    uint32_t flags_ = 0;

  private:
    friend class xamlParent;
    friend class xamlBandQueue;

    uint32_t place_ = 0;  // among its siblings, while a page is drawn
    xamlParent* parent_ = nullptr;
    xamlElement* next_ = nullptr;
    xamlElement* previous_ = nullptr;
};

// An element with children, which it holds.
class xamlParent : public xamlElement {
  public:
    xamlElement* firstChild() const final { return first_; }
    xamlElement* lastChild() const final { return last_; }

    void insertChildAfter(xamlElement& reference, cmnRef<xamlElement> child);
    void insertChildBefore(xamlElement& reference, cmnRef<xamlElement> child);
    void prependChild(cmnRef<xamlElement> child);
    void appendChild(cmnRef<xamlElement> child);
    cmnRef<xamlElement> removeChild(xamlElement& child);
    // Appends all children of the other, in order.
    void takeChildren(xamlParent& other);
    // Opacity anchors keep a list of the transparent elements below them.
    virtual void removeMember(const xamlElement& /*member*/) {}

    // These pass on to the children.
    void setBit18() override;
    void clearBit19Tree() override;
    void accumulateBounds(const cmnRectInt& clip, cmnRectInt* bounds, uint32_t* bits) override;
    void cullOutside(const cmnRect& rect) override;
    void instantiateShared(uint32_t mask) override;
    bool prepareTextures(xamlStDraw& walker) override;

  protected:
    using xamlElement::xamlElement;
    xamlParent(const xamlParent& other) noexcept : xamlElement(other) {}
    ~xamlParent() override { clearChildren(); }

    void clearChildren() noexcept;
    uint32_t childFeatureBits();
    // The union of the children's local bounds; those that come out empty are removed.
    cmnRect childLocalBounds(const cmnMatrix& transform, const cmnRect& clip);

  private:
    void link(xamlElement* previous, cmnRef<xamlElement> child, xamlElement* next);

    xamlElement* first_ = nullptr;
    xamlElement* last_ = nullptr;
};

// Visits a subtree in post-order: children before their parents, the root last.
class xamlIterator {
  public:
    explicit xamlIterator(xamlElement& root) : root_(&root), current_(deepest(&root)) {}
    xamlElement* current() const noexcept { return current_; }
    void next() noexcept;

  private:
    static xamlElement* deepest(xamlElement* element) noexcept;
    xamlElement* root_;
    xamlElement* current_;
};
