// The two entries for textures through a coverage mask. Each says how the source is weighed and
// where the planes start; composite_weights does the rest.

#include "bitmap/kernels/composite.h"

#include "bitmap/kernels/arithmetic.h"
#include "bitmap/kernels/composite_weights.h"

namespace {

// All bits set: 255 for 8-bit samples, 65535 for 16-bit ones. The outer cast is needed because ~
// works on the promoted int.
template <class Sample>
constexpr Sample kOpaque = Sample(~Sample(0));

// The entry for a coverage mask aligned to 32 columns. It leaves early where nothing is to be
// drawn, then fills a CompositeJob, chooses the weighing and hands over to composite. setArea
// comes first, as its refusal ends the call.
template <class Sample>
void textureMask(pntRows_t<const uint8_t> coverage, pntRows_t<const Sample> src,
                 pntRows_t<const Sample> srcAlpha, pntRows_t<const Sample> opacityMask,
                 pntRows_t<Sample> dst, pntRows_t<Sample> dstAlpha, const pntRect_t& rect,
                 Sample opacity, bool srcPremultiplied) {
    // A stride of 0 stays on the same alpha sample for every row, and is taken here to mean one
    // alpha for the whole texture.
    const bool uniform = srcAlpha.stride == 0;
    if (opacity == 0 || !srcAlpha.data)
        return;
    // A wholly transparent colour is passed over at 16 bits, but added at 8 bits.
    if (sizeof(Sample) == 2 && uniform && *srcAlpha.data == 0)
        return;

    CompositeJob<Sample> job;
    if (!job.setArea(dst, dstAlpha, rect))
        return;
    // Column of x0 within its group of 32: 37 gives 5. The unsigned cast keeps this right for
    // negative columns, where -3 gives 29 and a signed remainder would give -3.
    const uint32_t left = uint32_t(rect.x0) % 32;
    job.coverage = coverage;
    job.coverageBit = left;
    job.src = src;
    job.setAlpha(srcAlpha);
    // The opacity mask starts at the aligned column, as the coverage does, and so is moved by the
    // same number of pixels; the source already starts at x0.
    job.mask = movedBy(opacityMask, left, 0);
    job.opacity = opacity;

    const bool full = opacity == kOpaque<Sample>;
    // A premultiplied colour goes in raw only if neither the opacity nor a mask reduces it. For
    // straight colour the 8-bit case with a mask goes two ways: one alpha for all, or an opacity
    // below 255, takes straightOnce, while alpha by pixel at full opacity takes straightMaskFirst,
    // as do all 16-bit samples.
    if (srcPremultiplied) {
        const bool unweighted = full && !opacityMask.data;
        job.weighing = unweighted ? Weighing::raw : Weighing::premultiplied;
    } else if (sizeof(Sample) == 1 && opacityMask.data && (uniform || !full)) {
        job.weighing = Weighing::straightOnce;
    } else {
        job.weighing = Weighing::straightMaskFirst;
    }
    composite(job);
}

// The entry for a coverage mask and a source that share one origin. Unlike textureMask, it has no
// early test for an opacity of 0 alone, and never picks the raw weighing.
template <class Sample>
void textureMaskOffset(pntRows_t<const uint8_t> coverage, pntRows_t<const Sample> src,
                       pntRows_t<const Sample> srcAlpha, pntRows_t<const Sample> opacityMask,
                       pntRows_t<Sample> dst, pntRows_t<Sample> dstAlpha, pntPoint_t srcOrigin,
                       const pntRect_t& rect, Sample opacity, bool srcPremultiplied) {
    CompositeJob<Sample> job;
    if (!srcAlpha.data || !job.setArea(dst, dstAlpha, rect))
        return;
    const bool uniform = srcAlpha.stride == 0;
    job.setCoverage(coverage, srcOrigin);
    // Colour rows hold three samples per pixel and alpha rows one, hence the factor 3 here and not
    // below. The widening comes before the multiplication.
    job.src = movedBy(src, 3 * int64_t(srcOrigin.x), srcOrigin.y);
    // A uniform alpha is a single sample, so moving it by the origin would read past it.
    job.setAlpha(uniform ? srcAlpha : movedBy(srcAlpha, srcOrigin.x, srcOrigin.y));
    job.mask = opacityMask;
    job.opacity = opacity;

    if (uniform) {
        // One alpha for all pixels ends the call where it, or its product with the opacity, is 0.
        // Only a premultiplied colour that keeps no alpha, or that has a mask, goes by the alpha.
        const bool byAlpha = srcPremultiplied && (opacityMask.data || !dstAlpha.data);
        // The product is formed in 32 unsigned bits, since 65535 * 65535 does not fit an int. The
        // test uses the rounded result: at 8 bits alpha 1 with opacity 127 gives 0 and ends the
        // call, while opacity 128 gives 1 and goes on.
        const uint32_t product = uint32_t(job.uniformAlpha) * opacity;
        const uint32_t scaled = sizeof(Sample) == 1 ? div255(product) : div65535(product);
        if ((byAlpha ? job.uniformAlpha : scaled) == 0)
            return;
    }
    if (srcPremultiplied) {
        job.weighing = Weighing::premultiplied;
    } else if (uniform) {
        job.weighing = Weighing::straightAlphaFirst;
    } else {
        // Here an 8-bit mask alone decides, whatever the opacity; textureMask looks at the opacity
        // as well.
        const bool once = sizeof(Sample) == 1 && opacityMask.data;
        job.weighing = once ? Weighing::straightOnce : Weighing::straightMaskFirst;
    }
    composite(job);
}

}  // namespace

// Three samples of 8 bits make the 24 bits of a pixel. The template's Sample follows from the row
// types, so the planes, the opacity mask and the opacity must all agree on it.
void pntCompositeTextureMask24(pntRows_t<const uint8_t> coverage, pntRows_t<const uint8_t> src,
                               pntRows_t<const uint8_t> srcAlpha,
                               pntRows_t<const uint8_t> opacityMask, pntRows_t<uint8_t> dst,
                               pntRows_t<uint8_t> dstAlpha, const pntRect_t& rect, uint8_t opacity,
                               bool srcPremultiplied) {
    textureMask(coverage, src, srcAlpha, opacityMask, dst, dstAlpha, rect, opacity,
                srcPremultiplied);
}

// Samples and opacity run to 65535 here, but the coverage stays a mask in bytes, as at 8 bits.
void pntCompositeTextureMask48(pntRows_t<const uint8_t> coverage, pntRows_t<const uint16_t> src,
                               pntRows_t<const uint16_t> srcAlpha,
                               pntRows_t<const uint16_t> opacityMask, pntRows_t<uint16_t> dst,
                               pntRows_t<uint16_t> dstAlpha, const pntRect_t& rect,
                               uint16_t opacity, bool srcPremultiplied) {
    textureMask(coverage, src, srcAlpha, opacityMask, dst, dstAlpha, rect, opacity,
                srcPremultiplied);
}

void pntCompositeTextureMaskOffset24(pntRows_t<const uint8_t> coverage,
                                     pntRows_t<const uint8_t> src,
                                     pntRows_t<const uint8_t> srcAlpha,
                                     pntRows_t<const uint8_t> opacityMask, pntRows_t<uint8_t> dst,
                                     pntRows_t<uint8_t> dstAlpha, pntPoint_t srcOrigin,
                                     const pntRect_t& rect, uint8_t opacity,
                                     bool srcPremultiplied) {
    textureMaskOffset(coverage, src, srcAlpha, opacityMask, dst, dstAlpha, srcOrigin, rect, opacity,
                      srcPremultiplied);
}

void pntCompositeTextureMaskOffset48(pntRows_t<const uint8_t> coverage,
                                     pntRows_t<const uint16_t> src,
                                     pntRows_t<const uint16_t> srcAlpha,
                                     pntRows_t<const uint16_t> opacityMask, pntRows_t<uint16_t> dst,
                                     pntRows_t<uint16_t> dstAlpha, pntPoint_t srcOrigin,
                                     const pntRect_t& rect, uint16_t opacity,
                                     bool srcPremultiplied) {
    textureMaskOffset(coverage, src, srcAlpha, opacityMask, dst, dstAlpha, srcOrigin, rect, opacity,
                      srcPremultiplied);
}
