/*
 * Checks the size set-up through a fake engine and font: how matrices are classified, when
 * drop-out control starts, and how oversized and singular matrices end. The set-up is reached by
 * way of getting a glyph, so the cases that read engine.context.size get glyph 0 first.
 */
#include "fonts/core/sizing.h"

#include <doctest/doctest.h>

#include <cmath>

#include "fonts/core/test_technology.h"

namespace {

struct Matrix {
    double a, b, c, d;
};

FzenFontRequest requestWith(const FakeFont& font, std::int32_t size, const Matrix& m,
                            std::uint16_t typeBits) {
    FzenFontRequest request = FakeEngine::request(font, size, typeBits);
    const double values[] = {m.a, m.b, m.c, m.d};
    // The values are written as 16.16, which needs a matrixFractionBits of 16 from
    // FakeEngine::request.
    for (int i = 0; i < 4; ++i)
        request.matrix[i] = fzenRoundToLong(values[i] * 65536);
    return request;
}

}  // namespace

TEST_CASE("matrices are classified") {
    FakeFont font;
    FakeEngine engine;
    font.glyphs = {{{fakeBox(0, 0, 500, 500)}}};
    const struct {
        Matrix matrix;
        int rotation;
        bool mirrored;
    } cases[] = {
        {{1, 0, 0, 1}, 1, false},   {{0, 1, -1, 0}, 2, false},   {{-1, 0, 0, -1}, 3, false},
        {{0, -1, 1, 0}, 4, false},  {{-1, 0, 0, 1}, -1, true},   {{1, 0, 0, -1}, -3, true},
        {{1, 0, 0.2, 1}, 0, false}, {{0, 1, -1, 0.1}, 0, false}, {{0, 1, 1, 0}, -4, true},
    };
    for (const auto& c : cases) {
        FzenFontRequest request = requestWith(font, 12, c.matrix, fzenTrueType);
        fzenFontSelect(engine.context, request);
        CHECK(engine.get(0));
        const FzenSize& size = engine.context.size;
        CHECK(size.rotation == c.rotation);
        CHECK(size.mirrored == c.mirrored);
        // Every first row above has length 1, so the slanted and mirrored cases keep 12 pixels,
        // too.
        CHECK(size.pixelsPerEm == 12);
    }
}

TEST_CASE("drop-out control belongs to small sizes") {
    FakeFont font;
    FakeEngine engine;
    font.glyphs = {{{fakeBox(0, 0, 500, 500)}}};
    // 74 and 75 lie on either side of the edge, where 1000 / size rounds to 14 and to 13.
    for (const int size : {12, 74, 75, 100}) {
        engine.select(font, size);
        CHECK(engine.get(0));
        CHECK(engine.context.size.dropout == (size < 75));
    }
}

TEST_CASE("outlines may be larger than the technologies compute, bitmaps not") {
    FakeFont font;
    FakeEngine engine;
    font.glyphs = {{{fakeBox(0, 0, 500, 500)}}};
    for (const std::uint16_t technology : {fzenTrueType, fzenPostScript}) {
        FzenFontRequest bitmap = requestWith(font, 20000, {2, 0, 0, 2}, technology);
        fzenFontSelect(engine.context, bitmap);
        FzenChar* character;
        CHECK(fzenCharGet(engine.context, 0, character, 0) == fzenErrorScale);

        FzenFontRequest outline =
            requestWith(font, 20000, {2, 0, 0, 2}, technology | fzenKindCubic);
        fzenFontSelect(engine.context, outline);
        CHECK(fzenCharGet(engine.context, 0, character, 0) == fzenOk);
        REQUIRE(character);
        // Half an em at 40000 pixels an em is 20000 pixels. The outline is computed at a quarter
        // of that: TrueType has 5000 * 64 units with exponent -4, PostScript 5000 * 16 with
        // exponent -2, and both come back to 20000.
        CHECK(std::ldexp(character->box.xMax, character->unitExponent) == doctest::Approx(20000));
    }
}

TEST_CASE("a singular matrix is refused for PostScript only") {
    FakeFont font;
    FakeEngine engine;
    font.glyphs = {{{fakeBox(0, 0, 500, 500)}}};
    FzenChar* character;
    // This matrix flattens every glyph to a line. PostScript stops in the set-up, while TrueType
    // goes on and finds nothing to draw. fzenTransformSetup refuses such a matrix for
    // fzenOwnFormat as well, which isn't tried here.
    FzenFontRequest request = requestWith(font, 20, {1, 0, 0, 0}, fzenPostScript);
    fzenFontSelect(engine.context, request);
    CHECK(fzenCharGet(engine.context, 0, character, 0) == fzenErrorSingular);
    request = requestWith(font, 20, {1, 0, 0, 0}, fzenTrueType);
    fzenFontSelect(engine.context, request);
    CHECK(fzenCharGet(engine.context, 0, character, 0) == fzenErrorBlank);
}
