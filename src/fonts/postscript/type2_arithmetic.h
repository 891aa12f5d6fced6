#pragma once

#include <cstdint>

#include "fonts/postscript/charstring.h"

struct FzenPsMasters;

// The operands and scratch values of a Type 2 program, 16.16.
struct FzenT2Operands {
    static constexpr std::int32_t transientSize = 32;

    FzenPsStack stack;
    std::int32_t transient[transientSize];
};

// Runs the two-byte operator with this second byte, unless it draws; unknown ones clear the stack.
// `registry`: the vectors that design programs load and store; null for glyphs.
void fzenT2Calculate(std::uint8_t op, FzenT2Operands& operands, FzenPsMasters* registry);

// Replaces values and their differences in the other masters by the weighted values.
void fzenT2Blend(FzenPsStack& stack, const FzenPsMasters& masters);
