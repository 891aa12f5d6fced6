/*
 * Tests the reading of font tables, above all from compressed containers. To have containers at
 * hand, the helpers turn ordinary glyph records into the compact form: `compactGlyph` splits a
 * record into flags, steps and program, and `packedFont` does so for a whole installed font. The
 * engine must then draw the same from both. Further tests compare single expanded records byte by
 * byte, damage fonts before and after packing, and open a font that comes as a header with
 * segments.
 */
#include "fonts/truetype/tables.h"

#include <doctest/doctest.h>

#include "fonts/core/cache.h"
#include "fonts/core/test_picture.h"
#include "fonts/own/packed_glyph.h"
#include "fonts/truetype/font.h"
#include "fonts/truetype/test_container.h"

namespace {

using Cursor = FzenCursor<fzenTtErrorOutside>;

FontBytes copyOf(const FzenTtBytes& bytes) {
    return FontBytes(bytes.data, bytes.data + bytes.size);
}

// One byte up to 252; 255 or 254 and a byte for up to 505 or 761; otherwise 253 and a word. So 300
// becomes 255, 47, and 600 becomes 254, 94.
void putUnsigned(FontBytes& to, int value) {
    if (value < 253)
        to.u8(value);
    else if (value < 762)
        to.u8(value < 506 ? 255 : 254).u8(value - (value < 506 ? 253 : 506));
    else
        to.u8(253).u16(value);
}

// Differs from the unsigned form in that 250 introduces -1 to -256, so single bytes end at 249: -3
// becomes 250, 2, and 300 becomes 255, 50.
void putSigned(FontBytes& to, int value) {
    if (value >= 0 && value < 250)
        to.u8(value);
    else if (value < 0 && value >= -256)
        to.u8(250).u8(-value - 1);
    else if (value > 0 && value < 762)
        to.u8(value < 506 ? 255 : 254).u8(value - (value < 506 ? 250 : 506));
    else
        to.u8(253).u16(value);
}

// Expects the cursor at the program's length. The pushes at the start become one list of values,
// and the rest is copied: B1 1 2 21 21 turns into 2, 1, 2 for the values and 2, 21, 21 for the
// code.
FontBytes compactProgram(Cursor& glyph) {
    Cursor code{glyph.take(glyph.u16())};
    std::vector<int> values;
    while (code.offset < code.bytes.size) {
        const int opcode = code.bytes.u8(code.offset);
        // 0x40 and 0x41 push as many bytes or words as the next byte says; 0xB0 to 0xBF have the
        // count less one in their low three bits, words from 0xB8 on. Any other instruction ends
        // the list.
        if (opcode >> 1 != 0x20 && opcode >> 4 != 0xB)
            break;
        ++code.offset;
        for (int count = opcode < 0xB0 ? code.u8() : opcode % 8 + 1; count > 0; --count)
            values.push_back(opcode == 0x41 || opcode >= 0xB8 ? code.s16() : code.u8());
    }
    FontBytes compact;
    putUnsigned(compact, static_cast<int>(values.size()));
    for (const int value : values)
        putSigned(compact, value);
    putUnsigned(compact, static_cast<int>(code.bytes.size - code.offset));
    return compact.add(copyOf(code.bytes.from(code.offset)));
}

// Gives the flag of the shortest form.
int putStep(FontBytes& to, int dx, int dy) {
    // The cases go from one data byte to four, so the first that fits is the shortest. Their flags
    // follow without gaps from 0, 10, 20, 84, 120 and 124. A step of 5 to the right gives byte 5
    // and flag 10 + 0 + 1 = 11.
    const int x = std::abs(dx), y = std::abs(dy), signs = (dx > 0) + 2 * (dy > 0);
    if (x == 0 && y < 1280)
        return to.u8(y), y / 256 * 2 + (dy > 0);
    if (y == 0 && x < 1280)
        return to.u8(x), 10 + x / 256 * 2 + (dx > 0);
    if (x && y && x <= 64 && y <= 64)
        return to.u8((x - 1) << 4 | (y - 1) % 16),
               20 + (x - 1) / 16 * 16 + (y - 1) / 16 * 4 + signs;
    if (x && y && x <= 768 && y <= 768)
        return to.u8(x - 1).u8(y - 1), 84 + (x - 1) / 256 * 12 + (y - 1) / 256 * 4 + signs;
    // Three bytes hold two numbers of 12 bits; the `u16` keeps the low four bits of `x` above `y`.
    if (x < 1300 && y < 1300)
        return to.u8(x >> 4).u16(x << 12 | y), 120 + signs;
    return to.words({x, y}), 124 + signs;
}

FontBytes compactGlyph(Cursor glyph) {
    FontBytes compact;
    const int contours = glyph.s16();
    const FontBytes box = copyOf(glyph.take(8));
    if (contours < 0) {
        compact.u16(contours).add(box);
        int flags;
        do {
            // Only looked at, not taken, because the flags decide how long the component is.
            flags = glyph.bytes.u16(glyph.offset);
            // Flags, glyph and two byte offsets take 6 bytes, and word offsets 2 more. One scale
            // adds 2 bytes, two scales 64 / 16 = 4, a matrix 128 / 16 = 8.
            compact.add(
                copyOf(glyph.take(6 + 2 * (flags & 1) + (flags & 8 ? 2 : (flags & 192) / 16))));
        } while (flags & 32);
        return flags & 256 ? compact.add(compactProgram(glyph)) : compact;
    }
    // Both forms get used: an odd count of contours goes without a box, which the reader must work
    // out from the points, an even one brings its box along.
    if (contours % 2)
        compact.u16(contours);
    else
        compact.words({0x7FFF, contours}).add(box);
    // Contour ends are stored as distances: 3, 7 becomes 3, 4. Afterwards `last` is the number of
    // the last point.
    int last = 0;
    for (int i = 0; i < contours; ++i) {
        const int end = glyph.u16();
        putUnsigned(compact, end - std::exchange(last, end));
    }
    // The program stands before the flags in a record but last in the compact form, so it is read
    // here and kept until the end.
    const FontBytes program = compactProgram(glyph);
    FontBytes flags, steps;
    while (flags.length() <= last) {
        const std::uint8_t flag = glyph.u8();
        // Bit 3 says that a further byte with the number of repeats follows.
        flags.insert(flags.end(), flag & 8 ? glyph.u8() + 1 : 1, flag);
    }
    std::vector<int> deltas[2];
    // A record holds all horizontal steps before the vertical ones. The vertical flag bits lie one
    // higher, hence the shift by the axis. In a short step the second bit is the sign; in a long
    // one it means no movement.
    for (const int axis : {0, 1}) {
        for (const int flag : flags) {
            const bool same = flag >> axis & 16;
            deltas[axis].push_back(flag >> axis & 2 ? glyph.u8() * (same ? 1 : -1)
                                   : same           ? 0
                                                    : glyph.s16());
        }
    }
    // Bit 7 marks a point off the curve, where a record has bit 0 for one on it. The steps are
    // gathered apart, since the flags of all points come first.
    for (int i = 0; i <= last; ++i)
        compact.u8(putStep(steps, deltas[0][i], deltas[1][i]) | (flags[i] & 1 ? 0 : 128));
    return compact.add(steps).add(program);
}

// A real font with its hints, its glyphs compact.
FontFile packedFont(const FontFile& file) {
    const FzenTtTables tables = fzenTtTablesRead({file.data(), file.size()}, 0);
    FontBuilder builder;
    const std::pair<const char*, FzenTtTableIndex> kept[] = {
        {"head", fzenTtHead}, {"hhea", fzenTtHhea}, {"maxp", fzenTtMaxp}, {"hmtx", fzenTtHmtx},
        {"cvt ", fzenTtCvt},  {"fpgm", fzenTtFpgm}, {"prep", fzenTtPrep}, {"cmap", fzenTtCmap}};
    for (const auto& [name, index] : kept)
        builder.tables[name] = copyOf(tables[index]);
    FontBytes& glyf = builder.tables["glyf"];
    FontBytes& loca = builder.tables["loca"].u32(0);
    // The short form of 'loca' holds half the offset.
    const auto place = [&tables](int glyph) -> std::uint32_t {
        return tables[fzenTtHead].u16(50) ? tables[fzenTtLoca].u32(4 * glyph)
                                          : 2 * tables[fzenTtLoca].u16(2 * glyph);
    };
    for (int glyph = 0; glyph < tables[fzenTtMaxp].u16(4); ++glyph) {
        // An empty glyph has two equal locations and must stay empty.
        if (place(glyph) != place(glyph + 1))
            glyf.add(compactGlyph({tables[fzenTtGlyf].from(place(glyph))}));
        loca.u32(glyf.length());
    }
    // The new 'loca' has 32-bit offsets, whatever the original had.
    builder.tables["head"].set16(50, 1);
    return containerOf(builder.pack());
}

FzenFontRequest packedRequest(const FontFile& container, double size,
                              std::uint16_t kind = fzenKindBitmap) {
    FzenFontRequest request = TrueTypeEngine::request(container, size, kind);
    request.flags = fzenFlagContainer;
    return request;
}

FontBytes expanded(const FontBytes& compact) {
    // The first call, without a target, gives only the size for the second.
    FontBytes record(fzenRacGlyphExpand({compact.data(), compact.size()}, nullptr));
    fzenRacGlyphExpand({compact.data(), compact.size()}, record.data());
    return record;
}

const char* const realFont = "/usr/share/fonts/truetype/liberation/LiberationSerif-Regular.ttf";

}  // namespace

TEST_CASE("a font in a container draws as the plain font does") {
    const FontFile plain = readFont(realFont);
    const FontFile packed = packedFont(plain);
    TrueTypeEngine engine;
    for (int glyph = 0; glyph < 300; ++glyph) {
        CAPTURE(glyph);
        const std::string expected =
            engine.path(TrueTypeEngine::request(plain, 17, fzenKindOutline), glyph);
        // Makes sure that the plain font gives an outline or the error of a blank glyph, so that
        // two equal failures of another kind do not pass as agreement.
        REQUIRE((expected[0] == 'M' || expected == "607"));
        CHECK(engine.path(packedRequest(packed, 17, fzenKindOutline), glyph) == expected);
    }
    FzenFontRequest requests[] = {TrueTypeEngine::request(plain, 30), packedRequest(packed, 30)};
    std::string pictures[2];
    for (const int i : {0, 1}) {
        FzenChar* character;
        requests[i].symbolSet = 0xFFFC;
        REQUIRE(engine.get(requests[i], 'g', character) == fzenOk);
        pictures[i] = picture(character);
    }
    CHECK(pictures[0] == pictures[1]);
    const FontFile notPacked = plain;
    // Plain font data announced as a container is refused.
    CHECK(engine.path(packedRequest(notPacked, 17), 40) == "1050");
    engine.release();
    CHECK(engine.isEmpty());
}

TEST_CASE("a compact glyph becomes a glyph record") {
    // One contour of 4 points, each 5 to the right of the last.
    const FontBytes points{0, 1, 3, 11, 11, 11, 11, 5, 5, 5, 5};
    const auto withProgram = [&](const FontBytes& program) {
        return expanded(FontBytes(points).add(program));
    };
    const auto record = [](const FontBytes& code) {
        return FontBytes()
            .words({1, 5, 0, 20, 0, 3, code.length()})
            .add(code)
            .add({0x3B, 3, 5, 5, 5, 5});
    };
    CHECK(withProgram({0, 1, 0x2D}) == record({0x2D}));
    // 251 repeats the value before the last one on both sides of the next: 1, 2 goes on with 1, 3,
    // 1. 252 does so around two values, giving 3, 4, 3, 5, 3. Ten values are too many for a short
    // push, hence 0x40 with a count.
    CHECK(withProgram({10, 1, 2, 251, 3, 252, 4, 5, 0}) ==
          record({0x40, 10, 1, 2, 1, 3, 1, 3, 4, 3, 5, 3}));
    // Two bytes among words stay words; three do not.
    CHECK(withProgram({7, 250, 0, 1, 2, 255, 6, 3, 4, 5, 0}) ==
          record({0xBB, 255, 255, 0, 1, 0, 2, 1, 0, 0xB2, 3, 4, 5}));
    // After a single value there is none before the last that 251 could repeat.
    CHECK_THROWS_AS(withProgram({4, 1, 251, 3, 0}), FzenFailure);
    // Without contours there is no record at all.
    CHECK(expanded({0, 0}).empty());
}

TEST_CASE("damaged containers") {
    FontBuilder builder;
    builder.addGlyph({{0, 0}, {0, 700}, {400, 700, false}, {400, 0}}, {0xB1, 1, 2, 0x21, 0x21});
    builder.addComposite(FontBytes().words({3, 0, 50, 50}));
    for (FontBytes& glyph : builder.glyphs)
        glyph = compactGlyph({{glyph.data(), glyph.size()}});
    const FontFile file = builder.build();
    TrueTypeEngine engine;

    // The string of symbol 0, which also stands for all bits behind the end, is made empty.
    FontFile stalling = containerOf(file, true);
    stalling[16] = 0;
    // Such a symbol would give no output however many bits are read, so the container has to be
    // refused instead of decoded.
    CHECK(engine.path(packedRequest(stalling, 20), 0) == "1050");

    std::mt19937 random(1);
    int drawn = 0;
    for (int round = 0; round < 1500; ++round) {
        // Odd rounds damage the container itself. Even ones pack a damaged font properly, so that
        // the faults get past the decoder to the code behind it.
        const FontFile font = round % 2 ? damaged(containerOf(file, round % 4 == 1), random)
                                        : containerOf(damaged(file, random));
        drawn += drawAtRandom(engine, packedRequest(font, 20), 2, random);
        // The engine outlives the round's font data, so what it keeps of that font must go before
        // the next round.
        fzenFontForget(engine.context, packedRequest(font, 20));
    }
    CHECK(drawn > 3000);
    engine.release();
    CHECK(engine.isEmpty());
}

TEST_CASE("a font given as a header with segments opens, but has no glyphs") {
    FontBytes header(72);
    header.set16(0, 72);
    header[2] = 15;
    header.set16(16, 600);  // pitch
    header[24] = 3;         // weight
    header[27] = 4;         // with serifs
    header.set16(64, 1000);
    const FontFile tables = FontBuilder().pack();
    header.add({'P', 'A', 0, 1, 9, 'V', 'T'}).u32(4).words({-1, -1});
    header.add({'G', 'T'}).u16(static_cast<int>(tables.size())).add(tables).u16(-1);

    TrueTypeEngine engine;
    FzenFontRequest request = TrueTypeEngine::request(header, 20);
    request.typeBits |= fzenTypeHeader;
    CHECK(engine.path(request, 1) == "64");
    REQUIRE(engine.context.font);
    CHECK(engine.context.font->unitsPerEm == 1000);
    // Bold from the weight, plus 16 for ten characters an inch: (12 * 1000 + 600) / 1200 is cut to
    // 10. Serif style 4 sets no flag.
    CHECK(engine.context.font->fontFlags == 1 + 16);
    CHECK(engine.context.font->truetype->segments.verticalForms.size == 4);
    // Cuts off the word -1 that closes the segments.
    request.fontDataSize -= 2;
    CHECK(engine.path(request, 1) == "3012");

    // A header of bitmaps: the character is the caller's own, and is not cached.
    header[2] = 20;
    CHECK(engine.path(request, 1) == "64");
    FzenChar block{};
    FzenChar* character;
    engine.context.presetBlock = &block;
    CHECK(engine.get(request, 1, character) == fzenErrorPresetBlock);
    CHECK(character == &block);
    // The block is not tied to any font instance.
    CHECK(block.instance == nullptr);
}
