#pragma once

#include "markup/brushes/tiled.h"
#include "tree/element.h"

// Paints with a canvas, a path or a run of text.
class xamlVisualBrush : public xamlTiledBrush {
  public:
    explicit xamlVisualBrush(Properties properties, cmnRef<xamlElement> visual = nullptr)
        : xamlTiledBrush(xamlKindVisualBrush, std::move(properties)), visual(std::move(visual)) {}
    xamlVisualBrush(const xamlVisualBrush& other);
    xamlVisualBrush(const xamlVisualBrush& other, xamlStClone& walker);

    static cmnRef<xamlVisualBrush> Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                         bool asResource);

    xamlUse<xamlElement> visual;  // null paints nothing
    // Takes the place of a gradient whose strips are too narrow for the patterns by which devices
    // with few colours mix others.
    bool fineStrips = false;

    // From the visual's units to the brush's: the viewbox onto the viewport.
    cmnMatrix visualMatrix() const;

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlVisualBrush>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlVisualBrush>(*this, walker);
    }
    uint32_t featureBits(bool recompute = false) override;

    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap* opacityMask, float opacity, pntBitmap& target, uint32_t& hints) override;
    bool writeAttributes(xamlStWrite& walker) override;
};
using xamlVisualBrushRsc = xamlResourceOf<xamlVisualBrush>;
