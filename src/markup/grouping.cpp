// Transparent elements cannot be painted one by one into a band, whose pixels may have a few bits
// only. Those that overlap, directly or through others, form a group. From the last group to the
// first:
//
//   - What follows the group's topmost element within its canvases moves into copies of these,
//     so that the anchor can stand right behind that element.
//   - The group's elements move into the anchor; other elements that they overlap and that lie
//     beneath the topmost one are copied there. Canvases around them are copied empty.
//
// All rectangles stand in indexes, so that the time grows with what is copied. Copies are limited,
// too: when many small groups lie on the same large background, the rest of the page becomes one
// group, which needs each element once.

#include <algorithm>
#include <vector>

#include "config/config.h"
#include "markup/elements/canvas.h"
#include "markup/elements/fixed_page.h"
#include "markup/elements/opacity_anchor.h"
#include "markup/extent.h"
#include "markup/path/path.h"
#include "markup/rect_index.h"

namespace {

// Only holds others: drawing its children one by one gives the same.
bool isContainer(const xamlElement& element) {
    return element.kind() == xamlKindCanvas && element.opacity() == 1.0f && !element.opacityMask();
}

constexpr uint64_t kUsualBytes = 512;  // of an element

bool isImage(const xamlElement& element) {
    if (element.kind() != xamlKindPath)
        return false;
    const xamlUse<xamlBrush>& fill = static_cast<const xamlPath&>(element).fill();
    return fill && fill->kind() == xamlKindImageBrush;
}

// A canvas like another, without children. From now on the tree is only drawn, so that the two can
// share what they use.
cmnRef<xamlCanvas> emptyCopy(const xamlCanvas& canvas) {
    xamlVisualProperties properties;
    properties.renderTransform = cmnRef<xamlMatrix>::share(canvas.renderTransform());
    properties.clip = cmnRef<xamlGeometry>::share(canvas.clip());
    auto copy = cmnMake<xamlCanvas>(std::move(properties), canvas.aliased);
    copy->resources = canvas.resources.again();
    copy->setDeviceBounds(canvas.deviceBounds());
    return copy;
}

class Grouping {
  public:
    Grouping(xamlFixedPage& page, bool collectInsets) : page_(page), collectInsets_(collectInsets) {
        collect();
    }
    void run();

  private:
    // An element, by its place in the order of drawing.
    struct Item {
        xamlElement* element;
        uint32_t place;
        uint64_t weight;  // what a copy of it takes, in elements of usual size
    };
    using Items = std::vector<Item>;

    void collect();
    void _gatherOverlapping(uint32_t topmost, RectIndex& transparent,
                            std::vector<uint32_t>& members) const;
    void makeGroup(uint32_t topmost, std::vector<uint32_t>& members, RectIndex& opaque,
                   const RectIndex& transparent);
    xamlElement& _splitAfter(xamlElement& element);
    void _fillAnchor(xamlAnchor& anchor, const Items& items);
    void tidy(xamlParent& parent);

    xamlFixedPage& page_;
    const bool collectInsets_;
    Items transparent_;
    Items opaque_;
    uint64_t room_ = 10'000;  // for copies, in weights
};

std::vector<cmnRect> boundsOf(const auto& items) {
    std::vector<cmnRect> bounds;
    bounds.reserve(items.size());
    for (const auto& item : items)
        bounds.push_back(item.element->deviceBounds());
    return bounds;
}

void Grouping::collect() {
    uint32_t place = 0;
    xamlMeasure measure;
    xamlElement* at = page_.firstChild();
    while (at) {
        if (isContainer(*at) && at->firstChild()) {
            at = at->firstChild();
            continue;
        }
        if (!cmnRectIsEmpty(at->deviceBounds())) {
            const bool isTransparent = at->featureBits() & xamlFeatureTransparency;
            const uint64_t weight = 1 + measure(*at).bytes / kUsualBytes;
            (isTransparent ? transparent_ : opaque_).push_back({at, place++, weight});
            room_ += 2 * weight;
        }
        while (at != &page_ && !at->nextSibling())
            at = at->parent();
        at = at->nextSibling();
    }
    room_ = std::min(room_, cmnMeter::memoryLeft() / 4 / kUsualBytes);
}

void Grouping::run() {
    RectIndex transparent(boundsOf(transparent_));
    RectIndex opaque(boundsOf(opaque_));
    uint32_t above = static_cast<uint32_t>(opaque_.size());
    std::vector<uint32_t> members;
    for (uint32_t topmost = static_cast<uint32_t>(transparent_.size()); topmost-- > 0;) {
        if (!transparent.has(topmost))
            continue;
        while (above > 0 && opaque_[above - 1].place > transparent_[topmost].place)
            opaque.remove(--above);
        _gatherOverlapping(topmost, transparent, members);
        makeGroup(topmost, members, opaque, transparent);
    }
    tidy(page_);
}

// The transparent elements of one group leave the index; all that are left, when no more copies can
// be made.
void Grouping::_gatherOverlapping(uint32_t topmost, RectIndex& transparent,
                                  std::vector<uint32_t>& members) const {
    members.clear();
    if (room_ == 0)
        return transparent.take(cmnRectUnbounded, members);
    members.push_back(topmost);
    transparent.remove(topmost);
    for (size_t i = 0; i < members.size(); ++i)
        transparent.take(transparent_[members[i]].element->deviceBounds(), members);
}

void Grouping::makeGroup(uint32_t topmost, std::vector<uint32_t>& members, RectIndex& opaque,
                         const RectIndex& transparent) {
    Items items;
    std::vector<xamlElement*> anchored;
    std::vector<uint32_t> beneath;
    for (const uint32_t member : members) {
        opaque.take(transparent_[member].element->deviceBounds(), beneath);
        items.push_back(transparent_[member]);
        anchored.push_back(transparent_[member].element);
    }
    for (const uint32_t number : beneath) {
        xamlElement& element = *opaque_[number].element;
        items.push_back(opaque_[number]);
        // Nothing else can overlap it without being in the group, too: it needs no copy.
        if ((collectInsets_ || isImage(element)) && transparent.anyHolds(element.deviceBounds()))
            anchored.push_back(&element);
        else
            opaque.restore(number);
    }
    std::sort(items.begin(), items.end(),
              [](const Item& a, const Item& b) { return a.place < b.place; });
    for (xamlElement* element : anchored)
        element->set(xamlAnchored);
    auto anchor = cmnMake<xamlAnchor>(anchored);
    page_.insertChildAfter(_splitAfter(*transparent_[topmost].element), anchor);
    _fillAnchor(*anchor, items);
}

// Makes the element the last one in the child of the page that holds it, which is the answer.
xamlElement& Grouping::_splitAfter(xamlElement& element) {
    std::vector<xamlElement*> path;
    size_t deepest = 0;  // of those in the path whose parent has something behind them
    for (xamlElement* at = &element; at != &page_; at = at->parent()) {
        cmnMeter::charge(cmnCost::visit);
        path.push_back(at);
        if (deepest == 0 && at->nextSibling() && at->parent() != &page_)
            deepest = path.size();
    }
    xamlParent* copy = &page_;
    for (size_t i = path.size() - 1; deepest != 0 && i >= deepest; --i) {
        cmnRef<xamlCanvas> made = emptyCopy(static_cast<const xamlCanvas&>(*path[i]));
        xamlCanvas& canvas = *made;
        if (copy == &page_)
            page_.insertChildAfter(*path[i], std::move(made));
        else
            copy->prependChild(std::move(made));
        while (xamlElement* next = path[i - 1]->nextSibling()) {
            cmnMeter::charge(cmnCost::visit);
            canvas.appendChild(next->unlink());
        }
        copy = &canvas;
        room_ -= room_ > 0;
    }
    return *path.back();
}

void Grouping::_fillAnchor(xamlAnchor& anchor, const Items& items) {
    // The canvases around the last item, from the page down, and their copies.
    struct Level {
        const xamlElement* original;
        xamlParent* copy;
    };
    std::vector<Level> levels{{&page_, &anchor}};
    std::vector<xamlElement*> missing;
    const auto isOpen = [&](const xamlElement* canvas) {
        cmnMeter::charge(cmnCost::visit);
        cmnMeter::charge(cmnCost::compare, levels.size());
        return std::any_of(levels.rbegin(), levels.rend(),
                           [=](const Level& level) { return level.original == canvas; });
    };
    for (const Item& item : items) {
        xamlElement* around = item.element->parent();
        for (; !isOpen(around); around = around->parent())
            missing.push_back(around);
        while (levels.back().original != around)
            levels.pop_back();
        for (; !missing.empty(); missing.pop_back()) {
            cmnRef<xamlCanvas> made = emptyCopy(static_cast<const xamlCanvas&>(*missing.back()));
            xamlCanvas& canvas = *made;
            levels.back().copy->appendChild(std::move(made));
            levels.push_back({missing.back(), &canvas});
            room_ -= room_ > 0;
        }
        xamlParent& parent = *levels.back().copy;
        if (item.element->isAnchored()) {
            parent.appendChild(item.element->unlink());
        } else {
            parent.appendChild(xamlCopy(*item.element));
            room_ -= std::min(room_, item.weight);
        }
    }
}

// Canvases that lost all children go, others get their bounds anew.
void Grouping::tidy(xamlParent& parent) {
    for (xamlElement *child = parent.firstChild(), *next; child; child = next) {
        next = child->nextSibling();
        if (!isContainer(*child))
            continue;
        auto& canvas = static_cast<xamlCanvas&>(*child);
        tidy(canvas);
        if (!canvas.firstChild()) {
            canvas.unlink();
            continue;
        }
        cmnRect bounds = cmnRectEmpty;
        for (const xamlElement* each = canvas.firstChild(); each; each = each->nextSibling())
            if (!cmnRectIsEmpty(each->deviceBounds()))
                bounds = cmnRectUnion(bounds, each->deviceBounds());
        canvas.setDeviceBounds(cmnRectIntersectTo(bounds, canvas.deviceBounds()));
    }
}

}  // namespace

void xamlFixedPage::groupTransparency(const cfgBase& configuration) {
    Grouping(*this, configuration.collectInsetsEnabled()).run();
    featureBits(true);
}
