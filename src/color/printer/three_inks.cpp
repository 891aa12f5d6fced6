// From device values to colours the model is a smooth function through the measurements. The way
// back is a lookup in the gamut boundary that is sampled from that function. The ink limit stands
// outside both: device values are compressed after the lookup, and widened before the function.
#include "color/printer/three_inks.h"

#include <algorithm>
#include <cmath>

#include "color/core/model_stage.h"
#include "color/core/scatter.h"
#include "color/science/spaces.h"

namespace {

// The curve along which inks of one proportion are compressed, for the share `ratio` of the
// strongest such colour that the budget allows.
struct Compression {
    double ratio, exponent, knee;

    explicit Compression(double allowed)
        : ratio(std::abs(allowed - 0.5) < 0.001 ? 0.5001 : allowed),
          exponent(2 * ratio - 1),
          knee(ratio * ratio / 2) {}

    // Both map the strongest ink, on a scale of 0 to 1.
    double apply(double ink) const {
        const double base = std::max(1 - (1 - std::pow(knee, exponent)) * ink, 0.0);
        return (1 - std::pow(base, 1 / exponent)) * ratio / (1 - knee);
    }
    double undo(double ink) const {
        const double base = std::max(1 - (1 - knee) * ink / ratio, 0.0);
        return (1 - std::pow(base, exponent)) / (1 - std::pow(knee, exponent));
    }
};

double strongestOf(const CmmTriple& inks) {
    return std::max({0.0f, inks[0], inks[1], inks[2]}) / 255.0;
}

double sumOf(const CmmTriple& inks) {
    return double(inks[0]) + inks[1] + inks[2];
}

CmmTriple scaled(const CmmTriple& inks, double factor) {
    return {float(inks[0] * factor), float(inks[1] * factor), float(inks[2] * factor)};
}

}  // namespace

CmmTriple CmmInkLimit(double budget, const CmmTriple& inks) {
    const double strongest = strongestOf(inks), sum = sumOf(inks);
    if (budget <= 0)
        return {};
    if (strongest == 0 || sum / strongest <= budget)
        return inks;
    return scaled(inks, Compression(budget * strongest / sum).apply(strongest) / strongest);
}

CmmTriple CmmInkUnlimit(double budget, const CmmTriple& inks) {
    const double strongest = strongestOf(inks), sum = sumOf(inks);
    if (budget <= 0)
        return {};
    if (strongest == 0)
        return inks;
    const double cut = sum > budget ? budget / sum : 1;
    if (sum / strongest <= budget)
        return scaled(inks, cut);
    return scaled(inks, Compression(budget * strongest / sum).undo(strongest * cut) / strongest);
}

CmmSampleSet CmmSamplesAtLevel(const CmmSampleSet& samples, float level) {
    if (samples.inputs < 4)
        return samples;
    CmmSampleSet chosen(3, 0);
    for (size_t row = 0; row < samples.rows(); row++) {
        if (std::abs(samples.device(row)[3] - level) <= 0.1f) {
            std::ranges::copy(samples.device(row).first(3), std::back_inserter(chosen.devices));
            std::ranges::copy(samples.xyz(row), std::back_inserter(chosen.colors));
        }
    }
    return chosen;
}

CmmStatus CmmPrinterFit(CmmPrinterModel& model, CmmSampleSet& samples) {
    constexpr float kSmoothing = 0.01f;
    if (samples.rows() <= samples.inputs)
        return CMM_INVALID;
    model.axis = CmmNeutralAxisAnalyse(samples);
    const CmmStatus status = CmmScatterStageCreate(model.stage, samples.inputs, 3, samples.devices,
                                                   samples.colors, nullptr, kSmoothing);
    return status == CMM_SINGULAR ? CMM_INVALID : status;
}

CmmStatus CmmPrinterModel3Create(CmmPrinterModel& model, CmmSampleSet samples,
                                 CmmDirection direction, double totalInk, uint32_t resolution) {
    CMM_TRY(CmmPrinterFit(model, samples));
    const CmmStagePtr forward = model.stage;
    if (direction == CmmDirection::ToPcs) {
        model.stage = CmmModelStageCreate<3, 3>([forward, totalInk](const CmmTriple& inks) {
            return CmmApply(*forward, CmmInkUnlimit(totalInk, inks));
        });
        return CMM_OK;
    }
    const auto appearance = [&](const CmmTriple& inks) {
        CmmTriple xyz;
        CmmWideGamutClip(CmmApply(*forward, inks).data(), xyz.data(), nullptr);
        return CmmJabOf(xyz);
    };
    const auto gamut = std::make_shared<const CmmGamutBoundary>(appearance, resolution);
    model.gamuts = {gamut};
    model.stage = CmmModelStageCreate<3, 3>([gamut, totalInk](const CmmTriple& jab) {
        return CmmInkLimit(totalInk, gamut->lookUp(jab).device);
    });
    return gamut->volume() > 0 ? CMM_OK : CMM_INVALID;
}
