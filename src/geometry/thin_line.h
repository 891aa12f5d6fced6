#pragma once

#include "foundation/rect.h"
#include "tree/shape.h"

class pntBitmap;
struct ScanContext;

// Draws the stroked lines of polylines in device pixels into a coverage mask, as wide as the
// context's thin pen says in whole pixels. The rectangle lies inside the mask.
void xamlDrawThinLines(const xamlShape& shape, const cmnRectInt& rect, ScanContext& context,
                       pntBitmap& mask);
