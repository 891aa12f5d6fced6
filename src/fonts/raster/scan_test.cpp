/*
 * Draws small made-up glyphs through the whole engine and compares the bitmaps with answers found
 * another way. Random polygons are checked pixel by pixel against a winding count that shares no
 * code with the scan converter; the other cases compare pictures, origins, row sizes or error
 * codes. The expected values take an em as 1000 font units, so at size 100 ten units make a pixel.
 */
#include "fonts/raster/scan.h"

#include <doctest/doctest.h>

#include <random>
#include <string>

#include "fonts/core/test_picture.h"
#include "fonts/core/test_technology.h"

namespace {

// The same contour the other way round.
void turn(FakeContour& contour) {
    // The first and last segments stay put because both hold the starting point; only those
    // between trade points, so A, B, C, D, A becomes A, D, C, B, A. This needs a closed contour of
    // straight lines.
    auto& segments = contour.segments;
    for (std::size_t i = 1, k = segments.size() - 2; i < k; ++i, --k)
        std::swap(segments[i].points, segments[k].points);
    contour.flag = !contour.flag;
}

// Winding number of a polygon around a point, counting edges that cross the point's height to its
// left. Everything in device units.
int windingAt(const std::vector<FzenPoint>& polygon, std::int64_t x, std::int64_t y) {
    int winding = 0;
    for (std::size_t i = 0; i < polygon.size(); ++i) {
        const FzenPoint a = polygon[i];
        const FzenPoint b = polygon[(i + 1) % polygon.size()];
        const bool rising = b.y > a.y;
        const FzenPoint low = rising ? a : b;
        const FzenPoint high = rising ? b : a;
        // The lower end is left out and the upper one counted, so a corner at height y between two
        // rising edges counts once, and a peak there adds one and takes one away. A level edge
        // never passes, which keeps dy above zero.
        if (!(low.y < y && y <= high.y))
            continue;
        // Left of the point or on it: (low + (high - low) * t).x < x + 1, in whole units.
        const std::int64_t dy = high.y - low.y;
        const std::int64_t numerator = std::int64_t{high.x - low.x} * (y - low.y);
        std::int64_t floor = numerator / dy;
        // Division rounds towards zero, so a negative quotient with a remainder is one too high:
        // -7 / 2 gives -3 and becomes -4.
        if (numerator % dy < 0)
            --floor;
        if (low.x + floor < x)
            winding += rising ? 1 : -1;
    }
    return winding;
}

}  // namespace

TEST_CASE("random polygons fill by both rules as a point test says") {
    FakeEngine engine;
    std::mt19937 random(7);
    int wrong = 0;
    for (int run = 0; run < 400; ++run) {
        FakeFont font;
        FakeContour contour;
        std::vector<FzenPoint> points;
        const int corners = 3 + random() % 9;
        for (int i = 0; i < corners; ++i)
            points.push_back({int(random() % 1300) - 300, int(random() % 1300) - 300});
        for (const FzenPoint p : points)
            contour.segments.push_back(
                {contour.segments.empty() ? fzenSegmentMove : fzenSegmentLine, {p}});
        contour.segments.push_back({fzenSegmentLine, {points[0]}});
        font.glyphs = {{{contour}}};
        // The two low bits of `run` pair each technology with each rule, 100 runs apiece. Sizes
        // start at 80, where the outline alone should decide, because windingAt knows nothing of
        // drop-out pixels.
        const std::uint16_t technology = run & 1 ? fzenTrueType : fzenPostScript;
        const std::uint16_t rule = run & 2 ? fzenTypeNonZero : 0;
        const int shift = run & 1 ? 6 : 4;
        engine.select(font, 80 + run, technology | rule);
        const FzenChar* character = engine.get(0);
        REQUIRE(character);

        const FzenFont& open = *engine.context.font;
        for (FzenPoint& p : points)
            p = fakePlaced(open, p);
        const int half = 1 << shift >> 1;
        for (int row = 0; row < character->rows; ++row) {
            for (int column = 0; column <= character->width; ++column) {
                // Origins are in sixteenths of a pixel, and the sample is the pixel's centre. With
                // shift 6, originX 48 and column 2 this gives (32 + 48) * 4 + 32 = 352, which is
                // five and a half pixels of 64 units.
                const int x = ((column * 16 + character->originX) << shift >> 4) + half;
                const int y = ((character->originY - row * 16) << shift >> 4) - half;
                const int winding = windingAt(points, x, y);
                wrong += pixel(*character, column, row) != (rule ? winding != 0 : winding & 1);
            }
        }
        // The font dies at the end of this pass, so the engine lets go of it first and is entered
        // afresh for the next.
        engine.release();
        fzenEnter(engine.context);
    }
    CHECK(wrong == 0);
}

TEST_CASE("a bitmap lies where its origin says") {
    FakeFont font;
    FakeEngine engine;
    font.glyphs = {{{fakeBox(30, -20, 90, 100)}}};
    FzenFontRequest request = FakeEngine::request(font, 100);
    request.flags = 0;
    fzenFontSelect(engine.context, request);
    const FzenChar* character = engine.get(0);
    REQUIRE(character);
    CHECK(picture(character) ==
          "######/######/######/######/######/######/"
          "######/######/######/######/######/######/");
    CHECK(character->originX == 3 * 16);
    CHECK(character->originY == 10 * 16);
    CHECK(character->bytesPerRow == 4);

    // Centred in a fixed advance of the caller's.
    FzenChar* centred;
    request.sizeX = request.sizeY = 200 << 16;
    fzenFontSelect(engine.context, request);
    CHECK(fzenCharGet(engine.context, 0, centred, 600) == fzenOk);
    CHECK(centred->escapement == 600);
    CHECK(centred->originX == 6 * 16 + 10 * 16);
}

TEST_CASE("rows are padded to the caller's alignment, with room for one column more") {
    FakeFont font;
    // At size 100 these are 31 and 32 columns wide. With the spare column they need 32 and 33
    // bits, so 4 and 5 bytes, which the alignment then rounds up: 24 bits makes both 6.
    font.glyphs = {{{fakeBox(0, 0, 310, 100)}}, {{fakeBox(0, 0, 320, 100)}}};
    const struct {
        std::uint16_t align;
        int narrow, wide;
    } cases[] = {{8, 4, 5}, {16, 4, 6}, {24, 6, 6}, {32, 4, 8}};
    for (const auto& c : cases) {
        FakeEngine engine;
        engine.context.rowAlignBits = c.align;
        engine.select(font, 100);
        CHECK(engine.get(0)->bytesPerRow == c.narrow);
        CHECK(engine.get(1)->bytesPerRow == c.wide);
    }
}

TEST_CASE("thin parts keep their ink at small sizes") {
    FakeFont font;
    FakeEngine engine;
    // At size 10 a pixel is 100 units and the centres lie at 50, 150, 250 and so on, so a part
    // from 160 to 190 meets none of them.
    font.glyphs = {
        {{fakeBox(160, 0, 190, 500)}},    // a stem between two columns of pixel centres
        {{fakeBox(0, 160, 500, 190)}},    // a bar between two rows of them
        {{fakeBox(160, 160, 190, 190)}},  // a dot
        {{fakePolygon({{0, 0}, {480, 500}, {500, 500}, {20, 0}})}},  // a hairline
        {{fakeBox(60, 0, 90, 500), fakeBox(360, 0, 390, 500), fakeBox(60, 260, 390, 290)}},
        // a stem whose slanted end reaches beyond its last row, beside the last column
        {{fakePolygon({{0, 0}, {0, 500}, {280, 500}, {300, 560}, {300, 0}})}},
    };
    // As TrueType draws them, as PostScript does, and as careless converters leave them.
    for (const int way : {0, 1, 2}) {
        for (FakeGlyph& glyph : font.glyphs) {
            for (FakeContour& contour : glyph.contours) {
                if (way == 1)
                    turn(contour);
                // The points are still turned from way 1, so flag and direction now disagree.
                if (way == 2)
                    contour.flag = !contour.flag;
            }
        }
        for (const int rule : {0, int{fzenTypeNonZero}}) {
            engine.select(font, 10, static_cast<std::uint16_t>(fzenTrueType | rule));
            CHECK(picture(engine.get(0)) == "#/#/#/#/#/");
            CHECK(picture(engine.get(1)) == "#####/");
            CHECK(picture(engine.get(2)) == "#/");
            CHECK(picture(engine.get(3)) == "....#/...#./..#../.#.../#..../");
            CHECK(picture(engine.get(4)) == "#..#/####/#..#/#..#/#..#/");
            // The tip meets the top row's centre, at 550, only from about 297 to 300. That is
            // right of the last column's centre at 250, and the row stays empty.
            CHECK(picture(engine.get(5)) == ".../###/###/###/###/###/");
        }
        // The contours change in place under the same font and size, so characters kept from this
        // way must not answer for the next.
        fzenCachePurge(engine.context);
    }
    // Where pixels are small enough the outline alone decides.
    engine.select(font, 80);
    const FzenChar* stem = engine.get(3);
    CHECK(stem->width == 40);
}

TEST_CASE("a hairline between two rows keeps both its arms") {
    FakeFont font;
    FakeEngine engine;
    // At 50 units a pixel the arms, from 380 to 395, fall between the row centres 375 and 425. The
    // upright parts them into two hairlines, yet 950 units must give one unbroken row of 19
    // pixels.
    FakeContour cross = fakePolygon({{400, 0},
                                     {400, 380},
                                     {0, 380},
                                     {0, 395},
                                     {400, 395},
                                     {400, 800},
                                     {550, 800},
                                     {550, 395},
                                     {950, 395},
                                     {950, 380},
                                     {550, 380},
                                     {550, 0}});
    font.glyphs = {{{cross}}};
    turn(cross);
    font.glyphs.push_back({{cross}});
    engine.select(font, 20);
    for (const int glyph : {0, 1})
        CHECK(picture(engine.get(glyph)).find(std::string(19, '#')) != std::string::npos);
}

TEST_CASE("too large a bitmap is refused, and nothing is lost by it") {
    FakeFont font;
    FakeEngine engine;
    // 65541 pixels would pass for 5 if cut to 16 bits. The third box, 2000 pixels each way, needs
    // about half a million bytes and fails for want of memory instead.
    font.glyphs = {{{fakeBox(0, 0, 65541 * 10, 50)}},
                   {{fakeBox(0, 0, 50, 65541 * 10)}},
                   {{fakeBox(0, 0, 20000, 20000)}},
                   {{fakeBox(0, 0, 500, 500)}}};
    engine.select(font, 100);
    FzenChar* character;
    CHECK(fzenCharGet(engine.context, 0, character, 0) == fzenErrorTooLarge);
    CHECK(fzenCharGet(engine.context, 1, character, 0) == fzenErrorTooLarge);
    CHECK(fzenCharGet(engine.context, 2, character, 0) == fzenErrorNoBitmapMemory);
    CHECK(fzenCharGet(engine.context, 3, character, 0) == fzenOk);
}

TEST_CASE("an open contour is an error, not a smear") {
    FakeFont font;
    FakeEngine engine;
    FakeContour open = fakeBox(0, 0, 500, 500);
    // Two segments cannot close the box, so there are rows that cross an odd number of edges.
    open.segments.resize(2);
    font.glyphs = {{{open}}};
    engine.select(font, 100);
    FzenChar* character;
    CHECK(fzenCharGet(engine.context, 0, character, 0) == fzenErrorOddEdges);
}
