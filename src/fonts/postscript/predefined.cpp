/*
 * Looks up the encodings and charsets in tables of runs: a character code gives a name number, a
 * name number gives a glyph, and a code gives the text of its name. A table ends with an entry
 * whose count is zero, and that is where the loops stop. The text lookup first gets a number from
 * the standard encoding, then walks a list of words to that place. No memory is allocated, and
 * returned text points into constant data.
 */
#include "fonts/postscript/predefined.h"

// The published tables as ranges: `count` codes (or glyphs) with consecutive names.

namespace {

struct CodeRange {
    std::uint8_t code;
    std::uint16_t name;
    std::uint8_t count;
};

// {161, 96, 15} gives the codes 161 to 175 the names 96 to 110. Codes between two runs, such as
// 127 to 160, have no name.
constexpr CodeRange standardCodes[] = {
    {32, 1, 95},   {161, 96, 15}, {177, 111, 4}, {182, 115, 8}, {191, 123, 1},
    {193, 124, 8}, {202, 132, 2}, {205, 134, 4}, {225, 138, 1}, {227, 139, 1},
    {232, 140, 4}, {241, 144, 1}, {245, 145, 1}, {248, 146, 4}, {0, 0, 0},
};

constexpr CodeRange expertCodes[] = {
    {32, 1, 1},     {33, 229, 2},  {36, 231, 8},  {44, 13, 3},   {47, 99, 1},   {48, 239, 10},
    {58, 27, 2},    {60, 249, 4},  {65, 253, 5},  {73, 258, 1},  {76, 259, 4},  {82, 263, 3},
    {86, 266, 1},   {87, 109, 2},  {89, 267, 3},  {93, 270, 34}, {161, 304, 3}, {166, 307, 5},
    {172, 312, 1},  {175, 313, 1}, {178, 314, 2}, {182, 316, 3}, {188, 158, 1}, {189, 155, 1},
    {190, 163, 1},  {191, 319, 7}, {200, 326, 1}, {201, 150, 1}, {202, 164, 1}, {203, 169, 1},
    {204, 327, 52}, {0, 0, 0},
};

struct NameRange {
    std::uint16_t name, count;
};

constexpr NameRange isoAdobe[] = {{0, 229}, {0, 0}};

// The order matters here, because a glyph's number is the sum of the counts before it: name 13 is
// glyph 2 + 10 = 12.
constexpr NameRange expert[] = {
    {0, 2},   {229, 10}, {13, 3},  {99, 1},  {239, 10}, {27, 2},  {249, 18}, {109, 2},  {267, 52},
    {158, 1}, {155, 1},  {163, 1}, {319, 8}, {150, 1},  {164, 1}, {169, 1},  {327, 52}, {0, 0},
};

constexpr NameRange expertSubset[] = {
    {0, 2},    {231, 2}, {235, 4}, {13, 3},  {99, 1},  {239, 10}, {27, 2},   {249, 3},
    {253, 14}, {109, 2}, {267, 4}, {272, 1}, {300, 3}, {305, 1},  {314, 2},  {158, 1},
    {155, 1},  {163, 1}, {320, 7}, {150, 1}, {164, 1}, {169, 1},  {327, 20}, {0, 0},
};

// The standard strings 1 to 149, each with a space behind it.
constexpr std::string_view standardNames =
    "space exclam quotedbl numbersign dollar percent ampersand quoteright parenleft parenright "
    "asterisk plus comma hyphen period slash zero one two three four five six seven eight nine "
    "colon semicolon less equal greater question at A B C D E F G H I J K L M N O P Q R S T U V W "
    "X Y Z bracketleft backslash bracketright asciicircum underscore quoteleft a b c d e f g h i "
    "j k l m n o p q r s t u v w x y z braceleft bar braceright asciitilde exclamdown cent "
    "sterling fraction yen florin section currency quotesingle quotedblleft guillemotleft "
    "guilsinglleft guilsinglright fi fl endash dagger daggerdbl periodcentered paragraph bullet "
    "quotesinglbase quotedblbase quotedblright guillemotright ellipsis perthousand questiondown "
    "grave acute circumflex tilde macron breve dotaccent dieresis ring cedilla hungarumlaut "
    "ogonek caron emdash AE ordfeminine Lslash Oslash OE ordmasculine ae dotlessi lslash oslash "
    "oe germandbls ";

}  // namespace

std::uint16_t fzenCffEncodedName(FzenCffEncoding encoding, std::uint32_t code) {
    const CodeRange* range = encoding == fzenCffStandardEncoding ? standardCodes : expertCodes;
    // The first comparison keeps the unsigned subtraction from wrapping. Code 65 in the standard
    // table gives 1 + 65 - 32 = 34, the name "A".
    for (; range->count; ++range)
        if (code >= range->code && code - range->code < range->count)
            return static_cast<std::uint16_t>(range->name + code - range->code);
    return 0;
}

std::uint32_t fzenCffCharsetGlyph(FzenCffCharset charset, std::uint32_t name) {
    // Indexed by the enumerator, so the order has to stay that of FzenCffCharset.
    static constexpr const NameRange* charsets[] = {isoAdobe, expert, expertSubset};
    std::uint32_t glyph = 0;
    // The variable glyph counts the glyphs of the ranges already passed. Name 0 also gives 0, so
    // that result alone does not tell a missing name from the first glyph.
    for (const NameRange* range = charsets[charset]; range->count; glyph += range++->count)
        if (name >= range->name && name - range->name < range->count)
            return glyph + name - range->name;
    return 0;
}

std::string_view fzenPsStandardName(std::int32_t code) {
    // A negative code becomes a huge unsigned one, lies outside the runs and ends as empty text.
    int name = fzenCffEncodedName(fzenCffStandardEncoding, static_cast<std::uint32_t>(code));
    if (name == 0)
        return {};
    std::string_view names = standardNames;
    // Drops name - 1 words. Code 34 has number 3, so two words go and "quotedbl" is in front.
    while (--name > 0)
        names.remove_prefix(names.find(' ') + 1);
    return names.substr(0, names.find(' '));
}
