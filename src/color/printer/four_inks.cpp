// From device values to colours the model is a smooth function through all measurements. On the way
// back a colour is looked up in a model of three colorants, and a rule makes four of those: it adds
// black, takes some of the others out for it, and balances greys. For the result to be the colour
// that was asked for, the model of three is not that of the samples without black as they were
// measured, but as they would print after the rule.
#include "color/printer/four_inks.h"

#include <algorithm>
#include <cmath>

#include "color/core/model_stage.h"
#include "color/core/numbers.h"
#include "color/printer/three_inks.h"
#include "color/transform/curves.h"

namespace {

using Inks = std::array<float, 4>;

constexpr double kThreeFullInks = 765;
constexpr size_t kCurveEntries = 256;

float smoothStep(float t) {
    return t * t * (3 - 2 * t);
}

// How darkness is counted, and how soon three colorants are no longer taken for a grey.
struct Scale {
    float whiteJ, blackJ;
    float grayWidth;  // their spread, as a share of the strongest
};

struct Separation {
    Inks inks;
    float colorfulness;  // 0 for a grey, up to 1
    float removed;       // how much black has taken the place of the others, or stands for them
};

class BlackGeneration {
  public:
    CmmStatus prepare(const CmmWcsDevice& device, const CmmPrinterModel& withoutBlack) {
        if (device.blackReplacement) {
            method_ = device.blackMethod;
            startBlack_ = device.startBlack;
            maximumBlack_ = device.maximumBlack;
        }
        CMM_TRY(CmmBlackCurvesSet(device.blackReplacement.get()));
        return CmmNeutralCurvesCreate(withoutBlack);
    }

    Separation CmmBlackGenerate(const CmmTriple& jab, const CmmTriple& three,
                                const Scale& scale) const {
        const auto [least, most] = std::ranges::minmax(three);
        const float colorfulness =
            most > 0 ? smoothStep(std::min((most - least) / (most * scale.grayWidth), 1.0f)) : 0;
        const float darkness =
            most <= 0.1f ? 0
            : least >= 254.9f
                ? 255
                : CmmClampChannel((scale.whiteJ - jab[0]) * 255 / (scale.whiteJ - scale.blackJ));
        const float chroma = std::sqrt(CmmChromaSquared(jab)) * colorfulness * 255 / 181;
        const auto [replacement, attenuation] =
            CmmApply<2>(*blackCurves_, std::array{darkness, chroma});
        const float black = replacement * attenuation / 255;

        Separation result{{three[0], three[1], three[2], 0}, colorfulness, least};
        if (method_ == CmmBlackMethod::Skeleton)
            result.removed = result.inks[3] = black;
        else if (darkness > startBlack_)
            result.removed = replaceByBlack(result.inks, black, darkness);

        const CmmTriple gray = CmmApply(*neutralCurves_, CmmTriple{darkness, darkness, darkness});
        for (size_t c = 0; c < 3; c++)
            result.inks[c] = colorfulness * result.inks[c] + (1 - colorfulness) * gray[c];
        return result;
    }

  private:
    // How much is taken from each of the three.
    float replaceByBlack(Inks& inks, float wanted, float darkness) const {
        const float beyondStart = (darkness - startBlack_) / (255 - startBlack_);
        const float black =
            std::min(wanted, 255 * std::pow(beyondStart, startBlack_ / 255 + 0.02f));
        const float least = std::min({inks[0], inks[1], inks[2]});
        const float removed = (least < black ? least : 2 * least - black) * black / 255;
        // Up to this sum the three do without black.
        const float threshold = 1.5f * (255 - black) * (255 - black) / 255;
        const float excess = inks[0] + inks[1] + inks[2] - threshold;
        if (!(excess > 0))
            return 0;
        for (size_t c = 0; c < 3; c++)
            inks[c] -= removed;
        inks[3] = excess / (765 - threshold) * maximumBlack_ / 255 * least;
        return removed;
    }

    // By darkness how much black a grey gets, and by chroma what is left of that.
    CmmStatus CmmBlackCurvesSet(const CmmStage* replacement) {
        const float reach = method_ == CmmBlackMethod::Ucr ? 600 : 2500;
        std::vector<float> table(2 * kCurveEntries);
        for (size_t i = 0; i < kCurveEntries && method_ != CmmBlackMethod::None; i++) {
            const float index = float(i), q = index / 255;
            table[2 * i] = CmmApply<1>(*replacement, {&index, 1})[0];
            table[2 * i + 1] = 255 * smoothStep(std::max(1 - q * q * 32768 / reach, 0.0f));
        }
        return CmmChannelStageCreate(blackCurves_, CmmCurveKind::Sampled, 2, table);
    }

    // By darkness the three colorants that make a grey.
    CmmStatus CmmNeutralCurvesCreate(const CmmPrinterModel& model) {
        const float white = model.axis.whiteJab[0], black = model.axis.blackJab[0];
        std::vector<float> points(6);
        for (size_t i = 1; i < kCurveEntries; i++) {
            const float x = float(i), j = (255 - x) / 255 * (white - black) + black;
            const CmmTriple inks = model.gamuts[0]->lookUp({j, 128, 128}).device;
            points.insert(points.end(), {x, x, x, inks[0], inks[1], inks[2]});
        }
        return CmmCurveCreate(neutralCurves_, CmmCurveKind::Bezier, {3, points});
    }

    CmmBlackMethod method_ = CmmBlackMethod::None;
    float startBlack_ = 0, maximumBlack_ = 255;
    CmmStagePtr blackCurves_, neutralCurves_;
};

// Stretches the samples' greys over those of all four inks, each by its share of the way.
void stretchGrays(CmmSampleSet& samples, std::span<const float> shares, const CmmNeutralAxis& to) {
    constexpr CmmTriple kGray = {0.9642f, 1, 0.8249f};
    const CmmNeutralAxis from = CmmNeutralAxisAnalyse(samples);
    if (from.white[1] == from.black[1])
        return;
    for (size_t row = 0; row < samples.rows(); row++) {
        for (size_t c = 0; c < 3; c++) {
            float& value = samples.xyz(row)[c];
            const float t = (value / kGray[c] - from.black[1]) / (from.white[1] - from.black[1]);
            value += shares[row] * ((t * to.white[1] + (1 - t) * to.black[1]) * kGray[c] - value);
        }
    }
}

// Gives samples of three colorants the colours that they print as once black is generated.
void CmmBlackSamplesApply(CmmSampleSet& samples, const BlackGeneration& generation,
                          const CmmPrinterModel& fourInks, const CmmNeutralAxis& withoutBlack) {
    const Scale scale{withoutBlack.whiteJab[0], withoutBlack.blackJab[0], 0.2f};
    std::vector<float> scores;
    float lowest = 255, highest = 0;
    for (size_t row = 0; row < samples.rows(); row++) {
        const std::span<const float> device = samples.device(row);
        const auto [inks, colorfulness, removed] = generation.CmmBlackGenerate(
            CmmJabOf(samples.xyz(row)), {device[0], device[1], device[2]}, scale);
        const CmmTriple xyz = CmmApply(*fourInks.stage, inks);
        for (size_t c = 0; c < 3; c++) {
            const float gray = xyz[1] * CMM_D50[c] * 2 / 255;
            samples.xyz(row)[c] = colorfulness * xyz[c] + (1 - colorfulness) * gray;
        }
        scores.push_back(255 * colorfulness + inks[3] + removed);
        lowest = std::min(lowest, scores.back());
        highest = std::max(highest, scores.back());
    }
    for (float& score : scores)
        score = score > lowest ? (score - lowest) / (highest - lowest) : 0;
    stretchGrays(samples, scores, fourInks.axis);
}

}  // namespace

CmmStatus CmmPrinterModel4Create(CmmPrinterModel& model, const CmmWcsDevice& device,
                                 CmmDirection direction, uint32_t resolution) {
    CmmSampleSet samples = device.samples;
    CMM_TRY(CmmPrinterFit(model, samples));
    if (direction == CmmDirection::ToPcs)
        return CMM_OK;

    CmmSampleSet withoutBlack = CmmSamplesAtLevel(samples, 0);
    CmmPrinterModel three;
    CMM_TRY(CmmPrinterModel3Create(three, withoutBlack, direction, kThreeFullInks, resolution));
    BlackGeneration generation;
    CMM_TRY(generation.prepare(device, three));
    CmmBlackSamplesApply(withoutBlack, generation, model, three.axis);
    CMM_TRY(CmmPrinterModel3Create(three, withoutBlack, direction, kThreeFullInks, resolution));

    const Scale scale{model.axis.whiteJab[0], model.axis.blackJab[0], 0.02f};
    const double totalInk = device.totalInk;
    const bool limited = 4 * 255 - totalInk > 0.5;
    model.gamuts = three.gamuts;
    model.stage = CmmModelStageCreate<3, 4>([=, gamut = three.gamuts[0]](const CmmTriple& jab) {
        const Inks inks = generation.CmmBlackGenerate(jab, gamut->lookUp(jab).device, scale).inks;
        if (!limited)
            return inks;
        const CmmTriple others = CmmInkLimit(totalInk - inks[3], {inks[0], inks[1], inks[2]});
        return Inks{others[0], others[1], others[2], inks[3]};
    });
    return CMM_OK;
}
