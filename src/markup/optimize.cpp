// The walk visits a tree in post-order and keeps one entry for each level between the root and the
// current element: the accumulated transform, and whether a dictionary is in scope there. Handlers
// may insert canvases above the current element, so that the entries no longer are those of its
// parents; the step to the next element notices that and enters them again from the root.

#include "markup/optimize.h"

#include <algorithm>
#include <cmath>

#include "markup/brushes/visual.h"
#include "markup/elements/canvas.h"
#include "markup/elements/fixed_page.h"
#include "markup/elements/glyphs.h"
#include "markup/elements/opacity_anchor.h"
#include "markup/path/path.h"

namespace {

xamlResourceDictionary* dictionaryOf(const xamlElement& element) {
    if (element.kind() == xamlKindCanvas)
        return static_cast<const xamlCanvas&>(element).resources.get();
    if (element.kind() == xamlKindFixedPage)
        return static_cast<const xamlFixedPage&>(element).resources.get();
    return nullptr;
}

xamlAnchor* anchorAbove(const xamlElement& element) {
    xamlParent* above = element.parent();
    while (above && above->kind() != xamlKindAnchor)
        above = above->parent();
    return static_cast<xamlAnchor*>(above);
}

// The brush as a visual brush with a visual, or null.
xamlVisualBrush* withVisual(const xamlUse<xamlBrush>& use) {
    if (!use || use->kind() != xamlKindVisualBrush)
        return nullptr;
    auto* brush = static_cast<xamlVisualBrush*>(use.get());
    return brush->visual ? brush : nullptr;
}

// The same, as one that nobody else uses.
xamlVisualBrush* withOwnVisual(xamlUse<xamlBrush>& use) {
    if (!withVisual(use))
        return nullptr;
    // The brush comes first: the visual hangs on it, and a new visual in a brush that is still
    // shared would show up for its other users.
    use.instantiate();
    auto* brush = static_cast<xamlVisualBrush*>(use.get());
    brush->visual.instantiate();
    return brush;
}

}  // namespace

// Applies the visual's matrix first, then the brush's transform under that of the element. The
// cast is unchecked, so the brush must be a visual one.
cmnMatrix xamlVisualTransform(const xamlBrush& brush, const cmnMatrix& element) {
    cmnMatrix all = static_cast<const xamlVisualBrush&>(brush).visualMatrix();
    all.multiply(xamlTransformUnder(brush.renderTransform(), element));
    return all;
}

void xamlPrivatizeVisuals(xamlElement& root) {
    for (xamlIterator at(root); at.current(); at.next())
        for (xamlUse<xamlBrush>& use : at.current()->brushes())
            if (const xamlVisualBrush* brush = withOwnVisual(use))
                xamlPrivatizeVisuals(*brush->visual);
}

// ------------------------------------------------------------------------------------ iterator

xamlStOptimize::iterator::iterator(xamlStOptimize& walker, xamlElement& root,
                                   const cmnMatrix& outer)
    : walker_(walker), root_(&root) {
    // A level without an element holds the outer matrix, so that matrix() has an answer when the
    // root is entered. The loops that unwind the levels stop at it.
    levels_.push_back({nullptr, outer, false, false});
    descend(root);
}

// Levels are still open here when an exception ends the walk; leaving them closes their scopes in
// the walker.
xamlStOptimize::iterator::~iterator() {
    while (levels_.size() > 1)
        leave();
}

void xamlStOptimize::iterator::enter(xamlElement& element) {
    cmnMeter::charge(cmnCost::enter);
    xamlResourceDictionary* dictionary = dictionaryOf(element);
    // The level notes what was opened, so that leave() need not look at the element, which may
    // have been unlinked or changed by then.
    levels_.push_back({&element, xamlTransformUnder(element.renderTransform(), matrix()),
                       dictionary != nullptr, element.kind() == xamlKindAnchor});
    if (dictionary)
        walker_.pushScope(*dictionary);
    if (levels_.back().isAnchor)
        walker_.insideAnchor = true;
}

void xamlStOptimize::iterator::leave() {
    const Level& level = levels_.back();
    if (level.scoped)
        walker_.popScope();
    if (level.isAnchor)
        walker_.insideAnchor = false;
    levels_.pop_back();
}

// To the first element of a subtree in post-order.
void xamlStOptimize::iterator::descend(xamlElement& element) {
    current_ = &element;
    enter(element);
    while (xamlElement* child = current_->firstChild()) {
        current_ = child;
        enter(*child);
    }
}

// Makes the levels those from the root to the element.
void xamlStOptimize::iterator::follow(xamlElement* element) {
    // If a handler wrapped the element in a canvas W within C, its parent is now W while the last
    // level is C. Then all levels are left and those from the root to W entered, which also renews
    // matrices and scopes.
    if (levels_.back().element == element)
        return;
    while (levels_.size() > 1)
        leave();
    std::vector<xamlElement*> path;
    for (xamlElement* each = element; each; each = each == root_ ? nullptr : each->parent())
        path.push_back(each);
    std::for_each(path.rbegin(), path.rend(), [this](xamlElement* each) { enter(*each); });
}

// For root(A(b c) d) the order is b, c, A, d, root. Going up needs no enter(), since follow() has
// made the parent's level the last one, where that of the current element belongs.
void xamlStOptimize::iterator::next() {
    if (current_ == root_) {
        leave();
        current_ = nullptr;
        return;
    }
    xamlElement* sibling = current_->nextSibling();
    xamlElement* parent = current_->parent();
    leave();
    follow(parent);
    if (sibling)
        descend(*sibling);
    else
        current_ = parent;
}

void xamlStOptimize::iterator::updateMatrix() {
    leave();
    enter(*current_);
}

// What the clips of the parents leave visible; the current element's own clip is not applied. The
// current element has the last level, its parent the one before. With five levels that is index 3:
// if index 1 is known, 2 and 3 are computed from it. Results stay with their levels until these
// are left.
cmnRect xamlStOptimize::iterator::visibleBounds() {
    const size_t around = levels_.size() - 2;
    size_t known = around;
    while (known > 0 && !levels_[known].visible)
        --known;
    if (!levels_[known].visible)
        levels_[0].visible = walker_.visibleUnder(walker_.deviceMatrix);
    for (; known < around; ++known) {
        Level& inner = levels_[known + 1];
        cmnRect visible = *levels_[known].visible;
        if (xamlGeometry* clip = inner.element->clip())
            cmnRectIntersect(&visible, clip->localBounds(inner.matrix, cmnRectUnbounded));
        inner.visible = visible;
    }
    return *levels_[around].visible;
}

// Gives back the old element. Both the insertion and the search for the anchor need its links, so
// it is unlinked after them. The new element is entered but not descended into: handlers run for
// it, while the walk passes over its children.
cmnRef<xamlElement> xamlStOptimize::iterator::replaceCurrent(cmnRef<xamlElement> element) {
    xamlElement* added = element.get();
    current_->parent()->insertChildBefore(*current_, std::move(element));
    if (current_->isAnchored()) {
        added->set(xamlAnchored);
        if (xamlAnchor* anchor = anchorAbove(*current_)) {
            anchor->removeMember(*current_);
            anchor->addMembers({&added, 1});
        }
    }
    cmnRef<xamlElement> old = current_->unlink();
    leave();
    current_ = added;
    enter(*added);
    return old;
}

cmnRef<xamlElement> xamlStOptimize::iterator::removeCurrent() {
    xamlElement& gone = *current_;
    // Must come before unlink(), as the step needs the element's sibling and parent. From within
    // an anchor it leads no further up than the anchor itself, whose level is still open, so that
    // insideAnchor still holds for the element that goes.
    next();
    if (xamlAnchor* anchor = walker_.insideAnchor ? anchorAbove(gone) : nullptr)
        for (xamlIterator at(gone); at.current(); at.next())
            anchor->removeMember(*at.current());
    return gone.unlink();
}

// ---------------------------------------------------------------------------------------- walk

xamlStOptimize::xamlStOptimize(const cfgBase& configuration, pntColorMgr& colors, pntMemMgr& memory,
                               xpsPage* page, ptTicket* ticket, const cmnRectInt& pageRect)
    : FlattenContext(configuration),
      configuration(configuration),
      colors(colors),
      memory(memory),
      page(page),
      ticket(ticket),
      pageRect(pageRect) {}

// Handlers run level by level, and within a level in the order of registration. The level must be
// a valid index into handlers_. The context is kept as a bare pointer and has to outlive the
// walks.
void xamlStOptimize::registerHandler(Handler handler, uint32_t level, void* context) {
    handlers_[level].push_back({handler, context});
}

void xamlStOptimize::handlersClear() {
    for (std::vector<Entry>& level : handlers_)
        level.clear();
}

void xamlStOptimize::walk(xamlElement& root, const cmnMatrix& outer) {
    // Returning here also spares the visuals in brushes, which walkBrushes() would make separate
    // copies of if they were shared.
    if (std::all_of(handlers_.begin(), handlers_.end(), [](const auto& l) { return l.empty(); }))
        return;
    iterator at(*this, root, outer);
    while (at.current()) {
        cmnMeter::charge(cmnCost::handle);
        runHandlers(at);
        if (!at.current())
            return;
        walkBrushes(*at.current(), at.matrix());
        at.next();
    }
}

// Once a handler replaces or removes the element, the remaining ones skip it and the new current
// element starts with the first. If the second of three replaces A by B, the calls are 1(A), 2(A),
// 1(B), 2(B), 3(B). A handler must therefore leave its own result alone at some point, or the loop
// does not end.
void xamlStOptimize::runHandlers(iterator& at) {
    xamlElement* element = nullptr;
    while (at.current() && at.current() != element) {
        element = at.current();
        for (const std::vector<Entry>& level : handlers_) {
            for (const Entry& entry : level) {
                if (at.current() == element)
                    entry.handler(*this, at, entry.context);
            }
        }
    }
}

void xamlStOptimize::walkBrushes(xamlElement& element, const cmnMatrix& matrix) {
    const std::span<xamlUse<xamlBrush>> brushes = element.brushes();
    for (xamlUse<xamlBrush>& use : brushes) {
        xamlVisualBrush* brush = withOwnVisual(use);
        if (!brush)
            continue;
        // A parent, so that handlers can replace the visual and put others beside it.
        if (brush->visual->kind() != xamlKindCanvas) {
            auto canvas = cmnMake<xamlCanvas>();
            canvas->appendChild(brush->visual.ref());
            brush->visual = cmnRef<xamlElement>(canvas);
        }
        // Leaving an anchor inside the visual sets insideAnchor to false, whatever it was outside,
        // so the outer values are kept and put back after the walk. insideMask stays true for
        // visuals nested within a mask.
        const bool outerMask = insideMask, outerAnchor = insideAnchor;
        insideMask = outerMask || &use == &brushes[xamlRoleMask];
        // Tiles show everywhere what lies in one place.
        const cmnRect outerArea = visibleArea;
        if (brush->tileMode() != xamlTileNone)
            visibleArea = cmnRectUnbounded;
        walk(*brush->visual, xamlVisualTransform(*brush, matrix));
        insideMask = outerMask;
        insideAnchor = outerAnchor;
        visibleArea = outerArea;
    }
}

// ------------------------------------------------------------------------------------ handlers

void xamlStOptimize::OptiRemoveInvisible(xamlStOptimize&, iterator& at, void*) {
    xamlElement& element = *at.current();
    const auto paintsNothing = [&](const xamlUse<xamlBrush>& use) {
        if (use->isClear())
            return true;
        const xamlVisualBrush* brush = withVisual(use);
        return brush &&
               brush->visual->isInvisible(xamlTransformUnder(
                   brush->visual->renderTransform(), xamlVisualTransform(*brush, at.matrix())));
    };
    bool hidden = false;
    const std::span<xamlUse<xamlBrush>> brushes = element.brushes();
    for (xamlUse<xamlBrush>& use : brushes) {
        if (!use || !paintsNothing(use))
            continue;
        // A mask that paints nothing hides the whole element, while another brush that paints
        // nothing can simply go.
        if (&use == &brushes[xamlRoleMask]) {
            hidden = true;
        } else {
            use.reset();
            element.forgetFeatureBits();
        }
    }
    // Asked after the loop, so that the brushes just reset are taken into account. removeCurrent()
    // may destroy the element, so nothing may touch it afterwards.
    if ((hidden || element.isInvisible(at.matrix())) && at.canReplace())
        at.removeCurrent();
}

void xamlStOptimize::OptiMarkLargeObjects(xamlStOptimize& walker, iterator& at, void* context) {
    const LargeObjectLimits& limits = *static_cast<const LargeObjectLimits*>(context);
    xamlElement& element = *at.current();
    cmnMatrix toDevice = at.matrix();
    toDevice.multiply(walker.deviceMatrix);
    const auto exceeds = [](float size, uint32_t limit) {
        // A size of 10.2 becomes 11 and exceeds a limit of 10, while 10.0 does not. The sign is
        // ignored, as mirroring can make sizes negative.
        return std::ceil(std::fabs(size)) > static_cast<float>(limit);
    };
    if (element.kind() == xamlKindGlyphs) {
        if (exceeds(static_cast<xamlGlyphs&>(element).deviceEmSize(toDevice), limits.text))
            element.set(xamlLargeObject);
    } else if (element.kind() == xamlKindPath) {
        const auto& path = static_cast<xamlPath&>(element);
        if (!path.stroke())
            return;
        const float t = path.pen ? path.pen->thickness : 1;
        // Both axes are tested, since rotation shifts the size between them: at 45 degrees, (2, 2)
        // becomes 0 on one and about 2.83 on the other, which exceeds a limit of 2.
        const cmnVec2 size = toDevice.transformDirection({t, t});
        if (exceeds(size.x, limits.stroke) || exceeds(size.y, limits.stroke))
            element.set(xamlLargeObject);
    }
}
