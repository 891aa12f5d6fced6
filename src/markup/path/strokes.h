#pragma once

#include "markup/optimize.h"

// Handlers that make paths ready to be drawn; see xamlPath. The first one runs before all handlers
// that need to know how large or how flat shapes are, the second one after gradients are gone.

// Flattens: curves and arcs of shapes and clips become lines. Shared ones are copied for that.
void xamlOptiInstantiateShared(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);

// Strokes become filled outlines, or thin strokes of whole device pixels where the configuration
// wants those. A path that is filled as well gives its stroke to a path above it.
void xamlOptiStrokeToFill(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);
