#pragma once

#include <cstdint>

#include "fonts/postscript/font.h"

// Reads CFF font sets (Compact Font Format). Failures are thrown.

// The INDEX at `position`; moves the position behind it.
FzenCffIndex fzenCffIndexHeader(const FzenPsBytes& cff, std::uint64_t& position);

// Element i, from 0; it may be empty.
FzenPsBytes fzenCffIndexGet(const FzenCffIndex& index, std::uint32_t i);

// Opens the font of the set that the selected request names, its first one without a name, or the
// only one of an OpenType font. `font.postscript->cff` is there.
void fzenCffOpen(FzenContext& context, FzenFont& font);

// True when the font is the one of its set that the selected request names.
bool fzenCffIsRequested(const FzenContext& context, const FzenPsFont& font);

// Makes the glyph for a character code current.
void fzenCffGlyphSelect(FzenContext& context, FzenFont& font, std::uint32_t code);

// The glyph with a standard name; 0 when there is none.
std::uint32_t fzenCffNamedGlyph(const FzenPsFont& font, std::uint32_t name);
