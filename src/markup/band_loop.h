#pragma once

#include "foundation/rect.h"

class xamlFixedPage;
class xamlStDraw;

// Draws a side into one band after the other, from top to bottom, and delivers each to the walker's
// output. `side` is in device pixels. With fullColor the side has content that needs the colour
// format; the output may still ask for the gray one where a band doesn't.
//
// Throws cmnException, without an event, when the output refuses or the job is cancelled. Elements
// leave the page when no later band needs them.
void xamlDrawBands(xamlFixedPage& page, const cmnRectInt& side, xamlStDraw& walker, bool fullColor);
