/*
 * Looks colours up in gamuts made from short formulas, so that the expected answers follow from
 * arithmetic. The diamond gives colours inside the gamut and at its corners, the box gives colours
 * outside, where each device value depends on one axis alone. Lookups take a and b around 128,
 * while the clip stage takes them around 0 and has to agree. The last case turns to models that
 * are flat or undefined and to colours that are not finite.
 */
#include "color/printer/gamut.h"

#include <doctest/doctest.h>

#include <random>

namespace {

// A box: J from 40 to 244, a and b within 51 of `centre`.
CmmGamutBoundary box(uint32_t resolution, float centre = 128) {
    const auto model = [&](const CmmTriple& d) {
        return CmmTriple{244 - 0.8f * d[0], centre - 51 + 0.4f * d[1], 77 + 0.4f * d[2]};
    };
    return {model, resolution};
}

// A cube that stands on its corner, as real gamuts do.
CmmTriple diamond(const CmmTriple& d) {
    // Equal amounts cancel in a and b, so the axis from J 250 down to 20.5 stays at 128 and 128.5.
    return {250 - 0.3f * (d[0] + d[1] + d[2]), 128 + 0.3f * (d[1] - d[0]),
            128.5f + 0.3f * d[2] - 0.15f * (d[0] + d[1])};
}

double distance(const CmmTriple& a, const CmmTriple& b) {
    return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

}  // namespace

TEST_CASE("every colour of the gamut finds its device values") {
    std::minstd_rand random;
    for (const uint32_t resolution : {1, 6, 17}) {
        const CmmGamutBoundary gamut(diamond, resolution);
        // 0.081 is the determinant of the diamond's three slopes, by which it scales the volume of
        // the device cube.
        CHECK(gamut.volume() == doctest::Approx(0.081 * 255 * 255 * 255).epsilon(0.005));
        int missed = 0;
        for (int i = 0; i < 3000; i++) {
            CmmTriple device;
            // Amounts from 1 to 254 keep off the faces of the cube, where rounding could put a
            // colour outside.
            std::ranges::generate(device, [&] { return float(1 + random() % 254); });
            const CmmGamutBoundary::Match match = gamut.lookUp(diamond(device));
            missed += !match.inside || distance(match.device, device) > 0.5;
        }
        CHECK(missed == 0);
    }
}

TEST_CASE("colours outside move to the surface, keeping lightness and hue") {
    // In the first row a is 102 from neutral and the box ends at 51, so b is halved too, from 51
    // to 25.5. The device values follow from the box: (244 - 142) / 0.8 = 127.5 and (153.5 - 77) /
    // 0.4 = 191.25. A J of 300 stays in the clipped colour, though the device value stops at 0,
    // which prints 244.
    const struct {
        float centre;
        CmmTriple jab, clipped, device;
    } cases[] = {
        {128, {142, 230, 179}, {142, 179, 153.5f}, {127.5f, 255, 191.25f}},
        {128, {142, 26, 26}, {142, 77, 77}, {127.5f, 0, 0}},  // through an edge
        {128,
         {142, 230, 127.99999f},
         {142, 179, 128},
         {127.5f, 255, 127.5f}},  // a full turn of hue
        {128, {300, 138, 128}, {300, 138, 128}, {0, 152.5f, 127.5f}},
        {128, {-9, 128, 255}, {-9, 128, 179}, {255, 127.5f, 255}},
        // The neutral axis lies outside: too pale, and on the wrong side.
        {199, {142, 133, 128}, {142, 148, 128}, {127.5f, 0, 127.5f}},
        {199, {142, 100, 128}, {142, 148, 128}, {127.5f, 0, 127.5f}},
    };
    for (const auto& [centre, jab, clipped, device] : cases) {
        CAPTURE(jab[1]);
        const auto gamut = std::make_shared<CmmGamutBoundary>(box(5, centre));
        const CmmGamutBoundary::Match match = gamut->lookUp(jab);
        CHECK(!match.inside);
        CHECK(distance(match.clipped, clipped) < 0.01);
        CHECK(distance(match.device, device) < 0.01);
        const CmmTriple centred = {jab[0], jab[1] - 128, jab[2] - 128};
        CHECK(distance(CmmApply(*CmmGamutClipStageCreate(gamut), centred),
                       {clipped[0], clipped[1] - 128, clipped[2] - 128}) < 0.01);
    }
}

TEST_CASE("white and black, and all beyond them, are the corners exactly") {
    const CmmGamutBoundary gamut(diamond, 8);
    for (const float beyond : {0.0f, 20.0f}) {
        // The diamond's own white has b at 128.5, so even a colour half a unit beside it must give
        // the corner, with no tolerance.
        CHECK(gamut.lookUp({250 + beyond, 128, 128}).device == CmmTriple{0, 0, 0});
        CHECK(gamut.lookUp({20.5f - beyond, 128, 128}).device == CmmTriple{255, 255, 255});
    }
}

TEST_CASE("flat parts of a gamut are never interpolated in") {
    // The first colorant does nothing beyond 102.
    const auto model = [](CmmTriple d) { return diamond({std::min(d[0], 102.0f), d[1], d[2]}); };
    const CmmGamutBoundary gamut(model, 5);
    const CmmGamutBoundary::Match match = gamut.lookUp(diamond({200, 150, 150}));
    // Only colours are compared: first amounts of 200 and 102 print the same, so the device values
    // have no single right answer.
    CHECK(distance(model(match.device), match.clipped) < 0.2);

    // One model has a constant J and the other no usable colours, so neither encloses a volume,
    // and lookups must fall back to zeros, even for a colour that lies in the plane.
    const CmmGamutBoundary plane([](const CmmTriple& d) { return CmmTriple{-5, d[0], d[1]}; }, 2);
    const CmmGamutBoundary undefined([](const CmmTriple&) { return CmmTriple{NAN, 1e30f, 0}; }, 2);
    for (const CmmTriple& jab :
         {CmmTriple{-5, 100, 100}, {NAN, INFINITY, NAN}, {9, 1e38f, -1e38f}}) {
        CHECK(plane.lookUp(jab).device == CmmTriple{});
        CHECK(undefined.lookUp(jab).device == CmmTriple{});
        // The distance from zero is finite only if all three device values are.
        CHECK(std::isfinite(distance(gamut.lookUp(jab).device, {})));
    }
}
