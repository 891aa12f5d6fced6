/*
 * Checks the appearance model against known values and against its own inverse, through the plain
 * functions and through stages. The first case uses null parameters, the engine's own conditions,
 * and also feeds in extreme numbers. The second builds a pair of stages for each surround and
 * compares them with the function called directly. Distances are Euclidean over the three
 * channels, in code values.
 */
#include "color/science/appearance.h"

#include <doctest/doctest.h>

#include <cmath>

#include "color/core/model_stage.h"

namespace {

CmmTriple through(CmmStageFunction function, const CmmTriple& in,
                  const void* conditions = nullptr) {
    CmmTriple out;
    function(in.data(), out.data(), conditions);
    return out;
}

double distance(const CmmTriple& a, const CmmTriple& b) {
    return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

}  // namespace

TEST_CASE("colours under the engine's own conditions, there and back") {
    const struct {
        CmmTriple xyz, jab;
    } cases[] = {
        {{60, 50, 40}, {153.119f, 156.954f, 126.682f}},
        {{20, 30, 10}, {122.435f, 87.348f, 159.438f}},
        {CMM_D50, {255, 128, 128}},
        {{0, 0, 0}, {0.58f, 128, 128}},
    };
    for (const auto& [xyz, jab] : cases) {
        CHECK(distance(through(CmmCam02Forward, xyz), jab) < 0.02);
        CHECK(distance(through(CmmCam02Inverse, through(CmmCam02Forward, xyz)), xyz) < 0.01);
    }
    // The numbers serve as XYZ and as Jab in turn. Just finiteness is asked for, because the
    // limits inside the compression make a round trip impossible this far out.
    for (const CmmTriple& wild : {CmmTriple{-900, -900, -900}, {1e30f, -60, 0}, {0, 500, 1e9f}}) {
        CHECK(std::isfinite(distance(through(CmmCam02Forward, wild), {})));
        CHECK(std::isfinite(distance(through(CmmCam02Inverse, wild), {})));
    }
}

TEST_CASE("given conditions set the white, and how light a grey looks") {
    const CmmTriple d65 = {121.14795f, 127.5f, 138.77737f}, gray = {24.2f, 25.5f, 27.8f};
    float lightness = 0;
    // Average, dim and dark, in this order: the same grey has to gain more than 5 codes of
    // lightness with each step, which is why lightness outlives the loop body.
    for (const float surround : {1.0f, 0.1f, 0.0f}) {
        const CmmCamConditions conditions{.white = d65, .surround = surround, .adaptation = 1};
        CmmStagePtr forward, back;
        REQUIRE(CmmCam02ForwardCreate(forward, conditions) == CMM_OK);
        REQUIRE(CmmCam02InverseCreate(back, conditions) == CMM_OK);
        CHECK(distance(CmmApply(*forward, d65), {255, 128, 128}) < 0.05);
        const CmmTriple jab = CmmApply(*forward, gray);
        // Exact equality is fair, as both ways derive the same factors and run the same function.
        CHECK(jab == through(CmmCam02Forward, gray, &conditions));
        CHECK(jab[0] > lightness + 5);
        lightness = jab[0];
        const CmmTriple red = CmmApply(*forward, CmmTriple{50, 30, 9});
        CHECK(distance(CmmApply(*back, red), {50, 30, 9}) < 0.01);
    }
    // But for their adaptation, these are the engine's own.
    const CmmCamConditions complete{.adaptation = 1};
    // The background stays unset and counts as a fifth of the white, so complete adaptation is the
    // one setting needed.
    CHECK(distance(through(CmmCam02Forward, {60, 50, 40}, &complete), {153.1f, 157, 126.7f}) < 0.2);
}
