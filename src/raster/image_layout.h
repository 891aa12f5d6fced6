#pragma once

#include "raster/image_transformed.h"
#include "raster/resample.h"

// Which pixels of an image are shown, and where they come to lie: on the device, or for a tile
// relative to its origin.
struct pntImageLayout {
    uint32_t step = 1;       // of the image that is drawn: all that follows is in its pixels
    cmnRectInt view;         // of the image; at least one pixel
    cmnMatrix matrix;        // takes distances in the image to the device
    cmnVec2 corners[4];      // of the view on the device, around it
    cmnRect bounds;          // box around them
    pntFilter filter{};      // by the printer's settings
    cmnRectInt rect;         // the same in whole pixels
    bool isAligned = false;  // quarter turns, mirrored or not, within half a degree

    // False when nothing can be shown.
    bool set(pntImage& image, const pntImagePlacement& placement, bool isTile);
};
