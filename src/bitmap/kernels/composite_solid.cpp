// One colour: with a uniform alpha it is premultiplied, with an alpha plane it is not.

#include "bitmap/kernels/composite_solid.h"

#include <algorithm>

#include "bitmap/kernels/composite_weights.h"

namespace {

// What the kernels below have in common. A kernel constructs it, adds coverage and opacity mask,
// moves planes that start elsewhere, and calls run() last, since the job is handed over as it
// stands then.
template <class Sample>
struct Solid {
    CompositeJob<Sample> job;
    // Settled by the constructor from the caller's rectangle: alignToMask later adds to job.width,
    // after which a width of 0 would no longer show.
    bool empty;

    Solid(const Sample* colour, Sample alpha, pntRows_t<Sample> dst, pntRows_t<Sample> dstAlpha,
          const pntRect_t& rect, Sample opacity) {
        // setArea stands first so that it runs whatever alpha and opacity are; behind either test
        // the short circuit could skip it.
        empty = !job.setArea(dst, dstAlpha, rect) || alpha == 0 || opacity == 0;
        std::copy_n(colour, 3, job.colour);
        job.uniformAlpha = alpha;
        job.opacity = opacity;
    }
    void run() const {
        if (!empty)
            composite(job);
    }
};

// Columns between (rect.x0 & ~31), where aligned masks start, and the rectangle: 6 for x0 = 70, as
// 70 - 64. The result is below 32.
uint32_t leftOf(const pntRect_t& rect) {
    return uint32_t(rect.x0) % 32;
}

// The area begins at the mask's first column, left of the rectangle.
template <class Sample>
void alignToMask(CompositeJob<Sample>& job, pntRows_t<const uint8_t> coverage, uint32_t left) {
    job.coverage = coverage;
    job.width += left;
    // `left` is unsigned: without the cast before the sign, the step back would wrap to a huge
    // step forward. With left = 6 the colour goes back 18 samples, three per pixel, and the alpha
    // 6.
    job.dst = movedBy(job.dst, -3 * int64_t(left), 0);
    job.dstAlpha = movedBy(job.dstAlpha, -int64_t(left), 0);
}

}  // namespace

void pntCompositeSolid24(const uint8_t* colour, uint8_t alpha, pntRows_t<const uint8_t> opacityMask,
                         pntRows_t<uint8_t> dst, pntRows_t<uint8_t> dstAlpha, const pntRect_t& rect,
                         uint8_t opacity) {
    Solid<uint8_t> solid(colour, alpha, dst, dstAlpha, rect, opacity);
    solid.job.mask = opacityMask;
    solid.run();
}

void pntCompositeSolid48(pntRows_t<uint16_t> dst, pntRows_t<uint16_t> dstAlpha,
                         const pntRect_t& rect, const uint16_t* colour, uint16_t alpha,
                         uint16_t opacity) {
    pntCompositeSolid48Masked(dst, dstAlpha, rect, colour, alpha, opacity, {});
}

void pntCompositeSolid48Masked(pntRows_t<uint16_t> dst, pntRows_t<uint16_t> dstAlpha,
                               const pntRect_t& rect, const uint16_t* colour, uint16_t alpha,
                               uint16_t opacity, pntRows_t<const uint16_t> opacityMask) {
    Solid<uint16_t> solid(colour, alpha, dst, dstAlpha, rect, opacity);
    // Without coverage the area is not widened, so the opacity mask is moved up to the rectangle
    // instead: for x0 = 70 its first 6 samples are passed over.
    solid.job.mask = movedBy(opacityMask, leftOf(rect), 0);
    solid.run();
}

void pntCompositeSolidMask24(pntRows_t<const uint8_t> coverage, const uint8_t* colour,
                             pntRows_t<const uint8_t> alpha, pntRows_t<const uint8_t> opacityMask,
                             pntRows_t<uint8_t> dst, pntRows_t<uint8_t> dstAlpha,
                             const pntRect_t& rect, uint8_t opacity) {
    const bool uniform = alpha.stride == 0;
    // A single alpha is read before the rectangle is looked at, so alpha.data must be readable
    // even for an empty one. For an alpha plane, 255 merely keeps the constructor from calling the
    // job empty.
    Solid<uint8_t> solid(colour, uniform ? *alpha.data : 255, dst, dstAlpha, rect, opacity);
    const uint32_t left = leftOf(rect);
    alignToMask(solid.job, coverage, left);
    solid.job.mask = opacityMask;
    if (!uniform) {
        // The alpha plane starts at the rectangle, the widened area `left` columns earlier;
        // stepping back lets rect.x0 meet the first alpha sample.
        solid.job.alpha = movedBy(alpha, -int64_t(left), 0);
        // The order of rounding shows: alpha 200, mask 128 and opacity 200 give 79 if their
        // product is rounded once, but 78 if mask times opacity is first rounded to 100. At
        // opacity 255 that first product is the mask itself and loses nothing.
        solid.job.weighing = opacityMask.data && opacity != 255 ? Weighing::straightOnce
                                                                : Weighing::straightMaskFirst;
    }
    solid.run();
}

void pntCompositeSolidMask48(pntRows_t<const uint8_t> coverage, pntRows_t<uint16_t> dst,
                             pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect,
                             const uint16_t* colour, uint16_t alpha, uint16_t opacity) {
    pntCompositeSolidMask48Masked(coverage, dst, dstAlpha, rect, colour, alpha, opacity, {});
}

void pntCompositeSolidMask48Masked(pntRows_t<const uint8_t> coverage, pntRows_t<uint16_t> dst,
                                   pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect,
                                   const uint16_t* colour, uint16_t alpha, uint16_t opacity,
                                   pntRows_t<const uint16_t> opacityMask) {
    Solid<uint16_t> solid(colour, alpha, dst, dstAlpha, rect, opacity);
    alignToMask(solid.job, coverage, leftOf(rect));
    solid.job.mask = opacityMask;
    solid.run();
}

void pntCompositeSolidMaskOffset24(pntRows_t<const uint8_t> coverage, const uint8_t* colour,
                                   uint8_t alpha, pntRows_t<const uint8_t> opacityMask,
                                   pntRows_t<uint8_t> dst, pntRows_t<uint8_t> dstAlpha,
                                   pntPoint_t maskOrigin, const pntRect_t& rect, uint8_t opacity) {
    Solid<uint8_t> solid(colour, alpha, dst, dstAlpha, rect, opacity);
    solid.job.setCoverage(coverage, maskOrigin);
    solid.job.mask = opacityMask;
    solid.run();
}

void pntCompositeSolidMaskOffset48(pntRows_t<const uint8_t> coverage, pntRows_t<uint16_t> dst,
                                   pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect,
                                   pntPoint_t maskOrigin, const uint16_t* colour, uint16_t alpha,
                                   uint16_t opacity) {
    pntCompositeSolidMaskOffset48Masked(coverage, dst, dstAlpha, rect, maskOrigin, colour, alpha,
                                        opacity, {});
}

void pntCompositeSolidMaskOffset48Masked(pntRows_t<const uint8_t> coverage, pntRows_t<uint16_t> dst,
                                         pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect,
                                         pntPoint_t maskOrigin, const uint16_t* colour,
                                         uint16_t alpha, uint16_t opacity,
                                         pntRows_t<const uint16_t> opacityMask) {
    Solid<uint16_t> solid(colour, alpha, dst, dstAlpha, rect, opacity);
    solid.job.setCoverage(coverage, maskOrigin);
    // The mask shares the coverage grid, so the same origin finds its sample over the corner: for
    // (5, 2), sample 5 of row 2.
    solid.job.mask = movedBy(opacityMask, maskOrigin.x, maskOrigin.y);
    solid.run();
}

// Does without Solid, as there is no rectangle to place: the planes are taken as they start. The
// weights serve as alpha plane, so weight 77 takes a sample from 10 towards 200 by 190 * 77 / 255,
// to 67.
void pntCompositeSolidWeighted24(pntRows_t<const uint8_t> coverage, const uint8_t* colour,
                                 pntRows_t<const uint8_t> weights, pntRows_t<uint8_t> dst,
                                 uint32_t width, uint32_t height) {
    CompositeJob<uint8_t> job;
    job.width = width;
    job.height = height;
    job.coverage = coverage;
    std::copy_n(colour, 3, job.colour);
    job.alpha = weights;
    job.dst = dst;
    job.opacity = 255;
    job.weighing = Weighing::straightMaskFirst;
    composite(job);
}
