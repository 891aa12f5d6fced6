#pragma once

#include <cstdint>

#include "fonts/postscript/bytes.h"

struct FzenContext;
struct FzenPsFont;
struct FzenPsMasters;

// The operands and scratch values of a program, 16.16.
struct FzenT2Operands {
    std::int32_t values[52];
    std::int32_t count;
    std::int32_t transient[32];
};

// Records the font's current glyph in the context's outline; its advance width in font units,
// 16.16. Fails by throwing.
std::int32_t fzenT2Glyph(FzenContext& context, FzenPsFont& font);

// Runs a program that only computes, on the operands and the masters' vectors; the number of bytes
// up to its end.
std::uint64_t fzenT2Compute(FzenContext& context, FzenPsFont& font, const FzenPsBytes& program,
                            FzenT2Operands& operands, FzenPsMasters& masters);
