#pragma once

#include <cstdint>

#include "fonts/postscript/type2_arithmetic.h"

struct FzenContext;
struct FzenPsFont;

// Records the font's current glyph in the context's outline; its advance width in font units,
// 16.16. Fails by throwing.
std::int32_t fzenT2Glyph(FzenContext& context, FzenPsFont& font);

// Runs a program that only computes, on the operands and the masters' vectors; the number of bytes
// up to its end.
std::uint64_t fzenT2Compute(FzenContext& context, FzenPsFont& font, const FzenPsBytes& program,
                            FzenT2Operands& operands, FzenPsMasters& masters);
