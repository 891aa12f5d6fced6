/*
 * Checks both spectral stages against each other and against the known whites of three daylights,
 * then the illuminants they refuse. A flat spectrum of 127.5 stands for the perfect reflector,
 * whose XYZ is the white itself.
 */
#include "color/science/spectra.h"

#include <algorithm>

#include "color/profiles/test_profiles.h"

TEST_CASE("a surface that reflects everything has the white of its daylight") {
    const struct {
        CmmSpectralParams parameters;
        std::vector<float> white;
        double tolerance;
    } kCases[] = {
        {{}, {122.93f, 127.5f, 105.15f}, 0.01},
        {{CmmObserver::Cie1931, CmmDaylightSpectrum(7504)}, {121.09f, 127.5f, 156.36f}, 0.25},
        {{CmmObserver::Cie1964, CmmDaylightSpectrum(6504)}, {120.88f, 127.5f, 136.81f}, 0.25},
    };
    for (const auto& c : kCases) {
        CmmStagePtr toXyz, toSpectrum;
        REQUIRE(CmmSpectrumToXyzCreate(toXyz, c.parameters) == CMM_OK);
        REQUIRE(CmmXyzToSpectrumCreate(toSpectrum, c.parameters) == CMM_OK);
        std::vector<float> spectrum(CMM_SPECTRUM_BANDS, 127.5f), xyz(3);
        toXyz->eval(0, spectrum, xyz);
        CHECK(largestGap(xyz, c.white) < c.tolerance);

        toSpectrum->eval(0, c.white, spectrum);
        CHECK(std::ranges::count(spectrum, 0.0f) == 33);
        CHECK((spectrum[7] > 0 && spectrum[18] > 0 && spectrum[22] > 0));  // 450, 560, 600 nm
        // The tolerance is tighter than for the whites above, since both stages derive from the
        // same weights and errors of the tables cancel.
        toXyz->eval(0, spectrum, xyz);
        CHECK(largestGap(xyz, c.white) < 0.001);
    }
}

TEST_CASE("an illuminant that leaves nothing to see is refused when the stage is made") {
    CmmStagePtr stage;
    CmmSpectralParams parameters;
    // Index 18 is the peak of y. The other bands still give luminance, so only the way to a
    // spectrum fails.
    parameters.illuminant[18] = 0;
    CHECK(CmmSpectrumToXyzCreate(stage, parameters) == CMM_OK);
    CHECK(CmmXyzToSpectrumCreate(stage, parameters) == CMM_SINGULAR);
    parameters.illuminant = {};
    CHECK(CmmSpectrumToXyzCreate(stage, parameters) == CMM_SINGULAR);
}
