#pragma once

#include "foundation/matrix.h"
#include "foundation/rect.h"
#include "markup/brushes/tiled.h"

class xamlElement;

// Hairlines on the edge of a tile would lose the pixels that belong to its neighbour. Both of these
// move them inside. The tile's content is its own and in device pixels; its bounds are to be
// measured afterwards.

// For an upright tile, which covers `exact` and has been given these pixels.
void xamlKeepHairlines(xamlElement& tile, const cmnRect& exact, const cmnRectInt& pixels);
// For any other: the viewbox under the matrix.
void xamlKeepSlantedHairlines(xamlElement& tile, const cmnRect& viewbox, const cmnMatrix& matrix,
                              xamlTileMode mode);
