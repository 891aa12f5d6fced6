/*
 * Checks the outlines that xamlStrokeOutline makes, by filling them and looking at the pixels. The
 * path of most cases is strokeOf, which parses, flattens and outlines a shape, then stroked, which
 * scans the result into a picture. Some cases call xamlStrokeOutline themselves, because they
 * first change the flags or points of the parsed shape. The pictures are compared with an SVG
 * renderer, with areas that can be worked out from the pen, or with the stroke of a simpler path.
 */
#include "geometry/stroke.h"

#include <doctest/doctest.h>

#include "geometry/test_shapes.h"

namespace {

constexpr int size = 240;

cmnRef<xamlGeometry> strokeOf(std::u16string_view data, const xamlPen_t& pen) {
    FlattenContext context;
    context.visibleArea = {0, 0, size, size};
    cmnRef<xamlGeometry> shape = parseShape(data);
    shape->generatePath(context, &pen, {});
    // Source and target are the same geometry, and a stroke that covers nothing leaves it
    // unchanged. Without the clear the path itself would then be filled and counted as a stroke.
    if (!xamlStrokeOutline(*shape, pen, 1, context, *shape))
        shape->shape.clear();
    return shape;
}

Pixels stroked(std::u16string_view data, const xamlPen_t& pen) {
    return scanned(*strokeOf(data, pen), size, size);
}

// The covered part of a row, in pixels.
int coveredInRow(const Pixels& pixels, int row) {
    int sum = 0;
    for (int x = 0; x < pixels.width; ++x)
        sum += pixels.at(x, row);
    return sum;
}

}  // namespace

TEST_CASE("strokes cover what another renderer covers") {
    constexpr std::u16string_view shapes[] = {
        u"M 40,60 L 200,50 60,120 190,190 40,180 Z",  // sharp and blunt corners
        u"M 40,60 L 200,50 60,120 190,190 40,180",
        u"M 30,120 C 60,-60 120,300 210,60",
        u"M 120,135 A 20,20 0 1 1 120,100 L 200,40",                  // hardly wider than the pen
        u"M 40,40 L 42,41 44,43 45,46 45,50 44,54 100,190 200,80 Z",  // with lines shorter than it
    };
    // The order matters: a style's index into these names is also cast to xamlCap and xamlJoin
    // below.
    constexpr const char* caps[] = {"butt", "round", "square"};
    constexpr const char* joins[] = {"miter", "bevel", "round"};
    const struct {
        float thickness;
        xamlPen_t::Dashes dashes;
        float offset;
    } pens[] = {{3, {}, 0}, {30, {}, 0}, {6, {4, 3, 1, 3}, 2.5f}, {10, {7, 3}, -2}};
    for (const auto& given : pens) {
        xamlPen_t pen;
        pen.thickness = given.thickness;
        pen.miterLimit = 100;
        pen.dashOffset = given.offset;
        pen.dashes = given.dashes;
        std::string dashes;
        // The pen's dashes and offset are multiples of its thickness, SVG's are plain lengths. For
        // the pen of 6 the dashes 4 3 1 3 become 24 18 6 18, and the offset 2.5 becomes 15.
        for (const float dash : given.dashes)
            dashes += std::to_string(dash * given.thickness) + " ";
        // One picture of all shapes, from top to bottom, in all styles.
        std::string svg = "<g fill='none' stroke='black' stroke-miterlimit='100' stroke-width='" +
                          std::to_string(pen.thickness) + "' stroke-dasharray='" + dashes +
                          "' stroke-dashoffset='" + std::to_string(pen.dashOffset * pen.thickness) +
                          "'>";
        // Styles go across and shapes down, in cells of 240, so the renderer runs once per pen.
        // Each cell is an svg element of its own, which cuts off miters that would reach into the
        // next cell.
        for (int style = 0; style < 3; ++style)
            for (size_t i = 0; i < std::size(shapes); ++i)
                svg += "<svg width='240' height='240' x='" + std::to_string(style * size) +
                       "' y='" + std::to_string(i * size) + "'><path stroke-linecap='" +
                       caps[style] + "' stroke-linejoin='" + joins[style] + "' d='" +
                       std::string(shapes[i].begin(), shapes[i].end()) + "'/></svg>";
        const Pixels all = drawnBySvg(svg + "</g>", 3 * size, int(std::size(shapes)) * size);
        for (int style = 0; style < 3; ++style) {
            pen.startCap = pen.endCap = pen.dashCap = static_cast<xamlCap>(style);
            pen.lineJoin = static_cast<xamlJoin>(style);
            for (size_t i = 0; i < std::size(shapes); ++i) {
                const Pixels other = all.part(style * size, int(i) * size, size, size);
                CAPTURE(i);
                CAPTURE(style);
                CAPTURE(pen.thickness);
                REQUIRE(other.count() > 0);
                CHECK(differing(stroked(shapes[i], pen), other) == 0);
            }
        }
    }
}

TEST_CASE("strokes of straight lines are exact") {
    xamlPen_t pen;
    pen.thickness = 4;
    // The outer rectangle is 44 by 34 and the hole 36 by 26: 1496 - 936 = 560.
    CHECK(stroked(u"M 10,10 L 50,10 50,40 10,40 Z", pen).count() == 560);
    pen.dashes = {2, 2};
    // Dashes and gaps are 8 long. Six whole dashes and the 4 units from 96 to 100 make 52, times 4
    // is 208.
    CHECK(stroked(u"M 0,10 L 100,10", pen).count() == 208);
    pen.nib = {1, 0, 0, 3, 0, 0};  // three times as high
    CHECK(stroked(u"M 0,10 L 100,10", pen).count() == 3 * 208);
    // Along y the nib stretches the dashes instead of the width: 24 on and 24 off give 24 + 24 + 4
    // = 52 again.
    CHECK(stroked(u"M 10,0 L 10,100", pen).count() == 208);
    pen.nib = {};
    pen.dashes = {0, 2};
    // Dashes without length have nothing to show under flat caps; under square caps, below, each
    // becomes a 4 by 4 square. The line is 96 long, so there are 96 / 8 + 1 = 13 of them.
    CHECK(stroked(u"M 0,10 L 100,10", pen).count() == 0);
    pen.dashCap = pen.startCap = pen.endCap = xamlCapSquare;
    CHECK(stroked(u"M 4,10 L 100,10", pen).count() ==
          13 * 16);  // a square every 8 units, both ends too
}

TEST_CASE("a pen thicker than a small closed figure leaves no hole") {
    xamlPen_t pen;
    pen.thickness = 96;
    pen.lineJoin = xamlJoinRound;
    // Half the thickness is 48, but the middle of the first square is just 30 from its sides. The
    // inner side of the stroke is thus pushed past the middle and out across the figure, and must
    // not take anything away from the filled area.
    for (const std::u16string_view data :
         {u"M 90,90 h 60 v 60 h -60 z", u"M 120,80 L 160,120 120,160 80,120 z",
          u"M 90,120 a 30,30 0 0 1 60,0 a 30,30 0 0 1 -60,0 z",
          u"M 90,120 c 0,-40 60,-40 60,0 c 0,40 -60,40 -60,0 z"})
        CHECK(stroked(data, pen).part(70, 70, 100, 100).count() == 100 * 100);
}

TEST_CASE("long miters are cut at the limit") {
    xamlPen_t pen;
    pen.thickness = 10;
    pen.miterLimit = 4;
    // From the corner at 100 the cut stands 4 half thicknesses away.
    const Pixels sharp = stroked(u"M 20,50 L 100,52 20,54", pen);
    // 4 × 5 = 20 puts the cut at x = 120, between the two pixels looked at.
    CHECK(sharp.at(118, 52) == 1);
    CHECK(sharp.at(121, 52) == 0);
    // A line that turns straight back has no miter point at all, so it is simply lengthened by
    // those 20.
    CHECK(stroked(u"M 20,50 L 100,50 20,50", pen) == stroked(u"M 20,50 L 120,50", pen));
    // A corner that is given twice has a limit of 1.
    const Pixels twice = stroked(u"M 20,50 L 100,52 100,52 20,54", pen);
    // With a limit of 1 the cut is at 105.
    CHECK(twice.at(103, 52) == 1);
    CHECK(twice.at(106, 52) == 0);

    // The point where a figure begins may be given as often as one likes.
    const std::u16string_view frames[] = {u"M 20,20 L 20,20 60,20 60,40 20,40 Z",
                                          u"M 20,20 L 60,20 60,40 20,40 20,20 20,20 Z",
                                          u"M 20,20 L 20,20 20,20 60,20 60,40 20,40 20,20 Z"};
    for (const auto& dashes : {xamlPen_t::Dashes{}, {3, 0.5f}}) {
        pen.dashes = dashes;
        const Pixels frame = stroked(u"M 20,20 L 60,20 60,40 20,40 Z", pen);
        for (const std::u16string_view data : frames)
            CHECK(stroked(data, pen) == frame);
    }
}

TEST_CASE("lines without length, breaks and caps") {
    xamlPen_t pen;
    pen.thickness = 20;
    // About π × 10² = 314 pixels.
    const int disc = stroked(u"M 50,50 L 50,50 Z", pen).count();  // round whatever the caps
    CHECK(disc > 280);
    CHECK(disc < 320);
    CHECK(stroked(u"M 50,50 L 50,50", pen).count() == 0);
    pen.startCap = pen.endCap = xamlCapSquare;
    CHECK(stroked(u"M 50,50 L 50,50", pen).count() == 400);
    pen.endCap = xamlCapTriangle;
    const Pixels arrow = stroked(u"M 50,50 L 90,50", pen);
    CHECK(coveredInRow(arrow, 50) == 60);
    // The centre of row 41 is 8.5 away from the line, so the triangle is 1.5 long there. The row
    // is covered from 40 to 91.5, which rounds up to 92.
    CHECK(coveredInRow(arrow, 41) == 51 + 1);

    // The second of three lines is not stroked: flat ends there.
    cmnRef<xamlGeometry> shape = parseShape(u"M 20,50 L 60,50 100,50 140,50");
    // Each segment begins with the point that the one before ended with, hence the first points 0,
    // 1 and 2 with two points each.
    shape->shape.segments = {{xamlSegmentLine, xamlSegmentStroked, 0, 2, 0},
                             {xamlSegmentLine, 0, 1, 2, 0},
                             {xamlSegmentLine, xamlSegmentStroked, 2, 2, 0}};
    shape->shape.figures[0].segmentCount = 3;
    pen.endCap = xamlCapSquare;
    FlattenContext context;
    REQUIRE(xamlStrokeOutline(*shape, pen, 1, context, *shape));
    const Pixels broken = scanned(*shape, size, size);
    // Square caps at the outer ends give 10 to 60 and 100 to 150.
    CHECK(coveredInRow(broken, 50) == 100);
    CHECK(broken.at(59, 50) == 1);
    CHECK(broken.at(60, 50) == 0);

    // The line that closes a figure is stroked, also when no other is.
    shape = parseShape(u"M 20,50 L 100,50 100,90 20,90 Z");
    shape->shape.segments[0].flags = 0;
    REQUIRE(xamlStrokeOutline(*shape, pen, 1, context, *shape));
    // The closing line runs from (20, 90) to (20, 50). It is 40 long and 20 wide, without the
    // pen's caps, as a closed figure has no ends.
    CHECK(scanned(*shape, size, size).count() == 20 * 40);
}

TEST_CASE("dash patterns that can't be drawn give a solid stroke, soon") {
    xamlPen_t solid;
    solid.thickness = 4;
    const std::u16string_view line = u"M 10,50 L 200,50";
    const Pixels whole = stroked(line, solid);
    // Sums of zero, a negative entry, and sizes out of proportion: 1e-7 would mean over 200
    // million dashes on this line, and 1e38 times the thickness of 4 is more than a float can
    // hold.
    const xamlPen_t::Dashes patterns[] = {{0, 0}, {1, -1}, {3, -1}, {1e-7f, 1e-7f}, {1e38f, 1e38f}};
    for (const auto& pattern : patterns) {
        xamlPen_t pen = solid;
        pen.dashes = pattern;
        CHECK(stroked(line, pen) == whole);
    }
    xamlPen_t pen = solid;
    pen.dashes = {0.5f, 0.5f};
    pen.dashOffset = 1e30f;
    const int covered = stroked(line, pen).count();
    // Half the line should be dashes. The bounds are wide because the phase is not fixed here,
    // only that so large an offset still leaves dashes and gaps.
    CHECK(covered > whole.count() * 4 / 10);
    CHECK(covered < whole.count() * 6 / 10);

    // Where single precision has no room for the dashes.
    cmnRef<xamlGeometry> shape = parseShape(u"M 100000000,0 L 100001000,0");
    pen.dashOffset = 0;
    FlattenContext context;
    REQUIRE(xamlStrokeOutline(*shape, pen, 1, context, *shape));
    CHECK(shape->shape.figures.size() == 1);
}

TEST_CASE("extreme pens and points end and stay away from the rest of the shape") {
    xamlPen_t pen;
    for (const float thickness : {1e-30f, 1e38f, INFINITY, NAN, -1.0f, 0.0f}) {
        pen.thickness = thickness;
        pen.lineJoin = xamlJoinRound;
        // No picture is expected from these pens; the calls just have to return.
        stroked(u"M 10,10 L 50,10 50,40 Z", pen);
        pen.miterLimit = INFINITY;
        pen.lineJoin = xamlJoinMiter;
        stroked(u"M 10,10 L 50,10 10,10 Z", pen);
    }
    pen.thickness = 4;
    cmnRef<xamlGeometry> shape = parseShape(u"M 10,10 L 50,10 M 10,20 L 20,20 M 10,30 L 50,30");
    // This is the end of the second line. That figure is left out, and the other two cover 2 × 40
    // × 4 = 320.
    shape->shape.points[3].x = NAN;
    FlattenContext context;
    REQUIRE(xamlStrokeOutline(*shape, pen, 1, context, *shape));
    CHECK(scanned(*shape, size, size).count() == 320);
}
