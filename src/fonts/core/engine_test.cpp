/*
 * Tests the engine from outside, with fake fonts that count how often they are opened, closed,
 * transformed and asked for a glyph. Most cases select a font, fetch characters and then compare
 * pointers and counters: an equal pointer together with an unchanged count shows that the cache
 * answered. Others set font sizes against the default budgets to force eviction, or go through
 * forgetting, purging, leaving and entering again.
 */
#include "fonts/core/engine.h"

#include <doctest/doctest.h>

#include "fonts/core/cache.h"
#include "fonts/core/test_technology.h"

namespace {

// The last number of each box grows with the index, so no two glyphs of a font are alike.
FakeFont boxes(int count) {
    FakeFont font;
    for (int i = 0; i < count; ++i)
        font.glyphs.push_back({{fakeBox(0, 0, 500, 600 + i)}});
    return font;
}

int instanceCount(const FzenContext& context) {
    int count = 0;
    for (const FzenInstance* i = context.memory.instances.first; i; i = i->next)
        ++count;
    return count;
}

}  // namespace

TEST_CASE("selecting checks the request") {
    const FakeFont font = boxes(1);
    FakeEngine engine;
    FzenChar unset;
    // Starts out non-null so that the check below proves that fzenCharGet clears it on failure.
    FzenChar* character = &unset;
    CHECK(fzenCharGet(engine.context, 0, character, 0) == fzenErrorNoFont);
    CHECK(character == nullptr);

    const struct {
        std::int32_t given, kept;
        // `kept` is what the request holds afterwards: 0 is replaced by the default, while a
        // rejected value stays as given.
        std::uint16_t result;
    } fractions[] = {{0, 3277, fzenOk},
                     {255, 255, fzenErrorEmboldenRange},
                     {256, 256, fzenOk},
                     {8192, 8192, fzenOk},
                     {8193, 8193, fzenErrorEmboldenRange}};
    for (const auto& fraction : fractions) {
        FzenFontRequest request = FakeEngine::request(font, 20);
        request.emboldenFraction = fraction.given;
        CHECK(fzenFontSelect(engine.context, request) == fraction.result);
        CHECK(request.emboldenFraction == fraction.kept);
    }
    CHECK(engine.select(font, 20, fzenOwnFormat) == fzenErrorNoDirectory);
    CHECK(engine.select(font, 20, fzenCollection) == fzenErrorNotSupported);
    CHECK(fzenEnter(engine.context) == fzenErrorFontsExist);

    FzenFontRequest request = FakeEngine::request(font, 20);
    request.transformForm = 1;
    CHECK(fzenFontSelect(engine.context, request) == fzenOk);
    // Selecting accepts an unknown transform form; the error appears only when a character is
    // made. The output kind below behaves the same way.
    CHECK(engine.get(0, fzenErrorTransformForm) == nullptr);
    CHECK(engine.select(font, 20, fzenTrueType | 4) == fzenOk);
    CHECK(fzenCharGet(engine.context, 0, character, 0) == fzenErrorOutputKind);
}

TEST_CASE("characters are made once for each selection") {
    FakeFont font = boxes(600);
    FakeEngine engine;
    engine.select(font, 20);
    const FzenChar* first = engine.get(3);
    const FzenChar* sameBucket = engine.get(3 + 256);
    const FzenChar* again = engine.get(3);
    CHECK(first);
    CHECK(first != sameBucket);
    CHECK(again == first);
    CHECK(engine.get(3 + 256) == sameBucket);
    // Four fetches, two glyphs made: codes 3 and 259 are 256 apart and must not be taken for each
    // other.
    CHECK(font.made == 2);

    engine.select(font, 30);
    engine.select(font, 40);  // the empty 30 goes
    engine.get(3);
    // Sizes 20 and 40 remain. Size 30 had no character when the selection moved on.
    CHECK(instanceCount(engine.context) == 2);
    engine.select(font, 20);
    CHECK(engine.get(3) == first);
    CHECK(font.made == 3);
    // One for size 20 and one for size 40; nothing was made at 30, so it took no transform.
    CHECK(font.transforms == 2);
    CHECK(font.opened == 1);
}

TEST_CASE("a selection among thousands is found at once") {
    const FakeFont font = boxes(1);
    FakeEngine engine;
    // Raised to 8388608 bytes so that no instance is evicted before the second pass.
    engine.context.memory.budgets[0].remaining = 8 << 20;
    const auto selectAll = [&] {
        FzenFontRequest request = FakeEngine::request(font, 20);
        FzenChar* character;
        // Each step changes one matrix entry, which makes 2000 different requests for the same
        // font.
        for (int i = 0; i < 2000; ++i, ++request.matrix[1])
            engine.TestEngine::get(request, 0, character);
    };
    selectAll();
    REQUIRE(instanceCount(engine.context) == 2000);
    engine.context.meter.done = 0;
    selectAll();
    // Allows ten instance visits per selection on average. Walking a list of 2000 would take about
    // a thousand.
    CHECK(engine.context.meter.done < 2000 * 10 * fzenCost::instance);
}

TEST_CASE("a blank has its advance and is made once, too") {
    FakeFont font;
    FakeEngine engine;
    font.glyphs = {{{}, 250}};
    // Each kind is a selection of its own, so the glyph is made once per kind and the second fetch
    // must come from the cache.
    for (const int kind : {fzenKindBitmap, fzenKindPolyline, fzenKindOutline, fzenKindCubic}) {
        font.made = 0;
        engine.select(font, 20, static_cast<std::uint16_t>(fzenTrueType | kind));
        for (int i = 0; i < 2; ++i) {
            const FzenChar* blank = engine.get(0, fzenErrorBlank);
            REQUIRE(blank);
            CHECK(blank->escapement == 250);
            CHECK(blank->dataSize == 0);
        }
        CHECK(font.made == 1);
    }
}

TEST_CASE("eviction and forgetting keep the budgets right") {
    std::vector<FakeFont> fonts(30, boxes(40));
    FakeEngine engine;
    FzenContext& context = engine.context;
    for (FakeFont& font : fonts) {
        // Thirty fonts of 100000 bytes need 3000000, while the font budget is 1024000, so fonts
        // are closed and reopened throughout the loop.
        font.openBytes = 100000;
        // Glyph 40 fails with the font's own error 999, and glyph 41 is far too tall for a bitmap.
        font.glyphs.push_back({{fakeBox(0, 0, 10, 900)}, 500, 999});
        font.glyphs.push_back({{fakeBox(0, 0, 100, 2000000000)}});
    }
    // Counts the mismatches of all rounds, so that 10000 of them end in a single check.
    int wrong = 0;
    for (int i = 0; i < 10000; ++i) {
        // 7 and 30 have no common factor, so every 30 rounds visit each font once.
        const FakeFont& font = fonts[i * 7 % fonts.size()];
        const std::uint16_t kind = i % 4;
        wrong += engine.select(font, 10 + i % 90, fzenTrueType | fzenTypeNonZero | kind) != fzenOk;
        const auto glyph = static_cast<std::uint32_t>(i % 41);
        // Glyph 40 comes up, too, as i % 41 runs to 40, and is allowed to fail here.
        wrong += !engine.get(glyph) && glyph < 40;
        FzenChar* failed;
        wrong += fzenCharGet(context, 40, failed, 0) != 999 || failed;
        if (kind == 0)
            wrong += fzenCharGet(context, 41, failed, 0) != fzenErrorTooLarge || failed;
    }
    CHECK(wrong == 0);

    // Forgetting one font leaves the others' characters alone.
    engine.select(fonts[1], 50);
    const FzenChar* kept = engine.get(1);
    fonts[1].made = 0;
    engine.select(fonts[0], 50);
    engine.get(1);
    // Only `fontData` is filled in, which is all that fzenFontForget compares.
    FzenFontRequest forgotten{};
    forgotten.fontData = fonts[0].data();
    CHECK(fzenFontForget(context, forgotten) == fzenOk);
    CHECK(fonts[0].opened == fonts[0].closed);
    // The forgotten font was the selected one, so no selection is left.
    CHECK(engine.get(1, fzenErrorNoFont) == nullptr);
    engine.select(fonts[1], 50);
    CHECK(engine.get(1) == kept);
    CHECK(fonts[1].made == 0);

    CHECK(fzenCachePurge(context) > 0);
    // A second purge finds nothing to give back, which shows that the first one was complete.
    CHECK(fzenCachePurge(context) == 0);
    engine.release();
    CHECK(engine.isEmpty());
    for (const FakeFont& font : fonts)
        wrong += font.opened != font.closed;
    CHECK(wrong == 0);
    // The context can be entered again after the release, without another fzenInit.
    CHECK(fzenEnter(context) == fzenOk);
    engine.select(fonts[2], 50);
    CHECK(engine.get(1));
}

TEST_CASE("a character beyond the limit lives until the next allocation") {
    FakeFont font = boxes(2);
    FakeEngine engine;
    engine.context.largeCharLimit = 100;
    engine.select(font, 200);
    const FzenChar* large = engine.get(0);
    CHECK(engine.get(0) == large);
    CHECK(font.made == 1);
    // Making glyph 1 pushes out glyph 0, which did not stay in the cache. Fetching 0 again
    // therefore makes it anew: 0, 1, 0 are three.
    engine.get(1);
    engine.get(0);
    CHECK(font.made == 3);
}

TEST_CASE("fonts too large for one budget take turns; one beyond it costs no other") {
    std::vector<FakeFont> fonts(4, boxes(1));
    // Fonts 1 and 2 each fit into the 1024000 bytes but not together, so one has to go for the
    // other. Font 3 exceeds the whole budget and fails every time.
    fonts[1].openBytes = 600000;
    fonts[2].openBytes = 1023000;
    fonts[3].openBytes = 1025000;
    FakeEngine engine;
    int wrong = 0;
    for (int size = 10; size < 40; ++size) {
        const int i = size % 4;
        engine.select(fonts[i], size);
        FzenChar* character;
        const std::uint16_t result = fzenCharGet(engine.context, 0, character, 0);
        wrong += result != (i == 3 ? fzenErrorNoFontMemory : fzenOk);
    }
    CHECK(wrong == 0);
    // The last size, 39, picks font 3, so this looks at the flag right after its failure.
    CHECK_FALSE(engine.context.memory.refused);
}

TEST_CASE("faces of one file are fonts of their own") {
    FakeFont font = boxes(1);
    FakeEngine engine;
    for (const std::uint16_t face : {0, 1, 0}) {
        FzenFontRequest request = FakeEngine::request(font, 20);
        request.faceIndex = face;
        fzenFontSelect(engine.context, request);
        CHECK(engine.get(0));
    }
    // The third round selects face 0 again and finds it still open.
    CHECK(font.opened == 2);
}
