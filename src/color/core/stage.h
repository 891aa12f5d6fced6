// Stages: the float functions of which a colour transform is built.
//
// Every channel value is a float on a scale of 0 to 255 (XYZ: 127.5 is 1.0; Lab: 2.55 L, a + 128,
// b + 128).
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "color/core/object.h"
#include "color/core/pixel_buffer.h"

class CmmStage;
using CmmStagePtr = std::shared_ptr<CmmStage>;

class CmmStage {
  public:
    virtual ~CmmStage() = default;

    uint32_t inputs() const { return inputs_; }
    uint32_t outputs() const { return outputs_; }

    // Evaluates one colour. `out` may be or overlap `in`. The spans need not have the sizes of
    // inputs() and outputs(): missing inputs count as 0 where a stage says nothing else, outputs
    // that the stage does not have become 0. Safe on many threads at once.
    void eval(uint32_t flags, std::span<const float> in, std::span<float> out) const;

    // An independent copy, with copies of all that the stage holds.
    virtual CmmStagePtr clone() const = 0;

  protected:
    CmmStage(uint32_t inputs, uint32_t outputs) : inputs_(inputs), outputs_(outputs) {}
    CmmStage(const CmmStage&) = default;

    // `in` and `out` do not overlap here.
    virtual void evaluate(uint32_t flags, std::span<const float> in,
                          std::span<float> out) const = 0;

    uint32_t inputs_;
    uint32_t outputs_;
};

// ---- Lists

// A serial list feeds each element with the first values of what the one before left; values that
// an element does not take travel on behind its outputs. A parallel list gives each element the
// next run of the inputs. An empty list copies.
class CmmObjectList final : public CmmStage {
  public:
    explicit CmmObjectList(bool parallel = false) : CmmStage(0, 0), parallel_(parallel) {}

    // Position -1 is the end. The list shares the elements; clone them first to keep them apart.
    void append(std::span<const CmmStagePtr> elements, int32_t position = -1);
    void append(CmmStagePtr element) { append({&element, 1}); }

    // What inputs() and outputs() say as long as the list is empty.
    void setChannels(uint32_t channels);

    bool empty() const { return elements_.empty(); }
    std::span<const CmmStagePtr> elements() const { return elements_; }
    CmmStagePtr clone() const override;

  protected:
    void evaluate(uint32_t flags, std::span<const float> in, std::span<float> out) const override;

  private:
    void CmmListEvaluateSerial(uint32_t flags, std::span<const float> in,
                               std::span<float> out) const;
    void CmmListEvaluateParallel(uint32_t flags, std::span<const float> in,
                                 std::span<float> out) const;

    std::vector<CmmStagePtr> elements_;
    bool parallel_;
};

using CmmListPtr = std::shared_ptr<CmmObjectList>;

// ---- Matrix

// Three outputs, each the sum of a row's coefficients times the inputs. Inputs that are missing
// count as 255, so that columns beyond the inputs are offsets.
class CmmMatrixStage final : public CmmStage {
  public:
    // Coefficients row by row, true factors (1 keeps a value); none: the identity on the last three
    // columns. Requires 3 columns at least, and as many coefficients as three rows have.
    CmmMatrixStage(uint32_t inputs, uint32_t columns, std::span<const float> coefficients = {});
    CmmStagePtr clone() const override { return std::make_shared<CmmMatrixStage>(*this); }

    uint32_t columns() const { return columns_; }
    std::span<float> coefficients() { return coefficients_; }
    std::span<const float> coefficients() const { return coefficients_; }

  protected:
    void evaluate(uint32_t flags, std::span<const float> in, std::span<float> out) const override;

  private:
    uint32_t columns_;
    std::vector<float> coefficients_;
};

// Replaces a matrix of three or four columns by its inverse, the offsets of the fourth included.
// CMM_SINGULAR leaves it as it is.
CmmStatus CmmMatrix3Invert(CmmMatrixStage& stage);

// ---- Curves

// The kinds from Bezier on are made of points (transform/curves.h).
enum class CmmCurveKind {
    Sampled,
    SampledInverse,
    Parametric,
    ParametricInverse,
    Bezier,
    BezierInverse,
    CubicSpline,
    CubicSplineInverse,
    Spline,
    SplineInverse,
};

// One curve a channel. `table` holds entry after entry, each with a value for every channel:
// - sampled: evenly spaced function values on the scale of 0 to 255; none: the identity;
// - parametric: the ICC parameters g, a, b, c, d, e, f as they are, with the meaning that their
//   number has there; of 2 parameters b is 0, of 6 f.
// CMM_INVALID for another kind, none or more parameters, or a table that does not fit.
CmmStatus CmmChannelStageCreate(CmmStagePtr& stage, CmmCurveKind kind, uint32_t channels,
                                std::span<const float> table);

// The inverse of a stage of curves of any kind, as a new stage. Any other stage comes back itself.
CmmStagePtr CmmCurveInvert(const CmmStagePtr& stage);

// ---- Sampled tables

// The last grid point stands for 256 instead of 255, when its number divides 256.
constexpr uint32_t CMM_CLUT_POWER_OF_TWO = 0x10000;

// A grid of colours, read by simplex interpolation. Inputs are clamped to 0 to 255.
class CmmClut final : public CmmStage {
  public:
    // For sizes that were checked; CmmClutCreate does it.
    CmmClut(uint32_t inputs, uint32_t outputs, std::span<const uint32_t> grid, uint32_t flags);
    CmmStagePtr clone() const override { return std::make_shared<CmmClut>(*this); }

    std::span<const uint32_t> grid() const { return grid_; }  // points per input
    uint32_t nodes() const { return nodes_; }
    // Node after node, the last input varying fastest, on the scale of 0 to 255.
    std::span<float> samples() { return samples_; }
    std::span<const float> samples() const { return samples_; }

  protected:
    void evaluate(uint32_t flags, std::span<const float> in, std::span<float> out) const override;

  private:
    std::vector<uint32_t> grid_;
    std::vector<uint32_t> strides_;
    std::vector<float> scales_;
    std::vector<float> samples_;
    uint32_t nodes_ = 1;
};

using CmmClutPtr = std::shared_ptr<CmmClut>;

// A table that holds the identity as far as it goes. CMM_INVALID for no or too many inputs, no
// outputs or an empty grid; CMM_TOO_LARGE above CMM_MAX_GRID_NODES.
CmmStatus CmmClutCreate(CmmClutPtr& table, uint32_t inputs, uint32_t outputs,
                        std::span<const uint32_t> grid, uint32_t flags = 0);
// With samples (converted, CmmSamplesConvert) ...
CmmStatus CmmClutCreate(CmmClutPtr& table, uint32_t inputs, uint32_t outputs,
                        std::span<const uint32_t> grid, const CmmSampleArray& samples);
// ... or filled from a function.
void CmmClutSample(CmmClut& table, const CmmStage& function);

// ---- Functions as stages

// The caller of the function sees to it that `in` and `out` have all the stage's values and do not
// overlap. The parameters are the stage's, or null.
using CmmStageFunction = void (*)(const float* in, float* out, const void* parameters);

// Keeps a copy of `size` bytes of parameters, aligned for any type; null gives zeros.
CmmStagePtr CmmParamStageCreate(CmmStageFunction function, uint32_t inputs, uint32_t outputs,
                                const void* parameters = nullptr, size_t size = 0);

// A function that gets the values as the stage's caller has them, not overlapping, and writes all
// of `out`.
using CmmSpanFunction = std::function<void(std::span<const float> in, std::span<float> out)>;
CmmStagePtr CmmFunctionStageCreate(uint32_t inputs, uint32_t outputs, CmmSpanFunction function);

// Repeats its inputs over the outputs: 3 inputs and 6 outputs give the colour twice.
CmmStagePtr CmmDataBufferCreate(uint32_t inputs, uint32_t outputs);
