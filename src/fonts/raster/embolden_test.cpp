/*
 * Renders small fake fonts through the engine and counts set bits, so that emboldening and the
 * turning of contours are checked by the area of their ink. At size 100 ten design units make a
 * pixel, so the expected counts can be worked out by hand.
 */
#include "fonts/raster/embolden.h"

#include <doctest/doctest.h>

#include "fonts/core/test_technology.h"

namespace {

int inkIn(const FzenChar& character) {
    int ink = 0;
    for (std::uint32_t i = 0; i < character.dataSize; ++i)
        ink += __builtin_popcount(character.data()[i]);
    return ink;
}

FzenChar* bold(FakeEngine& engine, const FakeFont& font, std::uint16_t technology,
               std::uint16_t strength, std::uint32_t flags, std::uint32_t glyph) {
    FzenFontRequest request = FakeEngine::request(font, 100, technology | fzenTypeNonZero);
    request.outlineParam = strength;
    request.flags = flags;
    fzenFontSelect(engine.context, request);
    FzenChar* character;
    return fzenCharGet(engine.context, glyph, character, 0) ? nullptr : character;
}

}  // namespace

TEST_CASE("emboldened glyphs grow by their strength, and counters shrink") {
    FakeFont font;
    FakeEngine engine;
    FakeContour hole = fakePolygon({{200, 200}, {400, 200}, {400, 400}, {200, 400}});
    font.glyphs = {{{fakeBox(0, 0, 600, 600)}}, {{fakeBox(0, 0, 600, 600), hole}}};
    // A tenth of the em: 10 pixels to the right and upwards.
    constexpr std::uint16_t tenth = 1638;
    const FzenChar* box = bold(engine, font, fzenTrueType, tenth, 0, 0);
    REQUIRE(box);
    CHECK(box->width == 70);
    CHECK(inkIn(*box) == 70 * 70);
    CHECK(box->originX == 0);
    CHECK(box->originY == 70 * 16);
    CHECK(box->escapement == 600);
    const FzenChar* ring = bold(engine, font, fzenTrueType, tenth, 0, 1);
    REQUIRE(ring);
    // The hole's left and lower edges move right and up by 10 pixels while the other two stay, so
    // 20 by 20 pixels shrink to 10 by 10.
    CHECK(inkIn(*ring) == 70 * 70 - 10 * 10);

    // Without its last segment the contour no longer returns to its start. Size 90 is new here, so
    // the glyph is made again from the changed outline.
    font.glyphs[0].contours[0].segments.pop_back();
    FzenChar* character;
    FzenFontRequest request = FakeEngine::request(font, 90);
    request.outlineParam = tenth;
    fzenFontSelect(engine.context, request);
    CHECK(fzenCharGet(engine.context, 0, character, 0) == fzenErrorOpenContour);
    CHECK(bold(engine, font, fzenTrueType, 32768, 0, 1));
    CHECK(!bold(engine, font, fzenTrueType, 32769, 0, 1));
}

TEST_CASE("contours that run the wrong way are found and turned") {
    FakeFont font;
    FakeEngine engine;
    // Two overlapping bars, the second drawn backwards, and a hole that is meant.
    const FakeContour backwards = fakePolygon({{0, 200}, {600, 200}, {600, 300}, {0, 300}});
    const FakeContour hole = fakePolygon({{40, 20}, {60, 20}, {60, 40}, {40, 40}});
    font.glyphs = {{{fakeBox(0, 0, 100, 600), backwards, hole}}};
    // The long bar adds only 50 by 10, since 10 by 10 pixels lie on the other bar: 600 + 500 - 4 =
    // 1096. Drawn in opposite directions, the bars cancel where they overlap, which leaves 996
    // without the flag.
    constexpr int expected = 10 * 60 + 50 * 10 - 2 * 2;

    const FzenChar* plain = bold(engine, font, fzenTrueType, 0, 0, 0);
    REQUIRE(plain);
    CHECK(inkIn(*plain) == expected - 10 * 10);
    font.made = 0;
    const FzenChar* turned = bold(engine, font, fzenTrueType, 0, fzenFlagContourSense, 0);
    REQUIRE(turned);
    CHECK(inkIn(*turned) == expected);
    // The first request with the flag makes the glyph twice; size 50 below adds just one, so the
    // finding is not tied to a size.
    CHECK(font.made == 2);
    // Known from now on, at every size.
    FzenFontRequest request = FakeEngine::request(font, 50);
    request.flags = fzenFlagContourSense;
    fzenFontSelect(engine.context, request);
    CHECK(engine.get(0));
    CHECK(font.made == 3);

    // Fonts of many thousand glyphs leave room for others.
    font.glyphs.resize(20000, font.glyphs[0]);
    // The selected font still carries the contour flag, so this loop stores findings as well as
    // bitmaps.
    for (std::uint32_t glyph = 0; glyph < 20000; ++glyph)
        engine.get(glyph);
    CHECK(engine.context.memory.budgets[1].remaining > 900000);
}
