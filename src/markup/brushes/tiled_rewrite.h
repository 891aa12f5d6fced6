#pragma once

#include "markup/optimize.h"

// Handlers that make image and visual brushes ready for drawing. Brushes with tiles too small to be
// seen become brushes of their mean colour.

void xamlImageBrushToSolid(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);
// See xamlVisualBrush::unfoldTiles.
void xamlVisualBrushUnfold(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);
// Finds the visual brushes for the next one, which runs in a later pass: their content has to be
// ready for drawing. Pages that need it have xamlFeatureMarkedVisual.
void xamlVisualBrushTinyTiles(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);
void xamlVisualBrushToSolid(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);
