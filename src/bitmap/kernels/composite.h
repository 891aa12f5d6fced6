#pragma once

#include <cstdint>

#include "bitmap/kernels/surface.h"

// Source-over compositing of a texture through a 1-bit coverage mask into a colour plane of three
// 8-bit samples (24) or three 16-bit samples with the zero level 4096 (48) per pixel.
//
// Fills of bitmaps ask for the pixel step of composite_weights.h themselves, by one rule for every
// layout of masks. The kernels here, and those of composite_solid.h and composite_texture.h, are
// for callers with planes laid out as each of them tells. What all share:
//
// - Rectangles lie inside the destination planes, and the other planes cover them. An empty or
//   inverted rectangle changes nothing.
// - Coverage masks hold one bit per pixel, bit 7 of a byte being its leftmost pixel. Only pixels
//   whose bit is set change.
// - Alpha, opacity and opacity-mask samples run from 0 to 255 or 65535, opaque.
// - `srcAlpha` with a stride of 0 is one alpha sample for all pixels.
// - Without `dstAlpha` the destination is opaque. With it, the destination's colour is
//   premultiplied, its alpha is updated, and where that was 0 the old colour is dropped.
// - A premultiplied source colour may not exceed its alpha: the sum would wrap.
// - Planes of 16-bit samples have even strides.

// The mask is laid out from the rectangle's corner rounded down to a multiple of 32 columns:
// `coverage` and `opacityMask` start at column (rect.x0 & ~31) of row rect.y0, `src` and `srcAlpha`
// at the rectangle's corner, `dst` and `dstAlpha` at pixel (0, 0) of their planes. Coverage bits
// left of the rectangle are ignored.
void pntCompositeTextureMask24(pntRows_t<const uint8_t> coverage, pntRows_t<const uint8_t> src,
                               pntRows_t<const uint8_t> srcAlpha,
                               pntRows_t<const uint8_t> opacityMask, pntRows_t<uint8_t> dst,
                               pntRows_t<uint8_t> dstAlpha, const pntRect_t& rect, uint8_t opacity,
                               bool srcPremultiplied);
void pntCompositeTextureMask48(pntRows_t<const uint8_t> coverage, pntRows_t<const uint16_t> src,
                               pntRows_t<const uint16_t> srcAlpha,
                               pntRows_t<const uint16_t> opacityMask, pntRows_t<uint16_t> dst,
                               pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect,
                               uint16_t opacity, bool srcPremultiplied);

// The source has a grid of its own: `coverage`, `src` and `srcAlpha` start at pixel (0, 0) of that
// grid, whose pixel `srcOrigin` lies over the rectangle's corner. `opacityMask` starts at the
// rectangle's corner, `dst` and `dstAlpha` at pixel (0, 0) of their planes.
void pntCompositeTextureMaskOffset24(pntRows_t<const uint8_t> coverage,
                                     pntRows_t<const uint8_t> src,
                                     pntRows_t<const uint8_t> srcAlpha,
                                     pntRows_t<const uint8_t> opacityMask, pntRows_t<uint8_t> dst,
                                     pntRows_t<uint8_t> dstAlpha, pntPoint_t srcOrigin,
                                     const pntRect_t& rect, uint8_t opacity, bool srcPremultiplied);
void pntCompositeTextureMaskOffset48(pntRows_t<const uint8_t> coverage,
                                     pntRows_t<const uint16_t> src,
                                     pntRows_t<const uint16_t> srcAlpha,
                                     pntRows_t<const uint16_t> opacityMask, pntRows_t<uint16_t> dst,
                                     pntRows_t<uint16_t> dstAlpha, pntPoint_t srcOrigin,
                                     const pntRect_t& rect, uint16_t opacity,
                                     bool srcPremultiplied);
