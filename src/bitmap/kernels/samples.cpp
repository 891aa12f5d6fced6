/*
 * Converts planes of float, half, fixed-point, shared-exponent and integer samples to other sample
 * types, and parts interleaved colour from the alpha that follows it. The kernels at the end are
 * pointers to walks instantiated with their rules, so that the conversion is settled at compile
 * time while sizes, strides and mostly channel counts arrive at run time. The splitting kernels
 * all end in splitRows, and alpha goes through an AlphaWriter, which hides whether it is stored as
 * samples or as bits. Calls share no state, and a width or height of 0 or less writes nothing.
 */
#include "bitmap/kernels/samples.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "bitmap/kernels/arithmetic.h"

// Every kernel is a walk over the pixels of a plane with a rule for its colour samples, one for its
// alpha, or both. A rule is a function of one sample; its argument and its result are the types of
// the samples that the walk reads and writes. A rule for alpha that gives bool writes bits.

namespace {

// --- Rules ------------------------------------------------------------------------------------

struct Half {  // a half float: sign, 5 bits of exponent, 10 of mantissa
    uint16_t bits;

    bool negative() const { return bits >> 15; }
    // Both zeros count, as the sign bit is masked away.
    bool zero() const { return !(bits & 0x7FFF); }
    uint32_t exponent() const { return bits >> 10 & 31; }
    uint32_t mantissa() const { return bits & 1023; }
    // floor(magnitude * 2^kScale) for magnitudes below 16; greater ones count as 8 to 16. The
    // lowest exponent counts like the others.
    template <int kScale>
    int32_t scaled() const {
        // A half is (1024 + mantissa) * 2^(exponent - 25), hence the two shifts: 1.0 has exponent
        // 15, and at kScale 13 gives 1024 << 15 >> 12 = 8192. Without the cap at 18, the highest
        // exponents would push bits out of the 32-bit word.
        return static_cast<int32_t>((1024 + mantissa()) << std::min(exponent(), 18u) >>
                                    (25 - kScale));
    }
};

uint16_t f32ToSc16(float value) {
    // Written as a negation so that NaN, which fails every comparison, gives 0 as well and never
    // reaches the cast.
    if (!(value >= -0.5f))
        return 0;
    // Just below 7.5 the rounding reaches beyond the range.
    const int32_t sample = static_cast<int32_t>(std::min(value, 7.5f) * 8192.0f + 0.5f) + kSc16Zero;
    return static_cast<uint16_t>(std::min(sample, 65535));
}

// Colour of the float kernels: rounded down.
template <class Sample>
Sample f32ToInteger(float value) {
    // All bits set: 255 or 65535.
    constexpr Sample kMost = static_cast<Sample>(~0);
    if (value > 1.0f)
        return kMost;
    // NaN fails this test and the one above and gives 0. As the cast cuts, 0.5 becomes 127 in 8
    // bits.
    return value >= 0.0f ? static_cast<Sample>(value * kMost) : Sample{0};
}

// Rounds to the nearest value, unlike f32ToInteger: 0.5 becomes 127.5 + 0.5 = 128 in 8 bits. NaN
// gives 0.
template <class Sample>
Sample f32ToAlpha(float value) {
    constexpr Sample kMost = static_cast<Sample>(~0);
    if (!(value > 0.0f))
        return 0;
    return value >= 1.0f ? kMost : static_cast<Sample>(value * kMost + 0.5f);
}

// The negated test holds for NaN too, which therefore gives a set bit.
bool f32ToBit(float value) {
    return !(value <= 0.0f);
}

// Moves the exponent from a bias of 15 to one of 127, hence 112, and the mantissa from 10 to 23
// bits. Zero goes separately, as its exponent of 0 would come out as 2^-15. Exponent 31 is treated
// like the others, so that a half infinity becomes 65536.
float halfToF32(Half half) {
    const uint32_t sign = uint32_t{half.negative()} << 31;
    if (half.zero())
        return std::bit_cast<float>(sign);
    return std::bit_cast<float>(sign | (half.exponent() + 112) << 23 | half.mantissa() << 13);
}

uint16_t halfToSc16(Half half) {
    // Zero needs no test here: its implied 1024 is shifted right by 12 and vanishes.
    const int32_t size = half.scaled<13>();
    const int32_t sign = -int32_t{half.negative()};  // all ones turn a size into its negative
    const int32_t value = int32_t{kSc16Zero} + (size ^ sign) - sign;
    // Sizes reach 2047 << 18 >> 12 = 131008, so both ends need the limit.
    return static_cast<uint16_t>(std::clamp(value, 0, 65535));
}

uint16_t halfToAlpha16(Half half) {
    // Zero has to be tested, because scaled<16>() would make 1024 >> 9 = 2 of it. At the other end
    // 1.0 gives 65536, which the minimum brings down to 65535.
    const bool none = half.negative() || half.zero();
    return none ? 0 : static_cast<uint16_t>(std::min(half.scaled<16>(), 65535));
}

// The upper byte of the 16-bit alpha, so rounded down: 0.5 gives 32768 and then 128.
uint8_t halfToAlpha8(Half half) {
    return static_cast<uint8_t>(halfToAlpha16(half) >> 8);
}

bool halfToBit(Half half) {
    return !half.negative() && !half.zero();
}

// 13 bits of fraction: 8192 stands for 1.0. Every int16_t is exact as a float.
float fix13ToF32(int16_t value) {
    return static_cast<float>(value) / 8192.0f;
}

// Both scales have 8192 steps to 1.0, so that only the offset is added. The largest input gives
// 32767 + 4096 = 36863, which needs no upper limit; inputs below -4094 give 0.
uint16_t fix13ToSc16(int16_t value) {
    return value >= -4094 ? static_cast<uint16_t>(value + 4096) : 0;
}

uint16_t fix13ToAlpha16(int16_t value) {
    if (value < 0)
        return 0;
    // Thirteen bits become sixteen by repeating the top three at the bottom: 4096 gives 32768 | 4
    // = 32772. From 8191 on, alpha is full.
    return value >= 8191 ? 65535 : static_cast<uint16_t>(value << 3 | value >> 10);
}

uint8_t fix13ToAlpha8(int16_t value) {
    if (value < 0)
        return 0;
    // Keeps the upper 8 of the 13 bits: 4096 gives 128.
    return value >= 8191 ? 255 : static_cast<uint8_t>(value >> 5);
}

// Whole part and fraction are converted apart, as each fits a float's 24 bits exactly; only the
// sum can round. The shift rounds down, so the fraction is added for negative values too: -0.25 is
// -1 + 0.75.
float fix24ToF32(int32_t value) {
    const float fraction = static_cast<float>(value & 0xFFFFFF) * 0x1p-24f;
    return static_cast<float>(value >> 24) + fraction;
}

uint16_t fix24ToSc16(int32_t value) {
    // 0x7800000 is 7.5 with 24 bits of fraction. The value just below gives 4096 + 61439 = 65535,
    // so larger ones would no longer fit.
    if (value >= 0x7800000)
        return 65535;
    // The lower limit is -0.5, which gives 4096 - 4096 = 0. Shifting by 11 leaves 13 bits of
    // fraction: 1.0 becomes 4096 + 8192 = 12288.
    return value >= -0x800000 ? static_cast<uint16_t>(4096 + (value >> 11)) : 0;
}

uint16_t fix24ToAlpha16(int32_t value) {
    if (value < 0)
        return 0;
    // 0x1000000 is 1.0; the largest value below it, 0xFFFFFF, also gives 65535.
    return value >= 0x1000000 ? 65535 : static_cast<uint16_t>(value >> 8);
}

uint8_t fix24ToAlpha8(int32_t value) {
    return static_cast<uint8_t>(fix24ToAlpha16(value) >> 8);
}

// Rule for alpha written as bits. For unsigned samples it sets the bit for anything but 0.
template <class Sample>
bool positive(Sample value) {
    return value > 0;
}

template <class Sample>
Sample same(Sample value) {
    return value;
}

// Multiplying by 257 repeats the byte, 0xAB becoming 0xABAB, so that 255 reaches 65535 and
// `narrow` gets the byte back.
uint16_t widen(uint8_t value) {
    return static_cast<uint16_t>(value * 257);
}

uint8_t narrow(uint16_t value) {
    return static_cast<uint8_t>(value >> 8);
}

// --- Walks ------------------------------------------------------------------------------------

template <auto kRule>
struct Types;
// Matches the rule as a function and takes both sample types from its signature, so that a kernel
// has to name nothing but the rule.
template <class Result, class Argument, Result (*kRule)(Argument)>
struct Types<kRule> {
    using In = Argument;
    using Out = Result;
};

// Copying the bytes lets samples lie at any address, whatever alignment their type asks for.
// `index` counts samples, not bytes.
template <class Sample>
Sample load(const uint8_t* from, int64_t index = 0) {
    Sample sample;
    std::memcpy(&sample, from + index * int64_t{sizeof(Sample)}, sizeof sample);
    return sample;
}

template <class Sample>
void store(uint8_t* to, int64_t index, Sample sample) {
    std::memcpy(to + index * int64_t{sizeof(Sample)}, &sample, sizeof sample);
}

// Strides are in bytes and may be negative; the product is formed in 64 bits.
const uint8_t* rowOf(const void* plane, int64_t stride, int64_t y) {
    return static_cast<const uint8_t*>(plane) + y * stride;
}

uint8_t* rowOf(void* plane, int64_t stride, int64_t y) {
    return static_cast<uint8_t*>(plane) + y * stride;
}

// Takes a row's alpha samples in order, one a pixel.
template <class Sample>
struct AlphaWriter {
    uint8_t* at;

    void put(Sample sample) {
        store(at, 0, sample);
        at += sizeof(Sample);
    }
    // Nothing is pending with whole samples; it is here so that the walks can treat both writers
    // alike.
    void finish() {}
};

template <>
struct AlphaWriter<bool> {
    uint8_t* at;
    // Starting from 1, the pixels 1, 0, 1 make it binary 1101. Once it reaches 256 the leading 1
    // has left the low byte, which is then stored with the first pixel in its top bit.
    unsigned gathered = 1;  // the leading 1 tells when eight bits have come in

    void put(bool bit) {
        gathered = gathered << 1 | bit;
        if (gathered < 256)
            return;
        *at++ = static_cast<uint8_t>(gathered);
        gathered = 1;
    }
    // Has to follow the last pixel of each row, or up to seven bits are lost. Pixels 1, 0, 1 are
    // filled up with five zeros to 0xA0; after a multiple of eight pixels nothing is written.
    void finish() {
        while (gathered != 1)
            put(false);
    }
};

template <auto kRule>
void convert(uint32_t channels, uint32_t sourceBits, const void* source, int64_t sourceStride,
             pntSize_t size, void* dest, int64_t destStride) {
    using In = typename Types<kRule>::In;
    // Samples from one source pixel to the next, which may be more than are converted: 128 bits of
    // float make 4, of which `channels` = 3 takes the first three.
    const int64_t pixel = sourceBits / (8 * sizeof(In));
    // Pixels without samples to skip make one long run.
    const bool dense = pixel == channels;
    const int64_t runs = dense ? 1 : size.width;
    // Widened before multiplying, as the samples of a whole row are counted here.
    const int64_t length = dense ? int64_t{channels} * size.width : channels;
    for (int64_t y = 0; size.width > 0 && y < size.height; ++y) {
        const uint8_t* from = rowOf(source, sourceStride, y);
        uint8_t* to = rowOf(dest, destStride, y);
        for (int64_t run = 0; run < runs; ++run) {
            for (int64_t i = 0; i < length; ++i)
                store(to, i, kRule(load<In>(from, i)));
            // The source steps over skipped samples while the output stays packed.
            from += pixel * int64_t{sizeof(In)};
            to += length * int64_t{sizeof(typename Types<kRule>::Out)};
        }
    }
}

// `colours` samples and then alpha in each source pixel.
template <auto kColour, auto kAlpha>
inline __attribute__((always_inline)) void splitRows(uint32_t colours, const void* source,
                                                     int64_t sourceStride, pntSize_t size,
                                                     void* colour, int64_t colourStride,
                                                     void* alpha, int64_t alphaStride,
                                                     bool reverse) {
    using In = typename Types<kColour>::In;
    using Out = typename Types<kColour>::Out;
    for (int64_t y = 0; size.width > 0 && y < size.height; ++y) {
        const uint8_t* from = rowOf(source, sourceStride, y);
        uint8_t* to = rowOf(colour, colourStride, y);
        // A new writer for each row, so that bits begin on a byte boundary.
        AlphaWriter<typename Types<kAlpha>::Out> alphas{rowOf(alpha, alphaStride, y)};
        for (int32_t x = 0; x < size.width; ++x) {
            for (uint32_t i = 0; i < colours; ++i) {
                // Only the colours change order: with `reverse`, the samples 1, 2, 3, alpha are
                // stored as 3, 2, 1. Alpha is read from behind them either way.
                store(to, i, kColour(load<In>(from, reverse ? colours - 1 - i : i)));
            }
            alphas.put(kAlpha(load<In>(from, colours)));
            from += (colours + 1) * sizeof(In);
            to += colours * sizeof(Out);
        }
        alphas.finish();
    }
}

// `channels` includes alpha and has to be at least 1, since the colours are counted as channels -
// 1 in unsigned arithmetic.
template <auto kColour, auto kAlpha, bool kReverse>
void split(uint32_t channels, const void* source, int64_t sourceStride, pntSize_t size,
           void* colour, int64_t colourStride, void* alpha, int64_t alphaStride) {
    splitRows<kColour, kAlpha>(channels - 1, source, sourceStride, size, colour, colourStride,
                               alpha, alphaStride, kReverse);
}

// Passes the count and order of the colours as constants, which splitRows, being inlined here, can
// be specialised for.
template <auto kColour, auto kAlpha, int kColours = 3, bool kReverse = false>
void splitFixed(const void* source, int64_t sourceStride, pntSize_t size, void* colour,
                int64_t colourStride, void* alpha, int64_t alphaStride) {
    splitRows<kColour, kAlpha>(kColours, source, sourceStride, size, colour, colourStride, alpha,
                               alphaStride, kReverse);
}

template <auto kRule>
void splitN(uint32_t channels, const void* source, int64_t sourceStride, pntSize_t size,
            void* colour, int64_t colourStride, void* alpha, int64_t alphaStride, bool reverse) {
    splitRows<kRule, kRule>(channels - 1, source, sourceStride, size, colour, colourStride, alpha,
                            alphaStride, reverse);
}

template <auto kRule>
void splitTo8N(uint32_t channels, const void* source, int64_t sourceStride, pntSize_t size,
               void* colour, int64_t colourStride, void* alpha, int64_t alphaStride, bool reverse,
               bool oneBit) {
    // The bit is taken from the source sample before any narrowing: a 16-bit alpha of 1 sets it,
    // although `narrow` would make 0 of that alpha.
    if (oneBit) {
        splitRows<kRule, positive<typename Types<kRule>::In>>(channels - 1, source, sourceStride,
                                                              size, colour, colourStride, alpha,
                                                              alphaStride, reverse);
    } else {
        splitN<kRule>(channels, source, sourceStride, size, colour, colourStride, alpha,
                      alphaStride, reverse);
    }
}

template <auto kRule>
void extract(uint32_t channels, const void* source, int64_t sourceStride, pntSize_t size,
             void* alpha, int64_t alphaStride) {
    using In = typename Types<kRule>::In;
    for (int64_t y = 0; size.width > 0 && y < size.height; ++y) {
        // Starts at the last sample of the first pixel; whole pixels are stepped over from there.
        const uint8_t* from = rowOf(source, sourceStride, y) + (channels - 1) * sizeof(In);
        AlphaWriter<typename Types<kRule>::Out> alphas{rowOf(alpha, alphaStride, y)};
        for (int32_t x = 0; x < size.width; ++x, from += channels * sizeof(In)) {
            alphas.put(kRule(load<In>(from)));
        }
        alphas.finish();
    }
}

// A pixel as mantissas and an exponent to three samples.
struct Rgbe {
    // Four single bytes without padding, so that `load` can take a pixel straight from the plane,
    // with its index counting pixels.
    uint8_t mantissas[3];
    uint8_t exponent;
};

void rgbeToF32(Rgbe pixel, float* samples) {
    // 2^(exponent - 136), too small for a normal float at its lower end
    const auto power = std::bit_cast<double>((pixel.exponent - 136 + 1023ull) << 52);
    // An exponent of 0 means black, whatever the mantissas hold. At 128 the factor is 2^-8, so
    // that a mantissa of 128 gives 0.5.
    const float factor = pixel.exponent ? static_cast<float>(power) : 0.0f;
    for (int i = 0; i < 3; ++i) {
        samples[i] = std::min(static_cast<float>(pixel.mantissas[i]) * factor, 1.0f);
    }
}

// The terms repeat the mantissa's bits below the first, so that 255 comes close to 256 / 256.
void rgbeToSc16(Rgbe pixel, uint16_t* samples) {
    const int scale = pixel.exponent - 128;
    // Shifts left or right by the sign of `shift`. The limit of 16 keeps the shift below the
    // word's 64 bits and changes no result: an 8-bit mantissa is gone after 16 places to the
    // right, and 16 to the left take it past the maximum below.
    const auto term = [](uint64_t mantissa, int shift) {
        return shift >= 0 ? mantissa << std::min(shift, 16) : mantissa >> std::min(-shift, 16);
    };
    for (int i = 0; i < 3; ++i) {
        const uint64_t mantissa = pixel.mantissas[i];
        // At exponent 128, a mantissa of 255 adds 8160 + 31 + 0 = 8191 to the zero point. At
        // exponent 0 every term vanishes, so black needs no case of its own.
        const uint64_t sample = kSc16Zero + term(mantissa, scale + 5) + term(mantissa, scale - 3) +
                                term(mantissa, scale - 11);
        // 12288 is also what fix24ToSc16 gives for 1.0; brighter samples are cut to it.
        samples[i] = static_cast<uint16_t>(std::min<uint64_t>(sample, 12288));
    }
}

template <class Sample, void (*kRule)(Rgbe, Sample*)>
void convertRgbe(const void* source, int64_t sourceStride, pntSize_t size, void* dest,
                 int64_t destStride) {
    for (int64_t y = 0; size.width > 0 && y < size.height; ++y) {
        const uint8_t* from = rowOf(source, sourceStride, y);
        uint8_t* to = rowOf(dest, destStride, y);
        for (int32_t x = 0; x < size.width; ++x) {
            Sample samples[3];
            kRule(load<Rgbe>(from, x), samples);
            // Three samples a pixel are written, without a gap for the exponent.
            std::memcpy(to + x * sizeof samples, samples, sizeof samples);
        }
    }
}

}  // namespace

pntSampleConvert pntSampleConvertF32ToSc16 = convert<f32ToSc16>;
pntSampleConvert pntSampleConvertHalfToF32 = convert<halfToF32>;
pntSampleConvert pntSampleConvertHalfToSc16 = convert<halfToSc16>;
pntSampleConvert pntSampleConvertFix13ToF32 = convert<fix13ToF32>;
pntSampleConvert pntSampleConvertFix13ToSc16 = convert<fix13ToSc16>;
pntSampleConvert pntSampleConvertFix24ToF32 = convert<fix24ToF32>;
pntSampleConvert pntSampleConvertFix24ToSc16 = convert<fix24ToSc16>;
pntSampleConvertRgbe pntSampleConvertRgbeToF32 = convertRgbe<float, rgbeToF32>;
pntSampleConvertRgbe pntSampleConvertRgbeToSc16 = convertRgbe<uint16_t, rgbeToSc16>;

// In these four, alpha follows the colour's rule and is rounded down, not to the nearest as in
// f32ToAlpha.
pntSplitAlpha pntSplitAlphaF32To8 = split<f32ToInteger<uint8_t>, f32ToInteger<uint8_t>, false>;
pntSplitAlpha pntSplitAlphaF32To8Rev = split<f32ToInteger<uint8_t>, f32ToInteger<uint8_t>, true>;
pntSplitAlpha pntSplitAlphaF32To16 = split<f32ToInteger<uint16_t>, f32ToInteger<uint16_t>, false>;
pntSplitAlpha pntSplitAlphaF32To16Rev = split<f32ToInteger<uint16_t>, f32ToInteger<uint16_t>, true>;

// Only colour gets the offset scale here; alpha runs from 0 to 65535.
pntSplitAlphaFixed pntSplitAlphaF32ToSc16 = splitFixed<f32ToSc16, f32ToAlpha<uint16_t>>;
pntSplitAlphaFixed pntSplitAlphaHalfToSc16 = splitFixed<halfToSc16, halfToAlpha16>;
pntSplitAlphaFixed pntSplitAlphaFix13ToSc16 = splitFixed<fix13ToSc16, fix13ToAlpha16>;
pntSplitAlphaFixed pntSplitAlphaFix24ToSc16 = splitFixed<fix24ToSc16, fix24ToAlpha16>;
pntSplitAlphaFixed pntSplitAlpha8 = splitFixed<same<uint8_t>, same<uint8_t>>;
pntSplitAlphaFixed pntSplitAlpha8Rev = splitFixed<same<uint8_t>, same<uint8_t>, 3, true>;
pntSplitAlphaFixed pntSplitAlpha8x4 = splitFixed<same<uint8_t>, same<uint8_t>, 4>;
pntSplitAlphaFixed pntSplitAlpha16 = splitFixed<same<uint16_t>, same<uint16_t>>;

pntSplitAlphaN pntSplitAlpha16N = splitN<same<uint16_t>>;
pntSplitAlphaN pntSplitAlpha8To16N = splitN<widen>;
pntSplitAlphaTo8N pntSplitAlpha8N = splitTo8N<same<uint8_t>>;
pntSplitAlphaTo8N pntSplitAlpha16To8N = splitTo8N<narrow>;

pntAlphaExtract pntAlphaExtractF32To1 = extract<f32ToBit>;
pntAlphaExtract pntAlphaExtractF32To8 = extract<f32ToAlpha<uint8_t>>;
pntAlphaExtract pntAlphaExtractF32To16 = extract<f32ToAlpha<uint16_t>>;
// Moves the 32 bits as an integer, so that float samples keep their exact pattern, NaN included.
pntAlphaExtract pntAlphaExtract32To32 = extract<same<uint32_t>>;
pntAlphaExtract pntAlphaExtractHalfTo1 = extract<halfToBit>;
pntAlphaExtract pntAlphaExtractHalfTo8 = extract<halfToAlpha8>;
pntAlphaExtract pntAlphaExtractHalfTo16 = extract<halfToAlpha16>;
pntAlphaExtract pntAlphaExtractHalfToF32 = extract<halfToF32>;
// A rule that returns bool selects the AlphaWriter that packs eight pixels into a byte.
pntAlphaExtract pntAlphaExtractFix24To1 = extract<positive<int32_t>>;
pntAlphaExtract pntAlphaExtractFix24To8 = extract<fix24ToAlpha8>;
pntAlphaExtract pntAlphaExtractFix24To16 = extract<fix24ToAlpha16>;
pntAlphaExtract pntAlphaExtractFix24ToF32 = extract<fix24ToF32>;
pntAlphaExtract pntAlphaExtractFix13To1 = extract<positive<int16_t>>;
pntAlphaExtract pntAlphaExtractFix13To8 = extract<fix13ToAlpha8>;
pntAlphaExtract pntAlphaExtractFix13To16 = extract<fix13ToAlpha16>;
pntAlphaExtract pntAlphaExtractFix13ToF32 = extract<fix13ToF32>;
pntAlphaExtract pntAlphaExtract8To8 = extract<same<uint8_t>>;
pntAlphaExtract pntAlphaExtract8To16 = extract<widen>;
pntAlphaExtract pntAlphaExtract16To8 = extract<narrow>;
pntAlphaExtract pntAlphaExtract16To16 = extract<same<uint16_t>>;
