/*
 * Checks the conversions to integers, the rectangle and vector helpers, and cmnMatrix built on top
 * of them. Most expectations are small values worked out by hand, kept in tables where many inputs
 * share the same checks. Inverses are also tried on random matrices, by sending a point forth and
 * back. Exact comparison is used where results must carry no rounding, a tolerance elsewhere.
 */
#include "foundation/matrix.h"

#include <doctest/doctest.h>

#include <cmath>
#include <limits>
#include <random>

TEST_CASE("Conversions to integers saturate and round as named") {
    // Beyond the range of int32_t, so the conversions must stop at its limits instead of
    // overflowing.
    const float huge = 3e9f;
    const float none = std::numeric_limits<float>::quiet_NaN();
    struct {
        double value;
        int32_t floor, ceil, round;
    } const cases[] = {
        {1.5, 1, 2, 2},
        {-1.5, -2, -1, -1},
        {-0.5, -1, 0, 0},
        {0.49999997, 0, 1, 0},
        {8388609, 8388609, 8388609, 8388609},
        {huge, cmnIntMax, cmnIntMax, cmnIntMax},
        {-huge, cmnIntMin, cmnIntMin, cmnIntMin},
        {-2147483648.0, cmnIntMin, cmnIntMin, cmnIntMin},
        {none, 0, 0, 0},
    };
    // Halves round upwards: 1.5 to 2, -1.5 to -1, -0.5 to 0. The rows 0.49999997 and 8388609 catch
    // rounding by adding 0.5 in float, where the sums become 1 and 8388610.
    for (const auto& c : cases) {
        CAPTURE(c.value);
        CHECK(cmnFloorToInt(c.value) == c.floor);
        CHECK(cmnCeilToInt(c.value) == c.ceil);
        CHECK(cmnRoundToInt(c.value) == c.round);
    }
    // Clamped, not wrapped: a plain cast would turn 300 into 44 and 2^40 into 0.
    CHECK(cmnSaturate<uint8_t>(300) == 255);
    CHECK(cmnSaturate<uint8_t>(-1) == 0);
    CHECK(cmnSaturate<int16_t>(-40000) == -32768);
    CHECK(cmnSaturate<uint32_t>(int64_t{1} << 40) == 0xFFFFFFFF);
}

TEST_CASE("Rectangles to pixels") {
    struct {
        cmnRect rect;
        cmnRectInt out, nearest;
    } const cases[] = {
        {{0.5f, 0.5f, 1.5f, 1.5f}, {0, 0, 2, 2}, {1, 1, 2, 2}},
        {{-1.5f, -1.5f, -0.5f, -0.5f}, {-2, -2, 0, 0}, {-1, -1, 0, 0}},
        {{0, 0, 0, 10}, cmnRectIntEmpty, cmnRectIntEmpty},
        {cmnRectEmpty, cmnRectIntEmpty, cmnRectIntEmpty},
        {{0, 0, 3e9f, 1}, {0, 0, cmnIntMax, 1}, {0, 0, cmnIntMax, 1}},
    };
    // Rounding out takes floor and ceiling, so 0.5 to 1.5 covers 0 to 2; rounding to nearest gives
    // 1 to 2. A rectangle without width becomes the one empty value, whatever its height.
    for (const auto& c : cases) {
        CHECK(cmnRectRoundOut(c.rect) == c.out);
        CHECK(cmnRectRoundNearest(c.rect) == c.nearest);
    }
    // From 0.2 to 3.1 four pixels are touched, 0 to 4, while the rounded edges 0 and 3 lie three
    // apart.
    CHECK(cmnRectPixelWidth({0.2f, 0, 3.1f, 1}) == 4);
    CHECK(cmnRectRoundedWidth({0.2f, 0, 3.1f, 1}) == 3);
    CHECK(cmnRectPixelHeight({0, 0, 1, 1e10f}) == cmnIntMax);
    CHECK(cmnRectPixelWidth(cmnRectUnbounded) == cmnIntMax);

    // 10.4 rounds to 10, which the pixels from 10 on do not share, but its pixel is touched.
    CHECK_FALSE(cmnRectOverlaps({0, 0, 10.4f, 5}, {10, 0, 20, 5}));
    CHECK(cmnRectRoundOutOverlaps({0, 0, 10.4f, 5}, {10, 0, 20, 5}));
    // A rectangle without width overlaps nothing, not even the unbounded one.
    CHECK_FALSE(cmnRectOverlaps({5, 5, 5, 9}, cmnRectIntUnbounded));

    cmnRect r{0, 0, 10, 10};
    cmnRectIntersect(&r, {5, -5, 20, 5});
    CHECK(r == cmnRect{5, 0, 10, 5});
    // The empty rectangle is neutral in a union and does not pull the result towards its own
    // coordinates.
    CHECK(cmnRectUnion(cmnRectEmpty, r) == r);
}

TEST_CASE("Vectors and lines") {
    CHECK(cmnVec2Equal(cmnVec2Normalize({3, 4}), {0.6f, 0.8f}));
    CHECK(cmnVec2Normalize({0, -2}).y == -1);
    // Exactly 0 is expected, though dividing by the length alone would leave 1e-9.
    CHECK(cmnVec2Normalize({1, 1e-9f}).y == 0);
    CHECK(cmnVec2Normalize({0, 0}).x == 0);
    // The angle runs one way from the first vector to the second, so swapping them turns three
    // quarters of a circle into one quarter.
    CHECK(cmnVec2AngleBetween({1, 0}, {0, -1}) == doctest::Approx(4.712389));
    CHECK(cmnVec2AngleBetween({0, -1}, {1, 0}) == doctest::Approx(1.570796));

    // The line through (0, 0) of slope 1 meets y = 2, x = 3 and y = 4 - x.
    CHECK(cmnVec2Equal(cmnLineIntersect({0, 0}, 1, {5, 2}, {9, 2}), {2, 2}));
    // The crossing (3, 3) lies outside the two given points: they define an endless line, not a
    // segment.
    CHECK(cmnVec2Equal(cmnLineIntersect({0, 0}, 1, {3, 7}, {3, 9}), {3, 3}));
    CHECK(cmnVec2Equal(cmnLineIntersect({0, 0}, 1, {0, 4}, {4, 0}), {2, 2}));
    // A slope of FLT_MAX stands for a vertical line, here x = 1; the 9 has no influence.
    CHECK(cmnVec2Equal(cmnLineIntersect({1, 9}, FLT_MAX, {0, 4}, {4, 0}), {1, 3}));
}

TEST_CASE("Matrix: decomposition") {
    struct {
        cmnMatrix matrix;
        float scaleX, scaleY, skew, angle;
    } const cases[] = {
        {{}, 1, 1, 0, 0},
        {{0, 1, -1, 0, 0, 0}, 1, 1, 0, 90},
        {{0, -1, 1, 0, 0, 0}, 1, 1, 0, 270},
        {{-1, 0, 0, -1, 0, 0}, 1, 1, 0, 180},
        {{1, 0, 0, -1, 0, 0}, -1, 1, 0, 180},
        {{2, 0, 0, 3, 9, 9}, 2, 3, 0, 0},
        {{1, 0, 0.5f, 1, 0, 0}, 1, 1, 0.5f, 0},
        {{0.8660254f, 0.5f, -0.5f, 0.8660254f, 0, 0}, 1, 1, 0, 30},
        {{1, 0.005f, -0.005f, 1, 0, 0}, 1.0000125f, 1.0000125f, 0, 0},  // 0.29 degrees
        {{0, 0, 0, 0, 5, 5}, 0, 0, 0, 0},
    };
    // In the mirroring row the determinant is -1, so scaleX is -1 and the cosine 1 / -1 gives 180
    // degrees. The row with 0.005 loses its small angle to snapping but keeps its length, the root
    // of 1.000025.
    for (const auto& c : cases) {
        CAPTURE(c.matrix.m11);
        CAPTURE(c.matrix.m12);
        const cmnMatrix::Parts parts = c.matrix.decompose();
        CHECK(parts.scaleX == doctest::Approx(c.scaleX));
        CHECK(parts.scaleY == doctest::Approx(c.scaleY));
        CHECK(parts.skew == doctest::Approx(c.skew));
        CHECK(parts.angle == doctest::Approx(c.angle));
    }
}

TEST_CASE("Matrix: order of composition, quarter turns, identity flag") {
    cmnMatrix m;
    m.rotate(90);
    CHECK(m.m11 == 0);
    CHECK(m.m12 == 1);
    CHECK(m.m21 == -1);
    CHECK(m.m22 == 0);

    cmnMatrix inverse;
    REQUIRE(m.invert(&inverse));
    inverse.multiply(m);
    // The flag needs exact values, so a single rounding error in the turn or its inverse would
    // show here.
    CHECK(inverse.identity);

    m.translate(5, 0);  // after the turn
    m.premultiply({2, 0, 0, 2, 0, 0});
    // (1, 0) is doubled to (2, 0), turned to (0, 2), then moved to (5, 2). The direction leaves
    // out the move.
    CHECK(cmnVec2Equal(m.transformPoint({1, 0}), {5, 2}));
    CHECK(cmnVec2Equal(m.transformDirection({1, 0}), {0, 2}));
    m.scale(0.5f, 0.5f);
    CHECK(cmnVec2Equal(m.transformPoint({1, 0}), {2.5f, 1}));

    cmnMatrix flagged;  // what a flagged matrix holds does not matter
    flagged.m11 = flagged.m22 = 0;
    cmnRect rect{1, 2, 3, 4};
    flagged.transformRect(&rect);
    CHECK(rect == cmnRect{1, 2, 3, 4});
    // Must start from the identity, not from the zeros stored above, which would squeeze the
    // rectangle into the point (1, 1).
    flagged.translate(1, 1);
    flagged.transformRect(&rect);
    CHECK(rect == cmnRect{2, 3, 4, 5});
    m.set(0, 1, -1, 0, 0, 0);
    // The turn maps (x, y) to (-y, x): y from 3 to 5 becomes x from -5 to -3, so the lower and
    // upper edges swap.
    m.transformRect(&rect);
    CHECK(rect == cmnRect{-5, 2, -3, 4});
}

TEST_CASE("Matrix: inverses of random transforms, none for singular ones") {
    // The fixed seed makes a failure repeatable.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> value(-100, 100);
    int wrong = 0;
    for (int i = 0; i < 10000; ++i) {
        const cmnMatrix m(value(random), value(random), value(random), value(random), value(random),
                          value(random));
        // Dividing by the squared stretch makes the measure independent of size. Close to 0 the
        // matrix is nearly singular, and its inverse magnifies rounding beyond the bound used
        // below.
        const float worst = std::fabs(m.determinant()) / (m.maxScale() * m.maxScale());
        if (worst < 0.01f)
            continue;
        cmnMatrix inverse;
        if (!m.invert(&inverse)) {
            ++wrong;
            continue;
        }
        const cmnVec2 p{value(random), value(random)};
        const cmnVec2 back = inverse.transformPoint(m.transformPoint(p));
        // The negation counts a NaN distance as wrong too.
        wrong += !(cmnVec2Distance(p, back) < 0.02f);
    }
    CHECK(wrong == 0);

    cmnMatrix out;
    // The second row is twice the first: 1 * 4 - 2 * 2 = 0. In the next check the offset alone
    // does not make a transform invertible.
    CHECK_FALSE(cmnMatrix(1, 2, 2, 4, 0, 0).invert(&out));
    CHECK_FALSE(cmnMatrix(0, 0, 0, 0, 3, 3).invert(&out));
}

TEST_CASE("Matrix: largest stretch") {
    CHECK(cmnMatrix().maxScale() == 1);
    CHECK(cmnMatrix(2, 0, 0, -3, 0, 0).maxScale() == 3);
    CHECK(cmnMatrix(0, 4, 2, 0, 0, 0).maxScale() == 4);
    // Singular, hence 0 despite an entry of 4.
    CHECK(cmnMatrix(1, 2, 2, 4, 0, 0).maxScale() == 0);
    CHECK(cmnMatrix(1, 1, -1, 1, 0, 0).maxScale() == doctest::Approx(2));
}
