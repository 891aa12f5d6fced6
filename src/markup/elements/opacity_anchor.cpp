// A group is drawn onto white paper of its own. The transparent elements mark what they touch in a
// coverage bitmap; what was copied from the page to lie beneath them takes its pixels out again,
// which stay as they are on the page. Then the covered part becomes a texture in the band's format,
// which replaces the band's pixels.

#include "markup/elements/opacity_anchor.h"

#include <algorithm>

#include "device/imo.h"
#include "foundation/xml_writer.h"
#include "markup/draw_walker.h"
#include "markup/elements/container.h"
#include "markup/elements/paint.h"

namespace {

// The group as the walker's current one, with the origin of its bitmap.
class GroupScope {
  public:
    // The initialisers save the walker's state before the body overwrites it, and the destructor
    // puts it back, also when drawing throws. The origin moves by the distance between the two
    // bitmaps, so nested groups add up: a group at x 64 in a band at 0 adds 64, one at 96 inside
    // it another 32.
    GroupScope(xamlStDraw& walker, xamlParent& group, const pntBitmap& content,
               const pntBitmap& band)
        : walker_(walker),
          group_(walker.group),
          hints_(walker.groupHints),
          x_(walker.originX),
          y_(walker.originY),
          carving_(walker.carving) {
        walker.group = &group;
        // Starts at zero to collect only what this group's children report; it must be read while
        // the scope is alive, as the destructor brings the outer value back.
        walker.groupHints = 0;
        walker.originX += content.x - band.x;
        walker.originY += content.y - band.y;
        walker.carving = true;
    }
    ~GroupScope() {
        walker_.group = group_;
        walker_.groupHints = hints_;
        walker_.originX = x_;
        walker_.originY = y_;
        walker_.carving = carving_;
    }
    GroupScope(const GroupScope&) = delete;
    GroupScope& operator=(const GroupScope&) = delete;

  private:
    xamlStDraw& walker_;
    xamlParent* const group_;
    const uint32_t hints_;
    const int32_t x_;
    const int32_t y_;
    const bool carving_;
};

}  // namespace

xamlAnchor::xamlAnchor(std::span<xamlElement* const> members) : xamlParent(xamlKindAnchor) {
    bounds_ = cmnRectEmpty;
    addMembers(members);
}

// The other anchor's list can't be taken over, since its addresses point into the other tree; it
// is built anew once the children are copied.
xamlAnchor::xamlAnchor(const xamlAnchor& other) : xamlParent(other) {
    for (xamlElement* child = other.firstChild(); child; child = child->nextSibling())
        appendChild(xamlCopy(*child));
    findMembers();
}

xamlAnchor::xamlAnchor(const xamlAnchor& other, xamlStClone& walker) : xamlParent(other) {
    for (xamlElement* child = other.firstChild(); child; child = child->nextSibling())
        appendChild(xamlClone(*child, walker));
    findMembers();
}

// The transparent ones, as the grouping marks them.
void xamlAnchor::findMembers() {
    // Walks the whole subtree, nested elements included, until the iterator is back at the anchor
    // itself.
    for (xamlIterator at(*this); at.current() != this; at.next()) {
        const xamlElement& element = *at.current();
        if (element.isAnchored() || element.opacity() != 1.0f || element.opacityMask())
            members_.insert(&element);
    }
}

void xamlAnchor::addMembers(std::span<xamlElement* const> members) {
    for (const xamlElement* member : members)
        if (members_.insert(member).second && !cmnRectIsEmpty(member->deviceBounds()))
            bounds_ = cmnRectUnion(bounds_, member->deviceBounds());
}

void xamlAnchor::removeMember(const xamlElement& member) {
    // bounds_ stays as it is; draw notices the changed count and has shrinkTo narrow it.
    members_.erase(&member);
}

cmnRect xamlAnchor::memberBounds() const {
    cmnRect all = cmnRectEmpty;
    for (const xamlElement* member : members_)
        if (!cmnRectIsEmpty(member->deviceBounds()))
            all = cmnRectUnion(all, member->deviceBounds());
    return all;
}

// The box around what members take of a rectangle; with `any`, around the first one found there.
// The tree is asked, not the list: while a page is drawn it holds those of the band only.
cmnRectInt xamlAnchor::memberPixels(const cmnRectInt& rect, bool any) {
    cmnRectInt all = cmnRectIntEmpty;
    if (cmnRectIsEmpty(rect))
        return all;
    for (xamlIterator at(*this); at.current() != this; at.next()) {
        cmnMeter::charge(cmnCost::visit);
        const cmnRectInt own =
            cmnRectIntersectTo(cmnRectRoundOut(at.current()->deviceBounds()), rect);
        // The rectangle tests spare the lookup where a box can't change the result. With members
        // at x 10 to 20 and 50 to 60, the result spans 10 to 60, or just 10 to 20 with `any` if
        // that member comes first.
        if (cmnRectIsEmpty(own) || cmnRectUnion(all, own) == all ||
            !members_.contains(at.current()))
            continue;
        all = cmnRectUnion(all, own);
        if (any)
            break;
    }
    return all;
}

// The bounds become those of the members that reach below a row.
void xamlAnchor::shrinkTo(float top) {
    // Built once and then only popped, so tops are expected to move downwards: a dropped stage
    // doesn't come back before the list has run empty and is made again.
    if (shrinking_.empty()) {
        cmnMeter::charge(cmnCost::handle, members_.size());
        for (const xamlElement* member : members_)
            if (!cmnRectIsEmpty(member->deviceBounds()))
                shrinking_.push_back({member->deviceBounds().y1, member->deviceBounds()});
        // The longest reaching come first, so the running union gives each stage the box of
        // everything that ends at its row or later. With members ending at 300, 200 and 100, the
        // last stage holds all three; a top of 100 drops it and leaves the union of the other two.
        std::sort(shrinking_.begin(), shrinking_.end(),
                  [](const Stage& a, const Stage& b) { return a.until > b.until; });
        for (size_t i = 1; i < shrinking_.size(); ++i)
            shrinking_[i].bounds = cmnRectUnion(shrinking_[i].bounds, shrinking_[i - 1].bounds);
    }
    while (!shrinking_.empty() && shrinking_.back().until <= top)
        shrinking_.pop_back();
    bounds_ = shrinking_.empty() ? cmnRectEmpty : shrinking_.back().bounds;
}

void xamlAnchor::rescope(xamlStClone& walker) {
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->rescope(walker);
}

void xamlAnchor::collectParts(xamlStWrite& walker) {
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->collectParts(walker);
}

void xamlAnchor::accumulateBounds(const cmnRectInt& clip, cmnRectInt* bounds, uint32_t* bits) {
    if (!bounds) {
        if (!members_.empty())
            xamlElement::accumulateBounds(clip, nullptr, bits);
        return;
    }
    const cmnRectInt own = memberPixels(cmnRectIntersectTo(cmnRectRoundOut(bounds_), clip), false);
    if (cmnRectIsEmpty(own))
        return;
    *bounds = cmnRectUnion(*bounds, own);
    // The bits are those of all children, what lies beneath included, though they are added only
    // if a member shows within the clip.
    if (bits)
        *bits |= featureBits();
}

cmnRect xamlAnchor::localBounds(const cmnMatrix& transform, const cmnRect& clip) {
    // The children go first, because memberBounds reads their device bounds.
    childLocalBounds(transform, clip);
    return bounds_ = cmnRectIntersectTo(memberBounds(), clip);
}

void xamlAnchor::applyTransform(const cmnMatrix& matrix) {
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        child->applyTransform(matrix);
}

void xamlAnchor::draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                      pntBitmap& target) {
    const cmnRectInt wanted = cmnRectIntersectTo(cmnRectRoundOut(bounds_), rect);
    if (cmnRectIsEmpty(memberPixels(wanted, true)))
        return;

    const cmnRectInt group = xamlAlignLeft(wanted, target);
    pntBitmapFeral covered(*walker.maskFormat, group);
    covered.alloc();
    covered.clear();
    xamlScratchBitmap content(walker.colors.workAlphaFormatTagged, group, walker, true);
    // Both are taken before the children are drawn, since members may be removed meanwhile.
    const cmnRect bounds = bounds_;
    const size_t count = members_.size();
    uint32_t hints = xamlTypeHints(featureBits()) | xamlInfoHints(*this);
    {
        // The scope closes before the texture is made, so the walker has its outer state back even
        // if that fails.
        const GroupScope scope(walker, *this, content, target);
        xamlDrawChildren(*this, group, walker, &covered, content);
        hints |= walker.groupHints;
    }
    if (covered.isDirty()) {
        const cmnRef<pntTexture> texture =
            walker.colors.textureImage(content, *target.format, bounds, hints);
        if (!texture)
            throw cmnException("xamlAnchor::draw", "Failed to create anchor texture");
        target.stencilAny(covered, *texture, group);
    }
    // Combined with or even inside another group, so an anchor's covered pixels are marked there,
    // not carved out.
    if (coverage)
        coverage->copyRect(covered, group, group, pntRopOr);
    if (members_.size() != count)
        shrinkTo(walker.remaining.y0);
}

bool xamlAnchor::writeAttributes(xamlStWrite& walker) {
    if (!walker.writer.comment(u"Opacity Anchor Begin"))
        return false;
    // The first failure ends the writing, and the closing comment is then left out.
    for (xamlElement* child = firstChild(); child; child = child->nextSibling())
        if (!child->writeAttributes(walker))
            return false;
    return walker.writer.comment(u"Opacity Anchor End");
}
