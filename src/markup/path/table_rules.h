#pragma once

class xamlElement;

// Tables and forms often have their rules as filled rectangles, as thin as a pixel of the printer
// that the program thought of. A shape covers the pixels whose centres lie in it, so with larger
// pixels, or smaller pages, some of them might fall between the rows. On printers that want thin
// strokes none does: such a rectangle gets the row or column of pixels in which its middle lies.
//
// The page's shapes are those that will be drawn, in device pixels.
void xamlKeepTableRules(xamlElement& page);
