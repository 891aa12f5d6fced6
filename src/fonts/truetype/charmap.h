#pragma once

#include <cstdint>

#include "fonts/truetype/tables.h"

struct FzenContext;
struct FzenFont;
struct FzenTtFont;

// The character map that serves the selected request's symbol set.
struct FzenTtCharmap {
    // What it was chosen for.
    std::uint16_t symbolSet;
    std::uint16_t askedPlatform, askedEncoding;

    std::uint16_t platform, encoding;  // platform 0xFFFF: none, codes have no glyphs
    // Null without a map. The subtable starts behind its header; a code beyond it has glyph 0.
    std::uint16_t (*lookup)(const FzenTtBytes& subtable, std::uint32_t code);
    FzenTtBytes subtable;
};

// Chooses and installs the map for the selected request, unless it is in place already. On failure
// (fzenTtErrorCharmap, fzenTtErrorCharmapFormat, or 'cmap' outside the data) there is none.
std::uint16_t fzenCmapRequestResolve(FzenContext& context, FzenTtFont& font);

// The glyph of a character code for the selected request; 0 or an error number. Sets the current
// glyph's quarter turn for vertical text.
std::uint16_t fzenTtGlyphIndexGet(FzenContext& context, const FzenTtFont& font, std::uint32_t code,
                                  std::uint32_t& glyph);

// The form that the font has for a glyph in vertical text; the glyph itself when there is none.
std::uint16_t fzenTtVerticalForm(const FzenTtTables& tables, std::uint16_t glyph);
