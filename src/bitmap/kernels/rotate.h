#pragma once

#include <cstdint>

#include "bitmap/kernels/surface.h"

// Turns an area clockwise by 0, 90, 180 or 270 degrees into another plane of the same depth.
//
// source  `data` is the area's first pixel, on a byte boundary; reads data, stride, width, height
//         and (pntRotate only) bpp.
// dest    `data` is the turned area's first pixel; reads data and stride.
//
// Packed rows are written in whole groups of 8 pixels for quarter turns, of 8 (1 bit) or of 32
// bits (2 and 4 bits) for half turns; the places beyond the area's width become 0. The areas do
// not overlap.
using pntRotateKernel = void (*const)(const pntSurface_t& dest, const pntSurface_t& source);

// Any angle; it is taken modulo 360. Angles that are no quarter turn and depths other than 1, 2,
// 4, 8, 16, 24, 32 and 48 do nothing.
void pntRotate(const pntSurface_t& dest, const pntSurface_t& source, uint32_t angle);

extern pntRotateKernel pntRotate2By0, pntRotate4By0;
extern pntRotateKernel pntRotate1By90, pntRotate1By180, pntRotate1By270;
extern pntRotateKernel pntRotate2By90, pntRotate2By180, pntRotate2By270;
extern pntRotateKernel pntRotate4By90, pntRotate4By180, pntRotate4By270;
extern pntRotateKernel pntRotate8By90, pntRotate8By180, pntRotate8By270;
extern pntRotateKernel pntRotate16By90, pntRotate16By180, pntRotate16By270;
extern pntRotateKernel pntRotate24By90, pntRotate24By180, pntRotate24By270;
extern pntRotateKernel pntRotate32By90, pntRotate32By180, pntRotate32By270;
extern pntRotateKernel pntRotate48By90, pntRotate48By180, pntRotate48By270;
