// A colour is the sum over all bands of reflectance, illuminant and colour-matching function. The
// tables are those of CIE 15; each function is scaled to a sum of 1 over our bands, so that light
// of equal energy has X = Y = Z although the bands end at 730 nm.
#include "color/science/spectra.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "color/core/scratch.h"

namespace {

// x, y and z of the two observers.
constexpr CmmSpectrum kMatchingFunctions[6] = {
    {0.001368f, 0.004243f, 0.01431f, 0.04351f, 0.13438f, 0.2839f,   0.34828f, 0.3362f,   0.2908f,
     0.19536f,  0.09564f,  0.03201f, 0.0049f,  0.0093f,  0.06327f,  0.1655f,  0.2904f,   0.43345f,
     0.5945f,   0.7621f,   0.9163f,  1.0263f,  1.0622f,  1.0026f,   0.85445f, 0.6424f,   0.4479f,
     0.2835f,   0.1649f,   0.0874f,  0.04677f, 0.0227f,  0.011359f, 0.00579f, 0.002899f, 0.00144f},
    {0.000039f, 0.00012f, 0.000396f, 0.00121f, 0.004f,   0.0116f,   0.023f,    0.038f,    0.06f,
     0.09098f,  0.13902f, 0.20802f,  0.323f,   0.503f,   0.71f,     0.862f,    0.954f,    0.99495f,
     0.995f,    0.952f,   0.87f,     0.757f,   0.631f,   0.503f,    0.381f,    0.265f,    0.175f,
     0.107f,    0.061f,   0.032f,    0.017f,   0.00821f, 0.004102f, 0.002091f, 0.001047f, 0.00052f},
    {0.00645f, 0.02005f, 0.06785f, 0.2074f, 0.6456f, 1.3856f,  1.74706f, 1.77211f, 1.6692f,
     1.28764f, 0.81295f, 0.46518f, 0.272f,  0.1582f, 0.07825f, 0.04216f, 0.0203f,  0.00875f,
     0.0039f,  0.0021f,  0.00165f, 0.0011f, 0.0008f, 0.00034f, 0.00019f, 0.00005f, 0.00002f,
     0,        0,        0,        0,       0,       0,        0,        0,        0},
    {0.00016f,  0.002362f, 0.01911f,  0.084736f, 0.204492f, 0.314679f, 0.383734f, 0.370702f,
     0.302273f, 0.195618f, 0.080507f, 0.016172f, 0.003816f, 0.037465f, 0.117749f, 0.236491f,
     0.376772f, 0.529826f, 0.705224f, 0.878655f, 1.01416f,  1.11852f,  1.12399f,  1.03048f,
     0.856297f, 0.647467f, 0.431567f, 0.268329f, 0.152568f, 0.081261f, 0.040851f, 0.019941f,
     0.009577f, 0.004553f, 0.002175f, 0.001045f},
    {0.000017f, 0.000253f, 0.002004f, 0.008756f, 0.021391f, 0.038676f, 0.062077f, 0.089456f,
     0.128201f, 0.18519f,  0.253589f, 0.339133f, 0.460777f, 0.606741f, 0.761757f, 0.875211f,
     0.961988f, 0.991761f, 0.99734f,  0.955552f, 0.868934f, 0.777405f, 0.658341f, 0.527963f,
     0.398057f, 0.283493f, 0.179828f, 0.107633f, 0.060281f, 0.0318f,   0.015905f, 0.007749f,
     0.003718f, 0.001768f, 0.000846f, 0.000407f},
    {0.000705f, 0.010482f, 0.086011f, 0.389366f, 0.972542f, 1.55348f,  1.96728f,  1.9948f,
     1.74537f,  1.31756f,  0.772125f, 0.415254f, 0.218502f, 0.112044f, 0.060709f, 0.030451f,
     0.013676f, 0.003988f, 0,         0,         0,         0,         0,         0,
     0,         0,         0,         0,         0,         0,         0,         0,
     0,         0,         0,         0},
};

// S0, S1 and S2.
constexpr CmmSpectrum kDaylight[3] = {
    {63.4f,  65.8f,  94.8f,  104.8f, 105.9f, 96.8f,  113.9f, 125.6f, 125.5f, 121.3f, 121.3f, 113.5f,
     113.1f, 110.8f, 106.5f, 108.8f, 105.3f, 104.4f, 100,    96,     95.1f,  89.1f,  90.5f,  90.3f,
     88.4f,  84,     85.1f,  81.9f,  82.6f,  84.9f,  81.3f,  71.9f,  74.3f,  76.4f,  63.3f,  71.7f},
    {38.5f, 35,    43.4f,  46.3f,  43.9f, 37.1f, 36.7f,  35.9f, 32.6f,  27.9f,  24.3f,  20.1f,
     16.2f, 13.2f, 8.6f,   6.1f,   4.2f,  1.9f,  0,      -1.6f, -3.5f,  -3.5f,  -5.8f,  -7.2f,
     -8.6f, -9.5f, -10.9f, -10.7f, -12,   -14,   -13.6f, -12,   -13.3f, -12.9f, -10.6f, -11.6f},
    {3,     1.2f,  -1.1f, -0.5f, -0.7f, -1.2f, -2.6f, -2.9f, -2.8f, -2.6f, -2.6f, -1.8f,
     -1.5f, -1.3f, -1.2f, -1,    -0.5f, -0.3f, 0,     0.2f,  0.5f,  2.1f,  3.2f,  4.1f,
     4.7f,  5.1f,  6.7f,  7.3f,  8.6f,  9.8f,  10.2f, 8.3f,  9.6f,  8.5f,  7,     7.6f},
};

using Weights = std::array<CmmSpectrum, 3>;

// The table holds x, y, z of the 1931 observer, then those of 1964, so y of 1964 is row 3 + 1 = 4.
// `component` must be below 3.
const CmmSpectrum& matchingFunction(const CmmSpectralParams& parameters, size_t component) {
    return kMatchingFunctions[(parameters.observer == CmmObserver::Cie1964 ? 3 : 0) + component];
}

// The start value 0.0 makes the sum run in double; 0.0f would add up in float.
double sumOf(const CmmSpectrum& spectrum) {
    return std::accumulate(spectrum.begin(), spectrum.end(), 0.0);
}

// What a reflectance of 1 in each band adds to X, Y and Z.
CmmStatus findWeights(Weights& weights, const CmmSpectralParams& parameters) {
    // Each function is first brought to a sum of 1, then weighted by the illuminant. With an
    // illuminant of 100 in each band all three rows sum to 100, and to 1 after the division below,
    // so a reflectance of 127.5 throughout gives X = Y = Z = 127.5.
    for (size_t c = 0; c < 3; c++) {
        const CmmSpectrum& function = matchingFunction(parameters, c);
        const double sum = sumOf(function);
        for (size_t i = 0; i < CMM_SPECTRUM_BANDS; i++)
            weights[c][i] = float(function[i] / sum) * parameters.illuminant[i];
    }
    // Row 1 is Y. Its sum has to be taken before the loop below, which rescales that row as well.
    const double luminance = sumOf(weights[1]);
    // Refuses zero, subnormal, infinite and NaN sums, none of which can serve as a divisor.
    if (!std::isnormal(luminance))
        return CMM_SINGULAR;
    // All rows share the divisor of Y, which keeps the illuminant's own ratio of X to Y to Z.
    // Dividing each row by its own sum would make every white neutral.
    for (CmmSpectrum& row : weights) {
        for (float& weight : row)
            weight = float(weight / luminance);
    }
    return CMM_OK;
}

// `in` must hold a value for each of the 36 bands; `out` receives X, Y and Z in the order of the
// rows. Negative sums become 0.
void spectrumToXyz(const float* in, float* out, const void* parameters) {
    for (const CmmSpectrum& row : *static_cast<const Weights*>(parameters))
        *out++ = float(std::max(std::inner_product(row.begin(), row.end(), in, 0.0), 0.0));
}

}  // namespace

CmmSpectrum CmmDaylightSpectrum(float temperature) {
    const double t = temperature / 1000.0;
    const double x = t <= 7 ? ((-4.607 / t + 2.9678) / t + 0.09911) / t + 0.244063
                            : ((-2.0064 / t + 1.9018) / t + 0.24748) / t + 0.23704;
    const double y = -3 * x * x + 2.87 * x - 0.275;
    const double m = 0.0241 + 0.2562 * x - 0.7341 * y;
    const double m1 = (-1.3515 - 1.7703 * x + 5.9114 * y) / m;
    const double m2 = (0.03 - 31.4424 * x + 30.0717 * y) / m;
    CmmSpectrum spectrum;
    // At index 18, which is 560 nm, S1 and S2 are 0 and S0 is 100, so the result is 100 for any
    // finite m1 and m2.
    for (size_t i = 0; i < CMM_SPECTRUM_BANDS; i++)
        spectrum[i] = float(kDaylight[0][i] + m1 * kDaylight[1][i] + m2 * kDaylight[2][i]);
    return spectrum;
}

CmmStatus CmmSpectrumToXyzCreate(CmmStagePtr& stage, const CmmSpectralParams& parameters) {
    Weights weights;
    CMM_TRY(findWeights(weights, parameters));
    // Weights is one contiguous block of floats without pointers, so its address and size describe
    // it completely.
    stage = CmmParamStageCreate(spectrumToXyz, CMM_SPECTRUM_BANDS, 3, &weights, sizeof weights);
    return CMM_OK;
}

// Three XYZ values cannot fix 36 bands, so all but three stay dark, and the heights of those three
// solve a 3 by 3 system.
CmmStatus CmmXyzToSpectrumCreate(CmmStagePtr& stage, const CmmSpectralParams& parameters) {
    Weights weights;
    CMM_TRY(findWeights(weights, parameters));
    std::array<size_t, 3> peaks;
    CmmMatrixStage lines(3, 3);
    for (size_t line = 0; line < 3; line++) {
        const CmmSpectrum& function = matchingFunction(parameters, line);
        // The peak is sought in the bare function, so the illuminant cannot move it. Both
        // observers peak at the indices 22, 18 and 7 for x, y and z.
        peaks[line] = size_t(std::ranges::max_element(function) - function.begin());
        for (size_t c = 0; c < 3; c++)
            lines.coefficients()[3 * c + line] = weights[c][peaks[line]];
    }
    // The matrix so far leads from line heights to XYZ, with one column for each line; its inverse
    // gives the heights. An illuminant of 0 at a peak leaves a column of zeros, which has no
    // inverse.
    CMM_TRY(CmmMatrix3Invert(lines));
    // Captured by value, because the stage outlives these locals.
    stage = CmmFunctionStageCreate(3, CMM_SPECTRUM_BANDS,
                                   [peaks, lines](std::span<const float> in, std::span<float> out) {
                                       std::array<float, 3> values;
                                       CmmCopyValues(in, values);
                                       lines.eval(0, values, values);
                                       CmmSpectrum spectrum{};
                                       // The heights are stored as solved, without limits: a
                                       // colour that the three lines cannot mix gets a negative
                                       // one.
                                       for (size_t line = 0; line < 3; line++)
                                           spectrum[peaks[line]] = values[line];
                                       CmmCopyValues(spectrum, out);
                                   });
    return CMM_OK;
}
