#pragma once

#include <cstdint>

#include "fonts/core/char_record.h"
#include "fonts/core/outline_sink.h"

struct FzenContext;
struct FzenFont;
struct FzenGlyph;

// The own formats decode a glyph once, into the context's outline buffer, and play it back from
// there as often as the engine asks.

// Writes the buffer from its start, and keeps the glyph's box and count of contours. Coordinates
// are device units. Throws 93 when the work budget is used up.
class FzenOwnOutline {
  public:
    FzenOwnOutline(FzenContext& context, FzenGlyph& glyph);

    // `flag` is that of FzenOutlineSink::beginContour.
    void moveTo(FzenPoint point, bool flag);
    void lineTo(FzenPoint point);
    void quadTo(FzenPoint control, FzenPoint end);
    void cubicTo(FzenPoint first, FzenPoint second, FzenPoint end);

    std::uint32_t pointCount() const { return m_count; }

  private:
    void add(FzenPoint point, FzenSegment segment, bool flag = false);

    FzenContext& m_context;
    FzenGlyph& m_glyph;
    std::uint32_t m_count = 0;
};

// The `glyphOutline` of both formats.
std::uint16_t fzenOwnGlyphOutline(FzenContext& context, FzenFont& font, const FzenOutlineSink& sink,
                                  std::int32_t xOffset, std::int32_t yOffset);
