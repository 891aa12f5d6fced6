/*
 * Checks what the TrueType engine returns for glyphs of small fonts put together in memory: result
 * codes, outlines, advances and the work spent. A test fills a FontBuilder, turns it into a
 * FontFile and asks a TrueTypeEngine for a glyph by request and index; get returns a code and
 * hands back the character. Glyph indexes follow the order in which glyphs were added, so that
 * order is part of each expectation. The last test reads an installed font instead and compares
 * hinted with unhinted boxes.
 */
#include "fonts/truetype/glyph.h"

#include <doctest/doctest.h>

#include <cmath>
#include <cstdlib>

#include "fonts/truetype/errors.h"
#include "fonts/truetype/test_font_builder.h"

namespace {

using Points = std::vector<std::pair<int, int>>;

// Components and what moves them.
enum : int {
    // Flag bits of a component record, combined with |. Without this one both arguments are single
    // bytes that share one word.
    words = 0x0001,
    offsets = 0x0002,
    oneScale = 0x0008,
    more = 0x0020,
    matrix = 0x0080,
    program = 0x0100,
    useMetrics = 0x0200,
    scaledOffset = 0x0800,
};

// All three points lie on the curve, so an untouched outline gives back exactly these numbers.
const std::vector<DesignPoint> triangle{{0, 0}, {100, 200}, {200, 0}};

// The points of an outline character, in 1/64 pixel, without the closing one of each contour.
Points pointsOf(const FzenChar* character) {
    // Without a character the list stays empty, so a failed load shows up as a mismatch and not as
    // a null access.
    Points points;
    if (!character)
        return points;
    for (std::uint32_t i = 0; i < character->contourCount; ++i) {
        const FzenContour& contour = character->contours()[i];
        // Adding to p, not subtracting from the unsigned pointCount, keeps an empty contour from
        // wrapping round to a huge count.
        for (std::uint32_t p = 0; p + 1 < contour.pointCount; ++p) {
            const FzenPoint& point = character->points()[contour.firstPoint + p];
            points.emplace_back(point.x, point.y);
        }
    }
    return points;
}

// At 1000 / 64 pixels an em a font unit is a device unit.
FzenFontRequest unitRequest(const FontFile& font) {
    // The builder's em is 1000 units, so one unit is 15.625 / 1000 = 1/64 pixel. The divisor must
    // be 64.0, as whole numbers would give 15. Hinting is off because it would move the points
    // away from the design values.
    FzenFontRequest request = TrueTypeEngine::request(font, 1000 / 64.0, fzenKindOutline);
    request.flags = fzenFlagUnhinted;
    return request;
}

}  // namespace

TEST_CASE("outlines without hinting are the font's own") {
    FontBuilder builder;
    builder.glyphs.emplace_back();  // a space
    builder.addGlyph(triangle);
    builder.addGlyph({{0, 0, false}, {0, 100, false}, {100, 100, false}, {100, 0, false}});
    builder.addGlyph({{50, 0, false}, {100, 50}, {0, 50}});
    builder.addGlyph({{7, 7}});  // a single point is no contour
    const FontFile font = builder.build();
    TrueTypeEngine engine;
    const FzenFontRequest request = unitRequest(font);
    FzenChar* character;

    // A blank glyph is reported by its own code, yet still comes with a character that carries
    // advance and em.
    CHECK(engine.get(request, 0, character) == fzenErrorBlank);
    CHECK(character->escapement == 500);
    CHECK(character->unitsPerEmX == 1000);
    CHECK(engine.get(request, 1, character) == fzenOk);
    CHECK(pointsOf(character) == Points{{0, 0}, {100, 200}, {200, 0}});
    // All points off the curve: it runs through the middles between them.
    CHECK(engine.get(request, 2, character) == fzenOk);
    // The contour starts at the middle of the first two points, (0, 0) and (0, 100), which is (0,
    // 50). The first point itself, being a control point, comes last.
    CHECK(pointsOf(character) ==
          Points{{0, 50}, {0, 100}, {50, 100}, {100, 100}, {100, 50}, {100, 0}, {50, 0}, {0, 0}});
    CHECK(engine.get(request, 3, character) == fzenOk);
    // The first point is off the curve, so the outline starts at the next one that is on it and
    // the control point (50, 0) moves to the end.
    CHECK(pointsOf(character) == Points{{100, 50}, {0, 50}, {50, 0}});
    CHECK(engine.get(request, 4, character) == fzenErrorBlank);
}

TEST_CASE("composite glyphs") {
    FontBuilder builder;
    builder.addGlyph(triangle);
    // Builds one record that places glyph 0, the triangle. The arguments x and y are offsets if
    // the offsets flag is set, otherwise point numbers; the transform words follow them, with
    // 0x4000 standing for 1.
    const auto component = [](int flags, int x, int y, std::initializer_list<int> transform = {}) {
        FontBytes bytes;
        bytes.words({flags | words, 0, x, y}).words(transform);
        return bytes;
    };
    struct Case {
        const char* name;
        FontBytes components;
        Points points;
    };
    // Point (100, 200) shows the rules. Half size gives (50, 100), then the offset 40 gives (90,
    // 100); with scaledOffset the offset is halved too, giving (70, 100). The quarter turn maps x,
    // y to -y, x, so (-200, 100). In the case with point numbers, point 0 of the second triangle
    // is laid on point 2 of what is already placed, (200, 0), which shifts it by 200.
    const Case cases[] = {
        {"offset", component(offsets, 10, -20), {{10, -20}, {110, 180}, {210, -20}}},
        {"two",
         component(offsets | more, 0, 0).add(component(offsets, 5, 5)),
         {{0, 0}, {100, 200}, {200, 0}, {5, 5}, {105, 205}, {205, 5}}},
        {"points brought together",
         component(offsets | more, 0, 0).add(component(0, 2, 0)),
         {{0, 0}, {100, 200}, {200, 0}, {200, 0}, {300, 200}, {400, 0}}},
        {"half size",
         component(offsets | oneScale, 40, 0, {0x2000}),
         {{40, 0}, {90, 100}, {140, 0}}},
        {"half size with its offset",
         component(offsets | oneScale | scaledOffset, 40, 0, {0x2000}),
         {{20, 0}, {70, 100}, {120, 0}}},
        {"half a turn",
         component(offsets | oneScale, 200, 200, {-0x4000}),
         {{200, 200}, {100, 0}, {0, 200}}},
        {"quarter turn",
         component(offsets | matrix, 0, 0, {0, 0x4000, -0x4000, 0}),
         {{0, 0}, {-200, 100}, {0, 200}}},
    };
    for (const Case& c : cases)
        builder.addComposite(c.components);
    // A composite of a composite, moved twice.
    builder.addComposite(FontBytes{}.words({offsets | words | oneScale, 1, 100, 0, 0x2000}));

    const FontFile font = builder.build();
    TrueTypeEngine engine;
    FzenChar* character;
    // Glyph 0 is the triangle, so the increment comes before use and the first case is glyph 1.
    std::uint32_t glyph = 0;
    for (const Case& c : cases) {
        CAPTURE(c.name);
        CHECK(engine.get(unitRequest(font), ++glyph, character) == fzenOk);
        CHECK(pointsOf(character) == c.points);
    }
    CHECK(engine.get(unitRequest(font), ++glyph, character) == fzenOk);
    // Glyph 1, the "offset" case, is halved and then moved by 100: (110, 180) becomes (55, 90) and
    // then (155, 90). This relies on that case staying first in the table.
    CHECK(pointsOf(character) == Points{{105, -10}, {155, 90}, {205, -10}});
}

TEST_CASE("programs of glyphs, components and composites") {
    FontBuilder builder;
    // Moves point 1 up by a pixel: SVTCA y, PUSHB 1 64, SHPIX.
    const FontBytes up{0x00, 0xB1, 1, 64, 0x38};
    builder.addGlyph(triangle, up);
    FontBytes composite;
    // With the program flag set, the length of the program follows the last component, and then
    // its bytes.
    composite.words({offsets | words | useMetrics | program, 0, 0, 0, static_cast<int>(up.size())});
    builder.addComposite(composite.add(up));
    // The composite moves point 1 of a component that the component's program has moved.
    FontFile font = builder.build();
    TrueTypeEngine engine;
    FzenChar* character;
    const FzenFontRequest hinted = TrueTypeEngine::request(font, 20, fzenKindOutline);
    CHECK(engine.get(hinted, 0, character) == fzenOk);
    // At 20 pixels an em 100 units are 100 * 20 * 64 / 1000 = 128, and 200 units are 256. The
    // program adds one pixel, 64.
    CHECK(pointsOf(character) == Points{{0, 0}, {128, 256 + 64}, {256, 0}});
    CHECK(engine.get(hinted, 1, character) == fzenOk);
    // Both programs have run, the component's and then the composite's, so the shift is two
    // pixels.
    CHECK(pointsOf(character) == Points{{0, 0}, {128, 256 + 128}, {256, 0}});

    // 'prep' runs for each size and sees it; storage stays from glyph to glyph.
    builder.tables["prep"] = {0xB0, 0, 0x4B, 0x42};  // storage 0 = pixels an em
    builder.glyphs.clear();
    // Takes the shift of point 1 from storage 0, so the outline reveals which size 'prep' last ran
    // for.
    builder.addGlyph(triangle, {0x00, 0xB2, 1, 0, 0, 0x43, 0x23, 0x21, 0x38});
    const FontFile sized = builder.build();
    // Going back to 20 after 40 checks that the stored value belongs to the size asked for and not
    // to the one used before.
    for (const int size : {20, 40, 20}) {
        CHECK(engine.get(TrueTypeEngine::request(sized, size, fzenKindOutline), 0, character) ==
              fzenOk);
        // 200 units are size * 64 / 5, and the program adds size in 1/64 pixel: 256 + 20 = 276 at
        // 20, 512 + 40 = 552 at 40.
        CHECK(pointsOf(character)[1].second == size * 64 / 5 + size);
    }
}

TEST_CASE("a font whose programs fail is drawn without them") {
    for (const char* table : {"fpgm", "prep"}) {
        FontBuilder builder;
        builder.addGlyph(triangle);
        builder.tables[table] = {0x7B};
        const FontFile font = builder.build();
        TrueTypeEngine engine;
        FzenChar* character;
        FzenFontRequest request = TrueTypeEngine::request(font, 20);
        CHECK(engine.get(request, 0, character) == fzenTtErrorProgram);
        // The second request must fail like the first, not succeed because the program has already
        // been tried.
        CHECK(engine.get(request, 0, character) == fzenTtErrorProgram);
        // Unhinted loading needs neither program, so the same engine still delivers the glyph
        // after the failures.
        request.flags = fzenFlagUnhinted;
        CHECK(engine.get(request, 0, character) == fzenOk);
    }
}

TEST_CASE("malformed glyphs") {
    struct Case {
        const char* name;
        FontBytes glyph;
        std::uint16_t error;
    };
    // Five header words, with -1 contours marking a composite, then one component that names glyph
    // 0, the place this glyph takes in the font.
    const FontBytes self = FontBytes{}.words({-1, 0, 0, 0, 0, offsets | words, 0, 0, 0});
    // Each entry breaks one rule. 500 as the last point means 501 points; ends 3 and 3 do not
    // rise; 0x08FF is a flag repeated 255 more times where only four points exist; component 9 is
    // asked of a font with two glyphs; and point 7 is asked for before anything has been placed.
    const Case cases[] = {
        {"ends too early", {0, 1, 0, 0}, fzenTtErrorOutside},
        {"composite mark", FontBytes{}.words({-2, 0, 0, 0, 0}), fzenTtErrorComposite},
        {"too many contours", FontBytes{}.words({9999, 0, 0, 0, 0}), fzenTtErrorContours},
        {"too many points", FontBytes{}.words({1, 0, 0, 0, 0, 500, 0}), fzenTtErrorPoints},
        {"ends do not ascend", FontBytes{}.words({2, 0, 0, 0, 0, 3, 3, 0}), fzenTtErrorContours},
        {"flags without end", FontBytes{}.words({1, 0, 0, 0, 0, 3, 0, 0x08FF}), fzenTtErrorPoints},
        {"contains itself", self, fzenTtErrorComposite},
        {"no such component", FontBytes{}.words({-1, 0, 0, 0, 0, offsets | words, 9, 0, 0}),
         fzenTtErrorGlyphIndex},
        {"no such point", FontBytes{}.words({-1, 0, 0, 0, 0, words, 1, 7, 0}),
         fzenTtErrorComposite},
        {"components for ever",
         FontBytes{}.words({-1, 0, 0, 0, 0, offsets | words | more, 0, 0, 0, offsets | words | more,
                            0, 0, 0, offsets | words, 0, 0, 0}),
         fzenTtErrorComposite},
    };
    for (const Case& c : cases) {
        CAPTURE(c.name);
        FontBuilder builder;
        builder.glyphs.push_back(c.glyph);
        builder.addGlyph(triangle);
        const FontFile font = builder.build();
        TrueTypeEngine engine;
        FzenChar* character;
        CHECK(engine.get(TrueTypeEngine::request(font, 20), 0, character) == c.error);
        // A sound glyph must still load in the engine that has just met the broken one.
        CHECK(engine.get(TrueTypeEngine::request(font, 20), 1, character) == fzenOk);
    }

    // The next entry of 'loca' lies before the glyph's own.
    FontBuilder builder;
    builder.addGlyph(triangle);
    builder.addGlyph(triangle);
    // Creates the tables so that one can be altered; pack then makes the file from them as they
    // stand.
    builder.build();
    // Byte 6 is the low half of the second four-byte entry, which is both the end of glyph 0 and
    // the start of glyph 1, so both must fail.
    builder.tables["loca"].set16(6, 0x7000);
    const FontFile font = builder.pack();
    TrueTypeEngine engine;
    FzenChar* character;
    CHECK(engine.get(TrueTypeEngine::request(font, 20), 0, character) == fzenTtErrorOutside);
    CHECK(engine.get(TrueTypeEngine::request(font, 20), 1, character) == fzenTtErrorOutside);
}

TEST_CASE("metrics that 'hmtx' leaves out are 0") {
    struct Case {
        int pairs;  // that 'hhea' promises
        std::uint32_t escapement;
    };
    // Glyph 1 is asked for while 'hmtx' holds a single pair. If one pair is promised, glyph 1
    // shares its advance of 500; if two are, its own pair lies past the end and the advance is 0.
    for (const Case& c : {Case{1, 500}, Case{2, 0}}) {
        CAPTURE(c.pairs);
        FontBuilder builder;
        builder.addGlyph(triangle);
        builder.addGlyph(triangle);
        builder.build();
        // Four bytes are one advance and one bearing.
        builder.tables["hmtx"].resize(4);
        builder.tables["hhea"].set16(34, c.pairs);
        const FontFile font = builder.pack();
        TrueTypeEngine engine;
        FzenChar* character;
        REQUIRE(engine.get(unitRequest(font), 1, character) == fzenOk);
        CHECK(pointsOf(character) == Points{{0, 0}, {100, 200}, {200, 0}});
        CHECK(character->escapement == c.escapement);
    }
}

TEST_CASE("work has an end, is told, and is not done twice") {
    // Adds a composite that places the same glyph count times. The index left reaches 0 on the
    // last component, which alone goes without the more flag.
    const auto compositeOf = [](FontBuilder& builder, int glyph, int count) {
        FontBytes components;
        for (int left = count; left-- > 0;)
            components.words({offsets | (left ? more : 0), glyph, 0});
        builder.addComposite(components);
    };
    // Nesting multiplies the load: glyph 2 places the blank glyph 40 * 40 = 1600 times, which is
    // allowed, while glyph 3 would place it 60 * 1600 = 96000 times and must be refused.
    FontBuilder builder;
    builder.glyphs.emplace_back();
    compositeOf(builder, 0, 40);
    compositeOf(builder, 1, 40);
    compositeOf(builder, 2, 60);
    builder.addGlyph(triangle);
    builder.addGlyph(triangle, {0xB8, 0xFF, 0xFD, 0x1C});  // jumps back for ever
    const FontFile font = builder.build();

    struct Case {
        std::uint32_t glyph;
        std::uint16_t result;
        std::uint64_t least, most;  // work
    };
    const Case cases[] = {{2, fzenErrorBlank, 50'000, 200'000},
                          {3, fzenTtErrorComposite, 1'000'000, 10'000'000},
                          {5, fzenTtErrorProgram, 1'000'000, 10'000'000}};
    for (const Case& c : cases) {
        CAPTURE(c.glyph);
        TrueTypeEngine engine;
        // Declared after the engine, so it is destroyed before the context it was given.
        WorkCount work(engine.context);
        FzenChar* character;
        // The second round repeats the request and may cost 1000 steps at most, so results have to
        // be remembered, errors included.
        for (const bool isFirst : {true, false}) {
            work.steps = 0;
            CHECK(engine.get(TrueTypeEngine::request(font, 20), c.glyph, character) == c.result);
            CHECK(work.steps >= (isFirst ? c.least : 0));
            CHECK(work.steps <= (isFirst ? c.most : 1000));
        }
        work.goesOn = false;
        // A new size, because the result at 20 is already remembered and would need no work that
        // could be stopped.
        const FzenFontRequest next = TrueTypeEngine::request(font, 21);
        CHECK(engine.get(next, c.glyph, character) == fzenErrorStopped);
        CHECK(character == nullptr);
        work.goesOn = true;
        // Being stopped must not be remembered as the glyph's result: the same request now runs to
        // its real end.
        CHECK(engine.get(next, c.glyph, character) == c.result);
        CHECK(engine.get(next, 4, character) == fzenOk);
    }
}

TEST_CASE("advances in pixels") {
    FontBuilder builder;
    builder.addGlyph(triangle);
    const FontFile font = builder.build();
    TrueTypeEngine engine;
    FzenChar* character;
    FzenFontRequest request = TrueTypeEngine::request(font, 21);
    CHECK(engine.get(request, 0, character) == fzenOk);
    // The advance is 500 of 1000 units, 10.5 pixels at 21. Hinting makes it 11, counted here in
    // sixteenths of a pixel.
    CHECK(character->metricsA == 11 * 16);  // rounded by hinting
    // 10.5 in 16.16 fixed point, not rounded even when hinted.
    CHECK(character->metricsB == 21 * 0x8000);
    request.flags = fzenFlagUnhinted;
    CHECK(engine.get(request, 0, character) == fzenOk);
    CHECK(character->metricsA == 0);
    // A quarter turn in 16.16 numbers: the whole advance passes from metricsB to metricsC.
    request.matrix[0] = request.matrix[3] = 0;
    request.matrix[1] = 0x10000;
    request.matrix[2] = -0x10000;
    CHECK(engine.get(request, 0, character) == fzenOk);
    CHECK(character->metricsB == 0);
    CHECK(character->metricsC == 21 * 0x8000);
}

// Hinting moves points by a pixel or two, in whatever direction the text runs.
TEST_CASE("hinted glyphs keep their place under any matrix") {
    const FontFile font = readFont("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    // The font has to be installed at this path; otherwise the test ends here.
    REQUIRE(!font.empty());
    struct Case {
        const char* name;
        double matrix[4];
    };
    const Case cases[] = {
        {"upright", {1, 0, 0, 1}},         {"quarter turn", {0, 1, -1, 0}},
        {"half turn", {-1, 0, 0, -1}},     {"mirrored", {-1, 0, 0, 1}},
        {"narrow", {0.5, 0, 0, 1}},        {"low", {1, 0, 0, 0.4}},
        {"leaning", {1, 0, 0.2, 1}},       {"diagonal", {0.7071, 0.7071, -0.7071, 0.7071}},
        {"tilted", {0.9, 0.3, -0.3, 0.9}},
    };
    TrueTypeEngine engine;
    for (const Case& c : cases) {
        CAPTURE(c.name);
        int misplaced = 0;
        for (std::uint32_t glyph = 36; glyph < 700; glyph += 13) {
            // Starts as zeros, so a glyph that yields no character either way compares as equal.
            // Index 0 is unhinted, 1 hinted.
            FzenBox boxes[2]{};
            for (const bool hinted : {false, true}) {
                FzenFontRequest request = TrueTypeEngine::request(font, 60, fzenKindOutline);
                for (int i = 0; i < 4; ++i)
                    request.matrix[i] = static_cast<std::int32_t>(c.matrix[i] * 65536);
                if (!hinted)
                    request.flags = fzenFlagUnhinted;
                FzenChar* character;
                const std::uint16_t result = engine.get(request, glyph, character);
                // Failures are added to the same count as shifted boxes; a blank glyph is no
                // failure.
                misplaced += result != fzenOk && result != fzenErrorBlank;
                if (character)
                    boxes[hinted] = character->box;
            }
            // 160 is two and a half pixels in units of 1/64, just above what hinting may move.
            const auto isFar = [](int a, int b) { return std::abs(a - b) > 160; };
            misplaced += isFar(boxes[0].xMin, boxes[1].xMin) ||
                         isFar(boxes[0].xMax, boxes[1].xMax) ||
                         isFar(boxes[0].yMin, boxes[1].yMin) || isFar(boxes[0].yMax, boxes[1].yMax);
        }
        CHECK(misplaced == 0);
    }
}
