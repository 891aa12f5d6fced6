#pragma once

#include <map>

#include "markup/brushes/tiler.h"
#include "tree/element.h"

class xamlStOptimize;

// Paints with a canvas, a path or a run of text.
//
// Up to the first drawing the visual has its own units and contentMatrix() leads from them to the
// device. Drawing moves that transform and the brush's opacity into the visual, once. Tiles leave
// the visual as it is: each is a copy, moved to its place.
class xamlVisualBrush : public xamlTiledBrush {
  public:
    explicit xamlVisualBrush(Properties properties, cmnRef<xamlElement> visual = nullptr)
        : xamlTiledBrush(xamlKindVisualBrush, std::move(properties)), visual(std::move(visual)) {}
    xamlVisualBrush(const xamlVisualBrush& other);
    xamlVisualBrush(const xamlVisualBrush& other, xamlStClone& walker);

    static cmnRef<xamlVisualBrush> Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                         bool asResource);

    xamlUse<xamlElement> visual;  // null paints nothing

    // From the visual's units to the brush's: the viewbox onto the viewport.
    cmnMatrix visualMatrix() const;

    // For passes over pages (tiled_rewrite.h), on brushes and visuals that nobody else uses.

    // Cuts the visual to the viewbox. Mirrored tiles are not unfolded here: drawing mirrors them.
    void unfoldTiles();
    // Lays the visual out on a square of 200 pixels, where the tiles are too small to be drawn.
    // `matrix` is that of the element.
    void markIfTiny(const xamlStOptimize& walker, const cmnMatrix& matrix);
    bool isTiny() const { return tiny_; }
    // The mean of the visual, as it is laid out under the element's matrix; that may change it.
    cmnRef<xamlBrush> flattenToSolid(xamlStOptimize& walker, const cmnMatrix& matrix);

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlVisualBrush>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlVisualBrush>(*this, walker);
    }
    void rescope(xamlStClone& walker) override;
    void instantiateShared(uint32_t mask) override;
    void trackResources(xamlTrackSet& used) override;
    uint32_t featureBits(bool recompute = false) override;
    cmnRect localBounds(const cmnMatrix& transform, const cmnRect& clip) override;
    void applyTransform(const cmnMatrix& matrix) override;

    void addRefParts() override;
    void releaseParts() override;
    bool collectPendingParts(std::vector<opcPart*>& parts) override;
    void collectParts(xamlStWrite& walker) override;
    bool prepareTextures(xamlStDraw& walker) override;

    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap* opacityMask, float opacity, pntBitmap& target, uint32_t& hints) override;
    bool writeAttributes(xamlStWrite& walker) override;

  protected:
    void renderTile(const xamlBrushJob& job, uint32_t flips, const cmnRectInt* block,
                    const cmnRectInt& part, pntBitmap& pixels, pntBitmap& coverage) override;

  private:
    bool isTiled() const { return tileMode_ != xamlTileNone && !tiny_; }
    cmnMatrix contentMatrix(const cmnMatrix& toDevice) const;
    void settle();
    void drawDirectly(const xamlBrushJob& job, const cmnRectInt& area);
    void drawTexture(const xamlBrushJob& job, const cmnRectInt& area);
    void drawContent(const cmnRectInt& area, xamlStDraw& walker, pntBitmap& coverage,
                     pntBitmap& target);

    cmnMatrix tileMatrix(uint32_t flips, xamlTiler::Corner corner) const;
    cmnRef<xamlElement> tileAt(uint32_t flips, xamlTiler::Corner corner,
                               const cmnRectInt* block) const;
    void drawTiled(const xamlBrushJob& job);
    void drawInPlace(const cmnRectInt& area, xamlStDraw& walker, pntBitmap& coverage,
                     pntBitmap& target);

    // The tiles that the last band has drawn in their places.
    std::map<xamlTiler::Cell, cmnRef<xamlElement>> placed_;
    bool unfolded_ = false;
    bool tiny_ = false;
    bool settled_ = false;  // the visual is in device pixels
};
using xamlVisualBrushRsc = xamlResourceOf<xamlVisualBrush>;
