/*
 * Runs sample colours through worlds made with and without the preserving flags and compares the
 * results. The world without a flag is the measure: colours that a flag does not concern must come
 * out exactly equal to it. Where a flag changes the inks, a further world from the press to Lab
 * tells whether lightness or colour survived. Channels run from 0 to 255, so {0, 0, 0, 255} is
 * full black ink alone.
 */
#include "color/profiles/preserve.h"

#include <algorithm>

#include "color/profiles/test_profiles.h"

// The order matters to the combined test, where bit i of its mask switches on entry i: mask 5 is
// the first flag with the third.
constexpr uint32_t kFlags[] = {CMM_FLAG_PRESERVE_K, CMM_FLAG_KEEPBLACK, CMM_FLAG_PUREPRIMARIES};
constexpr uint32_t kFast = CMM_FLAG_FAST;

static CmmProfilePtr press() {
    return loadProfile(kBuiltIn, "swop.icm");
}
static CmmProfilePtr otherPress() {
    return loadProfile(kSystem, "ghostscript/default_cmyk.icc");
}
static CmmProfilePtr srgb() {
    return loadProfile(kBuiltIn, "sRGB.icm");
}

TEST_CASE("black and grey keep to black ink") {
    const CmmWorldPtr plain = makeWorld({otherPress(), press()}, 1, kFast);
    const CmmWorldPtr kept = makeWorld({otherPress(), press()}, 1, kFast | CMM_FLAG_PRESERVE_K);
    const CmmWorldPtr lightness =
        makeWorld({press(), spaceProfile(CmmSignature("Lab "))}, 1, kFast);
    const std::vector<float> gray = convert(*kept, {0, 0, 0, 150});
    CHECK(largestGap({gray[0], gray[1], gray[2]}, {0, 0, 0}) == 0);
    // The plain conversion mixes inks for this grey; its Lab lightness is what black ink alone has
    // to reach, within half a step of 255.
    const float wanted = convert(*lightness, convert(*plain, {0, 0, 0, 150}))[0];
    CHECK(std::abs(convert(*lightness, gray)[0] - wanted) < 0.5);
    // A trace of cyan is enough to make the input more than black ink, so the flag must not touch
    // it.
    CHECK(convert(*kept, {2, 0, 0, 150}) == convert(*plain, {2, 0, 0, 150}));

    const CmmWorldPtr fromRgb = makeWorld({srgb(), press()}, 1, kFast | CMM_FLAG_PRESERVE_K);
    CHECK(largestGap(convert(*fromRgb, {0, 0, 0}), {0, 0, 0, 255}) < 0.01);
    CHECK(largestGap(convert(*fromRgb, {255, 255, 255}), {0, 0, 0, 0}) < 0.01);
    const std::vector<float> middle = convert(*fromRgb, {128, 128, 128});
    CHECK(middle[0] + middle[1] + middle[2] < 0.01);
    CHECK(middle[3] > 100);
    const CmmWorldPtr plainRgb = makeWorld({srgb(), press()}, 1, kFast);
    CHECK(convert(*fromRgb, {200, 60, 40}) == convert(*plainRgb, {200, 60, 40}));
}

TEST_CASE("the share of black survives with the colour") {
    const CmmWorldPtr plain = makeWorld({otherPress(), press()}, 1, kFast);
    const CmmWorldPtr kept = makeWorld({otherPress(), press()}, 1, kFast | CMM_FLAG_KEEPBLACK);
    const CmmWorldPtr lab = makeWorld({press(), spaceProfile(CmmSignature("Lab "))}, 1, kFast);
    for (const std::vector<float>& inks :
         {std::vector<float>{60, 50, 50, 120}, {120, 100, 100, 0}, {0, 100, 40, 60}}) {
        CAPTURE(inks[0]);
        const std::vector<float> result = convert(*kept, inks);
        CHECK(largestGap(convert(*lab, result), convert(*lab, convert(*plain, inks))) < 1.5);
        // Black against the strongest of the other inks: {60, 50, 50, 120} gives 120 / (120 + 60)
        // = 0.67, and {0, 100, 40, 60} gives 60 / 160 = 0.375.
        const auto share = [](const std::vector<float>& v) {
            return v[3] / (v[3] + std::max({v[0], v[1], v[2]}));
        };
        CHECK(std::abs(share(result) - share(inks)) < 0.02);
    }
}

TEST_CASE("pure colours stay pure") {
    struct Case {
        std::vector<float> rgb;
        std::vector<bool> none;  // inks that must be absent
    };
    // An ink is absent where its complement in the source is full: red 255 means no cyan, while
    // magenta and yellow keep the plain result to the last bit.
    const Case cases[] = {{{255, 0, 0}, {true, false, false}},
                          {{0, 255, 255}, {false, true, true}},
                          {{255, 255, 255}, {true, true, true}}};
    const CmmWorldPtr plain = makeWorld({srgb(), press()}, 0, kFast);
    const CmmWorldPtr pure = makeWorld({srgb(), press()}, 0, kFast | CMM_FLAG_PUREPRIMARIES);
    for (const Case& c : cases) {
        const std::vector<float> before = convert(*plain, c.rgb), after = convert(*pure, c.rgb);
        for (size_t i = 0; i < 3; i++)
            CHECK(after[i] == (c.none[i] ? 0.0f : before[i]));
    }
    // Half green makes orange neither one pure ink nor two, so the stage lets it through.
    CHECK(convert(*pure, {255, 128, 0}) == convert(*plain, {255, 128, 0}));
    // Grey has no primaries that it could keep.
    const CmmProfilePtr gray = loadProfile(kBuiltIn, "sGray.icm");
    CHECK(convert(*makeWorld({srgb(), gray}, 0, CMM_FLAG_PUREPRIMARIES), {255, 0, 0})[0] < 200);
}

TEST_CASE("the flags work together, and where they have nothing to do") {
    const CmmProfilePtr from[] = {otherPress(), srgb()};
    for (const CmmProfilePtr& source : from) {
        const std::vector<float> black =
            source == from[0] ? std::vector<float>{0, 0, 0, 255} : std::vector<float>{0, 0, 0};
        // Goes through the seven combinations that have at least one flag.
        for (uint32_t mask = 1; mask < 8; mask++) {
            uint32_t flags = kFast;
            for (int i = 0; i < 3; i++)
                flags |= mask >> i & 1 ? kFlags[i] : 0;
            CAPTURE(mask);
            const CmmWorldPtr world = makeWorld({source, press()}, 1, flags);
            CHECK(world->inputs == black.size());
            CHECK(world->outputs == 4);
            const std::vector<float> inks = convert(*world, black);
            CHECK(inks[3] > 200);
            // Only the first flag promises black ink alone. With a CMYK source, the second flag in
            // masks 3 and 7 may bring other inks back, so those are left out here.
            if (mask == 1 || mask == 5 || (mask & 1 && black.size() == 3))
                CHECK(inks[0] + inks[1] + inks[2] == 0);
            // Colour spaces and screens get no inks.
            CHECK(largestGap(convert(*makeWorld({source, srgb()}, 1, flags), black),
                             convert(*makeWorld({source, srgb()}, 1, kFast), black)) < 0.01);
        }
    }
}

TEST_CASE("colours out of gamut lose their saturation before they are converted") {
    const CmmProfilePtr lab = spaceProfile(CmmSignature("Lab "));
    const CmmWorldPtr world = makeWorld({lab, press()}, 1, kFast | CMM_FLAG_DESATURATE);
    const CmmWorldPtr plain = makeWorld({lab, press()}, 1, kFast);
    // With 128 as the neutral value, a is +10 and b is -10: a muted colour inside the gamut, which
    // must not change.
    CHECK(convert(*world, {150, 138, 118}) == convert(*plain, {150, 138, 118}));
    // Here a is +127, far outside, so the colour falls back to the neutral of the same lightness.
    CHECK(convert(*world, {150, 255, 128}) == convert(*plain, {150, 128, 128}));
}
