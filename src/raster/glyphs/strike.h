#pragma once

#include <cstdint>

#include "foundation/matrix.h"
#include "foundation/rect.h"
#include "opentype/font_file.h"
#include "raster/glyphs/rasterizer.h"

class pntFont;

// One face of a font. Belongs to its font and lives while that is in memory: see pntFont::refFace.
class pntFontFace : public cmnHeapObject {
  public:
    // Over the font's loaded data; throws, after an event, when the font breaks the rules.
    pntFontFace(pntFont& font, uint32_t index);

    pntFont& font;
    const uint32_t index;
    const cmnOtf otf;

    uint32_t glyphCount() const { return otf.glyphCount(); }
    bool hasGlyph(uint32_t glyph) const { return otf.hasGlyph(glyph); }
    // The glyph for a character, 0 when there is none.
    uint16_t getGlyphID(char32_t c) const { return otf.charToGlyph(c, true); }

    // In em units, y downwards.
    cmnRect getGlyphBox(uint32_t glyph) const;
    cmnVec2 getGlyphOrigin(uint32_t glyph, bool sideways, bool rightToLeft) const;
    float getGlyphWidth(uint32_t glyph, bool sideways, bool rightToLeft) const;
};

enum pntFontStyle : uint32_t {
    pntStyleNone = 0,
    pntStyleBold = 1,
    pntStyleBoldItalic = 2,
    pntStyleItalic = 3,
};

// What a run of text asks of its face.
struct pntStrikeKind {
    uint32_t style = pntStyleNone;  // pntFontStyle, simulated
    bool sideways = false;          // glyphs are turned by a quarter
    bool rightToLeft = false;
    bool outlines = false;  // glyphs are for writeGeom
};

// A face at a size and under a transform: what the glyphs of one run have in common. Made for the
// run, while the face is in use. Doesn't move.
class pntFontStrike {
  public:
    // `size` is that of the em before the transform.
    pntFontStrike(const pntFontFace& face, const cmnMatrix& matrix, float size,
                  const pntStrikeKind& kind);
    ~pntFontStrike() { rip.strikeReleased(*this); }
    pntFontStrike(const pntFontStrike&) = delete;
    pntFontStrike& operator=(const pntFontStrike&) = delete;

    const pntFontFace& face;
    pntFontRip& rip;
    const float size;
    const pntStrikeKind kind;
    const pntFontRip::Simulation simulation;

    struct Metrics {
        float advance;   // from one pen position to the next
        cmnVec2 origin;  // from the pen to the glyph's origin
    };
    // Before the transform, y downwards. The pen moves along x, also for sideways glyphs.
    Metrics glyphMetrics(uint32_t glyph) const;
    // What the glyph covers by its font's account, from its origin on, under the strike's matrix;
    // with some room. What it does cover, pntFontGlyph::bounds tells.
    cmnRect glyphBox(uint32_t glyph) const;

    // As pntFontRip::getGlyph.
    pntFontGlyph* getGlyph(uint16_t glyph) const { return rip.getGlyph(*this, glyph); }

    bool isBold() const { return kind.style == pntStyleBold || kind.style == pntStyleBoldItalic; }
    bool isItalic() const {
        return kind.style == pntStyleItalic || kind.style == pntStyleBoldItalic;
    }
    // From em units times `size` to device pixels: without the offset, with the simulated slant and
    // the quarter turn.
    const cmnMatrix& matrix() const { return matrix_; }
    // An em covers 1024 device pixels or more: its glyphs are drawn as shapes.
    bool isLarge() const { return large_; }
    // The transform leaves nothing to draw: it squeezes the glyphs to a line, or isn't finite.
    bool isFlat() const { return flat_; }

  private:
    cmnMatrix matrix_;
    float room_;  // that glyphs may take beyond their boxes
    bool large_;
    bool flat_;
};
