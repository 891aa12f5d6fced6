#pragma once

#include "foundation/rect.h"

class pntOut;
class xamlFixedPage;
class xamlStDraw;

// Whether content with these features (xamlFeature) has to be drawn in the colour format: it holds
// colour, or gray or black that the output doesn't print better in the gray one.
bool xamlNeedsColor(uint32_t features, pntOut& output);

// Draws a side into one band after the other, from top to bottom, and delivers each to the walker's
// output. `side` is in device pixels. With fullColor the side has content that needs the colour
// format; the output may still ask for the gray one where a band doesn't.
//
// Throws cmnException, without an event, when the output refuses or the job is cancelled. Elements
// leave the page when no later band needs them.
void xamlDrawBands(xamlFixedPage& page, const cmnRectInt& side, xamlStDraw& walker, bool fullColor);
