#pragma once

#include "foundation/text.h"
#include "tree/element.h"
#include "tree/walkers.h"

class xmlAttributes;

// The root of a page's tree.
class xamlFixedPage final : public xamlParent {
  public:
    // Without content, in the language "en-US"; the boxes are the whole page.
    xamlFixedPage(float width, float height);
    // Resource references lead to copies of the resources.
    xamlFixedPage(const xamlFixedPage& other);

    static cmnRef<xamlFixedPage> Parse(xamlStParse& walker, const xmlAttributes& attributes);

    // In 1/96 inch.
    float width;
    float height;
    cmnRect contentBox;
    cmnRect bleedBox;
    cmnString language;
    xamlUse<xamlResourceDictionary> resources;
    // What is left for the passes and for drawing.
    cmnAllowance allowance = cmnAllowance::ofMadePage();

    // Puts each set of transparent elements that overlap each other, with copies of what lies
    // beneath, into an opacity anchor. The device bounds must be known; runs once, after all other
    // passes and before the page is drawn.
    void groupTransparency(const cfgBase& configuration);

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlFixedPage>(*this); }
    // Null: a page stands in no other tree.
    cmnRef<xamlNode> clone(xamlStClone&) const override { return nullptr; }
    // Drops the page's own resources that nothing uses.
    void trackResources(xamlTrackSet& used) override;
    bool collectPendingParts(std::vector<opcPart*>& parts) override;
    void collectParts(xamlStWrite& walker) override;

    // The first one gives every element private copies of the visuals that it paints with, since
    // bounds and all later passes change them.
    cmnRect localBounds(const cmnMatrix& transform, const cmnRect& clip) override;
    cmnRect updateBounds(const cmnRect& clip) override;
    void applyTransform(const cmnMatrix& matrix) override;

    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap& target) override;
    bool writeAttributes(xamlStWrite& walker) override;

  protected:
    uint32_t computeFeatureBits() override { return childFeatureBits(); }
};
