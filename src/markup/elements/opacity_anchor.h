#pragma once

#include <span>
#include <unordered_set>

#include "tree/element.h"

// A group of transparent elements that overlap, with what lies beneath them. It is drawn into a
// bitmap of its own, so that the elements meet each other before they meet the page. Only the
// grouping of a page makes anchors.
class xamlAnchor final : public xamlParent {
  public:
    using Members = std::unordered_set<const xamlElement*>;

    // Members are the transparent elements; they stand somewhere below the anchor once the grouping
    // has moved them.
    explicit xamlAnchor(std::span<xamlElement* const> members);
    xamlAnchor(const xamlAnchor& other);
    xamlAnchor(const xamlAnchor& other, xamlStClone& walker);

    const Members& members() const noexcept { return members_; }
    // The bounds grow to hold them.
    void addMembers(std::span<xamlElement* const> members);
    void removeMember(const xamlElement& member) override;

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlAnchor>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlAnchor>(*this, walker);
    }
    void rescope(xamlStClone& walker) override;
    void collectParts(xamlStWrite& walker) override;

    // Bounds are those of the members; what lies beneath them doesn't count.
    void accumulateBounds(const cmnRectInt& clip, cmnRectInt* bounds, uint32_t* bits) override;
    cmnRect localBounds(const cmnMatrix& transform, const cmnRect& clip) override;
    void applyTransform(const cmnMatrix& matrix) override;

    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap& target) override;
    bool writeAttributes(xamlStWrite& walker) override;

  protected:
    uint32_t computeFeatureBits() override { return childFeatureBits(); }

  private:
    // The bounds of the members that end at a row or below it.
    struct Stage {
        float until;
        cmnRect bounds;
    };

    void findMembers();
    cmnRect memberBounds() const;
    cmnRectInt memberPixels(const cmnRectInt& rect, bool any);
    void shrinkTo(float top);

    Members members_;
    xamlVector<Stage> shrinking_;  // the next one last; made when the first member is finished
};
