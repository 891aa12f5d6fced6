/*
 * Holds what canvases, paths and glyph runs share: brushes by role, a transform, a clip and an
 * opacity. A node in these places is either shared, a resource found by its key, or owned by the
 * element. Cloning and rescoping look shared nodes up again in the walker's scopes and go into the
 * owned ones, while passes that change nodes first swap shared ones for private copies. For
 * writing, addVisual hands the values to xamlPropertyWriter, which stores them as attributes or
 * queues them, and begin then writes the start tag and the queue.
 */
#include "markup/elements/visual.h"

#include <cmath>

#include "config/config.h"
#include "foundation/xml_writer.h"
#include "markup/brushes/image.h"
#include "markup/brushes/visual.h"
#include "markup/draw_walker.h"
#include "tree/attributes.h"

namespace {

// What is said of references that a scope doesn't resolve.
struct Unresolved {
    const char* brushes[xamlRoleCount];
    const char* clip;
};

// The wording depends on the kind and, for canvases, on the operation: a canvas reports "opacity
// mask brush" when it is cloned but "opacity mask" when it is rescoped. Glyph runs use the short
// text both times, paths the long one.
Unresolved unresolvedOf(xamlKind kind, bool rescoping) {
    const bool isText = kind == xamlKindGlyphs;
    const bool shortMask = isText || (kind == xamlKindCanvas && rescoping);
    // The brush texts stand in the order of xamlBrushRole, because callers index them by role.
    return {{shortMask ? "Failed to resolve opacity mask" : "Failed to resolve opacity mask brush",
             "Failed to resolve fill brush", "Failed to resolve stroke brush"},
            isText ? "Failed to resolve clip" : "Failed to resolve clip geometry"};
}

constexpr const char* kUnresolvedTransform = "Failed to resolve transform matrix";

// The resource of the node's key in the walker's scopes. Null for a node that is none.
template <class Node>
cmnRef<Node> resolve(const Node* node, xamlStClone& walker, xamlResourceClass wanted,
                     const char* location, const char* what) {
    // Null therefore means "not a resource", and callers must not take it as an empty place: the
    // cloning constructor leaves such places to cloneOwn, and rescopeShared keeps what is there.
    return node && node->isShared() ? xamlResolveAgain(node, walker, wanted, location, what)
                                    : nullptr;
}

}  // namespace

// The queue holds plain pointers, so a geometry that didn't fit into an attribute must live until
// begin has run.
void xamlPropertyWriter::add(std::u16string_view name, xamlGeometry* geometry) {
    if (geometry && !geometry->writeAsValue(walker, attributes, name))
        elements_.push_back({name, geometry});
}

// A brush that isn't shareable goes straight to the queue; writeAsValue is not even tried.
void xamlPropertyWriter::add(std::u16string_view name, xamlBrush* brush) {
    if (brush && !(brush->isShareable() && brush->writeAsValue(walker, attributes, name)))
        elements_.push_back({name, brush});
}

// Stricter than add: it asks for isShared instead of isShareable, so a mask that the element owns
// becomes a property element even if its value would fit into an attribute.
void xamlPropertyWriter::addMask(xamlBrush* mask) {
    if (mask && !(mask->isShared() && mask->writeAsValue(walker, attributes, u"OpacityMask")))
        elements_.push_back({u"OpacityMask", mask});
}

bool xamlPropertyWriter::begin(std::u16string_view element) {
    // This must come before beginElement, which takes the attributes along with the start tag.
    if (walker.configuration && walker.configuration->rutLastRefEnabled())
        walker.writeLastRef(attributes);
    if (!walker.writer.beginElement(element, walker.xps(), &attributes))
        return false;
    // Property elements are written in the order in which they were added, each node between its
    // own start and end tag. The first failure ends the writing.
    for (const Property& property : elements_) {
        cmnString name(element);
        name.appendChar(u'.');
        name.append(property.name);
        if (!walker.writer.beginElement(name.view(), walker.xps()) ||
            !property.node->writeAttributes(walker) ||
            !walker.writer.endElement(name.view(), walker.xps())) {
            return false;
        }
    }
    return true;
}

// Takes over the references but reads neither key nor language. Fill and stroke stay empty here,
// for the derived class or its user to set.
template <class Base>
xamlVisualOf<Base>::xamlVisualOf(xamlKind kind, xamlVisualProperties&& properties)
    : Base(kind),
      renderTransform_(std::move(properties.renderTransform)),
      clip_(std::move(properties.clip)),
      opacity_(properties.opacity) {
    brushes_[xamlRoleMask] = std::move(properties.opacityMask);
}

// A place that is empty in the other stays empty; transform and clip are tested because xamlCopy
// takes a reference.
template <class Base>
xamlVisualOf<Base>::xamlVisualOf(const xamlVisualOf& other)
    : Base(other), opacity_(other.opacity_) {
    this->flags_ = other.flags_;
    for (uint32_t i = 0; i < xamlRoleCount; ++i)
        brushes_[i] = other.brushes_[i].copy();
    if (other.renderTransform_)
        renderTransform_ = xamlCopy(*other.renderTransform_);
    if (other.clip_)
        clip_ = xamlCopy(*other.clip_);
}

// Works in two passes. The first fills the places of shared nodes and leaves null where the other
// owns its node; cloneOwn then fills those. With sharedOnly the owned nodes are still missing when
// this returns, which lets the caller prepare scopes in between.
template <class Base>
xamlVisualOf<Base>::xamlVisualOf(const xamlVisualOf& other, xamlStClone& walker,
                                 const char* location, bool sharedOnly)
    : Base(other), opacity_(other.opacity_) {
    const Unresolved unresolved = unresolvedOf(this->kind(), false);
    this->flags_ = other.flags_;
    for (uint32_t i = 0; i < xamlRoleCount; ++i)
        brushes_[i] = resolve(other.brushes_[i].get(), walker, xamlResourceClass::Brush, location,
                              unresolved.brushes[i]);
    renderTransform_ = resolve(other.renderTransform_.get(), walker, xamlResourceClass::Matrix,
                               location, kUnresolvedTransform);
    clip_ =
        resolve(other.clip_.get(), walker, xamlResourceClass::Geometry, location, unresolved.clip);
    if (!sharedOnly)
        cloneOwn(other, walker);
}

// A place that is filled already was resolved in the first pass and is left alone. Running this
// first would clone resources instead of looking them up.
template <class Base>
void xamlVisualOf<Base>::cloneOwn(const xamlVisualOf& other, xamlStClone& walker) {
    for (uint32_t i = 0; i < xamlRoleCount; ++i)
        if (other.brushes_[i] && !brushes_[i])
            brushes_[i] = xamlClone(*other.brushes_[i], walker);
    if (other.renderTransform_ && !renderTransform_)
        renderTransform_ = xamlClone(*other.renderTransform_, walker);
    if (other.clip_ && !clip_)
        clip_ = xamlClone(*other.clip_, walker);
}

// Unlike the cloning constructor, this works on places in use, so a result is assigned only when
// there is one. Assigning null would drop the nodes that the element owns.
template <class Base>
void xamlVisualOf<Base>::rescopeShared(xamlStClone& walker) {
    const char* const location = this->kind() == xamlKindCanvas ? "xamlCanvas::rescope"
                                 : this->kind() == xamlKindPath ? "xamlPath::rescope"
                                                                : "xamlGlyphs::rescope";
    const Unresolved unresolved = unresolvedOf(this->kind(), true);
    for (uint32_t i = 0; i < xamlRoleCount; ++i)
        if (cmnRef<xamlBrush> brush = resolve(brushes_[i].get(), walker, xamlResourceClass::Brush,
                                              location, unresolved.brushes[i]))
            brushes_[i] = std::move(brush);
    if (cmnRef<xamlMatrix> transform =
            resolve(renderTransform_.get(), walker, xamlResourceClass::Matrix, location,
                    kUnresolvedTransform))
        renderTransform_ = std::move(transform);
    if (cmnRef<xamlGeometry> clip =
            resolve(clip_.get(), walker, xamlResourceClass::Geometry, location, unresolved.clip))
        clip_ = std::move(clip);
}

template <class Base>
void xamlVisualOf<Base>::rescopeOwn(xamlStClone& walker) {
    // Shared brushes are skipped, as rescopeShared has dealt with them. Only brushes are entered
    // here, not the transform or the clip.
    for (xamlUse<xamlBrush>& brush : brushes_)
        if (brush && !brush->isShared())
            brush->rescope(walker);
}

template <class Base>
void xamlVisualOf<Base>::setBit18() {
    Base::setBit18();
    // A dynamic_cast of null gives null, so empty places need no test of their own. Visuals marked
    // xamlOverlay are not entered.
    for (const xamlUse<xamlBrush>& brush : brushes_)
        if (const auto* tiles = dynamic_cast<xamlVisualBrush*>(brush.get()))
            if (tiles->visual && !tiles->visual->has(xamlOverlay))
                tiles->visual->setBit18();
}

// A shared brush becomes a private copy when it has a feature bit in common with the mask. An
// owned one stays and passes the call on, since shared nodes may be further down.
template <class Base>
void xamlVisualOf<Base>::instantiateShared(uint32_t mask) {
    const bool all = mask == xamlFeatureAll;
    for (xamlUse<xamlBrush>& brush : brushes_) {
        if (brush && brush->isShared() && brush->featureBits() & mask)
            brush.instantiate();
        else if (brush && !brush->isShared())
            brush->instantiateShared(mask);
    }
    // The transform isn't asked for feature bits, so it is copied only when everything is wanted.
    if (renderTransform_ && renderTransform_->isShared() && all)
        renderTransform_ = xamlCopy(*renderTransform_);
    if (clip_ && clip_->isShared() && (all || clip_->featureBits() & mask))
        clip_ = xamlCopy(*clip_);
}

template <class Base>
void xamlVisualOf<Base>::trackResources(xamlTrackSet& used) {
    const auto track = [&](xamlNode* node) {
        if (!node)
            return;
        // Only shared nodes enter the set, and each is walked once however many elements use it.
        // Owned nodes are walked every time, as they may use shared ones.
        if (node->isShared() && !used.insert(node).second)
            return;  // its own resources are in the set already
        node->trackResources(used);
    };
    for (const xamlUse<xamlBrush>& brush : brushes_)
        track(brush.get());
    track(renderTransform_.get());
    track(clip_.get());
}

template <class Base>
bool xamlVisualOf<Base>::prepareTextures(xamlStDraw& walker) {
    for (xamlUse<xamlBrush>& brush : brushes_) {
        if (!brush)
            continue;
        // Visual brushes pass the call on to what they hold. A shared image brush whose image
        // needs conversion is made private first, so that the element has a brush of its own for
        // it; owned image brushes need nothing here.
        if (brush->kind() == xamlKindVisualBrush) {
            if (!brush->prepareTextures(walker))
                return false;
        } else if (brush->kind() == xamlKindImageBrush && brush->isShared() &&
                   xamlImageNeedsConversion(static_cast<xamlImageBrush&>(*brush).image(),
                                            walker.configuration)) {
            brush.instantiate();
        }
    }
    return true;
}

template <class Base>
void xamlVisualOf<Base>::addRefParts() {
    for (const xamlUse<xamlBrush>& brush : brushes_)
        if (brush)
            brush->addRefParts();
}

// Visits the same places as addRefParts. A brush that stands in two of them gets both calls twice.
template <class Base>
void xamlVisualOf<Base>::releaseParts() {
    for (const xamlUse<xamlBrush>& brush : brushes_)
        if (brush)
            brush->releaseParts();
}

template <class Base>
bool xamlVisualOf<Base>::collectPendingParts(std::vector<opcPart*>& parts) {
    // Stops at the first brush that fails; what earlier ones added to the list stays in it.
    for (const xamlUse<xamlBrush>& brush : brushes_)
        if (brush && !brush->collectPendingParts(parts))
            return false;
    return true;
}

template <class Base>
void xamlVisualOf<Base>::collectParts(xamlStWrite& walker) {
    for (const xamlUse<xamlBrush>& brush : brushes_)
        if (brush)
            brush->collectParts(walker);
}

template <class Base>
uint32_t xamlVisualOf<Base>::visualFeatureBits() {
    uint32_t bits = clip_ ? clip_->featureBits() : 0;
    for (const xamlUse<xamlBrush>& brush : brushes_)
        if (brush)
            bits |= brush->featureBits();
    // The comparison is exact, so even the float next below 1 counts as transparency.
    if (brushes_[xamlRoleMask] || opacity_ != 1.0f)
        bits |= xamlFeatureTransparency;
    return bits;
}

// The clip narrows the rectangle first and the mask narrows what is left. Without either, the
// rectangle comes back unchanged.
template <class Base>
cmnRect xamlVisualOf<Base>::clippedBounds(const cmnMatrix& transform, const cmnRect& clip) {
    const cmnRect inside = clip_ ? clip_->localBounds(transform, clip) : clip;
    xamlBrush* mask = opacityMask();
    return mask ? mask->localBounds(transform, inside) : inside;
}

template <class Base>
void xamlVisualOf<Base>::transformVisual(const cmnMatrix& transform) {
    // A solid colour looks the same under any transform, so such brushes are skipped and can stay
    // shared.
    for (xamlUse<xamlBrush>& brush : brushes_) {
        if (!brush || brush->kind() == xamlKindSolidColorBrush)
            continue;
        // Must come before applyTransform, which would otherwise move the resource for its other
        // users, too. The clip below is treated likewise.
        brush.instantiate();
        brush->applyTransform(transform);
    }
    if (clip_) {
        if (clip_->isShared())
            clip_ = xamlCopy(*clip_);
        clip_->applyTransform(transform);
    }
}

// Only gathers attributes and queued nodes, so it has to run before the writer's begin.
template <class Base>
void xamlVisualOf<Base>::addVisual(xamlPropertyWriter& out) {
    if (renderTransform_)
        renderTransform_->writeAsAttribute(out.walker, out.attributes, u"RenderTransform");
    out.add(u"Clip", clip_.get());
    // Opacity is left out within FLT_EPSILON of 1, the default in xamlVisualProperties: 0.5 is
    // written, 1 is not.
    if (std::fabs(opacity_ - 1.0f) >= FLT_EPSILON)
        xamlAttribute_t::writeFloat(out.attributes, u"Opacity", opacity_);
    out.addMask(opacityMask());
    if (this->isShared())
        out.attributes.add(u"Key", out.walker.key(), this->resourceKey());
}

// The members are defined here and the header declares both instantiations extern. Another base
// class needs a line in both places.
template class xamlVisualOf<xamlElement>;
template class xamlVisualOf<xamlParent>;
