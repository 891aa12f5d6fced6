/*
 * Gives a face's measures as fractions of the em, and combines size, transform and simulated
 * styles into what the glyphs of a run share. The strike's constructor settles matrix, room and
 * flags once. Metrics stay in the space before the transform, while boxes go through the matrix.
 */
#include "raster/glyphs/strike.h"

#include <cmath>

#include "raster/glyphs/font_memory.h"

pntFontFace::pntFontFace(pntFont& font, uint32_t index)
    : font(font), index(index), otf(font.name(), font.data(), font.pntMemBlk::size(), index) {}

cmnRect pntFontFace::getGlyphBox(uint32_t glyph) const {
    const cmnRect box = otf.glyphBox(glyph);
    return {box.x0, -box.y0, box.x1, -box.y1};
}

cmnVec2 pntFontFace::getGlyphOrigin(uint32_t glyph, bool sideways, bool rightToLeft) const {
    return {otf.originX(glyph, sideways, rightToLeft) / otf.unitsPerEm(),
            otf.originY(glyph, sideways) / otf.unitsPerEm()};
}

// With 2048 units to the em, an advance of 1024 gives 0.5.
float pntFontFace::getGlyphWidth(uint32_t glyph, bool sideways, bool rightToLeft) const {
    return otf.advance(glyph, sideways, rightToLeft) / otf.unitsPerEm();
}

pntFontStrike::pntFontStrike(const pntFontFace& face, const cmnMatrix& matrix, float size,
                             const pntStrikeKind& kind)
    : face(face), rip(face.font.rip), size(size), kind(kind), simulation(rip.simulation()) {
    if (!matrix.identity)
        matrix_.set(matrix.m11, matrix.m12, matrix.m21, matrix.m22, 0, 0);
    if (isItalic())
        matrix_.premultiply(simulation.shear);
    // Premultiplied last, so applied first: glyphs are turned, then slanted, then transformed.
    if (kind.sideways)
        matrix_.premultiply({0, -1, 1, 0, 0, 0});

    // The points of bold letters grow by more than their stems.
    room_ = size * (rip.emboldenFactor() + (isBold() ? 2 * simulation.embolden : 0));
    // Measured on the upright box around the transformed em: 800 pixels turned by 45 degrees span
    // about 1131, which is large.
    cmnRect em{0, 0, size, size};
    matrix_.transformRect(&em);
    large_ = cmnRectPixelWidth(em) >= 1024 || cmnRectPixelHeight(em) >= 1024;
    const float area = matrix_.determinant() * size;
    // A size of 0 is flat too. NaN doesn't equal 0, so it takes the second test.
    flat_ = area == 0 || !std::isfinite(area);
}

pntFontStrike::Metrics pntFontStrike::glyphMetrics(uint32_t glyph) const {
    float advance = face.getGlyphWidth(glyph, kind.sideways, kind.rightToLeft) * size;
    cmnVec2 origin =
        cmnVec2Scale(face.getGlyphOrigin(glyph, kind.sideways, kind.rightToLeft), size);
    if (isBold()) {
        // At size 10 and embolden 0.02, the advance changes by 0.2, or by -0.2 from right to left.
        const float forward = kind.rightToLeft ? -size : size;
        advance += simulation.embolden * forward;
        origin.x +=
            forward * (kind.sideways ? simulation.emboldenOffsetY : simulation.emboldenOffsetX);
        origin.y +=
            size * (kind.sideways ? -simulation.emboldenOffsetX : simulation.emboldenOffsetY);
    }
    if (kind.sideways) {
        // The slant needs x from before the swap: with a tangent of 0.25, (4, 8) becomes (4, 7),
        // then (7, 4).
        if (isItalic())
            origin.y -= simulation.shearTangent * origin.x;
        std::swap(origin.x, origin.y);
    }
    return {advance, origin};
}

cmnRect pntFontStrike::glyphBox(uint32_t glyph) const {
    const cmnRect box = face.getGlyphBox(glyph);
    // The room is added before the transform, so it scales and turns with the glyph.
    cmnRect scaled =
        cmnRectInflate({box.x0 * size, box.y0 * size, box.x1 * size, box.y1 * size}, room_);
    matrix_.transformRect(&scaled);
    return scaled;
}
