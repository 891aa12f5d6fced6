// Every group of 4 bytes in a vector belongs to one pixel. A node of the grid is fetched with one
// 4-byte load, whatever the number of outputs; what is beyond them is computed, too, and not
// stored. An input's fraction and stride travel in one number, fraction on top, so that sorting the
// fractions needs only maxima and minima.
#include "color/kernels/wide.h"

#include <algorithm>
#include <cstring>

#if defined(__x86_64__)

#include <immintrin.h>

#include "foundation/avx2.h"

CMN_AVX2_BEGIN

namespace {

constexpr int kStrideBits = 23;  // a stride is far smaller; 8 bits of fraction leave the sign alone

// Four pixels of `Step` bytes. No other byte is touched.
template <uint32_t Step>
__m128i loadFour(const uint8_t* pixels) {
    if constexpr (Step == 4)
        return _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels));
    // The last four bytes are read by themselves: with a step of 3, a 16-byte load would run 4
    // bytes past the pixels.
    int32_t last;
    std::memcpy(&last, pixels + 4 * (Step - 1), 4);
    if constexpr (Step == 1)
        return _mm_cvtsi32_si128(last);
    return _mm_insert_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(pixels)), last, 2);
}

template <uint32_t Step>
void storeFour(uint8_t* pixels, __m128i value) {
    if constexpr (Step == 4) {
        _mm_storeu_si128(reinterpret_cast<__m128i*>(pixels), value);
        return;
    }
    if constexpr (Step == 3)
        _mm_storel_epi64(reinterpret_cast<__m128i*>(pixels), value);
    const int32_t last = _mm_extract_epi32(value, Step - 1);
    std::memcpy(pixels + 4 * (Step - 1), &last, 4);
}

// The comparison is signed, which is right only while bit 31 of a step is clear. Between equal
// fractions the stride decides, and the corner between them weighs 0.
void orderFalling(__m256i& a, __m256i& b) {
    const __m256i larger = _mm256_max_epi32(a, b);
    b = _mm256_min_epi32(a, b);
    a = larger;
}

void sortFalling(__m256i (&steps)[3]) {
    orderFalling(steps[0], steps[1]);
    orderFalling(steps[1], steps[2]);
    orderFalling(steps[0], steps[1]);
}

void sortFalling(__m256i (&steps)[4]) {
    orderFalling(steps[0], steps[1]);
    orderFalling(steps[2], steps[3]);
    orderFalling(steps[0], steps[2]);
    orderFalling(steps[1], steps[3]);
    orderFalling(steps[1], steps[2]);
}

// Sums of weight times sample, the outputs 0 and 2 apart from 1 and 3. They fit 16 bits, with the
// half of 255 that rounds them.
struct Sums {
    __m256i even, odd;

    // Offsets count bytes, and each fetch takes 4 of them even if a node has fewer outputs, so the
    // grid must be readable that far from its last node. The weight is copied into both 16-bit
    // halves to multiply two outputs at once.
    void add(const uint8_t* grid, __m256i offsets, __m256i weights) {
        const __m256i node = _mm256_i32gather_epi32(reinterpret_cast<const int*>(grid), offsets, 1);
        const __m256i both = _mm256_or_si256(weights, _mm256_slli_epi32(weights, 16));
        const __m256i low = _mm256_and_si256(node, _mm256_set1_epi16(255));
        even = _mm256_add_epi16(even, _mm256_mullo_epi16(low, both));
        odd = _mm256_add_epi16(odd, _mm256_mullo_epi16(_mm256_srli_epi16(node, 8), both));
    }

    // x / 255 = (x + 1 + (x >> 8)) >> 8 for all sums.
    static __m256i scaled(__m256i sum) {
        // A sum of 25627, which is 255 * 100 + 127, becomes 25627 + 1 + 100 = 25728, whose upper
        // byte is 100. The largest, 65152, becomes 65407 and still fits. The shift by 8 is left to
        // outputs().
        const __m256i one = _mm256_set1_epi16(1);
        return _mm256_add_epi16(_mm256_add_epi16(sum, one), _mm256_srli_epi16(sum, 8));
    }
    __m256i outputs() const {
        const __m256i high = _mm256_andnot_si256(_mm256_set1_epi16(255), scaled(odd));
        return _mm256_or_si256(_mm256_srli_epi16(scaled(even), 8), high);
    }
};

__m256i both(const uint8_t* shuffle) {
    // A 256-bit byte shuffle works on each 128-bit half by itself, so both get the same order. The
    // aligned load relies on the alignas(16) of the row's arrays.
    return _mm256_broadcastsi128_si256(_mm_load_si128(reinterpret_cast<const __m128i*>(shuffle)));
}

}  // namespace

// Does for eight pixels what locate and output of CmmSimplex do for one. A change to the
// arithmetic of either must be made in both, or the results differ.
template <uint32_t Inputs, uint32_t FromStep, uint32_t ToStep>
struct CmmWideKernel {
    static uint32_t run(const CmmWideRow& row, const uint8_t* from, uint8_t* to, uint32_t columns) {
        const __m256i fromOrder = both(row.fromOrder_), toOrder = both(row.toOrder_);
        const __m128i cellShift = _mm_cvtsi32_si128(int(row.fracShift_));
        const __m128i fractionShift = _mm_cvtsi32_si128(int(8 - row.fracShift_));
        const __m256i byte = _mm256_set1_epi32(255);
        const __m256i half = _mm256_set1_epi16(127);
        const __m256i strideMask = _mm256_set1_epi32((1 << kStrideBits) - 1);
        __m256i strides[Inputs];
#pragma GCC unroll 5
        for (uint32_t c = 0; c < Inputs; c++)
            strides[c] = _mm256_set1_epi32(int(row.strides_[c]));

        // Of 21 columns 16 are done here; the caller's plain loop takes the other 5.
        const uint32_t done = columns / 8 * 8;
        for (uint32_t x = 0; x < done; x += 8, from += 8 * FromStep, to += 8 * ToStep) {
            __m256i pixels = _mm256_shuffle_epi8(
                _mm256_set_m128i(loadFour<FromStep>(from + 4 * FromStep), loadFour<FromStep>(from)),
                fromOrder);
            __m256i node = _mm256_setzero_si256();
            __m256i steps[Inputs];
#pragma GCC unroll 5
            for (uint32_t c = 0; c < Inputs; c++) {
                const __m256i value = _mm256_and_si256(pixels, byte);
                pixels = _mm256_srli_epi32(pixels, 8);
                const __m256i cell = _mm256_srl_epi32(value, cellShift);
                // With a fracShift_ of 4, the value 83 is cell 5 and remainder 3. The remainder
                // moves up to 48, the cell fills the low bits, and the fraction is 53 of 255. The
                // value 255 gives cell 15 and a fraction of 255, which is exactly the next node.
                const __m256i below =
                    _mm256_and_si256(_mm256_sll_epi32(value, fractionShift), byte);
                const __m256i fraction = _mm256_or_si256(below, cell);
                node = _mm256_add_epi32(node, _mm256_mullo_epi32(cell, strides[c]));
                steps[c] = _mm256_or_si256(_mm256_slli_epi32(fraction, kStrideBits), strides[c]);
            }
            sortFalling(steps);
            Sums sums{half, half};
            __m256i left = byte;
#pragma GCC unroll 5
            // Sorted fractions of 200, 120 and 40 give the weights 55, 80, 80 and, after the loop,
            // 40. None is negative and together they are 255, on which the 16-bit sums rely.
            for (uint32_t c = 0; c < Inputs; c++) {
                const __m256i fraction = _mm256_srli_epi32(steps[c], kStrideBits);
                sums.add(row.grid_, node, _mm256_sub_epi32(left, fraction));
                left = fraction;
                node = _mm256_add_epi32(node, _mm256_and_si256(steps[c], strideMask));
            }
            sums.add(row.grid_, node, left);
            store(row, to, _mm256_shuffle_epi8(sums.outputs(), toOrder), toOrder);
        }
        return done;
    }

    static void store(const CmmWideRow& row, uint8_t* to, __m256i pixels, __m256i toOrder) {
        // The shuffle left 0 in bytes that are no output, so the old ones are blended in before
        // whole pixels are written.
        if (row.keeps_) {
            const __m256i old =
                _mm256_set_m128i(loadFour<ToStep>(to + 4 * ToStep), loadFour<ToStep>(to));
            pixels = _mm256_blendv_epi8(pixels, old, toOrder);  // the order's top bit: no output
        }
        storeFour<ToStep>(to, _mm256_castsi256_si128(pixels));
        storeFour<ToStep>(to + 4 * ToStep, _mm256_extracti128_si256(pixels, 1));
    }
};

// The constructor stays outside the AVX2 part: it runs on every x86-64 processor and decides
// whether a kernel may be used.
CMN_AVX2_END

CmmWideRow::CmmWideRow(const CmmTable8& table, const CmmPixelBuffer& source,
                       const CmmPixelBuffer& destination) {
    static const bool available = __builtin_cpu_supports("avx2");
    const uint32_t inputs = table.inputCount, outputs = table.outputCount;
    const uint32_t fromStep = source.pixelStep, toStep = destination.pixelStep;
    // A negative offset turns into a huge number and fails, too. Offsets within the pixel keep the
    // shuffle indices below 16.
    const auto inPixel = [](const CmmPixelBuffer& image, uint32_t channels) {
        return std::all_of(image.channelOffsets.begin(), image.channelOffsets.begin() + channels,
                           [&](int32_t offset) { return uint32_t(offset) < image.pixelStep; });
    };
    // Leaving early keeps function_ null: run() then answers 0 and the plain loop does the whole
    // row.
    if (!available || outputs > 4 || !inPixel(source, inputs) || !inPixel(destination, outputs) ||
        !std::all_of(table.domain.begin(), table.domain.end(),
                     [](const CmmTableDomain& domain) { return domain.whole(); }))
        return;

    static constexpr struct {
        uint32_t inputs, fromStep, toStep;
        Function function;
    } kKernels[] = {
        {3, 3, 1, CmmWideKernel<3, 3, 1>::run}, {3, 3, 3, CmmWideKernel<3, 3, 3>::run},
        {3, 3, 4, CmmWideKernel<3, 3, 4>::run}, {3, 4, 1, CmmWideKernel<3, 4, 1>::run},
        {3, 4, 3, CmmWideKernel<3, 4, 3>::run}, {3, 4, 4, CmmWideKernel<3, 4, 4>::run},
        {4, 4, 1, CmmWideKernel<4, 4, 1>::run}, {4, 4, 3, CmmWideKernel<4, 4, 3>::run},
        {4, 4, 4, CmmWideKernel<4, 4, 4>::run},
    };
    const auto* kernel = std::find_if(std::begin(kKernels), std::end(kKernels), [&](const auto& k) {
        return k.inputs == inputs && k.fromStep == fromStep && k.toStep == toStep;
    });
    if (kernel == std::end(kKernels))
        return;
    function_ = kernel->function;
    grid_ = table.grid.data();
    fracShift_ = table.fracShift;
    // Strides count samples, here single bytes, so they serve as gather offsets unchanged.
    for (uint32_t c = 0; c < inputs; c++)
        strides_[c] = table.vertexOffsets[1u << c];

    constexpr uint8_t kNone = 0x80;  // gives 0
    std::fill_n(fromOrder_, 16, kNone);
    std::fill_n(toOrder_, 16, kNone);
    // With 3 bytes a pixel and channel offsets 2, 1, 0, the group of pixel 1 takes the source
    // bytes 5, 4, 3; on the way out, its output 0 goes to byte 5.
    for (uint32_t pixel = 0; pixel < 4; pixel++) {
        for (uint32_t c = 0; c < inputs; c++)
            fromOrder_[4 * pixel + c] = uint8_t(pixel * fromStep + source.channelOffsets[c]);
        for (uint32_t o = 0; o < outputs; o++)
            toOrder_[pixel * toStep + destination.channelOffsets[o]] = uint8_t(4 * pixel + o);
    }
    keeps_ = toStep > outputs;
}

#else

// function_ stays null, so the plain kernel transforms every pixel, and nothing reads the unset
// shuffles.
CmmWideRow::CmmWideRow(const CmmTable8&, const CmmPixelBuffer&, const CmmPixelBuffer&) {}

#endif
