/*
 * Checks how character codes become glyph indexes, on fonts built in memory with handwritten
 * 'cmap' and 'GSUB' tables. `numberedFont` assembles the font, `segment` writes the common kind of
 * subtable, and `find` sends one request through a new engine and reports the error and the glyph
 * it ended on. Where several maps compete, they give the same code different glyphs, so the glyph
 * number tells which map was used. One part keeps a single engine over several requests, because
 * the change from one map to the next is what it tests.
 */
#include "fonts/truetype/charmap.h"

#include <doctest/doctest.h>

#include "fonts/truetype/errors.h"
#include "fonts/truetype/test_font_builder.h"

namespace {

struct Map {
    int platform, encoding;
    FontBytes subtable;
};

// A font of 20 glyphs, each with its index as advance width.
FontBuilder numberedFont(const std::vector<Map>& maps) {
    FontBuilder builder;
    for (int i = 0; i < 20; ++i)
        builder.addGlyph({{0, 0}, {i, 9}, {9, 0}});
    FontBytes& cmap = builder.tables["cmap"];
    cmap.words({0, static_cast<int>(maps.size())});
    // The subtables follow the 4-byte header and the 8-byte records, in the order of the records:
    // three maps of 32 bytes each begin at 28, 60 and 92.
    std::size_t offset = 4 + 8 * maps.size();
    for (const Map& map : maps) {
        cmap.words({map.platform, map.encoding}).u32(static_cast<std::uint32_t>(offset));
        offset += map.subtable.size();
    }
    for (const Map& map : maps)
        cmap.add(map.subtable);
    builder.tables["name"].words({0, 0, 6});
    return builder;
}

// One segment of codes with its glyphs by difference.
FontBytes segment(int first, int last, int firstGlyph) {
    // Format 4, 16 words long. The difference is added modulo 65536: segment(65, 70, 7) stores
    // -58, so code 66 gets glyph 8. The second segment, 0xFFFF alone with difference 1, ends the
    // list as the format requires and wraps to glyph 0.
    return FontBytes{}.words(
        {4, 32, 0, 4, 4, 1, 0, last, 0xFFFF, 0, first, 0xFFFF, firstGlyph - first, 1, 0, 0});
}

struct Lookup {
    std::uint16_t error;
    std::uint32_t glyph;
};

Lookup find(const FontFile& font, std::uint32_t code, std::uint16_t symbolSet = 0xFFFC,
            std::uint32_t flags = 0) {
    // A new engine for each call, so that no map is in place from an earlier one.
    TrueTypeEngine engine;
    FzenFontRequest request = TrueTypeEngine::request(font, 20);
    request.symbolSet = symbolSet;
    request.flags = flags;
    FzenChar* character;
    const std::uint16_t error = engine.get(request, code, character);
    // The glyph index counts only after success; an error reports glyph 0.
    return {error, error ? 0 : engine.context.font->glyphIndex};
}

}  // namespace

TEST_CASE("formats of character maps") {
    FontBytes bytes;
    bytes.words({0, 262, 0});
    for (int code = 0; code < 256; ++code)
        bytes.u8(code == 65 ? 7 : 0);

    // Codes 0x81xx: the second byte from 0x40 on.
    FontBytes mixed;
    mixed.words({2, 600, 0});
    for (int high = 0; high < 256; ++high)
        mixed.u16(high == 0x81 ? 8 : 0);
    // Two subheaders and a shared glyph list, 5 and 6. The key 8 leads high byte 0x81 to the
    // second subheader, whose codes start at 0x40 and whose difference is 3: 0x8141 takes entry 1
    // of the list, 6, and becomes 9.
    mixed.words({65, 1, 0, 10, 0x40, 2, 3, 2, 5, 6});

    // Formats 8 and 12 end in the same kind of groups, so `head` brings whatever stands before the
    // group count.
    const auto groups = [](FontBytes head) {
        return head.u32(2).u32(65).u32(66).u32(7).u32(0x1F600).u32(0x1F601).u32(9);
    };
    FontBytes large = FontBytes{}.words({8, 0, 0, 0, 0, 0});
    // Format 8 has 8192 bytes of flags between its 12-byte header and the groups.
    large.resize(12 + 8192);

    struct Case {
        const char* name;
        FontBytes subtable;
        std::uint32_t code, glyph;
    };
    // In the case with a list, code 66 reads the last word, 8, and the difference 1 makes it 9.
    // The last case announces 0x7FFFFFFF groups and has none, so the count must not be relied on.
    const Case cases[] = {
        {"bytes", bytes, 65, 7},
        {"bytes, too large", bytes, 65 + 256, 0},
        {"one or two bytes, one", mixed, 65, 5},
        {"one or two bytes, two", mixed, 0x8141, 9},
        {"one or two bytes, beyond", mixed, 0x8142, 0},
        {"segments", segment(65, 70, 7), 66, 8},
        {"segments, none", segment(65, 70, 7), 71, 0},
        {"segments, with a list",
         FontBytes{}.words({4, 0, 0, 4, 4, 1, 0, 66, 0xFFFF, 0, 65, 0xFFFF, 1, 1, 4, 0, 0, 8}), 66,
         9},
        {"one run", FontBytes{}.words({6, 0, 0, 65, 2, 7, 8}), 66, 8},
        {"one run, before it", FontBytes{}.words({6, 0, 0, 65, 2, 7, 8}), 64, 0},
        {"groups", groups(FontBytes{}.words({12, 0, 0, 0, 0, 0})), 0x1F601, 10},
        {"groups, between", groups(FontBytes{}.words({12, 0, 0, 0, 0, 0})), 67, 0},
        {"groups of format 8", groups(large), 66, 8},
        {"cut short", FontBytes{}.words({12, 0, 0, 0, 0, 0, 0x7FFF, 0xFFFF}), 66, 0},
    };
    for (const Case& c : cases) {
        CAPTURE(c.name);
        const Lookup found = find(numberedFont({{3, 1, c.subtable}}).build(), c.code);
        // Glyph 0 stands for a missing character and has to come back as an error.
        CHECK(found.error == (c.glyph ? fzenOk : fzenErrorNoCharacter));
        CHECK(found.glyph == c.glyph);
    }
}

TEST_CASE("the character map follows the symbol set") {
    const FontFile font =
        numberedFont(
            {{1, 0, segment(65, 70, 3)}, {3, 1, segment(65, 70, 7)}, {3, 10, segment(65, 70, 9)}})
            .build();
    CHECK(find(font, 65).glyph == 7);
    CHECK(find(font, 65, 0xFF12).glyph == 9);
    // With this symbol set the code is itself the glyph index: 65 lies beyond the 20 glyphs, 5
    // does not.
    CHECK(find(font, 65, fzenSymbolSetGlyphs).error == fzenTtErrorGlyphIndex);
    CHECK(find(font, 5, fzenSymbolSetGlyphs).glyph == 5);
    CHECK(find(font, 65, 0xFFFF).error == fzenErrorNoCharacter);
    CHECK(find(font, 99).error == fzenErrorNoCharacter);
    CHECK(find(font, 99, 0xFFFC, fzenFlagAlternate).error == fzenOk);

    // One font object serves all of them in turn, and a map that is missing costs no other.
    TrueTypeEngine engine;
    FzenChar* character;
    FzenFontRequest request = TrueTypeEngine::request(font, 20);
    // Encoding 0 asks for the map of platform 1, the others for platform 3. Encoding 5 does not
    // exist, and the requests after it must still find their maps.
    for (const auto& [encoding, glyph] : {std::pair{0, 3u}, {5, 0u}, {10, 9u}, {1, 7u}}) {
        request.symbolSet = fzenSymbolSetExplicit;
        request.platformId = encoding ? 3 : 1;
        request.encodingId = static_cast<std::uint16_t>(encoding);
        const std::uint16_t result = engine.get(request, 65, character);
        if (glyph) {
            CHECK(result == fzenOk);
            CHECK(engine.context.font->glyphIndex == glyph);
        } else {
            CHECK(result == fzenTtErrorCharmap);
        }
    }

    // The Macintosh map is never a fallback; formats that are not known are no map.
    CHECK(find(numberedFont({{1, 0, segment(65, 70, 3)}}).build(), 65).error == fzenTtErrorCharmap);
    CHECK(find(numberedFont({{3, 1, FontBytes{}.words({14, 0, 0, 0})}}).build(), 65).error ==
          fzenTtErrorCharmapFormat);
}

TEST_CASE("vertical forms") {
    FontBuilder builder = numberedFont({{3, 1, segment(65, 70, 7)}});
    FontBytes& gsub = builder.tables["GSUB"];
    // One feature, 'vert', with one lookup of single substitutions: 7 -> 2, 8 -> 3.
    gsub.words({1, 0, 0, 10, 24});
    // This list begins at byte 10 and takes 14 bytes, which puts the lookup list at 24, as the
    // header says.
    gsub.words({1, 0x7665, 0x7274, 8, 0, 1, 0});
    // The coverage is one range, glyphs 7 to 8, so glyph 9 below has no vertical form and stays.
    gsub.words({1, 4, 1, 0, 1, 8, 2, 10, 2, 2, 3, 2, 1, 7, 8, 0});
    const FontFile font = builder.build();
    CHECK(find(font, 65).glyph == 7);
    CHECK(find(font, 65, 0xFFFC, fzenFlagSubstitute).glyph == 2);
    CHECK(find(font, 66, 0xFFFC, fzenFlagSubstitute).glyph == 3);
    CHECK(find(font, 67, 0xFFFC, fzenFlagSubstitute).glyph == 9);
}
