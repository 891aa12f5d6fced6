/*
 * Gives the bounded search small models of two inputs and two outputs. The targets are zeros, so a
 * model's outputs are its residuals. A wrapper counts the calls and the points outside the
 * permitted range, so that one run checks the result, the bounds and the end of the search.
 */
#include "color/numeric/bounded_inverse.h"

#include <doctest/doctest.h>

#include <array>
#include <cmath>

namespace {

using Pair = std::array<float, 2>;

// Both are zero at (1, 2). With y held at 1 they are x - 3 and 3x - 2, whose squares have their
// least sum at x = 0.9.
Pair lines(float x, float y) {
    return {x + 2 * y - 5, 3 * x - y - 1};
}

Pair valley(float x, float y) {
    return {10 * (y - x * x), 1 - x};
}

// The distance from (1, 1), which has no derivative at its minimum; its case allows 0.1.
Pair cone(float x, float y) {
    return {std::hypot(x - 1, y - 1), 0};
}

Pair undefined(float, float) {
    return {NAN, NAN};
}

}  // namespace

TEST_CASE("the search finds the minimum within the bounds, and ends") {
    const struct {
        Pair (*model)(float, float);
        Pair lower, upper, start, expected;
        float tolerance = 0.001f;
    } cases[] = {
        {lines, {0, 0}, {10, 10}, {9, 9}, {1, 2}},
        {lines, {0, 0}, {10, 1}, {9, 9}, {0.9f, 1}},
        {lines, {2, 3}, {10, 10}, {NAN, -5}, {2, 3}},
        {valley, {-2, -2}, {2, 2}, {-1.2f, 1}, {1, 1}},
        {valley, {-2, -2}, {0.5f, 2}, {-1.2f, 1}, {0.5f, 0.25f}},
        {cone, {0, 0}, {9, 9}, {8, 2}, {1, 1}, 0.1f},
        {undefined, {0, 0}, {9, 9}, {8, 2}, {8, 2}},
    };
    for (const auto& test : cases) {
        CAPTURE(&test - cases);
        int calls = 0, outside = 0;
        const auto model = [&](std::span<const float> in, std::span<float> out) {
            calls++;
            for (size_t i = 0; i < 2; i++) {
                // Negated, so that a NaN input counts as outside too.
                outside += !(in[i] >= test.lower[i] && in[i] <= test.upper[i] + 0.101f);
                out[i] = test.model(in[0], in[1])[i];
            }
        };
        CmmLmInverse inverse;
        REQUIRE(CmmLmInverseCreate(inverse, model, 2, test.lower, test.upper) == CMM_OK);
        const std::vector<float> found = CmmLmInverseEval(inverse, Pair{}, test.start);
        CHECK(std::abs(found[0] - test.expected[0]) <= test.tolerance);
        CHECK(std::abs(found[1] - test.expected[1]) <= test.tolerance);
        CHECK(outside == 0);
        CHECK(calls < 2000);
    }
    CmmLmInverse inverse;
    CHECK(CmmLmInverseCreate(inverse, {}, 2, Pair{0, 2}, Pair{1, 1}) == CMM_INVALID);
}
