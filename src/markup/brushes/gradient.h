#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "foundation/memory.h"
#include "markup/brushes/strips.h"
#include "tree/brush.h"
#include "tree/color.h"
#include "tree/resource.h"
#include "tree/transform.h"

class xamlGradientRamp;
class xamlStOptimize;
class xamlStParse;

struct xamlGradientStop_t {
    xamlColor_t color;
    float offset = 0;

    // The attributes of a GradientStop element. False after an event.
    static bool Parse(xamlStParse& walker, const xmlAttributes& attributes,
                      xamlGradientStop_t& out);
    bool writeAttributes(xamlStWrite& walker) const;
};
using xamlGradientStops = xamlVector<xamlGradientStop_t>;

enum xamlSpreadMethod : uint32_t {
    xamlSpreadPad = 0,
    xamlSpreadReflect = 1,
    xamlSpreadRepeat = 2,
};

// What linear and radial gradients have in common. Before one can paint, a pass over the page cuts
// it into strips, each in one colour, for the element that uses it.
class xamlGradientBrush : public xamlBrush {
  public:
    struct Properties {
        float opacity = 1;
        cmnRef<xamlMatrix> transform;
        uint32_t spread = xamlSpreadPad;
        bool scRgbInterpolation = false;
    };

    static void ParseSpreadMethod(xamlStParse& walker, std::u16string_view value, uint32_t& out);
    static void ParseClrIntMode(xamlStParse& walker, std::u16string_view value, bool& scRgb);
    // Only "Absolute" passes.
    static void ParseMappingMode(xamlStParse& walker, std::u16string_view value, bool&);

    // Cuts the gradient into strips for one element: the answer is a brush that has these in place
    // of the stops, and no texture yet. `matrix` leads from the element's units to the page's; only
    // what lies in the bounds, in the page's units, will be painted.
    cmnRef<xamlBrush> fillTexture(xamlStOptimize& walker, const cmnMatrix& matrix,
                                  const cmnRect& bounds) const;
    bool isInStrips() const noexcept { return !strips_.colors.empty(); }

    float opacity() const override { return opacity_; }
    bool isClear() const override;
    xamlMatrix* renderTransform() const override { return transform_.get(); }
    void setRenderTransform(cmnRef<xamlMatrix> transform) { transform_ = std::move(transform); }

    uint32_t spread() const noexcept { return spread_; }
    bool scRgbInterpolation() const noexcept { return scRgbInterpolation_; }
    const xamlGradientStops& stops() const noexcept { return stops_; }
    // In place of those that it had. The brush holds their profiles.
    void _allocStops(xamlGradientStops stops);

    uint64_t arrayBytes() const override {
        return xamlBytesOf(stops_) + xamlBytesOf(strips_.ends) + xamlBytesOf(strips_.colors);
    }
    void instantiateShared(uint32_t mask) override;
    void trackResources(xamlTrackSet& used) override;
    void rescope(xamlStClone& walker) override;
    // Becomes part of the brush's own transform.
    void applyTransform(const cmnMatrix& matrix) override;
    void addRefParts() override;
    void releaseParts() override;
    bool collectPendingParts(std::vector<opcPart*>& parts) override;
    void collectParts(xamlStWrite& walker) override;

    // Throws for a gradient that is not in strips.
    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap* opacityMask, float opacity, pntBitmap& target, uint32_t& hints) override;
    bool writeAsValue(xamlStWrite& walker, xmlAttributes& attributes,
                      std::u16string_view name) override;

  protected:
    xamlGradientBrush(xamlKind kind, Properties properties);
    xamlGradientBrush(const xamlGradientBrush& other);
    xamlGradientBrush(const xamlGradientBrush& other, xamlStClone& walker);
    ~xamlGradientBrush() override;

    // Those of the strips' colours. Before: xamlFeatureColor and the given feature, and
    // xamlFeatureTransparency when something shines through.
    uint32_t gradientFeatureBits(uint32_t own) const;

    // Cuts the gradient into strips for a box of device pixels, to which `toDevice` leads from the
    // brush's units. Strips are at least `tolerance` pixels wide.
    virtual void flatten(const xamlGradientRamp& ramp, const cmnMatrix& toDevice,
                         const cmnRectInt& box, uint32_t tolerance,
                         xamlGradientStrips& strips) const = 0;
    // Where the strips lie between two columns; null when the matrix leaves the gradient no extent.
    virtual std::unique_ptr<xamlStripRows> rows(const cmnMatrix& toDevice, int32_t x0,
                                                int32_t x1) const = 0;

    // What both kinds have in common.
    void writeGradientAttributes(xamlStWrite& walker, xmlAttributes& attributes) const;
    bool writeGradientStops(xamlStWrite& walker, std::u16string_view property) const;

    xamlGradientStops stops_;
    cmnRef<xamlMatrix> transform_;
    float opacity_;
    uint32_t spread_;  // xamlSpreadMethod
    bool scRgbInterpolation_;
    xamlGradientStrips strips_;
};
