/*
 * Walks through a DICT entry by entry: each call of next gathers operands as doubles until it
 * meets an operator, and the position carries over to the following call. In a multiple-master
 * font, operands may also come from a design program that sits between the numbers. The accessors
 * of the operands then turn the doubles into rounded shorts, offsets or running sums.
 */
#include "fonts/postscript/dict.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
#include "fonts/postscript/font.h"
#include "fonts/postscript/masters.h"

// A DICT is a row of entries, operands before their operator. Numbers take 1, 2, 3 or 5 bytes; real
// ones are written in decimal, a digit in each half byte.

// Of a DICT. None comes near it.
constexpr std::uint64_t mostBytes = 0xFFFF;

FzenCffDict::FzenCffDict(FzenContext& context, FzenPsFont& font, const FzenPsBytes& dict)
    : context(context), font(font), dict(dict.part(0, std::min(dict.size, mostBytes))) {
    // The member, not the parameter of the same name: only the bytes kept after the cut are
    // charged.
    context.meter.add(this->dict.size * fzenCost::dictByte);
}

std::int32_t FzenCffOperands::rounded(std::int32_t i) const {
    return fzenRoundToShort((*this)[i]);
}

std::uint64_t FzenCffOperands::offset(std::int32_t i, std::uint16_t error) const {
    const double value = (*this)[i];
    // Written as a negated range so that NaN fails too; the cast below would be undefined for it.
    if (!(value >= 0 && value <= 0xFFFFFFFF))
        throw FzenFailure{error};
    return static_cast<std::uint64_t>(value);
}

std::int32_t FzenCffOperands::deltas(std::int32_t* result, std::int32_t size) const {
    double value = 0;
    const std::int32_t taken = std::min(count, size);
    // Stored 10, 5, -3 gives 10, 15, 12. The sum itself stays unrounded, so that rounding errors
    // do not add up.
    for (std::int32_t i = 0; i < taken; ++i) {
        value += values[i];
        result[i] = fzenRoundToShort(value);
    }
    return taken;
}

double FzenCffDict::readReal() {
    static constexpr char digits[] = "0123456789.EE -";
    char text[64];
    char* end = text;
    const auto add = [&](char c) {
        if (end == std::end(text))
            throw FzenFailure{fzenPsErrorOutside};
        *end++ = c;
    };
    for (bool atEnd = false; !atEnd;) {
        const std::uint8_t pair = dict.u8(position++);
        for (const int half : {pair >> 4, pair & 15}) {
            if (half == 15) {
                atEnd = true;
                break;
            }
            add(digits[half]);
            // Half byte 12 stands for two characters: 5C 3F becomes 5E-3, which is 0.005.
            if (half == 12)
                add('-');
        }
    }
    double value = 0;
    // Ignores the locale, so the decimal separator is a point everywhere. Text without a number
    // leaves the 0.
    std::from_chars(text, end, value);
    return value;
}

double FzenCffDict::readNumber(std::uint8_t first) {
    if (first == 28)
        return static_cast<std::int16_t>(dict.u16((position += 2) - 2));
    if (first == 29)
        return static_cast<std::int32_t>(fzenBig32(dict.at((position += 4) - 4, 4)));
    if (first == 30)
        return readReal();
    if (first <= 246)
        return first - 139;
    const int second = dict.u8(position++);
    // Goes on where single bytes stop, at 107 and -107: 247 0 is 108, 250 255 is 1131, 251 0 is
    // -108.
    return first <= 250 ? (first - 247) * 256 + second + 108 : -(first - 251) * 256 - second - 108;
}

void FzenCffDict::runProgram(FzenCffOperands& operands) {
    position += fzenCffRunProgram(context, font, dict.from(position), operands);
}

int FzenCffDict::next(FzenCffOperands& operands) {
    operands.count = 0;
    while (position < dict.size) {
        const std::uint8_t byte = dict.u8(position++);
        if (byte == 12)
            return cffEscape + dict.u8(position++);
        if (byte == 31 && font.masters.count) {
            runProgram(operands);
        } else if (byte < 28 || byte == 31 || byte == 255) {
            return byte;
        } else {
            if (operands.count == static_cast<std::int32_t>(std::size(operands.values)))
                throw FzenFailure{fzenPsErrorOperands};
            operands.values[operands.count++] = readNumber(byte);
        }
    }
    // Operands that no operator follows end here, too; they are still in `operands`, but belong to
    // no entry.
    return -1;
}
