// The inputs, each within bounds, at which a model comes nearest to given outputs.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "color/core/object.h"

struct CmmLmTolerances {
    double damping = 0.001;  // at the start, relative to the error
    double gradient = 1e-17;
    double step = 1e-17;
    double residual = 1e-17;
};

struct CmmLmInverse {
    using Model = std::function<void(std::span<const float> in, std::span<float> out)>;

    Model model;
    size_t targets = 0;                // the model's outputs
    std::vector<double> lower, upper;  // one for each of its inputs
    CmmLmTolerances tolerances;
};

// CMM_INVALID for bounds that do not pair up, or a lower one above its upper one.
CmmStatus CmmLmInverseCreate(CmmLmInverse& inverse, CmmLmInverse::Model model, size_t targets,
                             std::span<const float> lower, std::span<const float> upper,
                             const CmmLmTolerances& tolerances = {});

// The local minimum of the squared error that a bounded number of steps reach from `start`; always
// within the bounds. The model is also asked for points a little above an upper bound. Requires
// as many targets as the model has outputs, and a start with all its inputs.
std::vector<float> CmmLmInverseEval(const CmmLmInverse& inverse, std::span<const float> targets,
                                    std::span<const float> start);
