#include "fonts/postscript/masters.h"

#include <algorithm>
#include <iterator>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
#include "fonts/postscript/cff.h"
#include "fonts/postscript/dict.h"
#include "fonts/postscript/type2_charstring.h"

namespace {

constexpr std::uint32_t standardStrings = 391;

bool isSensible(const FzenPsMasters& masters) {
    const auto isWithin = [](const std::int32_t* values, std::int32_t count, std::int32_t limit) {
        return std::all_of(values, values + count,
                           [limit](std::int32_t v) { return v >= 0 && v <= limit; });
    };
    std::int64_t sum = 0;
    for (std::int32_t i = 0; i < masters.count; ++i)
        sum += masters.weights[i];
    return isWithin(masters.normalized, masters.axes, 0x20000) &&
           isWithin(masters.weights, masters.count, 0x10000) && sum >= 65535 && sum <= 65537;
}

// A program stands among the font's strings.
void fzenCffRunDesignProgram(FzenContext& context, FzenPsFont& font, std::int32_t string,
                             FzenT2Operands& operands) {
    if (string < static_cast<std::int32_t>(standardStrings))
        throw FzenFailure{fzenPsErrorDesign};
    operands.count = 0;
    const auto element = static_cast<std::uint32_t>(string) - standardStrings;
    fzenT2Compute(context, font, fzenCffIndexGet(font.strings, element), operands, font.masters);
}

}  // namespace

void fzenCffMmDesign(FzenContext& context, FzenPsFont& font, const FzenCffOperands& operands) {
    FzenPsMasters& masters = font.masters;
    masters.count = operands.rounded(0);
    masters.axes = operands.count - 4;
    if (masters.count < 1 || masters.count > 16 || masters.axes < 1 || masters.axes > 4)
        throw FzenFailure{fzenPsErrorDesign};

    const std::uint16_t(&asked)[4] = context.selected.designValues;
    std::copy(std::begin(asked), std::end(asked), masters.requested);
    const bool isAsked = asked[0] != 0xFFFF && std::any_of(std::begin(asked), std::end(asked),
                                                           [](std::uint16_t v) { return v; });
    for (const bool fromRequest : {true, false}) {
        if (fromRequest && !isAsked)
            continue;
        for (std::int32_t i = 0; i < masters.axes; ++i)
            masters.user[i] = fzenRoundToLong((fromRequest ? asked[i] : operands[1 + i]) * 65536);
        FzenT2Operands program{};
        fzenCffRunDesignProgram(context, font, operands.rounded(operands.count - 2), program);
        fzenCffRunDesignProgram(context, font, operands.rounded(operands.count - 1), program);
        if (isSensible(masters))
            return;
    }
    throw FzenFailure{fzenPsErrorDesign};
}

std::uint64_t fzenCffRunProgram(FzenContext& context, FzenPsFont& font, const FzenPsBytes& program,
                                FzenCffOperands& operands) {
    FzenT2Operands stack{};
    stack.count = operands.count;
    for (std::int32_t i = 0; i < operands.count; ++i)
        stack.values[i] = fzenRoundToLong(operands.values[i] * 65536);
    const std::uint64_t taken = fzenT2Compute(context, font, program, stack, font.masters);
    operands.count = std::min(stack.count, static_cast<std::int32_t>(std::size(operands.values)));
    for (std::int32_t i = 0; i < operands.count; ++i)
        operands.values[i] = stack.values[i] / 65536.0;
    return taken;
}
