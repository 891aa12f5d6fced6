#pragma once

#include <memory>

#include "geometry/pen.h"
#include "markup/elements/visual.h"

class xmlAttributes;

// Of paths alone, beside xamlElementFlag.
enum xamlPathFlag : uint32_t {
    xamlStrokeConverted = 0x2000000,  // holds a stroke already as it is going to be drawn
};

// A shape that is filled, stroked or both. Only passes over the page make it one that can be drawn
// (strokes.h): filled, or stroked by a pen of whole device pixels.
class xamlPath : public xamlVisualOf<xamlElement> {
  public:
    explicit xamlPath(cmnRef<xamlGeometry> data, xamlVisualProperties properties = {});
    // With copies of all that the other uses.
    xamlPath(const xamlPath& other);
    xamlPath(const xamlPath& other, xamlStClone& walker);

    static cmnRef<xamlPath> Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                  bool asResource);
    static void ParseDashes(xamlStParse& walker, std::u16string_view value,
                            std::optional<xamlPen_t::Dashes>& out);
    static void ParseLineCap(xamlStParse& walker, std::u16string_view value, xamlCap& out);
    static void ParseLineJoin(xamlStParse& walker, std::u16string_view value, xamlJoin& out);

    cmnRef<xamlGeometry> data;  // null draws nothing
    // How to stroke. Null: with the default pen, if there is a stroke brush at all.
    std::unique_ptr<xamlPen_t> pen;
    const xamlPen_t& penInForce() const noexcept;
    bool snapsToDevicePixels = false;

    // Both may be null.
    xamlUse<xamlBrush>& fill() noexcept { return brushes_[xamlRoleFill]; }
    xamlUse<xamlBrush>& stroke() noexcept { return brushes_[xamlRoleStroke]; }
    const xamlUse<xamlBrush>& fill() const noexcept { return brushes_[xamlRoleFill]; }
    const xamlUse<xamlBrush>& stroke() const noexcept { return brushes_[xamlRoleStroke]; }

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlPath>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlPath>(*this, walker);
    }
    uint64_t arrayBytes() const override;
    void rescope(xamlStClone& walker) override;
    void instantiateShared(uint32_t mask) override;
    void trackResources(xamlTrackSet& used) override;

    cmnRect localBounds(const cmnMatrix& transform, const cmnRect& clip) override;
    // The pen stays as it is.
    void applyTransform(const cmnMatrix& matrix) override;
    bool isInvisible(const cmnMatrix& transform) const override;

    // Throws for a path that is both filled and stroked.
    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap& target) override;
    bool writeAttributes(xamlStWrite& walker) override;

  protected:
    uint32_t computeFeatureBits() override;

  private:
    float strokeExtent(const cmnMatrix& toDevice) const;
    std::unique_ptr<pntBitmapFeral> coverageOf(cmnRectInt& rect, xamlStDraw& walker,
                                               const pntBitmap& target);
};
using xamlPathRsc = xamlResourceOf<xamlPath>;
