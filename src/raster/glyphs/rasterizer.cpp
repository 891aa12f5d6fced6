/*
 * Picks one of two glyph makers from the configuration and hands out glyphs strike by strike. A
 * request activates its strike unless that is still the active one, then makes the glyph. Flat
 * strikes get null before any of this.
 */
#include "raster/glyphs/rasterizer.h"

#include <cmath>
#include <utility>

#include "config/config.h"
#include "foundation/failure.h"
#include "raster/glyphs/font_memory.h"
#include "raster/glyphs/fzen_rasterizer.h"
#include "raster/glyphs/gdi_rasterizer.h"

pntFontRip::pntFontRip(pntMemMgr& manager, const cfgBase& configuration)
    : pntMemUser(manager), simulation_{} {
    simulation_.shearTangent =
        std::tan(configuration.italicSimulationShearDegrees() * 3.1415927f * 0.0055555557f);
    // With y downwards, points above the baseline move right: at 45 degrees the tangent is 1 and
    // (0, -10) goes to (10, -10).
    simulation_.shear.set(1, 0, -simulation_.shearTangent, 1, 0, 0);
}

std::unique_ptr<pntFontRip> pntFontRip::create(pntMemMgr& manager, const cfgBase& configuration,
                                               pntOut* output) {
    if (configuration.glyphRasterizer() == 1)
        return std::make_unique<pntFontRipGdi>(manager, configuration);
    return std::make_unique<pntFontRipFzen>(manager, configuration, output);
}

pntFontGlyph* pntFontRip::getGlyph(const pntFontStrike& strike, uint16_t glyph) {
    if (strike.isFlat())
        return nullptr;
    if (active_ != &strike) {
        // Cleared first, so that if activate throws, no strike counts as active and the next
        // request activates anew.
        active_ = nullptr;
        activate(strike);
        active_ = &strike;
    }
    return makeGlyph(strike, glyph);
}

pntFontGlyph* pntFontRip::leaveOut(const pntFontStrike& strike, const char* location,
                                   uint32_t error) {
    // The flag sits on the font, so its other strikes add no second event.
    if (!std::exchange(strike.face.font.lacksGlyphs, true))
        cmnErrorLog::Add(cmnAboutGlyphs, cmnFailed, cmnRecord, location,
                         "returning NULL glyph due to %d", error);
    return nullptr;
}
