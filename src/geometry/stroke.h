#pragma once

#include "geometry/flatten.h"
#include "geometry/pen.h"

class xamlGeometry;

// Makes `target` the outline of a stroke along the polylines of `source` (which may be the same
// geometry), to be filled by the non-zero rule. Works in the units of source, whose transform must
// have been applied; `scale` is how much lengths are stretched on the way to the device. False, and
// target unchanged, when the stroke covers nothing. Dashes that cannot reach into `visible`, in the
// same units, are left out. Throws, with an event, when memory runs out.
bool xamlStrokeOutline(const xamlGeometry& source, const xamlPen_t& pen, float scale,
                       FlattenContext& context, xamlGeometry& target,
                       const cmnRect& visible = cmnRectUnbounded);
