// Grids of colours, filled node by node and read by simplex interpolation.
#include <algorithm>
#include <array>

#include "color/core/numbers.h"
#include "color/core/scratch.h"
#include "color/core/stage.h"

// The last input varies fastest, and strides count samples: a grid of 3, 4, 5 with 4 outputs has
// strides 80, 20, 4 and 60 nodes. The grid must have passed makeTable, since a size of zero would
// wrap in grid_[i] - 1.
CmmClut::CmmClut(uint32_t inputs, uint32_t outputs, std::span<const uint32_t> grid, uint32_t flags)
    : CmmStage(inputs, outputs),
      grid_(grid.begin(), grid.begin() + inputs),
      strides_(inputs),
      scales_(inputs) {
    uint32_t stride = outputs;
    for (uint32_t i = inputs; i-- > 0;) {
        strides_[i] = stride;
        stride *= grid_[i];
        nodes_ *= grid_[i];
        const uint32_t cells = grid_[i] - 1;
        // With 17 points there are 16 cells, which divide 256, so an input of 16 falls on node 1
        // exactly. Grids whose cells do not divide 256 keep the divisor 255 in spite of the flag.
        const bool exact = (flags & CMM_CLUT_POWER_OF_TWO) && cells > 1 && 256 % cells == 0;
        scales_[i] = float(std::max(cells, 1u)) / (exact ? 256.0f : 255.0f);
    }
    samples_.resize(size_t(nodes_) * outputs);
}

// Simplex interpolation: from the cell's lowest corner one step along each input in turn, the one
// with the largest fraction first, each step adding its difference times its fraction.
void CmmClut::evaluate(uint32_t, std::span<const float> in, std::span<float> out) const {
    struct Step {
        float fraction;
        uint32_t stride;
    };
    std::array<Step, CMM_MAX_TABLE_INPUTS> steps;
    size_t count = 0;
    const float* vertex = samples_.data();
    for (size_t i = 0; i < std::min(in.size(), grid_.size()); i++) {
        const float position = CmmClampChannel(in[i]) * scales_[i];
        const uint32_t k = std::min(uint32_t(position), grid_[i] - 1);
        vertex += size_t(k) * strides_[i];
        const float fraction = position - float(k);
        // The last node has no neighbour to step to; a step from there would leave the grid.
        if (k == grid_[i] - 1 || fraction <= 0.0f)
            continue;
        size_t place = count++;
        // Insertion sort, largest fraction first; equal fractions keep the order of their inputs.
        for (; place > 0 && steps[place - 1].fraction < fraction; place--)
            steps[place] = steps[place - 1];
        steps[place] = {fraction, strides_[i]};
    }
    // Every input has been read by now, so writing `out` may overwrite `in`.
    const size_t outputs = std::min<size_t>(out.size(), outputs_);
    CmmCopyValues({vertex, outputs}, out);
    // Fractions 0.25 and 0.75 on two inputs step along the second input first. The start, middle
    // and far corners then weigh 0.25, 0.5 and 0.25, which add up to 1.
    for (size_t s = 0; s < count; s++) {
        const float* next = vertex + steps[s].stride;
        for (size_t o = 0; o < outputs; o++)
            out[o] += (next[o] - vertex[o]) * steps[s].fraction;
        vertex = next;
    }
}

namespace {

// Calls `fill` with the coordinates (0 to 255) and the samples of every node.
template <class Fill>
void forEachNode(CmmClut& table, Fill fill) {
    const std::span<const uint32_t> grid = table.grid();
    std::array<uint32_t, CMM_MAX_TABLE_INPUTS> counter{};
    std::array<float, CMM_MAX_TABLE_INPUTS> coordinates{};
    float* samples = table.samples().data();
    for (uint32_t node = 0; node < table.nodes(); node++, samples += table.outputs()) {
        fill(std::span<const float>(coordinates.data(), grid.size()),
             std::span<float>(samples, table.outputs()));
        // Counts like an odometer, last input fastest, to match the strides: a 2 by 3 grid goes
        // (0,0), (0,1), (0,2), (1,0). The carry moves on only when a counter wraps to 0. Three
        // points have the coordinates 0, 127.5 and 255; a single point stays at 0.
        for (size_t i = grid.size(); i-- > 0;) {
            counter[i] = counter[i] + 1 == grid[i] ? 0 : counter[i] + 1;
            coordinates[i] = float(counter[i]) * 255.0f / float(std::max(grid[i] - 1, 1u));
            if (counter[i] != 0)
                break;
        }
    }
}

// Does all its checks before it allocates, and sets `table` only on success.
CmmStatus makeTable(CmmClutPtr& table, uint32_t inputs, uint32_t outputs,
                    std::span<const uint32_t> grid, uint32_t flags) {
    if (inputs == 0 || inputs > CMM_MAX_TABLE_INPUTS || grid.size() < inputs || outputs == 0 ||
        outputs > CMM_MAX_CHANNELS)
        return CMM_INVALID;
    uint64_t nodes = 1;
    for (uint32_t i = 0; i < inputs; i++) {
        if (grid[i] == 0)
            return CMM_INVALID;
        nodes *= grid[i];
        // Checked after each factor, because the product of all sizes could wrap round 64 bits and
        // look small.
        if (nodes > CMM_MAX_GRID_NODES)
            return CMM_TOO_LARGE;
    }
    if (nodes * outputs > CMM_MAX_GRID_SAMPLES)
        return CMM_TOO_LARGE;
    table = std::make_shared<CmmClut>(inputs, outputs, grid, flags);
    return CMM_OK;
}

}  // namespace

CmmStatus CmmClutCreate(CmmClutPtr& table, uint32_t inputs, uint32_t outputs,
                        std::span<const uint32_t> grid, uint32_t flags) {
    CMM_TRY(makeTable(table, inputs, outputs, grid, flags));
    // Each node receives its own coordinates, so the new table starts as an identity.
    forEachNode(*table, CmmCopyValues);
    return CMM_OK;
}

CmmStatus CmmClutCreate(CmmClutPtr& table, uint32_t inputs, uint32_t outputs,
                        std::span<const uint32_t> grid, const CmmSampleArray& samples) {
    // Filled on the side, so the caller's table stays as it was if the conversion fails. The
    // samples must come with the last input varying fastest, and more of them than nodes are
    // accepted.
    CmmClutPtr made;
    CMM_TRY(makeTable(made, inputs, outputs, grid, 0));
    if (samples.channels != outputs || samples.count < made->nodes())
        return CMM_INVALID;
    CMM_TRY(CmmSamplesConvert(samples,
                              CmmFloatSamples(made->samples().data(), outputs, made->nodes())));
    table = std::move(made);
    return CMM_OK;
}

// Replaces the table's samples with the function's results at the nodes. Table inputs beyond those
// of the function have no influence on the result.
void CmmClutSample(CmmClut& table, const CmmStage& function) {
    const size_t inputs = std::min(table.inputs(), function.inputs());
    forEachNode(table, [&](std::span<const float> coordinates, std::span<float> samples) {
        function.eval(0, coordinates.first(inputs), samples);
    });
}
