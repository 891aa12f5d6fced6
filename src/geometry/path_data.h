// Geometry in markup: the abbreviated syntax ("M 0,0 L 10,0 10,10 Z") and the elements
// PathGeometry, PathFigure and its segments. xamlGeometry::Parse and ParseRscRefAbbrGeomF read
// whole elements and attributes; the functions here serve the element factory, which meets figures
// and segments as elements of their own.
#pragma once

#include <cstdint>
#include <string_view>

#include "geometry/geometry.h"

class xamlStParse;
class xmlAttributes;

// Parses abbreviated data into a shape, which is replaced. Sets the fill rule, and returns true,
// only when the text begins with one. Records an event and throws at the first mistake.
bool xamlParsePathData(xamlStParse& walker, std::u16string_view text, xamlShape& shape,
                       xamlFillRule& fillRule);

// Figures given as elements gather in walker.shape, which the start of a PathGeometry clears
// (xamlGeometry::Parse does). False, with an event, when the element's attributes are wrong.
bool xamlParseFigure(xamlStParse& walker, const xmlAttributes& attributes);
// Adds a segment to the last figure.
bool xamlParseSegment(xamlStParse& walker, xamlSegmentKind kind, const xmlAttributes& attributes);
// Drops the last figure when it got no segments.
void xamlEndFigure(xamlStParse& walker);
// At the end of a PathGeometry: gives it the gathered figures, unless it has some from its Figures
// attribute.
void xamlTakeFigures(xamlStParse& walker, xamlGeometry& geometry);
