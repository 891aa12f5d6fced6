/*
 * Converts markup attribute text to typed values and back, and checks an element's attributes
 * against a table. The scanners share a Cursor that moves forward over UTF-16 text; the xamlParse
 * functions built on it give false on failure and the number of units used on success. The Parse
 * members of xamlAttribute_t turn a failure into a call of walker.fail with the offending text.
 * xamlAttributes_t::parse runs the store function of the row that matches an attribute, catches
 * what it throws and gives false, which read turns into an exception again. One bit per table row
 * records what was found.
 */
#include "tree/attributes.h"

#include <bit>
#include <cfloat>
#include <cmath>

#include "foundation/attempt.h"
#include "foundation/parse.h"

// Numbers of markup are read in single precision: the integer digits and up to nine fraction digits
// as whole numbers, joined by one division and one addition. What that form cannot hold goes
// through the general conversion. Boxes first try exact decimal arithmetic, so that the right edge
// of "0.1,0,0.2,1" is the float nearest to 0.3.

namespace {

bool isDigit(char16_t c) {
    return c >= u'0' && c <= u'9';
}

// Reads text from a position; reading past the end gives 0.
struct Cursor {
    // Moves only over units already examined, so it never passes end; the two being equal means
    // that the text is used up.
    const char16_t* at;
    const char16_t* end;

    explicit Cursor(std::u16string_view text) : at(text.data()), end(at + text.size()) {}

    char16_t peek() const { return at < end ? *at : u'\0'; }
    // The value of the digit here; above 9 when there is none.
    uint32_t digit() const { return at < end ? uint32_t{*at} - u'0' : 10u; }
    // The unsigned subtraction in digit() wraps for units below '0': a comma gives 4294967292. One
    // comparison therefore covers both sides of the range.
    bool atDigit() const { return digit() <= 9; }
    void skipSpace() {
        while (at < end && cmnIsSpace(*at))
            ++at;
    }
    // With white space around it.
    bool takeComma() {
        skipSpace();
        if (peek() != u',')
            return false;
        ++at;
        skipSpace();
        return true;
    }
    // "-" gives true.
    bool sign() {
        const bool negative = peek() == u'-';
        if (negative || peek() == u'+')
            ++at;
        return negative;
    }
    // A point that digits follow.
    bool takePoint() {
        // A point without a digit behind it is not consumed, so the caller still sees it as an
        // unread unit.
        if (end - at < 2 || at[0] != u'.' || !isDigit(at[1]))
            return false;
        ++at;
        return true;
    }
    std::u16string_view rest() const { return {at, end}; }
};

// The value of a run of digits; false for more than ten after the leading zeros, or beyond 32 bits.
inline bool wholeNumber(Cursor& cursor, uint32_t& out) {
    // Leading zeros do not count towards the ten digits, so "000000000012" is 12. With no digit at
    // all the result is 0 and true; callers that need a digit have to ask atDigit themselves.
    while (cursor.peek() == u'0')
        ++cursor.at;
    const char16_t* const start = cursor.at;
    uint64_t value = 0;
    for (uint32_t digit; (digit = cursor.digit()) <= 9; ++cursor.at)
        value = value * 10 + digit;
    out = static_cast<uint32_t>(value);
    // Ten digits reach at most 9999999999, which fits 64 bits, so the range test is reliable for
    // them. A longer run may wrap value, but the length test rejects it first.
    return cursor.at - start <= 10 && value <= UINT32_MAX;
}

// The digits behind a point: the first nine count, the rest are skipped.
inline uint32_t fraction(Cursor& cursor, int32_t& digits) {
    uint32_t value = 0;
    digits = 0;
    // The count is tested first, so a tenth digit is not taken here. Nine digits give at most
    // 999999999, which fits 32 bits, and digits stays a valid index into both power tables.
    for (uint32_t digit; digits < 9 && (digit = cursor.digit()) <= 9; ++cursor.at, ++digits)
        value = value * 10 + digit;
    while (cursor.atDigit())
        ++cursor.at;
    return value;
}

// Powers up to 10^10 are exact in single precision; 10^11 would not be. Dividing by an entry
// therefore rounds only once.
constexpr float floatPowersOf10[] = {1e0f, 1e1f, 1e2f, 1e3f, 1e4f, 1e5f,
                                     1e6f, 1e7f, 1e8f, 1e9f, 1e10f};

// The units that the number takes; 0 when there is none.
size_t generalFloat(std::u16string_view text, float& out) {
    size_t used = 0;
    const double value = parseDouble(text, &used);
    // Negated so that NaN is refused along with infinity and values too large for a float; out is
    // then left as it was.
    if (!(std::fabs(value) <= FLT_MAX))
        return 0;
    out = static_cast<float>(value);
    return used;
}

// A number without sign, from "1", ".5" or "1.5"; false when the general conversion must decide.
[[gnu::always_inline]] inline bool plainFloat(Cursor& cursor, float& out) {
    uint32_t integer = 0;
    // A leading point means an integer part of 0. Otherwise there must be a digit, and the run
    // must fit 32 bits.
    if (cursor.peek() != u'.' && (!cursor.atDigit() || !wholeNumber(cursor, integer)))
        return false;
    out = static_cast<float>(integer);
    if (cursor.takePoint()) {
        int32_t digits = 0;
        const uint32_t part = fraction(cursor, digits);
        // A zero here may only be what the first nine digits show: "0.00000000012" has part 0
        // although the number is not zero. The general conversion sees all the digits.
        if (integer == 0 && part == 0)
            return false;
        out += static_cast<float>(part) / floatPowersOf10[digits];
        return true;
    }
    // A point still standing here has no digit behind it. After a nonzero integer it is left
    // unread, so "5." gives 5 with one unit used; "0." and "." go to the general conversion.
    return cursor.peek() != u'.' || integer != 0;
}

// The number at the cursor, which then stands behind it. Inlined, so that the cursor stays in
// registers.
[[gnu::always_inline]] inline bool readFloat(Cursor& cursor, float& out) {
    const char16_t* const start = cursor.at;
    const bool negative = cursor.sign();
    float value = 0;
    bool isPlain = plainFloat(cursor, value);
    if (isPlain && (cursor.peek() == u'e' || cursor.peek() == u'E')) {
        ++cursor.at;
        int32_t exponent = 0;
        size_t digits = 0;
        // A missing or malformed exponent leaves digits at 0 and drops the plain path, as does an
        // exponent of 10 or more. Negative exponents stay plain, whatever their size.
        isPlain = xamlParseInt(cursor.rest(), exponent, digits) && exponent < 10;
        cursor.at += digits;
        value *= xamlPow10f(exponent);
    }
    if (isPlain) {
        out = negative ? -value : value;
        return true;
    }
    // Starts again from the sign, because the plain attempt has already moved the cursor. When
    // nothing is usable, used is 0 and the cursor returns to start.
    const size_t used = generalFloat({start, cursor.end}, out);
    cursor.at = start + used;
    return used != 0;
}

// A decimal fraction: numerator / 10^scale.
struct Decimal {
    int64_t numerator = 0;
    // Stays between 0 and 9, since it indexes powersOf10 in sum and toFloat.
    int32_t scale = 0;
};

constexpr int64_t powersOf10[] = {1,      10,      100,      1000,      10000,
                                  100000, 1000000, 10000000, 100000000, 1000000000};

// Folds the exponent into the scale and expects a numerator that is not negative, because its
// limits are tested from above only. False sends the whole box through floats.
bool applyExponent(Cursor& cursor, Decimal& out) {
    cursor.skipSpace();
    int32_t exponent = 0;
    size_t used = 0;
    if (!xamlParseInt(cursor.rest(), exponent, used) || exponent >= 9)
        return false;
    cursor.at += used;
    // An exponent above the scale uses up the fraction: 1.25e3 is {125, 2}, becomes 125 * 10 =
    // 1250 with scale 0, and must stay below 10^9.
    if (exponent > out.scale) {
        out.numerator *= powersOf10[exponent - out.scale];
        out.scale = 0;
        return out.numerator < powersOf10[9];
    }
    // In 64 bits, because subtracting an exponent near INT32_MIN would overflow 32.
    const int64_t scale = int64_t{out.scale} - exponent;
    // The numerator has at most 19 digits, and going from scale 28 to 9 drops 19, so nothing would
    // remain. The shortcut also keeps the loop below short for hugely negative exponents.
    if (scale >= 28) {
        out = Decimal{};
    } else {
        // Digits beyond the ninth decimal place are cut, not rounded: 123.456e-8 has scale 11, so
        // 123456 is divided twice and gives 1234 with scale 9.
        for (int64_t i = scale; i > 9; --i)
            out.numerator /= 10;
        out.scale = static_cast<int32_t>(scale < 9 ? scale : 9);
    }
    return out.numerator / powersOf10[out.scale] <= UINT32_MAX;  // as without an exponent
}

// The exact scanner of boxes. False when the number has to go through floats.
bool xamlParseDecimal(Cursor& cursor, Decimal& out) {
    const bool negative = cursor.sign();
    uint32_t integer = 0;
    const bool hasInteger = cursor.atDigit();
    if (cursor.peek() != u'.' && (!hasInteger || !wholeNumber(cursor, integer)))
        return false;
    out = {integer, 0};
    if (cursor.takePoint()) {
        int32_t digits = 0;
        const uint32_t part = fraction(cursor, digits);
        if (integer == 0 && part == 0)
            return false;
        // A zero fraction keeps scale 0, so "3.000" is {3, 0}. The largest numerator, 4294967295 *
        // 10^9 + 999999999, still fits in 64 bits.
        if (part != 0)
            out = {integer * powersOf10[digits] + part, digits};
    } else if (!hasInteger) {
        return false;
    }
    if (cursor.peek() == u'e' || cursor.peek() == u'E') {
        ++cursor.at;
        if (!applyExponent(cursor, out))
            return false;
    }
    // The sign comes last, since applyExponent compares only with upper limits.
    if (negative)
        out.numerator = -out.numerator;
    return true;
}

Decimal sum(Decimal a, Decimal b) {
    if (a.scale < b.scale)
        std::swap(a, b);
    // Brings b to the larger scale: 0.25 + 1.5 is 25 + 15 * 10 = 175 with scale 2. Each operand is
    // below 2^32 * 10^9, about 4.3e18, so the sum stays under the 64-bit limit of about 9.2e18.
    // Raising the limits in the scanner would break this.
    a.numerator += b.numerator * powersOf10[a.scale - b.scale];
    return a;
}

float toFloat(Decimal d) {
    const int64_t denominator = powersOf10[d.scale];
    // Division and remainder both truncate towards zero and carry the same sign: {-25, 1} gives -2
    // + -5/10 = -2.5.
    return static_cast<float>(d.numerator / denominator) +
           static_cast<float>(d.numerator % denominator) / static_cast<float>(denominator);
}

bool parseDecimals(std::u16string_view text, Decimal (&out)[4]) {
    Cursor cursor{text};
    cursor.skipSpace();
    for (int i = 0; i < 4; ++i) {
        if ((i && !cursor.takeComma()) || !xamlParseDecimal(cursor, out[i]))
            return false;
    }
    return true;
}

// One number, or two, and nothing else but white space around.
bool wholeFloat(std::u16string_view value, float& out) {
    const std::u16string_view text = cmnTrim(value);
    size_t used = 0;
    // Comparing the units used with the trimmed length refuses text behind the number, as in
    // "12px".
    return xamlParseFloat(text, out, used) && used == text.size();
}

void parseLimited(xamlStParse& walker, std::u16string_view value, float& out, float least,
                  float most, const char* location, const char* format) {
    float number = 0;
    xamlAttribute_t::ParseDouble(walker, value, number);
    // Both bounds are inclusive, and the negated form makes a NaN fail too.
    if (!(number >= least && number <= most))
        walker.fail(location, format, value);
    out = number;
}

}  // namespace

float xamlPow10f(int32_t n) {
    // Widened before negation, because -INT32_MIN does not fit 32 bits.
    const int64_t size = n < 0 ? -int64_t{n} : n;
    float power = floatPowersOf10[size < 10 ? size : 10];
    // Continues from 10^10, so n = 12 multiplies twice. It stops once the power is infinite, which
    // bounds the loop; a negative n then gives 1 / infinity = 0.
    for (int64_t i = 10; i < size && std::isfinite(power); ++i)
        power *= 10.0f;
    return n < 0 ? 1.0f / power : power;
}

bool xamlParseFloat(std::u16string_view text, float& out, size_t& used) {
    Cursor cursor{text};
    const bool good = readFloat(cursor, out);
    // After a failure readFloat has put the cursor back at the start, so used is 0.
    used = static_cast<size_t>(cursor.at - text.data());
    return good;
}

bool xamlParseColorComponent(std::u16string_view text, float& out, size_t& used) {
    Cursor cursor{text};
    const bool negative = cursor.sign(), hasInteger = cursor.atDigit();
    uint32_t integer = 0;
    // Unlike readFloat this has no general conversion to fall back on: more than ten digits fail,
    // an exponent is left unread, and fraction digits past the ninth are dropped. ".5" passes here
    // with integer 0.
    if (!wholeNumber(cursor, integer))
        return false;
    float value = static_cast<float>(integer);
    if (cursor.takePoint()) {
        int32_t digits = 0;
        const uint32_t part = fraction(cursor, digits);
        value += static_cast<float>(part) / floatPowersOf10[digits];
    } else if (!hasInteger) {
        return false;
    }
    out = negative ? -value : value;
    used = static_cast<size_t>(cursor.at - text.data());
    return true;
}

bool xamlParseFloats(std::u16string_view text, std::span<float> out, size_t& used) {
    Cursor cursor{text};
    // The address comparison singles out the first number, which has no comma before it. On
    // failure the numbers already read remain in out, while used is not set.
    for (float& number : out)
        if ((&number != out.data() && !cursor.takeComma()) || !readFloat(cursor, number))
            return false;
    used = static_cast<size_t>(cursor.at - text.data());
    return true;
}

bool xamlParseFloatSep(std::u16string_view text, cmnVec2& out, size_t& used) {
    float pair[2];
    if (!xamlParseFloats(text, pair, used))
        return false;
    out = {pair[0], pair[1]};
    return true;
}

bool xamlParseInt(std::u16string_view text, int32_t& out, size_t& used) {
    Cursor cursor{text};
    const bool negative = cursor.sign();
    uint32_t value = 0;
    if (!cursor.atDigit() || !wholeNumber(cursor, value) ||
        value > uint32_t{INT32_MAX} + negative) {
        return false;
    }
    // Negated in 64 bits, so that -2147483648 is formed without overflow.
    out = static_cast<int32_t>(negative ? -int64_t{value} : int64_t{value});
    used = static_cast<size_t>(cursor.at - text.data());
    return true;
}

void xamlAttribute_t::ParseBoolean(xamlStParse& walker, std::u16string_view value, bool& out) {
    // Compared exactly, with no trimming or change of case: " true" and "True" both fail.
    if (value != u"true" && value != u"false") {
        walker.fail("xamlAttribute_t::ParseBoolean", "%ls[%u]: Invalid boolean value; val: %ls",
                    value);
    }
    out = value == u"true";
}

void xamlAttribute_t::ParseDouble(xamlStParse& walker, std::u16string_view value, float& out) {
    float number = 0;
    if (!wholeFloat(value, number)) {
        walker.fail("xamlAttribute_t::ParseDouble", "%ls[%u]: Invalid numeric format; val: %ls",
                    value);
    }
    out = number;
}

void xamlAttribute_t::ParseGEOne(xamlStParse& walker, std::u16string_view value, float& out) {
    parseLimited(walker, value, out, 1.0f, FLT_MAX, "xamlAttribute_t::ParseGEOne",
                 "%ls[%u]: Double attribute value less than 1.0; val: %ls");
}

void xamlAttribute_t::ParseGEZero(xamlStParse& walker, std::u16string_view value, float& out) {
    // "-0" passes, because negative zero compares equal to 0.
    parseLimited(walker, value, out, 0.0f, FLT_MAX, "xamlAttribute_t::ParseGEZero",
                 "%ls[%u]: Double attribute value less than 0.0; val: %ls");
}

void xamlAttribute_t::ParseZeroOne(xamlStParse& walker, std::u16string_view value, float& out) {
    parseLimited(walker, value, out, 0.0f, 1.0f, "xamlAttribute_t::ParseZeroOne",
                 "%ls[%u]: Value less than 0.0 or greater than 1.0; val: %ls");
}

void xamlAttribute_t::ParseInteger(xamlStParse& walker, std::u16string_view value, int32_t& out) {
    const std::u16string_view text = cmnTrim(value);
    size_t used = 0;
    int32_t number = 0;
    if (!xamlParseInt(text, number, used) || used != text.size()) {
        walker.fail("xamlAttribute_t::ParseInteger",
                    "%ls[%u]: Invalid integer numeric format; val: %ls", value);
    }
    out = number;
}

void xamlAttribute_t::ParsePoint(xamlStParse& walker, std::u16string_view value, cmnVec2& out) {
    const std::u16string_view text = cmnTrim(value);
    size_t used = 0;
    cmnVec2 point;
    if (!xamlParseFloatSep(text, point, used) || used != text.size()) {
        walker.fail("xamlAttribute_t::ParsePoint", "%ls[%u]: Invalid point format; val: %ls",
                    value);
    }
    out = point;
}

void xamlAttribute_t::ParsePointGEZero(xamlStParse& walker, std::u16string_view value,
                                       cmnVec2& out) {
    cmnVec2 point;
    // A malformed point is reported from ParsePoint; only the sign of the coordinates is judged
    // here.
    ParsePoint(walker, value, point);
    if (!(point.x >= 0 && point.y >= 0)) {
        walker.fail("xamlAttribute_t::ParsePointGEZero",
                    "%ls[%u]: Point values out of range; val: %ls", value);
    }
    out = point;
}

void xamlAttribute_t::ParseBox(xamlStParse& walker, std::u16string_view value, cmnRect& out) {
    constexpr const char* location = "xamlAttribute_t::ParseBox";
    constexpr const char* negative = "%ls[%u]: box width or height negative; val: %ls";
    // The text holds x, y, width and height, while out takes the edges. A number that the exact
    // scanner refuses, such as "0.0" or "1e9", moves the whole box to the float path below.
    if (Decimal exact[4]; parseDecimals(value, exact)) {
        // A size of "-0" has numerator 0 and is accepted.
        if (exact[2].numerator < 0 || exact[3].numerator < 0)
            walker.fail(location, negative, value);
        out = {toFloat(exact[0]), toFloat(exact[1]), toFloat(sum(exact[0], exact[2])),
               toFloat(sum(exact[1], exact[3]))};
        return;
    }
    const std::u16string_view text = cmnTrim(value);
    float box[4];
    size_t used = 0;
    // fail must not return here: the next test reads box, which a failed scan leaves partly unset.
    if (!xamlParseFloats(text, box, used) || used != text.size())
        walker.fail(location, "%ls[%u]: Invalid rectangle format; val: %ls", value);
    if (!(box[2] >= 0 && box[3] >= 0))
        walker.fail(location, negative, value);
    out = {box[0], box[1], box[0] + box[2], box[1] + box[3]};
}

void xamlAttribute_t::ParseLang(xamlStParse& walker, std::u16string_view value,
                                std::u16string_view& out) {
    // Only the part before the first hyphen is checked, or the whole value when there is none:
    // "en-US" checks "en". An empty part passes.
    const std::u16string_view tag = value.substr(0, value.find(u'-'));
    bool good = tag.size() <= 8;
    for (size_t i = 0; good && i < tag.size(); ++i)
        good = cmnLower(tag[i]) >= u'a' && cmnLower(tag[i]) <= u'z';
    if (!good) {
        walker.fail("xamlAttribute_t::ParseLang", "%ls[%u]: Invalid language code; lang: %ls",
                    value);
    }
    // A view of the caller's characters, not a copy, so they must outlive it.
    out = value;
}

cmnRef<xamlNode> xamlFindRscRef(xamlStParse& walker, std::u16string_view value,
                                xamlResourceClass wanted, const xamlUnresolved& event) {
    const std::u16string_view name = xamlParseStaticResource(cmnTrim(value));
    // A null data pointer, not an empty view, marks text that is no resource reference.
    if (!name.data())
        walker.fail(event.location, "%ls[%u]: Invalid resource reference format; ref: %ls", value);
    xamlNode* node = walker.findResource(name);
    // A resource of the wrong class is reported just like an unknown name, with the event of the
    // caller. The code below dereferences node, so this call has to throw.
    if (!node || !xamlIsOfClass(*node, wanted)) {
        cmnErrorLog::Add(event.category, event.code, cmnRecordAndThrow, event.location,
                         event.format, walker.part.name(), walker.line(), name);
    }
    walker.countUse(*node);
    return cmnRef<xamlNode>::share(node);
}

void xamlAttribute_t::writeBox(xmlAttributes& attributes, std::u16string_view name,
                               const cmnRect& box) {
    cmnString text;
    text.appendPoint(box.x0, box.y0);
    text.appendChar(u',');
    // Turns the edges back into width and height, the order that ParseBox reads.
    text.appendPoint(cmnRectWidth(box), cmnRectHeight(box));
    attributes.add(name, nullptr, text, true);
}

void xamlAttribute_t::writeFloat(xmlAttributes& attributes, std::u16string_view name, float value) {
    cmnString text;
    text.appendFloat(value);
    attributes.add(name, nullptr, text, true);
}

void xamlAttribute_t::writeRscRef(xmlAttributes& attributes, std::u16string_view name,
                                  const xamlNode& resource) {
    cmnString text(u"{StaticResource ");
    text.append(resource.resourceKey());
    text.appendChar(u'}');
    attributes.add(name, nullptr, text, true);
}

bool xamlAttributes_t::parse(xamlStParse& walker, const xmlAttributes& attributes, void* record,
                             uint32_t* seen) const {
    const auto event = [&](const char* format, std::u16string_view name) {
        cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, "xamlAttributes_t::parse", format,
                         walker.part.name(), walker.line(), name);
        return false;
    };
    // Bit n stands for rows_[n], so a table can have at most 32 rows.
    uint32_t found = 0;
    for (const xmlAttribute_t& attribute : attributes) {
        const uint32_t ns = attribute.nsId();
        uint32_t bit = 0;
        // Name and namespace must both match; an attribute that fits no row ends the parse.
        while (bit < count_ && !(rows_[bit].name == attribute.text && rows_[bit].namespaceId == ns))
            ++bit;
        if (bit == count_)
            return event("%ls[%u]: Unexpected attribute; nm: %ls", attribute.text);
        const xmlAttributeRow& row = rows_[bit];
        // Ignored attributes leave before the duplicate test and never set their bit, so they may
        // repeat and cannot satisfy required_.
        if (row.flags & xmlIgnored)
            continue;
        if (found >> bit & 1)
            return event("%ls[%u]: Duplicate attribute; nm: %ls", attribute.text);
        try {
            // A row without a store function accepts its attribute and counts it as found, without
            // looking at the value.
            if (row.store)
                row.store(walker.reader, attribute.value, record, &walker);
        } catch (const std::exception& failure) {
            // The exception goes to cmnPassOn first; only if that returns is it reduced to a
            // recorded event and a false result.
            cmnPassOn(failure);
            return event("%ls[%u]: Attribute parse failed; nm: %ls", attribute.text);
        }
        found |= 1u << bit;
    }
    if (const uint32_t missing = required_ & ~found) {
        // Names only the first gap in table order: required 1010 and found 0010 leave 1000, which
        // is row 3.
        return event("%ls[%u]: Required attribute missing; atr: %ls",
                     rows_[std::countr_zero(missing)].name);
    }
    // Written only on success. The record has no such protection: attributes stored before a
    // failure stay in it.
    if (seen)
        *seen = found;
    return true;
}

uint32_t xamlAttributes_t::read(xamlStParse& walker, const xmlAttributes& attributes, void* record,
                                const char* location, const char* failure) const {
    uint32_t seen = 0;
    if (!parse(walker, attributes, record, &seen))
        throw cmnException(location, failure, walker.part.name(), walker.line());
    // Lets the caller tell an absent optional attribute from one that was given.
    return seen;
}

void xamlCheckKey(xamlStParse& walker, const char* location, std::u16string_view element,
                  bool asResource, std::u16string_view key, bool hasName, const char* rule) {
    // Presence is judged by the data pointer, so an empty key with a non-null pointer counts as
    // given.
    if (asResource && !key.data())
        walker.fail(location, "%ls[%u]: %ls missing resource Key attribute", element);
    if (asResource && hasName) {
        walker.fail(location, "%ls[%u]: %ls resource may not have a Name attribute [M9.10]",
                    element);
    }
    // Outside a dictionary only the key is forbidden; a name is allowed there. rule is appended to
    // the message as it stands.
    if (!asResource && key.data()) {
        walker.fail(location, "%ls[%u]: %ls cannot have a Key outside a resource dictionary%hs",
                    element, rule);
    }
}
