/*
 * Turns the text of an attribute into a typed value. Value::parse() picks a parser by type; each
 * parser answers nothing for malformed text, and assign() stores a result only when there is one.
 * Pairs and resource lists are taken apart here and their numbers go through parseNumber(), so its
 * rules on signs, hexadecimal and "*" hold inside them too.
 */
#include "descriptions/gpd/values.h"

#include "foundation/numbers.h"

namespace {

using Value = cfgGPD::Value;

// On failure the value keeps what it held before.
template <class T>
bool assign(Value& value, std::optional<T> parsed) {
    if (parsed)
        value.data = std::move(*parsed);
    return parsed.has_value();
}

// Takes a word in any letter case.
bool takeNoCase(std::string_view& text, std::string_view word) {
    // A text shorter than the word fails the comparison, and nothing is taken. On a match the
    // text's own spelling is taken, since cfgTake() gets that rather than the word.
    return cmnEqualNoCase(text.substr(0, word.size()), word) &&
           cfgTake(text, text.substr(0, word.size()));
}

// What stands in the parentheses of "WORD(...)".
std::optional<std::string_view> argumentsOf(std::string_view word, std::string_view text) {
    if (!takeNoCase(text, word))
        return std::nullopt;
    cfgTakeUntil(text, '(');
    if (text.find(')') == text.npos)
        return std::nullopt;
    return cfgTakeUntil(text, ')');
}

std::optional<cfgText> symbolOf(std::string_view text) {
    // Only printable ASCII and spaces pass. Empty text passes too.
    if (std::any_of(text.begin(), text.end(), [](uint8_t c) { return c < ' ' || c > '~'; }))
        return std::nullopt;
    return cfgText(text);
}

// An undefined macro leaves no text at all.
std::optional<cfgText> stringOf(std::string_view text) {
    if (text.empty())
        return cfgText();
    // The opening quote is taken first, so a lone quote is refused, while two quotes give an empty
    // string. Quotes further inside are kept.
    if (!cfgTake(text, "\"") || !text.ends_with('"'))
        return std::nullopt;
    return cfgText(text.substr(0, text.size() - 1));
}

std::optional<bool> booleanOf(std::string_view text) {
    if (cmnEqualNoCase(text, "TRUE"))
        return true;
    return cmnEqualNoCase(text, "FALSE") ? std::optional(false) : std::nullopt;
}

std::optional<gpdPair> pairOf(std::string_view text) {
    // Text that is no PAIR becomes empty here, which parseNumber() refuses. A third number is
    // refused as well, because its comma stays in the text for y.
    std::string_view numbers = argumentsOf("PAIR", text).value_or("");
    const std::optional<int32_t> x = cfgGPD::parseNumber(cfgTakeUntil(numbers, ','));
    const std::optional<int32_t> y = cfgGPD::parseNumber(numbers);
    return x && y ? std::optional(gpdPair{*x, *y}) : std::nullopt;
}

std::optional<gpdResourceId> resourceIdOf(std::string_view text) {
    std::string_view library;
    // "RESDLL.abc.12" gives library "abc" and number 12. Without the prefix the library stays
    // empty; with the prefix it must not be.
    if (takeNoCase(text, "RESDLL.") && (library = cfgTakeUntil(text, '.')).empty())
        return std::nullopt;
    const std::optional<int32_t> number = cfgGPD::parseNumber(text);
    return number ? std::optional(gpdResourceId{cfgText(library), *number}) : std::nullopt;
}

// The last element may be anything, so that a list can be empty or end with a comma.
std::optional<gpdResourceIds> listOf(std::string_view text) {
    std::optional<std::string_view> elements = argumentsOf("LIST", text);
    for (gpdResourceIds list; elements && list.size() < Value::maxElements;) {
        // Has to be asked before the element is taken, as that removes the comma. "LIST(1,2,)"
        // gives 1 and 2, but "LIST(1,,2)" is refused, because the bad element is not the last.
        const bool isLast = elements->find(',') == elements->npos;
        const std::optional<gpdResourceId> id = resourceIdOf(cfgTakeUntil(*elements, ','));
        if (id)
            list.push_back(*id);
        if (isLast)
            return list;
        if (!id)
            break;
    }
    return std::nullopt;
}

}  // namespace

std::optional<int32_t> cfgGPD::parseNumber(std::string_view text) {
    text = cmnTrim(text);
    const bool negative = cfgTake(text, "-");
    if (!negative)
        cfgTake(text, "+");
    // Stands both for "*" and for numbers out of range; with a minus sign it is the least value
    // instead.
    const int32_t largest = negative ? cmnIntMin : cmnIntMax;
    if (text == "*")
        return largest;
    const int base = takeNoCase(text, "0x") ? 16 : 10;
    // Hexadecimal may use all 32 bits, so 0xFFFFFFFF becomes -1, whereas decimal 2147483648 is cut
    // to the largest value.
    const uint64_t limit = base == 16 ? UINT32_MAX : INT32_MAX;
    if (text.empty())
        return std::nullopt;
    uint64_t magnitude = 0;
    for (const char c : text) {
        const int digit = cfgHexDigit(c);
        if (digit < 0 || digit >= base)
            return std::nullopt;
        // Stopping at one above the limit keeps any length of digits from overflowing, while the
        // remaining characters are still checked.
        magnitude = std::min(magnitude * base + digit, limit + 1);
    }
    return magnitude > limit ? largest : int32_t(negative ? -magnitude : magnitude);
}

bool cfgGPD::Value::parse(Type type, std::string_view text) {
    switch (type) {
        case Symbol:
            return assign(*this, symbolOf(text));
        case String:
            return assign(*this, stringOf(text));
        case Number:
            return assign(*this, cfgGPD::parseNumber(text));
        case Boolean:
            return assign(*this, booleanOf(text));
        case Pair:
            return assign(*this, pairOf(text));
        case ResourceIds:
            return assign(*this, listOf(text));
    }
    return false;
}
