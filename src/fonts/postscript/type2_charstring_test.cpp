/*
 * Checks the Type 2 charstring interpreter from outside: small programs written as text go through
 * type2 and CffBuilder into a packed font, and PostScriptEngine answers with an outline as text or
 * with a character. A failed outline arrives as its error number in decimal, so good and bad
 * programs are compared in the same way. The helpers make a new engine for each call, so no case
 * can lean on glyphs remembered from another. Only the work test asks one engine twice, to see
 * what a repeat costs.
 */
#include "fonts/postscript/type2_charstring.h"

#include <doctest/doctest.h>

#include "fonts/postscript/errors.h"
#include "fonts/postscript/test_font_builder.h"

namespace {

// Private operators 20 and 21 are the default and the nominal width. A glyph without a width
// operand therefore gets 500, and one with -30 gets 600 - 30 = 570.
CffBuilder builderOf(const std::string& program) {
    CffBuilder builder;
    builder.privateEntries = "500 op20 600 op21";
    builder.glyphs = {type2(program)};
    return builder;
}

std::string outlineOf(const CffBuilder& builder) {
    // At size 1000 the text shows the numbers of the program itself, so expected points can be
    // worked out by hand.
    const FontFile font = builder.pack();
    PostScriptEngine engine;
    return engine.outline(PostScriptEngine::cffRequest(font, 1000), 0);
}

std::string outlineOf(const std::string& program) {
    return outlineOf(builderOf(program));
}

int advanceOf(const std::string& program) {
    const FontFile font = builderOf(program).pack();
    PostScriptEngine engine;
    FzenChar* character;
    engine.get(PostScriptEngine::cffRequest(font, 20), 0, character);
    // Without a character the answer is -1, which no case expects as a width.
    return character ? character->escapement : -1;
}

// Copies are joined without a separator, so the text must bring its own space where tokens have to
// stay apart.
std::string repeated(int count, const std::string& text) {
    std::string result;
    for (int i = 0; i < count; ++i)
        result += text;
    return result;
}

}  // namespace

// Operands are relative, the expected points absolute: m moves, l draws a line, c a curve with its
// two control points first. From 10 20 the operands 1 2 3 4 of rlineto lead to 11 22 and 14 26,
// and the last l closes the contour.
TEST_CASE("path operators") {
    // The last operand of flex1 goes along the axis with the larger sum. With 1 30 5 7 9 in x (52)
    // against 2 40 6 8 10 in y (66), the curve ends at y 66 + 11 = 77 and x returns to 0. With 50
    // in place of 1 the x sum is 101, and the end is 112 0.
    const struct {
        const char* program;
        const char* outline;
    } cases[] = {
        {"10 20 rmoveto 1 2 3 4 rlineto", "m 10 20 l 11 22 l 14 26 l 10 20"},
        {"10 hmoveto 1 2 3 hlineto", "m 10 0 l 11 0 l 11 2 l 14 2 l 10 0"},
        {"10 vmoveto 1 2 3 vlineto", "m 0 10 l 0 11 l 2 11 l 2 14 l 0 10"},
        {"0 hmoveto 1 2 3 4 5 6 rrcurveto", "m 0 0 c 1 2 4 6 9 12 l 0 0"},
        {"0 hmoveto 1 2 3 4 5 6 7 8 rcurveline", "m 0 0 c 1 2 4 6 9 12 l 16 20 l 0 0"},
        {"0 hmoveto 7 8 1 2 3 4 5 6 rlinecurve", "m 0 0 l 7 8 c 8 10 11 14 16 20 l 0 0"},
        {"0 hmoveto 9 1 2 3 4 vvcurveto", "m 0 0 c 9 1 11 4 11 8 l 0 0"},
        {"0 hmoveto 9 1 2 3 4 hhcurveto", "m 0 0 c 1 9 3 12 7 12 l 0 0"},
        {"0 hmoveto 1 2 3 4 5 6 7 8 9 vhcurveto", "m 0 0 c 0 1 2 4 6 4 c 11 4 17 11 26 19 l 0 0"},
        {"0 hmoveto 1 2 3 4 5 hvcurveto", "m 0 0 c 1 0 3 3 8 7 l 0 0"},
        // Contours that end where they began need no closing line; moves alone leave nothing.
        {"0 hmoveto 5 5 5 hlineto -5 vlineto 50 hmoveto 60 hmoveto",
         "m 0 0 l 5 0 l 5 5 l 10 5 l 10 0 l 0 0"},
        // Fractions add up before they are rounded.
        {"0 hmoveto 0.25 0.25 0.25 0.25 0.25 0.25 0.25 0.25 rlineto",
         "m 0 0 l 0 0 l 1 1 l 1 1 l 1 1 l 0 0"},
        {"0 hmoveto 1 40 2 3 4 5 6 hflex", "m 0 0 c 1 0 41 2 44 2 c 48 2 53 0 59 0 l 0 0"},
        {"0 hmoveto 1 2 40 50 5 6 7 8 9 hflex1",
         "m 0 0 c 1 2 41 52 46 52 c 52 52 59 60 68 0 l 0 0"},
        {"0 hmoveto 1 2 30 40 5 6 7 8 9 10 11 flex1",
         "m 0 0 c 1 2 31 42 36 48 c 43 56 52 66 0 77 l 0 0"},
        {"0 hmoveto 50 2 30 40 5 6 7 8 9 10 11 flex1",
         "m 0 0 c 50 2 80 42 85 48 c 92 56 101 66 112 0 l 0 0"},
        {"0 hmoveto 1 2 30 40 5 6 7 8 9 10 11 12 50 flex",
         "m 0 0 c 1 2 31 42 36 48 c 43 56 52 66 63 78 l 0 0"},
        // A joint nearer than a quarter of a pixel makes a line.
        {"0 hmoveto 10 0 10 0.1 10 0 10 0 10 0 10 0 50 flex 5 vlineto",
         "m 0 0 l 60 0 l 60 5 l 0 0"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.program);
        CHECK(outlineOf(std::string(c.program) + " endchar") == c.outline);
    }
}

TEST_CASE("arithmetic") {
    // Each ends with one number on the stack.
    const struct {
        const char* program;
        double result;
    } cases[] = {
        {"7 2 div 2 mul", 7},          {"-7 abs 3 add", 10},
        {"7 10 sub neg", 3},           {"16 sqrt", 4},
        {"1 2 3 drop exch drop", 2},   {"3 dup mul", 9},
        {"5 6 7 8 2 index", 6},        {"5 6 7 -1 index", 7},
        {"11 12 13 3 1 roll", 12},     {"11 12 13 3 -1 roll", 11},
        {"4 5 1 2 ifelse", 4},         {"4 5 2 1 ifelse", 5},
        {"3 3 eq 0 and 1 or", 1},      {"8 not", 0},
        {"42 5 put 1 drop 5 get", 42},
    };
    for (const auto& c : cases) {
        CAPTURE(c.program);
        std::ostringstream expected;
        // The result shows as the y of the second point. The line after it rises by 9 minus the
        // result, so 7 gives 0 7 and then 9 9.
        expected << "m 0 0 l 0 " << c.result << " l 9 9 l 0 0";
        // Moves the result away from whatever lies below it.
        const std::string program = std::string(c.program) +
                                    " 20 put 0 hstem 0 0 rmoveto 0 20 get rlineto 9 9 20 get sub "
                                    "rlineto endchar";
        CHECK(outlineOf(program) == expected.str());
    }
}

TEST_CASE("widths") {
    // A width is one operand more than the first stack-clearing operator takes: the first of three
    // before rmoveto, or the odd one before stem pairs. The later 99 is a plain coordinate.
    CHECK(advanceOf("1 2 rmoveto 99 hlineto endchar") == 500);
    CHECK(advanceOf("-30 1 2 rmoveto 99 hlineto endchar") == 570);
    CHECK(advanceOf("-30 1 hmoveto 99 vlineto endchar") == 570);
    // The stem hint has already given the width, so the spare 1 before rmoveto must not replace
    // it.
    CHECK(advanceOf("-30 0 20 hstem 1 2 3 rmoveto 99 hlineto endchar") == 570);
    // The pair before hintmask counts as a stem, which is why one mask byte follows.
    CHECK(advanceOf("-30 0 20 hintmask #80 1 hmoveto 99 vlineto endchar") == 570);
    CHECK(advanceOf("-30 endchar") == 570);
    CHECK(advanceOf("endchar") == 500);
}

TEST_CASE("stems and masks") {
    const std::string end = " 1 hmoveto 9 9 rlineto endchar";
    const std::string drawn = "m 1 0 l 10 9 l 1 0";
    // A mask has a bit a stem.
    CHECK(outlineOf("0 1 1 1 hstemhm 5 1 hintmask #E0" + end) == drawn);
    // Eighteen numbers are nine stems, so the mask takes two bytes.
    CHECK(outlineOf(repeated(18, " 1") + " hstemhm hintmask #80 #80" + end) == drawn);
    // Four times 24 pairs make 96 stems, which are accepted; the next line adds one more and is
    // refused.
    CHECK(outlineOf(repeated(4, repeated(48, " 1") + " hstemhm") + end) == drawn);
    CHECK(outlineOf(repeated(4, repeated(48, " 1") + " hstemhm") + " 1 1 vstemhm" + end) == "350");
}

TEST_CASE("subroutines") {
    // With so few subroutines the format adds 107 to the number: -107 is the first, -106 the
    // second. The endchar inside the global one ends the glyph, and the 99 left over does no harm.
    CffBuilder builder = builderOf("0 hmoveto -107 callsubr -106 callgsubr endchar");
    builder.subrs = {type2("5 hlineto return")};
    builder.globalSubrs = {type2("return"), type2("6 vlineto 99 endchar")};
    CHECK(outlineOf(builder) == "m 0 0 l 5 0 l 5 6 l 0 0");
    // There is one local subroutine only, so -106 points past the end.
    builder.glyphs = {type2("0 hmoveto -106 callsubr endchar")};
    CHECK(outlineOf(builder) == std::to_string(fzenPsErrorProgram));

    // Ten levels and no more; and no end of work below them.
    const auto nested = [](int levels, int calls, const char* last) {
        CffBuilder deep = builderOf("0 hmoveto -107 callsubr endchar");
        // The subroutine at index i - 1 calls the one at index i: for i = 1 it writes -106
        // callsubr. These have no return and end with their bytes.
        for (int i = 1; i < levels; ++i)
            deep.subrs.push_back(
                type2(repeated(calls, " " + std::to_string(i - 107) + " callsubr")));
        deep.subrs.push_back(type2(last));
        return outlineOf(deep);
    };
    CHECK(nested(10, 1, "5 5 rlineto") == "m 0 0 l 5 5 l 0 0");
    CHECK(nested(11, 1, "5 5 rlineto") == std::to_string(fzenPsErrorProgram));
    // Nine levels are within the depth limit, but 50 calls on eight of them would run the last one
    // 50 to the power of 8 times. Only a bound on work stops this.
    CHECK(nested(9, 50, "return") == std::to_string(fzenPsErrorProgram));
}

TEST_CASE("work counts by the bytes that are read") {
    // Few operators, but many numbers before each; called a thousand times, or without end.
    const std::string numbers = repeated(47, " 1.5") + " rmoveto";
    const auto builderWith = [&](int calls) {
        CffBuilder builder = builderOf("0 hmoveto -107 callsubr endchar");
        // Two levels multiply: 32 calls on each run the numbers 1,024 times, 500 calls 250,000
        // times. A fraction takes five bytes in Type 2, so one run reads 236 bytes and 1,024 runs
        // about 241,000, above the least of 200,000.
        builder.subrs = {type2(repeated(calls, " -106 callsubr")),
                         type2(repeated(calls, " -105 callsubr")), type2(numbers)};
        return builder.pack();
    };
    std::string text = "%!\n" + repeated(200'000, "a ");
    struct Case {
        FontFile font;
        std::uint16_t result;
        std::uint64_t least, most;  // work
    };
    const Case cases[] = {{builderWith(32), fzenErrorBlank, 200'000, 1'000'000},
                          {builderWith(500), fzenPsErrorProgram, 2'000'000, 10'000'000},
                          {{text.begin(), text.end()}, fzenPsErrorNoPrivate, 400'000, 10'000'000}};
    for (const Case& c : cases) {
        CAPTURE(c.result);
        PostScriptEngine engine;
        WorkCount work(engine.context);
        FzenChar* character;
        // The second request must give the same result within 1,000 steps, so failures have to be
        // remembered as well.
        for (const bool isFirst : {true, false}) {
            work.steps = 0;
            CHECK(engine.get(PostScriptEngine::cffRequest(c.font, 20), 0, character) == c.result);
            CHECK(work.steps >= (isFirst ? c.least : 0));
            CHECK(work.steps <= (isFirst ? c.most : 1000));
        }
    }
}

TEST_CASE("accented characters") {
    // Glyphs 34, 125 of the usual charset: A, acute (code 194).
    CffBuilder builder;
    builder.glyphs.assign(130, type2("endchar"));
    builder.glyphs[34] = type2("0 hmoveto 10 10 rlineto endchar");
    builder.glyphs[125] = type2("-100 2 hmoveto 5 vlineto 1 1 rlineto endchar");
    // The operands are the width 33, the accent's offset 300 400 and the codes of base and accent.
    // The accent starts at x 2, so it lands on 302 400.
    builder.glyphs[0] = type2("33 300 400 65 194 endchar");
    CHECK(outlineOf(builder) == "m 0 0 l 10 10 l 0 0 m 302 400 l 302 405 l 303 406 l 302 400");

    builder.glyphs[0] = type2("300 400 65 endchar");
    CHECK(outlineOf(builder) == std::to_string(fzenPsErrorAccent));
    // Code 3 has no glyph in the standard encoding.
    builder.glyphs[0] = type2("300 400 65 3 endchar");
    CHECK(outlineOf(builder) == "69");
    // Now the base is itself composed of two glyphs, which is refused.
    builder.glyphs[34] = builder.glyphs[0] = type2("300 400 65 194 endchar");
    CHECK(outlineOf(builder) == std::to_string(fzenPsErrorAccent));
}

TEST_CASE("programs that go wrong") {
    const struct {
        const char* program;
        int error;
    } cases[] = {
        {"1 2 rlineto", fzenPsErrorNoContour},
        {"rmoveto", fzenPsErrorOperands},
        {"0 hmoveto 1 2 3 vhcurveto", fzenPsErrorOperands},
        {"0 hmoveto 1 2 3 flex", fzenPsErrorOperands},
        {"add", fzenPsErrorOperands},
        {"1 0 div", fzenPsErrorOperands},
        {"1 3 index", fzenPsErrorElement},
        {"1 32 put", fzenPsErrorPut},
        {"-1 get", fzenPsErrorGet},
        {"0 0 0 1 store", fzenPsErrorStore},
        {"0 0 1 load", fzenPsErrorLoad},
        {"1 1 hstemhm hintmask", fzenPsErrorProgram},
        {"#FF #00", fzenPsErrorProgram},
    };
    // No endchar is added here: the hintmask case must end where its mask byte is due, and #FF,
    // which opens a five-byte number, has one byte after it.
    for (const auto& c : cases) {
        CAPTURE(c.program);
        CHECK(outlineOf(c.program) == std::to_string(c.error));
    }
    // Type 2 allows 48 operands on the stack.
    CHECK(outlineOf(repeated(53, " 1") + " endchar") == std::to_string(fzenPsErrorOperands));
}

TEST_CASE("large outlines") {
    // 48 points a line of the program.
    const auto zigzag = [](int points) {
        // Twelve groups of four numbers are 48 operands, thus 24 points for one rlineto; 9600
        // points take 400 of them.
        return "0 hmoveto" + repeated(points / 24, repeated(12, " 1 2 3 -4") + " rlineto");
    };
    CHECK(outlineOf(zigzag(9600)).size() > 100000);
    CHECK(outlineOf(zigzag(48000)) == std::to_string(fzenPsErrorOutlineFull));
}
