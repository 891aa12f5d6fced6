#pragma once

#include <cstdint>

#include "fonts/postscript/font.h"

class FzenT1Tokens;

// The Private dictionary of a Type 1 font, and the way to its glyphs and subroutines. The masters'
// weights are set before it is read.

// Reads the dictionary, which `tokens` is in, and notes where subroutines and glyphs lie. An error
// ends the reading, and is the answer for every glyph that has not been found by then.
void fzenT1ParsePrivate(FzenContext& context, FzenPsFont& font, FzenT1Tokens& tokens);

// Reads the Private dictionary of a font dictionary, as far as it is well-formed.
void fzenCidParsePrivate(FzenContext& context, FzenPsFont& font, FzenCidDictionary& dictionary);

// Makes a glyph current: by its position in CharStrings, its CID, or its code in StandardEncoding.
// Failures are thrown, here and below.
void fzenT1GlyphSelect(FzenContext& context, FzenFont& font, std::uint32_t code);

// The glyph that a code of StandardEncoding names; null when there is none.
const FzenPsGlyph* fzenT1FindStdGlyph(const FzenT1Font& font, std::int32_t code);

// A subroutine for the current glyph.
FzenPsBytes fzenT1Subr(const FzenPsFont& font, std::uint32_t number);
