#pragma once

#include <cstdint>

struct FzenChar;
struct FzenContext;
struct FzenFont;

// Ready-made bitmaps of a font for single sizes ('EBLC', 'EBDT').

// Looks for the current glyph in a strike of the current size and fills the header's bitmap and
// metrics: 0 found, 607 found but empty, 64 none.
std::uint16_t fzenSbitFind(FzenContext& context, FzenFont& font, FzenChar& header);

// Writes the image into the character's cleared rows; 0, or why there is no whole image.
std::uint16_t fzenSbitCopy(FzenContext& context, FzenFont& font, FzenChar& character);
