/*
 * Runs made-up charts of known lightness, and one measured chart, through the search for white and
 * black, which rewrites the samples in place. The results are turned back into 'Jab ' or compared
 * with a copy taken beforehand. Restoring must then bring back the measured cast, and leave alone
 * what was never moved.
 */
#include "color/printer/neutral.h"

#include <doctest/doctest.h>

#include "color/printer/test_charts.h"
#include "color/science/appearance.h"

namespace {

struct Patch {
    float amount;  // of all three colorants
    CmmTriple jab;
};

CmmSampleSet chartOf(std::initializer_list<Patch> patches) {
    CmmSampleSet samples(3, 0);
    for (const auto& [amount, jab] : patches) {
        CmmTriple xyz;
        CmmCam02Inverse(jab.data(), xyz.data(), nullptr);
        addSample(samples, CmmTriple{amount, amount, amount}, xyz);
    }
    return samples;
}

auto about(double value) {
    return doctest::Approx(value).epsilon(0.001);
}

}  // namespace

TEST_CASE("paper that comes first is the white; it becomes neutral, and gets its cast back") {
    const CmmSampleSet measured = offsetPress().samples;
    CmmSampleSet samples = measured;
    const CmmNeutralAxis axis = CmmNeutralAxisAnalyse(samples);
    CHECK(deltaE(axis.white, measured.xyz(0)) < 0.01);
    CHECK(CmmChromaSquared(CmmJabOf(measured.xyz(0))) > 9);
    CHECK(CmmChromaSquared(CmmJabOf(samples.xyz(0))) < 0.01);
    CmmTriple restored;
    CmmNeutralAxisRestore(samples.xyz(0).data(), restored.data(), &axis);
    CHECK(deltaE(restored, measured.xyz(0)) < 0.01);

    // This sample has too much chroma for either the correction or the restoration to reach it,
    // hence the exact 0.
    const size_t magenta = 8;
    CmmNeutralAxisRestore(samples.xyz(magenta).data(), restored.data(), &axis);
    CHECK(deltaE(restored, measured.xyz(magenta)) == 0);
}

TEST_CASE("the device's own end becomes its black, whichever way its values run") {
    for (const bool additive : {false, true}) {
        const auto ink = [&](float amount) { return additive ? 255 - amount : amount; };
        CmmSampleSet samples = chartOf({{ink(0), {240, 128, 128}},
                                        {ink(155), {40, 128, 128}},
                                        {ink(205), {60, 128, 128}},
                                        {ink(255), {50, 128, 128}}});
        // The darkest neutral has J 40 at a sum of 465, and the full 765 at J 50 is near enough to
        // become the black. Beyond 465, J falls by the square of the way covered: 615 is half way,
        // so 40 - 0.25 = 39.75, and the end gets 39.
        const CmmNeutralAxis axis = CmmNeutralAxisAnalyse(samples);
        CHECK(axis.whiteJab[0] == about(240));
        CHECK(axis.blackJab[0] == about(39));
        CHECK(CmmJabOf(samples.xyz(2))[0] == about(39.75));
    }
}

TEST_CASE("colourful samples darker than the black move inside it, unless they are far darker") {
    CmmSampleSet near =
        chartOf({{0, {240, 128, 128}}, {200, {60, 128, 128}}, {99, {50, 158, 128}}});
    // The coloured sample is 10 darker than the neutral 60, which is within the allowed 20. Having
    // the largest chroma, it moves the full 10 inside the black, to 70. Below, the gap is 30, so
    // the coloured sample itself becomes the black.
    CHECK(CmmNeutralAxisAnalyse(near).blackJab[0] == about(60));
    CHECK(CmmJabOf(near.xyz(2))[0] == about(70));

    CmmSampleSet far = chartOf({{0, {240, 128, 128}}, {200, {80, 128, 128}}, {99, {50, 158, 128}}});
    CHECK(CmmNeutralAxisAnalyse(far).blackJab[0] == about(50));
}

TEST_CASE("samples without a range stay as they are") {
    CmmSampleSet none(3, 0), one = chartOf({{0, {200, 131, 128}}});
    CHECK(CmmNeutralAxisAnalyse(none).white == CMM_D50);
    const CmmSampleSet before = one;
    // One sample is white and black at once. The range of lightness is then 0, and neither
    // function moves a colour.
    const CmmNeutralAxis axis = CmmNeutralAxisAnalyse(one);
    CHECK(one.colors == before.colors);
    CmmTriple restored;
    CmmNeutralAxisRestore(one.colors.data(), restored.data(), &axis);
    CHECK(deltaE(restored, before.colors) == 0);
}
