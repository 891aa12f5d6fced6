/*
 * Draws glyphs with the operating system's fonts and stores the results, so that bands of a page
 * can share them. Activating a strike finds or opens the set for its look, and makeGlyph works on
 * that set, so it needs an active strike. It gives a bitmap or, where outlines are wanted or one
 * error comes back, an outline that is fetched only when its shape is written. Both glyph objects
 * are reused, so one must be done with before the next is asked for.
 */
#include "raster/glyphs/gdi_rasterizer.h"

#include <algorithm>

#include "foundation/attempt.h"
#include "foundation/meter.h"
#include "raster/glyphs/font_memory.h"

namespace {

constexpr float systemEmbolden = 0.02f;  // what the system makes bold fonts wider

// What the process lacks ends the job.
platformError checked(platformError error) {
    // Thrown here, a shortage is never stored as the glyph's own error, which would leave the
    // letter out later too.
    if (error == ERROR_NOT_ENOUGH_MEMORY)
        throw std::bad_alloc();
    return error;
}

platformFont* openFont(const pntFontStrike& strike) {
    LOGFONTW description{};
    description.lfHeight = strike.size;
    description.lfWeight = strike.isBold() ? 700 : 400;
    const std::u16string_view name = strike.face.font.getLogfontName(strike.face.index);
    // At most 31 units are copied, so the zeroed description keeps a terminating zero in the
    // name's 32 units.
    std::copy_n(name.data(), std::min<size_t>(name.size(), 31), description.lfFaceName);
    platformFont* font = nullptr;
    if (const platformError error = CreateFontIndirectW(description, font))
        cmnErrorLog::Add(cmnAboutFonts, cmnFailed, cmnRecordAndThrow, "pntFontRipGdi::activate",
                         "CreateFontIndirect failed; err: %d", error);
    return font;
}

}  // namespace

pntFontRipGdi::pntFontRipGdi(pntMemMgr& manager, const cfgBase& configuration)
    : pntFontRip(manager, configuration) {
    simulation_.embolden = systemEmbolden;
}

void pntFontRipGdi::memoryReleased(pntMemBlk& block) {
    // Looks compare faces by address, so these sets must go before another face can take the same
    // one. set_ may be among them, hence the deactivation.
    std::erase_if(sets_, [&](const auto& each) { return &each.first.face->font == &block; });
    deactivate();
}

void pntFontRipGdi::activate(const pntFontStrike& strike) {
    const cmnMatrix& m = strike.matrix();
    const XFORM transform =
        m.identity ? XFORM{1, 0, 0, 1, 0, 0} : XFORM{m.m11, m.m12, m.m21, m.m22, 0, 0};
    const Look look{&strike.face,   strike.size,    strike.isBold(), transform.eM11,
                    transform.eM12, transform.eM21, transform.eM22};
    set_ = sets_.find(look);
    // The font is opened before the set goes into the map; when that throws, no set without a font
    // stays behind.
    if (set_ == sets_.end())
        set_ = sets_.emplace(look, Set{std::unique_ptr<platformFont, Delete>(openFont(strike)), {}})
                   .first;
    outlineGlyph_.font = set_->second.font.get();
    outlineGlyph_.transform = transform;
}

// Empties a full store, but for the active font.
void pntFontRipGdi::makeRoom() {
    constexpr size_t bytesMax = 4 << 20;
    if (drawnBytes_ < bytesMax)
        return;
    // The node moves as a whole, so the font pointer in outlineGlyph_ stays valid. Only the
    // iterator has to be renewed.
    auto active = sets_.extract(set_);
    sets_.clear();
    active.mapped().glyphs.clear();
    set_ = sets_.insert(std::move(active)).position;
    drawnBytes_ = 0;
}

const pntFontRipGdi::Glyph& pntFontRipGdi::drawn(const pntFontStrike& strike, uint16_t glyph) {
    if (const auto at = set_->second.glyphs.find(glyph); at != set_->second.glyphs.end())
        return at->second;
    makeRoom();
    // This error stands when the charge for the outline is refused. Failures are stored like
    // bitmaps, so the system isn't asked again.
    Glyph made{ERROR_GEN_FAILURE, {}};
    // The system follows components and subroutines however deep they lie.
    if (strike.face.otf.chargeOutline(glyph))
        made.error =
            checked(ExtTextOutW(*outlineGlyph_.font, glyph, outlineGlyph_.transform, made.bitmap));
    // Eight pixels are charged for a byte: 16 bytes count as 128. If a charge throws, the glyph
    // isn't stored.
    cmnMeter::charge(cmnCost::glyphPixels, made.bitmap.bits.size() * 8);
    cmnMeter::charge(made.bitmap.work);
    drawnBytes_ += sizeof made + made.bitmap.bits.size();
    return set_->second.glyphs.emplace(glyph, std::move(made)).first->second;
}

pntFontGlyph* pntFontRipGdi::makeGlyph(const pntFontStrike& strike, uint16_t glyph) {
    static constexpr char location[] = "pntFontRipGdi::getGlyph";
    if (!strike.kind.outlines) {
        const auto& [error, bitmap] = drawn(strike, glyph);
        if (!error && bitmap.width == 0)
            return nullptr;
        if (!error) {
            bitmapGlyph_.left = bitmap.x;
            bitmapGlyph_.top = bitmap.y;
            bitmapGlyph_.width = bitmap.width;
            bitmapGlyph_.height = bitmap.height;
            bitmapGlyph_.bits = bitmap.bits.data();
            bitmapGlyph_.bytesPerRow = bitmap.bytesPerRow;
            return &bitmapGlyph_;
        }
        // Only this error leads on to the outline; any other leaves the glyph out.
        if (error != ERROR_INVALID_PARAMETER)
            return leaveOut(strike, location, error);
    }
    if (!strike.face.otf.chargeOutline(glyph))
        return leaveOut(strike, location, ERROR_GEN_FAILURE);
    outlineGlyph_.index = glyph;
    return &outlineGlyph_;
}

bool pntFontGlyphGdi::writeGeom(cmnVec2 origin, xamlShape& shape) {
    outline_.clear();
    if (const platformError error = checked(GetGlyphOutlineW(*font, index, transform, outline_)))
        return cmnFail(cmnAboutGlyphs, cmnFailed, "pntFontGlyphGdi::writeGeom",
                       "GetGlyphOutline failed; err: %d", error);
    cmnMeter::charge(cmnCost::newPoint, outline_.size());
    pntContourWriter writer(shape, origin);
    for (const TTPOLYCURVE& curve : outline_) {
        const auto point = [&](int i) { return cmnVec2{curve.apfx[i].x, curve.apfx[i].y}; };
        switch (curve.wType) {
            case TT_PRIM_START:
                writer.begin(point(0));
                break;
            case TT_PRIM_LINE:
                writer.add(xamlSegmentLine, {point(0)});
                break;
            case TT_PRIM_QSPLINE:
                writer.add(xamlSegmentQuadratic, {point(0), point(1)});
                break;
            case TT_PRIM_CSPLINE:
                writer.add(xamlSegmentBezier, {point(0), point(1), point(2)});
                break;
        }
    }
    return true;
}
