// The pixel step on vectors: 16 pixels of 8-bit or 8 pixels of 16-bit samples at a time, 48 bytes
// of colour. Samples are widened to lanes with room for their products; a pixel's weights are
// formed once and then spread over its three colour samples. Everything below the target line may
// use AVX2, so nothing here may be called on a processor without it.

#if defined(__x86_64__)

#include <immintrin.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#pragma GCC target("avx2")

// After the target line, so that its templates may hold vectors.
#include "bitmap/kernels/composite_weights.h"

namespace {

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
            const uint32_t from = b / SampleSize / 3 * SampleSize + b % SampleSize;
            const uint32_t lane = b % 16 / SampleSize;
            packed[b / 16][b % 16] = uint8_t(from);
            wide[b / 16][2 * SampleSize * lane + b % SampleSize] = uint8_t(from);
            wide[b / 16][2 * SampleSize * lane + SampleSize + b % SampleSize] = kNone;
        }
    }
};
template <uint32_t SampleSize>
constexpr Spreading<SampleSize> kSpreading;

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
    typedef uint16_t Lanes __attribute__((vector_size(32)));
    static constexpr uint16_t largest = 255;
    static constexpr uint16_t zero = 0;

    static Lanes fill(uint32_t sample) { return Lanes(_mm256_set1_epi16(short(sample))); }
    static Lanes widen(__m128i samples) { return Lanes(_mm256_cvtepu8_epi16(samples)); }
    // The low half of every lane.
    static __m128i narrow(Lanes v) {
        const __m256i low = __m256i(v & 0xFF);
        return _mm_packus_epi16(_mm256_castsi256_si128(low), _mm256_extracti128_si256(low, 1));
    }
    // No sum exceeds 65407.
    static Lanes product(Lanes a, Lanes b) {
        const Lanes x = a * b;
        return (x + 128 + (x >> 8)) >> 8;
    }
    static __m256i roundedOnce(__m256i x) {
        const __m256i half = _mm256_set1_epi32(32768);
        return _mm256_srli_epi32(
            _mm256_add_epi32(_mm256_add_epi32(x, half), _mm256_srli_epi32(x, 7)), 16);
    }
    static Lanes productOnce(Lanes a, Lanes b, Lanes c) {
        const __m256i two = __m256i(a * b);
        const __m256i low = _mm256_mullo_epi16(two, __m256i(c));
        const __m256i high = _mm256_mulhi_epu16(two, __m256i(c));
        return Lanes(_mm256_packus_epi32(roundedOnce(_mm256_unpacklo_epi16(low, high)),
                                         roundedOnce(_mm256_unpackhi_epi16(low, high))));
    }
    static __m128i isZero(__m128i samples) { return _mm_cmpeq_epi8(samples, _mm_setzero_si128()); }
    static __m128i areFourZero(__m128i samples) {
        return _mm_cmpeq_epi32(samples, _mm_setzero_si128());
    }
    // All ones where the bit is set; the first pixel has the top bit of 32.
    static __m128i fromBits(uint32_t bits) {
        const __m128i bytes =
            _mm_shuffle_epi8(_mm_cvtsi32_si128(int(bits)),
                             _mm_set_epi8(2, 2, 2, 2, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3));
        const __m128i bit = _mm_set1_epi64x(0x0102040810204080);
        return _mm_cmpeq_epi8(_mm_and_si128(bytes, bit), bit);
    }
};

template <>
struct Vector<uint16_t> {
    typedef uint32_t Lanes __attribute__((vector_size(32)));
    static constexpr uint32_t largest = 65535;
    static constexpr uint32_t zero = 4096;

    static Lanes fill(uint32_t sample) { return Lanes(_mm256_set1_epi32(int(sample))); }
    static Lanes widen(__m128i samples) { return Lanes(_mm256_cvtepu16_epi32(samples)); }
    static __m128i narrow(Lanes v) {
        const __m256i low = __m256i(v & 0xFFFF);
        return _mm_packus_epi32(_mm256_castsi256_si128(low), _mm256_extracti128_si256(low, 1));
    }
    static Lanes product(Lanes a, Lanes b) {
        const Lanes x = a * b;
        return (x + 32768 + (x >> 16)) >> 16;
    }
    static __m128i isZero(__m128i samples) { return _mm_cmpeq_epi16(samples, _mm_setzero_si128()); }
    static __m128i areFourZero(__m128i samples) {
        return _mm_cmpeq_epi64(samples, _mm_setzero_si128());
    }
    static __m128i fromBits(uint32_t bits) {
        const __m128i all = _mm_set1_epi16(short(bits >> 24));
        const __m128i bit = _mm_set_epi16(1, 2, 4, 8, 16, 32, 64, 128);
        return _mm_cmpeq_epi16(_mm_and_si128(all, bit), bit);
    }
};

// A weight for each of the step's colour samples.
template <class Sample>
struct Spread {
    typename Vector<Sample>::Lanes third[3];

    explicit Spread(typename Vector<Sample>::Lanes weights) {
        const __m256i both = _mm256_broadcastsi128_si256(Vector<Sample>::narrow(weights));
        for (int k = 0; k < 3; ++k) {
            const auto* indices = kSpreading<sizeof(Sample)>.wide[k];
            third[k] = typename Vector<Sample>::Lanes(_mm256_shuffle_epi8(
                both, _mm256_load_si256(reinterpret_cast<const __m256i*>(indices))));
        }
    }
};

// The planes at the first pixel of a step.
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
  public:
    explicit VectorRows(const CompositeJob<Sample>& job)
        : job_(job),
          factor_(V::fill(job.factor)),
          effectiveAlpha_(V::fill(job.effectiveAlpha)),
          rest_(V::fill(V::largest - job.effectiveAlpha)) {
        for (uint32_t i = 0; i < 3 * kPixels; ++i)
            colour_[i] = job.colour[i % 3];
    }

    void run() {
        for (uint32_t y = 0; y < job_.height; ++y) {
            row_ = {job_.src.data ? rowOf(job_.src, y) : colour_, rowOf(job_.alpha, y),
                    rowOf(job_.mask, y), rowOf(job_.dst, y), rowOf(job_.dstAlpha, y)};
            if (job_.coverage.data) {
                coveredRow(rowOf(job_.coverage, y));
            } else {
                fullRow();
            }
        }
    }

  private:
    using V = Vector<Sample>;
    using Lanes = typename V::Lanes;
    static constexpr uint32_t kPixels = kVector / sizeof(Sample);

    Pixels<Sample> at(uint32_t i) const {
        return {job_.src.data ? row_.src + 3 * i : colour_, row_.alpha ? row_.alpha + i : nullptr,
                row_.mask ? row_.mask + i : nullptr, row_.dst + 3 * i,
                KeepsAlpha ? row_.dstAlpha + i : nullptr};
    }

    void fullRow() {
        const __m128i all = _mm_set1_epi8(-1);
        const __m128i fours = job_.gateByFours ? all : _mm_setzero_si128();
        uint32_t i = 0;
        for (; i + kPixels <= job_.width; i += kPixels)
            step(at(i), all, fours);
        if (i < job_.width)
            lastStep(i, ~0u);
    }

    // Steps start at covered pixels, so that nothing is written left of the first.
    void coveredRow(const uint8_t* coverage) {
        const uint64_t firstBit = job_.coverageBit;
        const uint8_t* end = coverage + (firstBit + job_.width + 7) / 8;
        uint64_t i = 0;
        while (i < job_.width) {
            uint32_t bits = next32(coverage, end, firstBit + i);
            if (bits == 0) {
                const uint8_t* next = coverage + (firstBit + i) / 8 + 4;
                while (end - next >= 8 && isEmpty(next))
                    next += 8;
                i = std::max(i + 32, uint64_t(next - coverage) * 8 - firstBit);
                continue;
            }
            if (const int clear = std::countl_zero(bits)) {
                i += uint32_t(clear);
                if (i >= job_.width)
                    break;
                bits = next32(coverage, end, firstBit + i);
            }
            if (i + kPixels > job_.width) {
                lastStep(uint32_t(i), bits);
                break;
            }
            step(at(uint32_t(i)), V::fromBits(bits), _mm_setzero_si128());
            i += kPixels;
        }
    }

    static bool isEmpty(const uint8_t* eight) {
        uint64_t word;
        std::memcpy(&word, eight, 8);
        return word == 0;
    }

    // 32 mask bits from the given one on; those from the byte `end` on count as 0.
    static uint32_t next32(const uint8_t* coverage, const uint8_t* end, uint64_t bit) {
        const uint8_t* from = coverage + bit / 8;
        uint64_t word = 0;
        if (end - from >= 8) {
            std::memcpy(&word, from, 8);
            word = __builtin_bswap64(word);
        } else {
            for (int at = 56; from < end; ++from, at -= 8)
                word |= uint64_t(*from) << at;
        }
        return uint32_t(word << bit % 8 >> 32);
    }

    // The pixels from i to the row's end, fewer than a step has: done on copies, since the planes
    // may end there.
    void lastStep(uint32_t i, uint32_t covered) {
        const uint32_t count = job_.width - i;
        const Pixels<Sample> from = at(i);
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

        const __m128i selected = V::fromBits(covered & ~(~0u >> count));
        const uint32_t grouped = job_.gateByFours ? count & ~7u : 0;
        step({src, from.alpha ? alpha : nullptr, from.mask ? mask : nullptr, dst, dstAlpha},
             selected, V::fromBits(~(~0u >> grouped)));
        std::memcpy(from.dst, dst, 3 * bytes);
        if (KeepsAlpha)
            std::memcpy(from.dstAlpha, dstAlpha, bytes);
    }

    // Clears the selection where the plane's sample is 0, or all four of its group where `fours`.
    static __m128i gate(__m128i selected, __m128i samples, __m128i fours) {
        const __m128i closed =
            _mm_andnot_si128(_mm_andnot_si128(V::areFourZero(samples), fours), V::isZero(samples));
        return _mm_andnot_si128(closed, selected);
    }

    void step(const Pixels<Sample>& p, __m128i selected, __m128i fours) {
        PixelWeights<Lanes> weights{factor_, effectiveAlpha_};
        if constexpr (!isConstant(W)) {
            Lanes a = V::fill(job_.uniformAlpha);
            Lanes m = V::fill(V::largest);
            if (p.alpha) {
                selected = gate(selected, load(p.alpha), fours);
                a = V::widen(load(p.alpha));
            }
            if (p.mask) {
                selected = gate(selected, load(p.mask), fours);
                m = V::widen(load(p.mask));
            }
            if (_mm_testz_si128(selected, selected))
                return;
            weights = weigh<W, V, Lanes>(a, m, V::fill(job_.opacity));
            if constexpr (zeroWeightSkips<Sample>(W)) {
                selected = _mm_andnot_si128(V::isZero(V::narrow(weights.factor)), selected);
                selected = _mm_andnot_si128(V::isZero(V::narrow(a)), selected);
            }
        }
        const bool all = _mm_test_all_ones(selected);
        const Lanes rest = V::largest - weights.effectiveAlpha;
        if constexpr (KeepsAlpha) {
            const __m128i old = load(p.dstAlpha);
            const Lanes alpha = V::widen(old);
            const __m128i made = V::narrow(weights.effectiveAlpha + V::product(alpha, rest));
            store(p.dstAlpha, all ? made : _mm_blendv_epi8(old, made, selected));
            // Where the alpha was 0 the old colour takes no part.
            blend(p, selected, all, weights.factor, Spread<Sample>(rest & Lanes(alpha != 0)));
        } else if constexpr (isConstant(W)) {
            Spread<Sample> same = rest_;
            blend(p, selected, all, weights.factor, same);
        } else {
            blend(p, selected, all, weights.factor, Spread<Sample>(rest));
        }
    }

    void blend(const Pixels<Sample>& p, __m128i selected, bool all, Lanes factor,
               const Spread<Sample>& rest) {
        const Spread<Sample> weight(factor);
        for (uint32_t k = 0; k < 3; ++k) {
            const uint32_t first = k * kPixels;
            const __m128i old = load(p.dst + first);
            Lanes s = V::widen(load(p.src + first)) - V::zero;
            if constexpr (!isRaw(W))
                s = V::product(s, weight.third[k]);
            const Lanes d = V::product(V::widen(old) - V::zero, rest.third[k]);
            __m128i made = V::narrow(s + d + V::zero);
            if (!all) {
                const __m128i indices = load(kSpreading<sizeof(Sample)>.packed[k]);
                made = _mm_blendv_epi8(old, made, _mm_shuffle_epi8(selected, indices));
            }
            store(p.dst + first, made);
        }
    }

    const CompositeJob<Sample>& job_;
    Pixels<Sample> row_{};
    const Lanes factor_;
    const Lanes effectiveAlpha_;
    const Spread<Sample> rest_;
    Sample colour_[3 * kPixels];
};

template <class Sample>
struct Runner {
    const CompositeJob<Sample>& job;
    template <Weighing W, bool KeepsAlpha>
    void run() const {
        VectorRows<Sample, W, KeepsAlpha>(job).run();
    }
};

}  // namespace

void compositeAvx2(const CompositeJob<uint8_t>& job) {
    forWeighing(job, Runner<uint8_t>{job});
}
void compositeAvx2(const CompositeJob<uint16_t>& job) {
    forWeighing(job, Runner<uint16_t>{job});
}

#endif
