#pragma once

#include <cstdint>

// What the pixel kernels of this folder share.
//
// Pages go through few of their entries, the general ones: composite() of composite_weights.h for
// every opacity; pntPlaneFill*, pntPlaneFillRuns*, pntPlaneCopy* and their ...MaskedOffset forms
// for planes of bytes; pntPackedBltMasked and the plain rectangles for packed ones;
// pntRopStretchBlt, pntRopBltRle1 and pntRotate for masks and aligned images; and, by an image's
// pixel format, one entry each of palette.h, samples.h and samples_opacity.h. The others
// (composite.h, composite_solid.h, composite_texture.h, the forms for aligned masks and for classes
// of tiles) give the same pixels for special layouts; no job calls them, and only their tests hold
// them to that.

// Half-open: columns x0 to x1 - 1, rows y0 to y1 - 1.
struct pntRect_t {
    int32_t x0;
    int32_t y0;
    int32_t x1;
    int32_t y1;
};

struct pntPoint_t {
    int32_t x;
    int32_t y;
};

// The rows of one plane: the sample that the receiving function names, and the bytes from one row
// to the next. `data` is null where the plane is absent.
template <class Sample>
struct pntRows_t {
    Sample* data = nullptr;
    int64_t stride = 0;
};

// One rectangular pixel area, as the stretch blits, the rotations, the palette expansions and the
// packed-plane kernels take it. The caller owns the memory; a kernel reads the record only, and
// each kernel's header names the fields it uses.
struct pntSurface_t {
    void* data;      // stretch destination: pixel (x, y); stretch source: row 0 of its bitmap;
                     // elsewhere the area's first pixel or word. May be null for the mask or the
                     // source of the general packed-plane blit: `stride` then holds a value.
    int64_t stride;  // bytes from one row to the next
    int32_t x;       // stretch blits only: the column of the pixel at `data`, or the source's first
    int32_t y;       // the same for the row
    int32_t width;   // pixels; for a stretch source, the columns stretched over the rectangle
    int32_t height;  // rows; for a stretch source, the rows stretched over the rectangle
    uint32_t bpp;    // 1, 2, 3, 4, 8, 16, 24, 32 or 48
    const void* palette;  // indexed stretch sources: 32-bit entries, 64-bit ones for 48-bit output
};
