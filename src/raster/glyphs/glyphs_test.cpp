/*
 * Tests both rasterizers by drawing text and counting or comparing the pixels, with the flag given
 * to TestText choosing the system's fonts or the font engine. Many cases take one rasterizer, or
 * an undisturbed drawing, as the measure for the other. Fonts that trigger a special path are made
 * by changing tables of real ones, with offsets that fit just those files. The event log is
 * checked as well, since a glyph that is left out has to be told of, and a blank one must not be.
 */
#include <doctest/doctest.h>

#include <algorithm>
#include <random>
#include <set>

#include "foundation/meter.h"
#include "foundation/progress.h"
#include "geometry/flatten.h"
#include "raster/glyphs/test_text.h"

namespace {

constexpr std::u16string_view latin = u"Hamburgefonstiv 123";
constexpr std::u16string_view cyrillic = u"Съешь ещё булок";
constexpr std::u16string_view japanese = u"日本語の文字";
constexpr std::u16string_view chinese = u"中文汉字印刷";

// At 600 dpi 10 units are 62.5 pixels.
TestLine line(std::u16string_view text, float x, float y, const pntStrikeKind& kind = {}) {
    TestLine out;
    out.text = text;
    out.size = 10;
    out.matrix.set(6.25f, 0, 0, 6.25f, x, y);
    out.kind = kind;
    return out;
}

// One line for each event, so an empty string means that nothing was recorded.
std::string events(const cmnErrorLog& log) {
    std::string all;
    for (const cmnErrorLog::Event& event : log)
        all += std::string(event.text.get()) + '\n';
    return all;
}

// The glyph's outline, filled at 40 times its size.
Pixels filledOutline(pntFontGlyph& glyph, cmnVec2 origin) {
    xamlShape shape;
    REQUIRE(glyph.writeGeom(origin, shape));
    xamlGeometry geometry(std::move(shape), xamlNonZero);
    // A glyph of size 10 becomes 400 pixels an em here. With its origin at (3, 12) it stands at
    // (120, 480), inside the 600 by 600 that are filled.
    geometry.applyTransform({40, 0, 0, 40, 0, 0});
    FlattenContext flatten;
    geometry.generatePath(flatten, nullptr, {});
    return filled(geometry, 600, 600);
}

// The letter "A" is a square, drawn so many times over.
std::string fontOfSquares(int squares) {
    // Writes the glyph by hand: a header of 10 bytes, the last point of each contour, an empty
    // program, flags, then x and y. The contours cover one another exactly, so by the non-zero
    // rule the ink is that of a single square while the work grows with their number.
    TestFontTables font(testFont(testDejaVu));
    const int letter = 36, side = 1040;
    std::string& glyph = font.tables["glyf"];
    glyph.assign(10 + squares * 2 + 2 + squares * 4 * 5, '\0');
    // For 30 squares the flags start at 72, x at 192 and y at 432, and the glyph ends at 672,
    // which is the size assigned above.
    const int flags = 12 + squares * 2, x = flags + squares * 4, y = x + squares * 8;
    // The font's stated maxima for points and contours have to cover the new glyph.
    font.put16("maxp", 6, squares * 4);
    font.put16("maxp", 8, squares);
    font.put16("glyf", 0, squares);
    font.put16("glyf", 6, side);
    font.put16("glyf", 8, side);
    for (int i = 0; i < squares; ++i) {
        // Contours are told apart by the index of their last point: 3, 7, 11 and so on.
        font.put16("glyf", 10 + i * 2, i * 4 + 3);
        // On the curve, with 16-bit differences for both coordinates.
        std::fill_n(&glyph[flags + i * 4], 4, '\1');
        // Coordinates are differences from the point before. The pen goes up, right and down
        // again, and closing the contour draws the fourth side.
        font.put16("glyf", y + i * 8 + 2, side);
        font.put16("glyf", x + i * 8 + 4, side);
        font.put16("glyf", y + i * 8 + 6, -side);
        // Differences run on across contours, so each further square first has to go back to the
        // left edge.
        if (i > 0)
            font.put16("glyf", x + i * 8, -side);
    }
    // A glyph reaches from its own offset to the next one. Entries up to 36 are 0 and later ones
    // the full size, so only glyph 36 has any data.
    for (size_t at = 0; at < font.tables["loca"].size(); at += 4)
        TestFontTables::put(font.tables["loca"], at, at > letter * 4 ? glyph.size() : 0, 4);
    return font.file();
}

}  // namespace

TEST_CASE("both rasterizers draw a line of text alike") {
    struct Case {
        const char* font;
        std::u16string_view text;
        uint32_t face;
    };
    // Plain, bold, italic, bold italic set sideways, and bold from right to left.
    const pntStrikeKind kinds[] = {{},
                                   {pntStyleBold},
                                   {pntStyleItalic},
                                   {pntStyleBoldItalic, true},
                                   {pntStyleBold, false, true}};
    for (const Case& font :
         {Case{testDejaVu, latin, 0}, Case{testDejaVu, cyrillic, 0}, Case{testNimbus, latin, 0},
          Case{testNoto, japanese, 0}, Case{testNoto, chinese, 2},
          Case{"truetype/droid/DroidSansFallbackFull.ttf", chinese, 0}}) {
        const std::string file = testFont(font.font);
        for (const pntStrikeKind& kind : kinds) {
            // Text from right to left starts near the right edge and runs back into the 700
            // pixels.
            TestLine wanted = line(font.text, kind.rightToLeft ? 680 : 10, 90, kind);
            wanted.face = font.face;
            Pixels drawn[2] = {{1, 1}, {1, 1}};
            for (const bool system : {false, true}) {
                TestText test(system);
                drawn[system] = drawnLine(*test.font(file), wanted, 700, 150);
                CHECK(events(test.package.log) == "");
            }
            CAPTURE(font.font);
            CAPTURE(kind.style);
            const int ink = drawn[1].count();
            // Keeps two empty drawings from passing as alike.
            CHECK(ink > 3000);
            // With 5000 pixels of ink, the counts may differ by less than 500, and fewer than 250
            // pixels may be unlike.
            CHECK(std::abs(drawn[0].count() - ink) < ink / 10);
            CHECK(differing(drawn[0], drawn[1]) < ink / 20);
        }
    }
}

TEST_CASE("simulated bold adds ink whichever way round the contours run") {
    // The second font draws its outer contours clockwise, against the rule of its format.
    for (const char* name : {testNimbus, "opentype/urw-base35/StandardSymbolsPS.otf"}) {
        const std::string file = testFont(name);
        for (const float scale : {1.0f, 20.0f}) {  // the second is drawn as outlines
            TestText test;
            const auto font = test.font(file);
            const auto inkOf = [&](const pntStrikeKind& kind) {
                // At scale 20 an em is 1250 pixels, and the baseline at 1200 lies within the 1400
                // rows.
                TestLine text = line(u"0", 10, 60 * scale, kind);
                text.matrix.m11 = text.matrix.m22 = 6.25f * scale;
                const int side = static_cast<int>(70 * scale);
                return drawnLine(*font, text, side, side).count();
            };
            CAPTURE(name);
            CAPTURE(scale);
            // Edges moved towards the wrong side would make the letter thinner, not 15 percent
            // heavier.
            CHECK(inkOf({pntStyleBold}) > 1.15 * inkOf({}));
        }
    }
}

TEST_CASE("letters much higher than wide keep their height") {
    const std::string file = testFont(testDejaVu);
    std::vector<int> rows[2];  // with ink, by letter
    for (const bool system : {false, true}) {
        TestText test(system);
        const auto font = test.font(file);
        for (const char16_t& letter : std::u16string_view(u"H&aj(s")) {
            TestLine narrow = line({&letter, 1}, 10, 90);
            // An em is now 3 pixels wide and 62.5 high, about 21 to 1. That is far beyond the 3 to
            // 1 from which the engine is asked to draw without hints.
            narrow.matrix.m11 = 0.3f;
            const Pixels drawn = drawnLine(*font, narrow, 40, 150);
            int inked = 0;
            // The pixels lie row after row, 40 to each; a row has ink if fewer than 40 of them are
            // 0.
            for (auto row = drawn.set.begin(); row != drawn.set.end(); row += 40)
                inked += std::count(row, row + 40, 0) < 40;
            rows[system].push_back(inked);
        }
    }
    int wrong = 0;
    // Two rows either way are allowed for rounding at the top and bottom of a letter.
    for (size_t i = 0; i < rows[0].size(); ++i)
        wrong += std::abs(rows[0][i] - rows[1][i]) > 2;
    CHECK(wrong == 0);
}

TEST_CASE("full stops and the dots of i stay in letters of a few pixels") {
    for (const char* name : {testNimbus, "truetype/liberation/LiberationSerif-Regular.ttf"}) {
        const std::string file = testFont(name);
        TestText test(true);
        const auto font = test.font(file);
        // With the default matrix these are 5 to 9 pixels an em.
        for (float size = 5; size < 10; ++size) {
            const auto inkOf = [&](std::u16string_view letter) {
                TestLine text;
                text.text = letter;
                text.size = size;
                text.position = {5, 15};
                return drawnLine(*font, text, 20, 20).count();
            };
            CAPTURE(name);
            CAPTURE(size);
            CHECK(inkOf(u".") > 0);
            // The dotless letter is the measure: if the dot were lost, both would have the same
            // ink.
            CHECK(inkOf(u"i") > inkOf(u"ı"));
        }
    }
}

TEST_CASE("text is the same whichever part of it is drawn at a time") {
    const std::string file = testFont("truetype/liberation/LiberationSerif-Italic.ttf");
    for (const bool system : {false, true}) {
        for (const float scale : {1.0f, 4.0f, 20.0f}) {  // the last is drawn as outlines
            TestText test(system);
            const auto font = test.font(file);
            // Starts left of the edge, so that the first letter is cut there too.
            TestLine text = line(latin, -20, 60 * scale);
            text.matrix.m11 = text.matrix.m22 = 6.25f * scale;
            const int height = static_cast<int>(80 * scale);
            const Pixels whole = drawnLine(*font, text, 700, height);
            Pixels joined(700, height);
            // Tiles of 333 by 37 pixels cut through letters in both directions. The last column is
            // only 34 wide, as 700 - 666 leaves no more.
            for (int y = 0; y < height; y += 37) {
                for (int x = 0; x < 700; x += 333) {
                    const Pixels part = drawnLine(*font, text, std::min(333, 700 - x),
                                                  std::min(37, height - y), x, y);
                    for (int v = 0; v < part.height; ++v)
                        for (int u = 0; u < part.width; ++u)
                            joined.at(x + u, y + v) = part.at(u, v);
                }
            }
            CHECK(whole.count() > 5000);
            CHECK(joined == whole);

            // Nothing outside of the rectangle that is drawn.
            pntBitmapFeral mask(maskFormat(), {0, 0, 700, height});
            mask.alloc();
            // The right and bottom edges, 222 and 50, are themselves outside, as the comparison
            // below has it.
            drawLine(*font, text, mask, {101, 20, 222, 50});
            const Pixels cut = pixelsOf(mask);
            int wrong = 0;
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < 700; ++x) {
                    const bool inside = x >= 101 && x < 222 && y >= 20 && y < 50;
                    // Inside, the pixel must be that of the whole drawing; outside, the mask must
                    // still be 0.
                    wrong += cut.at(x, y) != (inside ? whole.at(x, y) : 0);
                }
            CHECK(wrong == 0);
        }
    }
}

TEST_CASE("outlines have the glyph's shape, at any size") {
    for (const char* name : {testDejaVu, testNimbus}) {
        const std::string file = testFont(name);
        Pixels drawn[3] = {{1, 1}, {1, 1}, {1, 1}};
        for (int i = 0; i < 3; ++i) {
            // The middle one comes from the system and is the measure for the two of the engine.
            TestText test(i == 1);
            const auto font = test.font(file);
            const pntFontFaceUse face = font->refFace(0);
            // The third comes from a size at which hinting would spoil it.
            const float size = i == 2 ? 0.5f : 10;
            // The last flag asks for outlines. The engine enlarges by powers of two to at least
            // 2048 pixels: size 10 by 2^8 to 2560, and size 0.5 by 2^12 to 2048.
            const pntFontStrike strike(*face, {}, size, {pntStyleNone, false, false, true});
            pntFontGlyph* glyph = strike.getGlyph(face->getGlyphID(u'8'));
            REQUIRE(glyph);
            if (i < 2) {
                drawn[i] = filledOutline(*glyph, {3, 12});
                continue;
            }
            xamlShape shape;
            // Size 0.5 is a twentieth of 10, so the origin is a twentieth of (3, 12), and the
            // scale below is 20 times 40. The result has to fall on the same pixels.
            CHECK(glyph->writeGeom({0.15f, 0.6f}, shape));
            xamlGeometry geometry(std::move(shape), xamlNonZero);
            geometry.applyTransform({800, 0, 0, 800, 0, 0});
            FlattenContext flatten;
            geometry.generatePath(flatten, nullptr, {});
            drawn[i] = filled(geometry, 600, 600);
        }
        CHECK(drawn[0].count() > 10000);
        CHECK(differing(drawn[0], drawn[1]) == 0);
        CHECK(differing(drawn[2], drawn[1]) == 0);
    }
    // Bitmaps have none, spaces have no glyph, and what is squeezed to a line isn't drawn.
    TestText test;
    const std::string file = testFont(testDejaVu);
    const auto font = test.font(file);
    const pntFontFaceUse face = font->refFace(0);
    const pntFontStrike small(*face, {}, 20, {});
    xamlShape shape;
    CHECK_FALSE(small.getGlyph(face->getGlyphID(u'8'))->writeGeom({}, shape));
    CHECK(small.getGlyph(face->getGlyphID(u' ')) == nullptr);
    // An index beyond the font's glyphs gives null, not an error.
    CHECK(small.getGlyph(65535) == nullptr);
    const pntFontStrike flat(*face, {5, 5, 5, 5, 0, 0}, 20, {});
    CHECK(flat.getGlyph(face->getGlyphID(u'8')) == nullptr);
    // None of these refusals is a fault of the font, so none may leave an event.
    CHECK(events(test.package.log) == "");
}

TEST_CASE("glyphs are not lost to the engine's limits or to broken programs") {
    // Wider than a bitmap of the engine may be.
    TestFontTables wide(testFont(testDejaVu));
    // Doubles every letter for a given size, so a strike of size 1000 draws as large as one of
    // 2000 did.
    wide.put16("head", 18, 1024);  // half the units an em
    const std::string wideFile = wide.file();
    TestText test;
    {
        const auto font = test.font(wideFile);
        const pntFontFaceUse face = font->refFace(0);
        const pntFontStrike strike(*face, {}, 1000, {});
        // Makes sure that the strike asks for bitmaps first; a large one would get outlines at
        // once, and the way from one to the other would go untested.
        CHECK_FALSE(strike.isLarge());
        // A glyph index that belongs to this very font file.
        const uint16_t widest = 6236;
        const uint16_t plain = face->getGlyphID(u'H');
        TestScan context;
        int ink[3];
        for (int i = 0; i < 3; ++i) {  // the last: bitmaps go on afterwards
            const uint16_t index = i == 1 ? widest : plain;
            pntBitmapFeral mask(maskFormat(), {0, 0, 6000, 4000});
            mask.alloc();
            pntFontGlyph* glyph = strike.getGlyph(index);
            REQUIRE(glyph);
            CHECK(glyph->render(mask, mask.rect(), context, {}, {1000, 2500}));
            ink[i] = pixelsOf(mask).count();
        }
        CHECK(ink[1] > 200000);
        // The change to an outline is made in a copy of the strike's request, so the letter after
        // it must come out just as the one before.
        CHECK(ink[0] == ink[2]);
    }
    // A font program that jumps back for ever, and one of a letter that moves points by what isn't
    // there: text comes without hints.
    TestFontTables endless(testFont(testDejaVu)), empty = endless;
    endless.tables["prep"] = "\xB8\xFF\xFD\x1C";
    // Tied to this font file, like the index above. Each replacement is as long as what it
    // replaces, so the offsets of other glyphs stay right.
    const size_t programOfH = 6488 + 14;
    for (int i = 0; i < 11; ++i)
        empty.tables["glyf"].replace(programOfH + i * 4, 4, "\xB0\x7F\x38\x18");
    // The second font has only the program of one letter spoilt, so only the "H" is drawn with it.
    for (const auto& [font, text] :
         {std::pair{endless, latin}, std::pair{empty, latin.substr(0, 1)}}) {
        const std::string file = font.file();
        const Pixels drawn = drawnLine(*test.font(file), line(text, 10, 60), 700, 80);
        TestText system(true);
        const Pixels unhinted = drawnLine(*system.font(file), line(text, 10, 60), 700, 80);
        CHECK(unhinted.count() > 300);
        // The engine must have dropped the programs and tried again; the system's drawing of the
        // same damaged file shows what that has to look like.
        CHECK(differing(drawn, unhinted) == 0);
        CHECK(std::abs(drawn.count() - unhinted.count()) < unhinted.count() / 50);
        CHECK(events(test.package.log) == "");
    }
}

TEST_CASE("a letter of many edges is drawn, and charged so") {
    const struct {
        int squares;
        bool system;
        int64_t work;
    } cases[] = {{1000, false, 900'000}, {1000, true, 900'000}, {30, true, 200'000}};
    for (const auto& [squares, system, work] : cases) {
        CAPTURE(squares);
        const std::string file = fontOfSquares(squares);
        TestText test(system);
        cmnAllowance page{1 << 30, 1 << 30};
        {
            const cmnMeter meter(page);
            // The side is 1040 of 2048 units, which at 62.5 pixels an em is 31.7, so 32 pixels.
            // Any number of squares gives this ink.
            CHECK(drawnLine(*test.font(file), line(u"A", 10, 60), 100, 80).count() == 32 * 32);
        }
        // The allowance counts down, so the difference is what the drawing was charged.
        CHECK((1 << 30) - page.work > work);
        CHECK(events(test.package.log) == "");
    }
}

TEST_CASE("each font whose glyphs can't be made has one event") {
    TestFontTables broken(testFont(testDejaVu));
    const otfTable loca(reinterpret_cast<const uint8_t*>(broken.tables["loca"].data()),
                        broken.tables["loca"].size());
    // "A" is glyph 36, so "a" and "b" are 68 and 69. Entries are 4 bytes long, which puts the
    // offset of "a" at byte 272 of the table.
    const uint32_t a = loca.u32(68 * 4), b = loca.u32(69 * 4);
    broken.put16("glyf", a, 999);  // contours
    // Read as -1, which marks a glyph made of components. The index of the first one follows the
    // header of 10 bytes and 2 bytes of flags.
    broken.put16("glyf", b, 0xFFFF);
    broken.put16("glyf", b + 12, 60000);  // a component that the font doesn't have
    const std::string file = broken.file();
    for (const bool system : {false, true}) {
        TestText test(system);
        for (uint32_t fonts = 1; fonts <= 3; ++fonts) {
            const auto font = test.font(file);
            CHECK(drawnLine(*font, line(u"aba", 10, 60), 700, 80).count() == 0);
            // The "c" is intact and has to be drawn although its neighbours fail.
            CHECK(drawnLine(*font, line(u"cab", 10, 60), 700, 80).count() > 300);
            // Two lines with five broken letters add a single event. The same file loaded as a new
            // font adds one of its own.
            CHECK(test.package.log.count() == fonts);
        }
    }
}

TEST_CASE("a font of bitmaps prints at their sizes, and an event tells of it") {
    using namespace std::string_literals;
    TestFontTables font(testFont(testDejaVu));
    const auto number = [](uint32_t value, int size) {
        std::string bytes(size, '\0');
        TestFontTables::put(bytes, 0, value, size);
        return bytes;
    };
    // One size, 12 pixels an em; of its glyphs only the "A" has a bitmap, 8 rows of 8 pixels.
    const uint16_t letter = 36;
    const std::string ranges = number(letter, 2) + number(letter, 2) + number(8, 4) +
                               "\0\1\0\1\0\0\0\4\0\0\0\0"s + number(13, 4);
    font.tables["EBLC"] = "\0\2\0\0\0\0\0\1"s + number(56, 4) +
                          number(static_cast<uint32_t>(ranges.size()), 4) + number(1, 4) +
                          std::string(28, '\0') + number(letter, 2) + number(letter, 2) +
                          "\14\14\1\1"s + ranges;
    // Eight bytes with all bits set are the 64 pixels of ink expected below.
    font.tables["EBDT"] = "\0\2\0\0"s + "\10\10\0\10\10"s + std::string(8, '\xFF');
    // From the second entry on all offsets are 4, the end of the table, so no glyph but the first
    // has outline data.
    font.tables["glyf"].resize(4);
    for (size_t at = 4; at < font.tables["loca"].size(); at += 4)
        TestFontTables::put(font.tables["loca"], at, 4, 4);
    const std::string file = font.file();
    TestText test;
    const auto loaded = test.font(file);
    // Bitmaps aren't scaled: at 12 pixels the "A" appears, at 20 there is nothing to draw.
    for (const auto& [size, ink] : {std::pair{12.0f, 64}, std::pair{20.0f, 0}}) {
        TestLine text;
        text.text = u"A";
        text.size = size;
        text.position = {5, 30};
        CHECK(drawnLine(*loaded, text, 40, 40).count() == ink);
    }
    CHECK(events(test.package.log).find("no outlines") != std::string::npos);
    // Both sizes were drawn with one font, so the event comes once.
    CHECK(test.package.log.count() == 1);
}

TEST_CASE("making glyphs counts as work of the page, and hears a cancel") {
    TestFontTables endless(testFont(testDejaVu));
    // Without a limit on work this program would keep the engine busy for ever, so drawing can
    // only end through the meter.
    endless.tables["prep"] = "\xB8\xFF\xFD\x1C";
    const std::string file = endless.file();
    for (const bool isCancelled : {false, true}) {
        CAPTURE(isCancelled);
        TestText test;
        const auto font = test.font(file);
        { const pntFontFaceUse loaded = font->refFace(0); }
        cmnProgress progress;
        const cmnMeter job(progress);
        // The cancelled page has a thousand times the work, so that the cancel ends it and not the
        // allowance.
        cmnAllowance page{1 << 30, isCancelled ? 1'000'000'000 : 1'000'000};
        const cmnMeter meter(page);
        if (isCancelled)
            progress.cancel();
        CHECK_THROWS_AS(drawnLine(*font, line(latin, 10, 60), 700, 80), cmnException);
        // Running out of work is recorded; a cancel is the user's wish and leaves no event.
        CHECK(events(test.package.log) ==
              (isCancelled ? "" : "Page is too complex; it takes more work than a page may\n"));
        // The use of the face must end also when an exception passes through, or the font could
        // never leave memory.
        CHECK_FALSE(font->isLocked());
    }
}

TEST_CASE("fonts share a memory too small for all of them") {
    const std::string files[] = {testFont(testDejaVu), testFont(testNimbus),
                                 testFont("truetype/liberation/LiberationSerif-Regular.ttf")};
    for (const bool system : {false, true}) {
        TestText test(system, 1'000'000);
        std::vector<std::unique_ptr<pntFont>> fonts;
        std::vector<Pixels> first;
        // The first round keeps the drawings, and the later ones must repeat them although fonts
        // may have been pushed out and loaded again in between.
        for (int round = 0; round < 3; ++round) {
            for (size_t i = 0; i < std::size(files); ++i) {
                if (round == 0)
                    fonts.push_back(test.font(files[i]));
                const Pixels drawn = drawnLine(*fonts[i], line(latin, 10, 60), 700, 80);
                if (round == 0)
                    first.push_back(drawn);
                CHECK(drawn == first[i]);
                CHECK_FALSE(fonts[i]->isLocked());
            }
        }
        CHECK(test.manager.used() <= 1'000'000);

        // A font in use stays, also when a second use of it ends, and memory runs short while one
        // of its strikes is active.
        const pntFontFaceUse face = fonts[0]->refFace(0);
        { const pntFontFaceUse again = fonts[0]->refFace(0); }
        // The second use found the font already locked, so its end leaves the lock to the first.
        CHECK(fonts[0]->isLocked());
        const pntFontStrike strike(*face, {}, 40, {});
        const uint16_t index = face->getGlyphID(u'8');
        REQUIRE(strike.getGlyph(index));
        drawnLine(*fonts[1], line(latin, 10, 60), 700, 80);
        // Asks for the whole budget back, so whatever isn't locked has to go.
        test.manager.purge(test.manager.limit());
        CHECK(fonts[0]->isLoaded());
        CHECK_FALSE(fonts[1]->isLoaded());
        // Text of another font was drawn in between, so the strike has to become active again and
        // still find its font.
        CHECK(strike.getGlyph(index));
        CHECK(events(test.package.log) == "");
    }
}

TEST_CASE("each face is installed under a name of its own") {
    TestText test(true);
    const std::string file = testFont(testNoto);
    const auto font = test.font(file);
    std::set<std::string> names;
    for (uint32_t face = 0; face < 10; ++face) {
        const pntFontFaceUse use = font->refFace(face);
        const std::string name = platformNarrow(font->getLogfontName(face));
        // The name is 4 letters, 22 that vary and 2 at the end. At 28 it stays below the 31 units
        // that are copied when a font is opened.
        CHECK(name.size() == 28);
        CHECK(name.substr(0, 4) == "GxFt");
        CHECK(name.substr(26) == "AA");
        names.insert(name);
        const pntFontStrike strike(*use, {}, 30, {});
        CHECK(strike.getGlyph(use->getGlyphID(u'中')));
    }
    // A set drops duplicates, so ten entries mean that no two faces share a name.
    CHECK(names.size() == 10);
    // Faces count from 0, so 10 is the first that doesn't exist.
    CHECK_THROWS_AS(font->refFace(10), cmnException);
    CHECK(events(test.package.log) == "[M2.38]: face reference /font.ttf#10 invalid; 10 faces\n");
}

TEST_CASE("metrics follow direction and simulated styles") {
    TestText test;
    const std::string file = testFont(testDejaVu);
    const auto font = test.font(file);
    const pntFontFaceUse face = font->refFace(0);
    const uint16_t glyph = face->getGlyphID(u'H');
    // From font units, 2048 to an em, to the strike's size of 100.
    const float width = face->otf.advance(glyph, false, false) / 2048 * 100;
    const auto metrics = [&](const pntStrikeKind& kind) {
        return pntFontStrike(*face, {}, 100, kind).glyphMetrics(glyph);
    };
    CHECK(metrics({}).advance == doctest::Approx(width));
    // Bold widens by 0.02 of the size, here 2, and half of it moves the origin: 1 to the left and
    // 1 down.
    CHECK(metrics({pntStyleBold}).advance == doctest::Approx(width + 2));
    CHECK(metrics({pntStyleBold}).origin.x == doctest::Approx(-1));
    CHECK(metrics({pntStyleBold}).origin.y == doctest::Approx(1));
    const pntFontStrike::Metrics left = metrics({pntStyleBold, false, true});
    CHECK(left.advance == doctest::Approx(-width - 2));
    // From right to left the glyph lies on the other side of the pen, and the shift for bold has
    // the opposite sign.
    CHECK(left.origin.x == doctest::Approx(-width + 1));
    const pntFontStrike::Metrics sideways = metrics({pntStyleNone, true});
    CHECK(sideways.advance == doctest::Approx(100));  // ascender and descender
    CHECK(sideways.origin.y == doctest::Approx(width / 2));

    CHECK_FALSE(pntFontStrike(*face, {}, 1023, {}).isLarge());
    // The matrix counts as well: 100 times 12 makes 1200 pixels.
    CHECK(pntFontStrike(*face, {100, 0, 0, 100, 0, 0}, 12, {}).isLarge());
}

TEST_CASE("damaged fonts cost their own text at most") {
    // A fixed seed, so each run damages the same bytes and a failure can be repeated.
    std::mt19937 random(7);
    const std::string good = testFont("truetype/liberation/LiberationMono-Regular.ttf");
    std::vector<TestFontTables> fonts{TestFontTables(testFont(testNimbus)), TestFontTables(good)};
    for (TestFontTables& font : fonts)
        for (const char* needless : {"GPOS", "GSUB", "DSIG", "FFTM", "GDEF", "kern"})
            font.tables.erase(needless);
    for (const bool system : {false, true}) {
        TestText test(system);
        const auto other = test.font(good);
        const Pixels before = drawnLine(*other, line(latin, 10, 60), 800, 80);
        int drawn = 0;
        for (int round = 0; round < 120; ++round) {
            // A fresh copy each time, taking the two fonts in turn, so damage doesn't add up over
            // the rounds.
            TestFontTables font = fonts[round % 2];
            for (int i = 0; i < 4; ++i) {
                auto table = font.tables.begin();
                std::advance(table, random() % font.tables.size());
                std::string& bytes = table->second;
                // The even ones of the four changes hit the first 60 bytes of a table, where a
                // header would be; the odd ones fall anywhere.
                const size_t at =
                    random() % (i % 2 ? bytes.size() : std::min<size_t>(bytes.size(), 60));
                bytes[at] = static_cast<char>(random());
            }
            const std::string file = font.file();
            cmnErrorLog log;
            log.activate();
            try {
                drawn += drawnLine(*test.font(file), line(latin, 10, 60), 800, 80).count() > 0;
            } catch (const cmnException&) {
                // A font may be refused by an exception, but not without an event.
                CHECK(log.count() > 0);
            }
        }
        // Guards against a test in which every font is refused at loading and no damaged glyph is
        // ever reached.
        CHECK(drawn > 20);
        cmnErrorLog log;
        log.activate();
        // The intact font went through the same rasterizer as all the damaged ones and must still
        // draw pixel for pixel as before.
        CHECK(drawnLine(*other, line(latin, 10, 60), 800, 80) == before);
        // Files that are no fonts, and a collection of more faces than bytes.
        for (const std::string& file :
             {std::string("x"), std::string(100, 'x'),
              std::string("ttcf\0\1\0\0\xFF\xFF\xFF\xFF", 12) + std::string(50, '\1'),
              std::string("ttcf\0\1\0\0\0\0\0\2\xFF\xFF\xFF\xF0\0\0\0\1", 20)})
            CHECK_THROWS_AS(test.font(file)->refFace(0), cmnException);
        // Four files, each refused with exactly one event.
        CHECK(log.count() == 4);
    }
}
