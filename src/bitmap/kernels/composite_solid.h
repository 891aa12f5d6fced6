#pragma once

#include <cstdint>

#include "bitmap/kernels/surface.h"

// Source-over compositing of one colour, premultiplied by its alpha, into colour planes of three
// 8-bit (24) or 16-bit samples (48) per pixel. composite.h tells what all compositing kernels
// share. `colour` points to three samples in the plane's own order, `dst` and `dstAlpha` start at
// pixel (0, 0) of their planes. An opacity or an alpha of 0 changes nothing.

// Every pixel of the rectangle. The opacity mask of the 8-bit kernel starts at the rectangle's
// corner, that of the 16-bit kernel at column (rect.x0 & ~31) of its first row.
void pntCompositeSolid24(const uint8_t* colour, uint8_t alpha, pntRows_t<const uint8_t> opacityMask,
                         pntRows_t<uint8_t> dst, pntRows_t<uint8_t> dstAlpha, const pntRect_t& rect,
                         uint8_t opacity);
void pntCompositeSolid48(pntRows_t<uint16_t> dst, pntRows_t<uint16_t> dstAlpha,
                         const pntRect_t& rect, const uint16_t* colour, uint16_t alpha,
                         uint16_t opacity);
void pntCompositeSolid48Masked(pntRows_t<uint16_t> dst, pntRows_t<uint16_t> dstAlpha,
                               const pntRect_t& rect, const uint16_t* colour, uint16_t alpha,
                               uint16_t opacity, pntRows_t<const uint16_t> opacityMask);

// Through a coverage mask that starts, like the opacity mask, at column (rect.x0 & ~31) of the
// rectangle's first row. Callers keep the coverage bits left of the rectangle clear: pixels there
// would be painted as well. With an alpha plane (a stride other than 0; it starts at the
// rectangle's corner) in place of one alpha, the colour is not premultiplied.
void pntCompositeSolidMask24(pntRows_t<const uint8_t> coverage, const uint8_t* colour,
                             pntRows_t<const uint8_t> alpha, pntRows_t<const uint8_t> opacityMask,
                             pntRows_t<uint8_t> dst, pntRows_t<uint8_t> dstAlpha,
                             const pntRect_t& rect, uint8_t opacity);
void pntCompositeSolidMask48(pntRows_t<const uint8_t> coverage, pntRows_t<uint16_t> dst,
                             pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect,
                             const uint16_t* colour, uint16_t alpha, uint16_t opacity);
void pntCompositeSolidMask48Masked(pntRows_t<const uint8_t> coverage, pntRows_t<uint16_t> dst,
                                   pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect,
                                   const uint16_t* colour, uint16_t alpha, uint16_t opacity,
                                   pntRows_t<const uint16_t> opacityMask);

// Through a coverage mask with a grid of its own, which starts at that grid's pixel (0, 0);
// `maskOrigin` is the pixel of the grid that lies over the rectangle's corner. The opacity mask of
// the 8-bit kernel starts at the rectangle's corner, that of the 16-bit kernel lies on the coverage
// mask's grid.
void pntCompositeSolidMaskOffset24(pntRows_t<const uint8_t> coverage, const uint8_t* colour,
                                   uint8_t alpha, pntRows_t<const uint8_t> opacityMask,
                                   pntRows_t<uint8_t> dst, pntRows_t<uint8_t> dstAlpha,
                                   pntPoint_t maskOrigin, const pntRect_t& rect, uint8_t opacity);
void pntCompositeSolidMaskOffset48(pntRows_t<const uint8_t> coverage, pntRows_t<uint16_t> dst,
                                   pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect,
                                   pntPoint_t maskOrigin, const uint16_t* colour, uint16_t alpha,
                                   uint16_t opacity);
void pntCompositeSolidMaskOffset48Masked(pntRows_t<const uint8_t> coverage, pntRows_t<uint16_t> dst,
                                         pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect,
                                         pntPoint_t maskOrigin, const uint16_t* colour,
                                         uint16_t alpha, uint16_t opacity,
                                         pntRows_t<const uint16_t> opacityMask);

// A colour that is not premultiplied, with one weight per pixel. All planes start at the same
// pixel, and `width` and `height` count from there.
void pntCompositeSolidWeighted24(pntRows_t<const uint8_t> coverage, const uint8_t* colour,
                                 pntRows_t<const uint8_t> weights, pntRows_t<uint8_t> dst,
                                 uint32_t width, uint32_t height);
