#pragma once

#include "markup/elements/visual.h"
#include "markup/optimize.h"

class xmlAttributes;

// Groups elements under one transform, clip and opacity.
class xamlCanvas : public xamlVisualOf<xamlParent> {
  public:
    explicit xamlCanvas(xamlVisualProperties properties = {}, bool aliased = false);
    // With copies of the children and without a dictionary.
    xamlCanvas(const xamlCanvas& other) : xamlCanvas(other, true) {}
    xamlCanvas(const xamlCanvas& other, xamlStClone& walker) : xamlCanvas(other, walker, true) {}
    // Not deep: without children.
    xamlCanvas(const xamlCanvas& other, bool deep);
    xamlCanvas(const xamlCanvas& other, xamlStClone& walker, bool deep);

    static cmnRef<xamlCanvas> Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                    bool asResource);

    xamlUse<xamlResourceDictionary> resources;
    bool aliased;  // "RenderOptions.EdgeMode"; kept for writing

    // Its children can take its place.
    bool isPlain() const;
    // The handler that lets them.
    static void OptiFlattenCanvas(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlCanvas>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlCanvas>(*this, walker);
    }
    void rescope(xamlStClone& walker) override;
    void instantiateShared(uint32_t mask) override;
    void trackResources(xamlTrackSet& used) override;
    void addRefParts() override;
    void releaseParts() override;
    bool collectPendingParts(std::vector<opcPart*>& parts) override;
    void collectParts(xamlStWrite& walker) override;
    bool prepareTextures(xamlStDraw& walker) override;

    cmnRect localBounds(const cmnMatrix& transform, const cmnRect& clip) override;
    cmnRect updateBounds(const cmnRect& clip) override;
    // The canvas has no transform of its own afterwards.
    void applyTransform(const cmnMatrix& matrix) override;
    bool isInvisible(const cmnMatrix& transform) const override;

    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap& target) override;
    bool writeAttributes(xamlStWrite& walker) override;

  protected:
    uint32_t computeFeatureBits() override;

  private:
    void drawGroup(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                   pntBitmap& target);
};
using xamlCanvasRsc = xamlResourceOf<xamlCanvas>;
