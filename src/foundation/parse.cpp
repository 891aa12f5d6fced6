// The integer scanner works on units of either width. Reals go through std::from_chars, which
// knows no locale; wide text is first narrowed, as far as it can belong to a number.

#include "foundation/parse.h"

#include <charconv>
#include <limits>
#include <string>

#include "foundation/text.h"

namespace {

struct Scanned {
    uint64_t magnitude = 0;  // 2^32 when it is too large for 32 bits
    bool negative = false;
    // Units from the start of the text to the end of the digits, with leading space and sign. 0
    // means that no digit was found.
    size_t used = 0;
};

template <class Unit>
int digitOf(Unit c) {
    if (c >= '0' && c <= '9')
        return c - '0';
    if (c >= 'a' && c <= 'z')
        return c - 'a' + 10;
    if (c >= 'A' && c <= 'Z')
        return c - 'A' + 10;
    // Above every base up to 36, so that the caller's one test against the base also stops at
    // characters that are no digits.
    return 99;
}

// Base 0 lets the prefix choose: "0x1F" is 31, "017" is 15, "17" is 17. Scanning stops at the
// first unit that is no digit of the base; judging the rest is left to the callers.
template <class Unit>
Scanned scanInteger(std::basic_string_view<Unit> text, int base) {
    Scanned result;
    size_t at = 0;
    while (at < text.size() && cmnIsSpace(text[at]))
        ++at;
    if (at < text.size() && (text[at] == '-' || text[at] == '+'))
        result.negative = text[at++] == '-';
    // The x counts only with a hexadecimal digit behind it. Otherwise "0xg" is the number 0 with
    // one unit used, and the x is left over. `| 32` turns X into x.
    const bool prefixed = at + 2 < text.size() && text[at] == '0' && (text[at + 1] | 32) == 'x' &&
                          digitOf(text[at + 2]) < 16;
    if (prefixed && (base == 0 || base == 16)) {
        at += 2;
        base = 16;
    } else if (base == 0) {
        // The leading 0 is not skipped, so that "0" alone still has a digit.
        base = at < text.size() && text[at] == '0' ? 8 : 10;
    }
    const size_t first = at;
    for (; at < text.size(); ++at) {
        const int digit = digitOf(text[at]);
        if (digit >= base)
            break;
        // At most 2^32 goes into the product, so 64 bits hold it for any base up to 36. Once too
        // large, the value stays at 2^32 while the remaining digits are still passed, and `used`
        // covers them all.
        result.magnitude = result.magnitude * base + digit;
        if (result.magnitude > UINT32_MAX)
            result.magnitude = uint64_t{1} << 32;
    }
    // A sign or space without digits uses nothing.
    if (at > first)
        result.used = at;
    return result;
}

// Too large a magnitude gives the maximum whatever its sign; otherwise a minus wraps modulo 2^32,
// so "-1" gives 4294967295.
uint32_t unsignedOf(const Scanned& number) {
    if (number.magnitude > UINT32_MAX)
        return UINT32_MAX;
    const uint32_t value = static_cast<uint32_t>(number.magnitude);
    return number.negative ? 0 - value : value;
}

int32_t signedOf(const Scanned& number) {
    // The negation is done in 64 bits, because 2^31 has no positive counterpart in int32_t:
    // "-2147483648" comes out exact, and anything below it saturates there.
    if (number.negative)
        return number.magnitude > uint64_t{1} << 31
                   ? INT32_MIN
                   : static_cast<int32_t>(-static_cast<int64_t>(number.magnitude));
    return number.magnitude > INT32_MAX ? INT32_MAX : static_cast<int32_t>(number.magnitude);
}

template <class Unit>
uint32_t readU32(std::basic_string_view<Unit> text, int base, size_t* used) {
    const Scanned number = scanInteger(text, base);
    if (used)
        *used = number.used;
    return unsignedOf(number);
}

template <class Unit>
int32_t readI32(std::basic_string_view<Unit> text, int base, size_t* used) {
    const Scanned number = scanInteger(text, base);
    if (used)
        *used = number.used;
    return signedOf(number);
}

// Where the number that starts at `at` ends at the latest. Numbers may follow each other without
// anything between them ("1-2.5.5"): looking further would make reading a list of them quadratic.
template <class Unit>
size_t endOfReal(std::basic_string_view<Unit> text, size_t at) {
    // Passes one unit if it is among those wanted, and tells whether it did.
    const auto skip = [&](auto... wanted) {
        const bool found = at < text.size() && ((text[at] == wanted) || ...);
        at += found;
        return found;
    };
    const auto skipDigits = [&] {
        while (at < text.size() && text[at] >= '0' && text[at] <= '9')
            ++at;
    };
    skip('-', '+');
    skipDigits();
    if (skip('.'))
        skipDigits();
    // An e without digits is included too, since this is only an upper limit: for "1em" it ends
    // after the e, and from_chars then takes just the 1.
    if (skip('e', 'E')) {
        skip('-', '+');
        skipDigits();
    }
    return at;
}

// What from_chars leaves open: beyond the range it says only that, not at which end.
double outOfRange(std::string_view number) {
    const size_t exponent = number.find_first_of("eE");
    // With an exponent its sign decides: "1e-400" becomes 0, "1e400" infinity. Without one, the
    // number is small if its first nonzero digit comes after the point. With no point `find` gives
    // npos, which no position exceeds, so a long row of digits is large.
    const bool small = exponent != std::string_view::npos
                           ? exponent + 1 < number.size() && number[exponent + 1] == '-'
                           : number.find_first_of("123456789") > number.find('.');
    return small ? 0.0 : std::numeric_limits<double>::infinity();
}

// `text` starts with the number's sign or digits. Returns the length used.
size_t realOf(std::string_view text, double& value) {
    size_t at = 0;
    // The sign is taken off here because from_chars accepts no plus. It is put back at the end, so
    // that "-1e400" gives minus infinity.
    const bool negative = !text.empty() && text[0] == '-';
    if (negative || (!text.empty() && text[0] == '+'))
        ++at;
    const char* first = text.data() + at;
    const char* last = text.data() + text.size();
    // A second sign, "inf" and "nan" are no numbers here.
    if (first == last || !(*first == '.' || (*first >= '0' && *first <= '9')))
        return 0;
    const std::from_chars_result result = std::from_chars(first, last, value);
    if (result.ec == std::errc::invalid_argument)
        return 0;
    // from_chars leaves `value` alone in this case but still sets `ptr` behind the number, so the
    // text is used up as usual.
    if (result.ec == std::errc::result_out_of_range)
        value = outOfRange({first, static_cast<size_t>(result.ptr - first)});
    if (negative)
        value = -value;
    return result.ptr - text.data();
}

// Leading space is skipped and counted in `used`. Without a number both the result and `used` are
// 0, which is how callers tell a failure from a real "0".
template <class Unit>
double readDouble(std::basic_string_view<Unit> text, size_t* used) {
    size_t start = 0;
    while (start < text.size() && cmnIsSpace(text[start]))
        ++start;
    const size_t end = endOfReal(text, start);
    double value = 0;
    size_t length = 0;
    if constexpr (sizeof(Unit) == 1) {
        length = realOf(text.substr(start, end - start), value);
    } else {
        char narrow[64];
        std::string longer;
        char* copy = narrow;
        // Longer numbers move to the heap and are not cut off, as lost digits or a lost exponent
        // would change the value. This can throw when memory runs out.
        if (end - start > sizeof narrow) {
            longer.resize(end - start);
            copy = longer.data();
        }
        // The cast loses nothing: endOfReal passes only signs, digits, the point and e or E.
        for (size_t i = start; i < end; ++i)
            copy[i - start] = static_cast<char>(text[i]);
        length = realOf({copy, end - start}, value);
    }
    if (used)
        *used = length ? start + length : 0;
    return length ? value : 0;
}

// True if a number was read and only space that cmnTrim removes follows it: "12 " passes, "12a"
// and "" do not.
template <class Unit>
bool endsAt(std::basic_string_view<Unit> text, size_t used) {
    return used && cmnTrim(text.substr(used)).empty();
}

// The strict readers refuse what the scanner would saturate or wrap, and write `value` only on
// success. The base is fixed at 10, so "0x10" stops after the 0 and fails.
template <class Unit>
bool whole(std::basic_string_view<Unit> text, uint32_t& value) {
    const Scanned number = scanInteger(text, 10);
    if (!endsAt(text, number.used) || number.magnitude > UINT32_MAX)
        return false;
    // "-0" is still accepted, "-1" is not.
    if (number.negative && number.magnitude)
        return false;
    value = static_cast<uint32_t>(number.magnitude);
    return true;
}

template <class Unit>
bool whole(std::basic_string_view<Unit> text, int32_t& value) {
    const Scanned number = scanInteger(text, 10);
    if (!endsAt(text, number.used))
        return false;
    // The sign adds one to the limit: 2147483648 passes only with a minus.
    if (number.magnitude > uint64_t{INT32_MAX} + number.negative)
        return false;
    value = signedOf(number);
    return true;
}

// Beyond the range of a double is no failure here: the value is then infinity or 0, as realOf
// gives it.
template <class Unit>
bool whole(std::basic_string_view<Unit> text, double& value) {
    size_t used;
    const double read = readDouble(text, &used);
    if (!endsAt(text, used))
        return false;
    value = read;
    return true;
}

template <class Unit>
bool whole(std::basic_string_view<Unit> text, float& value) {
    double wide;
    if (!whole(text, wide))
        return false;
    // Compared before the cast, since converting a double outside the range of float is undefined.
    // "1e39" gives infinity.
    constexpr double largest = std::numeric_limits<float>::max();
    const float infinite = std::numeric_limits<float>::infinity();
    value = wide > largest ? infinite : wide < -largest ? -infinite : static_cast<float>(wide);
    return true;
}

// std::to_chars writes only char, so the digits are formed in a local buffer and widened one by
// one. The result points behind the last unit, and no terminator is written.
template <class... Value>
char16_t* writeWide(char16_t* at, Value... value) {
    char narrow[72];
    const std::to_chars_result result = std::to_chars(narrow, narrow + sizeof narrow, value...);
    for (const char* c = narrow; c < result.ptr; ++c)
        *at++ = static_cast<char16_t>(*c);
    return at;
}

}  // namespace

// Trailing text is no error for the parse functions that take `used`: "12abc" gives 12 with 2
// used.
uint32_t parseU32(std::string_view text, int base, size_t* used) noexcept {
    return readU32(text, base, used);
}
uint32_t parseU32(std::u16string_view text, int base, size_t* used) noexcept {
    return readU32(text, base, used);
}
int32_t parseI32(std::string_view text, int base, size_t* used) noexcept {
    return readI32(text, base, used);
}
int32_t parseI32(std::u16string_view text, int base, size_t* used) noexcept {
    return readI32(text, base, used);
}
double parseDouble(std::string_view text, size_t* used) {
    return readDouble(text, used);
}
double parseDouble(std::u16string_view text, size_t* used) {
    return readDouble(text, used);
}

bool parseWhole(std::string_view text, uint32_t& value) noexcept {
    return whole(text, value);
}
bool parseWhole(std::u16string_view text, uint32_t& value) noexcept {
    return whole(text, value);
}
bool parseWhole(std::string_view text, int32_t& value) noexcept {
    return whole(text, value);
}
bool parseWhole(std::u16string_view text, int32_t& value) noexcept {
    return whole(text, value);
}
bool parseWhole(std::string_view text, double& value) {
    return whole(text, value);
}
bool parseWhole(std::u16string_view text, double& value) {
    return whole(text, value);
}
bool parseWhole(std::string_view text, float& value) {
    return whole(text, value);
}
bool parseWhole(std::u16string_view text, float& value) {
    return whole(text, value);
}

// The caller provides room for 32 characters, and gets back the end of what was written, without a
// terminator.
char* writeI32(char* at, int32_t value) noexcept {
    return std::to_chars(at, at + 32, value).ptr;
}
char16_t* writeI32(char16_t* at, int32_t value) noexcept {
    return writeWide(at, value);
}
// Base 2 can need all 32 characters.
char* writeU32(char* at, uint32_t value, int base) noexcept {
    return std::to_chars(at, at + 32, value, base).ptr;
}
char16_t* writeU32(char16_t* at, uint32_t value, int base) noexcept {
    return writeWide(at, value, base);
}
// `digits` counts significant digits, not decimals: 1234567 with 3 gives "1.23e+06".
char* writeDouble(char* at, double value, int digits) noexcept {
    return std::to_chars(at, at + 32, value, std::chars_format::general, digits).ptr;
}
char16_t* writeDouble(char16_t* at, double value, int digits) noexcept {
    return writeWide(at, value, std::chars_format::general, digits);
}
