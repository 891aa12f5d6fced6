/*
 * Checks CFF font sets from their packed bytes to the drawn outline. The cases change entries of a
 * CffBuilder, pack it and ask a PostScriptEngine for a glyph; the answer is the outline as text,
 * or the number of the error. In fonts made by glyphs(), glyph i draws a line to (i + 1, i + 1),
 * so the size tells which glyph was found and how it was scaled. Cases that keep one engine for
 * several requests also check that nothing wrong is left over from the request before.
 */
#include "fonts/postscript/cff.h"

#include <doctest/doctest.h>

#include <cstring>

#include "fonts/postscript/predefined.h"
#include "fonts/postscript/test_font_builder.h"
#include "fonts/truetype/test_font_builder.h"

namespace {

FontFile box(int size) {
    const std::string s = std::to_string(size);
    return type2("0 hmoveto " + s + " " + s + " rlineto endchar");
}

std::string boxOutline(int size) {
    const std::string s = std::to_string(size);
    return "m 0 0 l " + s + " " + s + " l 0 0";
}

CffBuilder glyphs(int count) {
    CffBuilder builder;
    for (int i = 0; i < count; ++i)
        builder.glyphs.push_back(box(i + 1));
    return builder;
}

// Each call has an engine of its own, so no font opened earlier can affect the answer.
std::string outlineOf(const CffBuilder& builder, std::uint32_t glyph = 0) {
    const FontFile font = builder.pack();
    PostScriptEngine engine;
    return engine.outline(PostScriptEngine::cffRequest(font, 1000), glyph);
}

std::string withTop(const std::string& entries) {
    CffBuilder builder = glyphs(1);
    builder.tops = {entries};
    return outlineOf(builder);
}

}  // namespace

TEST_CASE("fonts of a set") {
    CffBuilder builder = glyphs(1);
    builder.names = {"First", "Second"};
    builder.tops = {"", "0.002 0 0 0.002 0 0 esc7"};
    const FontFile font = builder.pack();
    PostScriptEngine engine;
    const auto named = [&](const char* name) {
        FzenFontRequest request = PostScriptEngine::cffRequest(font, 1000);
        std::strcpy(request.fontName.data(), name);
        return engine.outline(request, 0);
    };
    CHECK(named("") == boxOutline(1));
    CHECK(named("Second") == boxOutline(2));
    CHECK(named("First") == boxOutline(1));
    CHECK(named("Second") == boxOutline(2));
    // Names must agree in full: nine characters are asked for, Second has six. The failure must
    // not spoil the next request.
    CHECK(named("Secondary") == std::to_string(fzenPsErrorFontName));
    CHECK(named("") == boxOutline(1));
}

TEST_CASE("a synthetic font changes another one") {
    CffBuilder builder = glyphs(1);
    builder.names = {"First", "Second"};
    // The base is read at the place where entry 20 stands, so the matrix behind it wins and the
    // box has size 3, not 2.
    builder.tops = {"1 esc20 0.003 0 0 0.003 0 0 esc7", "0.002 0 0 0.002 0 0 esc7"};
    CHECK(outlineOf(builder) == boxOutline(3));
    builder.tops[0] = "1 esc20";
    CHECK(outlineOf(builder) == boxOutline(2));
    // Base 0 is the font itself, whose entry 20 is then met again while a base is being read. 2 is
    // one past the last font, -1 before the first.
    for (const char* base : {"0 esc20", "2 esc20", "-1 esc20"}) {
        builder.tops[0] = base;
        CHECK(outlineOf(builder) == std::to_string(fzenPsErrorSyntheticBase));
    }
}

TEST_CASE("fonts that cannot be opened") {
    CHECK(withTop("") == boxOutline(1));
    CHECK(withTop("5 esc39") == std::to_string(fzenPsErrorDict));
    CHECK(withTop("1 0.1234567890123456789012345678901234567890123456789012345678901234 op4") ==
          std::to_string(fzenPsErrorOutside));
    std::string many;
    for (int i = 0; i < 49; ++i)
        many += "1 ";
    CHECK(withTop(many + "op4") == std::to_string(fzenPsErrorOperands));
    CHECK(outlineOf(CffBuilder()) == std::to_string(fzenPsErrorNoCharStrings));

    PostScriptEngine engine;
    const auto opened = [&engine](const FontFile& font) {
        return engine.outline(PostScriptEngine::cffRequest(font, 1000), 0);
    };
    const FontFile program = {'%', '!', 'P', 'S', '-', 'A', 'd', 'o', 'b', 'e'};
    CHECK(opened(program) == std::to_string(fzenPsErrorNoPrivate));
    FontFile font = glyphs(1).pack();
    // Behind the 4 bytes of the header, two bytes count the names; this one follows. Only 1 to 4
    // are accepted.
    font[6] = 5;  // size of offsets
    CHECK(opened(font) == std::to_string(fzenPsErrorIndex));
    engine.release();
    CHECK(engine.isEmpty());
}

TEST_CASE("encodings") {
    CffBuilder builder = glyphs(10);
    const auto coded = [&builder](std::uint32_t code) {
        const FontFile font = builder.pack();
        PostScriptEngine engine;
        FzenFontRequest request = PostScriptEngine::cffRequest(font, 1000);
        request.symbolSet = 0x8100;
        return engine.outline(request, code);
    };
    // Standard codes: exclamation mark 33 is name 2, A 65 is name 34.
    CHECK(coded(33) == boxOutline(3));
    // In the predefined charset name 34 is glyph 34, but the font has only 10 glyphs. 69 is the
    // error for a missing character.
    CHECK(coded(65) == "69");
    builder.charset = {0, 0, 34, 0, 2, 0, 7, 0, 8, 0, 9, 0, 10, 0, 11, 0, 12, 0, 13};
    CHECK(coded(65) == boxOutline(2));
    CHECK(coded(33) == boxOutline(3));
    // Glyphs 1 and 2 have names 2 and 3, glyphs 3 to 9 names 34 to 40. Code 71 is name 40, so
    // glyph 9 and box 10; code 72 is one past the range.
    builder.charset = {1, 0, 2, 1, 0, 34, 6};
    CHECK(coded(65) == boxOutline(4));
    CHECK(coded(71) == boxOutline(10));
    CHECK(coded(72) == "69");
    // One range with a two-byte count, names 30 to 230, reaches beyond the 10 glyphs. Name 34 is
    // glyph 1 + 34 - 30 = 5, box 6.
    builder.charset = {2, 0, 30, 0, 200};
    CHECK(coded(65) == boxOutline(6));
    CHECK(coded(33) == "69");

    builder.encoding = {0, 2, 90, 80};
    CHECK(coded(80) == boxOutline(3));
    // Codes 100 and 101 are glyphs 1 and 2, codes 50 to 53 glyphs 3 to 6; 54 is one past the end.
    builder.encoding = {1, 2, 100, 1, 50, 3};
    CHECK(coded(101) == boxOutline(3));
    CHECK(coded(52) == boxOutline(6));
    CHECK(coded(54) == "69");
}

TEST_CASE("codes of a symbol set") {
    CffBuilder builder = glyphs(3);
    builder.charset = {0, 0, 73, 0, 80};  // h, o
    const FontFile font = builder.pack();
    // Code 1 gives number 2, the letter o: name 80, glyph 2, box 3. Numbers 0 and 4 lead to no
    // name. The context gets a bare pointer, so the table must outlive the requests.
    const FontBytes table = symbolTable({2, 0, 4});
    PostScriptEngine engine;
    engine.context.symbolSetTables[0] = table.data();
    FzenFontRequest request = PostScriptEngine::cffRequest(font, 1000);
    request.symbolSet = 0x55;
    CHECK(engine.outline(request, 1) == boxOutline(3));
    CHECK(engine.outline(request, 2) == "69");
    CHECK(engine.outline(request, 3) == "69");
}

TEST_CASE("predefined encodings and charsets") {
    CHECK(fzenCffEncodedName(fzenCffStandardEncoding, 251) == 149);  // germandbls
    CHECK(fzenCffEncodedName(fzenCffStandardEncoding, 200) == 131);  // dieresis
    CHECK(fzenCffEncodedName(fzenCffStandardEncoding, 160) == 0);
    CHECK(fzenCffEncodedName(fzenCffExpertEncoding, 255) == 378);  // Ydieresissmall
    CHECK(fzenCffEncodedName(fzenCffExpertEncoding, 86) == 266);   // ff
    CHECK(fzenCffCharsetGlyph(fzenCffIsoAdobe, 228) == 228);
    CHECK(fzenCffCharsetGlyph(fzenCffExpert, 378) == 165);
    CHECK(fzenCffCharsetGlyph(fzenCffExpertSubset, 346) == 86);
    CHECK(fzenCffCharsetGlyph(fzenCffExpertSubset, 378) == 0);
}

TEST_CASE("font dictionaries") {
    CffBuilder builder = glyphs(20);
    builder.fontDicts = {{"", "700 op20"}, {"0.002 0 0 0.002 0 0 esc7", ""}};
    // Glyphs 0 to 9 use dictionary 0, the others dictionary 1, and 20 closes the ranges. The
    // second font says the same with one byte per glyph behind the format, so glyph 10 is byte 11.
    builder.fontDictSelect = {3, 0, 2, 0, 0, 0, 0, 10, 1, 0, 20};
    const FontFile ranges = builder.pack();
    builder.fontDictSelect.assign(21, 0);
    std::fill(builder.fontDictSelect.begin() + 11, builder.fontDictSelect.end(), 1);
    const FontFile single = builder.pack();
    for (const FontFile* font : {&ranges, &single}) {
        PostScriptEngine engine;
        const FzenFontRequest request = PostScriptEngine::cffRequest(*font, 20);
        const auto advance = [&](std::uint32_t glyph) {
            FzenChar* character;
            engine.get(request, glyph, character);
            return character ? character->escapement : -1;
        };
        // Going back and forth forces a change of dictionary each time. Glyph 10 is box 11,
        // doubled by the matrix of dictionary 1.
        CHECK(engine.outline(request, 9) == boxOutline(10));
        CHECK(engine.outline(request, 10) == boxOutline(22));
        CHECK(engine.outline(request, 9) == boxOutline(10));
        CHECK(advance(15) == 0);  // not the other dictionary's
        CHECK(advance(3) == 700);
        CHECK(advance(16) == 0);
    }
    builder.fontDictSelect[0] = 4;
    CHECK(outlineOf(builder) == std::to_string(fzenPsErrorSelect));
}

TEST_CASE("the size of a font unit") {
    const char *unit = "1 0 0 1 0 0 esc7", *two = "0.002 0 0 0.002 0 0 esc7";
    struct Case {
        const char *top, *dictionary;  // its matrix; null: the font has no font dictionaries
        int alone, inOpenType;         // the size of a box of one unit, in thousandths of the em
    };
    // Without any matrix, the OpenType font takes its unit from the head table, 250 to the em:
    // 1000 / 250 = 4. A matrix in either dictionary overrides that. Two matrices are multiplied,
    // so the last case stays at 2.
    const Case cases[] = {{"", nullptr, 1, 4}, {two, nullptr, 2, 2}, {"", "", 1, 4},
                          {two, "", 2, 2},     {"", two, 2, 2},      {two, unit, 2, 2}};
    for (const Case& c : cases) {
        CAPTURE(std::string(c.top));
        CffBuilder builder = glyphs(1);
        builder.tops = {c.top};
        if (c.dictionary) {
            builder.fontDicts = {{c.dictionary, ""}};
            builder.fontDictSelect = {0, 0};
        }
        CHECK(outlineOf(builder) == boxOutline(c.alone));

        FontBuilder openType;
        openType.glyphs.emplace_back();
        openType.build();
        openType.tables["head"].set16(18, 250);
        openType.tables["CFF "].add(builder.pack());
        const FontFile font = openType.pack();
        PostScriptEngine engine;
        CHECK(engine.outline(PostScriptEngine::request(font, 1000), 0) == boxOutline(c.inOpenType));
    }
}

TEST_CASE("multiple masters") {
    // Two masters on one axis from 100 to 300; the first program makes the value a number from 0 to
    // 1, the second the weights.
    CffBuilder builder;
    // For the value 200 the first program gives (200 - 100) / 200 = 0.5 and the second the weights
    // 0.5 and 0.5. The glyph adds half of 100 and 200 to 10 and 20: 60 and 120.
    builder.strings = {type2("2 0 1 load 0 get 100 sub 200 div 0 put 1 0 0 1 store return"),
                       type2("1 0 1 load 0 get 1 put 1 1 get sub 0 put 0 0 0 2 store return")};
    builder.tops = {"2 200 2 391 392 esc24"};
    builder.glyphs = {type2("0 hmoveto 10 20 100 200 2 blend rlineto endchar")};
    const auto drawn = [&builder](std::uint16_t value) {
        const FontFile font = builder.pack();
        PostScriptEngine engine;
        FzenFontRequest request = PostScriptEngine::cffRequest(font, 1000);
        request.designValues[0] = value;
        return engine.outline(request, 0);
    };
    CHECK(drawn(0) == "m 0 0 l 60 120 l 0 0");  // the font's own value, half way
    CHECK(drawn(100) == "m 0 0 l 10 20 l 0 0");
    CHECK(drawn(300) == "m 0 0 l 110 220 l 0 0");
    CHECK(drawn(900) == "m 0 0 l 60 120 l 0 0");  // not on the axis

    // A program in a DICT computes operands: 300 and half of 100.
    builder.privateEntries = "op31 #1C #01 #2C #1C #00 #64 #8C #10 #0E op20";
    const FontFile font = builder.pack();
    PostScriptEngine engine;
    FzenChar* character;
    CHECK(engine.get(PostScriptEngine::cffRequest(font, 20), 0, character) == fzenOk);
    // The charstring has no width of its own, so it gets the default width: 300 + 0.5 * 100.
    CHECK(character->escapement == 350);

    // All programs of a DICT together have an end.
    const auto repeated = [](int count, const std::string& text) {
        std::string all;
        while (count-- > 0)
            all += text;
        return all;
    };
    // With so few subroutines the bias is 107, so -106 calls subroutine 1. 500 programs of 500
    // calls with 500 pairs each would run 125 million pairs; the limit must stop them long before.
    builder.globalSubrs = {type2(repeated(500, " -106 callgsubr")),
                           type2(repeated(500, " 1 drop"))};
    builder.privateEntries = repeated(500, " op31 #20 #1D #0E");
    const FontFile slow = builder.pack();
    WorkCount work(engine.context);
    CHECK(engine.get(PostScriptEngine::cffRequest(slow, 20), 0, character) == fzenPsErrorProgram);
    CHECK(work.steps < 10'000'000);

    // The slow private entries are still set, yet the error of the design comes first. A value off
    // the axis fails when it is the font's own, while in a request it falls back to the font's
    // value.
    builder.tops = {"2 900 2 391 392 esc24"};
    CHECK(drawn(0) == std::to_string(fzenPsErrorDesign));
    // Numbers up to 390 are CFF's standard strings. The font's own begin at 391, so 390 names no
    // program of it.
    builder.tops = {"2 200 2 390 392 esc24"};
    CHECK(drawn(0) == std::to_string(fzenPsErrorDesign));
}
