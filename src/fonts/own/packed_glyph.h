#pragma once

#include <cstdint>

#include "fonts/own/packed_font.h"

// Writes the 'glyf' record of a glyph in the container's compact encoding, and gives its length: 0
// for a glyph without contours. With `to` null it only measures. Throws 1050 for a malformed glyph.
std::uint64_t fzenRacGlyphExpand(FzenRacBytes compact, std::uint8_t* to);
