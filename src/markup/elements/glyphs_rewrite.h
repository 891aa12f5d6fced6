#pragma once

#include "markup/optimize.h"

// Handlers that rewrite runs of text before a page is drawn, in the order in which they have to
// run. They come before the page's transform is applied.

// Runs that are drawn with a pen become stroked paths.
void xamlOptiConvertStrokedGlyphs(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);
// All text becomes black, but for that in opacity masks.
void xamlOptiBlackText(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);
// Text up to a size that the configuration tells becomes a rectangle for each glyph, text from
// another size on becomes paths.
void xamlOptiGreekVectorize(xamlStOptimize& walker, xamlStOptimize::iterator& at, void*);
