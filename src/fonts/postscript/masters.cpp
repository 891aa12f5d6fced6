/*
 * Turns the design values asked of a multiple-master font into weights of its masters, held as
 * 16.16 fractions. For Type 1 the weights are worked out here, by placing each value on its axis
 * and multiplying along the axes. For CFF they come from two charstring programs that work on
 * font.masters, and the result is checked before it is accepted. Both ways first copy the selected
 * request into masters.requested. Bad input ends in a thrown FzenFailure, by which time masters
 * may be partly changed.
 */
#include "fonts/postscript/masters.h"

#include <algorithm>
#include <iterator>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
#include "fonts/postscript/cff.h"
#include "fonts/postscript/dict.h"
#include "fonts/postscript/type2_charstring.h"

namespace {

// CFF gives the string numbers 0 to 390 to predefined strings, so number 391 is element 0 of the
// font's own strings.
constexpr std::uint32_t standardStrings = 391;

// Weights must add up to 65536, give or take one for rounding, while places on the axes may reach
// 2.0. The sum has 64 bits because it is taken before the single weights are checked.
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

// Keeps the design values of the selected request; false when it asks for none.
bool takeRequest(const FzenContext& context, FzenPsMasters& masters) {
    // The copy is made even when the answer is false. A first value of 0xFFFF, or four zeros, asks
    // for nothing.
    const std::uint16_t(&asked)[4] = context.selected.designValues;
    std::ranges::copy(asked, masters.requested);
    return asked[0] != 0xFFFF && std::ranges::any_of(asked, [](std::uint16_t v) { return v; });
}

// Where a design value lies on its axis, 0 to 1. `map` begins with the axis' part, pairs of a
// design value and its place from 0 to 1, and is moved behind it.
double normalized(std::span<const double>& map, double value) {
    // An axis' part has to start at place 0 and ends at the first place that is exactly 1. Running
    // out of numbers before that is an error.
    if (map.size() < 2 || map[1] != 0)
        throw FzenFailure{fzenPsErrorDesignMap};
    if (value < map[0])
        throw FzenFailure{fzenPsErrorDesignValue};
    double place = 0;
    for (; map[1] != 1; map = map.subspan(2)) {
        if (map.size() < 4)
            throw FzenFailure{fzenPsErrorDesignMap};
        // With the pairs 200 0, 600 0.5 and 1000 1, a value of 700 first gets 0.5, then 0.5 + 0.5
        // * 100 / 400 = 0.625. Above 1000 it keeps 1. The division is reached only with map[0] <=
        // value < map[2], so the divisor is above zero.
        if (value >= map[2])
            place = map[3];
        else if (value >= map[0])
            place = map[1] + (map[3] - map[1]) * (value - map[0]) / (map[2] - map[0]);
    }
    // The pair with place 1 goes too, which leaves the next axis' part in front.
    map = map.subspan(2);
    return place;
}

// A program stands among the font's strings.
void fzenCffRunDesignProgram(FzenContext& context, FzenPsFont& font, std::int32_t string,
                             FzenT2Operands& operands) {
    if (string < static_cast<std::int32_t>(standardStrings))
        throw FzenFailure{fzenPsErrorDesign};
    // Only the stack is emptied. Whatever else the operands hold passes from the first design
    // program to the second.
    operands.stack.count = 0;
    const auto element = static_cast<std::uint32_t>(string) - standardStrings;
    fzenT2Compute(context, font, fzenCffIndexGet(font.strings, element), operands, font.masters);
}

}  // namespace

void fzenPsMmWeightVector(const FzenContext& context, FzenPsMasters& masters,
                          std::span<const double> map, std::span<const double> positions) {
    if (!takeRequest(context, masters) || masters.axes == 0)
        return;
    const bool hasMap = !map.empty();
    // Room for four axes: masters.axes must not be above 4 on entry.
    double places[4];
    for (std::int32_t axis = 0; axis < masters.axes; ++axis) {
        const double value = masters.requested[axis];
        places[axis] = hasMap ? normalized(map, value) : std::min(value / 1000, 1.0);
    }
    if (positions.empty())
        return;
    if (std::ssize(positions) < masters.count * masters.axes)
        throw FzenFailure{fzenPsErrorDesignMap};
    const double* position = positions.data();
    for (std::int32_t master = 0; master < masters.count; ++master) {
        double weight = 1;
        for (std::int32_t axis = 0; axis < masters.axes; ++axis, ++position) {
            if (*position != 0 && *position != 1)
                throw FzenFailure{fzenPsErrorDesignMap};
            // With places 0.25 and 0.5, a master at position 1 0 weighs 0.25 * (1 - 0.5) = 0.125,
            // stored as 8192.
            weight *= *position == 1 ? places[axis] : 1 - places[axis];
        }
        masters.weights[master] = fzenRoundToLong(weight * 65536);
    }
}

void fzenCffMmDesign(FzenContext& context, FzenPsFont& font, const FzenCffOperands& operands) {
    FzenPsMasters& masters = font.masters;
    masters.count = operands.rounded(0);
    // Seven operands make three axes: the number of masters, three design values, one operand that
    // is not read here, and the strings of the two programs.
    masters.axes = operands.count - 4;
    if (masters.count < 1 || masters.count > 16 || masters.axes < 1 || masters.axes > 4)
        throw FzenFailure{fzenPsErrorDesign};

    const bool isAsked = takeRequest(context, masters);
    const std::uint16_t* const asked = masters.requested;
    // The request goes first. If its result is not sensible, the font's own values get their turn,
    // and only when these fail as well is the design refused.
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
    FzenT2Operands state{};
    FzenPsStack& stack = state.stack;
    // The program finds the operands on its stack as 16.16 numbers, 1.5 as 98304, and what it
    // leaves there replaces them.
    stack.count = operands.count;
    for (std::int32_t i = 0; i < operands.count; ++i)
        stack.values[i] = fzenRoundToLong(operands.values[i] * 65536);
    const std::uint64_t taken = fzenT2Compute(context, font, program, state, font.masters);
    // The program may leave more numbers than a DICT entry can hold; those beyond the room are
    // dropped from the top.
    operands.count = std::min(stack.count, static_cast<std::int32_t>(std::size(operands.values)));
    for (std::int32_t i = 0; i < operands.count; ++i)
        operands.values[i] = stack.values[i] / 65536.0;
    return taken;
}
