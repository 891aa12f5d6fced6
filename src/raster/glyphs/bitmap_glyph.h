#pragma once

#include "raster/glyphs/rasterizer.h"

// A glyph that its rasterizer has drawn. Glyphs begin on whole pixels, so that equal letters look
// equal.
class pntBitmapGlyph final : public pntFontGlyph {
  public:
    cmnRect bounds(const cmnMatrix& matrix, cmnVec2 position) override;
    bool render(pntBitmap& mask, const cmnRectInt& rect, ScanContext& context,
                const cmnMatrix& matrix, cmnVec2 position) override;
    bool writeGeom(cmnVec2, xamlShape&) override { return false; }

    // From the glyph's origin to the bitmap's top left corner, in pixels, y downwards.
    double left = 0;
    double top = 0;
    int32_t width = 0;
    int32_t height = 0;
    // Rows run from top to bottom and fill up to 32 bits; the most significant bit of a byte is
    // leftmost.
    const uint8_t* bits = nullptr;
    uint32_t bytesPerRow = 0;

  private:
    cmnRectInt placeAt(const cmnMatrix& matrix, cmnVec2 position) const;
};
