// Stages that answer from samples which lie on no grid. Their inputs and outputs are given sample
// after sample, with the stage's numbers of channels.
#pragma once

#include <cstdint>
#include <span>

#include "color/core/stage.h"

// Gives the values of the nearest key, the first among equals. CMM_INVALID without entries or
// channels, or for different numbers of keys and values.
CmmStatus CmmLookupTableCreate(CmmStagePtr& stage, uint32_t inputs, uint32_t outputs,
                               std::span<const float> keys, std::span<const float> values);

// Building takes memory by the square of the samples, and time by their cube.
constexpr uint32_t CMM_MAX_SCATTERED_SAMPLES = 8192;

// A smooth function through the samples: a linear one, plus a weighted `kernel` (one input, one
// output; null is the identity) of the distance to each point. With smoothing above 0 it passes
// only near them, and points may repeat. CMM_INVALID as above, and for too many samples;
// CMM_SINGULAR when the points leave an input at 0 throughout or the solution is not finite.
CmmStatus CmmScatterStageCreate(CmmStagePtr& stage, uint32_t inputs, uint32_t outputs,
                                std::span<const float> points, std::span<const float> results,
                                CmmStagePtr kernel, float smoothing);
