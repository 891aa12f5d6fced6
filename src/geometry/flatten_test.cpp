/*
 * Flattens shapes parsed from path markup and checks what is left: how many points, which segments
 * and flags, and how close the lines stay to the curve. The curve cases set up a FlattenContext,
 * parse a string and call generatePath, with or without a pen. That call rewrites the shape in
 * place, so a case that compares two results parses the markup once for each.
 */
#include "geometry/flatten.h"

#include <doctest/doctest.h>

#include <cmath>

#include "geometry/test_shapes.h"

namespace {

// Page units are 96 to the inch, so 600 dots per inch give a scale of 6.25.
float scaleOf(uint32_t resolution) {
    return static_cast<float>(resolution) / 96;
}

// How far the middle of each line is from a circle.
float worstSag(const xamlShape& shape, cmnVec2 center, float radius) {
    float worst = 0;
    // A chord with both ends on the circle is farthest from it at its middle, so one check a line
    // is enough. With fewer than two points the result is 0.
    for (size_t i = 1; i < shape.points.size(); ++i) {
        const cmnVec2 middle = cmnVec2Midpoint(shape.points[i - 1], shape.points[i]);
        worst = std::max(worst, std::fabs(cmnVec2Distance(middle, center) - radius));
    }
    return worst;
}

}  // namespace

TEST_CASE("tolerance from granularity and resolution") {
    // Granularity, resolution and the expected tolerance. Granularity 0 still gives 1, and 150
    // gives the same as 100.
    const uint32_t cases[][3] = {{0, 600, 1},    {10, 600, 6},    {50, 600, 30},   {50, 50, 4},
                                 {95, 600, 300}, {100, 600, 600}, {150, 600, 600}, {10, 96, 1}};
    for (const auto& [granularity, resolution, tolerance] : cases)
        CHECK(xamlToleranceFromGranularity(granularity, resolution) == tolerance);
}

TEST_CASE("a circle of two arcs is round and closed") {
    FlattenContext context;
    context.xRes = context.yRes = 600;
    const float scale = scaleOf(600);
    context.deviceMatrix.set(scale, 0, 0, scale, 0, 0);
    const auto circle = parseShape(u"M 10,60 A 50,50 0 0 1 110,60 A 50,50 0 0 1 10,60");
    circle->generatePath(context, nullptr, {});
    REQUIRE(circle->shape.figures.size() == 1);
    CHECK(circle->shape.figures[0].flags == (xamlFigureClosed | xamlFigureFilled));
    CHECK(circle->shape.segments.size() == 2);
    CHECK(circle->featureBits() == 0);
    CHECK(worstSag(circle->shape, {60, 60}, 50) * scale < 0.3f);
    CHECK(circle->shape.points.size() < 150);

    // Scanning takes device pixels, so the points are scaled first. The radius becomes 50 * 6.25 =
    // 312.5 and the area pi * 312.5 * 312.5, about 306796; 920 is 0.3 percent of that.
    circle->applyTransform(context.deviceMatrix);
    const int covered = scanned(*circle, 750, 750).count();
    CHECK(std::abs(covered - 306796) < 920);
}

TEST_CASE("flattening follows the scale, and hidden parts are left coarse") {
    const std::u16string_view data = u"M 0,0 C 0,1000 1000,1000 1000,0 S 2000,-900 1900,0";
    const auto pointsAt = [&](float scale, cmnRect visible) {
        FlattenContext context;
        context.visibleArea = visible;
        const auto shape = parseShape(data);
        shape->generatePath(context, nullptr, {scale, 0, 0, scale, 0, 0});
        return shape->shape.points.size();
    };
    const size_t fine = pointsAt(10, cmnRectUnbounded);
    CHECK(pointsAt(0.1f, cmnRectUnbounded) * 4 < fine);
    CHECK(pointsAt(10, {0, 0, 300, 300}) * 3 < fine);
    // In device pixels the second curve dips to about y = -7125, so it leaves this area in part;
    // the count must still not drop.
    CHECK(pointsAt(10, {-1000, -1000, 21000, 21000}) == fine);
}

TEST_CASE("curves without a bend become lines") {
    // Turning back counts as a bend: the Q that runs out and back along one line keeps a third
    // point.
    const struct {
        std::u16string_view data;
        size_t points;
    } cases[] = {
        {u"M 0,0 C 0,0 10,10 10,10", 2}, {u"M 0,0 C 1,1 2,2 10,10", 2},
        {u"M 0,0 Q 5,5 10,10", 2},       {u"M 0,0 Q 10,0 0,0", 3},
        {u"M 0,0 A 0,5 0 0 0 50,50", 2}, {u"M 0,0 A 5,5 0 0 0 0,0", 2},
        {u"M 0,0 L 5,5 0,3", 3},
    };
    for (const auto& c : cases) {
        FlattenContext context;
        const auto shape = parseShape(c.data);
        shape->generatePath(context, nullptr, {});
        CHECK(shape->shape.points.size() == c.points);
    }
}

TEST_CASE("each curve becomes a segment, with its tangents when it is stroked") {
    const std::u16string_view data = u"M 0,0 L 10,0 C 10,50 60,50 60,0 60,-50 110,-50 110,0 Z";
    FlattenContext context;
    const auto plain = parseShape(data), stroked = parseShape(data);
    plain->generatePath(context, nullptr, {});
    xamlPen_t pen;
    pen.thickness = 10;
    stroked->generatePath(context, &pen, {});

    const auto& segments = stroked->shape.segments;
    REQUIRE(segments.size() == 3);
    CHECK(segments[1].flags == (xamlSegmentStroked | xamlLineFromBezier));
    CHECK(segments[2].firstPoint == segments[1].firstPoint + segments[1].pointCount - 1);
    CHECK(stroked->shape.points.size() == plain->shape.points.size() + 4);
    // The first line of a curve leaves along the curve's tangent.
    const cmnVec2* start = &stroked->shape.points[segments[1].firstPoint];
    CHECK(start[1].x == start[0].x);
    CHECK(start[1].y > start[0].y);
}

TEST_CASE("curves end where the numbers are too coarse to halve them") {
    // Near 1e7 neighbouring floats are 1 apart, so a midpoint can equal one of its ends and
    // halving gets no further. Near 1e38 sums and products overflow to infinity.
    const std::u16string_view hostile[] = {
        u"M 0,0 C 0,100 100,100 100,0",
        u"M 10000000,0 C 10000300,500 10000700,-500 10001000,0",
        u"M 10000000,0 A 300,300 0 1 1 10000001,10",
        u"M -1e38,-1e38 C 3e38,3e38 -3e38,3e38 1e38,-1e38",
        u"M -1e30,0 A 1e38,1e-30 45 1 1 1e30,0",
        u"M 0,0 A 1e-38,1e-38 0 0 1 3e38,3e38",
    };
    for (const auto data : hostile) {
        for (const cmnRect& visible : {cmnRect{0, 0, 5000, 5000}, cmnRectUnbounded}) {
            for (const float scale : {1.0f, 1e-20f, 1e20f}) {
                FlattenContext context;
                context.visibleArea = visible;
                const auto shape = parseShape(data);
                // The offset brings the curves near x = 1e7 back to the device's origin, into the
                // visible area.
                shape->generatePath(context, nullptr, {scale, 0, 0, scale, -1e7f * scale, 0});
                CHECK(shape->featureBits() == 0);
                CHECK(shape->shape.points.size() < 110'000);
            }
        }
    }
}
