/*
 * Builds small font directories in memory, lets an engine with the own technology enter them, and
 * compares the outlines, bitmaps, widths and error codes that come back. sampleFont supplies the
 * glyphs and composites that many cases share, while cases on hints, zones and limits build a font
 * of their own. DirectoryEngine ties a directory to a context, and requestOf sets the size so that
 * design units turn into easily checked pixels. Failures show up in path strings as the bare
 * number of the error, such as "65". Some cases first let the engine make its font object and then
 * change the hints in it, so the order of their calls matters.
 */
#include "fonts/own/directory_format.h"

#include <doctest/doctest.h>

#include <numbers>

#include "fonts/core/test_picture.h"
#include "fonts/own/test_directory_builder.h"

namespace {

// Keeps the directory's bytes beside the context that points into them, so both live equally long.
// The font set is only pointed to, and the caller has to keep it alive.
struct DirectoryEngine : TestEngine {
    FontFile directory;
    std::uint16_t entered;

    explicit DirectoryEngine(FontFile bytes, const FzenOwnFontSet* set = nullptr)
        : directory(std::move(bytes)) {
        // The address comes from the member, after the bytes have been moved into it. All three
        // context fields are set before enter, whose result depends on the directory and the set.
        context.fontDirectory = directory.data();
        context.fontDirectorySize = directory.size();
        context.fontSet = set;
        entered = enter({&fzenOwnTechnology});
    }

    // One character per pixel, '#' for ink, with a '/' after each row, top row first.
    std::string drawn(const FzenFontRequest& request, std::uint32_t code) {
        FzenChar* character;
        get(request, code, character);
        return picture(character);
    }
};

// Of font 7, with round curves; a pixel is so many design units.
FzenFontRequest requestOf(double pixel = 100, std::uint16_t kind = fzenKindOutline) {
    // An em has 8782 units, so 8782.05 / pixel is the size in pixels. With pixel = 100 that is
    // about 87.8, and the 2000 units of the letter's height become 20 pixels.
    FzenFontRequest request =
        TestEngine::sized(8782.05 / pixel, fzenOwnFormat | fzenTypeQuality | kind);
    request.fontNumber = 7;
    return request;
}

// A box with a hole, and a right side that bulges by a pixel.
const std::vector<Corners> letter = {{{0, 0}, {0, 2000}, {1000, 2000, 0, 100, 0}, {1000, 0}},
                                     {{300, 500}, {700, 500}, {700, 1500}, {300, 1500}}};
const char* const letterPath =
    "M 0 0 L 0 20 L 10 20 Q 11 15.0469 11 10 Q 11 4.95312 10 0 L 0 0 "
    "M 3 5 L 7 5 L 7 15 L 3 15 L 3 5";

// Clockwise around the origin, of eight curves.
Corners circle(int radius) {
    // Takes eighths of a turn, halves included. The angle is negated so that rising numbers run
    // clockwise.
    const auto at = [radius](double eighths) {
        const double angle = -eighths * std::numbers::pi / 4;
        return FzenPoint{int(std::lround(radius * std::cos(angle))),
                         int(std::lround(radius * std::sin(angle)))};
    };
    Corners corners;
    // Each curve is given by its corner and by how far its middle lies from that of the chord. For
    // radius 1200 the first corner is (1200, 0), the next (849, -849) and the middle of the arc
    // (1109, -459), which gives 1109 - 1024 = 85 and -459 + 424 = -35. These offsets are stored as
    // signed bytes, so a much larger radius would not fit.
    for (int i = 0; i < 8; ++i)
        corners.push_back({at(i).x, at(i).y, 0, at(i + 0.5).x - (at(i).x + at(i + 1).x) / 2,
                           at(i + 0.5).y - (at(i).y + at(i + 1).y) / 2});
    return corners;
}

constexpr int both = FzenOwnPoint::xSkeleton | FzenOwnPoint::ySkeleton;

// A bar from x = 130 on, with a hinted corner at each end of its diagonal, and a third point on its
// bottom side that the hints put between those.
FontBytes hintedBar(int width, std::uint8_t flags, bool compressed) {
    // Only corners with a skeleton flag can be named by hints, and they are counted separately for
    // each axis. On x the marked ones are corners 0, 2 and 4, which the hints call 0, 1 and 2; on
    // y there are just two.
    const std::vector<Corners> bar = {{{130, 0, both},
                                       {130, 2040},
                                       {130 + width, 2040, both},
                                       {130 + width, 0},
                                       {130 + width / 2, 0, FzenOwnPoint::xSkeleton}}};
    // The group for y comes first, then that for x, as the decoder reads them. The last four lists
    // of the x group say that between points 0 and 1 lies one listed point, number 2.
    const std::vector<HintGroup> hints = {{{0, 1}, {32, 8 + 2}, {}, {}, {}, {}},
                                          {{0, 1}, {32, flags}, {0}, {1}, {1}, {2}}};
    return compressed ? compressedForm(bar, hints) : compactForm(bar, hints);
}

DirectoryFont sampleFont(int flags = 0) {
    DirectoryFont font;
    font.flags = flags;
    font.glyphs = {{1, compactForm(letter)},
                   {2, compressedForm(letter)},
                   {3, compressedForm({circle(1200)})},
                   {4, compressedForm({{{0, 0}, {600, 900}, {1700, -300}}})},
                   {5, hintedBar(160, 10, false)},
                   {6, hintedBar(160, 10, true)},
                   {7, compactForm({}, {}, 2)},
                   {8, FontBytes{0, 128, 0, 0, 0, 0, 0, 128, 0, 0, 0, 0}}};
    // Appends a composite: code, escapement, a further zero word unless the font is narrow, the
    // word with the count, and then code, x and y for each component. The first byte of the block
    // counts the composites, so it has to grow with each one.
    const auto composite = [&](int code, int word, std::initializer_list<int> components) {
        font.composites.little({code, 1500});
        font.composites.resize(font.composites.size() + (flags & 0x2000 ? 0 : 2));
        font.composites.little({word}).little(components);
        ++font.composites[0];
    };
    composite(9, 2, {1, 0, 0, 4, 520, 180});
    // The same picture as code 9, with both offsets negated and 0x6000 added to the count of 2.
    // The two codes must give equal paths.
    composite(10, 0x6002, {1, 0, 0, 4, -520, -180});
    composite(11, 2, {1, 0, 0, 2, 400, 0});
    composite(12, 1, {99, 0, 0});
    composite(13, 11, {});
    // Room for the 11 components that code 13 announces, three words each, so that the count is
    // what gets refused and not the end of the data.
    font.composites.resize(font.composites.size() + 11 * 6);
    return font;
}

}  // namespace

TEST_CASE("outlines of a directory font") {
    // With 0x2000 the font is narrow: index entries take 6 bytes instead of 8, and composites lack
    // a word. The results must not differ.
    for (const int flags : {0, 0x2000}) {
        DirectoryEngine engine(directoryOf({sampleFont(flags)}));
        CHECK(engine.path(requestOf(), 1) == letterPath);
        CHECK(engine.path(requestOf(), 2) == letterPath);
        // The triangle of code 4 moved by (520, 180): its corner (600, 900) becomes (1120, 1080),
        // which rounds to 11 11 at 100 units a pixel.
        const std::string compound = std::string(letterPath) + " M 5 2 L 11 11 L 22 -1 L 5 2";
        CHECK(engine.path(requestOf(), 9) == compound);
        CHECK(engine.path(requestOf(), 10) == compound);
        CHECK(engine.path(requestOf(), 8) == "607");
        CHECK(engine.path(requestOf(), 12) == "806");
        CHECK(engine.path(requestOf(), 13) == "805");

        FzenChar* character;
        REQUIRE(engine.get(requestOf(), 2, character) == fzenOk);
        CHECK(character->escapement == 1001);
        CHECK(character->unitsPerEmX == 8782);
        REQUIRE(engine.get(requestOf(), 9, character) == fzenOk);
        // A composite has an escapement of its own, which is not taken from its components.
        CHECK(character->escapement == 1500);
    }
}

TEST_CASE("directory fonts at other qualities, sizes and angles") {
    DirectoryEngine engine(directoryOf({sampleFont()}));
    // Without the quality bits the size decides how much detail is kept. The path starts with "M"
    // and no space, so cutting at the first " M" leaves the outer contour alone.
    const auto bySize = [&](double pixel) {
        FzenFontRequest request = requestOf(pixel);
        request.typeBits &= ~fzenTypeQuality;
        const std::string path = engine.path(request, 1);
        return path.substr(0, path.find(" M"));
    };
    // The bulge of 100 units is 0.4 pixel here and disappears. At 100 units a pixel it becomes a
    // single corner, and at 1 it is drawn with real curves.
    CHECK(bySize(250) == "M 0 0 L 0 8 L 4 8 L 4 0 L 0 0");
    CHECK(bySize(100) == "M 0 0 L 0 20 L 10 20 L 11 10 L 10 0 L 0 0");
    CHECK(bySize(1) == "M 0 0 L 0 2000 L 1000 2000 Q 1100 1505 1100 1000 Q 1100 495 1000 0 L 0 0");

    // Without fraction bits the matrix entries are whole numbers. The new x is m[0] * x + m[2] * y
    // and the new y is m[1] * x + m[3] * y, so {0, 1, -1, 0} takes (600, 900) to (-900, 600).
    // Where the determinant is 0, as in {1, 1, 1, 1}, the request fails with 608.
    const auto turned = [&](std::array<std::int32_t, 4> matrix) {
        FzenFontRequest request = requestOf();
        request.matrixFractionBits = 0;
        std::ranges::copy(matrix, request.matrix);
        return engine.path(request, 4);
    };
    CHECK(turned({0, 1, -1, 0}) == "M 0 0 L -9 6 L 3 17 L 0 0");
    CHECK(turned({1, 0, 1, 1}) == "M 0 0 L 15 9 L 14 -3 L 0 0");
    CHECK(turned({1, 1, 1, 1}) == "608");
    // Set in the font object that the requests above left behind. With 7 the point (x, y) lands on
    // (y, -x), without a matrix in the request.
    engine.context.font->own->hints.symmetry = 7;
    CHECK(engine.path(requestOf(), 4) == "M 0 0 L 9 -6 L -3 -17 L 0 0");
    CHECK(engine.path(requestOf(0.4, fzenKindBitmap), 4) == "603");
}

TEST_CASE("a directory font's circle stays round as lines and as cubic curves") {
    DirectoryEngine engine(directoryOf({sampleFont()}));
    for (const std::uint16_t kind : {fzenKindPolyline, fzenKindCubic}) {
        FzenChar* character;
        REQUIRE(engine.get(requestOf(4, kind), 3, character) == fzenOk);
        const FzenPoint* p = character->points();
        const bool cubic = kind == fzenKindCubic;
        CHECK(character->segmentCount - 1 == (cubic ? 4 : 128));
        // Segment 0 is only the start point, so the loop begins at 1 and p stands on the end of
        // the previous segment. A cubic adds three points and a line one.
        for (std::uint32_t i = 1; i < character->segmentCount; ++i, p += cubic ? 3 : 1) {
            const auto middle = [&](auto axis) {
                // The point halfway along the segment, where a flattened or badly fitted curve
                // would stray furthest. For a cubic it is (p0 + 3 p1 + 3 p2 + p3) / 8. The radius
                // has to be 1200 / 4 = 300 pixels.
                return cubic ? (p[0].*axis + 3 * (p[1].*axis + p[2].*axis) + p[3].*axis) / 8.0
                             : (p[0].*axis + p[1].*axis) / 2.0;
            };
            const double radius = std::ldexp(
                std::hypot(middle(&FzenPoint::x), middle(&FzenPoint::y)), character->unitExponent);
            CHECK(std::fabs(radius - 300) < 0.8);
        }
    }
}

TEST_CASE("bitmaps of a directory font") {
    DirectoryEngine engine(directoryOf({sampleFont()}));
    // At 200 units a pixel the hole runs from 1.5 to 3.5 across, so both its sides pass through
    // pixel centres. Only one of the two columns on the edges stays clear, which leaves columns 2
    // and 3 open.
    CHECK(engine.drawn(requestOf(200, fzenKindBitmap), 1) ==
          "#####./"
          "#####./"
          "##..#./"
          "##..#./"
          "##..#./"
          "##..#./"
          "##..#./"
          "#####./"
          "#####./"
          "#####./");
    CHECK(engine.drawn(requestOf(140, fzenKindBitmap), 3) ==
          "........##......../"
          ".....########...../"
          "...############.../"
          "..##############../"
          "..##############../"
          ".################./"
          ".################./"
          ".################./"
          "##################/"
          "##################/"
          ".################./"
          ".################./"
          ".################./"
          "..##############../"
          "..##############../"
          "...############.../"
          ".....########...../"
          "........##......../");
    // By the even-odd rule, too, parts that overlap are ink.
    CHECK(engine.drawn(requestOf(200, fzenKindBitmap), 11) ==
          "#######./"
          "#######./"
          "#####.#./"
          "#####.#./"
          "#####.#./"
          "#####.#./"
          "#####.#./"
          "#######./"
          "#######./"
          "#######./");
    FzenFontRequest bold = requestOf(200, fzenKindBitmap);
    // One pixel of extra weight at this size: the picture grows by a column and a row, and the
    // hole shrinks from two columns to one.
    bold.outlineParam = 373;  // 200 units
    CHECK(engine.drawn(bold, 1) ==
          "######./"
          "######./"
          "######./"
          "###.##./"
          "###.##./"
          "###.###/"
          "###.##./"
          "######./"
          "######./"
          "######./"
          "######./");
    FzenChar* character;
    engine.get(bold, 1, character);
    CHECK(character->escapement == 1200);

    FzenFontRequest request = requestOf(100, fzenKindBitmap);
    // fzenCharGet takes no request and works on the selected font, so the selection has to come
    // first.
    fzenFontSelect(engine.context, request);
    REQUIRE(fzenCharGet(engine.context, 1, character, 1600) == fzenOk);
    CHECK(character->originX == 3 * 16);
    // The letter is 2000 / 100 = 20 pixels high, and the origin counts sixteenths of a pixel.
    CHECK(character->originY == 20 * 16);
}

TEST_CASE("hints of a directory font") {
    constexpr std::uint8_t thicken = 1, plain = 2, mayVanish = 4, stem = 8, minimum = 16;
    // The left edge lands at 1 in all cases, so a right edge of "3" means a stem two pixels wide
    // and "1" one that has vanished. The listed point must stay halfway: for "2.5" it is (1 + 2.5)
    // / 2 = 1.75.
    const struct {
        int width;
        std::uint8_t flags;
        const char* right;
        const char* middle;
        std::int16_t standardStem = FzenOwnHints::noStem;
    } cases[] = {
        {160, stem | plain, "3", "2"},
        {130, stem | plain, "2", "1.5"},
        {130, stem | plain, "3", "2", 160},
        {130, stem | thicken, "3", "2"},
        {30, stem | plain, "2", "1.5"},
        {30, stem | plain | mayVanish, "1", "1"},
        {130, stem | plain | minimum, "1", "1"},
        {150, plain, "2.5", "1.75"},
        {175, thicken, "3", "2"},
    };
    for (const auto& c : cases) {
        for (const bool compressed : {false, true}) {
            CAPTURE(&c - cases);
            DirectoryFont font;
            font.glyphs = {{1, hintedBar(c.width, c.flags, compressed)}};
            DirectoryEngine engine(directoryOf({font}));
            FzenFontRequest request = requestOf();
            request.scaleX = 0x14000;
            // The font lacks code 99. The request is made only to get a font object, whose hints
            // can then be changed before the bar itself is asked for.
            engine.path(request, 99);
            engine.context.font->own->hints.snapThreshold = 50;
            engine.context.font->own->hints.xStems.usual = c.standardStem;
            const std::string right = c.right;
            CHECK(engine.path(request, 1) ==
                  "M 1 0 L 1 20 L " + right + " 20 L " + right + " 0 L " + c.middle + " 0 L 1 0");
        }
    }
}

TEST_CASE("zones and slant of a directory font") {
    // Two roots on each axis: one a little below the baseline, one a little above 19.4 pixels.
    DirectoryFont font;
    // Neither group has pairs, so each point is placed by itself and not by its distance from
    // another.
    const HintGroup roots{{0, 1}, {0, 0}, {}, {}, {}, {}};
    font.glyphs = {{1, compactForm({{{0, -10, both}, {440, 1960, both}}}, {roots, roots})}};
    const auto pathWith = [&](auto change) {
        DirectoryEngine engine(directoryOf({font}));
        engine.path(requestOf(), 99);
        change(engine.context.font->own->hints);
        return engine.path(requestOf(), 1);
    };
    // Zones are given in stored coordinates, where the baseline is at 5380. The upper point, at
    // 1960, lies above the zone's end at 1940 and is drawn with it at 19, whereas by itself 19.6
    // would round to 20.
    const auto zone = [](FzenOwnHints& hints) { hints.zones[0] = {5380, 5380 + 1940}; };
    CHECK(pathWith([](FzenOwnHints&) {}) == "M 0 0 L 4 20 L 0 0");
    CHECK(pathWith(zone) == "M 0 0 L 4 19 L 0 0");
    CHECK(pathWith([](FzenOwnHints& hints) { hints.baseline = 200; }) == "M 0 2 L 4 22 L 0 2");
    CHECK(pathWith([](FzenOwnHints& hints) { hints.slant = 8192; }) == "M 0 0 L 5 20 L 0 0");
}

TEST_CASE("glyphs beyond the limits of directory fonts") {
    // The first group names point 5, which the letter does not have; the second has a pair that
    // claims two listed points where only one follows.
    const HintGroup beyond{{5}, {0}, {}, {}, {}, {}}, overrun{{}, {}, {0}, {0}, {2}, {0}};
    const Corners skeleton(96, {0, 0, both});
    // Each limit is tried at its last good value and one beyond it: 64 contours and 65, 96
    // skeleton points and 97. A contour of 1799 straight corners is charged 4 + 1800 + 4 * 1799 =
    // 9000 bytes of room, one of 1800 corners 9004. The glyphs that fit only have to give a path,
    // hence the bare "M".
    const std::pair<FontBytes, std::string> cases[] = {
        {compressedForm(std::vector<Corners>(64, letter[1])), "M"},
        {compressedForm(std::vector<Corners>(65, letter[1])), "906"},
        {compactForm({Corners(1799, {0, 0})}), "M"},
        {compactForm({Corners(1800, {0, 0})}), "703"},
        {compactForm({skeleton}, {{}, {}}), "M"},
        {compactForm({skeleton, {{0, 0, both}}}, {{}, {}}), "610"},
        {compactForm(letter, {beyond, {}}), "611"},
        {compactForm({skeleton}, {{}, overrun}), "612"},
    };
    for (const auto& [glyph, expected] : cases) {
        DirectoryFont font;
        font.glyphs[1] = glyph;
        CHECK(
            DirectoryEngine(directoryOf({font})).path(requestOf(), 1).substr(0, expected.size()) ==
            expected);
    }
}

TEST_CASE("a glyph of another level comes from the companion font") {
    DirectoryFont companion;
    companion.number = -7;
    // Code 7 is stored with level 2, which the decoder does not draw, so the glyph is looked up in
    // font -7. Without that font the result is 65, and with an empty one 702.
    CHECK(DirectoryEngine(directoryOf({sampleFont()})).path(requestOf(), 7) == "65");
    CHECK(DirectoryEngine(directoryOf({sampleFont(), companion})).path(requestOf(), 7) == "702");
    // Code 1 is there as well, so that its failure below comes from the mapping of codes and not
    // from a missing glyph.
    companion.glyphs[1] = companion.glyphs[7] = compressedForm(letter);
    DirectoryEngine engine(directoryOf({sampleFont(), companion}));
    CHECK(engine.path(requestOf(), 7) == letterPath);

    // For a header without a symbol set a few codes are known.
    engine.context.selected.typeBits |= fzenTypeHeader;
    engine.context.selected.symbolSet = fzenSymbolSetNone;
    FzenOwnBytes data;
    CHECK(fzenOwnGlyphFind(engine.context, 86, data) == fzenOk);
    CHECK(fzenOwnGlyphFind(engine.context, 1, data) == fzenErrorNotFound);
}

TEST_CASE("symbol sets and spaces of directory fonts") {
    DirectoryEngine engine(directoryOf({sampleFont()}));
    // The entries belong to codes 1 to 6 in order. The first leads to a drawn glyph, the next four
    // are spaces with widths of their own, and 500 is not in the font. Code 7 lies past the end of
    // the table. The context keeps just the pointer, so the table must outlive the requests.
    const FontBytes table = symbolTable({2, 812, 1751, 813, 1753, 500});
    engine.context.symbolSetTables[0] = table.data();
    FzenFontRequest request = requestOf();
    request.symbolSet = 0x55;
    CHECK(engine.path(request, 1) == letterPath);
    for (const auto& [code, width] : {std::pair{2, 63}, {3, 60}, {4, 61}, {5, 62}}) {
        FzenChar* character;
        REQUIRE(engine.get(request, code, character) == fzenErrorBlank);
        CHECK(character->escapement == width);
    }
    CHECK(engine.path(request, 6) == "69");
    CHECK(engine.path(request, 7) == "65535");
    request.fontNumber = 8;
    CHECK(engine.path(request, 1) == "65");
}

TEST_CASE("a directory has whole groups of special fonts") {
    const FzenOwnFontSet set{
        {21, 22, 23}, {31, 32, 33}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, {}};
    // Flags follow from the number: above 30 it is 32, above 20 it is 16, otherwise 0. This puts
    // each font in the group of the set that has its number.
    const auto entered = [&](std::initializer_list<int> numbers) {
        std::vector<DirectoryFont> fonts;
        for (const int number : numbers)
            fonts.push_back({number, number > 30 ? 32 : number > 20 ? 16 : 0, {}});
        return DirectoryEngine(directoryOf(fonts), &set).entered;
    };
    // 9, 10 and 15 are a complete selection of the listed fonts, and 16 is in no group, so it may
    // be there without others. With 14 in place of 15 the selection is not complete.
    CHECK(entered({9, 10, 15, 16, 21, 22, 23, 31, 32, 33}) == fzenOk);
    CHECK(entered({21, 22}) == fzenOwnErrorDirectory);
    CHECK(entered({31}) == fzenOwnErrorDirectory);
    CHECK(entered({9, 10, 14}) == fzenOwnErrorDirectory);
    CHECK(entered({9, 10}) == fzenOwnErrorFontCount);
}

TEST_CASE("damaged font directories") {
    const FontFile whole = directoryOf({sampleFont()});
    // The constant seed makes each run damage the same bytes, so a failure can be repeated.
    std::mt19937 random(1);
    int drawn = 0;
    for (int round = 0; round < 3000; ++round) {
        DirectoryEngine engine(damaged(whole, random));
        FzenFontRequest request = requestOf();
        // Every fourth round is bold and every third asks for contour sense. As 4 and 3 share no
        // divisor, twelve rounds go through all the combinations.
        request.outlineParam = round % 4 ? 0 : 500;
        request.flags = round % 3 ? 0u : fzenFlagContourSense;
        drawn += drawAtRandom(engine, request, 14, random);
        engine.release();
        // Whatever the damage broke off halfway, nothing may be left allocated after the release.
        REQUIRE(engine.isEmpty());
    }
    // Makes sure that many characters still get drawn. Otherwise the test would also pass if
    // nearly every damaged directory were turned away on entry.
    CHECK(drawn > 5000);
}
