// Every function is one formula per channel. The precision of each step is part of its definition:
// float where nothing else stands, double where a function says so.
#include "color/science/spaces.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

namespace {

// Without a white the D50 of the engine is used. The functions that go from XYZ divide by its
// channels, so none of them may be zero.
const float* whiteOr(const void* white) {
    return white ? static_cast<const float*>(white) : CMM_D50.data();
}

// Where the cube root of the Lab formulas gives way to a straight line, and that line.
constexpr float kLinearLimit = 0.008856452f;
// The cube root of kLinearLimit, so that labCube changes from curve to line at the same point as
// labRoot.
constexpr float kRootLimit = 0.20689656f;  // 6/29
constexpr float kOffset = 0.13793103f;     // 4/29
constexpr float kSlope = 0.12841855f;      // 108/841

// An estimate from the bit pattern, a third of the exponent, and two steps of Halley's method.
float cubeRoot(float t) {
    // Dividing the bits by 3 also divides the exponent's bias, and the constant makes up for that.
    // For t = 1 the estimate is about 0.981, which the two steps bring to 1. The argument has to
    // be positive: a sign bit would be divided along with the exponent. labRoot sees to this.
    float y = std::bit_cast<float>(std::bit_cast<uint32_t>(t) / 3 + 709921077);
    for (int i = 0; i < 2; i++) {
        const float cube = y * y * y;
        y = y * (cube + 2 * t) / (2 * cube + t);
    }
    return y;
}

float labRoot(float t) {
    // Zero and negative ratios count as black: 4/29 is what the straight line has at 0, and it
    // makes a lightness of 1.16 * 4/29 - 0.16 = 0.
    if (t <= 0.0f)
        return kOffset;
    return t > kLinearLimit ? cubeRoot(t) : t * (841.0f / 108.0f) + kOffset;
}

float labCube(float t) {
    // Below 4/29 the line would turn negative, so XYZ stops at zero here.
    if (t < kOffset)
        return 0.0f;
    return t > kRootLimit ? t * t * t : (t - kOffset) * kSlope;
}

// Input and output must not overlap, since the first result is stored before the second row reads
// the input. The same holds for the float version.
void multiply(const double (&matrix)[3][3], const double* in, double* out) {
    for (int r = 0; r < 3; r++)
        out[r] = matrix[r][0] * in[0] + matrix[r][1] * in[1] + matrix[r][2] * in[2];
}

void multiply(const float (&matrix)[3][3], const float* in, float* out) {
    for (int r = 0; r < 3; r++)
        out[r] = matrix[r][0] * in[0] + matrix[r][1] * in[1] + matrix[r][2] * in[2];
}

}  // namespace

void CmmLabToXyz(const float* in, float* out, const void* white) {
    const float* w = whiteOr(white);
    // Code 255 is a lightness of 100 and gives (100 + 16) / 116 = 1, hence the Y of the white.
    // Codes of 128 for a and b add nothing, so the other two channels reach the white as well.
    const float fy = (in[0] * (100.0f / 255.0f) + 16.0f) / 116.0f;
    out[0] = w[0] * labCube(fy + (in[1] - 128.0f) / 500.0f);
    out[1] = w[1] * labCube(fy);
    out[2] = w[2] * labCube(fy - (in[2] - 128.0f) / 200.0f);
}

void CmmXyzToLab(const float* in, float* out, const void* white) {
    const float* w = whiteOr(white);
    const float fx = labRoot(in[0] / w[0]), fy = labRoot(in[1] / w[1]), fz = labRoot(in[2] / w[2]);
    // Lightness is worked out on a scale of 0 to 1 and then spread to 255, so that the white gives
    // (1.16 - 0.16) * 255 = 255.
    out[0] = (1.16f * fy - 0.16f) * 255.0f;
    out[1] = 500.0f * (fx - fy) + 128.0f;
    out[2] = 200.0f * (fy - fz) + 128.0f;
}

void CmmLuvToXyz(const float* in, float* out, const void* white) {
    const float* w = whiteOr(white);
    const double dw = w[0] + 15.0 * w[1] + 3.0 * w[2];
    const double l = in[0] * 100.0 / 255.0;
    // The codes 0 to 255 span -150 to 150, which puts neutral at 127.5.
    const double u = in[1] / 255.0 * 300.0 - 150.0, v = in[2] / 255.0 * 300.0 - 150.0;
    const double t = (l + 16.0) / 116.0;
    const double relative = t > 6.0 / 29.0 ? t * t * t : (t - 4.0 / 29.0) * 108.0 / 841.0;
    const double y = t < 0.0 ? 0.0 : w[1] * relative;
    // This is v' of the colour times 13 * l * dw, with 117 = 13 * 9; uq below is u' times the
    // same, with 52 = 13 * 4. Their ratio needs no division by the lightness, which may be zero.
    const double vq = v * dw + 117.0 * l * w[1];
    // For a vanishing vq, as with a neutral black, the ratios below have no meaning; X and Z then
    // stay zero while Y is kept.
    out[0] = out[2] = 0.0f;
    out[1] = float(y);
    if (std::abs(vq) <= 1e-5)
        return;
    const double uq = u * dw + 52.0 * l * w[0];
    out[0] = float(y * 2.25 * uq / vq);
    out[2] = float(y * ((39.0 * dw * l - 0.75 * uq) / vq - 5.0));
}

void CmmXyzToLuv(const float* in, float* out, const void* white) {
    const float* w = whiteOr(white);
    const float dw = w[0] + 15.0f * w[1] + 3.0f * w[2];
    const float ty = in[1] / w[1];
    const float f = ty < 0.0f           ? kOffset
                    : ty > kLinearLimit ? float(std::pow(double(ty), 1.0 / 3.0))
                                        : ty * (841.0f / 108.0f) + kOffset;
    const float l = 1.16f * f - 0.16f;
    const float d = in[0] + 15.0f * in[1] + 3.0f * in[2];
    out[0] = 255.0f * l;
    // The neutral codes, which remain when the weighted sum d is too small to divide by, as for
    // black.
    out[1] = out[2] = 127.5f;
    if (std::abs(d) <= 1e-5f)
        return;
    // Both differences from the white's chromaticity share the divisor d * dw, so it is applied
    // once. The factor 1300 is 13 times the 100 by which l, here 0 to 1, falls short of the usual
    // scale. For the white the differences vanish and the codes are 150 * 255 / 300 = 127.5.
    const float q = 1300.0f * l / (d * dw);
    out[1] = ((dw * in[0] - d * w[0]) * 4.0f * q + 150.0f) * (255.0f / 300.0f);
    out[2] = ((dw * in[1] - d * w[1]) * 9.0f * q + 150.0f) * (255.0f / 300.0f);
}

// ---- Polar forms: chroma reaches 128 times the root of 2, hue makes a full turn

namespace {
constexpr double kPi = 3.14159265358979323846;
constexpr double kLargestChroma = 181.0193328857422;
}  // namespace

void CmmCartesianToPolar(const float* in, float* out, const void*) {
    const double a = in[1] - 128.0f, b = in[2] - 128.0f;
    // A distance of 100 from the neutral axis becomes 100 * 255 / 181.02 = 140.9.
    const double chroma = std::sqrt(a * a + b * b) * 255.0 / kLargestChroma;
    double hue = chroma == 0.0 ? 0.0 : std::atan2(b, a) * 255.0 / (2.0 * kPi);
    // atan2 covers half a turn to either side. A colour with a = 128 and b = 0 points to -90
    // degrees, or -63.75, and is moved to 191.25.
    if (hue < 0.0)
        hue += 255.0;
    out[0] = in[0];
    out[1] = float(chroma);
    // The smallest angles below a full turn round up to one.
    out[2] = float(hue) < 255.0f ? float(hue) : 0.0f;
}

void CmmPolarToCartesian(const float* in, float* out, const void*) {
    // Angle and radius are rounded to float before the double cosine and sine take over; this
    // rounding is part of the result.
    const float angle = float(in[2] * 2.0 * kPi / 255.0);
    const float radius = float(in[1] * kLargestChroma / 255.0);
    out[0] = in[0];
    out[1] = float(radius * std::cos(double(angle)) + 128.0);
    out[2] = float(radius * std::sin(double(angle)) + 128.0);
}

// ---- Yxy

void CmmXyzToYxy(const float* in, float* out, const void*) {
    const float sum = in[0] + in[1] + in[2];
    out[0] = 2.0f * in[1];
    // With hardly any light the chromaticity is undefined, and a third of the scale, 85, stands
    // for x = y = 1/3. Luminance is doubled because the white's Y is 127.5 in the XYZ encoding.
    out[1] = sum > 0.0001f ? 255.0f * in[0] / sum : 85.0f;
    out[2] = sum > 0.0001f ? 255.0f * in[1] / sum : 85.0f;
}

void CmmYxyToXyz(const float* in, float* out, const void*) {
    const float luminance = in[0] / 2.0f, x = in[1] / 255.0f, y = in[2] / 255.0f;
    // A y of zero would divide by zero; X and Z become 0 then, while the luminance passes through.
    out[0] = y > 0.0f ? x / y * luminance : 0.0f;
    out[1] = luminance;
    out[2] = y > 0.0f ? (1.0f - x - y) / y * luminance : 0.0f;
}

// ---- Hue, lightness, saturation

void CmmRgbToHls(const float* in, float* out, const void*) {
    // The index of the largest channel, which is also the third of the turn, 85 codes wide, around
    // which the hue lies.
    const int first = int(std::max_element(in, in + 3) - in);
    const float high = std::clamp(in[first], 0.0f, 255.0f);
    const float low = std::clamp(*std::min_element(in, in + 3), 0.0f, 255.0f);
    const float delta = high - low;
    float sum = high + low;
    // Folding the sum gives the greatest spread that the lightness allows, measured from black in
    // the lower half and from white in the upper. Saturation is the actual spread as a share of
    // it. For black and white the sum is 0, and hue and saturation stay 0.
    if (sum > 255.0f)
        sum = 510.0f - sum;
    float hue = 0.0f;
    if (sum > 1e-6f && 6.0f * delta > 1e-6f) {
        // The other two channels shift the hue by up to a sixth of a turn either way. For (255,
        // 128, 0) it is 128 / 6 = 21.33; for (255, 0, 128) it is -21.33, which wraps to 233.67.
        hue = (in[(first + 1) % 3] - in[(first + 2) % 3]) * 255.0f / (6.0f * delta) +
              85.0f * float(first);
        if (hue < 0.0f)
            hue += 255.0f;
    }
    out[0] = hue;
    out[1] = (high + low) / 2.0f;
    out[2] = sum > 1e-6f ? 255.0f * delta / sum : 0.0f;
}

void CmmHlsToRgb(const float* in, float* out, const void*) {
    const float lightness = in[1], saturation = in[2];
    // The negation sends NaN and negative saturations to grey along with those near zero.
    if (!(saturation >= 1e-6f)) {
        out[0] = out[1] = out[2] = lightness;
        return;
    }
    const float twice = 2.0f * lightness;
    // Undoes the saturation of CmmRgbToHls with the same folded sum, which gives the spread
    // between the highest and lowest channel.
    const float chroma = (twice > 255.0f ? 510.0f - twice : twice) * saturation / 255.0f;
    const float low = (twice - chroma) / 2.0f, high = (twice + chroma) / 2.0f;
    float hue = in[0];
    // Whole turns are added or taken away at once: -10 becomes 245, and 300 becomes 45. Exactly
    // 255 stays and is dealt with by the sector below.
    if (hue < 0.0f)
        hue += 255.0f * std::trunc((255.0f - hue) / 255.0f);
    else if (hue > 255.0f)
        hue -= 255.0f * std::trunc(hue / 255.0f);
    // The factor is 3 / 255, so h counts thirds of a turn and a sector is half a unit wide; the
    // slope is doubled to cover the spread within it. Hue 21.33 at full chroma gives h = 0.251 in
    // sector 0, and 510 * 0.251 = 128 for the middle channel.
    const float h = hue * 0.011764706f, slope = 2.0f * chroma;
    // One channel is high, one low and one between them; which is which changes six times a turn.
    const int sector = h >= 0.0f && h < 3.0f ? int(2.0f * h) : 5;
    const float rgb[6][3] = {
        {high, slope * h + low, low},          {(1.0f - h) * slope + low, high, low},
        {low, high, (h - 1.0f) * slope + low}, {low, (2.0f - h) * slope + low, high},
        {(h - 2.0f) * slope + low, low, high}, {high, low, (3.0f - h) * slope + low},
    };
    std::copy_n(rgb[sector], 3, out);
}

// ---- sRGB, with its primaries adapted to D50

namespace {

// The transfer function on the scale of 0 to 255: 12.92 c, and 1.055 c^(1/2.4) - 0.055.
double encodeSrgb(double c) {
    // The constants hold the factor 255 already: 3294.6 = 12.92 * 255, 269.025 = 1.055 * 255 and
    // 14.025 = 0.055 * 255. Negative values take the straight line, not the power, and the clamp
    // makes them 0.
    const double v = c <= 0.0031308 ? 3294.6 * c : 269.025 * std::pow(c, 1.0 / 2.4) - 14.025;
    return std::clamp(v, 0.0, 255.0);
}

double decodeSrgb(double v) {
    return v <= 0.04045 * 255.0 ? v / 3294.6 : std::pow((v + 14.025) / 269.025, 2.4);
}

// Linear RGB as a 16-bit number of 8192 for 1 and 4096 for 0, spread over 0 to 255.
double toLinearCode(double c) {
    // Here 0 becomes 15.94 and 1 becomes 47.81, which leaves room for values from -0.5 to about
    // 7.5.
    return (8192.0 * c + 4096.0) * 255.0 / 65535.0;
}

}  // namespace

void CmmXyzToSrgb(const float* in, float* out, const void* white) {
    static constexpr double kMatrix[3][3] = {{3.022159, -1.617342, -0.404817},
                                             {-0.943824, 1.91622, 0.027604},
                                             {0.069412, -0.228979, 1.159567}};
    const float* w = whiteOr(white);
    double relative[3], rgb[3];
    for (int c = 0; c < 3; c++)
        relative[c] = std::clamp(double(in[c]) / w[c], 0.0, 1.0);
    multiply(kMatrix, relative, rgb);
    for (int c = 0; c < 3; c++)
        out[c] = float(encodeSrgb(rgb[c]));
}

void CmmSrgbToXyz(const float* in, float* out, const void* white) {
    static constexpr double kMatrix[3][3] = {{0.452219278, 0.399414466, 0.148366256},
                                             {0.222495245, 0.716895339, 0.060609416},
                                             {0.016866032, 0.117655833, 0.865478135}};
    const float* w = whiteOr(white);
    const double rgb[3] = {decodeSrgb(in[0]), decodeSrgb(in[1]), decodeSrgb(in[2])};
    double relative[3];
    multiply(kMatrix, rgb, relative);
    // The rows of the matrix sum to 1, so an RGB of three times 255 gives exactly the chosen
    // white, up to rounding.
    for (int c = 0; c < 3; c++)
        out[c] = float(w[c] * relative[c]);
}

void CmmXyzToRgbd(const float* in, float* out, const void* white) {
    static constexpr float kMatrix[3][3] = {{3.02216f, -1.61734f, -0.404815f},
                                            {-0.943824f, 1.91622f, 0.0276031f},
                                            {0.0694118f, -0.228979f, 1.15957f}};
    const float* w = whiteOr(white);
    const float relative[3] = {in[0] / w[0], in[1] / w[1], in[2] / w[2]};
    float rgb[3];
    multiply(kMatrix, relative, rgb);
    for (int c = 0; c < 3; c++)
        out[c] = (8192.0f * std::clamp(rgb[c], -0.5f, 7.499878f) + 4096.0f) * 255.0f / 65535.0f;
}

void CmmRgbdToXyz(const float* in, float* out, const void* white) {
    static constexpr float kMatrix[3][3] = {{0.452219f, 0.399414f, 0.148366f},
                                            {0.222495f, 0.716895f, 0.0606096f},
                                            {0.0168661f, 0.117656f, 0.865478f}};
    const float* w = whiteOr(white);
    float rgb[3], relative[3];
    for (int c = 0; c < 3; c++)
        rgb[c] = (in[c] * 65535.0f / 255.0f - 4096.0f) * 0.00012207031f;
    multiply(kMatrix, rgb, relative);
    for (int c = 0; c < 3; c++)
        out[c] = w[c] * relative[c];
}

// Between the two RGB spaces the transfer curve is that of ITU-R BT.709: 4.5 c, and
// 1.099 c^0.45 - 0.099.
void CmmSrgbToRgbd(const float* in, float* out, const void*) {
    for (int c = 0; c < 3; c++) {
        const double v = in[c];
        // The curve is solved for linear light on the scale of 255: the first factor is about 1 /
        // (4.5 * 255), and 25.245 and 280.245 are 0.099 and 1.099 times 255.
        const double linear =
            v < 20.93743494 ? v * 0.0008714599609375 : std::pow((v + 25.245) / 280.245, 1.0 / 0.45);
        out[c] = float(toLinearCode(linear));
    }
}

void CmmRgbdToSrgb(const float* in, float* out, const void*) {
    for (int c = 0; c < 3; c++) {
        // The inverse of toLinearCode in one step: 2088960 is 255 * 8192, and 0.5 is the offset
        // 4096 / 8192. Code 47.81 gives 1 again and ends as 255.
        const double linear = in[c] * 65535.0 / 2088960.0 - 0.5;
        const double v = linear < 0.018045106 ? 1147.5 * linear
                                              : (1.099 * std::pow(linear, 0.45) - 0.099) * 255.0;
        out[c] = float(std::clamp(v, 0.0, 255.0));
    }
}

// ---- YCbCr with the coefficients of JPEG

void CmmSrgbToYcbcr(const float* in, float* out, const void*) {
    const double r = in[0], g = in[1], b = in[2];
    // The weights of the first row sum to 1 and those of the other two to 0, so a grey keeps its
    // value and gets 128 for both colour differences.
    out[0] = float(0.299 * r + 0.587 * g + 0.114 * b);
    out[1] = float(-0.1687 * r - 0.3313 * g + 0.5 * b + 128.0);
    out[2] = float(0.5 * r - 0.4187 * g - 0.0813 * b + 128.0);
}

void CmmYcbcrToSrgb(const float* in, float* out, const void*) {
    const double y = in[0], cb = in[1] - 128.0, cr = in[2] - 128.0;
    // Nothing is clamped, so combinations that no sRGB colour has leave the range: y = 255 with a
    // third channel of 255 gives a red of 255 + 1.402 * 127 = 433.05.
    out[0] = float(y + 1.402 * cr);
    out[1] = float(y - 0.3441 * cb - 0.7141 * cr);
    out[2] = float(y + 1.772 * cb);
}

// ---- Within XYZ

void CmmMediaWhiteScale(const float* in, float* out, const void* mediaWhite) {
    // This parameter has no default, unlike the white of the functions above: it must point to
    // three floats, none of them zero. The media white itself is mapped to D50.
    const float* w = static_cast<const float*>(mediaWhite);
    for (int c = 0; c < 3; c++)
        out[c] = in[c] * CMM_D50[c] / w[c];
}

void CmmMediaWhiteUnscale(const float* in, float* out, const void* mediaWhite) {
    const float* w = static_cast<const float*>(mediaWhite);
    // Maps D50 back to the media white.
    for (int c = 0; c < 3; c++)
        out[c] = in[c] / CMM_D50[c] * w[c];
}

void CmmBlackPointAdd(const float* in, float* out, const void* blackPoint) {
    const float* k = static_cast<const float*>(blackPoint);
    for (int c = 0; c < 3; c++)
        out[c] = (1.0f - k[c] / CMM_D50[c]) * in[c] + k[c];
}

void CmmBlackPointRemove(const float* in, float* out, const void* blackPoint) {
    const float* k = static_cast<const float*>(blackPoint);
    for (int c = 0; c < 3; c++)
        out[c] = (in[c] - k[c]) * CMM_D50[c] / (CMM_D50[c] - k[c]);
}

void CmmWideGamutClip(const float* in, float* out, const void*) {
    static constexpr float kToRgb[3][3] = {{1.462495f, -0.18449545f, -0.27353883f},
                                           {-0.5228805f, 1.4479039f, 0.06819909f},
                                           {0.034601886f, -0.09581579f, 1.2879776f}};
    static constexpr float kToXyz[3][3] = {
        {0.7164f, 0.101f, 0.1468f}, {0.258713f, 0.724716f, 0.016571f}, {0.0f, 0.0512f, 0.7737f}};
    float rgb[3];
    multiply(kToRgb, in, rgb);
    for (float& c : rgb)
        c = std::clamp(2.0f * c, 0.0f, 255.0f);
    multiply(kToXyz, rgb, out);
    for (int c = 0; c < 3; c++)
        out[c] *= 0.5f;
}
