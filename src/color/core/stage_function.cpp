// Plain functions as stages.
#include <cstddef>
#include <cstring>

#include "color/core/scratch.h"
#include "color/core/stage.h"

namespace {

// Keeps its own copy of the caller's parameter block and hands a pointer to it to a plain
// callback. The block lies in units of std::max_align_t, so the callback may cast the pointer to a
// struct of ordinary alignment, and clone copies the bytes along with the rest.
class ParamStage final : public CmmStage {
  public:
    ParamStage(CmmStageFunction function, uint32_t inputs, uint32_t outputs, const void* parameters,
               size_t size)
        : CmmStage(inputs, outputs),
          function_(function),
          parameters_((size + sizeof(std::max_align_t) - 1) / sizeof(std::max_align_t)) {
        // With a size but no pointer the block stays all zeros, as the vector has set it.
        if (parameters && size != 0)
            std::memcpy(parameters_.data(), parameters, size);
    }
    CmmStagePtr clone() const override { return std::make_shared<ParamStage>(*this); }

  protected:
    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        const void* parameters = parameters_.empty() ? nullptr : parameters_.data();
        // The callback sees bare pointers and cannot check lengths, so it must get at least
        // inputs_ values and room for outputs_. Other lengths take the way through scratch buffers
        // of the declared sizes.
        if (in.size() >= inputs_ && out.size() == outputs_)
            return function_(in.data(), out.data(), parameters);
        CmmScratch allIn(inputs_), allOut(outputs_);
        CmmCopyValues(in, allIn.all());
        function_(allIn.all().data(), allOut.all().data(), parameters);
        CmmCopyValues(allOut.all(), out);
    }

  private:
    CmmStageFunction function_;
    std::vector<std::max_align_t> parameters_;
};

// Passes the spans on with whatever lengths they have, so the function itself must cope with more
// or fewer values than were declared.
class FunctionStage final : public CmmStage {
  public:
    FunctionStage(uint32_t inputs, uint32_t outputs, CmmSpanFunction function)
        : CmmStage(inputs, outputs), function_(std::move(function)) {}
    CmmStagePtr clone() const override { return std::make_shared<FunctionStage>(*this); }

  protected:
    void evaluate(uint32_t, std::span<const float> in, std::span<float> out) const override {
        function_(in, out);
    }

  private:
    CmmSpanFunction function_;
};

// Two inputs a, b and four outputs give a, b, a, b. Where both spans start at the same place, the
// first round writes values onto themselves and later rounds still read the originals.
void CmmRepeatEvaluate(std::span<const float> in, std::span<float> out) {
    for (size_t i = 0; i < out.size(); i++)
        out[i] = in.empty() ? 0.0f : in[i % in.size()];
}

}  // namespace

CmmStagePtr CmmParamStageCreate(CmmStageFunction function, uint32_t inputs, uint32_t outputs,
                                const void* parameters, size_t size) {
    return std::make_shared<ParamStage>(function, inputs, outputs, parameters, size);
}

CmmStagePtr CmmFunctionStageCreate(uint32_t inputs, uint32_t outputs, CmmSpanFunction function) {
    return std::make_shared<FunctionStage>(inputs, outputs, std::move(function));
}

CmmStagePtr CmmDataBufferCreate(uint32_t inputs, uint32_t outputs) {
    return CmmFunctionStageCreate(inputs, outputs, CmmRepeatEvaluate);
}
