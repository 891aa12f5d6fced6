// A command is quoted text, in which <1B 26> stands for bytes and a percent sign makes a quote, an
// angle bracket or another percent sign plain, with parameters between:
//
//     "<1B>&l" %d[1,99]{NumOfCopies} "X"
//
// A parameter is a percent sign, a format letter that a field width may precede, and an expression
// in braces. A range, which the value is brought into, may stand before or behind the format.
#include "descriptions/gpd/command.h"

#include "descriptions/gpd/values.h"
#include "foundation/numbers.h"
#include "foundation/parse.h"

namespace {

constexpr uint32_t kWidestField = 255;

struct Range {
    int32_t lowest = cmnIntMin;
    int32_t highest = cmnIntMax;
};

// Takes "[lowest,highest]", if the text begins with a bracket; false when that is malformed.
bool takeRange(std::string_view& text, Range& range) {
    if (!cfgTake(text, "["))
        return true;
    const std::optional<int32_t> lowest = cfgGPD::parseNumber(cfgTakeUntil(text, ','));
    const std::optional<int32_t> highest = cfgGPD::parseNumber(cfgTakeUntil(text, ']'));
    if (lowest && highest)
        range = {*lowest, *highest};
    return lowest && highest;
}

// False for an unknown format.
bool appendValue(cmnStringA& out, char format, uint32_t width, int32_t value) {
    const uint32_t magnitude = value < 0 ? -uint32_t(value) : uint32_t(value);
    const char* const minus = value < 0 ? "-" : "";
    const auto bytes = [&](auto... each) {
        (out.appendByte(uint8_t(each)), ...);
        return true;
    };
    switch (format) {
        case 'd':
            return out.appendFormat("%s%0*u", minus, width, magnitude);
        case 'D':
            return out.appendFormat("%s%0*u", value > 0 ? "+" : minus, width, magnitude);
        case 'f':  // hundredths
            return out.appendFormat("%s%u.%02u", minus, magnitude / 100, magnitude % 100);
        case 'c':
            return bytes(value);
        case 'C':
            return bytes(uint32_t(value) + '0');
        case 'l':
            return bytes(value, value >> 8);
        case 'm':
            return bytes(value >> 8, value);
        case 'g': {  // groups of six bits, with the sign in the lowest bit
            const uint32_t n = magnitude * 2 + (value < 0);
            const auto group = [n](int shift) { return (n >> shift & 63) + 63; };
            return bytes((n >> 30) - 65, group(24), group(18), group(12), group(6), group(0));
        }
        case 'n':  // six bits and four
            return bytes((magnitude >> 4 & 63) + 64, (magnitude & 15) + (value > 1 ? 48 : 32));
        default:
            return false;
    }
}

bool appendParameter(cmnStringA& out, std::string_view text, const gpdVariables& variables) {
    Range range;
    if (!takeRange(text, range))
        return false;
    const std::string_view digits = cfgTakeWhile(text, cfgIsDigit);
    const uint32_t width = parseU32(digits);
    const std::string_view letter = cfgTakeWhile(text, cfgIsLetter);
    if (width > kWidestField || !takeRange(text, range) || !cfgTake(text, "{") ||
        !text.ends_with('}'))
        return false;
    // Only decimal numbers have a width.
    const char format = !digits.empty() && letter != "D" ? 'd' : letter.size() == 1 ? letter[0] : 0;
    const int32_t value = cfgGPD::Command::ExprEval(text, variables);
    return appendValue(out, format, width, std::min(std::max(value, range.lowest), range.highest));
}

// Takes what follows an opening angle bracket. A digit without a partner is dropped.
void takeHexadecimal(std::string_view& text, cmnStringA& bytes) {
    int high = -1;
    for (const char c : cfgTakeUntil(text, '>')) {
        if (const int digit = cfgHexDigit(c); digit >= 0) {
            if (high >= 0)
                bytes.appendByte(uint8_t(high << 4 | digit));
            high = high < 0 ? digit : -1;
        }
    }
}

// Takes plain bytes, which it appends, and the parameter behind them, which it answers without its
// percent sign; empty when the text ends first.
std::string_view takeSegment(std::string_view& text, cmnStringA& bytes) {
    const auto isPlain = [](char c) { return c != '"' && c != '<' && c != '%'; };
    while (!text.empty()) {
        bytes.append(cfgTakeWhile(text, isPlain));
        if (cfgTake(text, "<")) {
            takeHexadecimal(text, bytes);
        } else if (!cfgTake(text, "%")) {
            cfgTake(text, "\"");
        } else if (!text.empty() && !isPlain(text[0])) {
            bytes.appendChar(text[0]);
            text.remove_prefix(1);
        } else {
            const std::string_view parameter =
                text.substr(0, std::min(text.find('}'), text.size()) + 1);
            text.remove_prefix(parameter.size());
            return parameter;
        }
    }
    return {};
}

}  // namespace

std::optional<cfgGPD::Command::Index> cfgGPD::Command::cmdFind(std::string_view name) {
    static constexpr std::string_view names[] = {"CmdCopies",   "CmdEndDoc",   "CmdEndJob",
                                                 "CmdEndPage",  "CmdSelect",   "CmdSleepTimeOut",
                                                 "CmdStartDoc", "CmdStartJob", "CmdStartPage"};
    const auto found = std::find(std::begin(names), std::end(names), name);
    return found == std::end(names) ? std::nullopt : std::optional(Index(found - names));
}

bool cfgGPD::Command::textSet(std::string_view value) {
    const bool begins = value.starts_with('"') || value.starts_with('%');
    const bool ends = value.size() >= 2 && (value.ends_with('"') || value.ends_with('}'));
    if (!value.empty() && !(begins && ends))
        return false;
    cmnStringA bytes;
    for (std::string_view rest = value; !rest.empty(); bytes.clear())
        if (!exprNestingFits(takeSegment(rest, bytes)))
            return false;
    text_ = value;
    return true;
}

// SECTION.number
bool cfgGPD::Command::orderSet(std::string_view value) {
    static constexpr struct {
        std::string_view name;
        gpdSection section;
    } sections[] = {{"DOC_FINISH", gpdDocFinish},   {"DOC_SETUP", gpdDocSetup},
                    {"JOB_FINISH", gpdJobFinish},   {"JOB_SETUP", gpdJobSetup},
                    {"PAGE_FINISH", gpdPageFinish}, {"PAGE_SETUP", gpdPageSetup}};
    const std::optional<size_t> found = gpdAbbreviated(sections, cfgTakeUntil(value, '.'));
    const std::optional<int32_t> order = cfgGPD::parseNumber(value);
    if (!found || !order)
        return false;
    section_ = sections[*found].section;
    order_ = *order;
    return true;
}

void cfgGPD::Command::emit(cmnStringA& out, const gpdVariables& variables) const {
    const uint32_t start = out.length();
    for (std::string_view rest = text_ ? std::string_view(*text_) : ""; !rest.empty();) {
        const std::string_view parameter = takeSegment(rest, out);
        if (!parameter.empty() && !appendParameter(out, parameter, variables))
            return out.truncate(start);
    }
}
