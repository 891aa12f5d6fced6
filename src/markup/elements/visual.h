#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "geometry/geometry.h"
#include "tree/element.h"
#include "tree/walkers.h"

class xmlAttributes;

// The places of an element's brushes.
enum xamlBrushRole : uint32_t {
    xamlRoleMask = 0,  // the opacity mask
    xamlRoleFill = 1,
    xamlRoleStroke = 2,
    xamlRoleCount = 3,
};

// What canvases, paths and glyph runs have in common, as the constructors take it. The records that
// their attributes are parsed into derive from this first.
struct xamlVisualProperties {
    float opacity = 1;
    cmnRef<xamlBrush> opacityMask;
    cmnRef<xamlMatrix> renderTransform;
    cmnRef<xamlGeometry> clip;
    std::u16string_view key;       // while the element is parsed
    std::u16string_view language;  // not kept
};

// Writes what an element uses: as an attribute, or where it takes an element as a property element
// ("Path.Fill"), which comes after the element's start tag.
class xamlPropertyWriter {
  public:
    xamlPropertyWriter(xamlStWrite& walker, xmlAttributes& attributes)
        : walker(walker), attributes(attributes) {}

    // Null adds nothing. Names are literals.
    void addElement(std::u16string_view name, xamlNode* node) {
        if (node)
            elements_.push_back({name, node});
    }
    void add(std::u16string_view name, xamlGeometry* geometry);
    void add(std::u16string_view name, xamlBrush* brush);
    // An opacity mask, which can only be an attribute when it is a resource.
    void addMask(xamlBrush* mask);

    // Begins the element, with "LastRef" when the configuration wants it, and writes the property
    // elements. The caller adds children and ends the element.
    bool begin(std::u16string_view element);

    xamlStWrite& walker;
    xmlAttributes& attributes;

  private:
    struct Property {
        std::u16string_view name;
        xamlNode* node;
    };
    std::vector<Property> elements_;
};

// Base of canvases (over xamlParent), paths and glyph runs (over xamlElement). What one of them
// overrides for its own fields calls the function here, too.
template <class Base>
class xamlVisualOf : public Base {
  public:
    float opacity() const final { return opacity_; }
    void setOpacity(float opacity) final { opacity_ = opacity; }
    xamlMatrix* renderTransform() const final { return renderTransform_.get(); }
    void setRenderTransform(cmnRef<xamlMatrix> transform) final {
        renderTransform_ = std::move(transform);
    }
    xamlGeometry* clip() const final { return clip_.get(); }
    void setClip(cmnRef<xamlGeometry> clip) final { clip_ = std::move(clip); }
    xamlBrush* opacityMask() const final { return brushes_[xamlRoleMask].get(); }
    void setOpacityMask(cmnRef<xamlBrush> mask) final { brushes_[xamlRoleMask] = std::move(mask); }

    // By xamlBrushRole.
    std::span<xamlUse<xamlBrush>> brushes() final { return brushes_; }

    void rescope(xamlStClone& walker) override {
        rescopeShared(walker);
        rescopeOwn(walker);
    }
    void setBit18() override;
    void instantiateShared(uint32_t mask) override;
    void trackResources(xamlTrackSet& used) override;
    bool prepareTextures(xamlStDraw& walker) override;
    void addRefParts() override;
    void releaseParts() override;
    bool collectPendingParts(std::vector<opcPart*>& parts) override;
    void collectParts(xamlStWrite& walker) override;

  protected:
    xamlVisualOf(xamlKind kind, xamlVisualProperties&& properties);
    // With copies of all that the other uses, and its flags.
    xamlVisualOf(const xamlVisualOf& other);
    // Shared nodes are looked up again, others cloned. `location` is that of exceptions. With
    // sharedOnly the caller calls cloneOwn afterwards.
    xamlVisualOf(const xamlVisualOf& other, xamlStClone& walker, const char* location,
                 bool sharedOnly = false);
    void cloneOwn(const xamlVisualOf& other, xamlStClone& walker);
    // The two halves of rescope. What a canvas uses by reference was found outside of it, what it
    // owns may refer to the canvas's resources.
    void rescopeShared(xamlStClone& walker);
    void rescopeOwn(xamlStClone& walker);

    // What brushes, clip and opacity add to the feature bits.
    uint32_t visualFeatureBits();

    // The area that clip and opacity mask leave of a rectangle, under the element's whole
    // transform.
    cmnRect clippedBounds(const cmnMatrix& transform, const cmnRect& clip);
    // Moves a transform into clip and brushes, of which shared ones become private copies.
    void transformVisual(const cmnMatrix& transform);

    // For writeAttributes: transform, clip, opacity, opacity mask, and the key of a resource.
    void addVisual(xamlPropertyWriter& out);

    xamlUse<xamlBrush> brushes_[xamlRoleCount];
    cmnRef<xamlMatrix> renderTransform_;
    cmnRef<xamlGeometry> clip_;
    float opacity_ = 1;
};

extern template class xamlVisualOf<xamlElement>;
extern template class xamlVisualOf<xamlParent>;
