#include "raster/glyphs/gdi_rasterizer.h"

#include <algorithm>

#include "foundation/failure.h"
#include "foundation/numbers.h"
#include "raster/glyphs/font_memory.h"

namespace {

constexpr float systemEmbolden = 0.02f;  // what the system makes bold fonts wider

bool failed(const char* location, const char* format, platformError error) {
    cmnErrorLog::Add(cmnAboutGlyphs, cmnFailed, cmnRecord, location, format, error);
    return false;
}

}  // namespace

pntFontRipGdi::pntFontRipGdi(pntMemMgr& manager, const cfgBase& configuration, pntOut* output)
    : pntFontRip(manager, configuration, output) {
    simulation_.embolden = systemEmbolden;
}

void pntFontRipGdi::memoryReleased(pntMemBlk&) {
    font_.reset();
    deactivate();
}

void pntFontRipGdi::activate(const pntFontStrike& strike) {
    font_.reset();
    LOGFONTW description{};
    description.lfHeight = strike.size;
    description.lfWeight = strike.isBold() ? 700 : 400;
    const std::u16string_view name = strike.face.font.getLogfontName(strike.face.index);
    std::copy_n(name.data(), std::min<size_t>(name.size(), 31), description.lfFaceName);
    platformFont* font = nullptr;
    if (const platformError error = CreateFontIndirectW(description, font))
        cmnErrorLog::Add(cmnAboutFonts, cmnFailed, cmnRecordAndThrow, "pntFontRipGdi::activate",
                         "CreateFontIndirect failed; err: %d", error);
    font_.reset(font);
    const cmnMatrix& m = strike.matrix();
    glyph_.font = font;
    glyph_.transform =
        m.identity ? XFORM{1, 0, 0, 1, 0, 0} : XFORM{m.m11, m.m12, m.m21, m.m22, 0, 0};
}

// The system draws each glyph anew, and follows components however deep they lie.
pntFontGlyph* pntFontRipGdi::makeGlyph(const pntFontStrike& strike, uint16_t glyph) {
    if (!strike.face.otf.chargeOutline(glyph)) {
        failed("pntFontRipGdi::getGlyph", "returning NULL glyph due to %d", ERROR_GEN_FAILURE);
        return nullptr;
    }
    glyph_.index = glyph;
    return &glyph_;
}

bool pntFontGlyphGdi::render(pntBitmap& mask, const cmnRectInt& rect, ScanContext& context,
                             const cmnMatrix& matrix, cmnVec2 position) {
    // Glyphs begin on whole pixels, so that equal letters look equal.
    const cmnVec2 origin = matrix.transformPoint(position);
    const int32_t x = cmnRoundToInt(origin.x);
    const int32_t y = cmnRoundToInt(origin.y);
    XFORM placed = transform;
    placed.eDx = static_cast<float>(x);
    placed.eDy = static_cast<float>(y);
    platformGlyphBitmap bitmap;
    if (ExtTextOutW(*font, index, placed, rect.x0, rect.y0, rect.x1, rect.y1, bitmap))
        return pntShapeGlyph::render(mask, rect, context, matrix, position);
    if (bitmap.width)
        pntAddGlyphBits(mask, rect,
                        {bitmap.x, bitmap.y, bitmap.x + bitmap.width, bitmap.y + bitmap.height},
                        bitmap.bits, bitmap.bytesPerRow);
    return true;
}

bool pntFontGlyphGdi::writeGeom(cmnVec2 origin, xamlShape& shape) {
    static constexpr char location[] = "pntFontGlyphGdi::writeGeom";
    outline_.clear();
    if (const platformError error = GetGlyphOutlineW(*font, index, transform, outline_))
        return failed(location, "GetGlyphOutline failed; err: %d", error);
    return pntWriteContours(location, shape, origin, [&](pntContourWriter& writer) {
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
    });
}
