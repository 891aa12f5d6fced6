#pragma once

#include <cstdint>

struct FzenChar;
struct FzenContext;
struct FzenGlyphWork;

// The scan converter: makes a one-bit bitmap of the prepared glyph, by the even-odd or the non-zero
// rule, with drop-out control at small sizes (context.size). 600 when the bitmap is too large, 63
// when there is no memory for it, 607 when it would have no rows.
std::uint16_t fzenScanCharBitmap(FzenContext& context, const FzenGlyphWork& work,
                                 FzenChar*& character);

// Finds the contours of the prepared glyph that run the wrong way round and keeps them with its
// font.
std::uint16_t fzenScanSense(FzenContext& context, const FzenGlyphWork& work);
