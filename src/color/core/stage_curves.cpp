// The curves of ICC profiles: tables of evenly spaced values and power functions, and the inverses
// of both.
#include <algorithm>
#include <cmath>

#include "color/core/curve_stage.h"
#include "color/core/stage.h"

namespace {

class SampledInverseCurve;
struct ParametricInverseCurve;

struct SampledCurve {
    std::vector<float> entries;

    SampledInverseCurve inverse() const;

    float operator()(float x) const {
        const float t = x / 255.0f;
        if (t <= 0.0f)
            return entries.front();
        if (t >= 0.999999f)
            return entries.back();
        const uint64_t position = uint64_t(double(t) * double(entries.size() - 1) * 65536.0);
        const size_t i = size_t(position >> 16);
        const float fraction = float(position & 0xFFFF) / 65536.0f;
        if (fraction == 0.0f)
            return entries[i];
        return entries[i] + (entries[i + 1] - entries[i]) * fraction;
    }
};

// Finds the place of a value in a rising or falling table. Flat runs at both ends are left out, so
// that the ends of the range map back to where the curve begins to move.
class SampledInverseCurve {
  public:
    explicit SampledInverseCurve(std::vector<float> entries) : entries_(std::move(entries)) {
        const size_t last = entries_.size() - 1;
        rising_ = entries_[last] > entries_[0];
        size_t first = 1, end = last;
        while (first <= last && !beyond(entries_[first], entries_[0]))
            first++;
        while (end > 0 && !beyond(entries_[last], entries_[end - 1]))
            end--;
        // A flat table leaves no range.
        low_ = first - 1;
        high_ = first <= last ? end : low_;
    }

    SampledCurve inverse() const { return {entries_}; }

    float operator()(float x) const {
        if (high_ <= low_)
            return 0.0f;
        size_t low = low_, high = high_;
        while (high - low > 1) {
            const size_t middle = low + (high - low) / 2;
            (beyond(entries_[middle], x) ? high : low) = middle;
        }
        // From here on by value: `below` is the end whose entry is the smaller one.
        const size_t below = rising_ ? low : high, above = rising_ ? high : low;
        const float from = entries_[below], to = entries_[above];
        const float scale = 255.0f / float(entries_.size() - 1);
        if (from >= x || from >= to)
            return float(below) * scale;
        if (x >= to)
            return float(above) * scale;
        return ((x - from) * float(above) + (to - x) * float(below)) / (to - from) * scale;
    }

  private:
    // Whether a table with the direction of this one has `a` after `b`.
    bool beyond(float a, float b) const { return rising_ ? a > b : a < b; }

    std::vector<float> entries_;
    bool rising_ = false;
    size_t low_, high_;
};

SampledInverseCurve SampledCurve::inverse() const {
    return SampledInverseCurve(entries);
}

// The ICC function types as one: (a x + b)^g + e from d on, c x + f below.
struct ParametricCurve {
    float g = 1, a = 1, b = 0, c = 0, d = 0, e = 0, f = 0;

    explicit ParametricCurve(std::span<const float> p) {
        const auto given = [&](size_t i) { return i < p.size() ? p[i] : 0.0f; };
        g = given(0);
        if (p.size() == 1) {
            d = -INFINITY;
            return;
        }
        a = given(1);
        b = given(2);
        if (p.size() <= 4) {
            // The constant below the point where the base of the power reaches 0.
            d = a != 0.0f ? -b / a : -INFINITY;
            e = f = given(3);
            return;
        }
        c = given(3);
        d = given(4);
        e = given(5);
        f = given(6);
    }

    ParametricInverseCurve inverse() const;

    float operator()(float x) const {
        const float t = x / 255.0f;
        const float y = t >= d ? std::pow(std::max(a * t + b, 0.0f), g) + e : c * t + f;
        return 255.0f * y;
    }
};

struct ParametricInverseCurve {
    ParametricCurve curve;

    explicit ParametricInverseCurve(std::span<const float> p) : curve(p) {}
    explicit ParametricInverseCurve(const ParametricCurve& forward) : curve(forward) {}

    ParametricCurve inverse() const { return curve; }

    float operator()(float y) const {
        const auto& [g, a, b, c, d, e, f] = curve;
        const float t = y / 255.0f;
        const float start = std::isinf(d) ? -INFINITY : c != 0.0f ? c * d + f : std::max(e, f);
        if (t < start)
            return 255.0f * (c != 0.0f ? (t - f) / c : d);
        if (g == 0.0f || a == 0.0f)
            return 0.0f;
        return 255.0f * (std::pow(std::max(t - e, 0.0f), 1.0f / g) - b) / a;
    }
};

ParametricInverseCurve ParametricCurve::inverse() const {
    return ParametricInverseCurve(*this);
}

template <class Curve>
CmmStagePtr makeCurves(uint32_t channels, std::span<const float> table) {
    std::vector<Curve> curves;
    std::vector<float> entries(table.size() / channels);
    for (uint32_t c = 0; c < channels; c++) {
        for (size_t i = 0; i < entries.size(); i++)
            entries[i] = table[i * channels + c];
        curves.push_back(Curve{entries});
    }
    return CmmCurveStageOf(std::move(curves));
}

struct IdentityCurve {
    IdentityCurve inverse() const { return {}; }
    float operator()(float x) const { return x; }
};

}  // namespace

CmmStatus CmmChannelStageCreate(CmmStagePtr& stage, CmmCurveKind kind, uint32_t channels,
                                std::span<const float> table) {
    if (channels == 0 || channels > CMM_MAX_CHANNELS || table.size() % channels != 0 ||
        kind > CmmCurveKind::ParametricInverse)
        return CMM_INVALID;
    const size_t entries = table.size() / channels;
    if (kind == CmmCurveKind::Parametric || kind == CmmCurveKind::ParametricInverse) {
        if (entries < 1 || entries > 7)
            return CMM_INVALID;
        stage = kind == CmmCurveKind::Parametric
                    ? makeCurves<ParametricCurve>(channels, table)
                    : makeCurves<ParametricInverseCurve>(channels, table);
        return CMM_OK;
    }
    if (entries == 0)
        stage = CmmCurveStageOf(std::vector<IdentityCurve>(channels));
    else if (kind == CmmCurveKind::Sampled)
        stage = makeCurves<SampledCurve>(channels, table);
    else
        stage = makeCurves<SampledInverseCurve>(channels, table);
    return CMM_OK;
}

CmmStagePtr CmmCurveInvert(const CmmStagePtr& stage) {
    const auto* curves = dynamic_cast<const CmmCurveStage*>(stage.get());
    return curves ? curves->inverse() : stage;
}
