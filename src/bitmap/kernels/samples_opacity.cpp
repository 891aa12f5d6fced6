/*
 * Multiplies colour planes by an opacity or an alpha plane, divides them by alpha, and averages
 * the part of a plane below a 1-bit mask. To multiply, a kernel spreads the opacity or the alphas
 * into a stack buffer with one factor a sample, then a shared run function takes whole vectors
 * first and the remaining samples singly. Division goes pixel by pixel without a buffer, and
 * averaging only reads its plane. Callers reach the multiplying and dividing templates through the
 * constant function pointers at the end. Nothing is kept between calls.
 */
#include "bitmap/kernels/samples_opacity.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "bitmap/kernels/arithmetic.h"
#include "bitmap/kernels/packed_bits.h"

// The arithmetic of one sample stands in a format; the kernels walk planes with it. Products are
// formed for a stretch of samples at a time, each with a factor of its own, so that 8-bit samples
// can be multiplied sixteen at once whatever the number of channels.

namespace {

// 2^24 / alpha, rounded up: sample * 255 * kReciprocals[alpha] >> 24 is the exact quotient for
// every 8-bit sample. Alpha 0 gives 0.
constexpr std::array<uint32_t, 256> kReciprocals = [] {
    std::array<uint32_t, 256> table{};
    // Starts at 1 to avoid a division by zero; entry 0 keeps the 0 of the initialiser.
    for (uint32_t alpha = 1; alpha < 256; ++alpha)
        table[alpha] = ((1 << 24) + alpha - 1) / alpha;
    return table;
}();

struct Format8 {
    using Sample = uint8_t;
    static Sample multiply(uint32_t value, uint32_t factor) {
        return static_cast<Sample>(div255(value * factor));
    }
    static Sample divide(uint32_t value, uint32_t alpha) {
        // The entry for alpha 1 is 2^24, so the product needs 64 bits. The quotient is cut, not
        // rounded: 64 over alpha 128 is 16320 * 131072 >> 24 = 127.
        return static_cast<Sample>(uint64_t{value * 255} * kReciprocals[alpha] >> 24);
    }
    // The first samples, as many as make whole vectors; gives their number.
    static int64_t multiplyMany(Sample* values, const Sample* factors, int64_t count) {
        using Lanes = uint16_t __attribute__((vector_size(16)));
        // Vector lanes are not promoted to int, so each step has to fit 16 bits. Example: 200 *
        // 128 = 25600, and (25600 + 128 + 100) >> 8 = 100.
        const auto product = [](Lanes value, Lanes factor) {  // at most 65407 before the last shift
            const Lanes x = value * factor;
            return (x + 128 + (x >> 8)) >> 8;
        };
        int64_t at = 0;
        // Stops before a partial vector, so nothing past count is read or written.
        for (; at + 16 <= count; at += 16) {
            Lanes value, factor;
            // Copied with memcpy because a row may start at an address that is not a multiple of
            // 16.
            std::memcpy(&value, values + at, 16);
            std::memcpy(&factor, factors + at, 16);
            // A lane holds two neighbouring samples. Its low and high bytes are multiplied
            // separately so that each product has 16 bits to itself; both results are at most 255,
            // so the shifted one does not overlap the other.
            value = product(value & 255, factor & 255) | product(value >> 8, factor >> 8) << 8;
            std::memcpy(values + at, &value, 16);
        }
        return at;
    }
};

// Both operations stay in unsigned 32 bits: the largest product, 65535 * 65535 = 4294836225, still
// fits.
struct Format16 {
    using Sample = uint16_t;
    static Sample multiply(uint32_t value, uint32_t factor) {
        return static_cast<Sample>(div65535(value * factor));
    }
    static Sample divide(uint32_t value, uint32_t alpha) {
        // The quotient is cut: 100 over alpha 30000 is 6553500 / 30000 = 218.
        return alpha ? static_cast<Sample>(value * 65535 / alpha) : 0;
    }
    // Reports no samples done, which leaves the whole run to the loop in multiplyRun.
    static int64_t multiplyMany(Sample*, const Sample*, int64_t) { return 0; }
};

// Samples below 4096 stand for negative values, so the arithmetic is signed, and in 64 bits
// because (65535 - 4096) * 65535 exceeds a signed 32-bit integer.
struct FormatSc16 {
    using Sample = uint16_t;
    static constexpr int64_t kZero = kSc16Zero;
    // The rounded product with shifts that keep the sign.
    static Sample multiply(int64_t value, int64_t factor) {
        // The offset comes off before scaling and goes back on afterwards. Example: 12288 (1.0)
        // times 32768 gives 8192 * 32768, which shifts down to 4096, so the result is 8192 (0.5).
        const int64_t product = (value - kZero) * factor;
        return static_cast<Sample>(kZero + ((product + 32768 + (product >> 16)) >> 16));
    }
    static Sample divide(int64_t value, int64_t alpha) {
        // Alpha 0 gives 4096, the sample for 0.0, rather than a 0 sample. Otherwise the quotient
        // is cut toward 0.0: 8192 over alpha 32768 becomes 4096 + 8191 = 12287.
        return static_cast<Sample>(kZero + (alpha ? (value - kZero) * 65535 / alpha : 0));
    }
    static int64_t multiplyMany(Sample*, const Sample*, int64_t) { return 0; }
};

// The stride counts bytes, so it is added before the cast to samples. y is widened to the signed
// 64-bit stride, which lets a negative stride walk upwards.
template <class Sample>
Sample* rowOf(void* plane, int64_t stride, uint32_t y) {
    return reinterpret_cast<Sample*>(static_cast<uint8_t*>(plane) + y * stride);
}

template <class Sample>
const Sample* rowOf(const void* plane, int64_t stride, uint32_t y) {
    return reinterpret_cast<const Sample*>(static_cast<const uint8_t*>(plane) + y * stride);
}

template <class Format, class Sample>
void multiplyRun(Sample* values, const Sample* factors, int64_t count) {
    // Continues at the first sample the vector part left over; values and factors advance
    // together.
    for (int64_t i = Format::multiplyMany(values, factors, count); i < count; ++i) {
        values[i] = Format::multiply(values[i], factors[i]);
    }
}

// Length of the factor buffers on the stack, and so the most samples one multiplyRun call gets
// here.
constexpr int64_t kStretch = 1024;  // samples

template <class Format>
void scale(uint32_t width, uint32_t height, void* colour, int64_t colourStride, float opacity,
           uint32_t channels) {
    using Sample = typename Format::Sample;
    // True for exactly 1, where the plane stays as it is, and also for NaN, which must not reach
    // the integer conversion below.
    if (!(opacity < 1.0f) && !(opacity > 1.0f))
        return;
    Sample factors[kStretch];
    // The opacity becomes a fraction of the sample type's maximum, cut to an integer: 0.5 gives
    // 127 for 8 bits and 32767 for 16. One fill serves every stretch, since the factor never
    // changes.
    std::fill_n(factors, kStretch,
                static_cast<Sample>(static_cast<int64_t>(opacity * static_cast<Sample>(~0))));
    // Widened before multiplying, as width * channels could overflow 32 bits. Bytes between the
    // row's end and the next stride are left alone.
    const int64_t length = int64_t{width} * channels;
    for (uint32_t y = 0; y < height; ++y) {
        Sample* row = rowOf<Sample>(colour, colourStride, y);
        for (int64_t at = 0; at < length; at += kStretch) {
            multiplyRun<Format>(row + at, factors, std::min(kStretch, length - at));
        }
    }
}

// Inlined into each caller so that multiplyFixed's constant channel count reaches the inner loops.
template <class Format>
inline __attribute__((always_inline)) void multiplyRows(uint32_t width, uint32_t height,
                                                        void* colour, int64_t colourStride,
                                                        const void* alpha, int64_t alphaStride,
                                                        uint32_t channels) {
    using Sample = typename Format::Sample;
    Sample factors[kStretch];
    // Whole pixels that fit the buffer: 3 channels give 341 pixels, or 1023 factors. The max
    // avoids dividing by 0 channels. channels may be at most 1024, so that this is at least 1 and
    // the loop below advances.
    const uint32_t most = static_cast<uint32_t>(kStretch) / std::max(channels, 1u);  // pixels
    for (uint32_t y = 0; y < height; ++y) {
        Sample* samples = rowOf<Sample>(colour, colourStride, y);
        const Sample* alphas = rowOf<Sample>(alpha, alphaStride, y);
        for (uint32_t left = width; left;) {
            const uint32_t pixels = std::min(left, most);
            Sample* factor = factors;
            // Repeats each alpha once a channel, lining factors up with interleaved samples.
            // alphas runs on across stretches, while factor restarts with the buffer.
            for (uint32_t x = 0; x < pixels; ++x, ++alphas) {
                for (uint32_t i = 0; i < channels; ++i)
                    *factor++ = *alphas;
            }
            multiplyRun<Format>(samples, factors, int64_t{pixels} * channels);
            samples += int64_t{pixels} * channels;
            left -= pixels;
        }
    }
}

template <class Format>
void multiply(uint32_t width, uint32_t height, void* colour, int64_t colourStride,
              const void* alpha, int64_t alphaStride, uint32_t channels) {
    multiplyRows<Format>(width, height, colour, colourStride, alpha, alphaStride, channels);
}

template <class Format, uint32_t kChannels>
void multiplyFixed(uint32_t width, uint32_t height, void* colour, int64_t colourStride,
                   const void* alpha, int64_t alphaStride) {
    multiplyRows<Format>(width, height, colour, colourStride, alpha, alphaStride, kChannels);
}

// Divides all kChannels samples; none is taken as the pixel's own alpha.
template <class Format, int kChannels>
void dividePixel(typename Format::Sample* pixel, uint32_t alpha) {
    for (int i = 0; i < kChannels; ++i)
        pixel[i] = Format::divide(pixel[i], alpha);
}

template <class Format, int kChannels>
void dividePlane(uint32_t width, uint32_t height, void* colour, int64_t colourStride,
                 const void* alpha, int64_t alphaStride) {
    using Sample = typename Format::Sample;
    for (uint32_t y = 0; y < height; ++y) {
        Sample* pixel = rowOf<Sample>(colour, colourStride, y);
        const Sample* alphas = rowOf<Sample>(alpha, alphaStride, y);
        for (uint32_t x = 0; x < width; ++x, pixel += kChannels) {
            dividePixel<Format, kChannels>(pixel, alphas[x]);
        }
    }
}

// alpha is on the scale of the samples. For 8-bit formats it indexes kReciprocals, so it must not
// exceed 255.
template <class Format, int kChannels>
void divideConst(uint32_t width, uint32_t height, void* colour, int64_t colourStride,
                 uint32_t alpha) {
    using Sample = typename Format::Sample;
    for (uint32_t y = 0; y < height; ++y) {
        Sample* pixel = rowOf<Sample>(colour, colourStride, y);
        for (uint32_t x = 0; x < width; ++x, pixel += kChannels) {
            dividePixel<Format, kChannels>(pixel, alpha);
        }
    }
}

// Size of the totals arrays below, and therefore the limit on channels.
constexpr uint32_t kMostChannels = 8;

// Adds the covered samples of a row to the sums of their channels; returns how many pixels are.
template <class Sample>
uint32_t sumRow(const Sample* row, const void* mask, uint32_t width, uint32_t channels,
                uint32_t* sums) {
    // The sums are 32 bits wide: a row of 16-bit samples fits up to 65537 covered pixels, since
    // 65535 * 65537 = 2^32 - 1. The caller clears them before each row.
    uint32_t count = 0;
    forEachRun(mask, 0, width, [&](int64_t begin, int64_t end) {
        count += static_cast<uint32_t>(end - begin);
        for (const Sample* pixel = row + begin * channels; begin < end; ++begin) {
            for (uint32_t i = 0; i < channels; ++i)
                sums[i] += *pixel++;
        }
    });
    return count;
}

}  // namespace

void pntPlaneAverageMasked8(const void* plane, int64_t planeStride, const void* mask,
                            int64_t maskStride, uint32_t width, uint32_t height, uint32_t* results,
                            uint32_t channels, float* coverage) {
    uint32_t count = 0;
    float totals[kMostChannels] = {};
    for (uint32_t y = 0; y < height; ++y) {
        // results serves as the integer sums of one row, which then go to the float totals; it
        // gets its final values only after the last row.
        std::fill_n(results, channels, 0);
        count += sumRow(rowOf<uint8_t>(plane, planeStride, y), rowOf<uint8_t>(mask, maskStride, y),
                        width, channels, results);
        for (uint32_t i = 0; i < channels; ++i)
            totals[i] += static_cast<float>(results[i]);
    }
    const float area = static_cast<float>(uint64_t{width} * height);
    *coverage = area > 0 ? static_cast<float>(count) / area : 0.0f;
    // An empty mask gives a share of 0 and so results of 0. Example: covered samples 10 and 21 sum
    // to 31, and 31 * 0.5 is cut to 15.
    const float share = count ? 1.0f / static_cast<float>(count) : 0.0f;
    for (uint32_t i = 0; i < channels; ++i)
        results[i] = static_cast<uint32_t>(totals[i] * share);
}

void pntPlaneAverageMasked16(const void* plane, int64_t planeStride, const void* mask,
                             int64_t maskStride, uint32_t width, uint32_t height, uint32_t* results,
                             uint32_t channels, float* coverage) {
    *coverage = 0.0f;
    float totals[kMostChannels] = {};
    // Infinite for a height of 0, but then no row uses it.
    const float rowShare = 1.0f / static_cast<float>(height);
    for (uint32_t y = 0; y < height; ++y) {
        std::fill_n(results, channels, 0);
        const uint32_t count =
            sumRow(rowOf<uint16_t>(plane, planeStride, y), rowOf<uint8_t>(mask, maskStride, y),
                   width, channels, results);
        // Avoids dividing by a count of 0; a width of 0 ends here too, before the division by
        // width.
        if (!count)
            continue;
        const float covered = static_cast<float>(count) / static_cast<float>(width);
        for (uint32_t i = 0; i < channels; ++i) {
            // The row's integer average is weighted by its covered part and by its share of the
            // height. In a plane 4 wide and 2 high with only 100 and 301 covered in one row, 401 /
            // 2 = 200, times 0.5 and 0.5, adds 50.
            totals[i] += static_cast<float>(results[i] / count) * covered * rowShare;
        }
        *coverage += covered / static_cast<float>(height);
    }
    for (uint32_t i = 0; i < channels; ++i)
        results[i] = static_cast<uint32_t>(totals[i]);
}

// The pointer types are const, which alone would make these names local to this file; the extern
// declarations in the included header give them external linkage.
pntOpacityScale pntOpacityScale8 = scale<Format8>;
pntOpacityScale pntOpacityScale16 = scale<Format16>;
pntOpacityScale pntOpacityScaleSc16 = scale<FormatSc16>;

pntAlphaMultiply pntAlphaMultiply8 = multiply<Format8>;
pntAlphaMultiply pntAlphaMultiply16 = multiply<Format16>;
pntAlphaMultiply pntAlphaMultiplySc16 = multiply<FormatSc16>;
pntAlphaPlane pntAlphaMultiply8x3 = multiplyFixed<Format8, 3>;

pntAlphaPlane pntUnpremultiply16Plane = dividePlane<Format16, 1>;
pntAlphaPlane pntUnpremultiply24Plane = dividePlane<Format8, 3>;
pntAlphaPlane pntUnpremultiply32Plane = dividePlane<Format8, 4>;
pntAlphaPlane pntUnpremultiply48Plane = dividePlane<Format16, 3>;
pntAlphaPlane pntUnpremultiply48ScPlane = dividePlane<FormatSc16, 3>;
pntAlphaPlane pntUnpremultiply64Plane = dividePlane<Format16, 4>;

pntUnpremultiplyConst pntUnpremultiply24Const = divideConst<Format8, 3>;
pntUnpremultiplyConst pntUnpremultiply32Const = divideConst<Format8, 4>;
pntUnpremultiplyConst pntUnpremultiply48Const = divideConst<Format16, 3>;
pntUnpremultiplyConst pntUnpremultiply48ScConst = divideConst<FormatSc16, 3>;
pntUnpremultiplyConst pntUnpremultiply64Const = divideConst<Format16, 4>;
