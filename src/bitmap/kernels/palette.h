#pragma once

#include "bitmap/kernels/surface.h"

// Replaces 1-, 2- or 4-bit palette indices by the pixels they stand for. entries[i] points to the
// bytes of one destination pixel for index i; there is one for every value of the index depth.
// source: data, stride, width, height; dest: data, stride and, for the xN kernels, bpp (a multiple
// of 8). The names tell the index depth, the destination's bits per sample and its channels.
using pntPaletteExpand = void (*const)(const pntSurface_t& source, const pntSurface_t& dest,
                                       const void* const* entries);
extern pntPaletteExpand pntPaletteExpand1To8x1, pntPaletteExpand1To8x3;
extern pntPaletteExpand pntPaletteExpand1To8x4, pntPaletteExpand1To8xN;
extern pntPaletteExpand pntPaletteExpand1To16x1, pntPaletteExpand1To16x3;
extern pntPaletteExpand pntPaletteExpand1To16x4, pntPaletteExpand1To16xN;
extern pntPaletteExpand pntPaletteExpand2To8x1, pntPaletteExpand2To8x3;
extern pntPaletteExpand pntPaletteExpand2To8x4, pntPaletteExpand2To8xN;
extern pntPaletteExpand pntPaletteExpand2To16x1, pntPaletteExpand2To16x3;
extern pntPaletteExpand pntPaletteExpand2To16x4, pntPaletteExpand2To16xN;
extern pntPaletteExpand pntPaletteExpand4To8x1, pntPaletteExpand4To8x3;
extern pntPaletteExpand pntPaletteExpand4To8x4, pntPaletteExpand4To8xN;
extern pntPaletteExpand pntPaletteExpand4To16x1, pntPaletteExpand4To16x3;
extern pntPaletteExpand pntPaletteExpand4To16x4, pntPaletteExpand4To16xN;
