#pragma once

#include <cstdint>

#include "fonts/core/char_record.h"

struct FzenContext;
struct FzenFont;
struct FzenGlyphWork;

// Whole pixels by which a character that vertical text turns a quarter turn moves; 0 for others.
FzenPoint fzenTurnShift(const FzenContext& context, const FzenFont& font);

// Writes the advance and its units into a character's header.
void fzenCharMetricsSet(const FzenContext& context, const FzenGlyphWork& work, FzenChar& character);

// Writes where a bitmap lies: `left` and `top` are its edges in device units, in the coordinates
// of the glyph's outline.
void fzenCharOriginSet(const FzenContext& context, const FzenGlyphWork& work, std::int64_t left,
                       std::int64_t top, FzenChar& character);
