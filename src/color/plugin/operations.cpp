// Operations check nothing: what a model divides by 0 follows the rules of floating point, and the
// model's result is made finite in the end.
#include "color/plugin/operations.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numbers>
#include <numeric>

#include "color/core/numbers.h"
#include "color/core/scratch.h"
#include "color/science/appearance.h"

namespace {

using Color = std::array<float, 3>;

constexpr double kRadians = std::numbers::pi / 180;
// Scales chroma: with both axes at 128 it is 128 * kRoot2, about 181, the top of the encoded
// range.
constexpr float kRoot2 = 1.4142135f;

// Truth is 0 in these models and falsehood 1, and CmmFunctorOr and CmmFunctorAnd read their inputs
// the same way.
float condition(bool holds) {
    return holds ? 0.0f : 1.0f;
}

// An angle within 0 and a whole turn.
float withinTurn(float angle, float turn) {
    if (!std::isfinite(angle))
        return 0;
    // fmod keeps the sign, so -400 becomes -40 and then 320. A full turn itself stays as it is.
    const float rest = angle > turn || angle < 0 ? std::fmod(angle, turn) : angle;
    return rest < 0 ? rest + turn : rest;
}

// The colour that stands in some place among the inputs.
Color colorAt(CmmFunctorIn in, size_t place) {
    // Place 2 means the values 6 to 8. The bounds are not checked, so the caller has to provide
    // that many.
    return {in[3 * place], in[3 * place + 1], in[3 * place + 2]};
}

Color cartesian(const Color& lch) {
    const double hue = withinTurn(lch[2], 360) * kRadians;
    return {lch[0], float(lch[1] * std::cos(hue)), float(lch[1] * std::sin(hue))};
}

// Anchors are weighed and mixed in XYZ, so Jab colours take the way over their encoding into
// CmmCam02Inverse.
Color xyzOf(const Color& jab) {
    Color encoded, xyz;
    CmmLabToEncoded(jab.data(), encoded.data(), nullptr);
    CmmCam02Inverse(encoded.data(), xyz.data(), nullptr);
    return xyz;
}

// The three colours are the columns of the matrix.
float determinant(const Color& a, const Color& b, const Color& c) {
    return a[0] * (b[1] * c[2] - b[2] * c[1]) - b[0] * (a[1] * c[2] - a[2] * c[1]) +
           c[0] * (a[1] * b[2] - a[2] * b[1]);
}

// How much of each anchor a colour has, from 0 to 1, by Cramer's rule.
Color weightsOf(const Color& color, const std::array<Color, 3>& anchors) {
    const float whole = determinant(anchors[0], anchors[1], anchors[2]);
    Color weights;
    for (size_t i = 0; i < 3; i++) {
        std::array<Color, 3> columns = anchors;
        columns[i] = color;
        // Anchors in one plane make `whole` 0 and the quotient infinite or not a number. The
        // comparison below turns the latter into 0, and the minimum turns infinity into 1.
        const float weight = determinant(columns[0], columns[1], columns[2]) / whole;
        weights[i] = weight > 0 ? std::min(weight, 1.0f) : 0.0f;
    }
    return weights;
}

}  // namespace

void CmmFunctorSelect(CmmFunctorIn in, CmmFunctorOut out) {
    // The first input is an index counted from 0 into those after it: with 1, 10, 20 it leads to
    // in[2], which is 20. An index of -1 gives the index itself, and others outside give 0. The 64
    // bits keep the + 1 from overflowing at the largest int32_t.
    const int64_t index = in.empty() ? 0 : int64_t(CmmToInteger<int32_t>(in[0])) + 1;
    out[0] = index >= 0 && index < std::ssize(in) ? in[size_t(index)] : 0.0f;
}

// Without inputs the product is 1.
void CmmFunctorMultiply(CmmFunctorIn in, CmmFunctorOut out) {
    out[0] = std::accumulate(in.begin(), in.end(), 1.0f, std::multiplies());
}

void CmmFunctorAdd(CmmFunctorIn in, CmmFunctorOut out) {
    out[0] = std::accumulate(in.begin(), in.end(), 0.0f);
}

void CmmFunctorMax(CmmFunctorIn in, CmmFunctorOut out) {
    // Without inputs there is no element to point to, hence the separate 0.
    out[0] = in.empty() ? 0.0f : *std::max_element(in.begin(), in.end());
}

void CmmFunctorMin(CmmFunctorIn in, CmmFunctorOut out) {
    out[0] = in.empty() ? 0.0f : *std::min_element(in.begin(), in.end());
}

void CmmFunctorDivide(CmmFunctorIn in, CmmFunctorOut out) {
    // Divisors closer to 0 than 1e-6 are moved out to it with their sign kept: 0.001 / -1e-7 is
    // computed as 0.001 / -1e-6 = -1000. Zero counts as positive.
    const bool tiny = std::abs(double(in[1])) < 1e-6;
    out[0] = in[0] / (!tiny ? in[1] : in[1] < 0 ? -1e-6f : 1e-6f);
}

void CmmFunctorDifference(CmmFunctorIn in, CmmFunctorOut out) {
    out[0] = in[0] - in[1];
}

void CmmFunctorGamma(CmmFunctorIn in, CmmFunctorOut out) {
    // The power is taken of the magnitude and the sign put back, since a negative base with a
    // broken exponent has no real power: -8 to 1/3 gives -2.
    const float power = float(std::pow(std::abs(double(in[0])), double(in[1])));
    out[0] = in[0] >= 0 ? power : -power;
}

// As in the three comparisons below, an input that is not a number makes the condition false,
// which gives 1.
void CmmFunctorLess(CmmFunctorIn in, CmmFunctorOut out) {
    out[0] = condition(in[0] < in[1]);
}

void CmmFunctorMore(CmmFunctorIn in, CmmFunctorOut out) {
    out[0] = condition(in[0] > in[1]);
}

void CmmFunctorLessOrEqual(CmmFunctorIn in, CmmFunctorOut out) {
    out[0] = condition(in[0] <= in[1]);
}

void CmmFunctorMoreOrEqual(CmmFunctorIn in, CmmFunctorOut out) {
    out[0] = condition(in[0] >= in[1]);
}

void CmmFunctorOr(CmmFunctorIn in, CmmFunctorOut out) {
    // Without inputs this gives 1, for false, while CmmFunctorAnd gives 0, for true.
    out[0] = condition(std::any_of(in.begin(), in.end(), [](float x) { return x == 0; }));
}

void CmmFunctorAnd(CmmFunctorIn in, CmmFunctorOut out) {
    out[0] = condition(std::all_of(in.begin(), in.end(), [](float x) { return x == 0; }));
}

void CmmFunctorWatch(CmmFunctorIn in, CmmFunctorOut out) {
    CmmCopyValues(in, out);
}

void CmmFunctorClip(CmmFunctorIn in, CmmFunctorOut out) {
    CmmCopyValues(in, out);
    std::transform(out.begin(), out.end(), out.begin(), CmmClampChannel);
}

void CmmFunctorDistance(CmmFunctorIn in, CmmFunctorOut out) {
    out[0] = std::hypot(in[0] - in[3], in[1] - in[4], in[2] - in[5]);
}

void CmmFunctorContrast(CmmFunctorIn in, CmmFunctorOut out) {
    const double value = std::clamp(double(in[0]), 0.0, 1.0);
    const double middle = std::clamp(double(in[1]), 0.0, 1.0);
    // The third input works as a width: its inverse is the steepness, from 1 to 10. Zero gives 10
    // whatever its sign, and negative values give 1.
    const double steepness = in[2] == 0 ? 10.0 : std::clamp(1.0 / in[2], 1.0, 10.0);
    const auto rise = [&](double x) { return 1 / (std::exp(steepness * (middle - x)) + 1); };
    // Stretches the S-curve so that 0 stays 0 and 1 stays 1. For 0.25 with the middle 0.5 and
    // steepness 10 this is (0.0759 - 0.0067) / (0.9933 - 0.0067), about 0.070.
    out[0] = float((rise(value) - rise(0)) / (rise(1) - rise(0)));
}

// Reads 18 values: the colour, the reference, the source and the target, all as lightness, chroma
// and hue, then six weights. The closer the reference is to the source, the further the colour
// moves to the target.
void CmmFunctorColorShift(CmmFunctorIn in, CmmFunctorOut out) {
    Color source = colorAt(in, 2), target = colorAt(in, 3);
    // For a paler reference both anchors move towards white, and the shift reaches less far.
    const float ratio = in[4] / source[1];
    float spread = 1;
    // With a reference of chroma 20 and a source of chroma 40 the ratio is 0.5: a source lightness
    // of 50 becomes 75, and the target's chroma is halved. A source without chroma gives no ratio
    // below 1 unless the reference's chroma is negative.
    if (ratio < 1) {
        source = {ratio * source[0] + (1 - ratio) * 100, in[4], source[2]};
        target = {ratio * target[0] + (1 - ratio) * 100, ratio * target[1], target[2]};
        spread = float(std::pow(double(ratio), 1.0 / 6));
    }
    float share = 0;
    // For a grey reference the spread is 0; the share then stays 0 and the colour unmoved, and
    // nothing is divided by 0.
    if (spread > 0.001f) {
        const Color reference = cartesian(colorAt(in, 1)), from = cartesian(source);
        const float l = (reference[0] - from[0]) / spread, a = (reference[1] - from[1]) / spread,
                    b = (reference[2] - from[2]) / spread;
        const CmmFunctorIn w = in.subspan(12);
        // The share falls from 1 at the source like a bell curve. With a lightness gap of 1 and ln
        // 2 as its weight, it is one half.
        share = std::exp(-(w[0] * l * l + w[1] * a * a + w[2] * b * b + w[3] * l * a +
                           w[4] * l * b + w[5] * a * b));
    }
    const Color color = cartesian(colorAt(in, 0)), to = cartesian(target);
    // Mixed on the axes and not by hue, so hues of 350 and 10 meet near 0 and not at 180.
    const auto mixed = [&](size_t i) { return (1 - share) * color[i] + share * to[i]; };
    out[0] = mixed(0);
    out[1] = std::hypot(mixed(1), mixed(2));
    out[2] = out[1] == 0 ? 0 : withinTurn(float(std::atan2(mixed(2), mixed(1)) / kRadians), 360);
    // The reference goes out unchanged behind the result.
    std::copy_n(&in[3], 3, &out[3]);
}

// Reads 31 values: the colour, the reference, three anchors, their three targets, the shares to
// keep, the exponents and the factor `cross`. The reference alone decides the weights, and the
// colour at place 0 is what gets moved.
void CmmFunctorPureColor(CmmFunctorIn in, CmmFunctorOut out) {
    const auto xyzAt = [&](size_t place) { return xyzOf(colorAt(in, place)); };
    const std::array<Color, 3> anchors = {xyzAt(2), xyzAt(3), xyzAt(4)};
    const Color weights = weightsOf(xyzAt(1), anchors);
    const Color keeps = colorAt(in, 8), exponents = colorAt(in, 9);
    const float cross = in[30];

    Color result = xyzAt(0);
    // The first anchor that outweighs the others decides.
    for (size_t i = 0; i < 3; i++) {
        const float second = weights[(i + 1) % 3], third = weights[(i + 2) % 3];
        // The others' weights count `cross` times against the anchor. A share to keep of 1 makes
        // the strength 0, so that anchor does nothing.
        const float strength = (weights[i] - (second + third) * cross) * (1 - keeps[i]);
        // Written this way round, it also skips a strength that is not a number.
        if (!(strength > 0))
            continue;
        // 1 when the other two anchors weigh the same, less the more one of them prevails; the
        // exponent sets how much that matters.
        const double balance = 1 - std::abs(second - third);
        const float purity = std::min(float(strength * std::pow(balance, exponents[i])), 1.0f);
        const Color target = xyzAt(5 + i);
        for (size_t c = 0; c < 3; c++) {
            // A share to keep of 0.25 puts the goal a quarter of the way back from the target to
            // the anchor.
            const float goal = (1 - keeps[i]) * target[c] + keeps[i] * anchors[i][c];
            result[c] = (1 - purity) * result[c] + purity * goal;
        }
        break;
    }
    Color encoded;
    CmmCam02Forward(result.data(), encoded.data(), nullptr);
    CmmEncodedToLab(encoded.data(), out.data(), nullptr);
    std::copy_n(&in[3], 3, &out[3]);
}

// Lightness 0 to 100 becomes 0 to 255, and the axes are moved by 128. Nothing is clamped here, but
// the way back does so. Each value depends only on the one in its own place, here and in the five
// conversions below.
void CmmLabToEncoded(const float* in, float* out, const void*) {
    out[0] = in[0] * 2.55f;
    out[1] = in[1] + 128;
    out[2] = in[2] + 128;
}

void CmmEncodedToLab(const float* in, float* out, const void*) {
    out[0] = CmmClampChannel(in[0]) / 2.55f;
    out[1] = CmmClampChannel(in[1]) - 128;
    out[2] = CmmClampChannel(in[2]) - 128;
}

void CmmLchToEncoded(const float* in, float* out, const void*) {
    out[0] = in[0] * 2.55f;
    out[1] = in[1] * 255 / 128 / kRoot2;
    out[2] = in[2] * 255 / 360;
}

void CmmEncodedToLch(const float* in, float* out, const void*) {
    out[0] = CmmClampChannel(in[0]) / 2.55f;
    out[1] = CmmClampChannel(in[1]) * 128 * kRoot2 / 255;
    // The hue is wrapped where the others are clamped: 300 stands for 45, about 63.5 degrees.
    out[2] = withinTurn(in[2], 255) * 360 / 255;
}

// An XYZ value of 1 becomes 127.5, so the encoded range reaches up to 2.
void CmmXyzToEncoded(const float* in, float* out, const void*) {
    std::transform(in, in + 3, out, [](float value) { return value * 255 * 0.5f; });
}

void CmmEncodedToXyz(const float* in, float* out, const void*) {
    std::transform(in, in + 3, out, [](float value) { return CmmClampChannel(value) * 2 / 255; });
}
