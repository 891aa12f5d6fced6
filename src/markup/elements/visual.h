#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "geometry/geometry.h"
#include "tree/element.h"
#include "tree/walkers.h"

class pntBitmapFeral;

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

    void rescope(xamlStClone& walker) override;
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
    // Shared nodes are looked up again. `location` is that of exceptions.
    xamlVisualOf(const xamlVisualOf& other, xamlStClone& walker, const char* location);

    // What brushes, clip and opacity add to the feature bits.
    uint32_t visualFeatureBits();

    // The area that clip and opacity mask leave of a rectangle, under the element's whole
    // transform.
    cmnRect clippedBounds(const cmnMatrix& transform, const cmnRect& clip);
    // Moves a transform into clip and brushes, of which shared ones become private copies.
    void transformVisual(const cmnMatrix& transform);

    // Writing: attributes, where they can be ones, then the property elements of the others, named
    // after the element. The key of a resource is among the attributes.
    void addVisualAttributes(xamlStWrite& walker, xmlAttributes& attributes);
    bool writeVisualProperties(xamlStWrite& walker, std::u16string_view element);

    xamlUse<xamlBrush> brushes_[xamlRoleCount];
    cmnRef<xamlMatrix> renderTransform_;
    cmnRef<xamlGeometry> clip_;
    float opacity_ = 1;
};

extern template class xamlVisualOf<xamlElement>;
extern template class xamlVisualOf<xamlParent>;

// Writes a geometry as an attribute, or as the property element "element.name" when it can't be one
// (xamlIsPropertyElement). Null writes nothing.
bool xamlIsPropertyElement(const xamlNode* node);
void xamlAddGeometry(xamlStWrite& walker, xmlAttributes& attributes, std::u16string_view name,
                     const xamlGeometry* geometry);
void xamlAddBrush(xamlStWrite& walker, xmlAttributes& attributes, std::u16string_view name,
                  xamlBrush* brush);
bool xamlWriteProperty(xamlStWrite& walker, std::u16string_view element, std::u16string_view name,
                       xamlNode* node);

// How an element paints a shape: narrows the mask to the clip in force, renders the element's
// opacity mask, lets the brush paint through both, and adds the mask to the coverage bitmap (or
// takes it out while the walker carves). All within the rectangle, which the mask holds.
void xamlPaint(xamlElement& element, xamlBrush& brush, pntBitmapFeral& mask, const cmnRectInt& rect,
               xamlStDraw& walker, pntBitmap* coverage, pntBitmap& target, uint32_t hints);
// The last step of it.
void xamlMergeCoverage(const xamlElement& element, const pntBitmap& mask, const cmnRectInt& rect,
                       const xamlStDraw& walker, pntBitmap& coverage);
// The largest x not above `left` that lies a multiple of 32 pixels from the band's edge: where
// masks begin, so that their words and the band's hold the same pixels.
int32_t xamlAlignLeft(int32_t left, int32_t bandX);
