#pragma once

#include <cstdint>
#include <memory>

#include "bitmap/memory_budget.h"
#include "foundation/matrix.h"
#include "foundation/memory.h"
#include "foundation/rect.h"

class cfgBase;
class pntBitmap;
class pntFontStrike;
class pntOut;
struct ScanContext;
struct xamlShape;

// One glyph of a strike.
class pntFontGlyph {
  public:
    virtual ~pntFontGlyph() = default;

    // The device pixels that render may touch.
    virtual cmnRect bounds(const cmnMatrix& matrix, cmnVec2 position) = 0;
    // Adds the glyph to a coverage mask (which has memory), within a rectangle of device pixels.
    // `position` is the glyph's origin before the transform; the matrix is the one that the strike
    // was made for. False, after an event, when the font can't give it: text does without it.
    virtual bool render(pntBitmap& mask, const cmnRectInt& rect, ScanContext& context,
                        const cmnMatrix& matrix, cmnVec2 position) = 0;
    // Appends the outline, moved by `origin`, to a shape that is filled by the non-zero rule.
    // Curves stay curves. False when there is none: ask a strike that was made for outlines; or,
    // after an event, when the font can't give it.
    virtual bool writeGeom(cmnVec2 origin, xamlShape& shape) = 0;
};

// Makes the glyphs of a job: with the font engine, or with the operating system's fonts. Owns the
// memory of the job's fonts. One thread.
class pntFontRip : public pntMemUser, public cmnHeapObject {
  public:
    // The one that the configuration names. `output` may be null.
    static std::unique_ptr<pntFontRip> create(pntMemMgr& manager, const cfgBase& configuration,
                                              pntOut* output);

    // The glyph, or null when there is nothing to draw or it can't be made (the latter is an
    // event). Valid until the next one is asked for. Throws when the font can't be used at all. The
    // strike's font stays locked meanwhile.
    pntFontGlyph* getGlyph(const pntFontStrike& strike, uint16_t glyph);

    // Simulated styles. All but the matrix are fractions of the em.
    struct Simulation {
        float embolden;         // how much wider bold glyphs are
        float emboldenOffsetX;  // where they begin
        float emboldenOffsetY;
        float shearTangent;
        cmnMatrix shear;
    };
    // Of the run of text that comes next: devices say with each document how wide bold glyphs are.
    virtual Simulation simulation() const { return simulation_; }
    // What glyphs of other styles may reach beyond their boxes, as a fraction of the em.
    virtual float emboldenFactor() const = 0;
    // Fonts are used as they are; otherwise their names are rewritten.
    virtual bool usesRawFontData() const = 0;

    void strikeReleased(const pntFontStrike& strike) {
        if (active_ == &strike)
            active_ = nullptr;
    }

  protected:
    pntFontRip(pntMemMgr& manager, const cfgBase& configuration);

    // Prepares for the glyphs of a strike.
    virtual void activate(const pntFontStrike& strike) = 0;
    // A glyph of that strike.
    virtual pntFontGlyph* makeGlyph(const pntFontStrike& strike, uint16_t glyph) = 0;
    // What can't be made is left out, and null. One event tells of all such glyphs of a font.
    static pntFontGlyph* leaveOut(const pntFontStrike& strike, const char* location,
                                  uint32_t error);
    // The strike must be activated anew.
    void deactivate() { active_ = nullptr; }

    Simulation simulation_;  // slanted as the configuration says, not emboldened

  private:
    const pntFontStrike* active_ = nullptr;
};
