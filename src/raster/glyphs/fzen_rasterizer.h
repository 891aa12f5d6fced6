#pragma once

#include "fonts/core/engine.h"
#include "raster/glyphs/shape_glyph.h"

// A character that the font engine has drawn.
class pntFontGlyphFzenRst final : public pntFontGlyph {
  public:
    bool render(pntBitmap& mask, const cmnRectInt& rect, ScanContext& context,
                const cmnMatrix& matrix, cmnVec2 position) override;
    bool writeGeom(cmnVec2, xamlShape&) override { return false; }
    const FzenChar* character = nullptr;
};

// One of which it has made the outline.
class pntFontGlyphFzenOtl final : public pntShapeGlyph {
  public:
    bool writeGeom(cmnVec2 origin, xamlShape& shape) override;
    const FzenChar* character = nullptr;
    int magnification = 0;  // the character is 2^magnification times too large
};

// Draws with the font engine.
class pntFontRipFzen final : public pntFontRip {
  public:
    pntFontRipFzen(pntMemMgr& manager, const cfgBase& configuration, pntOut* output);
    ~pntFontRipFzen() override { exit(); }

    float emboldenFactor() const override { return 0.04f; }
    bool usesRawFontData() const override { return true; }
    void memoryReleased(pntMemBlk& block) override;

  protected:
    void activate(const pntFontStrike& strike) override;
    pntFontGlyph* makeGlyph(const pntFontStrike& strike, uint16_t glyph) override;

  private:
    void fzenEnter();
    void exit();
    uint16_t makeCharacter(FzenFontRequest& request, uint16_t glyph, FzenChar*& character);

    FzenContext context_{};
    bool entered_ = false;
    FzenFontRequest request_{};  // of the active strike
    bool selected_ = false;      // and it is the engine's selection
    uint16_t reported_ = 0;      // why the last glyph failed: one event tells of all that follow
    pntFontGlyphFzenRst bitmapGlyph_;
    pntFontGlyphFzenOtl outlineGlyph_;
};
