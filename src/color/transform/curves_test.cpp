/*
 * Checks curve stages against expected values worked out by hand. The helpers build a one-channel
 * stage, stopping the test case if creation fails, and send single values through it in place.
 * Forward kinds are paired with their inverses, which must come one number later in CmmCurveKind.
 */
#include "color/transform/curves.h"

#include <doctest/doctest.h>

#include <cmath>

namespace {

using enum CmmCurveKind;

CmmStagePtr curve(CmmCurveKind kind, const std::vector<float>& points, uint32_t order = 4,
                  uint32_t components = 2) {
    CmmStagePtr stage;
    REQUIRE(CmmCurveCreate(stage, kind, {1, points, components}, order) == CMM_OK);
    return stage;
}

float at(const CmmStagePtr& stage, float x) {
    stage->eval(0, {&x, 1}, {&x, 1});
    return x;
}

}  // namespace

TEST_CASE("curves of every kind pass through their points, and their inverses lead back") {
    // The x are 255 / 3 = 85 apart because a sampled curve ignores them and spreads its y evenly;
    // with uneven x it would miss these points.
    const std::vector<float> rising = {0, 0, 85, 110, 170, 195, 255, 255};
    const std::vector<float> falling = {0, 255, 85, 195, 170, 110, 255, 0};
    for (const std::vector<float>& points : {rising, falling}) {
        for (const CmmCurveKind kind : {Sampled, Bezier, CubicSpline, Spline}) {
            CAPTURE(int(kind));
            const CmmStagePtr forward = curve(kind, points);
            const CmmStagePtr back = curve(CmmCurveKind(int(kind) + 1), points);
            for (size_t i = 0; i < points.size(); i += 2)
                CHECK(at(forward, points[i]) == doctest::Approx(points[i + 1]).epsilon(1e-4));
            for (float x = 5; x < 255; x += 25) {
                // The spline of x over y is only near the inverse.
                CHECK(std::abs(at(back, at(forward, x)) - x) < (kind <= Bezier ? 0.03 : 1));
                // Equality is exact, so inverting a stage must give the very curve that the
                // opposite kind makes from the same points.
                CHECK(at(CmmCurveInvert(forward), x) == at(back, x));
                CHECK(at(CmmCurveInvert(back), x) == at(forward, x));
            }
        }
    }
}

TEST_CASE("the parameters of a power are points, on the scale of all values") {
    const struct {
        std::vector<float> parameters;
        float x, y;
    } cases[] = {
        {{2}, 127.5f, 63.75f},
        {{1}, 192, 192},
        {{2, 0.5f}, 255, 63.75f},
        {{2, 0.5f, 0.5f}, 0, 63.75f},
        {{2, 1, 0, 0.5f, 0.5f, 0.2f}, 255, 306},
        {{2, 1, 0, 0.5f, 0.5f, 0.2f}, 102, 51},
    };
    // With six parameters, 102 is 0.4 and falls in the linear part: 0.5 * 0.4 = 0.2, or 51. An
    // input of 255 takes the power, 1 + 0.2 = 1.2, or 306, so results must not be clamped to 255.
    for (const auto& [parameters, x, y] : cases) {
        CAPTURE(parameters.size());
        std::vector<float> points;
        for (const float parameter : parameters)
            points.insert(points.end(), {0, 255 * parameter});
        CHECK(at(curve(Parametric, points), x) == doctest::Approx(y));
        CHECK(at(curve(ParametricInverse, points), y) == doctest::Approx(x));
    }
}

TEST_CASE("curves between and beyond their points") {
    const std::vector<float> hill = {0, 0, 100, 100, 200, 0};
    // The natural spline has the second derivative -0.03 on top.
    CHECK(at(curve(CubicSpline, hill), 50) == doctest::Approx(68.75));
    CHECK(at(curve(Spline, hill), 150) == doctest::Approx(68.75));
    // Two terms leave only a value and a slope, so the segment is a straight line, here halfway
    // from 100 to 0.
    CHECK(at(curve(Spline, hill, 2), 150) == doctest::Approx(50));
    // Control points (0, 0) and (66.7, 100); the middle of the segment.
    CHECK(std::abs(at(curve(Bezier, hill), 37.5f) - 50) < 0.01);
    CHECK(at(curve(CubicSpline, {10, 20, 30, 40}), 0) == 20);
    CHECK(at(curve(CubicSpline, {10, 20, 30, 40}), 99) == 40);
    // 1 + 2 d + 6 d² / 2 from x = 10 on, and before it.
    const CmmStagePtr taylor = curve(Spline, {10, 1, 2, 6, 20, 0, 0, 0}, 3, 4);
    CHECK(at(taylor, 12) == 17);
    CHECK(at(taylor, 9) == 2);
    // Points on a scale of their own.
    CHECK(std::abs(at(curve(Bezier, {0, 0, 1, 1}), 0.5f) - 0.5f) < 0.01);

    // In each point both x come before both y: the first channel rises from 0 to 255, the second
    // falls from 255 to 0 and turns 55 into 200.
    CmmStagePtr two;
    const std::vector<float> table = {0, 0, 0, 255, 255, 255, 255, 0};
    REQUIRE(CmmCurveCreate(two, CubicSpline, {2, table}) == CMM_OK);
    std::vector<float> values = {55, 55};
    two->eval(0, values, values);
    CHECK(values[0] == doctest::Approx(55));
    CHECK(values[1] == doctest::Approx(200));
}

TEST_CASE("curves of degenerate points end, and impossible ones are refused") {
    for (int kind = int(Bezier); kind <= int(SplineInverse); kind++) {
        CAPTURE(kind);
        CHECK(at(curve(CmmCurveKind(kind), {}), 7) == 7);
        CHECK(at(curve(CmmCurveKind(kind), {5, 5}), 7) == 5);
        // Three points share x = 9, two of them the same y as well, so some segments have no width
        // to divide by.
        CHECK(std::isfinite(at(curve(CmmCurveKind(kind), {0, 0, 9, 9, 9, 20, 9, 20, 30, 30}), 15)));
        // With NaN among the points it is enough that creation and evaluation return; the value is
        // not checked.
        at(curve(CmmCurveKind(kind), {0, 0, 100, NAN, NAN, 7, 255, 255}), 50);
        at(curve(CmmCurveKind(kind), {NAN, NAN}), 50);
    }
    CmmStagePtr stage;
    const std::vector<float> points = {0, 0, 255, 255};
    CHECK(CmmCurveCreate(stage, Spline, {1, points}, 1) == CMM_INVALID);
    CHECK(CmmCurveCreate(stage, CmmCurveKind(10), {1, points}, 2) == CMM_INVALID);
    // A point of three channels takes six values, and only four are given.
    CHECK(CmmCurveCreate(stage, Bezier, {3, points}) == CMM_INVALID);
    CHECK(CmmCurveCreate(stage, Parametric, {1, std::vector<float>(16)}) == CMM_INVALID);
}
