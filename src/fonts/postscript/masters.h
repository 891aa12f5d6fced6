#pragma once

#include <cstdint>
#include <span>

#include "fonts/postscript/bytes.h"

struct FzenCffOperands;
struct FzenContext;
struct FzenPsFont;
struct FzenPsMasters;

// Multiple-master fonts: glyphs between several masters, chosen by values on up to four axes. A
// CFF font brings programs that turn the values into weights of the masters, a Type 1 font tables.

// Sets the weights of a Type 1 font by the design values that the selected request asks for, from
// the numbers of its BlendDesignMap and BlendDesignPositions. Without a map an axis runs from 0 to
// 1000; without values or positions the font's own weights stay.
void fzenPsMmWeightVector(const FzenContext& context, FzenPsMasters& masters,
                          std::span<const double> map, std::span<const double> positions);

// Sets font.masters from the operands of the MultipleMaster entry: by the design values that the
// selected request asks for, or else by the font's own.
void fzenCffMmDesign(FzenContext& context, FzenPsFont& font, const FzenCffOperands& operands);

// Runs a program on a DICT's operands; the number of bytes up to its end.
std::uint64_t fzenCffRunProgram(FzenContext& context, FzenPsFont& font, const FzenPsBytes& program,
                                FzenCffOperands& operands);
