#pragma once

#include <cstdint>

#include "bitmap/kernels/surface.h"

// A 1-bit plane stored as runs, at most 65535 pixels wide. Row r lists, in ascending order, the
// positions where its value flips, beginning with 0 at the left edge; its entries are
// runs[rows[r - 1]] up to, not including, runs[rows[r]] (from runs[0] for row 0).
struct pntRunPlane_t {
    const uint16_t* runs;
    const uint32_t* rows;
    int32_t x;  // the rectangle that is read
    int32_t y;
    int32_t width;
    int32_t height;
};

// Combines the source's rectangle with the packed 1-bit plane `dest` (reads data and stride;
// `data` is pixel (0, 0)), its top-left pixel landing on the top-left corner of `rect` cut by
// `clip`. Codes as in stretch_blit.h, but only 0xCC, 0xEE, 0x88 and 0x22; any other does nothing.
// Neither scales nor cuts: the source rectangle is as large as `rect`, which `clip` does not
// narrow.
void pntRopBltRle1(const pntSurface_t& dest, const pntRunPlane_t& source, const pntRect_t& rect,
                   const pntRect_t& clip, uint32_t code);
