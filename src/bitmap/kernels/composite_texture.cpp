// Textures over fully covered rectangles. Transparent stretches of the texture and of the opacity
// mask are passed over four pixels at a time.

#include "bitmap/kernels/composite_texture.h"

#include "bitmap/kernels/composite_weights.h"

namespace {

// Picks the rounding rule from the planes and the opacity already in the job, so all of them have
// to be set before this is called.
template <class Sample>
Weighing weighingOf(const CompositeJob<Sample>& job, bool premultiplied) {
    const bool uniform = !job.alpha.data;
    // The complement is formed as an int, so the cast back is needed to get 255 or 65535.
    const bool full = job.opacity == Sample(~Sample(0));
    // A uniform alpha weighs the colour whenever the destination keeps none.
    if (premultiplied && !(uniform && !job.dstAlpha.data)) {
        // With full opacity and no mask the factor would be M for every pixel, and R(s M) is s, so
        // the product is left out.
        return full && !job.mask.data ? Weighing::raw : Weighing::premultiplied;
    }
    // Only here do three factors matter of which two change by pixel. For a = 1, m = 128, o = 128,
    // rounding twice gives R(128) = 1 and then R(128) = 1 again, while 16384 / 65025 rounded once
    // gives 0.
    const bool once = sizeof(Sample) == 1 && !uniform && job.mask.data && !full;
    return once ? Weighing::straightOnce : Weighing::straightAlphaFirst;
}

template <class Sample>
void texture(pntRows_t<const Sample> src, pntRows_t<const Sample> srcAlpha,
             pntRows_t<const Sample> opacityMask, pntRows_t<Sample> dst, pntRows_t<Sample> dstAlpha,
             const pntRect_t& rect, Sample opacity, bool srcPremultiplied) {
    CompositeJob<Sample> job;
    // setAlpha reads the first sample when the stride is 0, so an absent alpha plane has to be
    // turned away before that.
    if (!srcAlpha.data || !job.setArea(dst, dstAlpha, rect))
        return;
    job.src = src;
    job.setAlpha(srcAlpha);
    job.mask = opacityMask;
    job.opacity = opacity;
    job.gateByFours = true;
    job.weighing = weighingOf(job, srcPremultiplied);
    composite(job);
}

}  // namespace

void pntCompositeTexture24(pntRows_t<const uint8_t> src, pntRows_t<const uint8_t> srcAlpha,
                           pntRows_t<const uint8_t> opacityMask, pntRows_t<uint8_t> dst,
                           pntRows_t<uint8_t> dstAlpha, const pntRect_t& rect, uint8_t opacity,
                           bool srcPremultiplied) {
    texture(src, srcAlpha, opacityMask, dst, dstAlpha, rect, opacity, srcPremultiplied);
}

void pntCompositeTexture48(pntRows_t<const uint16_t> src, pntRows_t<const uint16_t> srcAlpha,
                           pntRows_t<const uint16_t> opacityMask, pntRows_t<uint16_t> dst,
                           pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect, uint16_t opacity,
                           bool srcPremultiplied) {
    texture(src, srcAlpha, opacityMask, dst, dstAlpha, rect, opacity, srcPremultiplied);
}

void pntCompositeTextureWeighted24(pntRows_t<const uint8_t> src, pntRows_t<const uint8_t> srcAlpha,
                                   pntRows_t<const uint8_t> opacityMask, pntRows_t<uint8_t> dst,
                                   uint32_t width, uint32_t height) {
    CompositeJob<uint8_t> job;
    job.width = width;
    job.height = height;
    job.src = src;
    // Set directly and not through setAlpha: a stride of 0 would repeat one row of alphas here,
    // not mean one alpha for all.
    job.alpha = srcAlpha;
    job.mask = opacityMask;
    job.dst = dst;
    job.opacity = 255;
    // At opacity 255, R(a o) is a again, which leaves R(m a) as the weight.
    job.weighing = Weighing::straightAlphaFirst;
    job.gateByFours = true;
    composite(job);
}
