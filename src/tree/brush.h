#pragma once

#include <cstdint>
#include <string_view>

#include "tree/node.h"

class pntBitmap;
class xamlStDraw;
class xmlAttributes;

// What paints a covered area.
class xamlBrush : public xamlNode {
  public:
    // Fills the covered pixels of the target inside `rect` (device pixels), weighted by opacity and
    // opacity mask. Without a coverage mask the whole rectangle is covered. Hints are IMO_HINT_*
    // bits and come back with what the brush adds. Gradients throw unless a page pass has made them
    // ready.
    virtual void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                      pntBitmap* opacityMask, float opacity, pntBitmap& target,
                      uint32_t& hints) = 0;
    // Renders the brush's alpha, as an element's opacity mask.
    void drawAsMask(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
                    pntBitmap& target);
    // Wholly transparent: it paints nothing, and as an opacity mask it hides all.
    virtual bool isClear() const { return opacity() == 0; }
    // See xamlElement::prepareTextures; no job calls it.
    virtual bool prepareTextures(xamlStDraw& /*walker*/) { return false; }

    // Adds the brush to an element's attributes: a reference to the resource, or a colour.
    virtual bool writeAsValue(xamlStWrite& walker, xmlAttributes& attributes,
                              std::u16string_view name) = 0;

    // Brushes cover any area unless they say otherwise.
    const cmnRect& deviceBounds() const override { return cmnRectUnbounded; }
    cmnRect localBounds(const cmnMatrix&, const cmnRect& clip) override { return clip; }

  protected:
    using xamlNode::xamlNode;
    xamlBrush(const xamlBrush& other) noexcept : xamlNode(other) {}
};
