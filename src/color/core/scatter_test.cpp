/*
 * Builds both kinds of stages through their public creators and compares the answers with values
 * worked out beforehand, or with each other where only a difference matters. The random points
 * come from a generator with its default seed, so that each run tests the same numbers.
 */
#include "color/core/scatter.h"

#include <doctest/doctest.h>

#include <random>

#include "color/core/model_stage.h"

namespace {

// 31 points of three inputs: the last group of lanes is not full.
std::vector<float> somePoints() {
    std::minstd_rand random;
    std::vector<float> points(31 * 3);
    std::ranges::generate(points, [&] { return float(random() % 256); });
    return points;
}

}  // namespace

TEST_CASE("a lookup table gives the values of the first nearest key") {
    CmmStagePtr table;
    const float keys[] = {0, 0, 100, 0, 100, 0, 0, 200}, values[] = {1, 2, 3, 4};
    REQUIRE(CmmLookupTableCreate(table, 2, 1, keys, values) == CMM_OK);
    // Rows 1 and 2 have the same key, at a squared distance of 1000; the earlier one answers.
    CHECK(CmmApply<1>(*table, std::array{90.f, 30.f})[0] == 2);
    CHECK(CmmApply<1>(*table, std::array{0.f, 101.f})[0] == 4);
    // The nearest key is 8800 away, squared far more than the starting bound of 130050, so row 0
    // answers.
    CHECK(CmmApply<1>(*table, std::array{0.f, 9000.f})[0] == 1);
    CHECK(CmmLookupTableCreate(table, 2, 2, keys, values) == CMM_INVALID);
}

// Weights of 0 and the linear part alone solve this system, and smoothing acts only through the
// weights.
TEST_CASE("scattered samples of a linear function give it everywhere, despite smoothing") {
    const auto linear = [](const float* x) { return 7 + x[0] - 0.5f * x[1] + 0.25f * x[2]; };
    std::vector<float> points = somePoints(), results;
    std::copy_n(points.begin(), 3, points.end() - 3);  // a point may come twice
    for (size_t i = 0; i < points.size(); i += 3)
        results.insert(results.end(), {linear(&points[i]), 3});
    CmmStagePtr stage;
    REQUIRE(CmmScatterStageCreate(stage, 3, 2, points, results, nullptr, 0.01f) == CMM_OK);
    for (const CmmTriple& x : {CmmTriple{0, 0, 0}, {255, 3, 99}, {300, 300, -20}}) {
        const CmmTriple y = CmmApply(*stage, x);
        CHECK(std::abs(y[0] - linear(x.data())) + std::abs(y[1] - 3) + std::abs(y[2]) < 0.01);
    }
}

TEST_CASE("without smoothing a scattered stage passes through its samples, with any kernel") {
    const std::vector<float> points = somePoints();
    std::vector<float> results;
    for (size_t i = 0; i < points.size(); i += 3)
        results.push_back(points[i] * points[i + 1] / 255);
    // Gives 20 at distance 0, so that the system's diagonal is not 0 as it is with the identity.
    const CmmStagePtr root = CmmModelStageCreate<1, 1>(
        [](std::array<float, 1> r) { return std::array{std::sqrt(r[0] * r[0] + 400)}; });
    std::vector<float> between;
    for (const CmmStagePtr& kernel : {CmmStagePtr(), root}) {
        CmmStagePtr stage;
        REQUIRE(CmmScatterStageCreate(stage, 3, 1, points, results, kernel, 0) == CMM_OK);
        for (size_t i = 0; i < results.size(); i++)
            CHECK(std::abs(CmmApply<1>(*stage, {&points[3 * i], 3})[0] - results[i]) < 0.01);
        between.push_back(CmmApply<1>(*stage, CmmTriple{255, 255, 0})[0]);
    }
    // A kernel that was ignored would give the same value twice.
    CHECK(std::abs(between[0] - between[1]) > 0.1);
}

TEST_CASE("scattered samples that are of no use are refused") {
    const std::vector<float> many(CMM_MAX_SCATTERED_SAMPLES + 1), zeros(4), rising = {1, 2, 3, 4};
    CmmStagePtr stage;
    CHECK(CmmScatterStageCreate(stage, 1, 1, many, many, nullptr, 1) == CMM_INVALID);
    CHECK(CmmScatterStageCreate(stage, 2, 1, rising, rising, nullptr, 1) == CMM_INVALID);
    // With all points at 0 the column of the input's factor is 0 throughout. Smoothing changes
    // only the diagonal of the samples and cannot help.
    CHECK(CmmScatterStageCreate(stage, 1, 1, zeros, rising, nullptr, 1) == CMM_SINGULAR);
    CHECK(!stage);
}
