// Four pixels at a time. Each has four lanes, the last of which is dropped where there are three
// channels. Everything below the target line may use AVX2, but no fused operations: sums are
// rounded as elsewhere.

#include "raster/resample_wide.h"

#if defined(__x86_64__)

#include <immintrin.h>

#include <cstring>

#include "foundation/avx2.h"

// Asks the processor once and keeps the answer. It stands above the target line because it has to
// run where AVX2 is absent.
bool pntHasWideRows() {
    static const bool available = __builtin_cpu_supports("avx2");
    return available;
}

CMN_AVX2_BEGIN

namespace {

constexpr int32_t kGroup = 4;

// Reads eight bytes at each address, though two pixels of three channels take six, so two more
// must be readable there.
__m128i loadEight(const uint8_t* first, const uint8_t* second) {
    return _mm_unpacklo_epi64(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(first)),
                              _mm_loadl_epi64(reinterpret_cast<const __m128i*>(second)));
}

// Writes four pixels of four bytes, and no byte beyond them.
template <uint32_t kChannels>
void store(uint8_t* out, __m128i pixels) {
    if constexpr (kChannels == 4) {
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), pixels);
    } else {
        // Drops every fourth byte and moves the other twelve together. They are written as 8 and
        // 4, since a full vector would overwrite the next four bytes.
        const __m128i order = _mm_setr_epi8(0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, -1, -1, -1, -1);
        pixels = _mm_shuffle_epi8(pixels, order);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(out), pixels);
        const int last = _mm_extract_epi32(pixels, 2);
        std::memcpy(out + 8, &last, 4);
    }
}

// By 2^15, towards zero.
__m256i divide(__m256i value) {
    // The shift alone rounds down, so negative values first get 32767: -1 becomes 32766 and then
    // 0, while -32768 becomes -1 and stays -1.
    const __m256i rest = _mm256_srli_epi32(_mm256_srai_epi32(value, 31), 17);
    return _mm256_srai_epi32(_mm256_add_epi32(value, rest), 15);
}

// The samples of four pixels, each beside that of its neighbour.
template <uint32_t kChannels>
__m256i loadPairs(const uint8_t* row, const pntLinearColumn* c) {
    // The upper half is the first argument, so pixels 0 and 1 land in the lower half.
    const __m256i pixels = _mm256_set_m128i(loadEight(row + c[2].at, row + c[3].at),
                                            loadEight(row + c[0].at, row + c[1].at));
    // Each 16-bit lane gets a sample in its low byte and the same channel of the right neighbour
    // in its high byte. With three channels the fourth lane is 0.
    const __m128i order =
        kChannels == 4 ? _mm_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15)
                       : _mm_setr_epi8(0, 3, 1, 4, 2, 5, -1, -1, 8, 11, 9, 12, 10, 13, -1, -1);
    return _mm256_shuffle_epi8(pixels, _mm256_broadcastsi128_si256(order));
}

// Half of the lanes: differences times their fractions, and the rest of the twist times its own.
__m256i addUp(__m256i slopes, __m256i fractions, __m256i parts, __m256i partFactors) {
    // One less than half of 2^15, so exact halves go down: 255 * 16384 + 16383 = 4194303, which
    // shifted by 15 is 127.
    const __m256i half = _mm256_set1_epi32(16383);
    const __m256i twisted = divide(_mm256_madd_epi16(parts, partFactors));
    const __m256i straight = _mm256_add_epi32(_mm256_madd_epi16(slopes, fractions), half);
    return _mm256_srai_epi32(_mm256_add_epi32(straight, twisted), 15);
}

// Fractions have 15 bits, so that all factors and the parts of the twist fit into 16.
template <uint32_t kChannels>
int32_t drawLinear(const uint8_t* const (&rows)[2], int32_t fraction,
                   const pntLinearColumn* columns, int32_t count, uint8_t* out) {
    // Multiplied with a pair of bytes and added up, this gives the second sample minus the first.
    const __m256i difference = _mm256_set1_epi16(0x01FF);  // -1 and 1
    const __m256i low = _mm256_set1_epi16(0xFF), rest = _mm256_set1_epi16(0x7FFF);
    const __m256i half = _mm256_set1_epi16(16383);
    // Must be below 2^15, or it turns negative as a signed 16-bit factor.
    const __m256i fy = _mm256_set1_epi16(static_cast<int16_t>(fraction));
    // Pairs with `part` and `half`: part * fy + 16383 * 1.
    const __m256i fyAndOne = _mm256_set1_epi32(fraction | 1 << 16);
    // Bytes 4 and 5 of each column are the low half of `fraction`, repeated for the four lanes of
    // its pixel. This depends on the layout of pntLinearColumn.
    const __m256i spread = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(4, 5, 4, 5, 4, 5, 4, 5, 12, 13, 12, 13, 12, 13, 12, 13));
    int32_t i = 0;
    for (; i + kGroup <= count; i += kGroup, out += kGroup * kChannels) {
        const pntLinearColumn* const c = columns + i;
        const __m256i fx =
            _mm256_shuffle_epi8(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(c)), spread);
        const __m256i upper = loadPairs<kChannels>(rows[0], c);
        const __m256i lower = loadPairs<kChannels>(rows[1], c);
        // The result is corner + across * fx + (down + twist * fx) * fy. The twist is how much the
        // lower row's difference exceeds the upper one's, from -510 to 510.
        const __m256i corner = _mm256_and_si256(upper, low);
        const __m256i down = _mm256_sub_epi16(_mm256_and_si256(lower, low), corner);
        const __m256i across = _mm256_maddubs_epi16(upper, difference);
        const __m256i twist = _mm256_sub_epi16(_mm256_maddubs_epi16(lower, difference), across);
        // twist * fx / 2^15 and what remains, both with the twist's sign.
        const __m256i size = _mm256_abs_epi16(twist);
        // Works on the magnitude so that both parts round towards zero. The high half of 2 * size
        // * fx is size * fx / 2^15. For a twist of -3 and fx = 16384 the product is 49152: whole
        // is -1 and part is -16384, together -1.5.
        const __m256i whole =
            _mm256_sign_epi16(_mm256_mulhi_epi16(_mm256_add_epi16(size, size), fx), twist);
        const __m256i part =
            _mm256_sign_epi16(_mm256_and_si256(_mm256_mullo_epi16(size, fx), rest), twist);

        const __m256i slope = _mm256_add_epi16(down, whole);
        // Unpacking and packing both stay within the halves of a vector, so the lanes come back in
        // their old order without a permutation.
        const __m256i first =
            addUp(_mm256_unpacklo_epi16(across, slope), _mm256_unpacklo_epi16(fx, fy),
                  _mm256_unpacklo_epi16(part, half), fyAndOne);
        const __m256i second =
            addUp(_mm256_unpackhi_epi16(across, slope), _mm256_unpackhi_epi16(fx, fy),
                  _mm256_unpackhi_epi16(part, half), fyAndOne);
        const __m256i words = _mm256_add_epi16(corner, _mm256_packs_epi32(first, second));
        store<kChannels>(out, _mm_packus_epi16(_mm256_castsi256_si128(words),
                                               _mm256_extracti128_si256(words, 1)));
    }
    return i;
}

// Reads four floats at each address even for three channels; the last lane is dropped when
// storing.
__m256 loadFour(const float* first, const float* second) {
    return _mm256_insertf128_ps(_mm256_castps128_ps256(_mm_loadu_ps(first)), _mm_loadu_ps(second),
                                1);
}

// Two pixels.
template <uint32_t kChannels>
[[gnu::always_inline]] inline __m256i cubicPair(const float* sums, const pntCubicColumn* c) {
    const float* const first = sums + c[0].at;
    const float* const second = sums + c[1].at;
    const __m256 weights = loadFour(c[0].weight, c[1].weight);
    // The masks 0x00, 0x55, 0xAA and 0xFF repeat the first to fourth weight over the lanes of its
    // pixel. Float sums depend on their order, so the additions must go from the first neighbour
    // to the last to give the same bits as the plain code.
    __m256 sum = _mm256_mul_ps(loadFour(first, second), _mm256_permute_ps(weights, 0x00));
    sum = _mm256_add_ps(sum, _mm256_mul_ps(loadFour(first + kChannels, second + kChannels),
                                           _mm256_permute_ps(weights, 0x55)));
    sum = _mm256_add_ps(sum, _mm256_mul_ps(loadFour(first + 2 * kChannels, second + 2 * kChannels),
                                           _mm256_permute_ps(weights, 0xAA)));
    sum = _mm256_add_ps(sum, _mm256_mul_ps(loadFour(first + 3 * kChannels, second + 3 * kChannels),
                                           _mm256_permute_ps(weights, 0xFF)));
    // Fractions are dropped here, so a white that came out as 254.99998 needs the extra to become
    // 255.
    return _mm256_cvttps_epi32(_mm256_add_ps(sum, _mm256_set1_ps(pntByteExtra)));
}

template <uint32_t kChannels>
int32_t drawCubic(const float* sums, const pntCubicColumn* columns, int32_t count, uint8_t* out) {
    int32_t i = 0;
    for (; i + kGroup <= count; i += kGroup, out += kGroup * kChannels) {
        // Packing works within halves, which leaves pixels 0 and 2 in the lower one and 1 and 3 in
        // the upper. The unpacking below brings them back into the order 0, 1, 2, 3.
        const __m256i words = _mm256_packs_epi32(cubicPair<kChannels>(sums, columns + i),
                                                 cubicPair<kChannels>(sums, columns + i + 2));
        const __m256i bytes = _mm256_packus_epi16(words, words);
        store<kChannels>(out, _mm_unpacklo_epi32(_mm256_castsi256_si128(bytes),
                                                 _mm256_extracti128_si256(bytes, 1)));
    }
    return i;
}

// Eight samples.
__m256 weighted(const uint8_t* samples, __m256 weight) {
    const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(samples));
    return _mm256_mul_ps(_mm256_cvtepi32_ps(_mm256_cvtepu8_epi32(bytes)), weight);
}

}  // namespace

// Any count but 3 is drawn as 4, so callers must pass one of the two.
int32_t pntDrawLinear(uint32_t channels, const uint8_t* const (&rows)[2], int32_t fraction,
                      const pntLinearColumn* columns, int32_t count, uint8_t* out) {
    return (channels == 3 ? drawLinear<3> : drawLinear<4>)(rows, fraction, columns, count, out);
}

int32_t pntDrawCubic(uint32_t channels, const float* sums, const pntCubicColumn* columns,
                     int32_t count, uint8_t* out) {
    return (channels == 3 ? drawCubic<3> : drawCubic<4>)(sums, columns, count, out);
}

// Counts samples, not pixels, so the number of channels doesn't matter: of 69 samples it adds up
// 64 and leaves 5 to the caller. `sums` needs no alignment.
int64_t pntSumRows(const uint8_t* const (&rows)[4], const float (&weights)[4], float* sums,
                   int64_t count) {
    const uint8_t *const a = rows[0], *const b = rows[1], *const c = rows[2], *const d = rows[3];
    const __m256 ofA = _mm256_set1_ps(weights[0]), ofB = _mm256_set1_ps(weights[1]);
    const __m256 ofC = _mm256_set1_ps(weights[2]), ofD = _mm256_set1_ps(weights[3]);
    int64_t i = 0;
    for (; i + 8 <= count; i += 8) {
        // The rows are added in the order a, b, c, d, as another order could round differently.
        __m256 sum = _mm256_add_ps(weighted(a + i, ofA), weighted(b + i, ofB));
        sum = _mm256_add_ps(sum, weighted(c + i, ofC));
        _mm256_storeu_ps(sums + i, _mm256_add_ps(sum, weighted(d + i, ofD)));
    }
    return i;
}

CMN_AVX2_END

#else

bool pntHasWideRows() {
    return false;
}
// Returning 0 leaves the whole row to the caller.
int32_t pntDrawLinear(uint32_t, const uint8_t* const (&)[2], int32_t, const pntLinearColumn*,
                      int32_t, uint8_t*) {
    return 0;
}
int32_t pntDrawCubic(uint32_t, const float*, const pntCubicColumn*, int32_t, uint8_t*) {
    return 0;
}
int64_t pntSumRows(const uint8_t* const (&)[4], const float (&)[4], float*, int64_t) {
    return 0;
}

#endif
