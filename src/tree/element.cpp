/*
 * Links elements into a tree and walks it to cache feature bits, gather bounds, drop what falls
 * outside and visit nodes from the leaves up. Insertions share one linking step and removals one
 * unlinking step, which pass the parent's reference on. Walks that may remove a child fetch the
 * next one beforehand, as removal clears the links. Parents gather the cached bits of their
 * children, so a change further down stays unseen above until the bits there are computed again.
 */
#include "tree/element.h"

// Children form a doubly linked list. The parent holds one reference to each child; the links
// themselves hold nothing.

cmnRef<xamlElement> xamlElement::unlink() {
    // Without a parent there is no list reference to hand over, so the answer takes a new one.
    return parent_ ? parent_->removeChild(*this) : cmnRef<xamlElement>::share(this);
}

void xamlElement::unlinkFromAnchor() {
    for (xamlParent* above = parent_; above; above = above->parent()) {
        if (above->kind() == xamlKindAnchor) {
            above->removeMember(*this);
            return;
        }
    }
}

uint32_t xamlElement::featureBits(bool recompute) {
    if (recompute) {
        for (const xamlUse<xamlBrush>& brush : brushes())
            if (brush && brush->kind() == xamlKindVisualBrush)
                brush->featureBits(true);
        for (xamlElement* child = firstChild(); child; child = child->next_)
            child->featureBits(true);
        forgetFeatureBits();
    }
    // 0 stands for not computed, so an element without any feature is computed on each call.
    if ((flags_ & xamlFeatureAll) == 0)
        setFeatureBits(computeFeatureBits());
    return flags_ & xamlFeatureAll;
}

void xamlElement::accumulateBounds(const cmnRectInt& clip, cmnRectInt* bounds, uint32_t* bits) {
    if (bounds) {
        const cmnRectInt own = cmnRectIntersectTo(cmnRectRoundOut(deviceBounds()), clip);
        // Off the clip an element gives no bits either: with a clip from 0 to 10, a leaf at 50 to
        // 60 adds nothing.
        if (cmnRectIsEmpty(own))
            return;
        *bounds = cmnRectUnion(*bounds, own);
    }
    if (bits)
        *bits |= featureBits();
}

cmnRect xamlElement::updateBounds(const cmnRect& clip) {
    return cmnRectIntersectTo(deviceBounds(), clip);
}

bool xamlElement::isInvisible(const cmnMatrix& transform) const {
    return transform.determinant() == 0 || opacity() == 0 ||
           (opacityMask() && opacityMask()->isClear());
}

void xamlParent::link(xamlElement* previous, cmnRef<xamlElement> child, xamlElement* next) {
    // The list takes over the reference. The child must stand in no other list, because its old
    // neighbours are not mended here.
    xamlElement* node = child.detach();
    node->parent_ = this;
    node->previous_ = previous;
    // A null neighbour means an end of the list, where first_ or last_ is set instead; in an empty
    // parent the node becomes both.
    node->next_ = next;
    (previous ? previous->next_ : first_) = node;
    (next ? next->previous_ : last_) = node;
}

void xamlParent::insertChildAfter(xamlElement& reference, cmnRef<xamlElement> child) {
    link(&reference, std::move(child), reference.next_);
}

void xamlParent::insertChildBefore(xamlElement& reference, cmnRef<xamlElement> child) {
    link(reference.previous_, std::move(child), &reference);
}

void xamlParent::prependChild(cmnRef<xamlElement> child) {
    link(nullptr, std::move(child), first_);
}

void xamlParent::appendChild(cmnRef<xamlElement> child) {
    link(last_, std::move(child), nullptr);
}

cmnRef<xamlElement> xamlParent::removeChild(xamlElement& child) {
    (child.previous_ ? child.previous_->next_ : first_) = child.next_;
    (child.next_ ? child.next_->previous_ : last_) = child.previous_;
    child.parent_ = nullptr;
    child.previous_ = child.next_ = nullptr;
    // Hands on the reference that the list held, without counting; a caller that drops the answer
    // destroys the child if nobody else holds it.
    return cmnRef<xamlElement>::adopt(&child);
}

void xamlParent::takeChildren(xamlParent& other) {
    // `other` must not be this parent, or the loop would never end.
    while (other.first_)
        appendChild(other.removeChild(*other.first_));
}

void xamlParent::clearChildren() noexcept {
    while (first_)
        removeChild(*first_);
}

void xamlParent::setBit18() {
    for (xamlElement* child = first_; child; child = child->next_)
        child->setBit18();
}

void xamlParent::clearBit19Tree() {
    xamlElement::clearBit19Tree();
    for (xamlElement* child = first_; child; child = child->next_)
        child->clearBit19Tree();
}

void xamlParent::accumulateBounds(const cmnRectInt& clip, cmnRectInt* bounds, uint32_t* bits) {
    for (xamlElement* child = first_; child; child = child->next_)
        child->accumulateBounds(clip, bounds, bits);
}

void xamlParent::cullOutside(const cmnRect& rect) {
    // Narrowed at each level, so a grandchild must also meet the bounds of its parent.
    const cmnRect inside = cmnRectIntersectTo(deviceBounds(), rect);
    for (xamlElement *child = first_, *next; child; child = next) {
        next = child->next_;
        if (cmnRectMeets(inside, child->deviceBounds()))
            child->cullOutside(inside);
        else
            removeChild(*child);
    }
}

void xamlParent::instantiateShared(uint32_t mask) {
    for (xamlElement* child = first_; child; child = child->next_)
        if (child->featureBits() & mask)
            child->instantiateShared(mask);
}

bool xamlParent::prepareTextures(xamlStDraw& walker) {
    for (xamlElement* child = first_; child; child = child->next_)
        if (!child->prepareTextures(walker))
            return false;
    return true;
}

uint32_t xamlParent::childFeatureBits() {
    uint32_t bits = 0;
    for (xamlElement* child = first_; child; child = child->next_)
        bits |= child->featureBits();
    return bits;
}

cmnRect xamlParent::childLocalBounds(const cmnMatrix& transform, const cmnRect& clip) {
    cmnRect all = cmnRectEmpty;
    for (xamlElement *child = first_, *next; child; child = next) {
        next = child->next_;
        cmnMeter::charge(cmnCost::measure);
        const cmnRect bounds = child->localBounds(transform, clip);
        if (!cmnRectIsEmpty(bounds)) {
            all = cmnRectUnion(all, bounds);
            continue;
        }
        // Before removeChild, which clears the parent_ that the search for the anchor starts from.
        if (child->isAnchored())
            child->unlinkFromAnchor();
        removeChild(*child);
    }
    return all;
}

xamlElement* xamlIterator::deepest(xamlElement* element) noexcept {
    while (xamlElement* child = element->firstChild())
        element = child;
    return element;
}

// The root is tested first, so the walk does not run on to its siblings. A sibling is entered at
// its deepest first child; after a last child comes the parent. Step on before removing the
// current element, whose links are then cleared, and not once current() is null.
void xamlIterator::next() noexcept {
    if (current_ == root_)
        current_ = nullptr;
    else if (xamlElement* sibling = current_->nextSibling())
        current_ = deepest(sibling);
    else
        current_ = current_->parent();
}
