#pragma once

#include "geometry/pen.h"

class xamlStOptimize;

// What makes a stroke leave a mark. A shape covers the pixels whose centres lie in it, so thin
// lines and small dots might fall between them. On printers that want thin strokes none does:
// - Solid lines up to a width stay strokes: the pen gets a deviceThickness, and all that it draws
//   is as many whole pixels wide.
// - Everything else becomes an outline. The nib is widened until no line is thinner than the
//   thinnest one, whatever way it runs, and the pen's dots cover at least the pixel around them.
//
// Fits a new pen to the device to which the matrix leads from the geometry's units.
void xamlFitPen(xamlPen_t& pen, const cmnMatrix& toDevice, const xamlStOptimize& walker);
