// Selection of 32 pixels at a time. Everything below the target line may use AVX2, so nothing here
// may be called on a processor without it.

#if defined(__x86_64__)

#include <immintrin.h>

#include "bitmap/kernels/packed_bits.h"
#include "bitmap/kernels/pattern.h"
#include "foundation/avx2.h"

CMN_AVX2_BEGIN

// After the target line, so that its templates may hold vectors.
#include "bitmap/kernels/masked_row.h"

namespace {

// Which bit selects each byte of 32 pixels: the byte of the mask's word, and the bit in it.
template <int kBytes>
struct Selection {
    alignas(32) uint8_t byte[32 * kBytes];
    alignas(32) uint8_t bit[32 * kBytes];

    constexpr Selection() : byte(), bit() {
        for (int i = 0; i < 32 * kBytes; ++i) {
            const int pixel = i / kBytes;
            byte[i] = static_cast<uint8_t>(3 - pixel / 8);
            bit[i] = static_cast<uint8_t>(128 >> pixel % 8);
        }
    }
};
template <int kBytes>
constexpr Selection<kBytes> kSelection;

__m256i load(const void* bytes) {
    return _mm256_loadu_si256(static_cast<const __m256i*>(bytes));
}

}  // namespace

template <int kBytes>
void fillMaskedRowAvx2(uint8_t* dest, int64_t width, const BitRow& mask, int64_t first,
                       const Pattern<kBytes>& colour) {
    uint8_t colours[32 * kBytes];
    colour.fill(colours, 32);
    fillMaskedRow(dest, width, mask, first, colour, [&](uint8_t* at, uint64_t bits) {
        for (const uint64_t half : {bits >> 32, bits}) {
            const __m256i word = _mm256_set1_epi32(static_cast<int>(half));
            for (int i = 0; i < 32 * kBytes; i += 32, at += 32) {
                const __m256i bit = load(kSelection<kBytes>.bit + i);
                const __m256i byte = _mm256_shuffle_epi8(word, load(kSelection<kBytes>.byte + i));
                const __m256i selected = _mm256_cmpeq_epi8(_mm256_and_si256(byte, bit), bit);
                _mm256_storeu_si256(reinterpret_cast<__m256i*>(at),
                                    _mm256_blendv_epi8(load(at), load(colours + i), selected));
            }
        }
    });
}

template void fillMaskedRowAvx2(uint8_t*, int64_t, const BitRow&, int64_t, const Pattern<1>&);
template void fillMaskedRowAvx2(uint8_t*, int64_t, const BitRow&, int64_t, const Pattern<2>&);
template void fillMaskedRowAvx2(uint8_t*, int64_t, const BitRow&, int64_t, const Pattern<3>&);
template void fillMaskedRowAvx2(uint8_t*, int64_t, const BitRow&, int64_t, const Pattern<4>&);
template void fillMaskedRowAvx2(uint8_t*, int64_t, const BitRow&, int64_t, const Pattern<6>&);

CMN_AVX2_END

#endif
