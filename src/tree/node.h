#pragma once

#include <cstdint>
#include <unordered_set>
#include <utility>
#include <vector>

#include "foundation/matrix.h"
#include "foundation/memory.h"
#include "foundation/rect.h"
#include "foundation/ref.h"
#include "tree/vector.h"

class opcPart;
class xamlMatrix;
class xamlNode;
class xamlStClone;
class xamlStWrite;

// What a node is. Numbers are those of the element names in the markup grammar, so that the parser
// needs no second table.
enum xamlKind : uint32_t {
    xamlKindFixedPage = 0,
    xamlKindCanvas = 2,
    xamlKindPath = 7,
    xamlKindGeometry = 14,
    xamlKindGlyphs = 21,
    xamlKindSolidColorBrush = 26,
    xamlKindImageBrush = 27,
    xamlKindVisualBrush = 29,
    xamlKindLinearGradientBrush = 32,
    xamlKindRadialGradientBrush = 35,
    xamlKindMatrix = 39,
    xamlKindDictionary = 40,
    xamlKindAnchor = 42,
    xamlKindDeferredPage = 43,  // a page part whose markup is not parsed yet
};

constexpr bool xamlIsBrush(xamlKind kind) {
    return kind == xamlKindSolidColorBrush || kind == xamlKindImageBrush ||
           kind == xamlKindVisualBrush || kind == xamlKindLinearGradientBrush ||
           kind == xamlKindRadialGradientBrush;
}
constexpr bool xamlIsGradient(xamlKind kind) {
    return kind == xamlKindLinearGradientBrush || kind == xamlKindRadialGradientBrush;
}
constexpr bool xamlIsVisual(xamlKind kind) {
    return kind == xamlKindCanvas || kind == xamlKindPath || kind == xamlKindGlyphs;
}

// What a node and all below it ask of the renderer.
enum xamlFeature : uint32_t {
    xamlFeatureColor = 0x0001,
    xamlFeatureGray = 0x0002,
    xamlFeatureBw = 0x0004,
    xamlFeatureLinearGradient = 0x0008,
    xamlFeatureRadialGradient = 0x0010,
    xamlFeatureStroke = 0x0020,
    xamlFeatureTransparency = 0x0040,
    xamlFeatureBezier = 0x0080,
    xamlFeatureArc = 0x0100,
    xamlFeatureAppContent = 0x0200,  // not content that the system adds to the page
    xamlFeatureMarkedVisual = 0x0400,
    xamlFeatureText = 0x0800,
    xamlFeatureImage = 0x1000,
    xamlFeatureSolidFill = 0x2000,
    xamlFeatureAll = 0xFFFF,
};

// The features with what they give on paper: transparent black is gray.
constexpr uint32_t xamlPrintedFeatures(uint32_t features) {
    return features & xamlFeatureTransparency ? features | xamlFeatureGray : features;
}

// The shared nodes that a page still refers to.
using xamlTrackSet = std::unordered_set<const xamlNode*>;

// Everything in page markup: elements that stand in the page (xamlElement), and the brushes,
// geometries, matrices and dictionaries that they use.
//
// Nodes are counted: a parent holds its children, an element what it uses, a resource dictionary
// its resources. A shared node belongs to a dictionary; whoever wants to change one works on a copy
// of his own (instantiate). All nodes of a job are used on its thread only.
class xamlNode : public cmnHeapObject {
  public:
    explicit xamlNode(xamlKind kind) noexcept : kind_(kind) {}
    xamlNode& operator=(const xamlNode&) = delete;

    // Nodes count in the page's allowance.
    static void* operator new(size_t size) {
        cmnMeter::take(size);
        return cmnHeapObject::operator new(size);
    }
    static void operator delete(void* block, size_t size) noexcept {
        cmnMeter::giveBack(size);
        cmnHeapObject::operator delete(block);
    }
    // What a copy takes for points, glyphs, stops and the like; a path's data counts as its own.
    virtual uint64_t arrayBytes() const { return 0; }

    xamlKind kind() const noexcept { return kind_; }

    void addRef() const noexcept { ++references_; }
    void release() const noexcept {
        if (--references_ == 0)
            delete this;
    }

    // Copies. Both throw cmnException on failure and never answer null, but for a page's clone.
    // copy: a node outside any dictionary, together with copies of all that it uses.
    // clone: a resource gives a resource of the same key, and references to resources are looked
    // up again by key in the walker's scopes.
    virtual cmnRef<xamlNode> copy() const = 0;
    virtual cmnRef<xamlNode> clone(xamlStClone& walker) const = 0;

    // Resources.
    virtual bool isShared() const { return false; }
    virtual std::u16string_view resourceKey() const { return {}; }
    // Whether an element that changes its content may keep using this shared node.
    virtual bool isShareable() const { return isShared(); }
    // Gives the node's users below it private copies of the shared nodes whose feature bits meet
    // the mask; of shared matrices and clips, too, when the mask is xamlFeatureAll.
    virtual void instantiateShared(uint32_t /*mask*/) {}

    // The node's summary; cached by elements until asked to compute it again, which goes down
    // through children, brushes and their visuals.
    virtual uint32_t featureBits(bool /*recompute*/ = false) { return 0; }

    // Bounds in device pixels under a transform, cut to a rectangle; remembered as deviceBounds.
    // Children that come out empty leave the tree.
    virtual cmnRect localBounds(const cmnMatrix& /*transform*/, const cmnRect& /*clip*/) {
        return cmnRectEmpty;
    }
    virtual const cmnRect& deviceBounds() const { return cmnRectEmpty; }
    // Moves the transform into the node's own numbers.
    virtual void applyTransform(const cmnMatrix& /*matrix*/) {}

    virtual float opacity() const { return 1.0f; }
    virtual xamlMatrix* renderTransform() const { return nullptr; }

    // Parts (fonts, images, profiles, dictionaries) that the node needs. Each use by an element
    // holds one reference on them, so that a part's data can go with its last use.
    virtual void addRefParts() {}
    virtual void releaseParts() {}
    // Counts one use of each; those on their first use join the list. False ends the walk.
    virtual bool collectPendingParts(std::vector<opcPart*>& /*parts*/) { return true; }
    // Counts one use of each for a writer, which lists those on their last use.
    virtual void collectParts(xamlStWrite& /*walker*/) {}

    // Writes the node as an element, with all below it.
    virtual bool writeAttributes(xamlStWrite& walker) = 0;

    // For whoever edits a tree to write it again. No step of a printed page's way calls these.

    // Looks the references of this node and of all below it up again.
    virtual void rescope(xamlStClone& /*walker*/) {}
    // Adds the shared nodes in use to the set; dictionaries drop all others.
    virtual void trackResources(xamlTrackSet& /*used*/) {}

  protected:
    xamlNode(const xamlNode& other) noexcept : kind_(other.kind_) {}
    virtual ~xamlNode() = default;

  private:
    xamlKind kind_;
    mutable uint32_t references_ = 1;
};

// Requires that the node is a T, or null.
template <class T>
cmnRef<T> xamlAs(cmnRef<xamlNode> node) {
    return cmnRef<T>::adopt(static_cast<T*>(node.detach()));
}

// A copy with the type of the original.
template <class T>
cmnRef<T> xamlCopy(const T& node) {
    return xamlAs<T>(node.copy());
}
template <class T>
cmnRef<T> xamlClone(const T& node, xamlStClone& walker) {
    return xamlAs<T>(node.clone(walker));
}

// What an element uses: a node of its own, or a shared one. Of a shared node it holds the parts as
// long as it uses it.
template <class T>
class xamlUse {
  public:
    xamlUse() noexcept = default;
    xamlUse(cmnRef<T> node) : node_(std::move(node)) {
        if (node_ && node_->isShared())
            node_->addRefParts();
    }
    xamlUse(xamlUse&& other) noexcept : node_(std::move(other.node_)) {}
    xamlUse& operator=(xamlUse&& other) noexcept {
        std::swap(node_, other.node_);
        return *this;
    }
    ~xamlUse() {
        if (node_ && node_->isShared())
            node_->releaseParts();
    }

    T* get() const noexcept { return node_.get(); }
    T* operator->() const noexcept { return node_.get(); }
    T& operator*() const noexcept { return *node_; }
    explicit operator bool() const noexcept { return static_cast<bool>(node_); }
    const cmnRef<T>& ref() const noexcept { return node_; }

    void reset() { *this = xamlUse(); }
    // Another reference to the node, which stays in use here.
    xamlUse again() const { return xamlUse(node_); }
    // A copy of what is used, as an element's copy needs it.
    xamlUse copy() const { return node_ ? xamlUse(xamlCopy(*node_)) : xamlUse(); }
    // Replaces a shared node by a private copy.
    void instantiate() {
        if (node_ && node_->isShared())
            *this = copy();
    }

  private:
    cmnRef<T> node_;
};
