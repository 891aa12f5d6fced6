/*
 * Checks the pens of stroke fonts by drawing small fonts, built in memory, through the complete
 * engine. `penRequest` turns a pen in pixels into the request's fraction of the em, and `inkOf`
 * turns the drawn character, or the error, into one string to compare. Thin pens are compared with
 * exact pictures, thick ones with the distance of pixels from a sampled centre line. `compactFont`
 * writes its glyphs in a denser format, partly bit by bit. The last test damages fonts of both
 * formats and looks for memory that stays behind.
 */
#include "fonts/truetype/stroke_glyph.h"

#include <doctest/doctest.h>

#include <bit>
#include <cmath>
#include <utility>

#include "fonts/core/test_picture.h"
#include "fonts/truetype/errors.h"
#include "fonts/truetype/test_font_builder.h"

namespace {

using Path = std::vector<DesignPoint>;

const Path hook{{110, 510}, {110, 110}, {410, 110}};
const Path square{{0, 0}, {0, 200}, {200, 200}, {200, 0}};

// Offset 52 of 'head' holds the glyph data format, which selects how the engine reads the glyphs;
// `compactFont` passes another value than the default.
FontBuilder strokeFont(int format = 0x9655) {
    FontBuilder builder;
    builder.tables["head"].set16(52, format);
    return builder;
}

// `pen` is in pixels and becomes a 16.16 fraction of the em, cut off, not rounded.
// `FzenTtPen::pixels` makes up for that: a pen of 1 at 10 pixels an em gives 6553, and 10 * 6553 /
// 65536 rounds to 1 again.
FzenFontRequest penRequest(const FontFile& font, int pixelsPerEm, double pen,
                           std::uint32_t flags = 0) {
    FzenFontRequest request = TrueTypeEngine::request(font, pixelsPerEm);
    request.typeBits &= ~fzenTypeNonZero;
    request.emboldenFraction = static_cast<std::int32_t>(pen * 65536 / pixelsPerEm);
    request.flags = flags;
    return request;
}

// Where the ink begins, in pixels, and the ink without its white margins.
std::string inkOf(TrueTypeEngine& engine, const FzenFontRequest& request, std::uint32_t glyph) {
    FzenChar* character;
    if (const std::uint16_t error = engine.get(request, glyph, character))
        return std::to_string(error);
    // Begins inside out, so that the first black pixel sets all four sides. Rows are visited
    // downwards, so the current `y` is already the largest.
    FzenBox ink{9999, -1, 9999, -1};
    for (int y = 0; y < character->rows; ++y)
        for (int x = 0; x < character->width; ++x)
            if (pixel(*character, x, y))
                ink = {std::min(ink.xMin, x), std::max(ink.xMax, x), std::min(ink.yMin, y), y};
    // The origin is in sixteenths of a pixel and its vertical part counts upwards while rows count
    // downwards, hence the subtraction: the second number is the top edge of the ink.
    std::string text = std::to_string(character->originX / 16 + ink.xMin) + "," +
                       std::to_string(character->originY / 16 - ink.yMin) + " ";
    const std::string all = picture(character);
    // A row of the picture takes `width + 1` characters; the one extra ends the line and is left
    // out here.
    for (int y = ink.yMin; y <= ink.yMax; ++y)
        text += all.substr(y * (character->width + 1) + ink.xMin, ink.xMax - ink.xMin + 1) + '/';
    return text;
}

// Packs values without gaps, highest bit first: 1 in one bit and 2 in three bits give 1010, the
// byte 0xA0 so far. `count` is the number of bits written; whoever appends to `bytes` directly
// must do so where `count` is a multiple of 8.
struct BitWriter {
    FontBytes bytes;
    int count = 0;

    BitWriter& add(int value, int bits) {
        for (; bits-- > 0; ++count) {
            bytes.resize(count / 8 + 1);
            bytes.back() |= (value >> bits & 1) << (7 - count % 8);
        }
        return *this;
    }
};

// 0: the hook; 1: the square, listed as an outline; 2: the hook, and once more at half its size to
// the right and lower, then all moved up by the composite's program; 3: empty.
FontFile compactFont(bool hasList = true) {
    FontBuilder builder = strokeFont(0x0602);
    builder.addGlyph(hook);
    builder.addGlyph(square);
    // In the compact form the contour ends follow the contour count at once, without the 8 bytes
    // of the glyph's box.
    for (FontBytes& glyph : builder.glyphs)
        glyph.erase(glyph.begin() + 2, glyph.begin() + 10);
    BitWriter composite;
    composite.add(1, 1).add(2, 3);
    composite.add(0b00'10, 4).add(0, 16).add(0, 16).add(1, 1);
    // 0x2000 is one half in 2.14. The offset shrinks with the copy: 1000, -200 becomes 500, -100,
    // so at 10 pixels an em the small hook inks columns 5 to 7.
    composite.add(0b10'110, 5).add(0, 16).add(1000, 16).add(-200, 16).add(0x2000, 16).add(0, 1);
    // This bit is the 112th and completes byte 14, so the program's length and its nine bytes
    // start on a whole byte. A change to the fields above would need padding here.
    composite.add(1, 1).bytes.u16(9).add({0x00, 0xB4, 0x3F, 1, 0, 3, 2, 0xA7, 0x59});
    builder.glyphs.push_back(composite.bytes);
    builder.glyphs.emplace_back();
    builder.tables["prep"] = {0xB0, 7, 0x5E};  // exceptions count from 7 pixels an em
    // Lays out 'glyf', whose size is needed next. 'loca' and 'hmtx' are replaced only afterwards,
    // and `pack` at the end keeps the replacements.
    builder.build();

    const int bits = std::bit_width(builder.tables["glyf"].size() + 1);
    BitWriter locations;
    int offset = 0;
    // `std::exchange` gives the place where the glyph begins while moving `offset` to its end. The
    // end of the last glyph is added below, so four glyphs have five locations.
    for (const FontBytes& glyph : builder.glyphs)
        locations.add(std::exchange(offset, offset + static_cast<int>(glyph.size())), bits);
    builder.tables["loca"] = locations.add(offset, bits).bytes;
    // Two pairs and two bearings; bearings count from -100 in 9 bits, advances from 400 in 10.
    BitWriter metrics;
    // The pairs are an advance of 400 + 100 = 500 with bearing 210 - 100 = 110, and 700 with
    // bearing -100. Glyphs 2 and 3 have bearings only and share the last advance, 700.
    metrics.add(100, 10).add(210, 9).add(300, 10).add(0, 9).add(210, 9).add(0, 9);
    builder.tables["hmtx"] = FontBytes{}.words({-100, 9, 400, 10}).add(metrics.bytes);
    builder.tables["hhea"].set16(34, 2);
    if (hasList)
        builder.tables["nstk"].words({3, 1, 7, 9});
    return builder.pack();
}

}  // namespace

TEST_CASE("thin pens") {
    FontBuilder builder = strokeFont();
    builder.addGlyph(hook);
    builder.addGlyph({{50, 50}, {350, 250}});
    builder.addGlyph(
        {{250, 250}, {250, 250}, {900, 900, false}});  // a dot, and a curve without end
    builder.addGlyph({{50, 50}, {50, 550, false}, {550, 550}});
    // One point makes no segment, so nothing is drawn; two points in one place, as in glyph 2, do
    // make a dot.
    builder.addGlyph({{250, 250}});
    builder.addGlyph(square);
    // Byte 14 is the flag of the first point: before it come 10 bytes of contour count and box, 2
    // for the single contour end and 2 for the program's length.
    builder.glyphs.back()[14] |= 0x80;  // an outline
    const FontFile font = builder.build();
    TrueTypeEngine engine;
    CHECK(inkOf(engine, penRequest(font, 10, 1), 0) == "1,6 #.../#.../#.../#.../####/");
    CHECK(inkOf(engine, penRequest(font, 10, 1), 1) == "0,3 ...#/.##./#.../");
    CHECK(inkOf(engine, penRequest(font, 10, 1), 3) ==
          "0,6 ...###/..#.../.#..../#...../#...../#...../");
    CHECK(inkOf(engine, penRequest(font, 10, 1), 4) == "607");
    CHECK(inkOf(engine, penRequest(font, 10, 1), 5) == "0,2 ##/##/");
    // The dot lies at 10, 10: pens of odd width go to the centre of that pixel.
    CHECK(inkOf(engine, penRequest(font, 40, 1), 2) == "10,11 #/");
    // Even widths stay centred on the corner at 10, 10: two pixels reach from 9 to 11 and four
    // from 8 to 12, while three around 10.5 reach from 9 to 12.
    CHECK(inkOf(engine, penRequest(font, 40, 2), 2) == "9,11 ##/##/");
    CHECK(inkOf(engine, penRequest(font, 40, 3), 2) == "9,12 ###/###/###/");
    CHECK(inkOf(engine, penRequest(font, 40, 4), 2) == "8,12 ####/####/####/####/");
    // From five pixels on the pen is round.
    CHECK(inkOf(engine, penRequest(font, 40, 5), 2) == "8,13 .###./#####/#####/#####/.###./");
}

TEST_CASE("a thick pen inks what lies within its reach of the centre line") {
    const Path paths[] = {
        hook,
        {{100, 100}, {100, 700, false}, {700, 700}},
        {{100, 100}, {150, 900, false}, {500, 100}},  // turns tightly
        {{300, 300},
         {300, 340, false},
         {340, 340},
         {700, 100},
         {320, 200}},                                 // smaller than the pen
        {{100, 100}, {400, 405, false}, {700, 700}},  // as good as straight
    };
    FontBuilder builder = strokeFont();
    for (const Path& path : paths)
        builder.addGlyph(path);
    const FontFile font = builder.build();
    TrueTypeEngine engine;
    for (std::uint32_t glyph = 0; glyph < std::size(paths); ++glyph) {
        for (const int sign : {1, -1}) {
            CAPTURE(glyph);
            // Ten units a pixel; the wider pen moves the glyph a pixel to the right.
            std::vector<std::pair<double, double>> line;
            const Path& path = paths[glyph];
            // A point off the curve is the control point between its neighbours, so a curve takes
            // two steps and a line one. Paths here must end on the curve, or `path[i + 2]` would
            // lie behind the end.
            for (std::size_t i = 0; i + 1 < path.size(); i += path[i + 1].onCurve ? 1 : 2) {
                // For a line the end serves as control point too, which keeps the samples on the
                // segment. The step of 1/256 is exact in binary, so `t` reaches 1 and the end
                // point is sampled.
                const DesignPoint a = path[i], c = path[i + 1], b = c.onCurve ? c : path[i + 2];
                for (double t = 0, s = 1; t <= 1; t += 1 / 256.0, s = 1 - t)
                    line.emplace_back(sign * (s * s * a.x + 2 * s * t * c.x + t * t * b.x) / 10 + 1,
                                      (s * s * a.y + 2 * s * t * c.y + t * t * b.y) / 10);
            }
            FzenFontRequest request = penRequest(font, 100, 12, fzenFlagUnhinted);
            request.matrix[0] *= sign;
            FzenChar* character;
            REQUIRE(engine.get(request, glyph, character) == fzenOk);
            int wrong = 0;
            // Two pixels around the bitmap are tested as well and count as white, so a box too
            // small for the pen shows up as missing ink.
            for (int row = -2; row < character->rows + 2; ++row) {
                for (int column = -2; column < character->width + 2; ++column) {
                    const double x = character->originX / 16.0 + column + 0.5,
                                 y = character->originY / 16.0 - row - 0.5;
                    double square = 1e9;
                    for (const auto& [lineX, lineY] : line)
                        square =
                            std::min(square, (x - lineX) * (x - lineX) + (y - lineY) * (y - lineY));
                    const bool isInside = row >= 0 && row < character->rows && column >= 0 &&
                                          column < character->width;
                    // The pen of 12 reaches 6 pixels, give or take half a pixel: black beyond 6.5
                    // is wrong, white within 5.5 is wrong, and in between both pass.
                    wrong += isInside && pixel(*character, column, row) ? std::sqrt(square) > 6.5
                                                                        : std::sqrt(square) < 5.5;
                }
            }
            CHECK(wrong == 0);
        }
    }
}

TEST_CASE("what a pen does to the rest of a character") {
    FontBuilder builder = strokeFont();
    builder.addGlyph(hook);
    // Fills up with empty glyphs, so that the next one gets number 243.
    builder.glyphs.resize(243);
    builder.addGlyph({{0, 400}, {0, 0}, {100, 600}, {200, 700}, {300, 0}, {400, 0}}, {}, {1, 3});
    const FontFile font = builder.build();
    TrueTypeEngine engine;
    FzenChar* character;
    REQUIRE(engine.get(TrueTypeEngine::request(font, 40), 0, character) == fzenOk);
    CHECK(character->metricsB == 20 << 16);
    CHECK(character->escapement == 500);
    // Two pixels more than usual widen the advance by one.
    REQUIRE(engine.get(penRequest(font, 40, 4), 0, character) == fzenOk);
    // 500 units are 20 pixels at 40 an em. One more makes 21, here in 16.16, below in sixteenths,
    // and as 21 * 1000 / 40 = 525 units.
    CHECK(character->metricsB / 65536.0 == doctest::Approx(21).epsilon(0.001));
    CHECK(character->metricsA == 21 * 16);
    CHECK(character->escapement == 525);

    // Outlines are closed, whatever the pen: one around each segment.
    REQUIRE(engine.get(TrueTypeEngine::request(font, 40, fzenKindOutline), 0, character) == fzenOk);
    CHECK(character->contourCount == 2);
    CHECK(character->pointCount == 22);

    // Simulated bold adds ink, mirrored or not.
    for (const int sign : {1, -1}) {
        FzenFontRequest request = penRequest(font, 40, 2, fzenFlagContourSense);
        request.matrix[0] *= sign;
        const auto regular = std::ranges::count(inkOf(engine, request, 0), '#');
        request.outlineParam = 820;  // two pixels
        // The strokes grow from 2 pixels to about 4, which nearly doubles the ink. An error text
        // has no '#', so an error fails here too.
        CHECK(std::ranges::count(inkOf(engine, request, 0), '#') > 1.8 * regular);
    }

    REQUIRE(engine.get(penRequest(font, 40, 2, fzenFlagUnhinted), 243, character) == fzenOk);
    // The bottom of the middle contour, 600 * 40 / 1000 = 24 pixels, in 16.16. The outer contours
    // reach down to 0 and do not count, nor does the pen's width.
    CHECK(engine.context.accentBottoms[0] == 24 << 16);
}

TEST_CASE("compact glyph data") {
    const FontFile font = compactFont();
    TrueTypeEngine engine;
    const FzenFontRequest request = penRequest(font, 10, 1);
    CHECK(inkOf(engine, request, 0) == "1,6 #.../#.../#.../#.../####/");
    CHECK(inkOf(engine, request, 1) == "0,2 ##/##/");
    CHECK(inkOf(engine, request, 2) ==
          "1,7 #....../#....../#....../#....../#####../....#../....###/");
    const int advances[] = {500, 700, 700, 700};
    for (std::uint32_t glyph = 0; glyph < 4; ++glyph) {
        FzenChar* character;
        CHECK(engine.get(TrueTypeEngine::request(font, 20), glyph, character) ==
              (glyph < 3 ? fzenOk : fzenErrorBlank));
        // Holds for the empty glyph too: its character carries the advance although the call gives
        // an error.
        CHECK(character->escapement == advances[glyph]);
    }
    const FontFile unlisted = compactFont(false);
    CHECK(inkOf(engine, penRequest(unlisted, 10, 1), 0) == std::to_string(fzenTtErrorMissing));
}

TEST_CASE("long strokes count as work") {
    FontBuilder builder = strokeFont();
    builder.tables["head"].set16(18, 16);
    Path zigzag;
    // At 16 units and 16 pixels an em a unit is a pixel: 399 strokes of 3000 pixels make nearly
    // 1.2 million pixels of pen travel, all on one line.
    for (int i = 0; i < 400; ++i)
        zigzag.push_back({i % 2 * 3000, 0});
    builder.addGlyph(zigzag);
    const FontFile font = builder.build();
    TrueTypeEngine engine;
    CHECK(inkOf(engine, penRequest(font, 16, 1), 0) == std::to_string(fzenErrorTooLarge));
}

TEST_CASE("damaged stroke fonts") {
    FontBuilder builder = strokeFont();
    builder.tables["cvt "].words({712, 700, 500, 512, 0, -12, 40, 60, 0, 0, 0, 0});
    const Path path{{100, 100},      {150, 900, false}, {500, 100}, {500, 110},
                    {0, 700, false}, {9, 9, false},     {300, 300}};
    builder.addGlyph(path, {0xB0, 1, 0x7F, 0xB5, 0x3F, 1, 2, 0x2F, 1, 0, 0xAA, 0xAD, 0x28}, {2});
    builder.addGlyph(path, {0xB0, 3, 0x7F, 0xB3, 0x3F, 1, 4, 1, 0xA7}, {2});
    builder.addGlyph(path, {0xBE, 0x9A, 0x64, 0x6D, 0x93, 0, 0, 0, 9, 0, 8, 0, 8, 0, 253, 0x7F});
    // Flags 0x2B announce word offsets, a scale and a further component: glyph 0 at half size,
    // then glyph 1 moved 300 to the right.
    builder.addComposite(FontBytes{}.words({0x2B, 0, 10, 10, 0x2000, 0x03, 1, 300, 0}));
    const FontFile wholes[] = {builder.build(), compactFont()};

    std::mt19937 random(2);
    int leaks = 0, drawn = 0;
    for (int round = 0; round < 2000; ++round) {
        const FontFile font = damaged(wholes[round % 2], random);
        TrueTypeEngine engine;
        FzenFontRequest request = TrueTypeEngine::request(font, 20);
        // From 1/256 to 1/8 of the em. At 20 pixels an em that rounds to 0, which is drawn as one
        // pixel, up to 3.
        request.emboldenFraction = static_cast<std::int32_t>(256 + random() % 7937);
        drawn += drawAtRandom(engine, request, 4, random);
        engine.release();
        leaks += !engine.isEmpty();
    }
    CHECK(leaks == 0);
    // Keeps the test from passing merely because damaged fonts are refused before anything is
    // drawn.
    CHECK(drawn > 5000);
}
