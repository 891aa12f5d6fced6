#pragma once

#include <cstdint>

#include "fonts/core/glyph.h"
#include "fonts/core/outline_sink.h"

struct FzenContext;
struct FzenFont;
struct FzenTtFont;

// Advance and side bearing in font units: width and left one, or height and top one.
struct FzenTtMetrics {
    std::uint16_t advance;
    std::int16_t bearing;
};

FzenTtMetrics fzenTtHMetrics(const FzenTtFont& font, std::uint32_t glyph);
// 0, 0 in a font without vertical metrics.
FzenTtMetrics fzenTtVMetrics(const FzenTtFont& font, std::uint32_t glyph);

// Loads the font's current glyph into its zone, hinted unless the request says otherwise, and
// describes it.
std::uint16_t fzenTtGlyphMake(FzenContext& context, FzenFont& font, FzenGlyph& glyph);

// Sends the loaded glyph to the sink: its contours, or of a stroke glyph the centre lines or their
// outlines, as the description says.
std::uint16_t fzenTtGlyphOutline(FzenContext& context, FzenFont& font, const FzenOutlineSink& sink,
                                 std::int32_t xOffset, std::int32_t yOffset);
