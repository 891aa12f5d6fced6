#pragma once

#include <cstdint>

#include "fonts/postscript/font.h"

// Reads CFF font sets (Compact Font Format). Failures are thrown.

// The INDEX at `position`; moves the position behind it.
FzenCffIndex fzenCffIndexHeader(const FzenPsBytes& cff, std::uint64_t& position);

// Element i, from 0; it may be empty.
FzenPsBytes fzenCffIndexGet(const FzenCffIndex& index, std::uint32_t i);

// Opens the font of the set that the selected request names, its first one without a name, or the
// only one of an OpenType font.
void fzenCffOpen(FzenContext& context, FzenFont& font, FzenPsBytes cff);

// True when the font is the one of its set that the selected request names.
bool fzenCffIsRequested(const FzenContext& context, const FzenPsFont& font);

// Makes the glyph for a character code current.
void fzenCffGlyphSelect(FzenContext& context, FzenFont& font, std::uint32_t code);

// The charstring of the glyph that a code of StandardEncoding names; without data when there is
// none.
FzenPsBytes fzenCffStandardGlyph(const FzenPsFont& font, std::int32_t code);
