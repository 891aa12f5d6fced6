#pragma once

#include <cstdint>
#include <vector>

#include "foundation/memory.h"
#include "tree/brush.h"
#include "tree/color.h"
#include "tree/resource.h"
#include "tree/transform.h"

class xamlStParse;

struct xamlGradientStop_t {
    xamlColor_t color;
    float offset = 0;

    // The attributes of a GradientStop element. False after an event.
    static bool Parse(xamlStParse& walker, const xmlAttributes& attributes,
                      xamlGradientStop_t& out);
};
using xamlGradientStops = std::vector<xamlGradientStop_t, cmnAllocator<xamlGradientStop_t>>;

enum xamlSpreadMethod : uint32_t {
    xamlSpreadPad = 0,
    xamlSpreadReflect = 1,
    xamlSpreadRepeat = 2,
};

// What linear and radial gradients have in common. Gradients paint nothing themselves: a pass over
// the page replaces each by a brush of strips in one colour.
class xamlGradientBrush : public xamlBrush {
  public:
    struct Properties {
        float opacity = 1;
        cmnRef<xamlMatrix> transform;
        uint32_t spread = xamlSpreadPad;
        bool scRgbInterpolation = false;
    };

    float opacity() const override { return opacity_; }
    xamlMatrix* renderTransform() const override { return transform_.get(); }
    void setRenderTransform(cmnRef<xamlMatrix> transform) { transform_ = std::move(transform); }

    const xamlGradientStops& stops() const noexcept { return stops_; }
    // The brush holds their profiles.
    void setStops(xamlGradientStops stops);

    void draw(const cmnRectInt&, xamlStDraw&, pntBitmap*, pntBitmap*, float, pntBitmap&,
              uint32_t&) override {}
    bool writeAsValue(xamlStWrite& walker, xmlAttributes& attributes,
                      std::u16string_view name) override;

  protected:
    xamlGradientBrush(xamlKind kind, Properties properties);
    xamlGradientBrush(const xamlGradientBrush& other);
    xamlGradientBrush(const xamlGradientBrush& other, xamlStClone& walker);
    ~xamlGradientBrush() override;

    // xamlFeatureColor, and xamlFeatureTransparency when something shines through.
    uint32_t gradientFeatureBits() const;

    xamlGradientStops stops_;
    cmnRef<xamlMatrix> transform_;
    float opacity_;
    uint32_t spread_;  // xamlSpreadMethod
    bool scRgbInterpolation_;
};
