// CIECAM02 (CIE 159:2004) with two changes. Adapted cone responses reach the compression through a
// matrix of the engine's own, and through the inverse of a logistic curve, which keeps them finite
// on the way back. Lightness keeps its sign, so that colours darker than black survive a round
// trip. The arithmetic is double but where a float stands.
#include "color/science/appearance.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

using Vector = std::array<double, 3>;
using Matrix = std::array<Vector, 3>;

// The CAT02 matrix of CIECAM02. The four matrices form two pairs of inverses, this one with
// kConesToXyz and kConesToResponses with kResponsesToCones; a change to one needs the matching
// change to its partner, or round trips drift.
constexpr Matrix kXyzToCones = {
    {{0.7328, 0.4296, -0.1624}, {-0.7036, 1.6975, 0.0061}, {0.0030, 0.0136, 0.9834}}};
constexpr Matrix kConesToXyz = {{{1.0961238208, -0.2788690002, 0.1827451794},
                                 {0.454369042, 0.4735331543, 0.0720978037},
                                 {-0.0096276087, -0.0056980312, 1.01532564}}};
constexpr Matrix kConesToResponses = {{{0.4912572992, 0.4251938152, 0.0835598469},
                                       {0.0682495052, 0.8734303173, 0.0583247212},
                                       {-0.0024425108, -0.01337628, 1.0158186946}}};
constexpr Matrix kResponsesToCones = {{{2.1828883348, -1.0644637999, -0.1184436369},
                                       {-0.170770375, 1.2271796503, -0.0564129848},
                                       {0.003, 0.0136, 0.9834}}};

// Cosine and sine of 2 radians. With them cos(h + 2), which the hue term needs, follows from the
// cosine and sine of h by the addition theorem, without working out the angle.
constexpr double kCos2 = -0.4161468365, kSin2 = 0.909297427;

Vector operator*(const Matrix& m, const Vector& v) {
    Vector product;
    for (size_t r = 0; r < 3; r++)
        product[r] = m[r][0] * v[0] + m[r][1] * v[1] + m[r][2] * v[2];
    return product;
}

// From the engine's encoding to Y = 100 for white.
Vector percent(const float* xyz) {
    // A white with Y = 127.5 in the encoding becomes 100.
    return {xyz[0] * 200.0 / 255.0, xyz[1] * 200.0 / 255.0, xyz[2] * 200.0 / 255.0};
}

// What the formulas need of the viewing conditions.
struct CmmCamFactors {
    // The members have to stay doubles, since makeStage views the whole struct as an array of them
    // to check the values. kDefaultFactors fills them by position, so their order matters as well.
    double luminanceLevel;     // FL
    double induction;          // Nbb and Ncb
    double whiteResponse;      // Aw
    double backgroundChroma;   // (1.64 - 0.29^n)^0.73
    double chromaFactor;       // that, times (12500 / 13 Nc Ncb)^0.9
    double lightnessExponent;  // c z
    double inverseFactor;      // 5750000 / 13 Nc Ncb
    Vector adaptation;         // of each cone
    double responseScale;      // Nbb / Aw
};

// What CmmCam02Conditions would work out, up to rounding, for complete adaptation, an average
// surround and a background of a fifth of the white: the exponent, for one, is 0.69 * (1.48 +
// sqrt(0.2)) = 1.3298.
constexpr CmmCamFactors kDefaultFactors = {
    0.6827770106, 1.000304005, 37.15273924, 0.8952178848,
    433.2290310,  1.329777381, 442442.1559, {0.9976824232, 0.9763295006, 1.2080224886},
    0.02692409833};

// The logistic curve runs from kLowest to kHighest, and near the identity through 0, 50 and 100.
constexpr double kLowest = -39.05, kHighest = 139.05, kRange = 178.1, kWidth = 39.369005;
// What stands for the infinity at its ends.
constexpr double kSaturated = 3539799.69;

double CmmCam02Compress(double luminanceLevel, double x) {
    // At the ends and beyond them the logarithm would be infinite or undefined, so such responses
    // get a fixed large value instead. The curve misses 0 by a little: x = 0 gives y of about
    // 0.0017, which is why black ends up at a lightness code of 0.58.
    const double y = x >= kHighest  ? kSaturated
                     : x <= kLowest ? -kSaturated
                                    : 50 - kWidth * std::log(kRange / (x - kLowest) - 1);
    // The power is taken of the magnitude and the sign put back afterwards, as a negative base
    // with a fractional exponent gives NaN.
    const double p = std::pow(std::min(std::abs(y), kSaturated) * luminanceLevel / 100, 0.42);
    return std::copysign(400 * p / (p + 27.13), y) + 0.1;
}

double CmmCam02Expand(double luminanceLevel, double response) {
    // The limit keeps the divisor 400 - t at 100 or more. It matches kSaturated: at a luminance
    // level of 1, t = 300 gives 27.13 * 300 / 100 = 81.39, whose power 1 / 0.42 is about 35398, a
    // hundredth of kSaturated.
    const double t = std::min(std::abs(response - 0.1), 300.0);
    const double p = std::copysign(std::pow(27.13 * t / (400 - t), 1 / 0.42), response - 0.1);
    // However large p is, the logistic curve brings the result back between kLowest and kHighest.
    return kRange / (std::exp((50 - p * 100 / luminanceLevel) / kWidth) + 1) + kLowest;
}

Vector compressedResponses(const CmmCamFactors& factors, const Vector& xyz) {
    // The gains apply to the cones, before the second matrix mixes them. The inverse function has
    // to undo these steps in the opposite order.
    Vector cones = kXyzToCones * xyz;
    for (size_t c = 0; c < 3; c++)
        cones[c] *= factors.adaptation[c];
    Vector responses = kConesToResponses * cones;
    for (double& response : responses)
        response = CmmCam02Compress(factors.luminanceLevel, response);
    return responses;
}

double achromatic(const Vector& responses) {
    // The constant makes the sum 0 for three responses of 0.1, the value that compression gives to
    // a zero signal: 0.2 + 0.1 + 0.005 = 0.305.
    return 2 * responses[0] + responses[1] + responses[2] / 20 - 0.305;
}

CmmCamFactors CmmCam02Conditions(const CmmCamConditions& conditions) {
    struct Surround {
        double impact, factor;  // c; Nc and F
    };
    const Surround surround = conditions.surround >= 0.2f ? Surround{0.69, 1.0}
                              : conditions.surround > 0   ? Surround{0.59, 0.9}
                                                          : Surround{0.525, 0.8};
    const Vector white = percent(conditions.white.data());
    const double field = conditions.adaptingLuminance;
    // With 63.66 cd/m² and an average surround the derived degree is about 0.91, which is how a
    // default CmmCamConditions comes to differ from kDefaultFactors.
    const double degree = conditions.adaptation < 0
                              ? surround.factor * (1 - std::exp((-field - 42) / 92) / 3.6)
                              : conditions.adaptation;
    // The background relative to the white; without a background of its own this is 0.2.
    const double n = (conditions.background > 0 ? conditions.background : white[1] / 5) / white[1];
    const double k4 = std::pow(1 / (5 * field + 1), 4);

    CmmCamFactors f;
    // In bright surroundings the second term decides: for 63.66 cd/m², k4 is about 1e-10 and 0.1 *
    // cbrt(318.3) gives 0.6828.
    f.luminanceLevel =
        0.2 * k4 * (5 * field) + double(0.1f) * (1 - k4) * (1 - k4) * std::cbrt(5 * field);
    f.induction = 0.725 * std::pow(n, -0.2);
    const Vector cones = kXyzToCones * white;
    // A degree of 1 scales the cones of the white to its Y, so that it turns neutral; a degree of
    // 0 leaves them as they are.
    for (size_t c = 0; c < 3; c++)
        f.adaptation[c] = degree * white[1] / cones[c] + 1 - degree;
    // compressedResponses reads the luminance level and the adaptation from the struct being
    // filled, so both must be set by now. The last factor in turn needs this response.
    f.whiteResponse = achromatic(compressedResponses(f, white)) * f.induction;
    f.backgroundChroma = std::pow(1.64 - std::pow(0.29, n), 0.73);
    f.chromaFactor =
        std::pow(12500.0 / 13 * surround.factor * f.induction, 0.9) * f.backgroundChroma;
    f.lightnessExponent = surround.impact * (1.48 + std::sqrt(n));
    f.inverseFactor = 5.75e6 * surround.factor * f.induction / 13;
    f.responseScale = f.induction / f.whiteResponse;
    return f;
}

double signedPower(double base, double exponent) {
    return std::copysign(std::pow(std::abs(base), exponent), base);
}

void forward(const float* in, float* out, const void* parameters) {
    // The parameters here are finished factors, not the CmmCamConditions that the public functions
    // take. The same goes for inverse.
    const CmmCamFactors& f = *static_cast<const CmmCamFactors*>(parameters);
    const Vector responses = compressedResponses(f, percent(in));
    const auto [red, green, blue] = responses;
    const double lightness =
        signedPower(achromatic(responses) * f.responseScale, f.lightnessExponent);
    out[0] = float(255 * lightness);
    // Neutral until proven otherwise: the early returns below leave the colour grey.
    out[1] = out[2] = 128.0f;

    const double a = (11 * red - 12 * green + blue) / 11, b = (red + green - 2 * blue) / 9;
    const double radius = float(std::sqrt(a * a + b * b));
    const double sum = red + green + 1.05 * blue;
    // Written as a negation so that NaN returns here too. Past this point the division by the
    // radius and the power of e are defined.
    if (!(radius > 1e-6 && sum > 0))
        return;
    const double cosine = a / radius, sine = b / radius;
    // The bracket is cos(h + 2) + 3.8 and so at least 2.8. The constant factors of the formula are
    // already in chromaFactor.
    const double e = (kCos2 * cosine - kSin2 * sine + 3.8) * radius / sum;
    if (e <= 1e-6)
        return;
    // Lightness is negative for colours darker than black; its magnitude lets them keep a chroma.
    const double chroma = std::sqrt(std::abs(lightness)) * std::pow(e, 0.9) * f.chromaFactor;
    out[1] = float(chroma * cosine + 128);
    out[2] = float(chroma * sine + 128);
}

void inverse(const float* in, float* out, const void* parameters) {
    constexpr double kSmallestDivisor = 1e6;
    const CmmCamFactors& f = *static_cast<const CmmCamFactors*>(parameters);
    const double lightness = in[0] / 255.0f, a = in[1] - 128.0f, b = in[2] - 128.0f;
    const double square = a * a + b * b;
    const double e = 3.8 * std::sqrt(square) + kCos2 * a - kSin2 * b;
    // Chroma to the power 10/9, which undoes the 0.9 of the forward direction. Divided by t below,
    // it would be the forward direction's e with its constants, but q combines the two so that a
    // lightness of 0 causes no division by zero.
    const double w = std::pow(square, 5.0 / 9);
    const double t = std::pow(std::sqrt(std::abs(lightness)) * f.backgroundChroma, 10.0 / 9);
    const double response = f.whiteResponse * signedPower(lightness, 1 / f.lightnessExponent);
    // 460 / 1403 is 1 / 3.05, and 3.05 is the sum of the weights in achromatic. This is therefore
    // the response that the three channels share when there is no chroma; an achromatic response
    // of 0 gives 0.1.
    const double gray = (response / f.induction + 0.305) * (460.0 / 1403);
    const double q = (220 * a + 2160 * b) * w + f.inverseFactor * e * t;
    // Keeps the divisor away from zero on either side. For a grey w is 0, so k is 0 and the three
    // responses become equal to gray.
    const double k = w / (q > 0 ? std::max(q, kSmallestDivisor) : std::min(q, -kSmallestDivisor));

    Vector responses = {451 * a + 288 * b, -891 * a - 261 * b, -220 * a - 6300 * b};
    for (double& value : responses)
        value = CmmCam02Expand(f.luminanceLevel, (value * k + 1) * gray);
    Vector cones = kResponsesToCones * responses;
    for (size_t c = 0; c < 3; c++)
        cones[c] /= f.adaptation[c];
    const Vector xyz = kConesToXyz * cones;
    for (size_t c = 0; c < 3; c++)
        out[c] = float(xyz[c] * 255 / 200);
}

// Given conditions are worked out again on each call; a stage from makeStage does this once, at
// its creation.
CmmCamFactors factorsOf(const void* conditions) {
    return conditions ? CmmCam02Conditions(*static_cast<const CmmCamConditions*>(conditions))
                      : kDefaultFactors;
}

CmmStatus makeStage(CmmStagePtr& stage, CmmStageFunction function,
                    const CmmCamConditions& conditions) {
    const CmmCamFactors factors = CmmCam02Conditions(conditions);
    // One direction divides by what the other multiplies with.
    const auto all = std::bit_cast<std::array<double, sizeof factors / sizeof(double)>>(factors);
    // isnormal rejects zero, subnormals, infinities and NaN. A white with Y = 0 and no background
    // is caught because 0 / 0 makes the background ratio NaN. The stage is left untouched then.
    if (!std::ranges::all_of(all, [](double factor) { return std::isnormal(factor); }))
        return CMM_INVALID;
    stage = CmmParamStageCreate(function, 3, 3, &factors, sizeof factors);
    return CMM_OK;
}

}  // namespace

void CmmCam02Forward(const float* in, float* out, const void* conditions) {
    const CmmCamFactors factors = factorsOf(conditions);
    forward(in, out, &factors);
}

void CmmCam02Inverse(const float* in, float* out, const void* conditions) {
    const CmmCamFactors factors = factorsOf(conditions);
    inverse(in, out, &factors);
}

CmmStatus CmmCam02ForwardCreate(CmmStagePtr& stage, const CmmCamConditions& conditions) {
    return makeStage(stage, forward, conditions);
}

CmmStatus CmmCam02InverseCreate(CmmStagePtr& stage, const CmmCamConditions& conditions) {
    return makeStage(stage, inverse, conditions);
}
