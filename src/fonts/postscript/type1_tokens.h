#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "fonts/core/meter.h"
#include "fonts/postscript/bytes.h"

// Splits the text of a Type 1 font program into PostScript tokens.

struct FzenT1Token {
    enum Type : std::uint8_t {
        end,        // of the text
        malformed,  // also what closes without having been opened
        integer,
        real,
        string,
        name,  // literal, without its slash, or executable
        open,  // [ or {
        close,
    };

    Type type;
    std::string_view
        text;      // a name's lies in the program; a string's is valid until the next token
    double value;  // of a number

    bool isEnd() const { return type == end || type == malformed; }
    bool isNumber() const { return type == integer || type == real; }
    bool is(std::string_view key) const { return type == name && text == key; }
};

// The numbers of an array or procedure, and of those within it.
struct FzenT1Numbers {
    double values[192];
    std::int32_t count;
    bool isNested;

    std::span<const double> all() const { return {values, static_cast<std::size_t>(count)}; }
};

class FzenT1Tokens {
  public:
    FzenT1Tokens(FzenMeter& meter, const FzenPsBytes& text) : meter(meter), text(text) {}

    // A name or number takes one byte of white space with it.
    FzenT1Token fzenT1Token();

    // True inside braces, where a name is no key but a word of some procedure.
    bool isInProcedure() const { return depth > 0; }

    // Reads up to and with the name; false when the text ends before it.
    bool fzenT1SeekKey(std::string_view key);

    // The next token as an integer of 0 to `most`; fails with the error when it is none.
    std::uint32_t count(std::uint16_t error, std::uint32_t most = 0x7FFFFFFF);

    // The array that begins with the token just read. Fails with `error` when it is none or too
    // long, and with `nestedError` when there is anything but numbers in nested arrays. A plain
    // array ends at whatever is no number.
    FzenT1Numbers numbers(const FzenT1Token& first, std::uint16_t error, std::uint16_t nestedError);

    // Takes bytes as they stand; fails with the error when there are not so many.
    FzenPsBytes binary(std::uint64_t length, std::uint16_t error);

    FzenPsBytes rest() const { return text.from(position); }

  private:
    FzenMeter& meter;
    FzenPsBytes text;
    std::uint64_t position = 0;
    std::uint64_t depth = 0;
    char buffer[1024];

    int peek() const { return position < text.size ? text.data[position] : -1; }
    int nextByte() { return position < text.size ? text.data[position++] : -1; }
    void skipSpace();
    std::string_view word();
    int escaped();
    FzenT1Token read();
    FzenT1Token string();
    FzenT1Token hexString();
};

// The value of a digit of any base up to 36; 36 for other bytes.
constexpr int fzenT1Digit(int byte) {
    if (byte >= '0' && byte <= '9')
        return byte - '0';
    const int letter = byte | 0x20;
    return letter >= 'a' && letter <= 'z' ? letter - 'a' + 10 : 36;
}
