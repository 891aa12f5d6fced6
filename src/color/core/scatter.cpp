// The smooth function is a sum of radial basis functions. Its weights solve one linear system: at
// each point the sum is that point's result, and the weights add up to nothing linear, so that the
// linear part carries all that it can. Evaluation is a pass over all points, four at a time; each
// of the four lanes has its own sums, which makes the order of the additions a fixed one.
#include "color/core/scatter.h"

#include <xmmintrin.h>

#include <algorithm>
#include <cmath>

#include "color/core/scratch.h"
#include "color/core/work.h"
#include "color/numeric/solve.h"

namespace {

// Both arrays must hold `count` floats. Without a square root, the result serves for comparing
// distances only.
float squaredDistance(const float* a, const float* b, size_t count) {
    float sum = 0;
    for (size_t i = 0; i < count; i++)
        sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum;
}

// How many samples there are; 0 when the two arrays don't agree.
size_t countSamples(uint32_t inputs, uint32_t outputs, std::span<const float> points,
                    std::span<const float> results) {
    // The test for 0 comes before the division by `inputs`. The upper limit lets the scattered
    // stage keep its channels in arrays of CMM_MAX_CHANNELS.
    if (inputs == 0 || outputs == 0 || std::max(inputs, outputs) > CMM_MAX_CHANNELS)
        return 0;
    // The division drops a remainder, which the product below brings to light: 7 floats for 2
    // inputs give 3, and 3 * 2 is not 7. Empty arrays end at 0 as well.
    const size_t count = points.size() / inputs;
    return points.size() == count * inputs && results.size() == count * outputs ? count : 0;
}

class LookupTable final : public CmmStage {
  public:
    LookupTable(uint32_t inputs, uint32_t outputs, std::span<const float> keys,
                std::span<const float> values)
        : CmmStage(inputs, outputs),
          keys_(keys.begin(), keys.end()),
          values_(values.begin(), values.end()) {}
    CmmStagePtr clone() const override { return std::make_shared<LookupTable>(*this); }

  protected:
    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        CmmSpend(keys_.size() / CmmCost::sampleValues);
        // squaredDistance reads inputs_ floats whatever the caller gave, so a shorter input is
        // filled up with zeros first.
        CmmScratch x(inputs_);
        CmmCopyValues(in, x.all());
        // The squared diagonal of the cube from 0 to 255, for 2 inputs 130050. A key must be
        // nearer than this to be chosen; when none is, as for an input far outside, row 0 stays.
        float nearest = float(inputs_) * 255 * 255;
        size_t chosen = 0;
        for (size_t row = 0; row < keys_.size() / inputs_; row++) {
            const float distance = squaredDistance(&keys_[row * inputs_], x.all().data(), inputs_);
            if (distance < nearest) {
                nearest = distance;
                chosen = row;
            }
        }
        CmmCopyValues({&values_[chosen * outputs_], outputs_}, out);
    }

  private:
    std::vector<float> keys_, values_;
};

class ScatterStage final : public CmmStage {
  public:
    // The count is rounded up to whole groups: 31 samples of 3 inputs and 1 output take 32 * 4 =
    // 128 floats. All start at 0, so a lane without a sample has weight 0.
    ScatterStage(uint32_t inputs, uint32_t outputs, size_t count, CmmStagePtr kernel)
        : CmmStage(inputs, outputs),
          count_(count),
          kernel_(std::move(kernel)),
          groups_((count + kLanes - 1) / kLanes * kLanes * (inputs + outputs)),
          linear_((inputs + 1) * outputs) {}
    CmmStagePtr clone() const override { return std::make_shared<ScatterStage>(*this); }

    // One decomposition serves all outputs, since they differ only in the right-hand side. A
    // failure can leave the stage partly filled, so it must not be evaluated before this has
    // returned CMM_OK.
    CmmStatus fit(std::span<const float> points, std::span<const float> results, float smoothing) {
        CmmLu system = systemOf(points, smoothing);
        CMM_TRY(system.decompose());
        for (size_t i = 0; i < points.size(); i++)
            valueOf(i / inputs_, i % inputs_) = points[i];
        for (size_t o = 0; o < outputs_; o++) {
            // The last inputs_ + 1 entries stay 0: the weights have to add up to 0, also when
            // multiplied by any one coordinate of their points.
            std::vector<double> column(count_ + inputs_ + 1);
            for (size_t i = 0; i < count_; i++)
                column[i] = results[i * outputs_ + o];
            system.solve(column);
            // Tested as float, the type that is stored: 1e39 is finite as a double, but not as a
            // float.
            if (!std::ranges::all_of(column, [](double v) { return std::isfinite(float(v)); }))
                return CMM_SINGULAR;
            for (size_t i = 0; i < count_; i++)
                valueOf(i, inputs_ + o) = float(column[i]);
            for (size_t term = 0; term <= inputs_; term++)
                linear_[o * (inputs_ + 1) + term] = float(column[count_ + term]);
        }
        return CMM_OK;
    }

  protected:
    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        CmmSpend(groups_.size() / CmmCost::sampleValues);
        // Arithmetic and indexing on __m128, used from here on, are extensions of GCC and Clang.
        __m128 x[CMM_MAX_CHANNELS], sums[CMM_MAX_CHANNELS];
        for (size_t i = 0; i < inputs_; i++)
            x[i] = _mm_set1_ps(i < in.size() ? in[i] : 0.0f);
        for (size_t o = 0; o < outputs_; o++)
            sums[o] = _mm_setzero_ps();
        addKernels(x, sums);
        std::ranges::fill(out, 0.0f);
        for (size_t o = 0; o < std::min<size_t>(out.size(), outputs_); o++) {
            const float* terms = &linear_[o * (inputs_ + 1)];
            out[o] = terms[0];
            for (size_t i = 0; i < inputs_; i++)
                out[o] += terms[i + 1] * x[i][0];
            // The brackets are part of the result: float additions grouped in another way can
            // round differently.
            out[o] += (sums[o][0] + sums[o][1]) + (sums[o][2] + sums[o][3]);
        }
    }

  private:
    static constexpr size_t kLanes = 4;

    // A sample's coordinates, and behind them its weights.
    float& valueOf(size_t sample, size_t index) {
        // With 3 inputs and 1 output, the weight (index 3) of sample 5 lies in group 1, lane 1: (1
        // * 4 + 3) * 4 + 1 = 29.
        return groups_[(sample / kLanes * (inputs_ + outputs_) + index) * kLanes + sample % kLanes];
    }

    float radial(float distance) const {
        float value = distance;
        if (kernel_)
            kernel_->eval(0, {&distance, 1}, {&value, 1});
        return value;
    }

    // Row i states that the function at point i gives result i; the rows from count_ on hold the
    // conditions on the weights. The unknowns have the same order: weights, constant, factors.
    CmmLu systemOf(std::span<const float> points, float smoothing) const {
        CmmLu system(count_ + inputs_ + 1);
        // With smoothing, the function misses a result by count_ * smoothing times that point's
        // weight. It also tells repeated points apart, whose rows would otherwise be equal and the
        // system singular.
        const float diagonal = radial(0) - float(count_) * smoothing;
        for (size_t i = 0; i < count_; i++) {
            const float* point = &points[i * inputs_];
            // The distance is the same both ways, so the kernel runs once a pair: 465 times for 31
            // points.
            for (size_t j = 0; j < i; j++) {
                system.row(i)[j] = system.row(j)[i] =
                    radial(std::sqrt(squaredDistance(point, &points[j * inputs_], inputs_)));
            }
            system.row(i)[i] = diagonal;
            for (size_t term = 0; term <= inputs_; term++) {
                system.row(i)[count_ + term] = system.row(count_ + term)[i] =
                    term == 0 ? 1.0f : point[term - 1];
            }
        }
        return system;
    }

    // `next` passes the coordinates of a group, then its weights, and meets `end` exactly because
    // groups_ holds whole groups. The order must stay that of valueOf().
    void addKernels(const __m128* x, __m128* sums) const {
        const size_t inputs = inputs_, outputs = outputs_;
        const float* const end = groups_.data() + groups_.size();
        for (const float* next = groups_.data(); next != end;) {
            __m128 squares = _mm_setzero_ps();
            for (size_t i = 0; i < inputs; i++, next += kLanes) {
                const __m128 difference = x[i] - _mm_loadu_ps(next);
                squares += difference * difference;
            }
            __m128 r = _mm_sqrt_ps(squares);
            // setr puts its first value into lane 0, beside the weight of the same sample. Lanes
            // without a sample call the kernel too; their weight 0 cancels any finite value.
            if (kernel_)
                r = _mm_setr_ps(radial(r[0]), radial(r[1]), radial(r[2]), radial(r[3]));
            for (size_t o = 0; o < outputs; o++, next += kLanes)
                sums[o] += r * _mm_loadu_ps(next);
        }
    }

    size_t count_;
    CmmStagePtr kernel_;
    std::vector<float> groups_;  // of four samples, value by value; the last filled up with zeros
    std::vector<float> linear_;  // for each output a constant and a factor an input
};

}  // namespace

CmmStatus CmmLookupTableCreate(CmmStagePtr& stage, uint32_t inputs, uint32_t outputs,
                               std::span<const float> keys, std::span<const float> values) {
    if (countSamples(inputs, outputs, keys, values) == 0)
        return CMM_INVALID;
    stage = std::make_shared<LookupTable>(inputs, outputs, keys, values);
    return CMM_OK;
}

CmmStatus CmmScatterStageCreate(CmmStagePtr& stage, uint32_t inputs, uint32_t outputs,
                                std::span<const float> points, std::span<const float> results,
                                CmmStagePtr kernel, float smoothing) {
    const size_t count = countSamples(inputs, outputs, points, results);
    if (count == 0 || count > CMM_MAX_SCATTERED_SAMPLES)
        return CMM_INVALID;
    auto made = std::make_shared<ScatterStage>(inputs, outputs, count, std::move(kernel));
    // Fitted before it is handed over, so that a failure leaves the caller's `stage` as it was.
    CMM_TRY(made->fit(points, results, smoothing));
    stage = std::move(made);
    return CMM_OK;
}
