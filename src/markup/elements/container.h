#pragma once

#include <vector>

#include "tree/element.h"
#include "tree/walkers.h"

// What pages, canvases and opacity anchors do alike.

// Draws the children into the rectangle, from the first to the last. Outside of brushes those that
// no later band needs leave the tree afterwards, and their transparent elements the list of the
// opacity anchor being drawn.
void xamlDrawChildren(xamlParent& parent, const cmnRectInt& rect, xamlStDraw& walker,
                      pntBitmap* coverage, pntBitmap& target);

// The dictionary of a page or canvas as a clone needs it: one that belongs to a part is shared,
// another cloned. Null gives null.
xamlUse<xamlResourceDictionary> xamlCloneDictionary(const xamlUse<xamlResourceDictionary>& from,
                                                    xamlStClone& walker);
// Counts a use of the part that the dictionary belongs to, if any; on its first use it joins the
// list.
void xamlCollectDictionary(const xamlUse<xamlResourceDictionary>& dictionary,
                           std::vector<opcPart*>& parts);
