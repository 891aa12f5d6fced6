// Neugebauer's model: a colour is a mixture of the solid overprints, each by the area that it
// covers. How much an ink covers is taken from its ramp, for X, Y and Z apart. On the way back each
// three inks have a gamut, and a colour goes to the first that holds it, or else to the nearest.
#include "color/printer/many_inks.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "color/core/model_stage.h"
#include "color/core/numbers.h"
#include "color/printer/three_inks.h"
#include "color/transform/derived_stages.h"

namespace {

using Inks = std::array<float, CMM_MAX_PRINTER_INKS>;

// One of X, Y and Z of the samples that have no other ink, by rising amount.
std::vector<float> rampOf(const CmmSampleSet& samples, size_t ink, size_t component) {
    std::map<uint8_t, float> byAmount;
    for (size_t row = 0; row < samples.rows(); row++) {
        const std::span<const float> device = samples.device(row);
        const auto present = [](float amount) { return amount > 0.1f; };
        if (std::ranges::count_if(device, present) == (present(device[ink]) ? 1 : 0))
            byAmount[CmmToInteger<uint8_t>(device[ink] + 0.5)] = samples.xyz(row)[component];
    }
    std::vector<float> ramp;
    for (const auto& [amount, value] : byAmount)
        ramp.push_back(value);
    return ramp;
}

// The ramp as a curve from 0 to 255; no entries, which is the identity, if it hardly moves.
std::vector<float> coverageOf(std::vector<float> ramp) {
    const auto moves = [](float a, float b) { return std::abs(a - b) > 0.1f; };
    if (std::ranges::adjacent_find(ramp, moves) == ramp.end() || ramp.front() == ramp.back())
        return {};
    const float first = ramp.front(), last = ramp.back();
    for (float& value : ramp)
        value = (value - first) / (last - first) * 255;
    for (size_t i = 1; i + 1 < ramp.size(); i++) {
        if (ramp[i] > ramp[i + 1])
            ramp[i] = (ramp[i - 1] + ramp[i + 1]) / 2;
    }
    return ramp;
}

CmmStatus CmmNeugebauerLinearise(CmmStagePtr& curves, const CmmSampleSet& samples,
                                 size_t component) {
    constexpr size_t kEntries = 256;
    std::vector<float> table(kEntries * samples.inputs);
    for (size_t ink = 0; ink < samples.inputs; ink++) {
        CmmStagePtr curve;
        CMM_TRY(CmmChannelStageCreate(curve, CmmCurveKind::Sampled, 1,
                                      coverageOf(rampOf(samples, ink, component))));
        for (size_t i = 0; i < kEntries; i++)
            table[i * samples.inputs + ink] = CmmApply<1>(*curve, std::array{float(i)})[0];
    }
    return CmmChannelStageCreate(curves, CmmCurveKind::Sampled, samples.inputs, table);
}

// An overprint that was not measured has the amounts of its first three inks for a colour.
CmmStatus CmmNeugebauerTable(CmmSampledFunctionPtr& table, const CmmSampleSet& samples) {
    const uint32_t inks = samples.inputs;
    CMM_TRY(CmmSampledFunctionCreate(table, std::vector<uint32_t>(inks, 2),
                                     CmmSampledMode::Multilinear));
    for (size_t node = 0; node < table->nodes(); node++) {
        for (size_t c = 0; c < std::min(inks, 3u); c++)
            table->node(node)[c] = node >> (inks - 1 - c) & 1 ? 255 : 0;
    }
    for (size_t row = 0; row < samples.rows(); row++) {
        size_t node = 0;
        bool solid = true;
        for (const float amount : samples.device(row)) {
            node = 2 * node + (amount >= 254.99f);
            solid &= amount <= 0.01f || amount >= 254.99f;
        }
        if (solid)
            std::ranges::copy(samples.xyz(row), table->node(node).begin());
    }
    return CMM_OK;
}

struct Neugebauer {
    std::array<CmmStagePtr, 3> coverage;
    CmmSampledFunctionPtr overprints;

    CmmTriple operator()(const Inks& inks) const {
        CmmTriple xyz;
        for (size_t c = 0; c < 3; c++)
            xyz[c] = CmmApply(*overprints, CmmApply<CMM_MAX_PRINTER_INKS>(*coverage[c], inks))[c];
        return xyz;
    }
};

struct Subset {
    std::array<size_t, 3> inks;
    CmmGamutBoundaryPtr gamut;

    Inks spread(const CmmTriple& amounts) const {
        Inks all{};
        for (size_t i = 0; i < 3; i++)
            all[inks[i]] = amounts[i];
        return all;
    }
};

// Every three of the first `inks` that span a gamut.
std::vector<Subset> subsetsOf(const Neugebauer& forward, size_t inks) {
    constexpr uint32_t kResolution = 6;
    std::vector<Subset> subsets;
    for (size_t first = 0; first < inks; first++) {
        for (size_t second = first + 1; second < inks; second++) {
            for (size_t third = second + 1; third < inks; third++)
                subsets.push_back({{first, second, third}, nullptr});
        }
    }
    for (Subset& subset : subsets) {
        subset.gamut = std::make_shared<CmmGamutBoundary>(
            [&](const CmmTriple& amounts) { return CmmJabOf(forward(subset.spread(amounts))); },
            kResolution);
    }
    std::erase_if(subsets, [](const Subset& subset) { return subset.gamut->volume() == 0; });
    return subsets;
}

// Outside all gamuts, what counts is the colour that each would really print.
Inks CmmPrinterModelNInverse(const Neugebauer& forward, std::span<const Subset> subsets,
                             const CmmTriple& jab) {
    Inks best{};
    float least = INFINITY;
    for (const Subset& subset : subsets) {
        const CmmGamutBoundary::Match match = subset.gamut->lookUp(jab);
        const Inks inks = subset.spread(match.device);
        if (match.inside)
            return inks;
        const CmmTriple printed = CmmJabOf(forward(inks));
        const float error =
            std::hypot(printed[0] - jab[0], printed[1] - jab[1], printed[2] - jab[2]);
        if (error < least) {
            best = inks;
            least = error;
        }
    }
    return best;
}

}  // namespace

CmmStatus CmmPrinterModelNCreate(CmmPrinterModel& model, const CmmWcsDevice& device,
                                 CmmDirection direction) {
    const uint32_t inks = device.samples.inputs;
    if (inks == 3)
        return CmmPrinterModel3Create(model, device.samples, direction, device.totalInk, 8);
    if (inks == 0 || inks > CMM_MAX_PRINTER_INKS || device.samples.rows() == 0)
        return CMM_INVALID;
    CmmSampleSet samples = device.samples;
    model.axis = CmmNeutralAxisAnalyse(samples);
    Neugebauer forward;
    for (size_t c = 0; c < 3; c++)
        CMM_TRY(CmmNeugebauerLinearise(forward.coverage[c], samples, c));
    CMM_TRY(CmmNeugebauerTable(forward.overprints, samples));
    if (direction == CmmDirection::ToPcs) {
        model.stage = CmmModelStageCreate<CMM_MAX_PRINTER_INKS, 3>(forward, inks, 3);
        return CMM_OK;
    }
    const std::vector<Subset> subsets = subsetsOf(forward, inks - 1);
    if (subsets.empty())
        return CMM_INVALID;
    for (const Subset& subset : subsets)
        model.gamuts.push_back(subset.gamut);
    model.stage = CmmModelStageCreate<3, CMM_MAX_PRINTER_INKS>(
        [=](const CmmTriple& jab) { return CmmPrinterModelNInverse(forward, subsets, jab); }, 3,
        inks);
    return CMM_OK;
}
