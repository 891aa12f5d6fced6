// A table's value is linear in its nodes, and in the same way for each output. One design matrix
// therefore serves all outputs: its columns are what each free node alone makes of the samples.
#include "color/numeric/table_fit.h"

#include <algorithm>
#include <array>

#include "color/core/work.h"
#include "color/numeric/solve.h"

namespace {

constexpr size_t kOutputs = CmmSampledFunction::kOutputs;

// One output of the table at all samples.
std::vector<float> valuesAt(const CmmStage& table, std::span<const float> inputs, size_t output) {
    std::vector<float> values;
    for (; !inputs.empty(); inputs = inputs.subspan(table.inputs())) {
        std::array<float, kOutputs> color;
        table.eval(0, inputs.first(table.inputs()), color);
        values.push_back(color[output]);
    }
    return values;
}

}  // namespace

CmmStatus CmmTableFit(CmmSampledFunction& table, std::span<const float> inputs,
                      std::span<const float> outputs) {
    const size_t samples = outputs.size() / kOutputs;
    if (outputs.size() != samples * kOutputs || inputs.size() != samples * table.inputs())
        return CMM_INVALID;
    CmmSampledFunction blank = table;
    std::vector<size_t> free;
    for (size_t node = 0; node < table.nodes(); node++) {
        std::ranges::fill(blank.node(node), 0.0f);
        if (table.node(node)[0] >= CMM_FREE_NODE) {
            std::ranges::fill(table.node(node), 0.0f);
            free.push_back(node);
        }
    }

    CmmSpend(samples * free.size() * CmmCost::designEntry);
    CmmSvd fit(samples, free.size());
    for (size_t j = 0; j < free.size(); j++) {
        blank.node(free[j])[0] = 1.0f;
        const std::vector<float> column = valuesAt(blank, inputs, 0);
        blank.node(free[j])[0] = 0.0f;
        for (size_t i = 0; i < samples; i++)
            fit.at(i, j) = column[i];
    }
    CMM_TRY(fit.decompose());

    std::vector<float> solution(free.size());
    for (size_t output = 0; output < kOutputs; output++) {
        // What the known nodes leave to the free ones.
        std::vector<float> targets = valuesAt(table, inputs, output);
        for (size_t i = 0; i < samples; i++)
            targets[i] = outputs[i * kOutputs + output] - targets[i];
        fit.solve(targets, solution);
        for (size_t j = 0; j < free.size(); j++)
            table.node(free[j])[output] = solution[j];
    }
    return CMM_OK;
}
