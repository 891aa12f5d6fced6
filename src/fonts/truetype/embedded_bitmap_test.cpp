/*
 * Builds small fonts with one embedded strike in memory and checks when the engine draws a glyph
 * from the strike and when from its outline. strikeFont writes the two bitmap tables by hand
 * beside plain rectangular outlines, drawn turns a finished character into text, and the cases
 * compare that text with the cross or look at fromStrike.
 */
#include "fonts/truetype/embedded_bitmap.h"

#include <doctest/doctest.h>

#include "fonts/truetype/test_container.h"

namespace {

struct Image {
    int format;
    FontBytes data;  // its metrics first
};

// A font with one strike of 12 pixels an em: an image for each glyph, all in ranges of their own.
FontBuilder strikeFont(const std::vector<Image>& images, int strikeFlags = 0) {
    FontBuilder builder;
    for (std::size_t i = 0; i < images.size(); ++i)
        builder.addGlyph({{0, 0}, {0, 700}, {400, 700}, {400, 0}});
    FontBytes& index = builder.tables["EBLC"];
    FontBytes& data = builder.tables["EBDT"];
    const int count = static_cast<int>(images.size());
    // The 56 is where the list of ranges begins: 8 bytes of table header and the 48 bytes of the
    // strike's record.
    index.u32(0x20000).u32(1);
    index.u32(56).u32(0).u32(static_cast<std::uint32_t>(count)).u32(0);
    // Skips to byte 52, so that the sizes, the depth and the flags land in the last four bytes of
    // the record.
    index.resize(8 + 44);
    index.u8(12).u8(12).u8(1).u8(strikeFlags);
    data.u32(0x20000);
    // Subtable offsets count from the start of the range list. With four images the list takes 32
    // bytes, so the 16-byte subtables lie at 32, 48, 64 and 80.
    for (int i = 0; i < count; ++i)
        index.words({i, i}).u32(static_cast<std::uint32_t>(8 * count + 16 * i));
    for (const Image& image : images) {
        // The size of the data has to be read before the image is added, since it is where the
        // image starts: 4 for the first one.
        index.words({1, image.format}).u32(static_cast<std::uint32_t>(data.size()));
        index.u32(0).u32(static_cast<std::uint32_t>(image.data.size()));
        data.add(image.data);
    }
    return builder;
}

// The bitmap as text, a row a line.
std::string drawn(const FzenChar& character) {
    std::string rows;
    for (int y = 0; y < character.rows; ++y) {
        for (int x = 0; x < character.width; ++x)
            rows += character.data()[y * character.bytesPerRow + x / 8] & 0x80 >> x % 8 ? '#' : '.';
        rows += '\n';
    }
    return rows;
}

// Small metrics: height, width, bearings, advance.
const FontBytes crossByBytes{3, 3, 1, 5, 6, 0x40, 0xE0, 0x40};
// The bits run on from row to row, 010 111 010, so two bytes hold what takes three above.
const FontBytes crossByBits{3, 3, 1, 5, 6, 0x5D, 0x00};
const char* const cross = ".#.\n###\n.#.\n";

}  // namespace

TEST_CASE("glyphs from a strike") {
    // Two crosses side by side, the second one clipped.
    const FontBytes pair{3, 5, 0, 5, 6, 0, 0, 2, 0, 0, 0, 0, 0, 1, 3, 0};
    FontFile font =
        strikeFont({{1, crossByBytes}, {2, crossByBits}, {8, pair}, {1, {0, 0, 0, 0, 4}}}).build();
    std::uint32_t flags = 0;
    SUBCASE("in a font file") {}
    SUBCASE("in a container") {
        // This has to come before the request is made, because the request stores a pointer to the
        // bytes of the font.
        font = containerOf(font, true);
        flags = fzenFlagContainer;
    }
    TrueTypeEngine engine;
    FzenChar* character;
    FzenFontRequest request = TrueTypeEngine::request(font, 12);
    request.flags = flags;
    for (const std::uint32_t glyph : {0u, 1u}) {
        CHECK(engine.get(request, glyph, character) == fzenOk);
        CHECK(character->fromStrike);
        CHECK(drawn(*character) == cross);
        CHECK(character->originX == 16);
        CHECK(character->originY == 5 * 16);
        CHECK(character->escapement == 500);
    }
    CHECK(engine.get(request, 2, character) == fzenOk);
    // The second cross starts at column 3 of a bitmap 5 wide, so its last column falls away.
    CHECK(drawn(*character) == ".#..#\n#####\n.#..#\n");
    CHECK(engine.get(request, 3, character) == fzenErrorBlank);
}

TEST_CASE("text that a strike does not fit takes the outline") {
    const FontFile font = strikeFont({{1, crossByBytes}}).build();
    const FontFile leaning = strikeFont({{1, crossByBytes}}, 8).build();
    const FontFile bold = strikeFont({{1, crossByBytes}}, 4).build();
    const auto isStrike = [](const FontFile& file, double size, double lean = 0, int weight = 0,
                             double rise = 0) {
        // With a new engine for each call, no character kept from an earlier one can answer.
        TrueTypeEngine engine;
        FzenFontRequest request = TrueTypeEngine::request(file, size);
        request.matrix[2] = static_cast<std::int32_t>(lean * 65536);
        request.matrix[1] = static_cast<std::int32_t>(rise * 65536);
        request.outlineParam = static_cast<std::uint16_t>(weight);
        FzenChar* character;
        CHECK(engine.get(request, 0, character) == fzenOk);
        return character && character->fromStrike;
    };
    CHECK(isStrike(font, 12));
    CHECK(!isStrike(font, 13));
    CHECK(!isStrike(font, 12, 0.2));
    CHECK(!isStrike(font, 12, 0, 0, 0.2));
    CHECK(!isStrike(leaning, 12));
    CHECK(isStrike(leaning, 12, 0.2));
    CHECK(!isStrike(leaning, 12, 0.3));
    CHECK(!isStrike(bold, 12));
    CHECK(isStrike(bold, 12, 0, 4000));
}

TEST_CASE("broken strikes leave the outline") {
    // Its only component is glyph 0, the glyph itself; the next one asks for glyph 9, which the
    // strike does not have.
    const FontBytes self{3, 3, 0, 3, 4, 0, 0, 1, 0, 0, 0, 0};
    const FontBytes missing{3, 3, 0, 3, 4, 0, 0, 1, 0, 9, 0, 0};
    const Image images[] = {
        {1, {3, 3, 1, 5, 6, 0x40}}, {3, crossByBytes}, {77, crossByBytes}, {8, self}, {8, missing}};
    for (const Image& image : images) {
        CAPTURE(image.format);
        const FontFile font = strikeFont({image}).build();
        TrueTypeEngine engine;
        FzenChar* character;
        CHECK(engine.get(TrueTypeEngine::request(font, 12), 0, character) == fzenOk);
        REQUIRE(character);
        CHECK(!character->fromStrike);
        // The cross has 3 rows, so 8 can only come from the outline.
        CHECK(character->rows == 8);
    }
}
