// A stage made of a function object, for models that hold more than plain parameters.
#pragma once

#include <array>
#include <memory>

#include "color/core/scratch.h"
#include "color/core/stage.h"

using CmmTriple = std::array<float, 3>;

// `function` takes an array of kInputs floats and returns one of kOutputs. It is called on many
// threads at once; copies of the stage share whatever it points to. The stage may have fewer
// channels than the arrays have room for.
template <size_t kInputs, size_t kOutputs, class Function>
CmmStagePtr CmmModelStageCreate(Function function, uint32_t inputs = kInputs,
                                uint32_t outputs = kOutputs) {
    class Stage final : public CmmStage {
      public:
        Stage(Function function, uint32_t inputs, uint32_t outputs)
            : CmmStage(inputs, outputs), function_(std::move(function)) {}
        CmmStagePtr clone() const override { return std::make_shared<Stage>(*this); }

      protected:
        void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
            std::array<float, kInputs> given{};
            CmmCopyValues(in, {given.data(), inputs_});
            const std::array<float, kOutputs> result = function_(given);
            CmmCopyValues({result.data(), outputs_}, out);
        }

      private:
        Function function_;
    };
    return std::make_shared<Stage>(std::move(function), inputs, outputs);
}

// The first kOutputs values that a stage makes of a colour.
template <size_t kOutputs = 3>
std::array<float, kOutputs> CmmApply(const CmmStage& stage, std::span<const float> color) {
    std::array<float, kOutputs> result;
    stage.eval(0, color, result);
    return result;
}
