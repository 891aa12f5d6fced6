#pragma once

#include <cstdint>

#include "bitmap/kernels/surface.h"

// Combines a rectangle of one plane with a rectangle of another under a ternary raster operation,
// scaling each axis to the nearest pixel, mirroring, and expanding palette indices on the way.
//
// dest    `data` is the pixel (x, y) in the coordinates of `rect`; reads data, stride, x, y, bpp.
// source  `data` is row 0 of its bitmap; the area at (x, y) of width x |height| is stretched over
//         `rect`. With a palette its pixels are indices of 1, 4 or 8 bits.
// rect    x0 > x1 mirrors left to right, y0 > y1 upside down.
// clip    only pixels inside it are written. A mirrored span is reversed within the clipped
//         columns: whoever wants a part of the mirrored image passes the clip mirrored about
//         `rect`, and dest.x moved by the same distance. When it equals `rect`, nothing is clipped.
// code    0xCC source, 0x33 NOT source, 0x22 dest AND NOT source, 0x88 AND, 0xEE OR, 0x66 XOR;
//         every other value copies the source.
//
// Equal depths of 1, 2, 4, 8, 16, 24, 32 and 48 bits, 16 (5-5-5) to 24 bits, 32 to 24 bits, and
// palette indices to 8, 16, 24, 32 or 48 bits; any other pair writes nothing. The clipped
// rectangle lies inside the destination and the source area inside the source; the two do not
// overlap.
void pntRopStretchBlt(const pntSurface_t& dest, const pntSurface_t& source, const pntRect_t& rect,
                      const pntRect_t& clip, uint32_t code);
