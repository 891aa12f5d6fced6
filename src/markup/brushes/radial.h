/*
 * Keeps the three measures of a radial gradient and gives its base class what painting needs.
 * flatten cuts the ramp into strips for a box on the device, and rows finds where the ends in
 * strips_ lie on each row of pixels. Both map the ellipse by the matrix they are given, and the
 * ends are places t along the gradient, not pixels.
 */
#pragma once

#include "foundation/vector.h"
#include "markup/brushes/gradient.h"

// Colours from a point out to an ellipse.
class xamlRadialGradientBrush : public xamlGradientBrush {
  public:
    xamlRadialGradientBrush(Properties properties, cmnVec2 center, cmnVec2 origin, cmnVec2 radii)
        : xamlGradientBrush(xamlKindRadialGradientBrush, std::move(properties)),
          center_(center),
          origin_(origin),
          radii_(radii) {}
    xamlRadialGradientBrush(const xamlRadialGradientBrush&) = default;
    xamlRadialGradientBrush(const xamlRadialGradientBrush& other, xamlStClone& walker)
        : xamlGradientBrush(other, walker),
          center_(other.center_),
          origin_(other.origin_),
          radii_(other.radii_) {}

    // Without stops, which come as elements.
    static cmnRef<xamlRadialGradientBrush> Parse(xamlStParse& walker,
                                                 const xmlAttributes& attributes, bool asResource);

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlRadialGradientBrush>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlRadialGradientBrush>(*this, walker);
    }
    uint32_t featureBits(bool = false) override {
        return gradientFeatureBits(xamlFeatureRadialGradient);
    }
    bool writeAttributes(xamlStWrite& walker) override;

  protected:
    void flatten(const xamlGradientRamp& ramp, const cmnMatrix& toDevice, const cmnRectInt& box,
                 uint32_t tolerance, xamlGradientStrips& strips) const override;
    // Null where flatten would fill with one colour because the ellipse has no area. The result
    // refers to strips_.ends, so it must not outlive this brush.
    std::unique_ptr<xamlStripRows> rows(const cmnMatrix& toDevice, int32_t x0,
                                        int32_t x1) const override;

  private:
    cmnVec2 center_;
    cmnVec2 origin_;
    // A radius of 0 leaves no area, and the box gets one colour.
    cmnVec2 radii_;
};
using xamlRadialGradientBrushRsc = xamlResourceOf<xamlRadialGradientBrush>;
