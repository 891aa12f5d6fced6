// printf's format language over typed arguments. A Writer takes units of either kind and converts
// them to its own; it counts everything and stores what fits, so that one pass with no room at all
// gives the length.

#include "foundation/format.h"

#include <charconv>

#include "platform/utf.h"

namespace {

template <class Unit>
class Writer {
  public:
    Writer(Unit* out, size_t size) : out_(out), size_(size) {}

    void put(Unit unit) {
        // The last unit is kept for the terminator: with a size of 4, units 0 to 2 are stored.
        // With a size of 0 nothing is, so out may then be null.
        if (length_ + 1 < size_)
            out_[length_] = unit;
        ++length_;
    }
    void fill(Unit unit, size_t count) {
        while (count--)
            put(unit);
    }
    template <class Other>
    void text(const Other* text, size_t length) {
        // Units of equal size are copied as they are, without a check of the encoding; otherwise
        // each character is decoded and encoded anew. The decoder has to advance at, as the loop
        // has no other step.
        if constexpr (sizeof(Other) == sizeof(Unit)) {
            for (size_t i = 0; i < length; ++i)
                put(text[i]);
        } else {
            for (const Other *at = text, *end = text + length; at < end;)
                platformEncodeCharacter<Unit>(platformDecodeCharacter(at, end),
                                              [this](Unit unit) { put(unit); });
        }
    }
    // Ends the text and returns the length it would have needed, not the length stored: "abcdef"
    // into 4 units leaves "abc" and returns 6. A result of size or more thus means it was cut.
    ptrdiff_t finish() {
        // A character cut in two at the end would be no text.
        size_t end = length_ < size_ ? length_ : size_ ? size_ - 1 : 0;
        if (size_) {
            if (length_ >= size_)
                end = platformWholeCharacters(out_, end);
            out_[end] = 0;
        }
        return static_cast<ptrdiff_t>(length_);
    }

  private:
    Unit* out_;
    size_t size_;
    size_t length_ = 0;
};

struct Spec {
    bool left = false;
    bool zero = false;
    bool alternate = false;
    char sign = 0;  // '+' or ' ' for positive numbers
    size_t width = 0;
    // Below zero means none was given, which differs from a precision of 0.
    ptrdiff_t precision = -1;
    uint8_t bytes = 8;  // that the length modifier leaves of an integer
    char conversion = 0;
};

constexpr size_t widest = 4096;  // width and precision beyond it are a format error

// Room for a double's longest fixed form: 309 digits, a point and the precision.
constexpr size_t numberRoom = 400;
// Larger precisions are cut to this, which keeps the longest fixed form at 309 + 1 + 60 = 370
// characters, within numberRoom.
constexpr ptrdiff_t mostDigits = 60;

// The parts of a number are kept apart, so that zeros can still be put between the sign or 0x and
// the digits. The digits have no terminator; length counts them.
struct NumberText {
    char prefix[3] = {};
    size_t prefixLength = 0;
    char digits[numberRoom];
    size_t length = 0;
    size_t zeros = 0;  // in front of the digits

    void sign(char c) {
        if (c)
            prefix[prefixLength++] = c;
    }
};

int baseOf(char conversion) {
    switch (conversion) {
        case 'x':
        case 'X':
        case 'p':
            return 16;
        case 'o':
            return 8;
        default:
            return 10;
    }
}

// Also turns inf and nan into capitals, as %F, %E and %G demand.
void upper(NumberText& number) {
    for (size_t i = 0; i < number.length; ++i)
        if (number.digits[i] >= 'a' && number.digits[i] <= 'z')
            number.digits[i] -= 32;
}

// Cuts the value to its width, splits off the sign and writes the magnitude in the base of the
// conversion. The argument's own type decides the width unless h or hh narrows it: -1 as a 32-bit
// integer gives ffffffff under %x, not sixteen digits.
void integerText(const Spec& spec, const cmnFormatArg& arg, NumberText& number) {
    const char conversion = spec.conversion;
    const unsigned bytes = arg.kind == cmnFormatArg::Kind::Pointer ? 8 : arg.bytes;
    // Everything below 64 bits is promoted to 32 before the modifier narrows it, as in C.
    const unsigned kept = spec.bytes < 4 ? spec.bytes : bytes <= 4 ? 4 : 8;
    const unsigned unused = 64 - 8 * kept;
    // Clears the bits above the kept ones: 300 under %hhu keeps 8 bits and becomes 44.
    uint64_t value = static_cast<uint64_t>(arg.integer) << unused >> unused;
    // An integer given to %s prints in decimal, signed or not as its type says.
    const bool natural = conversion == 's' || conversion == 'S';
    if (conversion == 'd' || conversion == 'i' || (natural && arg.isSigned)) {
        // Shifting up and back down as a signed number copies the top kept bit: 200 under %hhd
        // becomes -56.
        const int64_t integer = static_cast<int64_t>(value << unused) >> unused;
        number.sign(integer < 0 ? '-' : spec.sign);
        // Negated as unsigned, since the smallest 64-bit integer has no positive counterpart.
        value = integer < 0 ? -static_cast<uint64_t>(integer) : static_cast<uint64_t>(integer);
    }
    const int base = baseOf(conversion);
    // As in C, the value 0 with precision 0 has no digits at all.
    if (value || spec.precision != 0)
        number.length = std::to_chars(number.digits, number.digits + numberRoom, value, base).ptr -
                        number.digits;
    if (conversion == 'X')
        upper(number);
    // Zero gets no prefix, so a null pointer of kind Pointer prints as a bare 0.
    if (spec.alternate && value && base == 16) {
        number.sign('0');
        number.sign(conversion == 'X' ? 'X' : 'x');
    }
    // For integers the precision is the least number of digits: 42 under %.5d gets three zeros.
    if (spec.precision > static_cast<ptrdiff_t>(number.length))
        number.zeros = spec.precision - number.length;
}

void realText(const Spec& spec, double value, NumberText& number) {
    // The division finds a negative zero, which compares equal to 0 but yields minus infinity.
    const bool negative = value < 0 || (value == 0 && 1 / value < 0);
    number.sign(negative ? '-' : spec.sign);
    const char lower = static_cast<char>(spec.conversion | 32);
    // Any letter but f and e takes the general form, so a real number given to %d or %s prints as
    // with %g.
    const auto form = lower == 'f'   ? std::chars_format::fixed
                      : lower == 'e' ? std::chars_format::scientific
                                     : std::chars_format::general;
    ptrdiff_t precision = spec.precision < 0 ? 6 : spec.precision;
    if (precision > mostDigits)
        precision = mostDigits;
    // Only the magnitude is converted; the sign is already in the prefix.
    number.length = std::to_chars(number.digits, number.digits + numberRoom,
                                  negative ? -value : value, form, static_cast<int>(precision))
                        .ptr -
                    number.digits;
    if (spec.conversion != lower)
        upper(number);
}

template <class Unit>
void putNumber(Writer<Unit>& out, const Spec& spec, NumberText& number) {
    const size_t length = number.prefixLength + number.zeros + number.length;
    size_t padding = spec.width > length ? spec.width - length : 0;
    // Padding becomes zeros behind the prefix: -2.5 under %06.1f has length 4, so two zeros make
    // it -002.5. Left alignment overrules the flag.
    if (spec.zero && !spec.left) {
        number.zeros += padding;
        padding = 0;
    }
    if (!spec.left)
        out.fill(' ', padding);
    out.text(number.prefix, number.prefixLength);
    out.fill('0', number.zeros);
    out.text(number.digits, number.length);
    if (spec.left)
        out.fill(' ', padding);
}

template <class Unit, class Text>
void putText(Writer<Unit>& out, const Spec& spec, const Text* text, size_t length) {
    // Width and precision count units of the source text, not of the output. The cut moves back to
    // a whole character, so fewer units than the precision may remain.
    if (spec.precision >= 0 && static_cast<size_t>(spec.precision) < length)
        length = platformWholeCharacters(text, static_cast<size_t>(spec.precision));
    const size_t padding = spec.width > length ? spec.width - length : 0;
    if (!spec.left)
        out.fill(' ', padding);
    out.text(text, length);
    if (spec.left)
        out.fill(' ', padding);
}

// The kind of the argument rules, and the letter only refines it: a string given to %d still
// prints as a string. The spec is a copy because the pointer case changes it.
template <class Unit>
void putArgument(Writer<Unit>& out, Spec spec, const cmnFormatArg& arg) {
    using Kind = cmnFormatArg::Kind;
    NumberText number;
    switch (arg.kind) {
        case Kind::Narrow:
            return putText(out, spec, static_cast<const char*>(arg.pointer), arg.length);
        case Kind::Wide:
            return putText(out, spec, static_cast<const char16_t*>(arg.pointer), arg.length);
        case Kind::Null:
            return putText(out, spec, "(null)", 6);
        case Kind::Real:
            realText(spec, arg.real, number);
            break;
        case Kind::Pointer:
            // Whatever letter was given, a pointer prints in hexadecimal with 0x.
            spec.conversion = 'p';
            spec.alternate = true;
            [[fallthrough]];
        case Kind::Integer:
            if (spec.conversion == 'c') {
                // Passed on as UTF-16, so that a narrow output gets it encoded and not as a raw
                // byte.
                const char16_t unit = static_cast<char16_t>(arg.integer);
                return putText(out, spec, &unit, 1);
            }
            // An integer under a real conversion is turned into a double first, so 3 under %f
            // gives 3.000000. Unsigned ones are cast first, or large values would come out
            // negative.
            if (std::string_view("fFeEgG").find(spec.conversion) != std::string_view::npos)
                realText(spec,
                         arg.isSigned ? static_cast<double>(arg.integer)
                                      : static_cast<double>(static_cast<uint64_t>(arg.integer)),
                         number);
            else
                integerText(spec, arg, number);
            break;
    }
    putNumber(out, spec, number);
}

// Walks the format once; at_ and next_ only move forward, so an object serves a single run.
template <class Format>
class Formatter {
  public:
    Formatter(std::basic_string_view<Format> format, cmnFormatArgs args)
        : at_(format.data()), end_(format.data() + format.size()), args_(args) {}

    template <class Unit>
    bool run(Writer<Unit>& out) {
        while (at_ < end_) {
            const Format* start = at_;
            while (at_ < end_ && *at_ != '%')
                ++at_;
            out.text(start, at_ - start);
            if (at_ == end_)
                break;
            ++at_;
            if (take('%')) {
                out.put('%');
                continue;
            }
            Spec spec;
            // The arguments are counted after parsing, because a * takes some itself: for %*d with
            // 5 and 42, parse uses 5 as the width and 42 is left to print. Surplus arguments are
            // ignored.
            if (!parse(spec) || next_ >= args_.count)
                return false;
            putArgument(out, spec, args_.list[next_++]);
        }
        return true;
    }

  private:
    // Moves on only if the character matches, so failed attempts can be chained.
    bool take(char c) {
        if (at_ == end_ || *at_ != static_cast<Format>(c))
            return false;
        ++at_;
        return true;
    }

    // Zeros in front are flags, not digits of the width: %05d sets zero and leaves 5 to count. A
    // plus overrules a blank in either order.
    void flags(Spec& spec) {
        for (;; ++at_) {
            if (at_ == end_)
                return;
            switch (*at_) {
                case '-':
                    spec.left = true;
                    break;
                case '0':
                    spec.zero = true;
                    break;
                case '#':
                    spec.alternate = true;
                    break;
                case '+':
                    spec.sign = '+';
                    break;
                case ' ':
                    if (!spec.sign)
                        spec.sign = ' ';
                    break;
                default:
                    return;
            }
        }
    }

    // Without digits the result is 0, so "%.f" means precision 0. Only a * can give a negative
    // number.
    bool count(int64_t& value) {
        value = 0;
        if (take('*')) {
            if (next_ >= args_.count || args_.list[next_].kind != cmnFormatArg::Kind::Integer)
                return false;
            value = args_.list[next_++].integer;
        } else {
            // Stops as soon as the value passes the limit, so it can't overflow: 99999999 ends at
            // 9999 and is refused.
            for (; at_ < end_ && *at_ >= '0' && *at_ <= '9' && value <= int64_t{widest}; ++at_)
                value = value * 10 + (*at_ - '0');
        }
        return value <= int64_t{widest} && value >= -int64_t{widest};
    }

    bool parse(Spec& spec) {
        flags(spec);
        int64_t value;
        if (!count(value))
            return false;
        // As in C, a negative width from a * means left alignment, and a negative precision means
        // none.
        if (value < 0)
            spec.left = true;
        spec.width = static_cast<size_t>(value < 0 ? -value : value);
        if (take('.')) {
            if (!count(value))
                return false;
            spec.precision = value < 0 ? -1 : static_cast<ptrdiff_t>(value);
        }
        // Only h and hh have an effect. The other modifiers are read and dropped, since the
        // argument brings its own size.
        if (take('h'))
            spec.bytes = take('h') ? 1 : 2;
        while (take('l') || take('w') || take('z') || take('j') || take('t')) {
        }
        if (take('I'))
            (void)((take('6') && take('4')) || (take('3') && take('2')));
        // Tested before the cast to char, which would turn the 16-bit unit 0x164 into 0x64, a
        // valid d.
        if (at_ == end_ || *at_ >= 0x80)
            return false;
        spec.conversion = static_cast<char>(*at_++);
        return std::string_view("diuxXocsSgGfFeEp").find(spec.conversion) != std::string_view::npos;
    }

    const Format* at_;
    const Format* end_;
    cmnFormatArgs args_;
    size_t next_ = 0;
};

template <class Unit, class Format>
ptrdiff_t format(Unit* out, size_t size, std::basic_string_view<Format> text, cmnFormatArgs args) {
    Writer<Unit> writer(out, size);
    const bool good = Formatter<Format>(text, args).run(writer);
    // Runs after a format error too, so the output is terminated even when -1 is returned.
    const ptrdiff_t length = writer.finish();
    return good ? length : -1;
}

}  // namespace

ptrdiff_t cmnFormatV(char* out, size_t size, std::string_view text, cmnFormatArgs args) noexcept {
    return format(out, size, text, args);
}
ptrdiff_t cmnFormatV(char* out, size_t size, std::u16string_view text,
                     cmnFormatArgs args) noexcept {
    return format(out, size, text, args);
}
ptrdiff_t cmnFormatV(char16_t* out, size_t size, std::string_view text,
                     cmnFormatArgs args) noexcept {
    return format(out, size, text, args);
}
ptrdiff_t cmnFormatV(char16_t* out, size_t size, std::u16string_view text,
                     cmnFormatArgs args) noexcept {
    return format(out, size, text, args);
}
