// The nodes of plug-in colour models: stages that pass vectors of plain numbers among each other.
// Nodes never change, so that models and their copies share them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "color/core/stage.h"
#include "color/core/work.h"

// The most values that go into a node, out of it or through it.
constexpr uint32_t CMM_MAX_NODE_VALUES = 4096;

// A stage, and the steps of evaluating it once, without those of the nodes below it.
struct CmmFunctorNode {
    CmmStagePtr stage;
    uint64_t work = 0;

    void eval(std::span<const float> in, std::span<float> out) const {
        CmmSpend(work);
        stage->eval(0, in, out);
    }
    uint32_t inputs() const { return stage->inputs(); }
    uint32_t outputs() const { return stage->outputs(); }
};

// Gives the values, and zeros behind them. It takes its inputs without looking at them.
CmmFunctorNode CmmNodeConstant(std::vector<float> values, uint32_t inputs = 0);

// The results of a node that gets no inputs.
std::vector<float> CmmNodeResults(const CmmFunctorNode& node);

// Each child takes the first values of what the one before left; the others travel on behind its
// results.
CmmFunctorNode CmmNodeSerial(std::span<const CmmFunctorNode> children);
// Each child takes the next run of the inputs; their results follow each other.
CmmFunctorNode CmmNodeParallel(std::span<const CmmFunctorNode> children);
// Each child takes the first of the inputs; their results follow each other.
CmmFunctorNode CmmNodeDistribute(std::span<const CmmFunctorNode> children);

// The operation on all results of the arguments, however many inputs it says that it has.
CmmFunctorNode CmmNodeApply(const CmmFunctorNode& operation, const CmmFunctorNode& arguments);

// From a colour in the encoding of 'Lab ' or 'Jab ' to the same, by a node that works on lightness
// from 0 to 100 and axes around 0. Results that are not finite count as 0.
CmmStagePtr CmmNodeLabStage(const CmmFunctorNode& graph);
