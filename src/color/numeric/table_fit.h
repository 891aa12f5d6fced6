// The nodes of a table, found from measurements.
#pragma once

#include <span>

#include "color/transform/derived_stages.h"

// A node whose first value is at least this is free.
constexpr float CMM_FREE_NODE = 268435456.0f;

// Gives the free nodes the values with which the table comes nearest to the samples, by least
// squares; the other nodes stay. `inputs` and `outputs` hold sample after sample, with the table's
// numbers of channels (else CMM_INVALID). A node that no sample reaches becomes 0, and so do all
// free nodes on CMM_FIT_UNDERDETERMINED: fewer samples than free nodes.
CmmStatus CmmTableFit(CmmSampledFunction& table, std::span<const float> inputs,
                      std::span<const float> outputs);
