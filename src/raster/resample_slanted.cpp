// Colours have one lane a channel, and two neighbours of a row beside each other; gray has one lane
// a neighbour. The four rows are summed up first, then the columns, in the order of the plain form.
//
// Everything below the target line may use AVX2, but no fused operations: sums are rounded as
// elsewhere.

#include "raster/resample_slanted.h"

#include "raster/resample_wide.h"

#if defined(__x86_64__)

#include <immintrin.h>

#include <cstring>

#include "foundation/avx2.h"

CMN_AVX2_BEGIN

namespace {

__m256 cube(__m256 x) {
    return x * x * x;
}

// How much the four neighbours on an axis count, as pntCubicBSplineWeights() tells.
struct Weights {
    // Neighbour first, then pixel: drawGray() loads one neighbour's weights for four pixels at
    // once, drawColours() picks a single one.
    float of[4][pntCubicGroup::kPixels];

    // Works out all kPixels places whatever the count of the group is, so the whole array must be
    // readable; the load and the stores need kPixels to be 8.
    explicit Weights(const int32_t (&places)[pntCubicGroup::kPixels]) {
        const __m256 one = _mm256_set1_ps(1), four = _mm256_set1_ps(4), six = _mm256_set1_ps(6);
        const __m256i whole = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(places));
        // Places have 16 fraction bits: 0x8000 gives t = 0.5 and the weights 0.021, 0.479, 0.479
        // and 0.021, which add up to 1. At t = 0 they are 1/6, 4/6, 1/6 and 0.
        const __m256 t = _mm256_cvtepi32_ps(whole) * _mm256_set1_ps(0x1p-16f), s = one - t;
        const __m256 last = cube(t), first = cube(s);
        _mm256_storeu_ps(of[0], first / six);
        _mm256_storeu_ps(of[1], (cube(s + one) - four * first) / six);
        _mm256_storeu_ps(of[2], (cube(t + one) - four * last) / six);
        _mm256_storeu_ps(of[3], last / six);
    }
};

// Of four sums, the first in the lowest bits.
template <class Sample, int32_t kZero>
int64_t toSamples(__m128 sums) {
    const float extra = sizeof(Sample) == 1 ? pntByteExtra : pntWordExtra;
    // The conversion cuts towards zero. As kZero is added only afterwards, sums below it are cut
    // upwards, towards kZero.
    __m128i whole = _mm_cvttps_epi32(sums + _mm_set1_ps(extra));
    whole = _mm_add_epi32(whole, _mm_set1_epi32(kZero));
    // Packing also clamps: a negative lane becomes 0, and one too large for the sample becomes its
    // maximum.
    whole = _mm_packus_epi32(whole, whole);
    if (sizeof(Sample) == 1)
        whole = _mm_packus_epi16(whole, whole);
    return _mm_cvtsi128_si64(whole);
}

// Two pixels side by side, each sample in a lane of its own.
template <class Sample, uint32_t kChannels>
__m256i loadPair(const uint8_t* at) {
    // The bytes that a lane takes; those of FF are 0.
    constexpr auto lane = [](int sample) {
        // Sample 3 gives FFFFFF03 for bytes and FFFF0706 for words, so the upper bytes of the lane
        // are cleared and it can be converted as an int.
        return sizeof(Sample) == 1 ? ~0xFF | sample : ~0xFFFF | (2 * sample + 1) << 8 | 2 * sample;
    };
    constexpr int next = kChannels;
    const __m256i order = _mm256_setr_epi32(lane(0), lane(1), lane(2), lane(3), lane(next),
                                            lane(next + 1), lane(next + 2), lane(next + 3));
    const auto* const pixels = reinterpret_cast<const __m128i*>(at);
    // The shuffle can't cross the 128-bit halves, so both get the same bytes. This reads 8 or 16
    // bytes even with three channels, where two pixels take 6 or 12: the row must be readable 2 or
    // 4 bytes past the fourth neighbour.
    return _mm256_shuffle_epi8(sizeof(Sample) == 1
                                   ? _mm256_broadcastq_epi64(_mm_loadl_epi64(pixels))
                                   : _mm256_broadcastsi128_si256(_mm_loadu_si128(pixels)),
                               order);
}

template <class Sample, uint32_t kChannels, int32_t kZero>
void drawColours(const pntCubicGroup& group, int32_t count, uint8_t* out) {
    const Weights across(group.across), down(group.down);
    for (int32_t i = 0; i < count; ++i, out += kChannels * sizeof(Sample)) {
        __m256 pairs[2];
        for (int row = 0; row < 4; ++row) {
            const __m256 weight = _mm256_broadcast_ss(&down.of[row][i]);
            for (int pair = 0; pair < 2; ++pair) {
                __m256 samples = _mm256_cvtepi32_ps(loadPair<Sample, kChannels>(
                    group.rows[i][row] + pair * 2 * kChannels * sizeof(Sample)));
                if (kZero)
                    samples = samples - _mm256_set1_ps(kZero);
                // The first row sets the sum, as pairs starts without a value.
                pairs[pair] = row ? pairs[pair] + samples * weight : samples * weight;
            }
        }
        __m128 sum{};
        for (int pair = 0; pair < 2; ++pair) {
            // The low half of a pair holds the left neighbour and the high half the right one, so
            // pair 1 takes the weights 2 and 3.
            sum = sum +
                  _mm256_castps256_ps128(pairs[pair]) * _mm_broadcast_ss(&across.of[2 * pair][i]);
            sum = sum + _mm256_extractf128_ps(pairs[pair], 1) *
                            _mm_broadcast_ss(&across.of[2 * pair + 1][i]);
        }
        const int64_t pixel = toSamples<Sample, kZero>(sum);
        // With three channels the fourth lane holds a sample of the next pixel; copying only
        // kChannels samples drops it and keeps the write within the output.
        std::memcpy(out, &pixel, kChannels * sizeof(Sample));
    }
}

template <class Sample>
__m128i loadFour(const uint8_t* at) {
    if constexpr (sizeof(Sample) == 1) {
        int bytes;
        std::memcpy(&bytes, at, 4);
        return _mm_cvtepu8_epi32(_mm_cvtsi32_si128(bytes));
    } else {
        return _mm_cvtepu16_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(at)));
    }
}

template <class Sample, int32_t kZero>
void drawGray(const pntCubicGroup& group, int32_t count, uint8_t* out) {
    const Weights across(group.across), down(group.down);
    // Pixels from count on stay zero, because the second loop goes through all kPixels of them.
    __m128 columns[pntCubicGroup::kPixels]{};
    for (int32_t i = 0; i < count; ++i) {
        for (int row = 0; row < 4; ++row) {
            const __m128 samples =
                _mm_cvtepi32_ps(loadFour<Sample>(group.rows[i][row])) - _mm_set1_ps(kZero);
            columns[i] = columns[i] + samples * _mm_broadcast_ss(&down.of[row][i]);
        }
    }
    Sample pixels[pntCubicGroup::kPixels];
    for (int32_t i = 0; i < pntCubicGroup::kPixels; i += 4) {
        __m128* const c = columns + i;
        // Before this, c[j] holds the four neighbours of pixel i + j; afterwards c[k] holds
        // neighbour k of four pixels, in line with across.of[k] + i.
        _MM_TRANSPOSE4_PS(c[0], c[1], c[2], c[3]);
        __m128 sum{};
        for (int k = 0; k < 4; ++k)
            sum = sum + c[k] * _mm_loadu_ps(across.of[k] + i);
        const int64_t four = toSamples<Sample, kZero>(sum);
        std::memcpy(pixels + i, &four, 4 * sizeof(Sample));
    }
    // Results go through a full-size buffer so that no more than count samples reach the output;
    // count must not exceed kPixels.
    std::memcpy(out, pixels, static_cast<size_t>(count) * sizeof(Sample));
}

template <class Sample, int32_t kZero>
pntCubicDraw* findDraw(uint32_t channels) {
    return channels == 1   ? drawGray<Sample, kZero>
           : channels == 3 ? drawColours<Sample, 3, kZero>
           : channels == 4 ? drawColours<Sample, 4, kZero>
                           : nullptr;
}

}  // namespace

// The lookup stays outside the AVX2 part, as it has to run before it is known whether the wide
// code can be used.
CMN_AVX2_END

pntCubicDraw* pntFindCubicDraw(size_t sampleBytes, uint32_t channels, int32_t zero) {
    if (!pntHasWideRows())
        return nullptr;
    // Null for other combinations too, such as 4-byte samples, two channels or bytes with a zero
    // of 4096; callers must check before they call the result.
    return sampleBytes == 1 && zero == 0      ? findDraw<uint8_t, 0>(channels)
           : sampleBytes == 2 && zero == 0    ? findDraw<uint16_t, 0>(channels)
           : sampleBytes == 2 && zero == 4096 ? findDraw<uint16_t, 4096>(channels)
                                              : nullptr;
}

#else

pntCubicDraw* pntFindCubicDraw(size_t, uint32_t, int32_t) {
    return nullptr;
}

#endif
