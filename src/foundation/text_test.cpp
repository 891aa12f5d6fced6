/*
 * Tests the formatter, the growable strings, the number parsers, trimming and temporary names,
 * mostly through tables of input and expected result. Conversions are compared as exact text,
 * including how much input a parser used and what a failed append leaves behind. Two tests change
 * state of the whole process, the locale and the installed memory pool, and put it back before
 * they end, because later tests rely on it.
 */
#include "foundation/text.h"

#include <clocale>
#include <ctime>
#include <limits>
#include <vector>

#include "foundation/failure.h"
#include "foundation/memory.h"
#include "foundation/parse.h"
#include "foundation/test_text.h"
#include "platform/file.h"

namespace {
// A failure becomes the text "format error", so the tables can list it like an ordinary result.
// Expected results must stay below 256 bytes.
template <class... Args>
std::string formatted(const char* format, const Args&... args) {
    char text[256];
    const ptrdiff_t length = cmnFormat(text, sizeof text, format, args...);
    return length < 0 ? "format error" : text;
}
}  // namespace

TEST_CASE("The formatter follows the arguments' types") {
    const char16_t* noText = nullptr;
    // The length letters in a format do not decide how an argument is read: %ls takes narrow text,
    // and %d prints 1 << 40 in full. The conversion still picks the sign, so a 32-bit -1 under %lu
    // gives 4294967295.
    struct {
        std::string got;
        const char* wanted;
    } const cases[] = {
        {formatted("%ls %s %hs", "narrow", u"w\u00EFde", std::u16string_view(u"view!", 4)),
         "narrow w\xC3\xAF"
         "de view"},
        {formatted("%ls[%u]: %d%%", noText, 4294967295u, -5), "(null)[4294967295]: -5%"},
        {formatted("%lu %ld %d", int32_t{-1}, 0xFFFFFFFFu, int64_t{1} << 40),
         "4294967295 -1 1099511627776"},
        {formatted("%08X-%04X-%02x|%5d|%-5d|%+d|%.3d", 0xABCu, uint16_t{7}, uint8_t{255}, -42, 42,
                   1, 7),
         "00000ABC-0007-ff|  -42|42   |+1|007"},
        {formatted("%g %g %g %.2f %08.3f %e", 0.1, 1e-7, 1234567.0, 2.345f, -3.14159, 12.0),
         "0.1 1e-07 1.23457e+06 2.35 -003.142 1.200000e+01"},
        {formatted("%.3s|%5s|%-4s|%*d", "abcdef", "ab", u"x", 4, 9), "abc|   ab|x   |   9"},
        {formatted("%c%c", 'a', u'\u00E9'), "a\xC3\xA9"},
        {formatted("%s", 12), "12"},
        {formatted("%d"), "format error"},
        {formatted("%q", 1), "format error"},
        {formatted("%"), "format error"},
    };
    for (const auto& [got, wanted] : cases)
        CHECK(got == wanted);

    char small[6];
    // The result is the full length, 4 letters and 2 bytes, though only 5 bytes and the NUL fit.
    // The last character would be split, so it is left out entirely.
    CHECK(cmnFormat(small, sizeof small, "%s", "abcd\xC3\xA9") == 6);
    CHECK(std::string(small) == "abcd");  // no half character
}

TEST_CASE("Strings append, grow and convert") {
    cmnString text(u"ab");
    CHECK(text.length() == 2);
    text.appendMulti(u"c");
    text.appendUtf8("\xF0\x9F\x98\x80");
    // The source is the text's own block.
    text.append(text);
    CHECK(text == u"abc\U0001F600abc\U0001F600");

    cmnString filled;
    CHECK(filled.appendFormat("%300d", 7));
    CHECK(filled.length() == 300);
    CHECK(filled.appendFormat(u"%ls", u""));
    // The formatter may have written "more " before it met the bad conversion; the length and the
    // NUL must still be at 300.
    CHECK_FALSE(filled.appendFormat("more %y", 1));
    CHECK(filled.length() == 300);
    CHECK(std::u16string_view(filled.c_str()).length() == 300);

    cmnStringA bytes(std::u16string_view(u"A\u00E9"));
    // The euro sign becomes three bytes. The surrogate without its partner becomes U+FFFD, the
    // bytes EF BF BD.
    bytes.appendUtf8(u"\u20AC\xD800");
    CHECK(bytes == "A\xE9\xE2\x82\xAC\xEF\xBF\xBD");

    // Both own their blocks: assigning to one and truncating the other must not show in each
    // other.
    cmnString copy = text;
    text = cmnString(u"other");
    copy.truncate(1);
    CHECK(copy == u"a");
    CHECK(text.equals(u"other"));
}

TEST_CASE("Floats in markup are short and have a point") {
    // A German locale has a decimal comma, which must not get into markup. Where it is not
    // installed, the cases run in the current locale.
    const bool german = std::setlocale(LC_ALL, "de_DE.UTF-8") != nullptr;
    // The float nearest to 123456.789 is 123456.7890625, hence the last digits. Values beyond 32
    // bits and those below 0.1 take the %g form.
    const std::pair<float, const char16_t*> cases[] = {
        {2.5f, u"2.5"},     {0.1f, u"0.1"},     {-3, u"-3"},
        {0, u"0"},          {1.0000004f, u"1"}, {123456.789f, u"123456.789063"},
        {12.34f, u"12.34"}, {-0.05f, u"-0.05"}, {0.00012345678f, u"0.000123457"},
        {1e-7f, u"1e-07"},  {3e9f, u"3e+09"},   {std::numeric_limits<float>::infinity(), u"inf"},
    };
    for (const auto& [value, wanted] : cases) {
        cmnString text;
        text.appendFloat(value);
        CHECK(text == wanted);
    }
    cmnString point;
    point.appendPoint(1.5f, -2);
    CHECK(point == u"1.5,-2");
    if (german)
        std::setlocale(LC_ALL, "C");
}

TEST_CASE("Numbers are read at 32 bits") {
    // Values out of range stop at the limit instead of wrapping: 4294967361 is 2^32 + 65 and must
    // not give 65. Leading blanks count as used, so " 42px" uses 3, while "0x" without digits is
    // the number 0 and uses 1.
    struct {
        const char16_t* text;
        int base;
        uint32_t asUnsigned;
        int32_t asSigned;
        size_t used;
    } const cases[] = {
        {u" 42px", 10, 42, 42, 3},
        {u"-1", 10, 0xFFFFFFFF, -1, 2},
        {u"4294967361", 10, 0xFFFFFFFF, INT32_MAX, 10},
        {u"-99999999999999999999", 10, 0xFFFFFFFF, INT32_MIN, 21},
        {u"0x1Fg", 0, 31, 31, 4},
        {u"0x1F", 16, 31, 31, 4},
        {u"0x", 0, 0, 0, 1},
        {u"017", 0, 15, 15, 3},
        {u"x", 10, 0, 0, 0},
        {u"- 1", 10, 0, 0, 0},
    };
    for (const auto& c : cases) {
        // A start value that no case expects shows a parser that fails to set it.
        size_t used = 99;
        CAPTURE(c.text);
        CHECK(parseU32(c.text, c.base, &used) == c.asUnsigned);
        CHECK(used == c.used);
        CHECK(parseI32(platformNarrow(c.text), c.base) == c.asSigned);
    }

    int32_t number = 5;
    // Blanks on both sides are accepted, but nothing else may surround the number.
    CHECK(parseWhole(u" -2147483648 ", number));
    CHECK(number == INT32_MIN);
    CHECK_FALSE(parseWhole(u"2147483648", number));
    CHECK_FALSE(parseWhole("1 2", number));
    CHECK_FALSE(parseWhole("", number));

    double real = 0;
    // Too large becomes infinity and too small becomes zero; neither is refused.
    for (const auto& [text, wanted] : {std::pair<const char16_t*, double>{u"-1.5e2", -150},
                                       {u"+.25", .25},
                                       {u"7.", 7},
                                       {u"1e999", std::numeric_limits<double>::infinity()},
                                       {u"-1e-999", 0}}) {
        CAPTURE(text);
        CHECK(parseWhole(text, real));
        CHECK(real == wanted);
    }
    // The C library's strtod would accept "inf", "nan" and "0x10"; here they are refused.
    for (const char16_t* text : {u"", u"inf", u"nan", u"0x10", u"--1", u"1,5", u"."})
        CHECK_FALSE(parseWhole(text, real));
    size_t used;
    CHECK(parseDouble("3.5,4", &used) == 3.5);
    CHECK(used == 3);
    // The exponent has to cancel the 100 zeros. Used are 1 + 100 digits and the 5 characters of
    // "e-100", 106 together.
    CHECK(parseDouble(u"1" + std::u16string(100, u'0') + u"e-100", &used) == 1);
    CHECK(used == 106);
}

TEST_CASE("Numbers without anything between them are read one by one") {
    std::u16string list;
    constexpr int count = 200000;
    for (int i = 0; i < count; ++i)
        list += u"-0.5";
    const std::clock_t begin = std::clock();
    int wrong = 0;
    std::u16string_view rest = list;
    for (size_t used; !rest.empty(); rest.remove_prefix(used))
        wrong += parseDouble(rest, &used) != -0.5 || used != 4;
    CHECK(wrong == 0);
    // The list has 800000 characters. A parser that went through the whole rest for each number
    // would need about 80 billion steps and miss this generous limit.
    CHECK(std::clock() - begin < 5 * CLOCKS_PER_SEC);
}

TEST_CASE("Case is folded for ASCII alone, and white space trimmed") {
    CHECK(cmnEqualNoCase(u"/Pages/1.FPage", u"/pages/1.fpagE"));
    CHECK_FALSE(cmnEqualNoCase(u"\u00C9", u"\u00E9"));
    char16_t text[] = u"\t a b\r\n ";
    CHECK(cmnWcsTrim(text) == std::u16string_view(u"a b"));
    char16_t blank[] = u"  ";
    CHECK(cmnWcsTrim(blank) == std::u16string_view());
}

TEST_CASE("Temporary names are new and bounded") {
    char16_t first[260], second[260];
    REQUIRE(cmnTempFileName(first, u"lx") == 0);
    REQUIRE(cmnTempFileName(second, u"lx") == 0);
    CHECK(std::u16string_view(first) != second);
    CHECK_FALSE(platformFileExists(first));
    // The prefix of 230, the identifier of 36 and ".tmp" make 270 units, too many for 260 whatever
    // the folder is.
    CHECK(cmnTempFileName(first, std::u16string(230, u'x').c_str()) == 122);
}

TEST_CASE("Without memory strings throw and keep their text") {
    std::vector<char> area(16384);
    // A pool of 16 KB makes memory run out quickly. Results go into variables declared outside the
    // block, so the checks run after the former pool is back.
    ImxMemPool* before = ImxMemInstallPool(ImxPoolCreate(area.data(), area.size()));
    std::string message, bare;
    bool lacked = false, kept;
    {
        cmnString text(u"kept");
        try {
            for (;;)
                text.appendFormat("%200d", 1);
        } catch (const std::bad_alloc&) {
            lacked = true;
        }
        try {
            // The view claims 2^31 units behind an empty literal. The size check throws before
            // they are read.
            text.append({u"", size_t{1} << 31});
        } catch (const cmnException& e) {
            message = e.what();
        }
        // Appends succeed whole or not at all, so beyond the first 4 units the length is a
        // multiple of 200.
        kept = text.view().substr(0, 4) == u"kept" && text.length() % 200 == 4;
        // With nothing left at all an exception still tells its place.
        std::vector<void*> blocks;
        // Reserved first, so that push_back needs no memory of its own for up to 2000 blocks.
        blocks.reserve(2000);
        while (void* block = ImxMemAlloc(1))
            blocks.push_back(block);
        const cmnException e("place", "%s", std::string(1000, 'x'));
        // Copying the exception has to work without memory too; only the place is left of its
        // message.
        const cmnException copy = e;
        bare = copy.what();
        for (void* block : blocks)
            ImxMemFree(block);
    }
    // Comes after the inner block, so the text has returned its memory while its own pool was
    // still installed.
    ImxMemInstallPool(before);
    CHECK(lacked);
    CHECK(message.starts_with("cmnString::_grow: Failed to grow buffer; sz: "));
    CHECK(bare == "place");
    CHECK(kept);
}
