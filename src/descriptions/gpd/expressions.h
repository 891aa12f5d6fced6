#pragma once

#include <cstdint>
#include <string_view>

// The standard variables of expressions.
struct gpdVariables {
    int32_t xResolution = 0;  // of graphics and of text
    int32_t yResolution = 0;
    int32_t copies = 1;  // the printer is never asked for more
    int32_t pageNumber = 0;
    int32_t paperWidth = 0;  // in master units
    int32_t paperLength = 0;
};

// The value of an expression, in 32 bits that wrap: numbers, variables, + - * / mod, parentheses,
// max(a, b), min(a, b) and max_repeat(a). Division truncates; by 0 it gives 0, as do unknown
// variables and every malformed expression.
int32_t gpdExprEval(std::string_view expression, const gpdVariables& variables) noexcept;

// False when parentheses are nested deeper than an expression's may be.
bool gpdExprNestingFits(std::string_view expression) noexcept;
