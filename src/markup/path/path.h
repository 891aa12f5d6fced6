#pragma once

#include <memory>

#include "geometry/pen.h"
#include "markup/elements/visual.h"

class xmlAttributes;

// A shape that is filled, stroked or both.
class xamlPath : public xamlVisualOf<xamlElement> {
  public:
    explicit xamlPath(cmnRef<xamlGeometry> data, xamlVisualProperties properties = {});
    // With copies of all that the other uses.
    xamlPath(const xamlPath& other);
    xamlPath(const xamlPath& other, xamlStClone& walker);

    static cmnRef<xamlPath> Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                  bool asResource);

    cmnRef<xamlGeometry> data;  // null draws nothing
    // How to stroke. Null: with the default pen, if there is a stroke brush at all.
    std::unique_ptr<xamlPen_t> pen;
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
    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap& target) override;
    bool writeAttributes(xamlStWrite& walker) override;

  protected:
    uint32_t computeFeatureBits() override;
};
using xamlPathRsc = xamlResourceOf<xamlPath>;
