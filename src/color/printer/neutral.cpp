// White and black are at first the lightest and the darkest of the nearly neutral samples. The
// device's own ends (no colorant, all colorants) take their place where they are about as light or
// dark, and the lightest or darkest sample of all where the neutral ones stop far short of it.
// Lightness and chroma are those of the appearance model. Whatever would divide by 0 stays as it
// is.
#include "color/printer/neutral.h"

#include <algorithm>
#include <numeric>

#include "color/science/appearance.h"

namespace {

constexpr float kNearNeutral = 20 * 20;
constexpr size_t kNone = SIZE_MAX;
constexpr size_t kCastChannels[] = {0, 2};  // X and Z

// A row, and the lightness that it had when it was found.
struct Extreme {
    float j;
    size_t row = kNone;
};

// The white or the black end of the samples.
struct End {
    float sign;  // of the lightness on the way to it
    Extreme ofAll, ofNeutrals;
    size_t deviceRow = kNone;  // no colorant, or all of them
    float deviceSum = 0;

    explicit End(float towards)
        : sign(towards), ofAll{towards > 0 ? 0.0f : 255.0f}, ofNeutrals(ofAll) {}

    void track(size_t row, const CmmTriple& jab) {
        if (sign * (jab[0] - ofAll.j) > 0)
            ofAll = {jab[0], row};
        if (CmmChromaSquared(jab) <= kNearNeutral && sign * (jab[0] - ofNeutrals.j) > 0)
            ofNeutrals = {jab[0], row};
    }
};

class Analysis {
  public:
    explicit Analysis(CmmSampleSet& samples) : samples_(samples) {
        white_.deviceSum = 0;
        black_.deviceSum = float(samples.inputs) * 255;
        for (size_t row = 0; row < samples.rows(); row++) {
            const CmmTriple jab = CmmJabOf(samples.xyz(row));
            const std::span<const float> device = samples.device(row);
            const float sum = std::accumulate(device.begin(), device.end(), 0.0f);
            rows_.push_back({jab, sum});
            white_.track(row, jab);
            black_.track(row, jab);
            largestChroma_ = std::max(largestChroma_, CmmChromaSquared(jab));
            if (sum > black_.deviceSum - 0.01f)
                black_.deviceRow = row;
            if (sum < 0.01f)
                white_.deviceRow = row;
        }
        const bool additive = white_.deviceRow != kNone && black_.deviceRow != kNone &&
                              rows_[black_.deviceRow].jab[0] > rows_[white_.deviceRow].jab[0];
        if (additive) {
            std::swap(white_.deviceRow, black_.deviceRow);
            std::swap(white_.deviceSum, black_.deviceSum);
        }
    }

    CmmNeutralAxis run() {
        CmmNeutralAxis axis{.lowestJ = black_.ofAll.j, .highestJ = white_.ofAll.j};
        for (End* end : {&black_, &white_}) {
            reachDeviceEnd(*end, end == &black_ ? white_ : black_);
            if (end->sign * (end->ofAll.j - end->ofNeutrals.j) > 20)
                end->ofNeutrals = end->ofAll;
        }
        const size_t white = white_.ofNeutrals.row, black = black_.ofNeutrals.row;
        if (white == kNone || black == kNone)
            return axis;
        if (black_.ofNeutrals.j > black_.ofAll.j || white_.ofAll.j > white_.ofNeutrals.j)
            boundLightness();
        std::ranges::copy(samples_.xyz(white), axis.white.begin());
        std::ranges::copy(samples_.xyz(black), axis.black.begin());
        axis.whiteJab = rows_[white].jab;
        axis.blackJab = rows_[black].jab;
        for (size_t row = 0; row < rows_.size(); row++)
            CmmNeutralAxisCorrect(samples_.xyz(row), axis);
        return axis;
    }

  private:
    struct Row {
        CmmTriple jab;
        float sum;  // of the device values
    };

    void setLightness(size_t row, float j) {
        rows_[row].jab[0] = j;
        CmmCam02Inverse(rows_[row].jab.data(), samples_.xyz(row).data(), nullptr);
    }

    // From the last neutral sample to the device's own end, lightness goes on by one more unit.
    void reachDeviceEnd(End& end, const End& other) {
        Extreme& neutral = end.ofNeutrals;
        if (end.deviceRow == kNone || neutral.row == kNone || end.deviceRow == neutral.row ||
            !(end.sign * (neutral.j - rows_[end.deviceRow].jab[0]) < 15))
            return;
        const float from = rows_[neutral.row].sum;
        neutral.row = end.deviceRow;
        for (size_t row = 0; row < rows_.size() && from != end.deviceSum; row++) {
            const float beyond = rows_[row].sum - from, t = beyond / (end.deviceSum - from);
            if (beyond * (end.deviceSum - other.deviceSum) > 0)
                setLightness(row, neutral.j + end.sign * t * t);
        }
    }

    // Samples near or beyond an end come to lie inside it, the further the more chroma they have.
    void boundLightness() {
        for (size_t row = 0; row < rows_.size(); row++) {
            const CmmTriple& jab = rows_[row].jab;
            const float share = largestChroma_ > 0 ? CmmChromaSquared(jab) / largestChroma_ : 0;
            for (const End* end : {&black_, &white_}) {
                const float limit = end->ofNeutrals.j, margin = limit - end->ofAll.j;
                if (end->sign * (jab[0] - (limit + margin)) > 0) {
                    setLightness(row, margin * share + limit);
                    break;
                }
            }
        }
    }

    CmmSampleSet& samples_;
    std::vector<Row> rows_;
    End white_{1}, black_{-1};
    float largestChroma_ = 0;  // squared
};

// A value that runs from `dark` to `light` over the lightness of the samples.
float alongAxis(const CmmNeutralAxis& axis, float j, float dark, float light) {
    return ((j - axis.lowestJ) * light + (axis.highestJ - j) * dark) /
           (axis.highestJ - axis.lowestJ);
}

// 1 below `inner`, falling smoothly to 0 at `outer`. Requires a value below `outer`.
float fade(float value, float inner, float outer) {
    if (value < inner)
        return 1;
    const float u = (outer - value) / (outer - inner);
    return (3 - 2 * u) * u * u;
}

}  // namespace

CmmTriple CmmJabOf(std::span<const float, 3> xyz) {
    CmmTriple jab;
    CmmCam02Forward(xyz.data(), jab.data(), nullptr);
    return jab;
}

CmmNeutralAxis CmmNeutralAxisAnalyse(CmmSampleSet& samples) {
    return Analysis(samples).run();
}

void CmmNeutralAxisCorrect(std::span<float, 3> xyz, const CmmNeutralAxis& axis) {
    const CmmTriple jab = CmmJabOf(xyz);
    const float chroma = CmmChromaSquared(jab);
    const float cast =
        alongAxis(axis, jab[0], CmmChromaSquared(axis.blackJab), CmmChromaSquared(axis.whiteJab));
    if (axis.highestJ == axis.lowestJ || !(2.5f * cast > chroma))
        return;
    const float weight = fade(chroma, cast, 2.5f * cast);
    const float whiteY = axis.white[1] * 2 / 255, blackY = axis.black[1] * 2 / 255;
    for (const size_t c : kCastChannels) {
        const float white = axis.white[c], black = axis.black[c], v = xyz[c];
        if (white != black) {
            const float gray =
                ((white - v) * blackY + (v - black) * whiteY) * CMM_D50[c] / (white - black);
            xyz[c] += weight * (gray - v);
        }
    }
}

void CmmNeutralAxisRestore(const float* in, float* out, const void* parameters) {
    const CmmNeutralAxis& axis = *static_cast<const CmmNeutralAxis*>(parameters);
    std::copy_n(in, 3, out);
    const CmmTriple jab = CmmJabOf(std::span<const float, 3>(in, 3));
    const float chroma = CmmChromaSquared(jab), reach = alongAxis(axis, jab[0], 20 * 20, 50 * 50);
    if (axis.highestJ == axis.lowestJ || !(reach > chroma))
        return;
    const float weight = fade(chroma, CmmChromaSquared(axis.whiteJab), reach);
    const float whiteY = axis.white[1] * 2 / 255, blackY = axis.black[1] * 2 / 255;
    for (const size_t c : kCastChannels) {
        const float white = axis.white[c], black = axis.black[c];
        const float divisor =
            (whiteY - blackY) * weight * CMM_D50[c] + (1 - weight) * (white - black);
        if (divisor != 0) {
            out[c] = ((black * whiteY - white * blackY) * weight * CMM_D50[c] +
                      (white - black) * in[c]) /
                     divisor;
        }
    }
}
