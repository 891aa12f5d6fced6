// Stages that are computed from other objects: the inverse of a model, found by search, and
// functions given by a grid of values or coefficients.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "color/core/stage.h"

// ---- Searches

// A model whose inputs, each on the scale of 0 to 255, are searched for a target. Its operations
// are called on many threads at once.
class CmmSearchModel {
  public:
    virtual ~CmmSearchModel() = default;
    virtual uint32_t inputs() const = 0;
    virtual uint32_t targets() const = 0;
    // How far the model is from the target at the candidate, which may lie outside the scale.
    // Lower is better.
    virtual float cost(std::span<const float> target, std::span<const float> candidate) const = 0;
    // The last word on what a search has found.
    virtual void finish(std::span<const float> /*target*/, std::span<float> /*result*/) const {}
};

using CmmSearchModelPtr = std::shared_ptr<const CmmSearchModel>;

// A grid of nine levels an input has 59049 points then.
constexpr uint32_t CMM_MAX_GRID_SEARCH_INPUTS = 5;

// From a target to the best of nine levels for each input. CMM_INVALID for a model without inputs
// or with too many.
CmmStatus CmmGridSearchCreate(CmmStagePtr& stage, CmmSearchModelPtr model);

// A flag of evaluation: the values behind the target are the point at which the search starts.
constexpr uint32_t CMM_SEARCH_SEEDED = 1;

// From a target to the inputs of the lowest cost near the seed or, without one, near the best point
// of the grid. `seeded` promises a seed with every target, and makes it part of the stage's inputs;
// without it a model of more inputs than a grid search takes is CMM_INVALID.
CmmStatus CmmInverseCreate(CmmStagePtr& stage, CmmSearchModelPtr model, bool seeded = false,
                           float tolerance = 1.0f / 255.0f);

// ---- Functions on a grid

enum class CmmSampledMode {
    Multilinear,  // the nodes are values, evenly spread over 0 to 255; inputs are clamped
    Hermite,      // the same, joined by cubics
    Polynomial,   // node (i, j, ...) is the coefficient of x^i y^j ..., for the inputs as they are
};

// A function of three outputs.
class CmmSampledFunction final : public CmmStage {
  public:
    static constexpr uint32_t kOutputs = 3;

    // For sizes that were checked; CmmSampledFunctionCreate does it.
    CmmSampledFunction(std::span<const uint32_t> grid, CmmSampledMode mode);
    CmmStagePtr clone() const override { return std::make_shared<CmmSampledFunction>(*this); }

    size_t nodes() const { return values_.size() / kOutputs; }
    // A node's outputs, at first 0. The last input varies fastest.
    std::span<float, kOutputs> node(size_t index) {
        return std::span<float, kOutputs>(&values_[index * kOutputs], kOutputs);
    }

  protected:
    void evaluate(uint32_t flags, std::span<const float> in, std::span<float> out) const override;

  private:
    std::vector<uint32_t> grid_;
    std::vector<float> values_;
    CmmSampledMode mode_;
};

using CmmSampledFunctionPtr = std::shared_ptr<CmmSampledFunction>;

// One size for each input. CMM_INVALID for no or too many inputs or a size of 0; CMM_TOO_LARGE
// above CMM_MAX_GRID_NODES.
CmmStatus CmmSampledFunctionCreate(CmmSampledFunctionPtr& table, std::span<const uint32_t> grid,
                                   CmmSampledMode mode);
