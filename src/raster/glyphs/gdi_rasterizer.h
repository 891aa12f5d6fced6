#pragma once

#include <memory>
#include <vector>

#include "platform/fonts.h"
#include "raster/glyphs/shape_glyph.h"

// A glyph of a font that is installed in the operating system.
class pntFontGlyphGdi final : public pntShapeGlyph {
  public:
    bool render(pntBitmap& mask, const cmnRectInt& rect, ScanContext& context,
                const cmnMatrix& matrix, cmnVec2 position) override;
    bool writeGeom(cmnVec2 origin, xamlShape& shape) override;

    platformFont* font = nullptr;
    XFORM transform;
    uint16_t index = 0;

  private:
    std::vector<TTPOLYCURVE> outline_;
};

// Draws with the operating system's fonts.
class pntFontRipGdi final : public pntFontRip {
  public:
    pntFontRipGdi(pntMemMgr& manager, const cfgBase& configuration, pntOut* output);

    float emboldenFactor() const override { return 0; }
    bool usesRawFontData() const override { return false; }
    void memoryReleased(pntMemBlk& block) override;

  protected:
    void activate(const pntFontStrike& strike) override;
    pntFontGlyph* makeGlyph(const pntFontStrike& strike, uint16_t glyph) override;

  private:
    struct Delete {
        void operator()(platformFont* font) const { DeleteObject(font); }
    };

    std::unique_ptr<platformFont, Delete> font_;  // of the active strike
    pntFontGlyphGdi glyph_;
};
