/*
 * Checks the display models against made-up displays whose true colors can be computed. Helpers
 * lay out the rows of samples, either as measured ramps or as six rows with a curve, and the tests
 * turn them into stages in both directions and into the tags of a profile. The formula behind the
 * samples, the stages and a world built from the tags must then agree within small tolerances. The
 * last test spoils such rows and expects a refusal that leaves the pipeline empty.
 */
#include "color/wcs/display.h"

#include "color/printer/test_charts.h"
#include "color/profiles/test_profiles.h"

namespace {

// Red, green and blue as XYZ, one row each. Their Y add up to 28.37 + 91.4 + 7.73 = 127.5, which
// is 100 percent in the engine's scale.
constexpr CmmTriple kPrimaries[] = {
    {55.59f, 28.37f, 1.77f}, {49.1f, 91.4f, 12.38f}, {18.24f, 7.73f, 91.03f}};
constexpr CmmTriple kColors[] = {{255, 255, 255}, {128, 128, 128}, {200, 90, 30}, {60, 70, 250}};

// A display whose three curves differ, with some light on its screen.
CmmTriple shown(const CmmTriple& rgb, float flare) {
    constexpr CmmTriple kGammas = {2.2f, 1.8f, 2.6f};
    CmmTriple xyz{};
    for (size_t i = 0; i < 9; i++) {
        const float light = std::pow(rgb[i / 3] / 255, kGammas[i / 3]);
        // Each curve runs from the flare at 0 to exactly 1 at 255, so flare lifts black but leaves
        // white the sum of the primaries.
        xyz[i % 3] += kPrimaries[i / 3][i % 3] * (light * (1 - flare) + flare);
    }
    return xyz;
}

CmmWcsDevice measuredDisplay(float flare, bool withWhite = true) {
    CmmWcsDevice device;
    device.kind = CmmDeviceKind::Lcd;
    device.samples.inputs = 3;
    // These two rows belong to no ramp: one starts with the -1 of a curve row, the other is a
    // mixed color with an absurd XYZ. The tolerances of the tests expect the fit to pass over
    // both.
    addSample(device.samples, CmmTriple{-1, 2.2f, 0}, {1, 1, 0});
    addSample(device.samples, CmmTriple{128, 128, 0}, {1, 1, 99});
    for (float v = 0; v <= 255; v += 17) {
        for (const CmmTriple& rgb : {CmmTriple{v, 0, 0}, {0, v, 0}, {0, 0, v}, {v, v, v}}) {
            if (withWhite || rgb != kColors[0])
                addSample(device.samples, rgb, shown(rgb, flare));
        }
    }
    return device;
}

// The curve is gamma, offset, gain, linear gain and transition.
CmmWcsDevice virtualDisplay(const std::array<float, 5>& curve) {
    CmmWcsDevice device;
    device.kind = CmmDeviceKind::Virtual;
    device.samples.inputs = 3;
    // White is row 0 and blue is row 1; the test of refusals relies on these places when it spoils
    // device(0) and device(1).
    addSample(device.samples, kColors[0], CMM_D50);
    addSample(device.samples, CmmTriple{0, 0, 255}, kPrimaries[2]);
    addSample(device.samples, CmmTriple{255, 0, 0}, kPrimaries[0]);
    addSample(device.samples, CmmTriple{0, 255, 0}, kPrimaries[1]);
    addSample(device.samples, CmmTriple{}, {});
    addSample(device.samples, CmmTriple{-1, curve[0], curve[1]}, {curve[2], curve[3], curve[4]});
    return device;
}

CmmWorldPtr worldOfTags(const CmmWcsDevice& device, uint32_t version) {
    const auto profile =
        emptyProfile(CmmSignature("mntr"), CmmSignature("RGB "), CmmSignature("XYZ "));
    // The version must be set before the tags, because it decides their form.
    profile->header.version = version;
    REQUIRE(CmmDisplayTagsSet(device, *profile) == CMM_OK);
    return makeWorld({profile, spaceProfile(CmmSignature("XYZ "))});
}

}  // namespace

TEST_CASE("a measured display is fitted, with or without flare and a white sample") {
    for (const auto& [flare, withWhite] : {std::pair{0.0f, true}, {0.0f, false}, {0.004f, true}}) {
        CAPTURE(flare);
        const CmmWcsDevice device = measuredDisplay(flare, withWhite);
        CmmObjectList forward, back;
        REQUIRE(CmmDisplayStagesAdd(forward, device, CmmDirection::ToPcs) == CMM_OK);
        REQUIRE(CmmDisplayStagesAdd(back, device, CmmDirection::FromPcs) == CMM_OK);
        const CmmWorldPtr tables = worldOfTags(device, 0x02000000);
        const CmmWorldPtr formulas = worldOfTags(device, 0x04000000);
        for (const CmmTriple& rgb : kColors) {
            const CmmTriple xyz = CmmApply(forward, rgb);
            CHECK(deltaE(xyz, shown(rgb, flare)) < (flare > 0 ? 1.5 : 0.05));
            CHECK(CmmApply(back, xyz)[1] == doctest::Approx(rgb[1]).epsilon(0.001));
            // The tags are held against the stages, not against the formula, so the 1.5 allowed
            // for flare does not loosen these two checks.
            CHECK(deltaE(CmmApply(*tables->pipeline, rgb), xyz) < 0.15);
            CHECK(deltaE(CmmApply(*formulas->pipeline, rgb), xyz) < 0.15);
        }
    }
}

TEST_CASE("flare takes nothing of a display's primaries") {
    for (const float flare : {0.001f, 0.01f, 0.02f, 0.05f}) {
        CAPTURE(flare);
        CmmObjectList forward;
        REQUIRE(CmmDisplayStagesAdd(forward, measuredDisplay(flare), CmmDirection::ToPcs) ==
                CMM_OK);
        const CmmTriple black = CmmApply(forward, CmmTriple{});
        for (size_t primary = 0; primary < 3; primary++) {
            CmmTriple rgb{};
            rgb[primary] = 255;
            const CmmTriple lit = CmmApply(forward, rgb);
            for (size_t c = 0; c < 3; c++) {
                // Less black, a lit primary is its own XYZ times 1 - flare, and dividing by Y
                // cancels that factor. For red at flare 0.05, Y is 33.33 - 6.38 = 26.95, or 28.37
                // * 0.95.
                const double share = (lit[c] - black[c]) / (lit[1] - black[1]);
                CHECK(share == doctest::Approx(kPrimaries[primary][c] / kPrimaries[primary][1])
                                   .epsilon(0.005));
            }
        }
    }
}

TEST_CASE("a virtual display follows its curve on both of its segments") {
    // This is the sRGB curve with its transition on the scale of 255. Of the first color below, 5
    // and 9 fall on the linear segment and 14 on the power.
    const CmmWcsDevice device =
        virtualDisplay({2.4f, 0.055f / 1.055f, 1 / 1.055f, 1 / 12.92f, 10.3f});
    CmmObjectList forward, back;
    REQUIRE(CmmVirtualStagesAdd(forward, device, CmmDirection::ToPcs) == CMM_OK);
    REQUIRE(CmmVirtualStagesAdd(back, device, CmmDirection::FromPcs) == CMM_OK);
    const CmmWorldPtr tags = worldOfTags(device, 0x02000000);
    for (const CmmTriple& rgb : {CmmTriple{5, 9, 14}, kColors[2], kColors[3]}) {
        CmmTriple expected;
        CmmSrgbToXyz(rgb.data(), expected.data(), nullptr);
        CHECK(deltaE(CmmApply(forward, rgb), expected) < 0.05);
        CHECK(deltaE(CmmApply(*tags->pipeline, rgb), expected) < 0.1);
        CHECK(CmmApply(back, expected)[0] == doctest::Approx(rgb[0]).epsilon(0.005));
    }

    CmmObjectList offset;
    // At 9 the base of the power is 1.1 * 9 / 255 - 0.1, about -0.06. It has to count as 0, for a
    // negative base with this exponent gives no number.
    REQUIRE(CmmVirtualStagesAdd(offset, virtualDisplay({2.2f, -0.1f, 1.1f, 0, 0}),
                                CmmDirection::ToPcs) == CMM_OK);
    CHECK(CmmApply(offset, CmmTriple{9, 9, 9}) == CmmTriple{});
}

TEST_CASE("displays from which no model follows are refused") {
    // The copies are made before the seventh row is added, so noBlue and noGrays still have six
    // rows.
    CmmWcsDevice seven = virtualDisplay({2.2f, 0, 1, 1, 0}), noBlue = seven, noGrays = seven;
    addSample(seven.samples, CmmTriple{}, {});
    noBlue.samples.device(1)[0] = 255;
    noGrays.samples.device(0)[0] = 9;
    CmmObjectList pipeline;
    for (const CmmWcsDevice& device : {seven, noBlue, virtualDisplay({0, 0, 1, 1, 0})})
        CHECK(CmmVirtualStagesAdd(pipeline, device, CmmDirection::ToPcs) == CMM_INVALID);
    for (const CmmWcsDevice& device : {noBlue, noGrays})
        CHECK(CmmDisplayStagesAdd(pipeline, device, CmmDirection::ToPcs) == CMM_INVALID);
    // All five calls share one pipeline, so a stage left behind by any of them would show here.
    CHECK(pipeline.empty());
}
