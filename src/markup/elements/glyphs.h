#pragma once

#include <algorithm>

#include "foundation/text.h"
#include "markup/elements/visual.h"

class xmlAttributes;
class xpsFont;

enum xamlStyleSimulation : uint32_t {
    xamlStyleNone = 0,
    xamlStyleBold = 1,
    xamlStyleBoldItalic = 2,
    xamlStyleItalic = 3,
};

// What a run of text is made from, without its indices.
struct xamlGlyphsRun {
    std::u16string_view text;
    xpsFont* font = nullptr;
    uint32_t face = 0;
    float emSize = 0;  // page units per em
    cmnVec2 origin;
    uint32_t style = xamlStyleNone;
    bool sideways = false;
};

// A run of text.
class xamlGlyphs : public xamlVisualOf<xamlElement> {
  public:
    xamlGlyphs(const xamlGlyphsRun& run, cmnRef<xamlBrush> fill,
               xamlVisualProperties properties = {});
    xamlGlyphs(const xamlGlyphs& other);
    xamlGlyphs(const xamlGlyphs& other, xamlStClone& walker);
    ~xamlGlyphs() override;

    static cmnRef<xamlGlyphs> Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                    bool asResource);

    // May be null.
    xamlUse<xamlBrush>& fill() noexcept { return brushes_[xamlRoleFill]; }
    const xamlUse<xamlBrush>& fill() const noexcept { return brushes_[xamlRoleFill]; }

    // The larger side of the em square in device pixels. The matrix holds the run's own transform.
    float deviceEmSize(const cmnMatrix& toDevice) const {
        cmnRect em{0, 0, emSize_, emSize_};
        toDevice.transformRect(&em);
        return std::max(cmnRectWidth(em), cmnRectHeight(em));
    }

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlGlyphs>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlGlyphs>(*this, walker);
    }
    void draw(const cmnRectInt& rect, xamlStDraw& walker, pntBitmap* coverage,
              pntBitmap& target) override;
    bool writeAttributes(xamlStWrite& walker) override;

  protected:
    uint32_t computeFeatureBits() override;

  private:
    xpsFont* font_;  // holds one reference
    uint32_t face_;
    float emSize_;
    cmnVec2 origin_;
    uint32_t style_;
    bool sideways_;
    cmnString text_;
};
using xamlGlyphsRsc = xamlResourceOf<xamlGlyphs>;

// A run whose outlines are drawn with a pen of a given thickness instead of being filled.
class xamlGlyphsStroked final : public xamlGlyphs {
  public:
    xamlGlyphsStroked(const xamlGlyphsRun& run, cmnRef<xamlBrush> fill, float thickness,
                      xamlVisualProperties properties = {})
        : xamlGlyphs(run, std::move(fill), std::move(properties)), thickness(thickness) {}
    xamlGlyphsStroked(const xamlGlyphsStroked&) = default;
    xamlGlyphsStroked(const xamlGlyphsStroked& other, xamlStClone& walker)
        : xamlGlyphs(other, walker), thickness(other.thickness) {}

    const float thickness;

    cmnRef<xamlNode> copy() const override { return cmnMake<xamlGlyphsStroked>(*this); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlGlyphsStroked>(*this, walker);
    }

  protected:
    uint32_t computeFeatureBits() override {
        return xamlGlyphs::computeFeatureBits() | xamlFeatureStroke;
    }
};
