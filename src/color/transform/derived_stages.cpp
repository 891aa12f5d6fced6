// The inverse of a model is Rosenbrock's search: it steps along each of a set of directions for as
// long as that helps, then turns the set so that its first direction follows the way just made. It
// needs no slopes, and so copes with models that have edges.
//
// The functions on a grid are worked out one input at a time: the value over the first input is
// made of values over the remaining ones.
#include "color/transform/derived_stages.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "color/core/numbers.h"
#include "color/core/scratch.h"

// ---- Searches

namespace {

// Beyond the model's inputs all is 0.
using Vector = std::array<float, CMM_MAX_TABLE_INPUTS>;

constexpr float kGridStep = 255.0f / 8;
constexpr float kFirstStep = kGridStep / 2;

float dot(const Vector& a, const Vector& b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0f);
}

// a + factor b
Vector moved(Vector a, float factor, const Vector& b) {
    for (size_t i = 0; i < a.size(); i++)
        a[i] += factor * b[i];
    return a;
}

// The best point so far for one target.
class Search {
  public:
    Search(const CmmSearchModel& model, std::span<const float> target, const Vector& start)
        : model_(model),
          target_(target),
          inputs_(model.inputs()),
          best_(start),
          cost_(costOf(start)) {}

    void tryGrid() {
        for (Vector candidate{};;) {
            size_t i = 0;
            for (; i < inputs_ && (candidate[i] += kGridStep) > 255.0f; i++)
                candidate[i] = 0;
            if (i == inputs_)
                return;
            improve(candidate);
        }
    }

    // Ends at the third round that gets no further than the tolerance, or at the second if that
    // gets nowhere at all.
    void descend(float tolerance, bool fromGrid) {
        constexpr int kMostRounds = 1000;
        reset(kFirstStep);
        Vector previous = fromGrid ? Vector{} : best_;
        for (int round = 0, small = 0; round < kMostRounds; round++) {
            const bool improved = (round != 0 || !fromGrid) && stepAlongAll(tolerance);
            const Vector move = moved(best_, -1, previous);
            previous = best_;
            if (dot(move, move) >= tolerance * tolerance)
                turnTowards(move);
            else if (++small > 2 || (small == 2 && !improved))
                return;
            else
                reset(float(small) * kFirstStep);
        }
    }

    void finish(std::span<float> out) {
        model_.finish(target_, {best_.data(), inputs_});
        CmmCopyValues({best_.data(), inputs_}, out);
    }

  private:
    float costOf(const Vector& x) const { return model_.cost(target_, {x.data(), inputs_}); }

    bool improve(const Vector& candidate) {
        const float cost = costOf(candidate);
        if (!(cost < cost_))
            return false;
        best_ = candidate;
        cost_ = cost;
        return true;
    }

    void reset(float step) {
        directions_ = {};
        for (size_t i = 0; i < inputs_; i++)
            directions_[i][i] = 1;
        steps_.fill(step);
    }

    // A step that helps is doubled until it fails; until one helps, it is halved and turned round.
    bool stepAlongAll(float tolerance) {
        bool improved = false;
        for (size_t d = 0; d < inputs_; d++) {
            float& step = steps_[d];
            for (bool pending = true;;) {
                if (improve(moved(best_, step, directions_[d]))) {
                    step *= 2;
                    pending = false;
                    improved = true;
                } else if (!pending || ((step *= -0.5f) >= 0 && step < tolerance)) {
                    break;
                }
            }
        }
        return improved;
    }

    // Gram-Schmidt. The directions stay when the move does not give a full set.
    void turnTowards(const Vector& move) {
        std::array<Vector, CMM_MAX_TABLE_INPUTS> turned{};
        for (size_t i = 0; i < inputs_; i++) {
            Vector a{};
            for (size_t j = i; j < inputs_; j++)
                a = moved(a, move[j], directions_[j]);
            for (size_t j = 0; j < i; j++)
                a = moved(a, -dot(a, turned[j]), turned[j]);
            const float square = dot(a, a);
            if (!(square > 0))
                return;
            turned[i] = moved({}, 1 / std::sqrt(square), a);
        }
        directions_ = turned;
        steps_.fill(kFirstStep);
    }

    const CmmSearchModel& model_;
    std::span<const float> target_;
    size_t inputs_;
    Vector best_;
    float cost_;
    std::array<Vector, CMM_MAX_TABLE_INPUTS> directions_;
    Vector steps_;
};

class SearchStage final : public CmmStage {
  public:
    // Without a tolerance the grid is all.
    SearchStage(CmmSearchModelPtr model, bool seeded, float tolerance)
        : CmmStage(model->targets() + (seeded ? model->inputs() : 0), model->inputs()),
          model_(std::move(model)),
          seeded_(seeded),
          tolerance_(tolerance) {}
    CmmStagePtr clone() const override { return std::make_shared<SearchStage>(*this); }

  protected:
    void evaluate(uint32_t flags, std::span<const float> in, std::span<float> out) const override {
        CmmScratch target(model_->targets());
        CmmCopyValues(in, target.all());
        const bool seeded = tolerance_ > 0 && (seeded_ || (flags & CMM_SEARCH_SEEDED));
        Vector start{};
        if (seeded && in.size() > model_->targets())
            CmmCopyValues(in.subspan(model_->targets()), {start.data(), outputs_});
        Search search(*model_, target.all(), start);
        if (!seeded)
            search.tryGrid();
        if (tolerance_ > 0)
            search.descend(tolerance_, !seeded);
        search.finish(out);
    }

  private:
    CmmSearchModelPtr model_;
    bool seeded_;
    float tolerance_;
};

CmmStatus makeSearch(CmmStagePtr& stage, CmmSearchModelPtr model, bool seeded, float tolerance) {
    const uint32_t most = seeded ? CMM_MAX_TABLE_INPUTS : CMM_MAX_GRID_SEARCH_INPUTS;
    if (model->inputs() == 0 || model->inputs() > most)
        return CMM_INVALID;
    stage = std::make_shared<SearchStage>(std::move(model), seeded, tolerance);
    return CMM_OK;
}

}  // namespace

CmmStatus CmmGridSearchCreate(CmmStagePtr& stage, CmmSearchModelPtr model) {
    return makeSearch(stage, std::move(model), false, 0);
}

CmmStatus CmmInverseCreate(CmmStagePtr& stage, CmmSearchModelPtr model, bool seeded,
                           float tolerance) {
    return tolerance > 0 ? makeSearch(stage, std::move(model), seeded, tolerance) : CMM_INVALID;
}

// ---- Functions on a grid

namespace {

using Color = std::array<float, CmmSampledFunction::kOutputs>;

// a x + b y
Color mix(float a, const Color& x, float b, const Color& y) {
    return {a * x[0] + b * y[0], a * x[1] + b * y[1], a * x[2] + b * y[2]};
}

// One input, and where its value lies in the grid.
struct Axis {
    uint32_t size;
    size_t stride;
    float value;
    uint32_t below;
    float fraction;  // 0 at the last node
};

using Axes = std::span<const Axis>;

Color colorAt(const float* node) {
    return {node[0], node[1], node[2]};
}

Color CmmMultilinearEval(const float* nodes, Axes axes) {
    if (axes.empty())
        return colorAt(nodes);
    const Axis& axis = axes.front();
    nodes += axis.below * axis.stride;
    const Color low = CmmMultilinearEval(nodes, axes.subspan(1));
    if (axis.fraction == 0)
        return low;
    const Color high = CmmMultilinearEval(nodes + axis.stride, axes.subspan(1));
    return mix(1 - axis.fraction, low, axis.fraction, high);
}

Color CmmPolynomialEval(const float* nodes, Axes axes) {
    if (axes.empty())
        return colorAt(nodes);
    const Axis& axis = axes.front();
    Color sum{};
    for (size_t power = axis.size; power-- > 0;)
        sum = mix(axis.value, sum, 1,
                  CmmPolynomialEval(nodes + power * axis.stride, axes.subspan(1)));
    return sum;
}

// The slope at a node is the difference of its neighbours, or at an end that to its neighbour. No
// corner contributes slopes along two inputs at once: once one is taken, `withSlopes` is off.
Color CmmHermiteEval(const float* nodes, Axes axes, bool withSlopes) {
    if (axes.empty())
        return colorAt(nodes);
    const Axis& axis = axes.front();
    const auto at = [&](uint32_t index, bool slopes) {
        return CmmHermiteEval(nodes + index * axis.stride, axes.subspan(1), slopes);
    };
    if (axis.fraction == 0)
        return at(axis.below, withSlopes);
    Color sum{};
    for (const uint32_t corner : {axis.below, axis.below + 1}) {
        const bool upper = corner != axis.below;
        const float s = upper ? 1 - axis.fraction : axis.fraction;
        sum = mix(1, sum, (2 * s - 3) * s * s + 1, at(corner, withSlopes));
        if (!withSlopes)
            continue;
        const uint32_t before = corner == 0 ? 0 : corner - 1;
        const uint32_t after = std::min(corner + 1, axis.size - 1);
        const float weight = (upper ? -s : s) * (1 - s) * (1 - s) / float(after - before);
        sum = mix(1, sum, weight, mix(1, at(after, false), -1, at(before, false)));
    }
    return sum;
}

}  // namespace

CmmSampledFunction::CmmSampledFunction(std::span<const uint32_t> grid, CmmSampledMode mode)
    : CmmStage(uint32_t(grid.size()), kOutputs),
      grid_(grid.begin(), grid.end()),
      values_(std::accumulate(grid.begin(), grid.end(), size_t(kOutputs), std::multiplies())),
      mode_(mode) {}

void CmmSampledFunction::evaluate(uint32_t, std::span<const float> in, std::span<float> out) const {
    std::array<Axis, CMM_MAX_TABLE_INPUTS> axes;
    size_t stride = kOutputs;
    for (size_t i = inputs_; i-- > 0; stride *= grid_[i]) {
        const float value = i < in.size() ? in[i] : 0.0f;
        const float position = CmmClampChannel(value) / 255.0f * float(grid_[i] - 1);
        const uint32_t below = uint32_t(position);
        axes[i] = {grid_[i], stride, value, below, position - float(below)};
    }
    const Axes used(axes.data(), inputs_);
    const Color color = mode_ == CmmSampledMode::Multilinear ? CmmMultilinearEval(&values_[0], used)
                        : mode_ == CmmSampledMode::Hermite ? CmmHermiteEval(&values_[0], used, true)
                                                           : CmmPolynomialEval(&values_[0], used);
    CmmCopyValues(color, out);
}

CmmStatus CmmSampledFunctionCreate(CmmSampledFunctionPtr& table, std::span<const uint32_t> grid,
                                   CmmSampledMode mode) {
    if (grid.empty() || grid.size() > CMM_MAX_TABLE_INPUTS || std::ranges::count(grid, 0u) != 0)
        return CMM_INVALID;
    if (std::accumulate(grid.begin(), grid.end(), 1.0, std::multiplies()) > CMM_MAX_GRID_NODES)
        return CMM_TOO_LARGE;
    table = std::make_shared<CmmSampledFunction>(grid, mode);
    return CMM_OK;
}
