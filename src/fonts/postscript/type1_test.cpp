/*
 * Builds small Type 1, CID-keyed and CFF fonts in memory from readable charstring text, opens them
 * through PostScriptEngine and compares the result with text. That text is either a path such as
 * "m 5 0 l 15 0" or a bare error number, so one comparison covers success and failure.
 * Type1Builder, masters and cidFont assemble the fonts; outlineOf and hinted draw with an engine
 * of their own, while tests about switching between glyphs, designs or fonts keep one engine
 * throughout. The last test damages such fonts at random and checks that no memory stays behind.
 */
#include <doctest/doctest.h>

#include "fonts/postscript/errors.h"
#include "fonts/postscript/test_font_builder.h"
#include "fonts/truetype/test_font_builder.h"

namespace {

// The 5 in cornerOutline comes from the side bearing in front of this program: behind "5 600 hsbw"
// the path starts at 5, goes 10 right to 15 and 20 up. A glyph or subroutine that embeds corner
// needs that same side bearing to match cornerOutline.
const std::string corner = "0 hmoveto 10 hlineto 20 vlineto closepath endchar";
const std::string cornerOutline = "m 5 0 l 15 0 l 15 20 l 5 0";

std::string textOf(const FontFile& bytes) {
    return {bytes.begin(), bytes.end()};
}

FontFile bytesOf(const std::string& text) {
    return {text.begin(), text.end()};
}

struct Type1Builder {
    enum Form { binary, hexadecimal, segments };

    // `top` goes into the plain part behind FontMatrix and FontBBox, `entries` into the Private
    // dictionary in front of Subrs and CharStrings.
    std::string top, entries;
    // An empty string keeps its place in the count of the array but gets no entry, which makes a
    // subroutine that is declared and absent.
    std::vector<std::string> subrs;
    // The order matters: with the default symbol set, tests ask for a glyph by its position here.
    std::vector<std::pair<std::string, std::string>> glyphs = {{"A", "5 600 hsbw " + corner}};
    // Concerns the charstrings alone; the eexec part is encrypted either way. When false,
    // `entries` has to hold "/lenIV -1 def" as well, or the font contradicts its own strings.
    bool isEncrypted = true;

    // The length is taken after encryption, since that is how many bytes follow RD and its single
    // space.
    std::string string(const std::string& program) const {
        const FontFile bytes = isEncrypted ? encrypted(type1(program)) : type1(program);
        return std::to_string(bytes.size()) + " RD " + textOf(bytes);
    }

    std::string privatePart() const {
        std::string text =
            "dup /Private 9 dict dup begin /RD {string currentfile exch readstring pop} def\n" +
            entries;
        if (!subrs.empty())
            text += " /Subrs " + std::to_string(subrs.size()) + " array\n";
        // Even entries end in "noaccess put" and odd ones in NP, so a font with two or more
        // subroutines has the parser accept both endings.
        for (std::size_t i = 0; i < subrs.size(); ++i)
            if (!subrs[i].empty())
                text += "dup " + std::to_string(i) + " " + string(subrs[i]) +
                        (i % 2 ? " NP\n" : " noaccess put\n");
        text += " ND 2 index /CharStrings " + std::to_string(glyphs.size()) + " dict dup begin\n";
        for (const auto& [name, program] : glyphs)
            text += "/" + name + " " + string(program) + " ND\n";
        return text + "end end readonly put mark currentfile closefile\n";
    }

    FontFile pack(Form form = binary) const { return pack(privatePart(), form); }

    FontFile pack(const std::string& privateText, Form form) const {
        // The open parenthesis stands in a comment and must not begin a string, which would
        // swallow the keys behind it. The matrix mixes 0.001 with 1e-3, and the box has braces
        // with no space around them, to vary the number and array syntax. The reader skips the CR
        // and LF behind eexec before it decrypts.
        const std::string plain =
            "%!FontType1 (\n/FontMatrix [0.001 0 0 1e-3 0 0] def /FontBBox{0 0 9 9}def " + top +
            " currentfile eexec\r\n";
        // 55665 is the key that fzenT1EexecStart begins with; the two must agree.
        const std::string secret = textOf(encrypted(bytesOf(privateText), 55665));
        if (form == binary)
            return bytesOf(plain + secret);
        std::string file = plain;
        if (form == hexadecimal) {
            // High digits are lower case and low ones upper case, so byte AB becomes "aB", and a
            // line ends after 32 bytes. The mask with 15 is needed because char may be signed, and
            // the shift would then carry the sign along.
            for (std::size_t i = 0; i < secret.size(); ++i) {
                file +=
                    {"0123456789abcdef"[secret[i] >> 4 & 15], "0123456789ABCDEF"[secret[i] & 15]};
                file += i % 32 == 31 ? "\n" : "";
            }
            return bytesOf(file);
        }
        // The length is written in two bytes, lowest first, with two zeros behind: 300 becomes 44,
        // 1, 0, 0. Data must therefore stay below 65536 bytes.
        const auto segment = [](char kind, const std::string& data) {
            return std::string{'\x80', kind, char(data.size()), char(data.size() >> 8), 0, 0} +
                   data;
        };
        // Cutting the secret at byte 99 makes the reader join two binary segments into one
        // encrypted run. The two bytes at the end are shorter than a segment header, so the
        // reader's loop stops there.
        return bytesOf(segment(1, plain) + segment(2, secret.substr(0, 99)) +
                       segment(2, secret.substr(99)) + "\x80\x03");
    }
};

std::string outlineOf(const FontFile& font, std::uint32_t code = 0,
                      std::uint16_t symbolSet = fzenSymbolSetGlyphs) {
    // A new engine for each call keeps results independent of earlier fonts. After the release it
    // must be empty, also when the outline was an error, so each use of this function doubles as a
    // leak check.
    PostScriptEngine engine;
    FzenFontRequest request = PostScriptEngine::cffRequest(font, 1000);
    request.symbolSet = symbolSet;
    const std::string outline = engine.outline(request, code);
    engine.release();
    CHECK(engine.isEmpty());
    return outline;
}

// The points of the first glyph, hinted at 20 pixels an em, in sixteenths of a pixel.
std::vector<int> hinted(const FontFile& font, std::int32_t FzenPoint::*axis,
                        std::uint16_t design = 0) {
    PostScriptEngine engine;
    FzenFontRequest request = PostScriptEngine::cffRequest(font, 20, fzenKindCubic);
    // Both axes get the same design value; fonts without masters are requested with the default 0.
    request.designValues[0] = request.designValues[1] = design;
    FzenChar* character;
    REQUIRE(engine.get(request, 0, character) == fzenOk);
    std::vector<int> values;
    // The last stored point is left out: a path of one move and five lines gives six values.
    for (std::uint32_t i = 0; i + 1 < character->pointCount; ++i)
        values.push_back(character->points()[i].*axis);
    return values;
}

// Four masters on the axes weight and width; the glyph is a bar as high as the one and as wide as
// the other makes it.
Type1Builder masters() {
    Type1Builder builder;
    // Weight maps 100, 300 and 900 to 0, .8 and 1; width maps 100 and 500 to 0 and 1. The names in
    // the braces of /make must be passed over as part of a procedure: a FontMatrix read there
    // would have no matrix behind it.
    builder.top =
        "/BlendDesignPositions [[0 0][1 0][0 1][1 1]] def /BlendAxisTypes [/Weight /Width] def "
        "/BlendDesignMap [[[100 0][300 .8][900 1]][[100 0][500 1]]] def /WeightVector [.5 .5 0 0] "
        "def "
        "/Blend 3 dict dup begin /FontBBox {{0 0 0 0}{0 0 0 0}{9 9 9 9}{9 9 9 9}} def end def "
        "/make {/WeightVector exch def /FontMatrix get} def";
    builder.entries =
        "/BlueValues [0 0] def /Blend get begin /BlueScale [.04 .04 .04 .04] def /ForceBold [false "
        "true false true] def "
        "/StdHW [[50 70 50 70]] def end";
    // Each blended value is the first master's, followed by the differences of the other three.
    // The height is 60 plus 40 times the weights of masters 2 and 4, the width 200 plus 400 times
    // those of masters 3 and 4. With the vector .5 .5 0 0 that makes 80 and 200. The width is
    // popped on top, so hlineto takes it and vlineto gets the height.
    builder.glyphs = {
        {"A",
         "0 600 hsbw 0 60 40 0 40 4 14 callothersubr pop hstem 0 hmoveto "
         "60 200 40 0 40 0 400 400 8 15 callothersubr pop pop hlineto vlineto closepath endchar"}};
    return builder;
}

// Two font dictionaries, the second with twice the scale and without encryption, each with one
// subroutine and one glyph.
FontFile cidFont(const std::string& top = "") {
    // The two glyphs come first, then the subroutine of each dictionary. The second and fourth are
    // left plain, to go with the lenIV of -1 in the second dictionary.
    const FontFile strings[] = {encrypted(type1("5 600 hsbw 0 callsubr")),
                                type1("1 300 hsbw 0 callsubr"), encrypted(type1(corner)),
                                type1("0 hmoveto 3 4 rlineto endchar")};
    // The strings start at 15, behind 9 bytes of CID map and 6 of subroutine offsets.
    std::vector<int> at{9 + 6};
    for (const FontFile& string : strings)
        at.push_back(at.back() + static_cast<int>(string.size()));
    FontBytes data;
    // Three map entries of 1 dictionary byte and 2 offset bytes serve two glyphs, as the third
    // marks the end of the second. Three offsets follow at 9: the first dictionary reads the pair
    // at 9, the second the pair at 11, so the middle one ends one subroutine and begins the other.
    data.u8(0).u16(at[0]).u8(1).u16(at[1]).u8(0).u16(at[2]).words({at[2], at[3], at[4]});
    for (const FontFile& string : strings)
        data.add(string);
    // FontMatrix stands behind the Private dictionary but in front of put, so the reader still
    // counts it to this dictionary.
    const auto dictionary = [](const std::string& scale, const std::string& entries) {
        return "dup 0 9 dict begin /Private 9 dict dup begin /SDBytes 2 def /SubrCount 1 def " +
               entries + " end def /FontMatrix [" + scale + " 0 0 " + scale +
               " 0 0] def currentdict end put\n";
    };
    // `top` comes behind the regular keys, so a count given there replaces the earlier one. The 99
    // is not the length of the data; the reader passes over it and stops at StartData.
    return bytesOf(
        "%!\n/CIDInit /ProcSet findresource begin /CIDCount 2 def /CIDMapOffset 0 def /FDBytes 1 "
        "def /GDBytes 2 def /FDArray 2 array\n" +
        dictionary(".001", "/SubrMapOffset 9 def") +
        dictionary(".002", "/SubrMapOffset 11 def /lenIV -1 def") + top +
        " def (Binary) 99 StartData " + textOf(data));
}

}  // namespace

TEST_CASE("a Type 1 program in each of its forms") {
    Type1Builder builder;
    // Puts .notdef at position 0 and moves A to 1. An empty glyph is answered with 607, a position
    // or character without a glyph with 64.
    builder.glyphs.insert(builder.glyphs.begin(), {".notdef", "0 250 hsbw endchar"});
    for (const auto form : {builder.binary, builder.hexadecimal, builder.segments}) {
        CAPTURE(form);
        const FontFile font = builder.pack(form);
        CHECK(outlineOf(font, 0) == "607");
        CHECK(outlineOf(font, 1) == cornerOutline);
        CHECK(outlineOf(font, 2) == "64");
        CHECK(outlineOf(font, 'A', 0x8100) == cornerOutline);
        CHECK(outlineOf(font, 'B', 0x8100) == "64");
    }

    // As the 'CFF ' table of an OpenType font.
    FontBuilder wrapper;
    wrapper.glyphs.resize(2);
    wrapper.tables["CFF "].add(builder.pack());
    const FontFile font = wrapper.build();
    PostScriptEngine engine;
    CHECK(engine.outline(PostScriptEngine::request(font, 20), 1) == cornerOutline);

    builder.isEncrypted = false;
    builder.entries = "/lenIV -1 def";
    CHECK(outlineOf(builder.pack(), 1) == cornerOutline);
}

TEST_CASE("styles of Type 1 fonts") {
    // The flags add up: 1 bold, 2 family, 4 italic, 8 fixed pitch. The first Weight decides, so
    // Semibold, which is no part of "Bold", leaves 0 even with Bold behind it. Octal 157 is "o",
    // and a backslash before a line end vanishes, which spells Bold; so do the hexadecimal digits.
    // The angle -16#C is an integer other than 0 and sets italic, while -12.5 is no integer and
    // sets nothing.
    const std::pair<const char*, int> cases[] = {
        {"/Weight (Bold) def /Weight (Light) def", 1},
        {"/Weight (Semibold) def /Weight (Bold) def", 0},
        {"/Notice (a(b)\\) /Weight) def /Weight (B\\157\\\nld) def", 1},
        {"/Weight <42 6f6C64> def /FamilyName (Gothic) def", 3},
        {"/ItalicAngle -16#C def", 4},
        {"/ItalicAngle -12.5 def % /isFixedPitch false\n/isFixedPitch true def", 8},
    };
    for (const auto& [top, flags] : cases) {
        Type1Builder builder;
        builder.top = top;
        const FontFile font = builder.pack();
        PostScriptEngine engine;
        REQUIRE(engine.outline(PostScriptEngine::cffRequest(font, 20), 0) == cornerOutline);
        // The flags are read from the font that the outline just opened, so the REQUIRE above has
        // to come first.
        CHECK(engine.context.font->fontFlags == flags);
    }
}

TEST_CASE("malformed Type 1 programs") {
    // Each case spoils one thing in the plain part or the Private dictionary. Two axes need 1 << 2
    // = 4 weights, so a vector of two gives 339. Entries of the Private dictionary come before the
    // builder's own Subrs and CharStrings, so the reading meets the bad ones before glyph A is
    // found, and the glyph is answered with that error.
    const struct {
        std::string top, entries;
        int error;
    } cases[] = {
        {"}", "", 301},
        {"<zz>", "", 301},
        {"(" + std::string(1024, 'a') + ")", "", 301},
        {"/FontMatrix [1 0 0 1 0] def", "", 301},
        {"/FontBBox [0 0 1] def", "", 348},
        {"/BlendAxisTypes [/a /b] def /WeightVector [1 0] def", "", 339},
        {"/BlendAxisTypes [/a /b /c /d /e] def", "", 342},
        {"/BlendDesignMap [[[1 x]]] def", "", 344},
        {"", "/lenIV 4.0 def", 304},
        {"", "/lenIV 999 def", 314},
        {"", "/StdVW 50 def", 305},
        {"", "/StemSnapH [1 2 3 4 5 6 7 8 9 10 11 12 13] def", 337},
        {"", "/BlueShift [1 x] def", 358},
        {"", "/ForceBold 1 def", 1303},
        {"", "/Subrs 1 array dup 1 1 RD x NP", 313},
        {"", "/Subrs 1 array dup 0 1 RD x def", 312},
        {"", "/Subrs 1 array dup 0 9999 RD x NP", 312},
        {"", "/CharStrings 1 dict dup begin /A 9999 RD x ND", 314},
        {"", "/CharStrings 0 dict dup begin /A 1 RD x ND", 315},
    };
    for (const auto& c : cases) {
        INFO(c.top, c.entries);
        Type1Builder builder;
        builder.top = c.top;
        builder.entries = c.entries;
        CHECK(outlineOf(builder.pack()) == std::to_string(c.error));
    }
    // The text decrypts properly but has no Private key to seek.
    CHECK(outlineOf(Type1Builder().pack("/Public 1 dict", Type1Builder::binary)) == "303");
}

TEST_CASE("Type 1 charstrings") {
    // A flex is seven moves between othersubrs 1 and 0, with 2 after each move. The first goes to
    // a reference point, 5 to 35, and the second back to 15, where the first curve has its control
    // point. A depth of 0 makes both curves flat, and a single line to 65 is expected.
    const auto flexOf = [](const std::string& depth) {
        std::string program = "0 hmoveto 0 1 callothersubr ";
        for (const std::string& move :
             {std::string("30 0"), std::string("-20 0"), "10 " + depth, std::string("10 0"),
              std::string("10 0"), "10 -" + depth, std::string("10 0")})
            program += move + " rmoveto 0 2 callothersubr ";
        return program + "50 65 0 3 0 callothersubr pop pop setcurrentpoint 9 vlineto endchar";
    };
    // Operands without any command behind them: the expected 1201 must come from their number, as
    // a program that merely ends gives 314.
    std::string overflow;
    for (int i = 0; i < 53; ++i)
        overflow += "1 ";
    // Programs run behind "5 600 hsbw". With sbw the start moves to 1, 2, and adding 3.5 and -3.5
    // gives 4.5 and -1.5, expected as 5 and -1. Raw bytes check the number forms: 8C is 1, F7 00
    // is 108, FB 01 is -109. For seac the accent starts at 5 + 100 - 2 + 2 = 105: the glyph's side
    // bearing, the shift, less the accent's bearing as stated, plus the one it sets itself.
    const std::pair<std::string, std::string> cases[] = {
        {"1 2 rmoveto 3 4 rlineto 1 2 3 4 5 6 rrcurveto endchar",
         "m 6 2 l 9 6 c 10 8 13 12 18 18 l 6 2"},
        {"0 vmoveto 1 2 3 4 vhcurveto 1 2 3 4 hvcurveto endchar",
         "m 5 0 c 5 1 7 4 11 4 c 12 4 14 7 14 11 l 5 0"},
        {"1 2 moveto 3 4 lineto 5 6 7 8 9 1 curveto 1 hlineto endchar",
         "m 1 2 l 3 4 c 5 6 7 8 9 1 l 10 1 l 1 2"},
        // The current point stays where the closed contour ended.
        {"0 hmoveto 9 hlineto closepath 9 vlineto endchar",
         "m 5 0 l 14 0 l 5 0 m 14 0 l 14 9 l 14 0"},
        {"1 2 3 4 sbw 0 hmoveto dotsection 7 2 div -7 2 div rlineto endchar", "m 1 2 l 5 -1 l 1 2"},
        {"0 hmoveto #8C #F7 #00 rlineto #FB #01 hlineto 1 1 99 callothersubr endchar",
         "m 5 0 l 6 108 l -103 108 l 5 0"},
        {"0 callsubr", cornerOutline},
        {flexOf("4"), "m 5 0 c 15 0 25 4 35 4 c 45 4 55 0 65 0 l 65 9 l 5 0"},
        {flexOf("0"), "m 5 0 l 65 0 l 65 9 l 5 0"},
        // The accent's side bearing point goes 100, 200 from the base's.
        {"2 100 200 65 193 seac", cornerOutline + " m 105 200 l 106 201 l 105 200"},
        {"2 100 200 65 128 seac", "326"},
        {"2 100 200 65 66 seac", "326"},  // itself
        {"1 callsubr", "313"},
        {"9 callsubr", "313"},
        {"-1 callsubr", "313"},
        {"2 callsubr", "1229"},  // itself
        {"3 callsubr", "312"},   // without end
        {"0 hmoveto", "314"},
        {"#02", "325"},
        {"1 hlineto", "376"},
        {"1 rlineto", "1201"},
        {"1 0 div", "1201"},
        {"3 0 callothersubr", "1201"},
        {overflow, "1201"},
    };
    for (const auto& [program, outline] : cases) {
        INFO(std::string(program));
        Type1Builder builder;
        // Subroutine 1 is declared but absent, 2 calls itself and 3 has no return. The tested
        // program is glyph B at position 1; A and grave are there for seac to combine.
        builder.subrs = {corner, "", "2 callsubr", "dotsection"};
        builder.glyphs.push_back({"B", "5 600 hsbw " + program});
        builder.glyphs.push_back({"grave", "2 300 hsbw 0 hmoveto 1 1 rlineto endchar"});
        CHECK(outlineOf(builder.pack(), 1) == outline);
    }

    Type1Builder builder;
    builder.glyphs = {{"A", "0 600 hsbw 0 callsubr endchar"}};
    CHECK(outlineOf(builder.pack()) == "317");
    // Each subroutine calls the next one ten times.
    builder.subrs.resize(9);
    // Subroutines 0 to 7 get ten calls each and the last gets none. Nesting stays finite, but
    // running it all would enter subroutine 8 a hundred million times, so the interpreter has to
    // give up with 1229.
    for (int i = 0; i < 80; ++i)
        builder.subrs[i / 10] += std::to_string(i / 10 + 1) + " callsubr ";
    for (std::string& subr : builder.subrs)
        subr += "return";
    CHECK(outlineOf(builder.pack()) == "1229");
}

TEST_CASE("Type 1 hints") {
    using Values = std::vector<int>;
    Type1Builder builder;
    // 50 units are a pixel. Stems count from the side bearing.
    const std::string steps =
        " 0 hmoveto 70 hlineto 110 hlineto 70 hlineto 110 hlineto 70 hlineto endchar";
    builder.glyphs = {{"A", "20 600 hsbw 0 70 180 70 360 70 vstem3" + steps}};
    // The stems lie 180 units or 3.6 pixels apart. Under vstem3 they are expected 3 pixels apart,
    // 48 sixteenths, and as separate stems 4 pixels, 64.
    CHECK(hinted(builder.pack(), &FzenPoint::x) == Values{0, 16, 48, 64, 96, 112});
    builder.glyphs = {{"A", "20 600 hsbw 0 70 vstem 180 70 vstem 360 70 vstem" + steps}};
    CHECK(hinted(builder.pack(), &FzenPoint::x) == Values{0, 16, 64, 80, 128, 144});
    builder.entries = "/StdVW [ 79.5 ] def";
    // A stem of 70 units is 1.4 pixels and became one pixel above. The standard width of 79.5 is
    // nearly 1.6, so the stems are now two pixels wide, 32 sixteenths.
    CHECK(hinted(builder.pack(), &FzenPoint::x) == Values{0, 32, 64, 96, 128, 160});

    // A replacement adds its stems, here one in a zone, to those before.
    builder.entries = "/BlueValues [-10 0 670 690] def";
    builder.subrs = {"620 70 hstem return"};
    builder.glyphs = {{"A",
                       "0 600 hsbw 0 70 hstem 70 vmoveto 9 hlineto 0 1 3 callothersubr pop "
                       "callsubr 620 vlineto -620 vlineto endchar"}};
    // The top at 690 units is 13.8 pixels, but its zone begins at 670, or 13.4, so it lands on 13
    // pixels, 208. The last point is back at 16, which shows that the stem from before the
    // replacement still holds.
    CHECK(hinted(builder.pack(), &FzenPoint::y) == Values{16, 16, 208, 16});
}

TEST_CASE("Type 1 fonts with multiple masters") {
    Type1Builder builder = masters();
    const auto barOf = [](PostScriptEngine& engine, const FontFile& font, std::uint16_t weight,
                          std::uint16_t width) {
        FzenFontRequest request = PostScriptEngine::cffRequest(font, 20);
        request.designValues[0] = weight;
        request.designValues[1] = width;
        return engine.outline(request, 0);
    };
    const auto bar = [](const std::string& width, const std::string& height) {
        return "m 0 0 l " + width + " 0 l " + width + " " + height + " l 0 0";
    };
    const FontFile font = builder.pack();
    PostScriptEngine engine;
    // A weight of 0xFFFF leaves the font's own WeightVector in force.
    CHECK(barOf(engine, font, 0xFFFF, 0) == bar("200", "80"));
    CHECK(barOf(engine, font, 100, 500) == bar("600", "60"));
    // Weight 200 is halfway to 300, so .4, and width 200 is .25. The masters weigh .45, .3, .15
    // and .1, which gives a height of 60 + 40 * .4 = 76 and a width of 200 + 400 * .25 = 300.
    CHECK(barOf(engine, font, 200, 200) == bar("300", "76"));
    // Weight 600 maps to .9 and gives 96. A width above the map counts as its end, 500, whereas
    // the weight of 99 below is refused.
    CHECK(barOf(engine, font, 600, 999) == bar("600", "96"));
    CHECK(barOf(engine, font, 99, 100) == "354");

    // The stem of 76 units is a pixel and a half; the usual one of this weight, 58, makes it one.
    CHECK(hinted(font, &FzenPoint::y, 200).back() == 16);
    builder.entries = "";
    CHECK(hinted(builder.pack(), &FzenPoint::y, 200).back() == 32);

    // The later key replaces the earlier positions. A master at .5 is not at a corner of the
    // design space, which is an error.
    builder.top += " /BlendDesignPositions [[0 0][.5 0][0 1][1 1]] def";
    const FontFile between = builder.pack();
    CHECK(barOf(engine, between, 200, 200) == "347");
}

TEST_CASE("large Type 1 fonts make room for one another") {
    Type1Builder builder, subroutines;
    // The padding is a PostScript comment in the Private dictionary: it has to be decrypted and
    // kept, yet adds nothing to the glyphs.
    builder.entries = "% " + std::string(600'000, 'x') + "\n";
    subroutines.entries = builder.entries;
    // Their table is the larger part of the font.
    subroutines.subrs = {"10 hlineto 20 vlineto return"};
    // Only subroutine 0 has a program; the array still declares 50,000.
    subroutines.subrs.resize(50'000);
    subroutines.glyphs = {{"A", "5 600 hsbw 0 hmoveto 0 callsubr closepath endchar"}};
    const FontFile fonts[] = {builder.pack(), builder.pack(), subroutines.pack()};
    PostScriptEngine engine;
    // The second round asks at 21 rather than 20, so it does not repeat the requests of the first.
    // The outline stays the same.
    for (int round = 0; round < 2; ++round)
        for (const FontFile& font : fonts)
            CHECK(engine.outline(PostScriptEngine::cffRequest(font, 20 + round), 0) ==
                  cornerOutline);

    // The outline of a large glyph takes room, too.
    CffBuilder large;
    std::string calls = "0 hmoveto", lines;
    // 24 pairs make 48 operands, as many as a Type 2 charstring may stack. Called 700 times they
    // draw 16,800 lines. The operand -107 means subroutine 0, since Type 2 adds a bias of 107 to
    // the number in small fonts.
    for (int i = 0; i < 24; ++i)
        lines += i % 2 ? " 1 -1" : " 1 1";
    for (int i = 0; i < 700; ++i)
        calls += " -107 callsubr";
    large.subrs = {type2(lines + " rlineto return")};
    large.glyphs = {type2(calls + " endchar")};
    const FontFile before = large.pack();
    CHECK(engine.outline(PostScriptEngine::cffRequest(before, 20), 0).size() > 100'000);
    builder.entries = "% " + std::string(900'000, 'x') + "\n";
    const FontFile largest = builder.pack();
    CHECK(engine.outline(PostScriptEngine::cffRequest(largest, 20), 0) == cornerOutline);
}

TEST_CASE("CID-keyed Type 1 fonts") {
    const FontFile font = cidFont();
    PostScriptEngine engine;
    const FzenFontRequest request = PostScriptEngine::cffRequest(font, 20);
    // Asking for glyph 1 before glyph 0 on one engine shows that each selection brings its own
    // dictionary's matrix, subroutines and encryption. The second scale doubles the line from 1, 0
    // to 4, 4 into 2, 0 to 8, 8.
    CHECK(engine.outline(request, 1) == "m 2 0 l 8 8 l 2 0");
    CHECK(engine.outline(request, 0) == cornerOutline);
    CHECK(engine.outline(request, 2) == "315");
    CHECK(outlineOf(cidFont("/GDBytes 8 def")) == "315");
    CHECK(outlineOf(cidFont("/CIDMapOffset 999 def")) == "315");
    FontFile cut = font;
    // The last byte belongs to the second dictionary's subroutine, so glyph 1 is the one to
    // suffer.
    cut.pop_back();
    CHECK(outlineOf(cut, 1) == "361");
}

TEST_CASE("CFF fonts with Type 1 charstrings, and with encrypted ones") {
    // Bit 0 selects Type 1 charstrings and bit 1 encryption, so the three rounds are Type 1 plain,
    // Type 2 encrypted and Type 1 encrypted.
    for (const int kind : {1, 2, 3}) {
        const bool isType1 = kind & 1, isEncrypted = kind & 2;
        const auto string = [=](const std::string& program) {
            return isEncrypted ? encrypted(charString(program, isType1))
                               : charString(program, isType1);
        };
        CffBuilder builder;
        builder.tops = {isType1 ? "1 esc6" : ""};
        builder.privateEntries = isEncrypted ? "4 esc16" : "";
        builder.subrs = {string("10 hlineto 20 vlineto return")};
        // Both programs arrive at x = 5, one by its side bearing, the other by hmoveto. One stem
        // needs one mask byte, 80. The second glyph is the lone number 0 without endchar, left
        // unencrypted in all rounds.
        builder.glyphs = {
            string(isType1 ? "5 600 hsbw 0 hmoveto 0 callsubr endchar"
                           : "0 9 hstemhm hintmask #80 5 hmoveto -107 callsubr endchar"),
            {139}};
        CHECK(outlineOf(builder.pack()) == cornerOutline);
        CHECK(outlineOf(builder.pack(), 1) == (isType1 ? "314" : "1229"));
    }
}

TEST_CASE("damaged Type 1 fonts") {
    Type1Builder builder = masters();
    builder.isEncrypted = false;
    builder.entries += " /lenIV -1 def";
    builder.subrs = {corner, "0 70 180 70 360 70 hstem3 return"};
    builder.glyphs.push_back({"grave", "2 300 hsbw 1 1 3 callothersubr pop callsubr 0 callsubr"});
    builder.glyphs.push_back({"B", "5 600 hsbw 2 100 200 65 193 seac"});
    CffBuilder cff;
    cff.tops = {"1 esc6"};
    cff.privateEntries = "4 esc16";
    cff.subrs = {encrypted(type1(corner))};
    cff.glyphs.assign(3, encrypted(type1("5 600 hsbw 0 9 hstem 0 callsubr")));
    const FontFile wholes[] = {builder.pack(builder.hexadecimal), builder.pack(builder.segments),
                               cidFont(), cff.pack()};
    const FontFile privatePart = bytesOf(builder.privatePart());

    // The fixed seed gives the same damage in each run, so a failing round can be repeated.
    std::mt19937 random(1);
    int leaks = 0, drawn = 0;
    for (int round = 0; round < 3000; ++round) {
        // Damage behind the encryption spoils less than damage in front of it.
        const FontFile font =
            round % 2 ? builder.pack(textOf(damaged(privatePart, random)), builder.binary)
                      : damaged(wholes[round / 2 % 4], random);
        PostScriptEngine engine;
        FzenFontRequest request = PostScriptEngine::cffRequest(font, 20);
        request.designValues[0] = request.designValues[1] =
            static_cast<std::uint16_t>(random() % 999);
        drawn += drawAtRandom(engine, request, 3, random);
        engine.release();
        leaks += !engine.isEmpty();
    }
    CHECK(leaks == 0);
    // Guards against a test that passes because nearly everything was refused: the sum must exceed
    // one a round on average.
    CHECK(drawn > 3000);
}
