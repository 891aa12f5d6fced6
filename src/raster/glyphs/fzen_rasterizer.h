#pragma once

#include "fonts/core/engine.h"
#include "raster/glyphs/bitmap_glyph.h"
#include "raster/glyphs/shape_glyph.h"

// A character of which the font engine has made the outline.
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

    Simulation simulation() const override;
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

    pntOut* const output_;
    const float usualEmbolden_;  // in percent, as the device answers
    FzenContext context_{};
    bool entered_ = false;
    FzenFontRequest request_{};  // of the active strike
    bool selected_ = false;      // and it is the engine's selection
    pntBitmapGlyph bitmapGlyph_;
    pntFontGlyphFzenOtl outlineGlyph_;
};
