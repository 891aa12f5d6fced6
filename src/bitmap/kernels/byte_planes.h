#pragma once

#include <cstdint>

#include "bitmap/kernels/run_blit.h"
#include "bitmap/kernels/surface.h"

// Fills and copies in planes of 8, 16, 24, 32 and 48 bits per pixel, directly or through a 1-bit
// mask (bit 7 of a byte is its leftmost pixel; a set bit selects). `data` is pixel (0, 0) of the
// destination plane, `rect` the area written; an empty one writes nothing. Pixels are moved whole.
// Source and destination do not overlap.

// source: the pixel that lands on (x0, y0).
using pntPlaneCopy = void (*const)(const void* source, int64_t sourceStride, void* data,
                                   int64_t stride, const pntRect_t& rect);
extern pntPlaneCopy pntPlaneCopy8, pntPlaneCopy16, pntPlaneCopy24, pntPlaneCopy32, pntPlaneCopy48;

// value: the bytes of one pixel.
using pntPlaneFill = void (*const)(void* data, int64_t stride, const pntRect_t& rect,
                                   const void* value);
extern pntPlaneFill pntPlaneFill8, pntPlaneFill16, pntPlaneFill24, pntPlaneFill32, pntPlaneFill48;

// Through an aligned mask: its pixel (0, 0) lies over column x0 rounded down to a multiple of 32,
// and row y0. The mask pixels before x0 change nothing in a copy, but are painted in a fill:
// callers keep them clear. source: the pixel that lands on (x0, y0).
using pntPlaneCopyMasked = void (*const)(const void* mask, int64_t maskStride, const void* source,
                                         int64_t sourceStride, void* data, int64_t stride,
                                         const pntRect_t& rect);
extern pntPlaneCopyMasked pntPlaneCopyMasked8, pntPlaneCopyMasked16, pntPlaneCopyMasked24;
extern pntPlaneCopyMasked pntPlaneCopyMasked32, pntPlaneCopyMasked48;

using pntPlaneFillMasked = void (*const)(const void* mask, int64_t maskStride, void* data,
                                         int64_t stride, const pntRect_t& rect, const void* value);
extern pntPlaneFillMasked pntPlaneFillMasked8, pntPlaneFillMasked16, pntPlaneFillMasked24;
extern pntPlaneFillMasked pntPlaneFillMasked32, pntPlaneFillMasked48;

// Through a mask at an offset: mask pixel (offset.x, offset.y) lies over (x0, y0). `mask` is its
// row 0. The source of a copy shares the mask's coordinates; `source` is its pixel (0, 0).
struct pntOffset_t {
    int32_t x;
    int32_t y;
};

using pntPlaneCopyMaskedOffset = void (*const)(const void* mask, int64_t maskStride,
                                               const void* source, int64_t sourceStride, void* data,
                                               int64_t stride, const pntRect_t& rect,
                                               const pntOffset_t& offset);
extern pntPlaneCopyMaskedOffset pntPlaneCopyMaskedOffset8, pntPlaneCopyMaskedOffset16;
extern pntPlaneCopyMaskedOffset pntPlaneCopyMaskedOffset24, pntPlaneCopyMaskedOffset32;
extern pntPlaneCopyMaskedOffset pntPlaneCopyMaskedOffset48;

using pntPlaneFillMaskedOffset = void (*const)(const void* mask, int64_t maskStride, void* data,
                                               int64_t stride, const pntRect_t& rect,
                                               const void* value, const pntOffset_t& offset);
extern pntPlaneFillMaskedOffset pntPlaneFillMaskedOffset8, pntPlaneFillMaskedOffset16;
extern pntPlaneFillMaskedOffset pntPlaneFillMaskedOffset24, pntPlaneFillMaskedOffset32;
extern pntPlaneFillMaskedOffset pntPlaneFillMaskedOffset48;
// The same without vectors, the reference for tests.
extern pntPlaneFillMaskedOffset pntPlaneFillMaskedPlain8, pntPlaneFillMaskedPlain16;
extern pntPlaneFillMaskedOffset pntPlaneFillMaskedPlain24, pntPlaneFillMaskedPlain32;
extern pntPlaneFillMaskedOffset pntPlaneFillMaskedPlain48;

// Through a mask of runs: its pixel (mask.x, mask.y) lies over (x0, y0). Its size is not read.
using pntPlaneFillRuns = void (*const)(const pntRunPlane_t& mask, void* data, int64_t stride,
                                       const pntRect_t& rect, const void* value);
extern pntPlaneFillRuns pntPlaneFillRuns8, pntPlaneFillRuns16, pntPlaneFillRuns24;
extern pntPlaneFillRuns pntPlaneFillRuns32, pntPlaneFillRuns48;
