#pragma once

#include <cstdint>

#include "bitmap/kernels/surface.h"

// Fills and copies in packed planes of 1, 2, 3 and 4 bits per pixel, directly or through a 1-bit
// mask. Rows begin on 32-bit words and hold their pixels most significant bit first, one after
// the other (a 3-bit pixel may lie across two words). Masks are 1-bit planes of the same form; a
// set bit selects its pixel. An empty area writes nothing.
//
// Tiles are the exception: their rows consist of 32-bit words in the machine's own byte order,
// pixel 0 in the top bits. `tw` is the working width of the pattern in pixels: its own width or a
// multiple of it (a multiple of at least half a word makes the fill fast). Where a row's last word
// has room after pixel tw - 1, the pattern goes on in it from pixel 0. `th` is its height.

// --- Tile fills -----------------------------------------------------------------------------
// Fills columns x0 to x0 + w - 1 of rows y0 to y0 + h - 1; the tile's pixel (ox, oy), both taken
// modulo its size, lands on (x0, y0). dest: data of pixel (0, 0), stride; tile: data, stride.
// The names of one depth tell tiles by tw (one word, less, whole words, any other); all four
// serve every tw.
using pntPackedTileFill = void (*const)(const pntSurface_t& dest, const pntSurface_t& tile,
                                        uint32_t x0, uint32_t y0, uint32_t w, uint32_t h,
                                        uint32_t ox, uint32_t oy, uint32_t tw, uint32_t th);
extern pntPackedTileFill pntPackedTileFill1Word, pntPackedTileFill1Narrow;
extern pntPackedTileFill pntPackedTileFill1Words, pntPackedTileFill1Any;
extern pntPackedTileFill pntPackedTileFill2Word, pntPackedTileFill2Narrow;
extern pntPackedTileFill pntPackedTileFill2Words, pntPackedTileFill2Any;
extern pntPackedTileFill pntPackedTileFill4Word, pntPackedTileFill4Narrow;
extern pntPackedTileFill pntPackedTileFill4Words, pntPackedTileFill4Any;

// The same through a mask whose pixel (0, 0) lies over a destination column that is a multiple of
// 32. dest: `data` is that column's word in the first row; mask: data, stride, width, height. The
// tile's pixel (ox, oy), modulo its size, lands on mask pixel (0, 0).
using pntPackedTileFillMasked = void (*const)(const pntSurface_t& dest, const pntSurface_t& mask,
                                              const pntSurface_t& tile, uint32_t ox, uint32_t oy,
                                              uint32_t tw, uint32_t th);
extern pntPackedTileFillMasked pntPackedTileFillMasked1Word, pntPackedTileFillMasked1Narrow;
extern pntPackedTileFillMasked pntPackedTileFillMasked1Words, pntPackedTileFillMasked1Any;
extern pntPackedTileFillMasked pntPackedTileFillMasked2Word, pntPackedTileFillMasked2Narrow;
extern pntPackedTileFillMasked pntPackedTileFillMasked2Words, pntPackedTileFillMasked2Any;
extern pntPackedTileFillMasked pntPackedTileFillMasked4Word, pntPackedTileFillMasked4Narrow;
extern pntPackedTileFillMasked pntPackedTileFillMasked4Words, pntPackedTileFillMasked4Any;

// --- Copies ---------------------------------------------------------------------------------
// Copies the source's first w x h pixels to (x0, y0). dest and source: data of pixel (0, 0),
// stride.
using pntPackedCopy = void (*const)(const pntSurface_t& dest, const pntSurface_t& source,
                                    uint32_t x0, uint32_t y0, uint32_t w, uint32_t h);
extern pntPackedCopy pntPackedCopy1, pntPackedCopy2, pntPackedCopy4;

// Copies through a mask whose pixel (0, 0) lies over a destination column that is a multiple of
// 32; the source's pixel 0 lands on mask pixel s, 0 <= s < 32. Mask pixels before s change
// nothing. dest: `data` is the word that holds mask pixel s in the first row; mask: data, stride,
// width, height; source: data, stride, width.
using pntPackedCopyMasked = void (*const)(const pntSurface_t& dest, const pntSurface_t& mask,
                                          const pntSurface_t& source, uint32_t s);
extern pntPackedCopyMasked pntPackedCopyMasked1, pntPackedCopyMasked2, pntPackedCopyMasked4;

// --- All bits of a pixel set or clear ---------------------------------------------------------
// data: the first word of row 0 of the plane.
using pntPackedRect = void (*const)(void* data, int64_t stride, const pntRect_t& rect);
extern pntPackedRect pntPackedRectSet1, pntPackedRectSet2, pntPackedRectSet3, pntPackedRectSet4;
extern pntPackedRect pntPackedRectClear1, pntPackedRectClear2;
extern pntPackedRect pntPackedRectClear3, pntPackedRectClear4;

// Mask pixel (0, 0) lies over column x0 rounded down to a multiple of 32, and row y0. Mask pixels
// before x0 are painted like all others: callers keep them clear.
using pntPackedMask = void (*const)(const void* mask, int64_t maskStride, void* data,
                                    int64_t stride, const pntRect_t& rect);
extern pntPackedMask pntPackedMaskSet1, pntPackedMaskSet2, pntPackedMaskSet3, pntPackedMaskSet4;
extern pntPackedMask pntPackedMaskClear1, pntPackedMaskClear2;
extern pntPackedMask pntPackedMaskClear3, pntPackedMaskClear4;

// --- The general blit -------------------------------------------------------------------------
// Writes a constant, a tile or a source plane through a mask that may begin at any column, or
// through none: what planes of 3 bits use throughout, and the others for masks that do not lie on
// 32-pixel boundaries.
//
// dest       data of pixel (0, 0), stride, bpp (1 to 4).
// mask       width and height of the area; data of the mask's row 0, stride. Null data selects
//            every pixel.
// source     data and stride of a tile or a plane of the same depth. With null data the low 32
//            bits of `stride` are a word that is laid over every word of the plane; 3-bit pixels
//            are all like its first.
// sx, sy     the pixel of the tile or of the source plane that lands on (x, y) (for a tile: on the
//            area's first pixel).
// tile       the source is a tile of tw x th pixels; here tw is the pattern's own width.
// align      the area begins at column x rounded down to a multiple of 32, otherwise at x. From a
//            source plane, the pixels before x change nothing.
// maskX      the mask's column that lies over the area's first pixel.
void pntPackedBltMasked(const pntSurface_t& dest, const pntSurface_t& mask,
                        const pntSurface_t& source, uint32_t sx, uint32_t sy, bool tile,
                        uint32_t tw, uint32_t th, bool align, uint32_t x, uint32_t y,
                        uint32_t maskX = 0);
