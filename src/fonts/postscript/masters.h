#pragma once

#include <cstdint>

#include "fonts/postscript/bytes.h"

struct FzenCffOperands;
struct FzenContext;
struct FzenPsFont;

// Multiple-master fonts: glyphs between several masters, chosen by values on up to four axes. The
// font brings programs that turn the values into weights of the masters.

// Sets font.masters from the operands of the MultipleMaster entry: by the design values that the
// selected request asks for, or else by the font's own.
void fzenCffMmDesign(FzenContext& context, FzenPsFont& font, const FzenCffOperands& operands);

// Runs a program on a DICT's operands; the number of bytes up to its end.
std::uint64_t fzenCffRunProgram(FzenContext& context, FzenPsFont& font, const FzenPsBytes& program,
                                FzenCffOperands& operands);
