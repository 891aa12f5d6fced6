/*
 * Paints with colours that change along the line between two points, which are set at construction
 * and carried over by copies and clones. For a box on the device, flatten cuts the gradient into
 * strips of one colour; rows then tells for each row of pixels where these strips end. The strips
 * have to be there before rows is used, as it reads those kept in the brush.
 */
#pragma once

#include "foundation/vector.h"
#include "markup/brushes/gradient.h"

// Colours along a line.
class xamlLinearGradientBrush : public xamlGradientBrush {
  public:
    xamlLinearGradientBrush(Properties properties, cmnVec2 start, cmnVec2 end)
        : xamlGradientBrush(xamlKindLinearGradientBrush, std::move(properties)),
          start_(start),
          end_(end) {}
    xamlLinearGradientBrush(const xamlLinearGradientBrush&) = default;
    xamlLinearGradientBrush(const xamlLinearGradientBrush& other, xamlStClone& walker)
        : xamlGradientBrush(other, walker), start_(other.start_), end_(other.end_) {}

    // Without stops, which come as elements.
    static cmnRef<xamlLinearGradientBrush> Parse(xamlStParse& walker,
                                                 const xmlAttributes& attributes, bool asResource);

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlLinearGradientBrush>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlLinearGradientBrush>(*this, walker);
    }
    uint32_t featureBits(bool = false) override {
        return gradientFeatureBits(xamlFeatureLinearGradient);
    }
    bool writeAttributes(xamlStWrite& walker) override;

  protected:
    void flatten(const xamlGradientRamp& ramp, const cmnMatrix& toDevice, const cmnRectInt& box,
                 uint32_t tolerance, xamlGradientStrips& strips) const override;
    // Null when the gradient has no length on the device. The result refers to the brush's strips,
    // so the brush must outlive it.
    std::unique_ptr<xamlStripRows> rows(const cmnMatrix& toDevice, int32_t x0,
                                        int32_t x1) const override;

  private:
    cmnVec2 start_;
    cmnVec2 end_;
};
using xamlLinearGradientBrushRsc = xamlResourceOf<xamlLinearGradientBrush>;
