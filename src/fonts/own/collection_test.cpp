/*
 * Builds a small font collection in memory, byte by byte, and checks the outlines, bitmaps,
 * advances and errors that the engine gives for it. Program writes the instructions that place a
 * glyph's points, FontPlan lays out one font, and Collection joins programs, directory, fonts and
 * class tables into one run of bytes, with a record of where each begins. CollectionEngine takes a
 * Collection over, points the record at its bytes and installs it. The tests change plans, bytes
 * or record before that step, then ask for characters through requestOf.
 */
#include "fonts/own/collection.h"

#include <doctest/doctest.h>

#include "fonts/core/test_picture.h"
#include "fonts/own/test_directory_builder.h"

// The fonts have 1000 units an em. At 100 pixels a height of 2 and a stem of 16 are one pixel each,
// and the only zone reaches from the baseline up 20 pixels.

namespace {

// The least significant bit of a byte is its first.
struct LowBits {
    FontBytes bytes;
    int count = 0;

    LowBits& put(int value, int width = 1) {
        // A byte is added whenever count reaches a multiple of 8, so back() is the byte being
        // filled. For example, put(2, 3) appends the bits 0, 1, 0; bits of the value above the
        // width are dropped.
        for (int i = 0; i < width; ++i, ++count) {
            bytes.resize(count / 8 + 1);
            bytes.back() |= (value >> i & 1) << count % 8;
        }
        return *this;
    }
};

// How a point hangs on its parent: level shares the parent's coordinate, stem and height give a
// distance in the glyph's data, and entry names a distance kept in the font's tables. A pull
// writes no flags of its own, only its value.
enum Way { level, stem, height, entry, pull };

struct Child {
    int point;
    Way way;
    int value = 0;  // its sign is the distance's; of an entry, the number
    bool isParent = false;
};

// The instructions go to main, which the collection stores once for all its fonts; the distances
// go to data, which each font stores with its glyph. Both must be written in the same order, as
// nothing in the data says which instruction a value belongs to.
struct Program {
    bool packed;
    FontBytes head;
    LowBits main, data;

    Program(bool packed, int contours, int points) : packed(packed) {
        head.u8(contours | 64).u8(points);
        main.put(packed, 2);
    }
    void coded(int value) {
        // A packed value is split: 20 puts 16 into the program and leaves 4 for the three bits of
        // data. Unpacked, all eight bits are data. Both forms must draw the same letter.
        if (packed)
            main.put(2, 3).put(value & ~7, 8);
        data.put(value, packed ? 3 : 8);
    }
    void zone(int point, int value, bool more) {
        main.put(point, 4).put(more).put(1).put(0).put(0, 8);
        coded(value);
    }
    // All are rounded, and run upwards: against a parent in a zone, with the origin.
    void children(std::initializer_list<Child> list) {
        // The child has to be a reference into the list, since its address tells whether it is the
        // last and so whether the bit for "more" is set. An empty list would write nothing, not
        // even an end.
        for (const Child& child : list) {
            main.put(child.point, 4).put(&child != list.end() - 1);
            if (child.way != pull)
                main.put(child.isParent).put(1).put(1).put(child.way == entry);
            if (child.way == entry)
                main.put(child.value, 8).put(0);
            else if (child.way == level)
                main.put(1).put(0);
            else if (child.way != pull)
                main.put(child.way == stem ? 0 : 3, child.way == stem ? 1 : 2).put(child.value < 0);
            // Entries and level points have no distance in the data; the sign of the others is
            // already in main, so only the size goes here.
            if (child.way != entry && child.way != level)
                coded(std::abs(child.value));
        }
    }
    FontBytes entryBytes() const {
        // Two bytes and two words come first, so the head starts at 6. With its own two bytes the
        // bits start at 8, and the second word is where they end.
        return FontBytes{0, 1}.words({6, 8 + main.bytes.length()}).add(head).add(main.bytes);
    }
};

// A letter like a D, with an anchor at (8, 22).
Program letterProgram(bool packed) {
    // The 11 points are the origin, the advance and nine of the contours, 2 to 10. Point 12 is
    // therefore an anchor, beyond the declared count. The vertical axis is written first, then the
    // horizontal.
    Program program(packed, 2, 11);
    program.main.put(6, 4);
    program.zone(2, 32, true);
    program.zone(3, 224, false);
    // The stem of 3.5 pixels is near enough to the standard one of 4.
    program.children({{9, stem, -56}, {4, level}, {12, height, 4}});
    // Entry 1 is 64 units, or 4 pixels, which lifts point 7 from the baseline to 4, the foot of
    // the inner contour.
    program.children({{7, entry, 1}, {6, level}});
    program.main.put(1).put(0).put(0);
    program.data.put(128, 8);
    // Heights count 2 to a pixel, so 4, 16, 28 and 20 put points 2, 4, 5 and 8 at x 2, 8, 14 and
    // 10, as in letterPath. Point 6 stands here twice and ends at x 8.
    program.children({{2, height, 4, true},
                      {4, height, 16},
                      {5, height, 28},
                      {6, height, 32},
                      {6, pull, 128},
                      {8, height, 20},
                      {12, height, 16}});
    // From point 2 at x 2, a stem of 64 units is 4 pixels and puts point 7 at 6.
    program.children({{3, level}, {7, stem, 64}, {10, entry, 0}});
    program.main.put(0);
    return program;
}

// A triangle, with an anchor at (2, 0).
Program accentProgram() {
    // Five points with the origin and the advance leave three for the contour, 2 to 4; point 5 is
    // the anchor.
    Program program(false, 1, 5);
    program.zone(2, 32, false);
    program.children({{3, height, 8}, {4, level}, {5, level}});
    program.children({{2, level}, {3, height, 4}, {4, height, 8}, {5, height, 4}});
    return program;
}

// Two lines; a curve through the corner of its box; one with record 1 of class 4; five lines.
const FontBytes letterSegments =
    FontBits().put(0, 2).put(0b101101111, 9).put(0b111110, 6).put(1, 1).put(0, 5).bytes;
// A run of two lines that meet half way up; two curves by the only record of class 0; a line.
const FontBytes otherSegments = FontBits()
                                    .put(0b1010, 4)
                                    .put(0, 1)
                                    .put(0x0080, 16)
                                    .put(0b1010, 4)
                                    .put(0, 1)
                                    .put(0b100, 3)
                                    .put(0, 1)
                                    .bytes;

// The first contour runs through points 2 to 6 and the second through 7 to 10; each ends with a
// line back to its start. The corners not named by the program are control points that come from
// the segments.
const std::string letterPath =
    "M 2 0 L 2 20 L 8 20 Q 14 20 14 10 Q 14 5.125 8 0 L 2 0 M 6 4 L 10 4 L 10 16 L 6 16 L 6 4";
const std::string accentPath = "M 0 0 L 2 4 L 4 0 L 0 0";

enum Code { letter = 1, accent, packedLetter, pair, list, endless, borrowing, rare, nested };
enum Font {
    plain,
    slanted,
    narrow,
    withCompanion,
    companion,
    circular,
    lender,
    slantedNarrow,
    fontCount
};

// Without data and segments only three bytes remain, which is enough for a glyph of a derived
// font: its points come from the font it is derived from.
FontBytes glyphOf(int advanceWord, const FontBytes& data = {}, const FontBytes& segments = {}) {
    return FontBytes().u16(advanceWord).u8(0).add(data).add(segments);
}

// One font before it becomes bytes. The order of the glyphs matters: the directory maps letter,
// accent and packedLetter to 0, 1 and 2, and the collection's programs stand in the same order.
struct FontPlan {
    std::vector<FontBytes> glyphs = {glyphOf(160, letterProgram(false).data.bytes, letterSegments),
                                     glyphOf(40, accentProgram().data.bytes, {0}),
                                     glyphOf(160, letterProgram(true).data.bytes, letterSegments)};
    FontBytes derivation;
    int companion = -1;
    int unitsPerEm = 1000;
    bool hasMetrics = true;

    FontBytes build() const {
        FontBytes body;
        body.add({0, 255, 255, 255, 0, 255})
            .u16(derivation.empty() ? 0 : 2 + derivation.length())
            .add(derivation);
        body.words({1280, 1280, 0})
            .add({2, 0, 0, 0, 0, 1, 0, 0})
            .words({40, 40, 40, 40})
            .add({64, 104});
        // The three zone entries: 60; the one before plus 4; the default, 64.
        body.add(FontBits().put(1, 1).put(60, 8).put(0b10, 2).put(4, 3).put(0b01, 2).bytes);
        // The header written below takes 4 + 1 + 3 * 2 = 11 bytes. A change to it must change this
        // number, and also the offset used in the test of a font's own slant.
        const int metricsOffset = 11 + body.length();
        FontBytes metrics;
        // The first word is the length of the metrics themselves, so it must agree with the
        // resize. The last four words are the widths that the test of spaces expects.
        metrics.words({89, unitsPerEm, 250, 200, 500, 1000}).resize(89);
        metrics.set16(63, 40);
        metrics.set16(77, 3);
        FontBytes font;
        font.u32(hasMetrics ? 0 : metricsOffset)
            .u8(0)
            .words({metricsOffset, 0, companion})
            .add(body)
            .add(metrics);
        // A fourth glyph needs a directory entry in the font itself, as the collection's directory
        // knows only three. Here it answers to the code `rare`.
        if (glyphs.size() > 3)
            font.words({1, rare, 1});
        else
            font.u16(0);
        // The advances of the lists; of their parts the first has an offset on both axes.
        font.words({170, 170, 170, 170}).add({0xC0, 0}).words({100, 50});
        // A length of 255 says that the true one follows as a word; the first glyph is written so
        // to cover that form. The other glyphs must be shorter than 255 bytes.
        for (const FontBytes& glyph : glyphs)
            font.u8(&glyph == &glyphs[0] ? 255 : glyph.length());
        font.u16(glyphs[0].length());
        for (const FontBytes& glyph : glyphs)
            font.add(glyph);
        return font;
    }
};

std::vector<FontPlan> samplePlans() {
    std::vector<FontPlan> plans(fontCount);
    // Slant 1/4, 10 units to the left; the letter gets 20 more; the accent stays upright.
    plans[slanted].derivation.words({plain, 8192, 32768, -10, 1, 1, letter, 20, accent});
    // The letter's advance is 200 here against 160 in the plain font. Its shifts add up to 30
    // units, 3 pixels, so its foot moves from x 2 to 5, and its top, 20 pixels up, goes 20 / 4
    // further to 10.
    plans[slanted].glyphs = {glyphOf(0xC000 + 200), glyphOf(0xC000 + 40), glyphOf(0xC000 + 160)};
    plans[narrow].derivation.words({plain, 0, 16384, 0});
    // Derived from a font that is itself derived, so that slant and width have to be combined
    // along the chain.
    plans[slantedNarrow].derivation.words({slanted, 0, 16384, 0});
    plans[narrow].hasMetrics = plans[slantedNarrow].hasMetrics = false;
    plans[withCompanion].companion = companion;
    // The bit set in the advance word makes the accent take its segments from the companion while
    // its points stay its own. The companion's glyph must stand at the same index.
    plans[withCompanion].glyphs[1][0] = 0x40;
    plans[companion].glyphs[1] = glyphOf(0, otherSegments);
    // Derived from itself: the engine has to notice the circle and fail instead of following it.
    plans[circular].derivation.words({circular, 0, 32768, 0});
    plans[lender].glyphs.push_back(plans[lender].glyphs[1]);
    return plans;
}

struct Collection {
    FontFile data;
    FontBytes zoneData, zoneRefTables{1, 0, 1};
    FzenCocCollection record{};

    explicit Collection(const std::vector<FontPlan>& plans = samplePlans()) {
        FontBytes bytes;
        // Appends the items and then a table of where each began. The place of the table is taken
        // before it is added, and offsets stay valid because bytes are only ever appended.
        const auto indexOf = [&bytes](const std::vector<FontBytes>& items) {
            FontBytes offsets;
            for (const FontBytes& item : items) {
                offsets.u32(bytes.length());
                bytes.add(item);
            }
            const FzenCocIndex index{nullptr, 0, static_cast<std::int32_t>(items.size()),
                                     static_cast<std::uint32_t>(bytes.size())};
            bytes.add(offsets);
            return index;
        };
        record.programs = indexOf({letterProgram(false).entryBytes(), accentProgram().entryBytes(),
                                   letterProgram(true).entryBytes()});
        FontBytes directory(8);
        directory.words(
            {3, letter, 0, accent, 1, packedLetter, 2, 1, pair, 0x8000, 1, letter, accent});
        // Each list is a code with the place of its first part among the five that follow, and
        // ends where the next one begins; 0xFFFF closes the row. So `list` has two accents,
        // `endless` has itself, `borrowing` has `rare` and `nested` has `pair`.
        directory.words({4, list, 0x2000, endless, 2, borrowing, 3, nested, 4, 0xFFFF, 5});
        directory.words({5, accent, accent, endless, rare, pair});
        record.charDirs = indexOf({directory});
        std::vector<FontBytes> fonts;
        for (const FontPlan& plan : plans)
            fonts.push_back(plan.build());
        record.fonts = indexOf(fonts);
        record.classOffsetTable = bytes.length();
        record.classBase = bytes.words({0, 2}).length();
        // The two class tables start 0 and 2 bytes after classBase, and classEnd is 4. They come
        // last, so a classEnd one larger reaches past the data.
        data = bytes.add({64, 128, 7, 128});
        record.classTableCount = 2;
        record.classEnd = 4;

        zoneData.little({0, 0}).add({0, 24 + 2, 16, 0, 0, 64});
        record.classInfoOffset = zoneData.length();
        zoneData.add({2, 2, 3, 4, 1, 2}).little({0, 0, 0, 0, 1, 0});
        record.zoneClassCount = record.zoneXCount = 1;
        record.zoneYCount = 2;
        record.classCount = 6;
        record.version = 19;
        record.maxPoints = 100;
        record.metricsPresent = true;
    }
};

struct CollectionEngine : TestEngine {
    Collection collection;

    explicit CollectionEngine(Collection made = Collection()) : collection(std::move(made)) {
        FzenCocCollection& record = collection.record;
        // The record refers to bytes inside the member, so this is done after the move into the
        // engine; set earlier, it would refer to the collection that was passed in.
        record.data = {collection.data.data(), collection.data.size()};
        record.zoneData = {collection.zoneData.data(), collection.zoneData.size()};
        record.zoneRefTables = {collection.zoneRefTables.data(), collection.zoneRefTables.size()};
        enter({&fzenCollectionTechnology, &fzenOwnTechnology});
        fzenCollectionInstall(context, 1, &record);
    }

    // Fonts of style 3 try a font that is no help, and then the lender.
    void installFallbacks() {
        FzenFallbackTable table{1, {2, -1, -1, -1, -1, -1, -1, -1}, {}};
        std::ranges::fill(table.rows[2], 255);
        table.rows[2][3] = plain;
        table.rows[2][8 + 1] = lender;
        fzenFallbackInstall(context, &collection.record, table);
    }
};

FzenFontRequest requestOf(int font, double size = 100, std::uint16_t kind = fzenKindOutline) {
    FzenFontRequest request = TestEngine::sized(size, fzenCollection | kind);
    // The upper half is the number under which the collection was installed, 1, and the lower half
    // the font's index in it. A test asks for 0x30000 to name a collection that is not there.
    request.fontNumber = 0x10000 + font;
    request.symbolSet = 0xFFFC;
    return request;
}

int advanceOf(TestEngine& engine, const FzenFontRequest& request, int code) {
    FzenChar* character;
    engine.get(request, code, character);
    // Relies on get to set the pointer on failure too; -1 then stands for no character.
    return character ? character->escapement : -1;
}

}  // namespace

TEST_CASE("outlines of a collection's fonts") {
    // A bare number in place of a path is the error expected. In `pair` the accent moves by the
    // letter's anchor less its own, (8, 22) - (2, 0) = (6, 22). In `list` both accents are
    // mirrored, and the first moves by 100 and 50 units, that is 10 and 5 pixels.
    const struct {
        Font font;
        Code code;
        std::string path;
        int advance;
    } cases[] = {
        {plain, letter, letterPath, 160},
        {plain, packedLetter, letterPath, 160},
        {plain, pair, letterPath + " M 6 22 L 8 26 L 10 22 L 6 22", 160},
        {plain, list, "M 10 5 L 8 9 L 6 5 L 10 5 M 0 0 L -2 4 L -4 0 L 0 0", 170},
        {withCompanion, accent, "M 0 0 L 0 2 L 2 4 Q 2.5 4 3.25 3.125 Q 4 2.125 4 0 L 0 0", 40},
        {narrow, accent, "M 0 0 L 1 4 L 2 0 L 0 0", 20},
        {slanted, accent, accentPath, 40},
        // 20 units to the middle of the wider advance, 20 of its own, -10 for the slant.
        {slanted, letter,
         "M 5 0 L 10 20 L 16 20 Q 22 20 19.5 10 Q 18.25 5.125 11 0 L 5 0 M 10 4 L 14 4 L 17 16 L "
         "13 16 L 10 4",
         200},
        {plain, endless, "69", -1},
        {plain, nested, "505", -1},
        {plain, rare, "69", -1},
        {circular, letter, "526", -1},
        {fontCount, letter, "519", -1},
    };
    CollectionEngine engine;
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        CHECK(engine.path(requestOf(c.font), c.code) == c.path);
        CHECK(advanceOf(engine, requestOf(c.font), c.code) == c.advance);
    }
    // Halving the width halves the slant as well: 20 pixels up, the edge has moved by 20 / 8 =
    // 2.5. The top line, 6 pixels long in the plain letter, is 3 here.
    CHECK(engine.path(requestOf(slantedNarrow), packedLetter)
              .starts_with("M 0 0 L 2.5 20 L 5.5 20 "));

    FzenFontRequest request = requestOf(plain);
    request.symbolSet = fzenSymbolSetGlyphs;
    CHECK(engine.path(request, endless) == "520");
    // A quarter turn takes (x, y) to (-y, x), so the accent's tip at (2, 4) goes to (-4, 2).
    request.matrix[0] = request.matrix[3] = 0;
    request.matrix[1] = 0x10000;
    request.matrix[2] = -0x10000;
    CHECK(engine.path(request, accent) == "M 0 0 L -4 2 L 0 4 L 0 0");
    // At an angle nothing is fitted: the glyph keeps its size, 40 units, at 50 pixels.
    request.matrix[0] = request.matrix[3] = 0x10000;
    request.sizeX = request.sizeY = 50 << 16;
    CHECK(engine.path(request, accent) == "M 0 0 L -1 3 L 2 2 L 0 0");
    request.fontNumber = 0x30000;
    CHECK(engine.path(request, accent) == "507");
    engine.release();
    CHECK(engine.isEmpty());
}

TEST_CASE("bitmaps of a collection's fonts") {
    CollectionEngine engine;
    FzenChar* character;
    REQUIRE(engine.get(requestOf(plain, 50, fzenKindBitmap), pair, character) == fzenOk);
    CHECK(picture(character) ==
          "....../"
          "..##../"
          "....../"
          "#####./"
          "#####./"
          "##..##/"
          "##..##/"
          "##..##/"
          "##..##/"
          "##..##/"
          "##..#./"
          "####../"
          "###.../");
    // Origins count 16 to a pixel. The letter's left edge, at 2 for size 100, is one pixel from
    // the origin here, and all 13 rows stand above the baseline.
    CHECK(character->originX == 16);
    CHECK(character->originY == 13 * 16);
    REQUIRE(engine.get(requestOf(plain, 75, fzenKindBitmap), letter, character) == fzenOk);
    CHECK(picture(character) ==
          "######.../"
          "#######../"
          "########./"
          "###...##./"
          "###...###/"
          "###...###/"
          "###...###/"
          "###...###/"
          "###...###/"
          "###...###/"
          "###...##./"
          "###...#../"
          "#######../"
          "######.../"
          "#####..../");
}

TEST_CASE("a collection's font with a slant of its own") {
    Collection collection;
    // The slant of the first font's zones: after its header, its classes and the two heights.
    const std::size_t font = fzenBig32(&collection.data[collection.record.fonts.offset]);
    // After the header come six class bytes and an empty derivation's word, 8 in all, then two
    // heights of two bytes. The high byte 0x40 makes 0x4000, a slant of 1/2, which moves the tip
    // from x 2 to 2 + 4 / 2 = 4.
    collection.data[font + 11 + 8 + 4] = 0x40;
    CollectionEngine engine(collection);
    CHECK(engine.path(requestOf(plain), accent) == "M 0 0 L 4 4 L 4 0 L 0 0");
}

TEST_CASE("characters and parts from fallback fonts") {
    CollectionEngine engine;
    CHECK(engine.path(requestOf(plain), borrowing) == "69");
    engine.installFallbacks();
    CHECK(engine.path(requestOf(plain), rare) == accentPath);
    CHECK(engine.path(requestOf(plain), borrowing) == accentPath);
    FzenFontRequest request = requestOf(plain);
    request.flags = fzenFlagNoFallback;
    CHECK(engine.path(request, rare) == "69");

    // A directory font given as a header, italic and without serifs, has style 3, too.
    FontBytes header(72);
    header[2] = 10;
    header[13] = header[23] = 1;
    header[14] = 0x55, header[15] = 1;
    header[16] = 77;
    const FontBytes table = symbolTable({rare, 812});
    engine.context.symbolSetTables[0] = table.data();
    request = TestEngine::sized(100, fzenOwnFormat | fzenTypeHeader | fzenKindOutline);
    request.fontData = header.data();
    request.fontDataSize = header.size();
    request.symbolSet = 0x55;
    CHECK(engine.path(request, 1) == accentPath);
    // Code 2 stands for 812, which no font here has, so the width given in the header is what
    // remains.
    CHECK(advanceOf(engine, request, 2) == 77);
    engine.release();
    CHECK(engine.isEmpty());
}

TEST_CASE("spaces, other ems and substitutions in a collection") {
    std::vector<FontPlan> plans = samplePlans();
    plans[lender].unitsPerEm = 8782;
    Collection collection(plans);
    // The code of the lender's own glyph becomes the one that a substitution asks for.
    const FontBytes own = FontBytes().words({1, rare, 1, 170});
    // The code is the second word, so byte 2 is its high half. The next search finds the word by
    // that new half and sets the low one, giving 0xF16D. Both searches must find their bytes, as
    // the result is indexed unchecked.
    std::ranges::search(collection.data, own)[2] = 0xF1;
    std::ranges::search(collection.data, FontBytes{0xF1, rare})[1] = 0x6D;
    CollectionEngine engine(collection);
    for (const auto& [code, width] :
         {std::pair{32, 250}, {160, 250}, {8201, 200}, {8194, 500}, {8195, 1000}}) {
        CHECK(engine.path(requestOf(plain), code) == "607");
        CHECK(advanceOf(engine, requestOf(plain), code) == width);
        CHECK(advanceOf(engine, requestOf(narrow), code) == width / 2);
    }
    // With 8782 units an em, this size again makes 10 units one pixel.
    FzenFontRequest request = requestOf(lender, 878.2);
    request.typeBits |= fzenTypeRescale;
    CHECK(advanceOf(engine, request, letter) == 37);
    CHECK(advanceOf(engine, request, 8195) == 232);

    // At this size the two ends of the accent are near enough to become one point.
    engine.context.substitution = {0x1CA2, 100, -50, 500};
    CHECK(engine.path(requestOf(lender, 878.2), 300) == "M 12 -5 L 12 -1 L 12 -5 L 12 -5");
    CHECK(advanceOf(engine, requestOf(lender, 878.2), 300) == 500);
    CHECK(engine.path(requestOf(lender, 878.2), 301) == "69");
}

TEST_CASE("collections that promise more than they hold") {
    // Only the record is changed, never the bytes, so each case tests one promise against data
    // that is otherwise whole.
    const auto pathWith = [](auto change) {
        Collection collection;
        change(collection.record);
        return CollectionEngine(collection).path(requestOf(plain), letter);
    };
    CHECK(pathWith([](FzenCocCollection& c) { ++c.classEnd; }) == "519");
    CHECK(pathWith([](FzenCocCollection& c) { c.fonts.base = 0xFFFFFFF0; }) == "519");
    CHECK(pathWith([](FzenCocCollection& c) { c.charDirs.count = 0; }) == "524");
    CHECK(pathWith([](FzenCocCollection& c) { c.metricsPresent = false; }) == "528");
    // The letter declares 11 points, but anchors may stand behind them, and a limit of 12 is
    // already too low.
    CHECK(pathWith([](FzenCocCollection& c) { c.maxPoints = 12; }) == "510");
}

TEST_CASE("damaged collections") {
    const Collection whole;
    // The fixed seed repeats the same sequence in every run, so a failing round can be found
    // again.
    std::mt19937 random(1);
    int drawn = 0;
    for (int round = 0; round < 1500; ++round) {
        Collection collection = whole;
        collection.data = damaged(whole.data, random, 500);
        CollectionEngine engine(std::move(collection));
        engine.installFallbacks();
        FzenFontRequest request = requestOf(round % fontCount);
        // The cycles of 8 fonts, 3 matrices and 5 outline settings share no factor, so all 120
        // combinations come up within the rounds.
        request.matrix[1] = round % 3 ? 0 : 0x4000;
        request.outlineParam = round % 5 ? 0 : 500;
        drawn += drawAtRandom(engine, request, 10, random);
        engine.path(requestOf(round % fontCount, 1900), pair);
        engine.release();
        // Whatever the damage did, nothing may stay allocated after the release; the round stops
        // the test at once if something does.
        REQUIRE(engine.isEmpty());
    }
    // Keeps the test from passing merely because every damaged collection was refused.
    CHECK(drawn > 1500);
}
