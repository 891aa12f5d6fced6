/*
 * Compares each conversion with fixed values or with its own inverse. The first test takes ends
 * and special points, the second sends a grid of colours there and back, and the last covers the
 * functions that need a medium's white or black. `apply` makes the calls and `distance` reduces
 * three components to their largest gap, so that one tolerance bounds them all.
 */
#include "color/science/spaces.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <array>
#include <cmath>

namespace {

using Color = std::array<float, 3>;
using Convert = void (*)(const float*, float*, const void*);

constexpr Color kWhite{122.9355f, 127.5f, 105.17474f};

// Null parameters mean D50 to the conversions with a white point; the media functions need three
// floats here. `out` starts uninitialised, so `convert` must write all three values.
Color apply(Convert convert, const Color& in, const void* parameters = nullptr) {
    Color out;
    convert(in.data(), out.data(), parameters);
    return out;
}

// A NaN in `a` counts as 1e9, beyond each tolerance here; std::max alone would keep the earlier
// gap and hide it.
double distance(const Color& a, const Color& b) {
    double most = 0;
    for (int c = 0; c < 3; c++)
        most = std::max(most, std::isnan(a[c]) ? 1e9 : double(std::abs(a[c] - b[c])));
    return most;
}

}  // namespace

TEST_CASE("known colours have their known places") {
    struct Case {
        Convert convert;
        Color in, out;
        double tolerance = 1e-3;
    };
    // In the second polar row a is 0 and b is 28 - 128 = -100, an angle of 270 degrees, stored as
    // 270 / 360 * 255 = 191.25. Hue also has a period of 255, so -10 and 245 give the same colour.
    static const Case kCases[] = {
        {CmmXyzToLab, kWhite, {255, 128, 128}},
        {CmmXyzToLab, {0, 0, 0}, {0, 128, 128}},
        {CmmLabToXyz, {0, 128, 128}, {0, 0, 0}, 1e-4},
        {CmmLabToXyz, {20, 0, 128}, {0, 1.1071f, 0.9132f}},  // no negative X
        {CmmCartesianToPolar, {9, 128, 128}, {9, 0, 0}},
        {CmmCartesianToPolar, {9, 128, 28}, {9, 140.869f, 191.25f}},
        {CmmXyzToLuv, {0, 0, 0}, {0, 127.5f, 127.5f}},
        {CmmXyzToLuv, kWhite, {255, 127.5f, 127.5f}},
        {CmmXyzToYxy, {0, 0, 0}, {0, 85, 85}},
        {CmmYxyToXyz, {100, 80, 0}, {0, 50, 0}},
        {CmmRgbToHls, {77, 77, 77}, {0, 77, 0}},
        {CmmRgbToHls, {255, 0, 0}, {0, 127.5f, 255}},
        {CmmRgbToHls, {0, 255, 0}, {85, 127.5f, 255}},
        {CmmRgbToHls, {0, 0, 255}, {170, 127.5f, 255}},
        {CmmHlsToRgb, {255, 100, 200}, apply(CmmHlsToRgb, {0, 100, 200})},
        {CmmHlsToRgb, {-10, 100, 200}, apply(CmmHlsToRgb, {245, 100, 200})},
        {CmmXyzToSrgb, kWhite, {255, 255, 255}, 0.01},
        {CmmXyzToSrgb, {200, 200, 200}, {255, 255, 255}, 0.01},
        {CmmSrgbToXyz, {255, 255, 255}, kWhite},
        {CmmXyzToRgbd, kWhite, {47.813f, 47.813f, 47.813f}},
        {CmmXyzToRgbd, {0, 0, 0}, {15.9377f, 15.9377f, 15.9377f}},
        {CmmSrgbToYcbcr, {255, 255, 255}, {255, 128, 128}},
        {CmmYcbcrToSrgb, {99, 128, 128}, {99, 99, 99}, 0},
        {CmmWideGamutClip, {50, 60, 40}, {50, 60, 40}},
    };
    for (size_t i = 0; i < std::size(kCases); i++) {
        CAPTURE(i);
        const Color out = apply(kCases[i].convert, kCases[i].in);
        CAPTURE(out[0]);
        CAPTURE(out[1]);
        CAPTURE(out[2]);
        // `<=` lets the row with tolerance 0 pass on an exact match.
        CHECK(distance(out, kCases[i].out) <= kCases[i].tolerance);
    }
}

TEST_CASE("every conversion has its way back") {
    struct Case {
        Convert there, back;
        // False sends the grid through CmmSrgbToXyz first, so that the XYZ conversions start from
        // colours within sRGB.
        bool fromRgb;
        double tolerance;
    };
    static const Case kCases[] = {
        {CmmXyzToLab, CmmLabToXyz, false, 0.01},
        {CmmXyzToLuv, CmmLuvToXyz, false, 0.01},
        {CmmXyzToYxy, CmmYxyToXyz, false, 0.01},
        {CmmXyzToRgbd, CmmRgbdToXyz, false, 0.01},
        {CmmSrgbToXyz, CmmXyzToSrgb, true, 0.05},
        {CmmRgbToHls, CmmHlsToRgb, true, 0.01},
        {CmmSrgbToRgbd, CmmRgbdToSrgb, true, 0.01},
        {CmmSrgbToYcbcr, CmmYcbcrToSrgb, true, 0.05},
        {CmmCartesianToPolar, CmmPolarToCartesian, true, 0.01},
    };
    for (size_t i = 0; i < std::size(kCases); i++) {
        double worst = 0;
        // The base 9 digits of n pick the components, from 0 to 254.4: n = 100 has the digits 1,
        // 2, 1 and gives {31.8, 63.6, 31.8}.
        for (int n = 0; n < 9 * 9 * 9; n++) {
            Color in{n / 81 * 31.8f, n / 9 % 9 * 31.8f, n % 9 * 31.8f};
            if (!kCases[i].fromRgb)
                in = apply(CmmSrgbToXyz, in);
            worst =
                std::max(worst, distance(in, apply(kCases[i].back, apply(kCases[i].there, in))));
        }
        CAPTURE(i);
        CHECK(worst < kCases[i].tolerance);
    }
}

TEST_CASE("media white and black points move the ends and come back") {
    const Color black{5, 6, 7}, paper{110, 115, 90};
    // Black moves while D50 stays, so the range between them is compressed, not shifted.
    CHECK(distance(apply(CmmBlackPointAdd, {0, 0, 0}, black.data()), black) < 1e-4);
    CHECK(distance(apply(CmmBlackPointAdd, kWhite, black.data()), kWhite) < 1e-4);
    CHECK(distance(apply(CmmBlackPointRemove, black, black.data()), {0, 0, 0}) < 1e-4);
    CHECK(distance(apply(CmmMediaWhiteUnscale, kWhite, paper.data()), paper) < 1e-4);
    const Color clipped = apply(CmmWideGamutClip, {200, 10, 10});
    CHECK(distance(clipped, apply(CmmWideGamutClip, clipped)) < 0.01);
}
