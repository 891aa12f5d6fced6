#include "fonts/truetype/technology.h"

#include <doctest/doctest.h>

#include <chrono>
#include <random>

#include "fonts/core/bytes.h"
#include "fonts/truetype/errors.h"
#include "fonts/truetype/test_font_builder.h"

namespace {

const std::string systemFonts = "/usr/share/fonts/truetype/";

FontBuilder oneGlyph() {
    FontBuilder builder;
    builder.addGlyph({{0, 0}, {0, 500}, {500, 0}});
    builder.build();
    return builder;
}

std::uint16_t resultOf(const FontFile& font, std::uint16_t face = 0, std::uint32_t glyph = 0) {
    TrueTypeEngine engine;
    FzenFontRequest request = TrueTypeEngine::request(font, 20);
    request.faceIndex = face;
    FzenChar* character;
    const std::uint16_t result = engine.get(request, glyph, character);
    engine.release();
    CHECK(engine.isEmpty());
    return result;
}

// Where a table lies in a font file; the directory itself without a name.
struct Range {
    std::size_t offset, size;
};

Range tableOf(const FontFile& font, const std::string& name) {
    const int count = fzenBig16(font.data() + 4);
    for (int i = 0; i < count; ++i) {
        const std::uint8_t* record = font.data() + 12 + 16 * i;
        if (std::equal(name.begin(), name.end(), record))
            return {fzenBig32(record + 8), fzenBig32(record + 12)};
    }
    return {0, 12 + 16 * static_cast<std::size_t>(count)};
}

}  // namespace

TEST_CASE("fonts that cannot be opened") {
    CHECK(resultOf(oneGlyph().pack()) == fzenOk);
    const auto without = [](const char* table) {
        FontBuilder builder = oneGlyph();
        builder.tables.erase(table);
        return resultOf(builder.pack());
    };
    CHECK(without("head") == fzenTtErrorMissing);
    CHECK(without("maxp") == fzenTtErrorMissing);
    CHECK(without("hmtx") == fzenTtErrorMissing);
    CHECK(without("glyf") == fzenTtErrorNoGlyphs);

    const auto with = [](const char* table, std::size_t offset, int value) {
        FontBuilder builder = oneGlyph();
        builder.tables[table].set16(offset, value);
        return resultOf(builder.pack());
    };
    CHECK(with("head", 12, 0) == fzenTtErrorHead);
    CHECK(with("head", 52, 0x0203) == fzenTtErrorGlyphFormat);
    CHECK(with("head", 52, 0x9654) == fzenTtErrorStrokeFont);
    CHECK(with("hhea", 34, 0) == fzenTtErrorOutside);

    FontFile font = oneGlyph().pack();
    font.resize(20);
    CHECK(resultOf(font) == fzenTtErrorDirectory);
    font[5] = 0;
    CHECK(resultOf(font) == fzenTtErrorNoGlyphs);
    CHECK(resultOf({}) == fzenTtErrorNoFile);
}

TEST_CASE("fonts that say nothing sensible about what they need") {
    for (const int value : {0, 0xFFFF}) {
        FontBuilder builder = oneGlyph();
        for (std::size_t offset = 6; offset < 32; offset += 2)
            builder.tables["maxp"].set16(offset, value);
        builder.tables["cvt "].resize(200000);
        CHECK(resultOf(builder.pack()) == fzenOk);
    }
}

TEST_CASE("a table beyond the file is absent") {
    FontBuilder builder = oneGlyph();
    builder.tables["cvt "].u16(100);
    FontFile font = builder.pack();
    const auto moveAway = [&font](const std::string& name) {
        for (std::size_t record = 12;; record += 16) {
            if (std::equal(name.begin(), name.end(), font.begin() + record)) {
                std::fill_n(font.begin() + record + 8, 4, std::uint8_t{0xFF});
                return;
            }
        }
    };
    moveAway("cvt ");
    CHECK(resultOf(font) == fzenOk);
    moveAway("hhea");
    CHECK(resultOf(font) == fzenTtErrorOutside);
}

TEST_CASE("collections") {
    // Two faces; the second one's directory is the single font's, moved.
    const FontFile single = oneGlyph().pack();
    FontBytes file;
    file.add({'t', 't', 'c', 'f'}).words({1, 0, 0, 2}).u32(20).u32(20);
    FontBytes moved;
    moved.add(single);
    for (int i = 0; i < fzenBig16(single.data() + 4); ++i) {
        const std::size_t offset = 12 + 16 * i + 10;
        moved.set16(offset, fzenBig16(single.data() + offset) + 20);
    }
    const FontFile font = file.add(moved);
    CHECK(resultOf(font, 0) == fzenOk);
    CHECK(resultOf(font, 1) == fzenOk);
    CHECK(resultOf(font, 2) == fzenTtErrorFace);
    CHECK(resultOf(font, 0xFFFF) == fzenTtErrorFace);
}

TEST_CASE("style and pitch") {
    const auto flagsOf = [](const char* name) {
        const FontFile font = readFont(systemFonts + name);
        TrueTypeEngine engine;
        FzenChar* character;
        CHECK(engine.get(TrueTypeEngine::request(font, 20), 40, character) == fzenOk);
        return engine.context.font->fontFlags & 5;
    };
    CHECK(flagsOf("liberation/LiberationSans-Regular.ttf") == 0);
    CHECK(flagsOf("liberation/LiberationSans-BoldItalic.ttf") == 5);
}

TEST_CASE("glyphs of the system's fonts") {
    struct Case {
        const char* name;
        int broken = 0;  // programs among those tried
    };
    for (const auto& [name, broken] :
         {Case{"dejavu/DejaVuSans.ttf", 1}, Case{"dejavu/DejaVuSans-Bold.ttf"},
          Case{"dejavu/DejaVuSansMono.ttf"}, Case{"dejavu/DejaVuSerif.ttf"},
          Case{"liberation/LiberationSans-Regular.ttf"},
          Case{"liberation/LiberationSerif-Italic.ttf"},
          Case{"liberation/LiberationMono-Bold.ttf"}}) {
        CAPTURE(std::string(name));
        const FontFile font = readFont(systemFonts + name);
        REQUIRE(!font.empty());
        const int count = fzenBig16(font.data() + tableOf(font, "maxp").offset + 4);
        TrueTypeEngine engine;
        for (const int size : {9, 13, 50, 200}) {
            int failures = 0, unhinted = 0;
            for (int glyph = 0; glyph < count; glyph += 50) {
                FzenFontRequest request = TrueTypeEngine::request(font, size);
                FzenChar* character;
                std::uint16_t result = engine.get(request, glyph, character);
                if (result == fzenTtErrorProgram) {
                    ++unhinted;
                    request.flags = fzenFlagUnhinted;
                    result = engine.get(request, glyph, character);
                }
                failures += result != fzenOk && result != fzenErrorBlank;
            }
            CHECK(failures == 0);
            CHECK(unhinted == broken);
        }
        engine.release();
        CHECK(engine.isEmpty());
    }
}

// Whatever a font contains, it can neither hang the engine nor leave memory behind; the sanitizers
// see to the reads.
TEST_CASE("hostile fonts") {
    const FontFile good = readFont(systemFonts + "liberation/LiberationMono-Regular.ttf");
    REQUIRE(!good.empty());
    const char* const tables[] = {"directory", "head", "hhea", "maxp", "cmap", "cvt ",
                                  "fpgm",      "prep", "hmtx", "loca", "glyf"};
    std::mt19937 random(8);
    const auto below = [&random](std::size_t limit) { return random() % limit; };
    int leaks = 0;
    double longest = 0;
    for (int round = 0; round < 600; ++round) {
        FontFile font = good;
        for (std::size_t changes = 1 + below(4); changes > 0; --changes) {
            const Range range = tableOf(good, tables[below(std::size(tables))]);
            constexpr std::uint8_t extremes[] = {0, 1, 0x7F, 0x80, 0xFF};
            font[range.offset + below(std::min<std::size_t>(range.size, 4000))] =
                below(2) ? extremes[below(5)] : static_cast<std::uint8_t>(random());
        }
        if (below(10) == 0)
            font.resize(below(font.size()));
        font.shrink_to_fit();

        TrueTypeEngine engine;
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < 20; ++i) {
            FzenFontRequest request = TrueTypeEngine::request(
                font, static_cast<double>(5 + below(150)), static_cast<std::uint16_t>(below(4)));
            if (below(4) == 0)
                request.flags = fzenFlagUnhinted;
            request.symbolSet = below(4) ? fzenSymbolSetGlyphs : 0xFFFC;
            FzenChar* character;
            engine.get(request, static_cast<std::uint32_t>(below(120)), character);
        }
        const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - start;
        longest = std::max(longest, taken.count());
        engine.release();
        leaks += !engine.isEmpty();
    }
    CHECK(leaks == 0);
    CHECK(longest < 5);
}
