#pragma once

#include <cstdint>

struct FzenChar;
struct FzenContext;
struct FzenGlyphWork;

// Draws the centre lines of the prepared stroke glyph with its square pen. The character's bitmap
// is cleared, and has one row and one column more than the glyph's box: above it and right of it.
std::uint16_t fzenStrokeRender(FzenContext& context, const FzenGlyphWork& work,
                               FzenChar& character);
