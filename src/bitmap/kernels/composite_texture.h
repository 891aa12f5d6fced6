#pragma once

#include <cstdint>

#include "bitmap/kernels/surface.h"

// Source-over compositing of a texture into every pixel of a rectangle, into colour planes of three
// 8-bit (24) or 16-bit samples (48) per pixel. composite.h tells what all compositing kernels
// share. `src`, `srcAlpha` and `opacityMask` start at the rectangle's corner, `dst` and `dstAlpha`
// at pixel (0, 0) of their planes.
//
// With one alpha for all pixels and no `dstAlpha`, a premultiplied colour is weighted by that alpha
// once more, as if it were not premultiplied.
void pntCompositeTexture24(pntRows_t<const uint8_t> src, pntRows_t<const uint8_t> srcAlpha,
                           pntRows_t<const uint8_t> opacityMask, pntRows_t<uint8_t> dst,
                           pntRows_t<uint8_t> dstAlpha, const pntRect_t& rect, uint8_t opacity,
                           bool srcPremultiplied);
void pntCompositeTexture48(pntRows_t<const uint16_t> src, pntRows_t<const uint16_t> srcAlpha,
                           pntRows_t<const uint16_t> opacityMask, pntRows_t<uint16_t> dst,
                           pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect, uint16_t opacity,
                           bool srcPremultiplied);

// A source that is not premultiplied, weighted per pixel by the product of its alpha and the
// opacity mask. All planes start at the same pixel, and `width` and `height` count from there.
void pntCompositeTextureWeighted24(pntRows_t<const uint8_t> src, pntRows_t<const uint8_t> srcAlpha,
                                   pntRows_t<const uint8_t> opacityMask, pntRows_t<uint8_t> dst,
                                   uint32_t width, uint32_t height);
