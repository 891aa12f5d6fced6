/*
 * Sends made-up fonts through the engine from selection to finished character and checks the
 * outlines that come out. A case fills a font with glyphs written as segments, selects it with a
 * kind of output in the type bits, then reads the points, contours and segment codes of the
 * record. Small shapes are compared as text, at a size where design and device units agree. The
 * other cases check bounds: distance from the curve, number of points, and what becomes of an
 * outline that grows too large.
 */
#include "fonts/core/character.h"

#include <doctest/doctest.h>

#include <cmath>
#include <string>

#include "fonts/core/test_technology.h"

namespace {

// The contours as text: flag, then a letter and the points of each segment, in device units.
std::string outline(const FzenChar* character) {
    // Null gives text too, so that the comparison reports a missing character before REQUIRE ends
    // the case.
    if (!character)
        return "none";
    std::string text;
    for (std::uint32_t c = 0; c < character->contourCount; ++c) {
        const FzenContour& contour = character->contours()[c];
        text += std::to_string(contour.flag) + ":";
        const FzenPoint* point = character->points() + contour.firstPoint;
        for (std::uint32_t i = 0; i < contour.segmentCount; ++i) {
            const std::uint8_t code = character->segments()[contour.firstSegment + i];
            text += " ";
            text += "MLQC"[code];
            // A segment's code is also its number of points, except that a move, code 0, has one.
            // `point` runs on from segment to segment, as a contour's points stand in one row.
            for (int n = code < 2 ? 1 : code; n > 0; --n, ++point)
                text += std::to_string(point->x) + "," + std::to_string(point->y) + " ";
            text.pop_back();
        }
        text += "; ";
    }
    return text;
}

FakeFont curvedFont() {
    // 1000 units an em at 1000 / 64 pixels an em: device units are design units.
    FakeFont font;
    font.glyphs = {{{{{{fzenSegmentMove, {{0, 0}}},
                       {fzenSegmentQuad, {{3, 3}, {6, 0}}},
                       {fzenSegmentLine, {{0, 0}}}}},
                     {{{fzenSegmentMove, {{10, 0}}},
                       {fzenSegmentCubic, {{10, 5}, {20, 5}, {20, 0}}},
                       {fzenSegmentLine, {{10, 0}}}},
                      1}}}};
    return font;
}

FzenFontRequest unitRequest(const FakeFont& font, std::uint16_t typeBits) {
    FzenFontRequest request = FakeEngine::request(font, 0, typeBits);
    // With 16 fraction bits this is 1000 / 64 pixels, which is 1000 device units of 1/64 pixel.
    request.sizeX = request.sizeY = 1000 << 10;
    return request;
}

}  // namespace

TEST_CASE("outlines come in the kind of curves asked for") {
    const FakeFont font = curvedFont();
    FakeEngine engine;
    // The cubic's middle, 15,3.75, rounds to 15,4; the quad's middle is only 1.5 units off its
    // chord and adds no point. As cubics, the first contour is turned round and gets flag 1, and
    // its quad's control 3,3 is taken two thirds of the way from each end: 4,2 from 6,0 and 2,2
    // from 0,0.
    const struct {
        int kind;
        std::string outline;
    } cases[] = {
        {fzenKindPolyline, "0: M0,0 L6,0 L0,0; 1: M10,0 L15,4 L20,0 L10,0; "},
        {fzenKindOutline, "0: M0,0 Q3,3 6,0 L0,0; 1: M10,0 C10,5 20,5 20,0 L10,0; "},
        {fzenKindCubic, "1: M0,0 L6,0 C4,2 2,2 0,0; 1: M10,0 C10,5 20,5 20,0 L10,0; "},
    };
    for (const auto& c : cases) {
        FzenFontRequest request =
            unitRequest(font, static_cast<std::uint16_t>(fzenTrueType | c.kind));
        fzenFontSelect(engine.context, request);
        const FzenChar* character = engine.get(0);
        CHECK(outline(character) == c.outline);
        REQUIRE(character);
        CHECK(character->unitExponent == -6);
        CHECK(character->box.xMax == 20);
    }
    // Selecting succeeds: this kind is refused only when the glyph is prepared.
    CHECK(engine.select(font, 20, fzenPostScript | fzenKindOutline) == fzenOk);
    CHECK(engine.get(0, fzenErrorOutputKind) == nullptr);
}

TEST_CASE("flattened curves keep to the curve") {
    FakeFont font;
    FakeEngine engine;
    // Quarter circles, near enough.
    font.glyphs = {{{{{{fzenSegmentMove, {{1000, 0}}},
                       {fzenSegmentCubic, {{1000, 552}, {552, 1000}, {0, 1000}}},
                       {fzenSegmentLine, {{0, 0}}},
                       {fzenSegmentLine, {{1000, 0}}}}}}}};
    for (const int size : {10, 100, 1000}) {
        engine.select(font, size, fzenTrueType | fzenKindPolyline);
        const FzenChar* character = engine.get(0);
        REQUIRE(character);
        const FzenPoint* points = character->points();
        // The last two points, the centre and the return to the start, are left out; the opening
        // move is on the arc and counts.
        const std::uint32_t count = character->pointCount - 2;  // those on the arc
        int far = 0;
        for (std::uint32_t i = 1; i < count; ++i) {
            // Both the points and the middles between them.
            const double middleX = (points[i].x + points[i - 1].x) / 2.0;
            const double middleY = (points[i].y + points[i - 1].y) / 2.0;
            const double radius = size * 64;
            // The radius is one em: 640 units at size 10, where a point may be off by 3.64 and a
            // middle by 20.64. Middles get more room because a chord runs inside its arc.
            far += std::abs(std::hypot(points[i].x, points[i].y) - radius) > radius / 1000 + 3;
            far += std::abs(std::hypot(middleX, middleY) - radius) > radius / 1000 + 20;
        }
        CHECK(far == 0);
        CHECK(count > 4);
        // Keeps the flattening from splitting more than it needs, even at a radius of 64000 units.
        CHECK(count < 130);
    }
}

TEST_CASE("an outline beyond the budget is refused whole") {
    FakeFont font;
    FakeEngine engine;
    FakeGlyph glyph;
    // The contour records alone take 10000 * 20 = 200000 bytes.
    for (int i = 0; i < 10000; ++i)
        glyph.contours.push_back(fakeBox(i, 0, i + 500, 500));
    font.glyphs = {glyph, {{fakeBox(0, 0, 500, 500)}}};
    engine.select(font, 100, fzenTrueType | fzenKindOutline);
    FzenChar* character;
    CHECK(fzenCharGet(engine.context, 0, character, 0) == fzenErrorNoOutlineMemory);
    // The refusal must leave the engine able to make the font's next character.
    CHECK(engine.get(1));
}

TEST_CASE("an outline with too many lines keeps its curves") {
    FakeFont font;
    FakeEngine engine;
    const FakeContour drop = {{{fzenSegmentMove, {{0, 0}}},
                               {fzenSegmentQuad, {{1000, 0}, {1000, 1000}}},
                               {fzenSegmentQuad, {{0, 1000}, {0, 0}}}}};
    font.glyphs = {{{drop}}, {std::vector<FakeContour>(2000, drop)}};
    engine.select(font, 5000, fzenTrueType | fzenKindPolyline);
    const FzenChar* one = engine.get(0);
    REQUIRE(one);
    CHECK(one->pointCount > 30);
    const FzenChar* many = engine.get(1);
    REQUIRE(many);
    // One point for the move and two for each quad: the curves stand although a polyline was asked
    // for. Flattened like the single drop, 2000 contours would need more than 60000 points.
    CHECK(many->pointCount == 2000 * 5);
}
