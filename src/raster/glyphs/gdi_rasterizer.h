#pragma once

#include <compare>
#include <map>
#include <memory>
#include <unordered_map>
#include <vector>

#include "platform/fonts.h"
#include "raster/glyphs/bitmap_glyph.h"
#include "raster/glyphs/shape_glyph.h"

class pntFontFace;

// The outline of a glyph of a font that is installed in the operating system.
class pntFontGlyphGdi final : public pntShapeGlyph {
  public:
    bool writeGeom(cmnVec2 origin, xamlShape& shape) override;

    platformFont* font = nullptr;
    XFORM transform;
    uint16_t index = 0;

  private:
    std::vector<TTPOLYCURVE> outline_;
};

// Draws with the operating system's fonts, each glyph once for all its places and bands.
class pntFontRipGdi final : public pntFontRip {
  public:
    pntFontRipGdi(pntMemMgr& manager, const cfgBase& configuration);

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
    // What strikes have in common that draw the same glyphs.
    struct Look {
        const pntFontFace* face;
        float size;
        bool bold;
        float m11, m12, m21, m22;
        auto operator<=>(const Look&) const = default;
    };
    struct Glyph {
        platformError error;
        platformGlyphBitmap bitmap;
    };
    struct Set {
        std::unique_ptr<platformFont, Delete> font;
        std::unordered_map<uint16_t, Glyph> glyphs;
    };
    const Glyph& drawn(const pntFontStrike& strike, uint16_t glyph);
    void makeRoom();

    std::map<Look, Set> sets_;
    std::map<Look, Set>::iterator set_;  // of the active strike
    size_t drawnBytes_ = 0;
    pntBitmapGlyph bitmapGlyph_;
    pntFontGlyphGdi outlineGlyph_;
};
