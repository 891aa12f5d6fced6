// A virtual display states its primaries and its curve. For a measured one they are fitted. The
// samples of a primary's ramp all have one chromaticity once the flare is taken off them: the flare
// is what brings them closest to that. The three chromaticities and the white give the matrix, the
// matrix turns the greys into linear RGB, and each channel's curve is fitted to those.
#include "color/wcs/display.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "color/numeric/bounded_inverse.h"
#include "color/science/spaces.h"
#include "color/wcs/device.h"
#include "color/wcs/shaper_tags.h"

namespace {

// On the scale of 0 to 1: (gain x + offset)^gamma from the transition on, linearGain x below it.
struct Curve {
    float gamma, offset, gain, linearGain = 1, transition = 0;

    double power(double x) const { return std::pow(std::max(gain * x + offset, 0.0), gamma); }
    double forward(double x) const { return x >= transition ? power(x) : linearGain * x; }

    // The power holds from the value `threshold` on.
    double inverse(double y, double threshold) const {
        if (y < threshold)
            return linearGain != 0 ? y / linearGain : 0;
        return (std::pow(y, 1.0 / gamma) - offset) / gain;
    }

    bool usable() const { return gamma > 0 && gain > 0 && std::isnormal(float(forward(1))); }
};

struct CmmDisplayModel {
    std::array<Curve, 3> curves;
    std::array<double, 3> thresholds{};  // of their inverses
    std::array<CmmTriple, 3> primaries;  // XYZ, where a curve gives 1
};

// From linear RGB, 0 to 255, to XYZ or back.
CmmStatus makeMatrix(std::shared_ptr<CmmMatrixStage>& stage,
                     const std::array<CmmTriple, 3>& primaries, CmmDirection direction) {
    stage = std::make_shared<CmmMatrixStage>(3, 3);
    for (size_t i = 0; i < 9; i++)
        stage->coefficients()[i] = primaries[i % 3][i / 3] / 255;
    const bool usable = direction == CmmDirection::ToPcs || CmmMatrix3Invert(*stage) == CMM_OK;
    const auto finite = [](float value) { return std::isfinite(value); };
    return usable && std::ranges::all_of(stage->coefficients(), finite) ? CMM_OK : CMM_INVALID;
}

// ---- Measured displays

struct Gray {
    float level;  // 0 to 1
    CmmTriple xyz;
};

struct Measurements {
    std::array<std::vector<CmmTriple>, 3> ramps;
    std::vector<Gray> grays;
    CmmTriple black{}, white = CMM_D50;

    // Backwards, so that the first of several blacks or whites counts.
    explicit Measurements(const CmmSampleSet& samples) {
        for (size_t row = samples.rows(); row-- > 0;) {
            if (samples.isGammaRow(row))
                continue;
            const std::span<const float> rgb = samples.device(row);
            const CmmTriple xyz = {samples.xyz(row)[0], samples.xyz(row)[1], samples.xyz(row)[2]};
            if (std::ranges::count_if(rgb, [](float value) { return value > 0; }) == 1) {
                ramps[size_t(std::ranges::max_element(rgb) - rgb.begin())].push_back(xyz);
            } else if (rgb[0] >= 0 && rgb[0] == rgb[1] && rgb[0] == rgb[2]) {
                grays.push_back({rgb[0] / 255, xyz});
                black = rgb[0] == 0 ? xyz : black;
                white = rgb[0] == 255 ? xyz : white;
            }
        }
    }
};

// The parameters, each within its bounds, for which the sum of the squared `errors` is least. The
// search takes its slopes over a tenth of a unit; it is therefore given thousandths of them.
template <class Errors>
CmmStatus minimise(CmmTriple& parameters, const CmmTriple& lower, const CmmTriple& upper,
                   size_t count, const Errors& errors) {
    const auto scaled = [](std::span<const float> v, float factor) {
        return CmmTriple{v[0] * factor, v[1] * factor, v[2] * factor};
    };
    const auto model = [&](std::span<const float> in, std::span<float> out) {
        errors(scaled(in, 0.001f), out);
    };
    CmmLmInverse search;
    CMM_TRY(CmmLmInverseCreate(search, model, count, scaled(lower, 1000), scaled(upper, 1000)));
    parameters = scaled(
        CmmLmInverseEval(search, std::vector<float>(count), scaled(parameters, 1000)), 0.001f);
    return CMM_OK;
}

using Chromaticity = std::array<float, 2>;

// None for a sample that is no brighter than the flare.
std::optional<Chromaticity> chromaticityOf(const CmmTriple& xyz, const CmmTriple& flare) {
    const float x = xyz[0] - flare[0], y = xyz[1] - flare[1], sum = x + y + (xyz[2] - flare[2]);
    return sum > 0x1p-23f ? std::optional(Chromaticity{x / sum, y / sum}) : std::nullopt;
}

// Not-a-number without any sample.
Chromaticity meanChromaticity(std::span<const CmmTriple> ramp, const CmmTriple& flare) {
    double x = 0, y = 0, count = 0;
    for (const CmmTriple& xyz : ramp) {
        if (const std::optional<Chromaticity> own = chromaticityOf(xyz, flare)) {
            x += (*own)[0];
            y += (*own)[1];
            count++;
        }
    }
    return {float(x / count), float(y / count)};
}

// Two errors for each sample of the ramps. A flare that swallows a whole ramp makes them
// not-a-number, which no search takes for better.
void CmmDisplayChromaCost(const Measurements& measured, const CmmTriple& flare,
                          std::span<float> errors) {
    auto next = errors.begin();
    for (const std::vector<CmmTriple>& ramp : measured.ramps) {
        const Chromaticity mean = meanChromaticity(ramp, flare);
        for (const CmmTriple& xyz : ramp) {
            const Chromaticity own = chromaticityOf(xyz, flare).value_or(mean);
            *next++ = mean[0] - own[0];
            *next++ = mean[1] - own[1];
        }
    }
}

CmmStatus fitPrimaries(std::array<CmmTriple, 3>& primaries, const Measurements& measured) {
    const auto& [red, green, blue] = measured.ramps;
    CmmTriple flare = measured.black;
    CMM_TRY(minimise(flare, {0, 0, 0}, {255, 255, 255},
                     2 * (red.size() + green.size() + blue.size()),
                     [&](const CmmTriple& tried, std::span<float> errors) {
                         CmmDisplayChromaCost(measured, tried, errors);
                     }));
    for (size_t c = 0; c < 3; c++) {
        const auto [x, y] = meanChromaticity(measured.ramps[c], flare);
        primaries[c] = {255 * x, 255 * y, 255 * (1 - x - y)};
    }
    // Each as strong as it has to be for the three to make the white.
    std::shared_ptr<CmmMatrixStage> toRgb;
    CMM_TRY(makeMatrix(toRgb, primaries, CmmDirection::FromPcs));
    const CmmTriple strengths = CmmApply(*toRgb, measured.white);
    for (size_t i = 0; i < 9; i++)
        primaries[i / 3][i % 3] *= strengths[i / 3] / 255;
    return CMM_OK;
}

CmmStatus fitCurve(Curve& curve, std::span<const Gray> grays, std::span<const float> linear) {
    CmmTriple found = {1, 0, 1};
    CMM_TRY(minimise(found, {0.25f, 0, 0}, {4, 255, 255}, grays.size(),
                     [&](const CmmTriple& p, std::span<float> errors) {
                         const Curve tried{p[0], p[1], p[2]};
                         for (size_t i = 0; i < errors.size(); i++)
                             errors[i] = float(tried.power(grays[i].level) * 255 - linear[i]);
                     }));
    curve = {found[0], found[1], found[2]};
    return curve.usable() ? CMM_OK : CMM_INVALID;
}

CmmStatus CmmDisplayModelFit(CmmDisplayModel& model, const CmmSampleSet& samples) {
    if (samples.inputs != 3)
        return CMM_INVALID;
    const Measurements measured(samples);
    if (std::ranges::none_of(measured.grays, [](const Gray& gray) { return gray.level > 0; }))
        return CMM_INVALID;
    CMM_TRY(fitPrimaries(model.primaries, measured));
    std::shared_ptr<CmmMatrixStage> toRgb;
    CMM_TRY(makeMatrix(toRgb, model.primaries, CmmDirection::FromPcs));
    for (size_t c = 0; c < 3; c++) {
        std::vector<float> linear;
        for (const Gray& gray : measured.grays)
            linear.push_back(CmmApply(*toRgb, gray.xyz)[c]);
        CMM_TRY(fitCurve(model.curves[c], measured.grays, linear));
    }
    return CMM_OK;
}

// ---- Virtual displays

CmmStatus readVirtual(CmmDisplayModel& model, const CmmSampleSet& samples) {
    if (samples.inputs != 3 || samples.rows() != 6)
        return CMM_INVALID;
    std::optional<Curve> curve;
    std::array<bool, 3> found{};
    for (size_t row = 0; row < samples.rows(); row++) {
        const std::span<const float> rgb = samples.device(row), xyz = samples.xyz(row);
        const size_t strongest = size_t(std::ranges::max_element(rgb) - rgb.begin());
        if (samples.isGammaRow(row)) {
            curve = {rgb[1], rgb[2], xyz[0], xyz[1], xyz[2] / 255};
        } else if (rgb[strongest] == 255 && std::ranges::count(rgb, 0.0f) == 2) {
            std::ranges::copy(xyz, model.primaries[strongest].begin());
            found[strongest] = true;
        }
    }
    if (!curve || !curve->usable() || std::ranges::count(found, false) != 0)
        return CMM_INVALID;
    model.curves.fill(*curve);
    model.thresholds.fill(curve->power(curve->transition));
    return CMM_OK;
}

// ---- Stages and tags

CmmStatus addStages(CmmObjectList& pipeline, const CmmDisplayModel& model, CmmDirection direction) {
    std::shared_ptr<CmmMatrixStage> matrix;
    CMM_TRY(makeMatrix(matrix, model.primaries, direction));
    const bool forward = direction == CmmDirection::ToPcs;
    const CmmStagePtr curves = CmmModelStageCreate<3, 3>([model, forward](CmmTriple rgb) {
        for (size_t c = 0; c < 3; c++) {
            const Curve& curve = model.curves[c];
            const double v = rgb[c] / 255.0;
            rgb[c] =
                float(255 * (forward ? curve.forward(v) : curve.inverse(v, model.thresholds[c])));
        }
        return rgb;
    });
    pipeline.append(forward ? curves : matrix);
    pipeline.append(forward ? matrix : curves);
    return CMM_OK;
}

// The curve, scaled to end at 1.
CmmTagType curveTag(const Curve& curve, bool parametric) {
    const double end = curve.forward(1), root = std::pow(end, 1.0 / curve.gamma);
    if (!parametric)
        return CmmCurveTagOf([&](double x) { return curve.forward(x) / end; });
    return CmmParametricTag{{CmmFixedOf(curve.gamma), CmmFixedOf(curve.gain / root),
                             CmmFixedOf(curve.offset / root), CmmFixedOf(curve.linearGain / end),
                             CmmFixedOf(curve.transition)}};
}

}  // namespace

CmmStatus CmmDisplayStagesAdd(CmmObjectList& pipeline, const CmmWcsDevice& device,
                              CmmDirection direction) {
    CmmDisplayModel model;
    CMM_TRY(CmmDisplayModelFit(model, device.samples));
    return addStages(pipeline, model, direction);
}

CmmStatus CmmVirtualStagesAdd(CmmObjectList& pipeline, const CmmWcsDevice& device,
                              CmmDirection direction) {
    CmmDisplayModel model;
    CMM_TRY(readVirtual(model, device.samples));
    return addStages(pipeline, model, direction);
}

CmmStatus CmmDisplayTagsSet(const CmmWcsDevice& device, CmmProfile& profile) {
    CmmDisplayModel model;
    CMM_TRY(device.kind == CmmDeviceKind::Virtual ? readVirtual(model, device.samples)
                                                  : CmmDisplayModelFit(model, device.samples));
    const float whiteY = model.primaries[0][1] + model.primaries[1][1] + model.primaries[2][1];
    if (!(whiteY > 0))
        return CMM_INVALID;
    for (size_t c = 0; c < 3; c++) {
        for (float& value : model.primaries[c])
            value *= CMM_D50[1] / whiteY;
        CMM_TRY(CmmShaperTagsSet(profile, c, model.primaries[c],
                                 curveTag(model.curves[c], profile.header.version >= 0x04000000)));
    }
    return CMM_OK;
}
