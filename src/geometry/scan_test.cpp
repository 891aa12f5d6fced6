/*
 * Checks which pixels a shape covers when it is filled or drawn with a thin pen. There are two
 * ways to a picture: run lists, which scanned unpacks, and the bits of a mask, which filled and
 * drawnThin read back. The pictures are held against those of an SVG renderer, against each other,
 * or against fixed counts and texts. The later cases bound the cost as well: the sorting of edges,
 * the work charged for a band and the memory for bounds. Contexts are local to each case, so the
 * cases can run in any order.
 */
#include <doctest/doctest.h>

#include <cmath>
#include <random>

#include "geometry/test_shapes.h"

TEST_CASE("filled paths cover what another renderer covers") {
    constexpr int size = 300;
    const struct {
        std::u16string_view data;
        const char* rule;
    } cases[] = {
        {u"M 20,20 L 280,40 150,280 30,150 Z", "nonzero"},
        {u"F 1 M 150,10 L 240,280 10,110 290,110 60,280 Z", "nonzero"},
        {u"M 150,10 L 240,280 10,110 290,110 60,280", "evenodd"},
        {u"M 10,150 C 10,-60 290,360 290,150 S 150,200 10,150 Z", "evenodd"},
        {u"M 20,200 Q 150,-150 280,200 L 150,290 Z", "evenodd"},
        {u"M 60,150 A 120,60 30 1 1 200,250 A 40,40 0 0 0 60,150 Z", "evenodd"},
        {u"M 100,100 A 5,9 20 0 1 200,200 Z", "evenodd"},  // radii too small
        {u"M -400,150 A 450,450 0 0 0 400,-200 L 500,400 Z", "evenodd"},
    };
    for (const auto& c : cases) {
        std::string svg(c.data.begin(), c.data.end());
        // SVG has no F command, so "F 1" is cut off and the rule goes into the fill-rule attribute
        // instead. The first case has no such prefix and may still say nonzero: its outline is
        // convex, where both rules give the same picture.
        if (svg[0] == 'F')
            svg.erase(0, 3);
        const Pixels other = drawnBySvg(
            "<path fill-rule='" + std::string(c.rule) + "' d='" + svg + "'/>", size, size);
        // drawnBySvg returns a blank picture when its command fails, so stop here rather than
        // blame the shape.
        REQUIRE(other.count() > 0);
        const auto shape = parseShape(c.data);
        FlattenContext context;
        context.visibleArea = {0, 0, size, size};
        shape->generatePath(context, nullptr, {});
        INFO(svg);
        CHECK(differing(scanned(*shape, size, size), other) == 0);
        CHECK(differing(filled(*shape, size, size), other) == 0);
    }
}

TEST_CASE("half pixels: run lists round columns, masks cut them off") {
    // In a run list the edges at 0.5 and 2.5 round to 1 and 3, which covers columns 1 and 2; in a
    // mask they are cut to 0 and 2, which covers columns 0 and 1. Rows go by their centres both
    // ways: the top edge on the centre of row 0 leaves that row out, the bottom edge on the centre
    // of row 2 takes it in.
    const auto square = parseShape(u"M 0.5,0.5 L 2.5,0.5 2.5,2.5 0.5,2.5 0.5,0.4 Z");
    CHECK(scanned(*square, 4, 3).text() == "....\n.##.\n.##.\n");
    CHECK(filled(*square, 4, 3).text() == "....\n##..\n##..\n");
}

TEST_CASE("triangles that share edges cover every pixel once, in any band") {
    constexpr int size = 200;
    std::mt19937 random(7);
    std::uniform_real_distribution<float> place(0, size);
    int wrong = 0;
    for (int round = 0; round < 50; ++round) {
        const cmnVec2 middle{place(random), place(random)};
        const cmnVec2 corners[] = {{0, 0}, {size, 0}, {size, size}, {0, size}, {0, 0}};
        std::vector<int> covered(size * size);
        // The four triangles join the sides of the square to one inner point, so together they
        // tile it. A pixel on a shared edge must go to exactly one of them, else its count is 0 or
        // 2.
        for (int i = 0; i < 4; ++i) {
            xamlShape triangle;
            triangle.figures = {{xamlFigureFilled, 0, 1}};
            triangle.segments = {{xamlSegmentLine, 0, 0, 3, 0}};
            triangle.points = {corners[i], corners[i + 1], middle};
            const xamlGeometry geometry(triangle);
            // The cut moves down a row each round, from 1 to 50, and stays between 1 and size - 1
            // so that neither band is empty.
            const int cut = 1 + round % (size - 1);
            const Pixels top = scanned(geometry, size, cut);
            const Pixels bottom = scanned(geometry, size, size - cut, 0, cut);
            // The bands lie one below the other, so their pixels follow each other in one index:
            // those past the end of the top band are in the bottom one.
            for (size_t k = 0; k < covered.size(); ++k)
                covered[k] += k < top.set.size() ? top.set[k] : bottom.set[k - top.set.size()];
        }
        for (const int times : covered)
            wrong += times != 1;
    }
    CHECK(wrong == 0);
}

TEST_CASE("run lists close each row at the width and keep the left limit") {
    TestScan context;
    const auto shape = parseShape(u"M 10,1 L 20,1 20,2 30,2 30,3 10,3 Z M 0,3 L 40,3 40,4 0,4 Z");
    // Columns count from the window's left side at 8, and nothing is covered before column 4. Row
    // 1 covers 10 to 20, which is 2 to 12 and becomes 4 to 12, so its runs are 4, 12 and the
    // closing 20. Row 3 reaches past both sides and gives 4, 20. Rows 0 and 4 are empty and hold
    // just the 20: 1 + 3 + 2 + 2 + 1 = 9 runs.
    CHECK(shape->scanConvert({8, 0, 28, 5}, context, 4) == 9);
    CHECK(context.rowEnds == ScanContext::Vector<uint32_t>{1, 4, 6, 8, 9});
    CHECK(context.runs == ScanContext::Vector<uint16_t>{20, 4, 12, 20, 4, 20, 4, 20, 20});
}

TEST_CASE("rectangles along the axes fill a mask without pixels") {
    CHECK(xamlGeometry().classify() == xamlFillClass::Nothing);
    CHECK(parseShape(u"M 0,0 L 9,0 9,9 0,9 0,0 Z")->classify() == xamlFillClass::Rect);
    CHECK(parseShape(u"M 0,0 L 9,0 9,9 1,9 Z")->classify() == xamlFillClass::Any);
    const xamlGeometry rect(cmnRect{2.4f, 1.5f, 20, 20});
    CHECK(rect.classify() == xamlFillClass::Rect);
    CHECK(rect.rectBounds() == cmnRectInt{2, 2, 20, 20});

    TestScan context;
    // No alloc here: the mask lies wholly inside the rectangle, so it can become black as a whole.
    pntBitmapFeral mask(maskFormat(), {4, 4, 12, 12});
    rect.fillMask(mask.rect(), context, mask);
    CHECK(mask.planes[0].isBlack());
    // What was there before stays when a shape misses the mask.
    xamlGeometry(cmnRect{50, 50, 60, 60}).fillMask(mask.rect(), context, mask);
    CHECK(mask.planes[0].isBlack());
}

TEST_CASE("masks from run lists, and none when nothing is covered") {
    TestScan context;
    const auto shape = parseShape(u"M 3,1 L 40,1 20,30 Z");
    const auto mask = shape->coverageMask({0, 0, 64, 32}, context);
    REQUIRE(mask);
    // The tip at y = 30 is too narrow for the last row. At 29.5 the triangle runs from about 19.7
    // to 20.3, both of which round to 20, so row 29 is empty and the bounds end at 29.
    CHECK(mask->contentBounds({0, 0, 64, 32}) == cmnRectInt{3, 1, 40, 29});
    CHECK(!shape->coverageMask({0, 40, 64, 50}, context));
    xamlPen_t pen;
    context.thinPen = &pen;
    CHECK(!shape->coverageMask({0, 0, 64, 32}, context));

    cmnErrorLog log;
    log.activate();
    // Runs are 16 bits wide and a row closes at the width, so 70000 columns can't be written down.
    CHECK_THROWS_AS(shape->scanConvert({0, 0, 70000, 32}, context), cmnException);
    CHECK(log.count() == 1);
}

TEST_CASE("extreme points draw nothing or what is in sight") {
    const float extremes[] = {NAN, INFINITY, -INFINITY, 3e38f, -3e38f, 1e9f, -1e9f};
    for (const float x : extremes) {
        for (const float y : extremes) {
            auto shape = parseShape(u"M 10,10 L 50,10 50,40 20,70 Z");
            shape->shape.points[2] = {x, y};
            const Pixels pixels = scanned(*shape, 64, 64);
            if (!std::isfinite(x) || !std::isfinite(y))
                CHECK(pixels.count() == 0);
            // Nothing is compared here; the call has to come to an end for these points too.
            filled(*shape, 64, 64);
        }
    }
    // All of a mask lies inside a huge shape.
    CHECK(filled(*parseShape(u"M -1e9,-1e9 L 1e9,-1e9 1e9,1e9 0,2e9 -1e9,1e9 Z"), 64, 64).count() ==
          64 * 64);
}

TEST_CASE("edges that all cross are sorted in reasonable time") {
    // A fan of lines through one point, which change places completely within a row.
    xamlShape fan;
    constexpr int count = 200000;
    // Even points lie on y = 0 and odd ones on y = 100, so all the edges are active in each row.
    // They meet near (500, 50), and between the centres of rows 49 and 50 their order is reversed.
    // A sort that moves edges one place at a time would need about 200000² / 2 = 2 × 10^10 steps.
    for (int i = 0; i < count; ++i) {
        const float x = static_cast<float>(i) * 0.005f;
        fan.points.push_back(i & 1 ? cmnVec2{1000 - x, 100} : cmnVec2{x, 0});
    }
    fan.figures = {{xamlFigureFilled, 0, 1}};
    fan.segments = {{xamlSegmentLine, 0, 0, count, 0}};
    CHECK(scanned(xamlGeometry(fan), 1000, 100).count() > 0);
}

TEST_CASE("a band costs what is near it, and shows what the whole shape does") {
    constexpr int height = 6000;
    const auto point = [](int x, int y) { return std::to_string(x) + "," + std::to_string(y); };
    std::string curve = "M 0,0 L ", scattered, inRow;
    for (int i = 0; i < height; ++i) {
        curve += point(i * 37 % 190, i) + " ";
        // 1117 has no factor in common with 6000, so each row gets one figure, but neighbours in
        // the list lie far apart: rows 0, 1117, 2234 and so on.
        scattered += "M " + point(i * 37 % 190, i * 1117 % height) + " l 9,4 -3,3 Z ";
        // Lines, open and closed dots.
        constexpr const char* small[] = {" l 9,4 -3,3 ", " l 2,2 ", " l 0,0 ", " l 0,0 Z "};
        inRow += "M " + point(i * 37 % 190, i) + small[i / 4 % 4];
    }
    xamlPen_t hairline, thin;
    hairline.deviceThickness = 1;
    thin.deviceThickness = 5;
    for (const std::string& data : {curve, scattered, inRow, "M -9,-9 V 9999 H 999 " + curve})
        for (const xamlPen_t* pen :
             std::initializer_list<const xamlPen_t*>{nullptr, &hairline, &thin})
            for (const float top : {0.0f, 64.0f, 1000.0f, height - 10.0f}) {
                cmnMatrix up;
                up.translate(0, -top);
                xamlGeometry bounded(*parseShape(std::u16string(data.begin(), data.end())));
                bounded.applyTransform(up);
                // Copied before localBounds is called, so that the copy lacks what that call
                // leaves behind in the shape. This is the only difference between the two.
                const xamlGeometry other(bounded);
                bounded.localBounds({}, cmnRectUnbounded);
                const auto draw = [&](const xamlGeometry& geometry, Pixels& pixels) {
                    cmnAllowance given = cmnAllowance::ofPage(0);
                    const int64_t before = given.work;
                    {
                        const cmnMeter meter(given);
                        pixels =
                            pen ? drawnThin(geometry, 200, 10, *pen) : filled(geometry, 200, 10);
                    }
                    return before - given.work;
                };
                Pixels near(0, 0), all(0, 0);
                CAPTURE(top);
                // The band has 10 of about 6000 rows, so with bounds known the work must fall
                // below half, while the picture stays the same.
                CHECK(draw(bounded, near) < draw(other, all) / 2);
                CHECK(near == all);
                CHECK(near.count() > 0);
            }
}

TEST_CASE("small figures take little memory beside their points") {
    std::string data;
    for (int i = 0; i < 20'000; ++i)
        data += "M 9," + std::to_string(i * 1117 % 6000) + " l 9,4 ";
    const auto shape = parseShape(std::u16string(data.begin(), data.end()));
    cmnAllowance given = cmnAllowance::ofMadePage();
    // Room for half of what the shape itself takes. These figures have two points each, so a large
    // record per figure would not fit.
    given.memory = static_cast<int64_t>(shape->shape.bytes() / 2);
    const cmnMeter meter(given);
    CHECK_NOTHROW(shape->localBounds({}, cmnRectUnbounded));
}
