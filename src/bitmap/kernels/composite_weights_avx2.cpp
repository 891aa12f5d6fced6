// The pixel step on vectors: 16 pixels of 8-bit or 8 pixels of 16-bit samples at a time, 48 bytes
// of colour. Samples are widened to lanes with room for their products; a pixel's weights are
// formed once and then spread over its three colour samples. Everything below the target line may
// use AVX2, so nothing here may be called on a processor without it.

#if defined(__x86_64__)

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "foundation/avx2.h"

CMN_AVX2_BEGIN

// After the target line, so that its templates may hold vectors.
#include "bitmap/kernels/composite_weights.h"

namespace {

// One step is 16 pixels of 8-bit or 8 pixels of 16-bit samples, and its colour fills three
// vectors.
constexpr uint32_t kVector = 16;           // bytes of one plane's samples in a step
constexpr uint32_t kColour = 3 * kVector;  // bytes of colour in a step
constexpr uint8_t kNone = 0x80;            // shuffle index that gives a zero byte

// Byte indices that copy each sample of a vector to its pixel's three colour samples: for thirds of
// the step's colour, as packed samples and widened to twice their size.
template <uint32_t SampleSize>
struct Spreading {
    alignas(32) uint8_t packed[3][16];
    alignas(32) uint8_t wide[3][32];

    constexpr Spreading() : packed(), wide() {
        for (uint32_t b = 0; b < kColour; ++b) {
            // Colour sample b / SampleSize belongs to pixel b / SampleSize / 3. With 2-byte
            // samples, b = 7 is the high byte of colour sample 3, so it comes from byte 3, the
            // high byte of pixel 1.
            const uint32_t from = b / SampleSize / 3 * SampleSize + b % SampleSize;
            const uint32_t lane = b % 16 / SampleSize;
            packed[b / 16][b % 16] = uint8_t(from);
            // The sample goes to the low half of a lane twice its size and zeros to the high half.
            // For b = 7 above, lane 3 takes byte 3 at position 13 and a zero at position 15.
            wide[b / 16][2 * SampleSize * lane + b % SampleSize] = uint8_t(from);
            wide[b / 16][2 * SampleSize * lane + SampleSize + b % SampleSize] = kNone;
        }
    }
};
template <uint32_t SampleSize>
constexpr Spreading<SampleSize> kSpreading;

// Unaligned, because rows and covered steps can begin at any sample.
__m128i load(const void* bytes) {
    return _mm_loadu_si128(static_cast<const __m128i*>(bytes));
}
void store(void* bytes, __m128i v) {
    _mm_storeu_si128(static_cast<__m128i*>(bytes), v);
}

template <class Sample>
struct Vector;

template <>
struct Vector<uint8_t> {
    // The lanes are unsigned, so the operators work on each lane separately and wrap on overflow.
    typedef uint16_t Lanes __attribute__((vector_size(32)));
    static constexpr uint16_t largest = 255;
    static constexpr uint16_t zero = 0;

    static Lanes fill(uint32_t sample) { return Lanes(_mm256_set1_epi16(short(sample))); }
    static Lanes widen(__m128i samples) { return Lanes(_mm256_cvtepu8_epi16(samples)); }
    // The low half of every lane.
    static __m128i narrow(Lanes v) {
        // The pack saturates, so the upper half must go first: a sum of 300 has to become 44, as
        // the plain form's cast makes it, and not 255.
        const __m256i low = __m256i(v & 0xFF);
        // Packing the two halves as separate 128-bit vectors keeps the pixels in order; the
        // 256-bit pack would work within each half.
        return _mm_packus_epi16(_mm256_castsi256_si128(low), _mm256_extracti128_si256(low, 1));
    }
    // No sum exceeds 65407.
    static Lanes product(Lanes a, Lanes b) {
        const Lanes x = a * b;
        // Divides by 255 with rounding and without a division: for 128 * 128 = 16384, (16384 + 128
        // + 64) >> 8 is 64.
        return (x + 128 + (x >> 8)) >> 8;
    }
    // Divides 32-bit lanes by 65025 with rounding, as 1 / 65025 is close to (1 + 1 / 128) / 65536.
    // The largest input, 255 * 255 * 255 = 16581375, gives 16743684 >> 16 = 255.
    static __m256i roundedOnce(__m256i x) {
        const __m256i half = _mm256_set1_epi32(32768);
        return _mm256_srli_epi32(
            _mm256_add_epi32(_mm256_add_epi32(x, half), _mm256_srli_epi32(x, 7)), 16);
    }
    static Lanes productOnce(Lanes a, Lanes b, Lanes c) {
        // At most 65025, so the product of two samples still fits its 16-bit lane; the third
        // factor needs 32 bits, formed from a low and a high half.
        const __m256i two = __m256i(a * b);
        const __m256i low = _mm256_mullo_epi16(two, __m256i(c));
        const __m256i high = _mm256_mulhi_epu16(two, __m256i(c));
        // Unpacking and packing both work within 128-bit halves, so the lanes come back to their
        // own pixels.
        return Lanes(_mm256_packus_epi32(roundedOnce(_mm256_unpacklo_epi16(low, high)),
                                         roundedOnce(_mm256_unpackhi_epi16(low, high))));
    }
    static __m128i isZero(__m128i samples) { return _mm_cmpeq_epi8(samples, _mm_setzero_si128()); }
    static __m128i areFourZero(__m128i samples) {
        return _mm_cmpeq_epi32(samples, _mm_setzero_si128());
    }
    // All ones where the bit is set; the first pixel has the top bit of 32.
    static __m128i fromBits(uint32_t bits) {
        // Spreads the top mask byte over the first eight pixels and the next one over the other
        // eight. The lower 16 bits are not used.
        const __m128i bytes =
            _mm_shuffle_epi8(_mm_cvtsi32_si128(int(bits)),
                             _mm_set_epi8(2, 2, 2, 2, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3));
        // The lowest byte of this constant is 0x80, so the first pixel of each eight tests the top
        // bit of its mask byte.
        const __m128i bit = _mm_set1_epi64x(0x0102040810204080);
        return _mm_cmpeq_epi8(_mm_and_si128(bytes, bit), bit);
    }
};

template <>
struct Vector<uint16_t> {
    typedef uint32_t Lanes __attribute__((vector_size(32)));
    static constexpr uint32_t largest = 65535;
    // Has to equal the kSc16Zero that the plain form subtracts, or the two forms would give
    // different results.
    static constexpr uint32_t zero = 4096;

    static Lanes fill(uint32_t sample) { return Lanes(_mm256_set1_epi32(int(sample))); }
    static Lanes widen(__m128i samples) { return Lanes(_mm256_cvtepu16_epi32(samples)); }
    static __m128i narrow(Lanes v) {
        const __m256i low = __m256i(v & 0xFFFF);
        return _mm_packus_epi32(_mm256_castsi256_si128(low), _mm256_extracti128_si256(low, 1));
    }
    static Lanes product(Lanes a, Lanes b) {
        // The largest product is 4294836225. With 32768 and 65534 added it is 4294934527, which
        // still fits 32 bits, so the rounding cannot overflow.
        const Lanes x = a * b;
        return (x + 32768 + (x >> 16)) >> 16;
    }
    static __m128i isZero(__m128i samples) { return _mm_cmpeq_epi16(samples, _mm_setzero_si128()); }
    // Four 16-bit samples fill 64 bits, so one wide compare tests the whole group.
    static __m128i areFourZero(__m128i samples) {
        return _mm_cmpeq_epi64(samples, _mm_setzero_si128());
    }
    static __m128i fromBits(uint32_t bits) {
        // A step has eight pixels here, so only the top eight bits count.
        const __m128i all = _mm_set1_epi16(short(bits >> 24));
        // The arguments run from the last lane to the first, so the first pixel tests 128, the top
        // bit.
        const __m128i bit = _mm_set_epi16(1, 2, 4, 8, 16, 32, 64, 128);
        return _mm_cmpeq_epi16(_mm_and_si128(all, bit), bit);
    }
};

// A weight for each of the step's colour samples.
template <class Sample>
struct Spread {
    typename Vector<Sample>::Lanes third[3];

    explicit Spread(typename Vector<Sample>::Lanes weights) {
        // The byte shuffle picks only within its own 128-bit half, so both halves need all the
        // weights.
        const __m256i both = _mm256_broadcastsi128_si256(Vector<Sample>::narrow(weights));
        for (int k = 0; k < 3; ++k) {
            const auto* indices = kSpreading<sizeof(Sample)>.wide[k];
            // The aligned load relies on the alignas(32) of the table and on each third being 32
            // bytes long.
            third[k] = typename Vector<Sample>::Lanes(_mm256_shuffle_epi8(
                both, _mm256_load_si256(reinterpret_cast<const __m256i*>(indices))));
        }
    }
};

// The planes at one pixel; absent ones are null.
template <class Sample>
struct Pixels {
    const Sample* src;
    const Sample* alpha;
    const Sample* mask;
    Sample* dst;
    Sample* dstAlpha;
};

template <class Sample, Weighing W, bool KeepsAlpha>
class VectorRows {
    using V = Vector<Sample>;
    using Lanes = typename V::Lanes;
    static constexpr uint32_t kPixels = kVector / sizeof(Sample);

    // What does not change within a call.
    struct Constants {
        // Fills the vectors once per call, so that steps with constant weights only have to read
        // them.
        explicit Constants(const CompositeJob<Sample>& job)
            : uniformAlpha(V::fill(job.uniformAlpha)),
              opacity(V::fill(job.opacity)),
              effectiveAlpha(V::fill(job.effectiveAlpha)),
              factor(V::fill(job.factor)),
              rest(V::fill(V::largest - job.effectiveAlpha)) {}
        Lanes uniformAlpha;
        Lanes opacity;
        Lanes effectiveAlpha;
        Spread<Sample> factor;
        Spread<Sample> rest;
    };

  public:
    static void run(const CompositeJob<Sample>& job) {
        // A whole step of the one colour in the layout of a source row. With a step of 0 the
        // source pointer stays here for every pixel.
        alignas(32) Sample colour[3 * kPixels];
        for (uint32_t i = 0; i < 3 * kPixels; ++i)
            colour[i] = job.colour[i % 3];
        const Constants constants(job);
        const uint32_t step = job.src.data ? 3 : 0;
        for (uint32_t y = 0; y < job.height; ++y) {
            const Pixels<Sample> row{job.src.data ? rowOf(job.src, y) : colour, rowOf(job.alpha, y),
                                     rowOf(job.mask, y), rowOf(job.dst, y), rowOf(job.dstAlpha, y)};
            if (job.coverage.data) {
                coveredRow(job, constants, row, step, rowOf(job.coverage, y));
            } else {
                fullRow(job, constants, row, step);
            }
        }
    }

  private:
    // `step`: source samples per pixel, 0 for one colour.
    [[gnu::always_inline]] static Pixels<Sample> at(const Pixels<Sample>& row, uint32_t step,
                                                    uint32_t i) {
        // An absent plane has to stay null when moved, because `composite` tells by the pointer
        // whether there is a plane. The size_t keeps three times the pixel index from overflowing
        // 32 bits.
        return {row.src + step * size_t(i), row.alpha ? row.alpha + i : nullptr,
                row.mask ? row.mask + i : nullptr, row.dst + 3 * size_t(i),
                KeepsAlpha ? row.dstAlpha + i : nullptr};
    }

    static void fullRow(const CompositeJob<Sample>& job, const Constants& constants,
                        const Pixels<Sample>& row, uint32_t step) {
        const __m128i all = _mm_set1_epi8(-1);
        // Passed on as a mask, so that the same gate code serves both kinds of test.
        const __m128i fours = job.gateByFours ? all : _mm_setzero_si128();
        const uint32_t width = job.width;
        uint32_t i = 0;
        // Steps begin at multiples of 16 or 8 pixels, so their groups of four are those of the
        // plain form's blocks of eight.
        for (; i + kPixels <= width; i += kPixels) {
            composite(constants, at(row, step, i), all, fours);
        }
        // A width of 27 at 8 bits takes one full step here and leaves 11 pixels.
        if (i < width)
            compositeLast(job, constants, at(row, step, i), width - i, ~0u);
    }

    // Steps start at covered pixels, so that nothing is written left of the first.
    static void coveredRow(const CompositeJob<Sample>& job, const Constants& constants,
                           const Pixels<Sample>& row, uint32_t step, const uint8_t* coverage) {
        // Held in 64 bits so that adding a position to the first bit cannot overflow.
        const uint64_t firstBit = job.coverageBit;
        const uint64_t width = job.width;
        // Just past the last byte with a bit of this row: from bit 5 on, 10 pixels need (5 + 10 +
        // 7) / 8 = 2 bytes.
        const uint8_t* end = coverage + (firstBit + width + 7) / 8;
        uint64_t i = 0;
        while (i < width) {
            uint32_t bits = next32(coverage, end, firstBit + i);
            if (bits == 0) {
                // The 32 bits just read are clear and reach at least to this byte, so the search
                // for covered pixels can go on from here in whole bytes.
                const uint8_t* next = coverage + (firstBit + i) / 8 + 4;
                while (end - next >= 8 && isEmpty(next))
                    next += 8;
                // If no further bytes were skipped, i + 32 is the farther of the two. With first
                // bit 5 and i = 0, byte 4 starts at pixel 27, so 32 wins; after one skip of eight
                // bytes it is 96 - 5 = 91.
                i = std::max(i + 32, uint64_t(next - coverage) * 8 - firstBit);
                continue;
            }
            if (const int clear = std::countl_zero(bits)) {
                i += uint32_t(clear);
                // The last mask byte may have bits set beyond the row's width.
                if (i >= width)
                    break;
                // Read again because the earlier word may hold too few bits from the new position
                // on: after 20 clear pixels only 12 remain, and a step can need 16.
                bits = next32(coverage, end, firstBit + i);
            }
            if (i + kPixels > width) {
                compositeLast(job, constants, at(row, step, uint32_t(i)), uint32_t(width - i),
                              bits);
                break;
            }
            composite(constants, at(row, step, uint32_t(i)), V::fromBits(bits),
                      _mm_setzero_si128());
            i += kPixels;
        }
    }

    static bool isEmpty(const uint8_t* eight) {
        uint64_t word;
        // Copied, since the address need not be aligned for a 64-bit read.
        std::memcpy(&word, eight, 8);
        return word == 0;
    }

    // 32 mask bits from the given one on; those from the byte `end` on count as 0.
    [[gnu::always_inline]] static uint32_t next32(const uint8_t* coverage, const uint8_t* end,
                                                  uint64_t bit) {
        const uint8_t* from = coverage + bit / 8;
        uint64_t word = 0;
        if (end - from >= 8) {
            std::memcpy(&word, from, 8);
            // The byte swap puts the first mask byte at the top, so that pixels run from the
            // highest bit down.
            word = __builtin_bswap64(word);
        } else {
            // Fewer than eight bytes remain, so they are placed one by one from the top, and
            // nothing past the row's mask is read.
            for (int at = 56; from < end; ++from, at -= 8)
                word |= uint64_t(*from) << at;
        }
        // Up to 7 bits are dropped in front of the 32 wanted, which can touch five bytes; hence
        // the 64-bit word.
        return uint32_t(word << bit % 8 >> 32);
    }

    // The last pixels of a row, fewer than a step has: done on copies, since the planes may end
    // there.
    [[gnu::noinline]] static void compositeLast(const CompositeJob<Sample>& job,
                                                const Constants& constants,
                                                const Pixels<Sample>& from, uint32_t count,
                                                uint32_t covered) {
        // Full vectors are loaded from these buffers, so the samples after `count` are set to 0
        // first.
        alignas(16) Sample src[3 * kPixels] = {}, dst[3 * kPixels] = {};
        alignas(16) Sample alpha[kPixels] = {}, mask[kPixels] = {}, dstAlpha[kPixels] = {};
        const uint32_t bytes = count * sizeof(Sample);
        std::memcpy(src, from.src, 3 * bytes);
        std::memcpy(dst, from.dst, 3 * bytes);
        if (from.alpha)
            std::memcpy(alpha, from.alpha, bytes);
        if (from.mask)
            std::memcpy(mask, from.mask, bytes);
        if (KeepsAlpha)
            std::memcpy(dstAlpha, from.dstAlpha, bytes);

        // Limits the selection to the first `count` pixels. The count is at least 1 and below 16,
        // so the shift is valid.
        const __m128i selected = V::fromBits(covered & ~(~0u >> count));
        // Groups of four apply to whole blocks of eight only, as in the plain form. Of 11
        // remaining pixels the first 8 are tested by fours and the other 3 singly.
        const uint32_t grouped = job.gateByFours ? count & ~7u : 0;
        composite(constants,
                  {src, from.alpha ? alpha : nullptr, from.mask ? mask : nullptr, dst, dstAlpha},
                  selected, V::fromBits(~(~0u >> grouped)));
        // Only `count` pixels are copied back; those not selected among them still hold their old
        // values.
        std::memcpy(from.dst, dst, 3 * bytes);
        if (KeepsAlpha)
            std::memcpy(from.dstAlpha, dstAlpha, bytes);
    }

    // Clears the selection where the plane's sample is 0, or all four of its group where `fours`.
    [[gnu::always_inline]] static __m128i gate(__m128i selected, __m128i samples, __m128i fours) {
        // Closed are the samples that are 0, except in a group that goes by fours and has another
        // sample. For 0, 0, 7, 0 nothing is closed by fours, but three pixels are when tested
        // singly.
        const __m128i closed =
            _mm_andnot_si128(_mm_andnot_si128(V::areFourZero(samples), fours), V::isZero(samples));
        return _mm_andnot_si128(closed, selected);
    }

    // One step: the selected ones of kPixels pixels.
    [[gnu::always_inline]] static void composite(const Constants& constants,
                                                 const Pixels<Sample>& p, __m128i selected,
                                                 __m128i fours) {
        // `settle` gives these weighings only to jobs without alpha and mask planes, so there is
        // nothing to gate.
        if constexpr (isConstant(W)) {
            finish(p, selected, constants.effectiveAlpha, constants.factor, constants.rest);
        } else {
            Lanes a = constants.uniformAlpha;
            Lanes m = V::fill(V::largest);
            if (p.alpha) {
                selected = gate(selected, load(p.alpha), fours);
                a = V::widen(load(p.alpha));
            }
            if (p.mask) {
                selected = gate(selected, load(p.mask), fours);
                m = V::widen(load(p.mask));
            }
            // Leaves before the source and destination colours are read, which makes transparent
            // stretches cheap.
            if (_mm_testz_si128(selected, selected))
                return;
            const auto weights = weigh<W, V, Lanes>(a, m, constants.opacity);
            if constexpr (zeroWeightSkips<Sample>(W)) {
                // Does what `continue` does in the plain form. The alpha is tested too, because a
                // premultiplied factor can be other than 0 where the alpha is 0.
                selected = _mm_andnot_si128(V::isZero(V::narrow(weights.factor)), selected);
                selected = _mm_andnot_si128(V::isZero(V::narrow(a)), selected);
            }
            finish(p, selected, weights.effectiveAlpha, Spread<Sample>(weights.factor),
                   Spread<Sample>(V::largest - weights.effectiveAlpha));
        }
    }

    [[gnu::always_inline]] static void finish(const Pixels<Sample>& p, __m128i selected,
                                              Lanes effectiveAlpha, const Spread<Sample>& factor,
                                              const Spread<Sample>& rest) {
        if constexpr (KeepsAlpha) {
            const __m128i old = load(p.dstAlpha);
            const Lanes alpha = V::widen(old);
            // Formed per pixel and spread only later, since the pixels whose old alpha was 0 must
            // first have it set to 0.
            const Lanes inverse = V::largest - effectiveAlpha;
            // With t = 64 and an old alpha of 128 this is 64 + R(128 * 191) = 64 + 96 = 160.
            const __m128i made = V::narrow(effectiveAlpha + V::product(alpha, inverse));
            store(p.dstAlpha, _mm_blendv_epi8(old, made, selected));
            // Where the alpha was 0 the old colour takes no part.
            blend(p, selected, factor, Spread<Sample>(inverse & Lanes(alpha != 0)));
        } else {
            blend(p, selected, factor, rest);
        }
    }

    [[gnu::always_inline]] static void blend(const Pixels<Sample>& p, __m128i selected,
                                             const Spread<Sample>& factor,
                                             const Spread<Sample>& rest) {
        for (uint32_t k = 0; k < 3; ++k) {
            const uint32_t first = k * kPixels;
            // Kept for the blend below, which gives pixels that are not selected their old bytes
            // back.
            const __m128i old = load(p.dst + first);
            Lanes s = V::widen(load(p.src + first)) - V::zero;
            // A raw colour is added as it is; with rawConstant the one colour was already weighted
            // in `settle`.
            if constexpr (!isRaw(W))
                s = V::product(s, factor.third[k]);
            const Lanes d = V::product(V::widen(old) - V::zero, rest.third[k]);
            const __m128i made = V::narrow(s + d + V::zero);
            // Copies each pixel's selection to its three colour samples, which may lie in two
            // neighbouring thirds: at 8 bits, pixel 5 has one sample in the first third and two in
            // the second.
            const __m128i indices = load(kSpreading<sizeof(Sample)>.packed[k]);
            // The store covers all 16 bytes, whatever is selected, so a step must lie wholly
            // inside the destination row.
            store(p.dst + first, _mm_blendv_epi8(old, made, _mm_shuffle_epi8(selected, indices)));
        }
    }
};

// The counterpart of PlainRows: it lets forWeighing turn the weighing and the alpha choice into
// template arguments.
template <class Sample>
struct Runner {
    const CompositeJob<Sample>& job;
    template <Weighing W, bool KeepsAlpha>
    void run() const {
        VectorRows<Sample, W, KeepsAlpha>::run(job);
    }
};

}  // namespace

// `composite` calls this after `settle`, so the constant weighings find `factor`, `effectiveAlpha`
// and `colour` in their final form.
void compositeAvx2(const CompositeJob<uint8_t>& job) {
    forWeighing(job, Runner<uint8_t>{job});
}
void compositeAvx2(const CompositeJob<uint16_t>& job) {
    forWeighing(job, Runner<uint16_t>{job});
}

CMN_AVX2_END

#endif
