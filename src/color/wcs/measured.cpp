// Three samples stand for white, black and a middle grey. All samples are scaled to run from black
// (0) to white (1), and their XYZ is bent by a tone curve through the grey. Two polynomials of the
// second degree are fitted to that, one that is exact at black and one that is exact at white; a
// colour is a blend of the two by its lightness, bent back.
#include "color/wcs/measured.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "color/numeric/table_fit.h"
#include "color/science/spaces.h"
#include "color/wcs/device.h"
#include "color/wcs/shaper_tags.h"

namespace {

constexpr size_t kTerms = 9;  // of each polynomial

float unit(float value) {
    return value > 0 ? std::min(value, 1.0f) : 0;
}

// From 0..1 to 0..1; the identity for an exponent of 1.
double toneCurve(double exponent, double t) {
    return (std::pow(t, 2 * exponent) + 1 - std::pow(1 - t, 2 / exponent)) / 2;
}

struct Sample {
    CmmTriple rgb{}, xyz{};
    float lightness, chroma = 255;
};

std::vector<Sample> describe(const CmmSampleSet& samples) {
    std::vector<Sample> described(samples.rows());
    for (size_t row = 0; row < described.size(); row++) {
        Sample& sample = described[row];
        std::ranges::copy(samples.device(row), sample.rgb.begin());
        std::ranges::copy(samples.xyz(row), sample.xyz.begin());
        CmmTriple lab, polar;
        CmmXyzToLab(sample.xyz.data(), lab.data(), nullptr);
        CmmCartesianToPolar(lab.data(), polar.data(), nullptr);
        sample.lightness = polar[0];
        sample.chroma = polar[1];
    }
    return described;
}

// The lightest sample for the sign 1, the darkest for -1; among nearly equal ones the less
// colourful. Its device values are scaled, so that no sample's lie beyond them.
Sample findEnd(std::span<const Sample> samples, float sign) {
    Sample end{.lightness = sign > 0 ? 0.0f : 255.0f};
    for (const Sample& sample : samples) {
        const float further = sign * (sample.lightness - end.lightness);
        if (further > 0.5f || (further > 0 && sample.chroma < end.chroma))
            end = sample;
    }
    float factor = 1;
    for (const Sample& sample : samples) {
        for (size_t c = 0; c < 3; c++) {
            if (sign * (sample.rgb[c] - end.rgb[c] * factor) > 0 && end.rgb[c] != 0)
                factor = sample.rgb[c] / end.rgb[c];
        }
    }
    for (float& value : end.rgb)
        value *= factor;
    return end;
}

Sample findGray(std::span<const Sample> samples, const Sample& black, const Sample& white) {
    const float middle = (white.lightness + black.lightness) / 2;
    Sample gray{.lightness = white.lightness, .chroma = white.chroma};
    for (const Sample& sample : samples) {
        const float slack = sample.chroma < gray.chroma ? 5 : 0;
        if (sample.chroma < 3 &&
            std::abs(sample.lightness - middle) < std::abs(gray.lightness - middle) + slack)
            gray = sample;
    }
    return gray;
}

// Marks the terms of the first and second degree as those to be found.
void CmmSampleTableMark(CmmSampledFunction& table) {
    for (size_t node = 0; node < table.nodes(); node++) {
        const size_t degree = node / 16 + node / 4 % 4 + node % 4;
        if (degree == 1 || degree == 2)
            std::ranges::fill(table.node(node), CMM_FREE_NODE);
    }
}

class CmmSampleModel {
  public:
    CmmStatus create(const CmmSampleSet& measured) {
        if (measured.inputs != 3)
            return CMM_INVALID;
        const std::vector<Sample> samples = describe(measured);
        CMM_TRY(analyse(samples));
        CmmSampleSet scaled = normalised(samples);
        for (float& exponent : exponents_)
            exponent = 1.2f / exponent;
        CMM_TRY(fit(dark_, scaled));
        for (std::vector<float>* values : {&scaled.devices, &scaled.colors})
            std::ranges::transform(*values, values->begin(), [](float v) { return 1 - v; });
        return fit(light_, scaled);
    }

    CmmTriple operator()(const CmmTriple& rgb) const {
        CmmTriple u;
        for (size_t c = 0; c < 3; c++)
            u[c] = std::max(shareOf(&Sample::rgb, rgb, c), 0.0f);
        // What is brighter than the white sample is scaled down to it, and its colour up again.
        const float excess = std::max({1.0f, u[0], u[1], u[2]});
        for (size_t c = 0; c < 3 && excess > 1; c++)
            u[c] /= excess * white_.rgb[1] / white_.rgb[c];

        const CmmTriple dark = CmmApply(*dark_, u);
        const CmmTriple light = CmmApply(*light_, CmmTriple{1 - u[0], 1 - u[1], 1 - u[2]});
        const float mean = (u[0] + u[1] + u[2]) / 3, scale = excess * white_.xyz[1] / 127.5f;
        // The last fiftieth of the device's lightness leads to pure white.
        const auto [least, most] = std::ranges::minmax(rgb);
        const float highlight = unit((0.02f - (1 - (least + most) / 510)) / 0.02f);
        CmmTriple xyz;
        for (size_t c = 0; c < 3; c++) {
            const float t = unit(unit(dark[c]) + (1 - unit(dark[c]) - unit(light[c])) * mean);
            xyz[c] =
                (1 - highlight) * float(tone(c, t)) * CMM_D50[c] * scale + highlight * CMM_D50[c];
        }
        return xyz;
    }

    double tone(size_t channel, double t) const { return toneCurve(exponents_[channel], t); }

  private:
    // Where a device value or a colour lies between the black's and the white's.
    float shareOf(CmmTriple Sample::*side, const CmmTriple& values, size_t c) const {
        return (values[c] - (black_.*side)[c]) / ((white_.*side)[c] - (black_.*side)[c]);
    }

    CmmStatus analyse(std::span<const Sample> samples) {
        std::set<CmmTriple> distinct;
        for (const Sample& sample : samples)
            distinct.insert(sample.rgb);
        white_ = findEnd(samples, 1);
        black_ = findEnd(samples, -1);
        const Sample gray = findGray(samples, black_, white_);
        for (size_t c = 0; c < 3; c++) {
            if (!(white_.rgb[c] > std::max(black_.rgb[c], 0.0f) && white_.xyz[c] > black_.xyz[c]))
                return CMM_INVALID;
            const float u = shareOf(&Sample::rgb, gray.rgb, c);
            const float exponent = 2 * std::log(u) / std::log(shareOf(&Sample::xyz, gray.xyz, c));
            exponents_[c] = std::isfinite(exponent) && exponent > 0 ? exponent : 2;
        }
        return distinct.size() < kTerms ? CMM_INVALID : CMM_OK;
    }

    CmmSampleSet normalised(std::span<const Sample> samples) const {
        CmmSampleSet scaled(3, samples.size());
        for (size_t row = 0; row < samples.size(); row++) {
            for (size_t c = 0; c < 3; c++) {
                scaled.device(row)[c] = unit(shareOf(&Sample::rgb, samples[row].rgb, c));
                scaled.xyz(row)[c] =
                    float(tone(c, unit(shareOf(&Sample::xyz, samples[row].xyz, c))));
            }
        }
        return scaled;
    }

    static CmmStatus fit(CmmSampledFunctionPtr& table, const CmmSampleSet& samples) {
        constexpr uint32_t kPowers[] = {4, 4, 4};
        CMM_TRY(CmmSampledFunctionCreate(table, kPowers, CmmSampledMode::Polynomial));
        CmmSampleTableMark(*table);
        return CmmTableFit(*table, samples.devices, samples.colors);
    }

    Sample white_{}, black_{};
    CmmTriple exponents_{};
    CmmSampledFunctionPtr dark_, light_;  // the second takes and gives 1 - x
};

}  // namespace

CmmStatus CmmSampleStagesAdd(CmmObjectList& pipeline, const CmmWcsDevice& device) {
    CmmSampleModel model;
    CMM_TRY(model.create(device.samples));
    pipeline.append(CmmModelStageCreate<3, 3>(std::move(model)));
    return CMM_OK;
}

CmmStatus CmmSampleTagsSet(const CmmWcsDevice& device, CmmProfile& profile) {
    CmmSampleModel model;
    CMM_TRY(model.create(device.samples));
    for (size_t channel = 0; channel < 3; channel++) {
        CmmTriple primary{};
        primary[channel] = 255;
        const CmmCurveTag curve = CmmCurveTagOf([&](double t) { return model.tone(channel, t); });
        CMM_TRY(CmmShaperTagsSet(profile, channel, model(primary), curve));
    }
    return CMM_OK;
}
