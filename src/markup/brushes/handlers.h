#pragma once

#include "markup/optimize.h"

// Handlers that replace brushes by what can be drawn.

// Gradients of an element become brushes of strips in one colour, fitted to that element. No
// texture is made here: the strips get theirs band by band, as they are drawn.
void xamlGradientToTexture(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);

// An opacity mask of one colour becomes part of the element's opacity.
void xamlOptiSolidMaskToOpacity(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);
