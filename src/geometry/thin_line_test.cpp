
/*
 * Draws short paths with a pen of a given thickness and checks the covered pixels, as pictures
 * with # for a covered pixel or as counts. Thickness 1 on square pixels goes through drawHairline,
 * while greater thicknesses and unequal resolutions go through drawWide. Some cases therefore loop
 * over two thicknesses, and a change to one routine needs the other's cases as well.
 */
#include <doctest/doctest.h>

#include "geometry/test_shapes.h"

namespace {

Pixels thin(std::u16string_view data, uint32_t thickness, int width, int height,
            uint32_t xRes = 96) {
    xamlPen_t pen;
    pen.deviceThickness = thickness;
    return drawnThin(*parseShape(data), width, height, pen, xRes);
}

}  // namespace

TEST_CASE("hairlines hold both end pixels and step evenly") {
    CHECK(thin(u"M 0.4,0.4 L 0.4,3.6", 1, 2, 6).text() == "#.\n#.\n#.\n#.\n#.\n..\n");
    const std::string flat = "##.........\n..####.....\n......###..\n.........##\n";
    // Row i ends (2 i + 1) * 10 / 6 pixels from the start, rounded down: 1, 5 and 8; the last row
    // ends at 10.
    CHECK(thin(u"M 0,0 L 10,3", 1, 11, 4).text() == flat);
    CHECK(thin(u"M 10,3 L 0,0", 1, 11, 4).text() == flat);
    CHECK(thin(u"M 4,0 L 0,2", 1, 5, 3).text() == "...##\n.##..\n#....\n");
    CHECK(thin(u"M 0,0 L 3,3", 1, 4, 4).text() == "#...\n.#..\n..#.\n...#\n");
    // Row i lies (4 i + 3) / 8 columns from the start: 0, 0, 1, 1, 2. Rows 1 and 3 are ties and
    // stay nearer to the upper end.
    CHECK(thin(u"M 2,0 L 0,4", 1, 3, 5).text() == "..#\n..#\n.#.\n.#.\n#..\n");
}

TEST_CASE("only stroked lines are drawn, the closing one of closed figures only") {
    CHECK(thin(u"M 0,0 L 3,0 3,3", 1, 4, 4).text() == "####\n...#\n...#\n...#\n");
    CHECK(thin(u"M 0,0 L 3,0 3,3 Z", 1, 4, 4).text() == "####\n.#.#\n..##\n...#\n");
    CHECK(thin(u"M 0,0 L 3,0", 0, 4, 4).count() == 0);
}

TEST_CASE("a figure without length is a dot when it is closed or the pen has caps") {
    for (const uint32_t thickness : {1u, 3u}) {
        xamlPen_t pen;
        pen.deviceThickness = thickness;
        const auto covered = [&](std::u16string_view data) {
            return drawnThin(*parseShape(data), 20, 20, pen).count();
        };
        const int dot = static_cast<int>(thickness * thickness);
        CHECK(covered(u"M 9,9 L 9,9 9,9") == 0);
        CHECK(covered(u"M 9,9 L 9,9 Z") == dot);
        // A corner that is given twice is none.
        const int corner = covered(u"M 2,2 L 12,9 5,15");
        pen.endCap = xamlCapRound;
        CHECK(covered(u"M 9,9 L 9,9 9,9") == dot);
        CHECK(covered(u"M 2,2 L 2,2 12,9 12,9 5,15") == corner);
    }
}

TEST_CASE("wider lines and devices whose pixels are not square") {
    CHECK(thin(u"M 3,1 L 3,3", 2, 6, 5).text() == "..##..\n..##..\n..##..\n..##..\n......\n");
    CHECK(thin(u"M 1,3 L 3,3", 3, 5, 6).text() == ".....\n.....\n#####\n#####\n#####\n.....\n");
    // Unequal resolutions rule out drawHairline, and a pixel factor of 2 across makes thickness 1
    // two columns wide.
    CHECK(thin(u"M 3,1 L 3,3", 1, 6, 5, 192).text() == "......\n..##..\n..##..\n..##..\n......\n");
    // About as wide across the diagonal.
    const int covered = thin(u"M 20,20 L 180,180", 8, 200, 200).count();
    // halfRun gives 4 * 0.7071 * 2 = 5.66, so a full run is about 11.3 pixels long.
    CHECK(covered > 161 * 11);
    CHECK(covered < 161 * 13);
}

TEST_CASE("wide lines keep their width where they are nearly level, and in corners") {
    const Pixels line = thin(u"M 10,20 L 190,20.6", 6, 200, 40);
    // The slope is 300 columns a row: row 17 ends at column 160, where row 23 begins, so each
    // column has six of the seven rows.
    for (int x = 10; x < 190; ++x)
        REQUIRE(line.part(x, 0, 1, 40).count() == 6);
    CHECK(thin(u"M 10,10 H 40 V 30 H 10 Z", 6, 50, 40).count() == 36 * 26 - 24 * 14);
}

TEST_CASE("lines that come from far away cross the mask where they should, soon") {
    const auto near = thin(u"M -50,-20 L 150,60", 1, 100, 40);
    CHECK(near.count() == 99);
    CHECK(differing(thin(u"M -500000000,-200000000 L 500000000,200000000", 1, 100, 40), near) == 0);
    CHECK(differing(thin(u"M -5e8,-2e8 L 5e8,2e8", 3, 100, 40),
                    thin(u"M -50,-20 L 150,60", 3, 100, 40)) <= 2);
    // The first two sides lie wholly beside the mask. The box of the closing one spans it, but
    // 1e38 + 3e38 overflows a float, and collectLines drops lines whose sum is not finite.
    CHECK(thin(u"M -3e38,-3e38 L 3e38,-3e38 1e38,3e38 Z", 5, 100, 40).count() == 0);
}

TEST_CASE("a band gets the pixels that a line has in it, in a mask that is no wider") {
    const auto steep = parseShape(u"M 900,0 L 3,2999.6"), flat = parseShape(u"M 5.5,40 L 890,900");
    for (const uint32_t thickness : {1u, 4u}) {
        xamlPen_t pen;
        pen.deviceThickness = thickness;
        for (const xamlGeometry* line : {steep.get(), flat.get()})
            CHECK(drawnThin(*line, 1000, 3000, pen, 96, 9) == drawnThin(*line, 1000, 3000, pen));
        TestScan context;
        context.thinPen = &pen;
        // Ten rows of this line span about three columns. The reach and the start moved down to a
        // multiple of 32 add to that, yet stay below 64.
        const auto mask = steep->coverageMask({0, 1500, 1000, 1510}, context);
        REQUIRE(mask);
        CHECK(mask->width < 64);
        CHECK(!flat->coverageMask({0, 1500, 1000, 1510}, context));
    }
}
