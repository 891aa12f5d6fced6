// The plain form of the pixel step, one pixel at a time, and the choice between it and the vector
// form. Weights that no plane changes are settled here once per call.

#include "bitmap/kernels/composite_weights.h"

#include <algorithm>
#include <bit>

#include "bitmap/kernels/arithmetic.h"

namespace {

template <class Sample>
struct Scalar;

template <>
struct Scalar<uint8_t> {
    static constexpr uint32_t largest = 255;
    static constexpr uint32_t zero = 0;
    static uint32_t product(uint32_t a, uint32_t b) { return div255(a * b); }
    static uint32_t productOnce(uint32_t a, uint32_t b, uint32_t c) { return div65025(a * b * c); }
};

// There is no productOnce here, because forWeighing never instantiates straightOnce for 16-bit
// samples. The largest product, 65535 * 65535, still fits 32 unsigned bits.
template <>
struct Scalar<uint16_t> {
    static constexpr uint32_t largest = 65535;
    static constexpr uint32_t zero = kSc16Zero;
    static uint32_t product(uint32_t a, uint32_t b) { return div65535(a * b); }
};

// Sets of eight pixels: bit 7 stands for the first.

uint32_t coveredPixels(const uint8_t* row, uint32_t bit, uint32_t count) {
    const uint32_t shift = bit % 8;
    // Bits shifted above the low eight are left in place; the caller's `selected` masks them off.
    uint32_t bits = row[bit / 8] << shift;
    // The second byte is read only when wanted pixels lie in it, since the row may end with the
    // first. Bit 5 with a count of 3 needs one byte, with a count of 4 it needs two.
    if (shift + count > 8)
        bits |= row[bit / 8 + 1] >> (8 - shift);
    return bits;
}

template <class Sample>
uint32_t openPixels(const Sample* samples, uint32_t count, bool byFours) {
    uint32_t open = 0;
    for (uint32_t i = 0; i < count; ++i) {
        if (samples[i] != 0)
            open |= 0x80u >> i;
    }
    // A shorter block at the end of a row is tested pixel by pixel. In a full block, a single open
    // third pixel turns 0x20 into 0xF0.
    if (byFours && count == 8) {
        if (open & 0xF0)
            open |= 0xF0;
        if (open & 0x0F)
            open |= 0x0F;
    }
    return open;
}

template <class Sample, Weighing W, bool KeepsAlpha>
void plainRow(const CompositeJob<Sample>& job, int64_t y) {
    using Ops = Scalar<Sample>;
    const uint8_t* coverage = rowOf(job.coverage, y);
    const Sample* src = job.src.data ? rowOf(job.src, y) : job.colour;
    // A step of 0 makes every pixel read the same three samples of `colour`.
    const uint32_t srcStep = job.src.data ? 3 : 0;
    const Sample* alpha = rowOf(job.alpha, y);
    const Sample* mask = rowOf(job.mask, y);
    Sample* dst = rowOf(job.dst, y);
    Sample* dstAlpha = rowOf(job.dstAlpha, y);

    for (uint32_t start = 0; start < job.width; start += 8) {
        const uint32_t count = std::min(8u, job.width - start);
        // The top `count` bits of eight: 8 gives 0xFF, 3 gives 0xE0.
        uint32_t selected = 0xFF00u >> count & 0xFF;
        if (coverage)
            selected &= coveredPixels(coverage, job.coverageBit + start, count);
        if (selected && alpha)
            selected &= openPixels(alpha + start, count, job.gateByFours);
        if (selected && mask)
            selected &= openPixels(mask + start, count, job.gateByFours);

        // Each round clears the lowest set bit, so pixels are done from right to left; none
        // depends on another.
        for (; selected != 0; selected &= selected - 1) {
            const uint32_t i = start + 7 - std::countr_zero(selected);
            PixelWeights<uint32_t> weights{job.factor, job.effectiveAlpha};
            if constexpr (!isConstant(W)) {
                const uint32_t a = alpha ? alpha[i] : job.uniformAlpha;
                const uint32_t m = mask ? mask[i] : Ops::largest;
                weights = weigh<W, Ops, uint32_t>(a, m, job.opacity);
                // The alpha is tested as well because the premultiplied factor does not contain
                // it.
                if (zeroWeightSkips<Sample>(W) && (a == 0 || weights.factor == 0))
                    continue;
            }
            uint32_t rest = Ops::largest - weights.effectiveAlpha;
            if constexpr (KeepsAlpha) {
                // Read before the new alpha is stored, because whether the colour below counts
                // depends on the old value.
                const uint32_t old = dstAlpha[i];
                dstAlpha[i] = Sample(weights.effectiveAlpha + Ops::product(old, rest));
                if (old == 0)
                    rest = 0;
            }
            for (uint32_t c = 0; c < 3; ++c) {
                const uint32_t s = src[srcStep * i + c] - Ops::zero;
                const uint32_t d = dst[3 * i + c] - Ops::zero;
                const uint32_t source = isRaw(W) ? s : Ops::product(s, weights.factor);
                dst[3 * i + c] = Sample(source + Ops::product(d, rest) + Ops::zero);
            }
        }
    }
}

// The body that forWeighing calls: weighing and alpha handling become template arguments, so the
// pixel loop does not choose between them at run time.
template <class Sample>
struct PlainRows {
    const CompositeJob<Sample>& job;
    template <Weighing W, bool KeepsAlpha>
    void run() const {
        for (uint32_t y = 0; y < job.height; ++y)
            plainRow<Sample, W, KeepsAlpha>(job, y);
    }
};

// Settles the weights of a job without alpha and mask planes. False: the job changes nothing.
template <class Sample>
bool settle(CompositeJob<Sample>& job) {
    using Ops = Scalar<Sample>;
    // With an alpha or mask plane the weights differ by pixel and have to be formed in the row
    // loop.
    if (job.alpha.data || job.mask.data || isConstant(job.weighing))
        return true;

    if (job.weighing == Weighing::raw) {
        job.weighing = Weighing::rawConstant;
        job.effectiveAlpha = job.uniformAlpha;
        return true;
    }
    const uint32_t a = job.uniformAlpha;
    // Without a mask m is M, so all three straight weighings come to R(a o) and one of them can
    // stand for the rest.
    const auto weights =
        job.weighing == Weighing::premultiplied
            ? weigh<Weighing::premultiplied, Ops, uint32_t>(a, Ops::largest, job.opacity)
            : weigh<Weighing::straightAlphaFirst, Ops, uint32_t>(a, Ops::largest, job.opacity);
    // Only 16-bit jobs can end here, for instance at opacity 0. An 8-bit job goes on, since even a
    // weight of 0 clears the colour where the destination alpha was 0.
    if (zeroWeightSkips<Sample>(job.weighing) && (a == 0 || weights.factor == 0))
        return false;
    job.factor = Sample(weights.factor);
    job.effectiveAlpha = Sample(weights.effectiveAlpha);
    job.weighing = Weighing::constant;
    if (!job.src.data) {  // one colour: its weighted form serves every pixel
        for (Sample& c : job.colour) {
            c = Sample(Ops::product(c - Ops::zero, weights.factor) + Ops::zero);
        }
        // The colour now holds its weight, so it must not be multiplied by the factor again.
        job.weighing = Weighing::rawConstant;
    }
    return true;
}

}  // namespace

// The job is taken by value because `settle` rewrites its weighing, weights and colour. That has
// to happen before either form runs, as both choose their code by the weighing.
template <class Sample>
void composite(CompositeJob<Sample> job, CompositeCode code) {
    if (job.width == 0 || job.height == 0 || !settle(job))
        return;
#if defined(__x86_64__)
    if (code == CompositeCode::fastest && __builtin_cpu_supports("avx2"))
        return compositeAvx2(job);
#endif
    (void)code;
    forWeighing(job, PlainRows<Sample>{job});
}

// These match the extern templates of the header; a third sample type would need a line in both
// places.
template void composite(CompositeJob<uint8_t>, CompositeCode);
template void composite(CompositeJob<uint16_t>, CompositeCode);
