/*
 * Tests the PostScript technology on fonts of the system, on small fonts built from text and on
 * damaged ones. Outlines are turned into text and advances are taken in font units, so that the
 * engine's results can be compared with those of FreeType. Further cases draw glyphs in different
 * orders, check the boxes of one hinted stem and look for memory left behind. Most loops count
 * their failures and check the sum at the end. The system's fonts have to be installed under the
 * paths given here; a missing one fails the test instead of skipping it.
 */
#include "fonts/postscript/technology.h"

#include <doctest/doctest.h>
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include <algorithm>
#include <filesystem>
#include <random>

#include "fonts/core/bytes.h"
#include "fonts/postscript/font.h"
#include "fonts/postscript/test_font_builder.h"

namespace {

const std::string systemFonts = "/usr/share/fonts/opentype/";
const std::string ideographs = systemFonts + "noto/NotoSansCJK-Regular.ttc";

const char* const alphabets[] = {
    "urw-base35/C059-Roman.otf",         "urw-base35/D050000L.otf",
    "urw-base35/NimbusMonoPS-Bold.otf",  "urw-base35/NimbusRoman-Italic.otf",
    "urw-base35/NimbusSans-Regular.otf", "urw-base35/P052-BoldItalic.otf",
    "urw-base35/StandardSymbolsPS.otf",  "urw-base35/URWBookman-Light.otf",
    "urw-base35/URWGothic-Demi.otf",     "urw-base35/Z003-MediumItalic.otf",
};

// Where a table of the first face lies.
struct Range {
    std::size_t offset, size;
};

// A collection starts with 'ttcf' and has the offset of its first face at byte 12; a single font
// has its directory at 0. Records of 16 bytes follow 12 bytes later, with the tag first, then the
// checksum, offset and length. The search ends only at a match, so the font must have the table.
Range tableOf(const FontFile& font, const std::string& name) {
    const std::size_t directory = font[0] == 't' ? fzenBig32(font.data() + 12) : 0;
    for (const std::uint8_t* record = font.data() + directory + 12;; record += 16)
        if (std::equal(name.begin(), name.end(), record))
            return {fzenBig32(record + 8), fzenBig32(record + 12)};
}

std::uint32_t glyphCountOf(const FontFile& font) {
    // In 'maxp' the number of glyphs follows the four-byte version.
    return fzenBig16(font.data() + tableOf(font, "maxp").offset + 4);
}

// A bitmap with its place; empty without one.
std::vector<std::uint8_t> imageOf(PostScriptEngine& engine, const FzenFontRequest& request,
                                  std::uint32_t glyph) {
    FzenChar* character;
    if (engine.get(request, glyph, character) != fzenOk)
        return {};
    // A copy, so that the image can still be compared after the engine has drawn other glyphs.
    std::vector<std::uint8_t> image(character->data(), character->data() + character->dataSize);
    for (const int value :
         {int{character->width}, int{character->rows}, character->originX, character->originY}) {
        // Size and origin go behind the pixels as low and high byte, 300 as 44 and 1. Two images
        // are then equal only if their places are too.
        image.push_back(static_cast<std::uint8_t>(value));
        image.push_back(static_cast<std::uint8_t>(value >> 8));
    }
    return image;
}

// The outline as another reader finds it, written as the test's engine writes it.
std::string referenceOutline(FT_Face face, std::uint32_t glyph) {
    struct Text {
        std::ostringstream out;
        FT_Vector start, last;
        // Adds the line back to the start if the contour ends elsewhere, so that both readers'
        // closed contours read alike. Before the first move there is no text and nothing to close.
        void close() {
            if (out.tellp() > 0 && (start.x != last.x || start.y != last.y))
                out << " l " << start.x << ' ' << start.y;
        }
        void add(const char* code, std::initializer_list<const FT_Vector*> points) {
            out << code;
            for (const FT_Vector* p : points)
                out << ' ' << p->x << ' ' << p->y;
            // The last point listed is where the segment ends; control points come before it.
            last = **(points.end() - 1);
        }
    };
    // The callback for quadratic curves stays null, since PostScript outlines consist of lines and
    // cubics.
    FT_Outline_Funcs callbacks{};
    callbacks.move_to = [](const FT_Vector* p, void* user) {
        auto& text = *static_cast<Text*>(user);
        text.close();
        text.add(text.out.tellp() > 0 ? " m" : "m", {p});
        text.start = *p;
        // Zero tells FreeType to go on; another value would stop the walk.
        return 0;
    };
    callbacks.line_to = [](const FT_Vector* p, void* user) {
        static_cast<Text*>(user)->add(" l", {p});
        return 0;
    };
    callbacks.cubic_to = [](const FT_Vector* a, const FT_Vector* b, const FT_Vector* p,
                            void* user) {
        static_cast<Text*>(user)->add(" c", {a, b, p});
        return 0;
    };

    // Gives font units without hinting. The glyph stays loaded in the face, and callers read its
    // advance from there afterwards.
    FT_Load_Glyph(face, glyph, FT_LOAD_NO_SCALE);
    Text text{};
    FT_Outline_Decompose(&face->glyph->outline, &callbacks, &text);
    text.close();
    // The engine's outline() writes an error as its number, so a glyph without contours has to be
    // compared with such a number.
    return text.out.tellp() > 0 ? text.out.str() : "607";
}

// The same segments, with points no more than a unit apart.
bool isNear(const std::string& outline, const std::string& other) {
    std::istringstream first(outline), second(other);
    const std::vector<std::string> a(std::istream_iterator<std::string>(first), {});
    const std::vector<std::string> b(std::istream_iterator<std::string>(second), {});
    // Lists of different lengths are unequal. Letters must match exactly, while numbers may differ
    // by 1: "l 10 0" is near "l 11 0", but "m 10 0" is not. The letters are tested first because
    // std::stod would throw on them.
    return std::ranges::equal(a, b, [](const std::string& v, const std::string& w) {
        return v == w || (!std::isalpha(v[0]) && !std::isalpha(w[0]) &&
                          std::abs(std::stod(v) - std::stod(w)) <= 1);
    });
}

}  // namespace

TEST_CASE("glyphs of the system's fonts") {
    const auto failuresOf = [](const std::string& name, std::uint32_t step) {
        const FontFile font = readFont(systemFonts + name);
        REQUIRE(!font.empty());
        PostScriptEngine engine;
        int failures = 0;
        // From very small to large, as the size decides how hints and bitmaps turn out.
        for (const int size : {9, 13, 50, 200}) {
            for (std::uint32_t glyph = 0; glyph < glyphCountOf(font); glyph += step) {
                FzenChar* character;
                const std::uint16_t result =
                    engine.get(PostScriptEngine::request(font, size), glyph, character);
                // A glyph with nothing to draw, such as a space, reports blank, which is no
                // failure.
                failures += result != fzenOk && result != fzenErrorBlank;
            }
        }
        // The engine has to be released before the check, since until then it rightly holds fonts
        // and characters.
        engine.release();
        CHECK(engine.isEmpty());
        return failures;
    };
    for (const char* name : alphabets) {
        CAPTURE(name);
        CHECK(failuresOf(name, 50) == 0);
    }
    CHECK(failuresOf("noto/NotoSansCJK-Regular.ttc", 50) == 0);
    CHECK(failuresOf("noto/NotoSerifCJK-Bold.ttc", 200) == 0);
}

// Against another reader of the same fonts.
TEST_CASE("unhinted outlines have the font's own coordinates") {
    FT_Library library;
    REQUIRE(FT_Init_FreeType(&library) == 0);
    const auto compare = [&](const std::string& path, std::uint32_t step) {
        const FontFile font = readFont(path);
        FT_Face face;
        REQUIRE(FT_New_Face(library, path.c_str(), 0, &face) == 0);
        PostScriptEngine engine;
        int different = 0, advances = 0;
        for (std::uint32_t glyph = 1; glyph < glyphCountOf(font); glyph += step) {
            // Besides giving the text, referenceOutline() loads the glyph whose advance is read
            // below, so it has to run first.
            different += engine.outline(PostScriptEngine::request(font, 1000), glyph) !=
                         referenceOutline(face, glyph);
            FzenChar* character;
            engine.get(PostScriptEngine::request(font, 9), glyph, character);
            // The escapement is in font units and does not depend on the size, so a drawing at 9
            // pixels can be checked against an unscaled advance.
            advances += character->escapement != face->glyph->advance.x;
        }
        FT_Done_Face(face);
        CHECK(different == 0);
        CHECK(advances == 0);
    };
    for (const char* name : alphabets) {
        CAPTURE(name);
        compare(systemFonts + name, 7);
    }
    compare(ideographs, 100);
    FT_Done_FreeType(library);
}

TEST_CASE("Type 1 fonts give the outlines of their OpenType twins") {
    FT_Library library;
    REQUIRE(FT_Init_FreeType(&library) == 0);
    int fonts = 0;
    for (const auto& entry : std::filesystem::directory_iterator(systemFonts + "urw-base35")) {
        const std::string name = entry.path().stem();
        CAPTURE(name);
        // In segments and as one text, in turn.
        const std::string path = ++fonts % 2 ? "/usr/share/fonts/X11/Type1/" + name + ".pfb"
                                             : "/usr/share/fonts/type1/urw-base35/" + name + ".t1";
        // The two fonts of symbols were drawn anew for OpenType: they are their own reference.
        const bool hasTwin = name != "D050000L" && name != "StandardSymbolsPS";
        FT_Face twin;
        // Without a twin FreeType opens the same Type 1 file, so the case still compares two
        // readers.
        REQUIRE(FT_New_Face(library, hasTwin ? entry.path().c_str() : path.c_str(), 0, &twin) == 0);
        const FontFile font = readFont(path);
        PostScriptEngine engine;
        const FzenFontRequest request = PostScriptEngine::cffRequest(font, 20);
        FzenChar* character;
        // Drawn only so that the engine opens the font; the next line checks that it did.
        engine.get(request, 0, character);
        REQUIRE(engine.context.font);
        const FzenT1Font& type1 = engine.context.font->postscript->type1;
        CHECK(type1.glyphCount == twin->num_glyphs);
        std::string different;
        // The start moves with the number of the font, so that different fonts have different
        // glyphs sampled: the third starts at 3, the seventh at 0.
        for (std::uint32_t glyph = fonts % 7; glyph < type1.glyphCount; glyph += 7) {
            const FzenPsBytes text = type1.bytesOf(type1.glyphs[glyph].name);
            const std::string glyphName(text.data, text.data + text.size);
            // The two files may order their glyphs differently, so the name finds the partner. An
            // unknown name gives index 0, and the comparison is then with glyph 0.
            const std::string wanted =
                referenceOutline(twin, FT_Get_Name_Index(twin, glyphName.c_str()));
            // A unit of difference is allowed here, because the two formats may have rounded their
            // coordinates differently.
            const bool isSame = isNear(engine.outline(request, glyph), wanted);
            engine.get(request, glyph, character);
            // The twin's advance is that of the glyph loaded for the wanted outline. Names are
            // collected instead of counted, so that a failure shows which glyphs differ.
            if (!isSame || !character || character->escapement != twin->glyph->advance.x)
                different += glyphName + ' ';
        }
        CHECK(different == "");
        FT_Done_Face(twin);
    }
    // Keeps an incomplete installation from passing with fewer fonts.
    CHECK(fonts == 35);
    FT_Done_FreeType(library);
}

TEST_CASE("a glyph's shape does not depend on what was drawn before") {
    const FontFile font = readFont(ideographs);
    REQUIRE(!font.empty());
    const FzenFontRequest request = PostScriptEngine::request(font, 23);
    // From all over the font, so that most belong to other font dictionaries than their neighbours.
    constexpr std::uint32_t count = 500, step = 131;
    std::vector<std::vector<std::uint8_t>> images;
    PostScriptEngine forwards, backwards;
    int empty = 0, different = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        // Jumps through the glyphs 1 to 65500: i = 1 gives 7920, and i = 9 wraps to 5772. 7919 has
        // no factor in common with 65500, so no glyph comes twice.
        images.push_back(imageOf(forwards, request, 1 + i * 7919 % (count * step)));
        empty += images.back().empty();
    }
    // Empty images are equal to each other and prove nothing, so only a few may occur.
    CHECK(empty < 10);
    // The same glyphs in reverse order, so that each has other predecessors than before. The fresh
    // engine below has none at all.
    for (std::uint32_t i = count; i-- > 0;) {
        const std::uint32_t glyph = 1 + i * 7919 % (count * step);
        different += imageOf(backwards, request, glyph) != images[i];
        PostScriptEngine fresh;
        different += imageOf(fresh, request, glyph) != images[i];
    }
    CHECK(different == 0);
}

TEST_CASE("hints") {
    // A stem of 1.3 pixels from 0.4 on, as high as the cap height with its zone.
    CffBuilder builder;
    // The numbers after op6 are differences: they give zones from -10 to 0 and from 690 to 705,
    // and the top at 693 lies in the second. op11 gives the usual width of vertical stems.
    builder.privateEntries = "-10 10 690 15 op6 65 op11";
    // Type 2 adds 107 to the number when there are few subroutines, so -107 calls the first.
    builder.glyphs = {type2("-107 callsubr")};
    builder.subrs = {
        type2("0 693 hstem 20 65 vstem 20 hmoveto 693 vlineto 65 hlineto -693 vlineto "
              "endchar")};
    FontFile font = builder.pack();
    PostScriptEngine engine;
    const auto boxOf = [&](int m0, int m1, int m2, int m3, std::uint32_t flags = 0) {
        FzenFontRequest request = PostScriptEngine::cffRequest(font, 20, fzenKindCubic);
        const int signs[] = {m0, m1, m2, m3};
        // Halves in the matrix and a size of 40 make 20 pixels to the em again, so 50 units are
        // one pixel.
        for (int i = 0; i < 4; ++i)
            request.matrix[i] = signs[i] * 0x8000;
        request.sizeX = request.sizeY = 40 << 16;
        request.flags = flags;
        FzenChar* character;
        REQUIRE(engine.get(request, 0, character) == fzenOk);
        const FzenBox& box = character->box;
        return std::vector<int>{box.xMin, box.xMax, box.yMin, box.yMax};
    };
    using Box = std::vector<int>;
    // Boxes are in sixteenths of a pixel. Hinted, the stem is exactly one pixel wide and 14 high.
    // Unhinted, in the next check, its edges stay near 0.4 * 16 = 6.4 and 1.7 * 16 = 27.2, and its
    // top near 13.86 * 16 = 221.8.
    CHECK(boxOf(1, 0, 0, 1) == Box{0, 16, 0, 224});
    CHECK(boxOf(1, 0, 0, 1, fzenFlagUnhinted) == Box{6, 27, 0, 222});
    // Quarter turns and mirrored text are hinted the same way.
    CHECK(boxOf(0, 1, -1, 0) == Box{-224, 0, 0, 16});
    CHECK(boxOf(-1, 0, 0, -1) == Box{-16, 0, -224, 0});
    // Slanted text across its slant only, and at 45 degrees not at all.
    CHECK(boxOf(1, 0, 1, 1) == Box{6, 249, 0, 224});
    CHECK(boxOf(1, 1, -1, 1) == Box{-216, 27, 6, 249});

    // A mask takes stems out, a counter mask does not.
    const auto boxWith = [&](const char* mask) {
        // Numbers in front of a mask operator count as vertical stems, so 20 65 needs no operator
        // of its own. #80 has only the first bit set and selects the horizontal stem, which leaves
        // the vertical one out.
        builder.subrs = {type2(std::string("0 693 hstemhm 20 65 ") + mask +
                               " #80 20 hmoveto 693 vlineto 65 hlineto -693 vlineto endchar")};
        // The engine is emptied before the font's bytes are replaced, and has to be entered again
        // before it can draw.
        engine.release();
        font = builder.pack();
        fzenEnter(engine.context);
        return boxOf(1, 0, 0, 1);
    };
    CHECK(boxWith("hintmask") == Box{5, 27, 0, 224});
    CHECK(boxWith("cntrmask") == Box{0, 16, 0, 224});
}

// Whatever a font contains, it can neither hang the engine nor leave memory behind; the sanitizers
// see to the reads.
TEST_CASE("hostile fonts") {
    const FontFile good = readFont(systemFonts + "urw-base35/NimbusSans-Regular.otf");
    REQUIRE(!good.empty());
    const Range cff = tableOf(good, "CFF ");
    // The bare table is damaged instead of the whole file, so that the damage falls on CFF data
    // and not on other tables.
    const FontFile alone(good.begin() + static_cast<std::ptrdiff_t>(cff.offset),
                         good.begin() + static_cast<std::ptrdiff_t>(cff.offset + cff.size));
    CffBuilder builder;
    builder.strings = {type2("2 0 1 load 0 get 100 sub 200 div 0 put 1 0 0 1 store return"),
                       type2("1 0 1 load 0 get 1 put 1 1 get sub 0 put 0 0 0 2 store return")};
    // The standard strings end at 390, so 391 and 392 are the font's own first two, which hold
    // charstring programs here.
    builder.tops = {"2 200 2 391 392 esc24"};
    // Two horizontal stems and one vertical make three mask bits, hence #E0.
    builder.subrs = {type2("0 20 100 20 hstemhm 5 90 hintmask #E0 10 20 30 40 50 60 rrcurveto")};
    builder.fontDicts = {{"1 0 0 1 0 0 esc7", "-10 10 300 10 op6 20 op10 700 op20"}, {"", ""}};
    // Format 3 with two ranges: glyphs 0 and 1 use the first font dictionary, glyphs 2 and 3 the
    // second, and 4 marks the end.
    builder.fontDictSelect = {3, 0, 2, 0, 0, 0, 0, 2, 1, 0, 4};
    builder.glyphs.assign(4,
                          type2("0 hmoveto -107 callsubr 1 2 3 4 5 6 7 8 9 10 11 flex1 endchar"));
    const FontFile small = builder.pack();

    // The fixed seed gives the same sequence of damage in each run, so a failure can be repeated.
    std::mt19937 random(8);
    int leaks = 0, drawn = 0;
    for (int round = 0; round < 2000; ++round) {
        const FontFile font = damaged(round % 2 ? small : alone, random);
        // A new engine for each round, so that memory left behind is counted for the font that
        // caused it.
        PostScriptEngine engine;
        FzenFontRequest request = PostScriptEngine::cffRequest(font, 20);
        if (random() % 4 == 0)
            request.symbolSet = 0x8100;
        drawn += drawAtRandom(engine, request, round % 2 ? 5 : 250, random);
        engine.release();
        leaks += !engine.isEmpty();
    }
    CHECK(leaks == 0);
    // Without this the test would also pass if the damaged fonts were simply all refused.
    CHECK(drawn > 2000);
}
