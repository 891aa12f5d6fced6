/*
 * Simulates a scanner whose XYZ is a linear mix of its RGB, samples it on a regular grid and
 * checks the fitted model against the same formula. The stage is tested through CmmApply, the tags
 * by reading their bytes back, and both come from equal samples, so they can be compared with each
 * other. The last test gives sample sets from which no model follows.
 */
#include "color/wcs/measured.h"

#include "color/printer/test_charts.h"
#include "color/profiles/test_profiles.h"

namespace {

// A scanner that answers in proportion to the light, from 0 to `white` for a white of 90 %.
CmmTriple scanned(const CmmTriple& rgb, float white) {
    // Each row adds up to 1, so equal RGB values give a neutral colour, a multiple of D50. Values
    // above `white` are not clipped, which the test beyond the white needs.
    constexpr CmmTriple kMix[] = {{0.6f, 0.3f, 0.1f}, {0.25f, 0.7f, 0.05f}, {0, 0.1f, 0.9f}};
    CmmTriple xyz{};
    for (size_t i = 0; i < 9; i++)
        xyz[i / 3] += 0.9f * CMM_D50[i / 3] * kMix[i / 3][i % 3] * rgb[i % 3] / white;
    return xyz;
}

CmmWcsDevice scanner(float white, int levels = 5) {
    CmmWcsDevice device;
    device.kind = CmmDeviceKind::Scanner;
    device.samples.inputs = 3;
    // Counts through the grid with red running fastest. No levels give an empty set; a single one
    // would divide by 0 above.
    for (int i = 0; i < levels * levels * levels; i++) {
        const float step = white / float(levels - 1);
        const CmmTriple rgb = {float(i % levels) * step, float(i / levels % levels) * step,
                               float(i / levels / levels) * step};
        addSample(device.samples, rgb, scanned(rgb, white));
    }
    return device;
}

}  // namespace

TEST_CASE("a scanner's model follows its samples, and goes on beyond its white") {
    CmmObjectList model;
    REQUIRE(CmmSampleStagesAdd(model, scanner(200)) == CMM_OK);
    for (const CmmTriple& rgb : {CmmTriple{}, {200, 200, 200}, {230, 230, 230}})
        CHECK(deltaE(CmmApply(model, rgb), scanned(rgb, 200)) < 0.05);
    // The curve back is not quite the inverse of the curve there: 0.5 gives 0.281, and that 0.443.
    CHECK(deltaE(CmmApply(model, CmmTriple{100, 100, 100}), scanned({443, 443, 443}, 1000)) < 0.5);
    // Only black, white and the neutral axis are met closely. Saturated colours depend on the
    // fitted polynomials, hence the wide tolerance.
    for (const CmmTriple& rgb : {CmmTriple{170, 60, 40}, {50, 110, 180}})
        CHECK(deltaE(CmmApply(model, rgb), scanned(rgb, 200)) < 10);
    // Full device values lead to pure D50, not to the 0.9 * 255 / 200 = 1.1475 times D50 of the
    // linear formula.
    CHECK(deltaE(CmmApply(model, CmmTriple{255, 255, 255}), CMM_D50) < 0.001);
}

TEST_CASE("a scanner's tags are its model's primaries and curves") {
    CmmObjectList model;
    REQUIRE(CmmSampleStagesAdd(model, scanner(255)) == CMM_OK);
    CmmProfile profile = CmmProfileCreate();
    REQUIRE(CmmSampleTagsSet(scanner(255), profile) == CMM_OK);
    const auto tag = [&](uint32_t signature) {
        std::vector<uint8_t> data;
        REQUIRE(CmmProfileTagFind(profile, signature));
        REQUIRE(CmmProfileTagRead(profile, *CmmProfileTagFind(profile, signature), data) == CMM_OK);
        return data;
    };
    CHECK(CmmBigEndian32(&tag(CmmSignature("gXYZ"))[12]) / 65536.0 * 127.5 ==
          doctest::Approx(CmmApply(model, CmmTriple{0, 255, 0})[1]).epsilon(0.001));
    // A linear device has the exponent 2, and with that 0.6 for the way back.
    const std::vector<uint8_t> curve = tag(CmmSignature("bTRC"));
    REQUIRE(CmmBigEndian32(&curve[8]) == 1025);
    // Entry 512 of 0 to 1024 is the curve at 0.5, about 0.668. The shift keeps the upper two of
    // the four bytes read, which are that entry.
    CHECK((CmmBigEndian32(&curve[12 + 2 * 512]) >> 16) / 65535.0 ==
          doctest::Approx((std::pow(0.5, 1.2) + 1 - std::pow(0.5, 2 / 0.6)) / 2).epsilon(0.001));
}

TEST_CASE("scanners of too few or of equal samples are refused") {
    CmmWcsDevice alike = scanner(255);
    std::ranges::fill(alike.samples.colors, 40.0f);
    CmmObjectList model;
    // No samples, then 2 * 2 * 2 = 8 distinct ones where the nine terms need 9, then 125 whose
    // equal colours leave no distance between black and white.
    for (const CmmWcsDevice& device : {scanner(255, 0), scanner(255, 2), alike})
        CHECK(CmmSampleStagesAdd(model, device) == CMM_INVALID);
    CHECK(model.empty());
}
