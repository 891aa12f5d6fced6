#pragma once

#include <cstdint>
#include <type_traits>

#include "bitmap/kernels/surface.h"

// The pixel step behind all compositing kernels, and how they ask for it.
//
// With M the largest sample, R the rounded product and Z the zero level of the colour samples: a
// pixel's source alpha a, opacity-mask sample m and the opacity o give a colour factor f and an
// effective alpha t. Every colour sample d becomes R((s - Z) f) + R((d - Z) (M - t)) + Z, and a
// destination alpha A becomes t + R(A (M - t)). Where A was 0 the old colour takes no part.

enum class Weighing : uint8_t {
    raw,                 // s - Z unweighted in place of R((s - Z) f); t = a
    premultiplied,       // f = R(m o), t = R(a f)
    straightMaskFirst,   // f = t = R(a R(m o))
    straightAlphaFirst,  // f = t = R(m R(a o))
    straightOnce,        // f = t = the triple product a m o, rounded once; 8-bit samples only
    constant,            // f and t are those of the whole call
    rawConstant,         // the same for `raw`
};

template <class Sample>
[[gnu::always_inline]] inline Sample* rowOf(pntRows_t<Sample> plane, int64_t row) {
    using Byte = std::conditional_t<std::is_const_v<Sample>, const uint8_t, uint8_t>;
    if (!plane.data)
        return nullptr;
    return reinterpret_cast<Sample*>(reinterpret_cast<Byte*>(plane.data) + row * plane.stride);
}

// The plane from another sample on; an absent plane stays absent.
template <class Sample>
pntRows_t<Sample> movedBy(pntRows_t<Sample> plane, int64_t samples, int64_t rows) {
    if (plane.data)
        plane.data = rowOf(plane, rows) + samples;
    return plane;
}

// One call of a kernel. All planes start at the area's first pixel.
template <class Sample>
struct CompositeJob {
    uint32_t width = 0;
    uint32_t height = 0;
    pntRows_t<const uint8_t> coverage;  // absent: every pixel
    uint32_t coverageBit = 0;           // the first pixel's bit, 0 to 31, from the first byte's top
    pntRows_t<const Sample> src;        // absent: `colour` for every pixel
    Sample colour[3] = {};
    pntRows_t<const Sample> alpha;  // absent: `uniformAlpha` for every pixel
    Sample uniformAlpha = 0;
    pntRows_t<const Sample> mask;  // absent: M for every pixel
    pntRows_t<Sample> dst;
    pntRows_t<Sample> dstAlpha;  // absent: not kept
    Sample opacity = 0;
    Weighing weighing = Weighing::premultiplied;  // one of the first five

    // A pixel stays as it is where its sample of a given alpha or mask plane is 0. With this set,
    // whole blocks of eight pixels in a row are tested four by four: one sample other than 0 lets
    // all four through.
    bool gateByFours = false;

    // Set by `composite` for the two constant weighings.
    Sample factor = 0;
    Sample effectiveAlpha = 0;

    // From planes that start at their pixel (0, 0). False: the area is empty.
    bool setArea(pntRows_t<Sample> colourPlane, pntRows_t<Sample> alphaPlane,
                 const pntRect_t& rect) {
        if (rect.x1 <= rect.x0 || rect.y1 <= rect.y0)
            return false;
        width = uint32_t(rect.x1) - uint32_t(rect.x0);
        height = uint32_t(rect.y1) - uint32_t(rect.y0);
        dst = movedBy(colourPlane, 3 * int64_t(rect.x0), rect.y0);
        dstAlpha = movedBy(alphaPlane, rect.x0, rect.y0);
        return true;
    }
    // `origin` is the mask's pixel over the area's first.
    void setCoverage(pntRows_t<const uint8_t> plane, pntPoint_t origin) {
        coverage = movedBy(plane, origin.x >> 3, origin.y);
        coverageBit = uint32_t(origin.x) & 7;
    }
    // A stride of 0 makes it one alpha for all pixels.
    void setAlpha(pntRows_t<const Sample> plane) {
        if (plane.stride == 0) {
            uniformAlpha = *plane.data;
        } else {
            alpha = plane;
        }
    }
};

// Runs the job with the fastest code that this processor has, or with the plain form, which is the
// reference. Both give the same results, bit for bit.
enum class CompositeCode : uint8_t { fastest, plain };
template <class Sample>
void composite(CompositeJob<Sample> job, CompositeCode code = CompositeCode::fastest);

extern template void composite(CompositeJob<uint8_t>, CompositeCode);
extern template void composite(CompositeJob<uint16_t>, CompositeCode);

// ------------------------------------------------------------ shared by the forms of the pixel
// step

// `Lane` is one sample or a vector of samples, with room for the products; `Ops` multiplies them.
template <class Lane>
struct PixelWeights {
    Lane factor;
    Lane effectiveAlpha;
};

template <Weighing W, class Ops, class Lane>
inline PixelWeights<Lane> weigh(Lane alpha, Lane mask, Lane opacity) {
    if constexpr (W == Weighing::raw) {
        return {alpha, alpha};
    } else if constexpr (W == Weighing::premultiplied) {
        const Lane factor = Ops::product(mask, opacity);
        return {factor, Ops::product(alpha, factor)};
    } else {
        Lane weight;
        if constexpr (W == Weighing::straightMaskFirst) {
            weight = Ops::product(alpha, Ops::product(mask, opacity));
        } else if constexpr (W == Weighing::straightAlphaFirst) {
            weight = Ops::product(mask, Ops::product(alpha, opacity));
        } else {
            weight = Ops::productOnce(alpha, mask, opacity);
        }
        return {weight, weight};
    }
}

// Calls body.run<W, KeepsAlpha>() for the job's weighing and destination alpha.
template <class Sample, class Body>
void forWeighing(const CompositeJob<Sample>& job, const Body& body) {
    const auto with = [&]<Weighing W>() {
        if (job.dstAlpha.data) {
            body.template run<W, true>();
        } else {
            body.template run<W, false>();
        }
    };
    switch (job.weighing) {
        case Weighing::raw:
            return with.template operator()<Weighing::raw>();
        case Weighing::premultiplied:
            return with.template operator()<Weighing::premultiplied>();
        case Weighing::straightMaskFirst:
            return with.template operator()<Weighing::straightMaskFirst>();
        case Weighing::straightAlphaFirst:
            return with.template operator()<Weighing::straightAlphaFirst>();
        case Weighing::straightOnce:
            if constexpr (sizeof(Sample) == 1)
                with.template operator()<Weighing::straightOnce>();
            return;
        case Weighing::constant:
            return with.template operator()<Weighing::constant>();
        case Weighing::rawConstant:
            return with.template operator()<Weighing::rawConstant>();
    }
}

constexpr bool isConstant(Weighing w) {
    return w == Weighing::constant || w == Weighing::rawConstant;
}
constexpr bool isRaw(Weighing w) {
    return w == Weighing::raw || w == Weighing::rawConstant;
}

// At 16 bits a weight of 0 leaves the pixel alone; at 8 bits it goes through the step.
template <class Sample>
constexpr bool zeroWeightSkips(Weighing w) {
    return sizeof(Sample) == 2 && !isRaw(w);
}

// The AVX2 form; only for processors that have it.
void compositeAvx2(const CompositeJob<uint8_t>& job);
void compositeAvx2(const CompositeJob<uint16_t>& job);
