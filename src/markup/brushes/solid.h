#pragma once

#include "tree/brush.h"
#include "tree/color.h"
#include "tree/resource.h"

class pntTexture;
class xamlStParse;
struct pntFormat_t;

// One colour.
class xamlSolidColorBrush : public xamlBrush {
  public:
    // The opacity goes into the colour's alpha.
    explicit xamlSolidColorBrush(const xamlColor_t& color, float opacity = 1);
    xamlSolidColorBrush(const xamlSolidColorBrush& other);
    xamlSolidColorBrush(const xamlSolidColorBrush& other, xamlStClone&)
        : xamlSolidColorBrush(other) {}
    ~xamlSolidColorBrush() override;

    static cmnRef<xamlSolidColorBrush> Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                             bool asResource);
    // The value of Fill and Stroke: a colour, or a reference to a brush of any kind.
    static void ParseRscRefColor(xamlStParse& walker, std::u16string_view value,
                                 cmnRef<xamlBrush>& out);

    const xamlColor_t& color() const noexcept { return color_; }
    // The colour without its alpha, as it is painted into bitmaps of a format. Throws when there is
    // no such texture. Hints as for draw.
    cmnRef<pntTexture> texture(xamlStDraw& walker, const pntFormat_t& format,
                               uint32_t& hints) const;

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlSolidColorBrush>(*this); }
    cmnRef<xamlNode> clone(xamlStClone&) const override { return copy(); }
    uint32_t featureBits(bool recompute = false) override;
    bool isShareable() const override { return true; }
    bool isClear() const override { return color_.value.alpha == 0; }
    void addRefParts() override;
    void releaseParts() override;
    bool collectPendingParts(std::vector<opcPart*>& parts) override;
    void collectParts(xamlStWrite& walker) override;

    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap* opacityMask, float opacity, pntBitmap& target, uint32_t& hints) override;
    bool writeAsValue(xamlStWrite& walker, xmlAttributes& attributes,
                      std::u16string_view name) override;
    bool writeAttributes(xamlStWrite& walker) override;

  private:
    xamlColor_t color_;  // holds one reference on the profile
};
using xamlSolidColorBrushRsc = xamlResourceOf<xamlSolidColorBrush>;
