/*
 * Draws lines of text with a real font rasterizer, so that tests can look at the pixels. TestText
 * owns what the rasterizer works with and makes fonts from a file's bytes; a TestLine says what to
 * draw and how. drawnLine() is the whole path: it allocates a mask, drawLine() puts the glyphs
 * into it one after another, and pixelsOf() takes the mask's bits apart. Fonts are made with the
 * rasterizer and package of their TestText, so it has to outlive them.
 */
#pragma once

#include <memory>
#include <string>

#include "config/test_configuration.h"
#include "foundation/file_streams.h"
#include "geometry/test_shapes.h"
#include "opentype/test_fonts.h"
#include "package/test_package.h"
#include "raster/glyphs/font_memory.h"

// A rasterizer with fonts, and lines of text drawn with it.
struct TestText {
    explicit TestText(bool system = false, uint64_t memory = 64 << 20)
        : configuration([&] {
              cfgSettings settings;
              settings.glyphRasterizer = system;
              return settings;
          }()),
          manager(memory),
          rip(pntFontRip::create(manager, configuration, nullptr)),
          package(Contents{{"a", ""}}) {}

    // The bytes stay the caller's.
    std::unique_ptr<pntFont> font(const std::string& file) {
        const auto stream = cmnMake<cmnStreamMem>(std::string_view(file));
        return std::make_unique<pntFont>(*rip, u"/font.ttf", opcKindFont, &package.package,
                                         stream.get());
    }

    // The order counts: the rasterizer is created from the two members before it and, as members
    // are destroyed in reverse, goes before them.
    TestConfiguration configuration;
    pntMemMgr manager;
    std::unique_ptr<pntFontRip> rip;
    TestPackage package;
};

struct TestLine {
    std::u16string_view text;
    float size = 12;
    cmnMatrix matrix;
    cmnVec2 position;  // before the transform
    pntStrikeKind kind;
    uint32_t face = 0;
};

// Draws a line into a mask as large as the rectangle, within it. Returns the glyphs drawn.
inline int drawLine(pntFont& font, const TestLine& line, pntBitmap& mask, const cmnRectInt& rect) {
    const pntFontFaceUse face = font.refFace(line.face);
    const pntFontStrike strike(*face, line.matrix, line.size, line.kind);
    TestScan context(600);
    cmnVec2 pen = line.position;
    int drawn = 0;
    for (const char16_t c : line.text) {
        const uint16_t index = face->getGlyphID(c);
        const pntFontStrike::Metrics metrics = strike.glyphMetrics(index);
        if (pntFontGlyph* glyph = strike.getGlyph(index))
            drawn +=
                glyph->render(mask, rect, context, line.matrix, cmnVec2Add(pen, metrics.origin));
        // Also without a glyph to draw, so that such a character still takes its room.
        pen.x += metrics.advance;
    }
    return drawn;
}

inline Pixels pixelsOf(pntBitmap& mask) {
    mask.settle();
    Pixels out(static_cast<int>(mask.width), static_cast<int>(mask.height));
    // The leftmost pixel is the highest bit of a byte: x = 10 is found in byte 1, shifted down by
    // 5.
    for (int y = 0; y < out.height; ++y)
        for (int x = 0; x < out.width; ++x)
            out.at(x, y) =
                mask.planes[0].data[mask.planes[0].stride * y + x / 8] >> (7 - x % 8) & 1;
    return out;
}

inline Pixels drawnLine(pntFont& font, const TestLine& line, int width, int height, int x = 0,
                        int y = 0) {
    const cmnRectInt rect{x, y, x + width, y + height};
    pntBitmapFeral mask(maskFormat(), rect);
    mask.alloc();
    drawLine(font, line, mask, rect);
    return pixelsOf(mask);
}
