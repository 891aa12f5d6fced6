#pragma once

#include "raster/glyphs/rasterizer.h"
#include "tree/shape.h"

// A glyph that is drawn by filling its outline.
class pntShapeGlyph : public pntFontGlyph {
  public:
    cmnRect bounds(const cmnMatrix& matrix, cmnVec2 position) override;
    bool render(pntBitmap& mask, const cmnRectInt& rect, ScanContext& context,
                const cmnMatrix& matrix, cmnVec2 position) override;

  private:
    xamlShape shape_;  // kept from glyph to glyph
};

// Appends contours to a shape: closed, filled figures, with one segment for each row of lines or of
// curves of one kind.
class pntContourWriter {
  public:
    // Every point is moved by the offset. Throws, after an event, beyond xamlShape::pointsMax
    // points.
    pntContourWriter(xamlShape& shape, cmnVec2 offset) : shape_(shape), offset_(offset) {}

    void begin(cmnVec2 start);
    template <size_t count>
    void add(xamlSegmentKind kind, const cmnVec2 (&points)[count]) {
        extend(kind);
        for (const cmnVec2& point : points)
            shape_.points.push_back(cmnVec2Add(point, offset_));
        shape_.segments.back().pointCount += count;
    }

  private:
    void extend(xamlSegmentKind kind);

    xamlShape& shape_;
    cmnVec2 offset_;
};
