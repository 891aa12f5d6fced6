#pragma once

#include <cstdint>

// Arithmetic between colour planes, alpha planes and opacities, in place on the colour plane.
// `channels` samples of a pixel lie side by side; an alpha plane has one sample a pixel, of 8 bits
// beside 8-bit colour, otherwise of 16. Sc16 samples are scaled about 4096, their 0.0. A count of
// 0 writes nothing.

// Every sample times one opacity of 0 to 1.
using pntOpacityScale = void (*const)(uint32_t width, uint32_t height, void* colour,
                                      int64_t colourStride, float opacity, uint32_t channels);
extern pntOpacityScale pntOpacityScale8, pntOpacityScale16, pntOpacityScaleSc16;

// Every sample times its pixel's alpha.
using pntAlphaMultiply = void (*const)(uint32_t width, uint32_t height, void* colour,
                                       int64_t colourStride, const void* alpha, int64_t alphaStride,
                                       uint32_t channels);
extern pntAlphaMultiply pntAlphaMultiply8, pntAlphaMultiply16, pntAlphaMultiplySc16;

// The number in these names is a pixel's size in bits, with samples of 8 bits (24, 32) or 16 bits
// (16, 48, 64).
using pntAlphaPlane = void (*const)(uint32_t width, uint32_t height, void* colour,
                                    int64_t colourStride, const void* alpha, int64_t alphaStride);
extern pntAlphaPlane pntAlphaMultiply8x3;

// Every sample divided by its pixel's alpha, or by one alpha; 0 where alpha is 0. The samples are
// premultiplied: one above its alpha keeps only the low bits of the quotient.
extern pntAlphaPlane pntUnpremultiply16Plane, pntUnpremultiply24Plane, pntUnpremultiply32Plane;
extern pntAlphaPlane pntUnpremultiply48Plane, pntUnpremultiply48ScPlane, pntUnpremultiply64Plane;

using pntUnpremultiplyConst = void (*const)(uint32_t width, uint32_t height, void* colour,
                                            int64_t colourStride, uint32_t alpha);
extern pntUnpremultiplyConst pntUnpremultiply24Const, pntUnpremultiply32Const;
extern pntUnpremultiplyConst pntUnpremultiply48Const, pntUnpremultiply48ScConst;
extern pntUnpremultiplyConst pntUnpremultiply64Const;

// The average colour of a plane below a 1-bit mask (bit 7 of a byte is its leftmost pixel), one
// result a channel, at most 8, and the covered part of the area. The 8-bit form averages the
// covered pixels; the 16-bit form averages all pixels, those not covered counting as 0.
void pntPlaneAverageMasked8(const void* plane, int64_t planeStride, const void* mask,
                            int64_t maskStride, uint32_t width, uint32_t height, uint32_t* results,
                            uint32_t channels, float* coverage);
void pntPlaneAverageMasked16(const void* plane, int64_t planeStride, const void* mask,
                             int64_t maskStride, uint32_t width, uint32_t height, uint32_t* results,
                             uint32_t channels, float* coverage);
