/*
 * Cuts a Type 1 program into tokens and reads counts, number arrays and raw bytes out of it.
 * Everything moves one shared position forward: fzenT1Token skips white space and comments, lets
 * read() choose the kind of token from its first byte, then charges the meter for the bytes
 * passed. Seeking a key, count() and numbers() build on fzenT1Token, while binary() takes bytes
 * straight from the position, so it must directly follow the token before the data. Strings are
 * decoded into one buffer, which the next string overwrites.
 */
#include "fonts/postscript/type1_tokens.h"

#include <charconv>
#include <iterator>
#include <optional>

// Tokens end at white space and at the bytes that begin other tokens. Whatever is not punctuation
// and cannot be read as a number is a name.

namespace {

using Token = FzenT1Token;

constexpr Token malformed{Token::malformed, {}, 0};

bool isLineEnd(int byte) {
    return byte == '\n' || byte == '\r';
}

bool isSpace(int byte) {
    return byte == ' ' || byte == '\t' || byte == 0 || byte == 4 || byte == 26 || isLineEnd(byte);
}

bool isRegular(int byte) {
    constexpr std::string_view delimiters = "%/()[]{}<>";
    return byte >= 0 && !isSpace(byte) &&
           delimiters.find(static_cast<char>(byte)) == delimiters.npos;
}

// Modulo 2^32.
std::optional<std::uint32_t> digitsOf(std::string_view text, std::uint32_t base) {
    // Unsigned, so that too many digits wrap instead of overflowing: 4294967295 comes out of
    // fzenT1ParseInt as -1.
    std::uint32_t value = 0;
    for (const char c : text) {
        const auto digit = static_cast<std::uint32_t>(fzenT1Digit(c));
        if (digit >= base)
            return std::nullopt;
        value = value * base + digit;
    }
    return text.empty() ? std::nullopt : std::optional(value);
}

// Decimal digits, or a base and its digits as in 16#FF.
std::optional<std::int32_t> fzenT1ParseInt(std::string_view text) {
    const bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+'))
        text.remove_prefix(1);
    std::uint32_t base = 10;
    if (const std::size_t mark = text.find('#'); mark != text.npos) {
        // A base that is empty or not decimal becomes 0, which the range test below refuses, so
        // #FF ends up as a name.
        base = digitsOf(text.substr(0, mark), 10).value_or(0);
        text.remove_prefix(mark + 1);
    }
    const auto value = base >= 2 && base <= 36 ? digitsOf(text, base) : std::nullopt;
    if (!value)
        return std::nullopt;
    // Negating while still unsigned lets -2147483648 through without overflow.
    return static_cast<std::int32_t>(isNegative ? 0 - *value : *value);
}

std::optional<double> parseReal(std::string_view text) {
    // Keeps out words such as inf and nan, which from_chars would read as numbers.
    if (text.find_first_not_of("0123456789.eE+-") != text.npos)
        return std::nullopt;
    const char* const end = text.data() + text.size();
    double value = 0;
    // from_chars accepts no plus sign, so it is stepped over.
    const auto [stop, error] = std::from_chars(text.data() + text.starts_with('+'), end, value);
    // The whole word must be used up, so 1.5.2 is a name. A number out of range still counts as a
    // real, with value left at 0.
    return stop == end && error != std::errc::invalid_argument ? std::optional(value)
                                                               : std::nullopt;
}

// Integers go first, since parseReal would accept 12 as well.
Token numberOrName(std::string_view text) {
    if (const auto integer = fzenT1ParseInt(text))
        return {Token::integer, text, static_cast<double>(*integer)};
    if (const auto real = parseReal(text))
        return {Token::real, text, *real};
    return {Token::name, text, 0};
}

}  // namespace

// And comments.
void FzenT1Tokens::skipSpace() {
    for (bool isComment = false; peek() >= 0; ++position) {
        // The line end that closes a comment is itself white space, so the same pass skips it.
        isComment = peek() == '%' || (isComment && !isLineEnd(peek()));
        if (!isComment && !isSpace(peek()))
            return;
    }
}

std::string_view FzenT1Tokens::word() {
    const std::uint64_t start = position;
    while (isRegular(peek()))
        ++position;
    const std::string_view result(reinterpret_cast<const char*>(text.data) + start,
                                  position - start);
    // No more than one byte, because binary data may follow at once and begin with a byte that
    // looks like white space.
    position += isSpace(peek());
    return result;
}

// What follows a backslash; -1 when it stands for nothing.
int FzenT1Tokens::escaped() {
    constexpr std::string_view letters = "nrtbf", meanings = "\n\r\t\b\f";
    if (fzenT1Digit(peek()) < 8) {
        int value = 0;
        // One to three octal digits: \053 gives 43, and \777, which is 511, keeps its low byte,
        // 255.
        for (int i = 0; i < 3 && fzenT1Digit(peek()) < 8; ++i)
            value = 8 * value + fzenT1Digit(nextByte());
        return value & 0xFF;
    }
    const int byte = nextByte();
    const std::size_t letter = letters.find(static_cast<char>(byte));
    return letter != letters.npos ? meanings[letter] : byte == '\n' ? -1 : byte;
}

FzenT1Token FzenT1Tokens::string() {
    std::size_t length = 0;
    // A full buffer stops the loop even when the closing parenthesis comes next, so the longest
    // string has 1023 bytes.
    for (int open = 1; peek() >= 0 && length < sizeof buffer;) {
        int byte = nextByte();
        // Balanced inner parentheses stay in the string. Escaped ones are not counted, as
        // escaped() reads them past this line.
        open += (byte == '(') - (byte == ')');
        if (open == 0)
            return {Token::string, {buffer, length}, 0};
        if (byte == '\\')
            byte = escaped();
        if (byte >= 0)
            buffer[length++] = static_cast<char>(byte);
    }
    return malformed;
}

FzenT1Token FzenT1Tokens::hexString() {
    std::size_t digits = 0;
    for (int byte; (byte = nextByte()) != '>';) {
        if (isSpace(byte))
            continue;
        const int digit = fzenT1Digit(byte);
        // The end of the text reads as -1, which is no digit, so an unclosed string fails here
        // too.
        if (digit >= 16 || digits == 2 * sizeof buffer)
            return malformed;
        char& pair = buffer[digits / 2];
        // The first digit of a pair overwrites what an earlier string left there; the second is
        // added to it. <4A7> gives the bytes 4A and 70.
        pair = static_cast<char>(digits++ % 2 ? pair | digit : digit << 4);
    }
    return {Token::string, {buffer, (digits + 1) / 2}, 0};
}

FzenT1Token FzenT1Tokens::fzenT1Token() {
    const std::uint64_t before = position;
    skipSpace();
    const std::uint64_t start = position;
    const FzenT1Token token = read();
    meter.add((start - before) * fzenCost::skippedByte + fzenCost::token +
              (position - start) * fzenCost::textByte);
    return token;
}

FzenT1Token FzenT1Tokens::read() {
    if (isRegular(peek()))
        return numberOrName(word());
    switch (nextByte()) {
        case -1:
            return {Token::end, {}, 0};
        case '/':
            position += peek() == '/';
            return {Token::name, word(), 0};
        case '(':
            return string();
        case '<':
            return hexString();
        case '{':
            ++depth;
            [[fallthrough]];
        case '[':
            return {Token::open, {}, 0};
        case '}':
            // Only braces are counted, and this test keeps depth from wrapping below zero.
            if (depth == 0)
                return malformed;
            --depth;
            [[fallthrough]];
        case ']':
            return {Token::close, {}, 0};
        default:
            return malformed;
    }
}

bool FzenT1Tokens::fzenT1SeekKey(std::string_view key) {
    // isEnd() also holds for malformed tokens, so the search gives up at the first of them.
    for (Token token; !(token = fzenT1Token()).isEnd();)
        if (token.is(key))
            return true;
    return false;
}

std::uint32_t FzenT1Tokens::count(std::uint16_t error, std::uint32_t most) {
    const Token token = fzenT1Token();
    // A real is refused even when it is whole: 3 passes, 3.0 fails.
    if (token.type != Token::integer || token.value < 0 || token.value > most)
        throw FzenFailure{error};
    return static_cast<std::uint32_t>(token.value);
}

FzenT1Numbers FzenT1Tokens::numbers(const FzenT1Token& first, std::uint16_t error,
                                    std::uint16_t nestedError) {
    if (first.type != Token::open)
        throw FzenFailure{error};
    FzenT1Numbers result{};
    for (std::uint64_t open = 1; open > 0;) {
        const Token token = fzenT1Token();
        if (token.isNumber()) {
            if (result.count == std::ssize(result.values))
                throw FzenFailure{error};
            result.values[result.count++] = token.value;
        } else if (token.type == Token::open) {
            result.isNested = true;
            ++open;
        } else if (token.type == Token::close || !result.isNested) {
            // A plain array ends here even at a name or at the end of the text, and that token is
            // used up. After an inner array only closing tokens count: [1 [2 3] 4] comes here
            // twice and yields four values.
            --open;
        } else {
            throw FzenFailure{nestedError};
        }
    }
    return result;
}

FzenPsBytes FzenT1Tokens::binary(std::uint64_t length, std::uint16_t error) {
    if (!text.has(position, length))
        throw FzenFailure{error};
    position += length;
    return text.part(position - length, length);
}
