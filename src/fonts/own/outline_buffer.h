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

    std::uint32_t pointCount() const { return count_; }

  private:
    void add(FzenPoint point, FzenSegment segment, bool flag = false);

    FzenContext& context_;
    FzenGlyph& glyph_;
    std::uint32_t count_ = 0;
};

// The `glyphOutline` of both formats.
std::uint16_t fzenOwnGlyphOutline(FzenContext& context, FzenFont& font, const FzenOutlineSink& sink,
                                  std::int32_t xOffset, std::int32_t yOffset);
