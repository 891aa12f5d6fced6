/*
 * Pins down how samples of one format turn into another: floats, halves, fixed point with 13 or 24
 * fraction bits and shared exponents into Sc16 or float, and alpha into 16, 8 or 1 bits. Two
 * helpers push a single row through a conversion or an extraction, so that most cases read as a
 * list of inputs beside a list of results. The cases on rows, strides and splitting call the
 * kernels directly and prefill or reuse buffers, which shows the bytes that must stay as they
 * were.
 */
#include "bitmap/kernels/samples.h"

#include <doctest/doctest.h>

#include <cmath>
#include <limits>
#include <vector>

namespace {

const float kNan = std::numeric_limits<float>::quiet_NaN();

// One row of one-sample pixels through a conversion, or through an extraction of alpha.
template <class Out, class In>
std::vector<Out> converted(pntSampleConvert convert, const std::vector<In>& samples) {
    std::vector<Out> result(samples.size());
    const auto width = static_cast<int32_t>(samples.size());
    // One sample is wanted from a pixel of 8 * sizeof(In) bits. The strides may be 0 because there
    // is only one row. Out is named by the caller and must match what the conversion writes, since
    // one function type serves every sample format.
    convert(1, 8 * sizeof(In), samples.data(), 0, {width, 1}, result.data(), 0);
    return result;
}

template <class Out, class In>
std::vector<Out> extracted(pntAlphaExtract extract, const std::vector<In>& samples) {
    std::vector<Out> result(samples.size());
    const auto width = static_cast<int32_t>(samples.size());
    // An extraction takes no pixel size in bits; the source format is fixed by the function
    // chosen.
    extract(1, samples.data(), 0, {width, 1}, result.data(), 0);
    return result;
}

using U8 = std::vector<uint8_t>;
using U16 = std::vector<uint16_t>;
using I16 = std::vector<int16_t>;
using I32 = std::vector<int32_t>;
using F32 = std::vector<float>;

}  // namespace

TEST_CASE("samples keep their values and are limited to the range") {
    // Sc16 holds v * 8192 + 4096, limited to 0 and 65535: 7.4998 gives 65534.4, cut to 65534, and
    // 7.5 would give 65536. The low end depends on the source format: -0.5 gives 1 as a float but
    // 0 as a half.
    CHECK(converted<uint16_t>(pntSampleConvertF32ToSc16,
                              F32{-0.5f, -0.51f, kNan, 0, 1, 7.4998f, 7.49995f, 7.5f, 1e30f}) ==
          U16{1, 0, 0, 4096, 12288, 65534, 65535, 65535, 65535});
    CHECK(converted<uint16_t>(pntSampleConvertHalfToSc16,
                              U16{0, 0x8000, 0x3C00, 0xB400, 0xB800, 0x4700, 0x4780, 0x7C00, 0xFC00,
                                  0x0001, 0x8001}) ==
          U16{4096, 4096, 12288, 2048, 0, 61440, 65535, 65535, 0, 4096, 4096});
    CHECK(converted<uint16_t>(pntSampleConvertFix13ToSc16,
                              I16{-4096, -4095, -4094, 0, 8192, 32767}) ==
          U16{0, 0, 2, 4096, 12288, 36863});
    // Bits below the Sc16 step round down, below zero too: -1 is just under zero and lands on
    // 4095.
    CHECK(converted<uint16_t>(pntSampleConvertFix24ToSc16,
                              I32{0x7800000, 0x77FFFFF, 0x1000000, -1, -0x800000, -0x800001}) ==
          U16{65535, 65535, 12288, 4095, 0, 0});
    CHECK(converted<float>(pntSampleConvertFix13ToF32, I16{-32768, 4096}) == F32{-4.0f, 0.5f});
    CHECK(converted<float>(pntSampleConvertFix24ToF32, I32{-0x1800000, 1}) == F32{-1.5f, 0x1p-24f});
}

TEST_CASE("every normal half float converts exactly") {
    U16 halves;
    // Exponents 1 to 30 with every fraction, in both signs: 61440 halves.
    for (uint32_t bits = 0x0400; bits < 0x7C00; ++bits) {
        halves.push_back(static_cast<uint16_t>(bits));
        halves.push_back(static_cast<uint16_t>(bits | 0x8000));
    }
    const F32 floats = converted<float>(pntSampleConvertHalfToF32, halves);
    int wrong = 0;
    for (size_t i = 0; i < halves.size(); ++i) {
        // The leading 1 of a normal half is the 1024, so the value is (1024 + fraction) *
        // 2^(exponent - 25): 0x3C00 has exponent 15 and gives 1024 / 1024 = 1.
        const double size = std::ldexp(1024 + (halves[i] & 1023), (halves[i] >> 10 & 31) - 25);
        wrong += floats[i] != (halves[i] >> 15 ? -size : size);
    }
    CHECK(wrong == 0);
    const F32 special = converted<float>(pntSampleConvertHalfToF32, U16{0x8000, 0x7C00});
    // Negative zero equals 0, so only signbit can tell that the sign survived.
    CHECK((special[0] == 0 && std::signbit(special[0])));
    // The pattern for infinity is read as an ordinary exponent of 31: 1024 * 2^6 = 65536.
    CHECK(special[1] == 65536.0f);
}

TEST_CASE("alpha samples convert by their own rules") {
    const F32 floats{-1, 0, 0.5f, 1, 2, kNan};
    // Alpha rounds to nearest, 127.5 to 128, while NaN becomes 0.
    CHECK(extracted<uint8_t>(pntAlphaExtractF32To8, floats) == U8{0, 0, 128, 255, 255, 0});
    CHECK(extracted<uint16_t>(pntAlphaExtractF32To16, floats) == U16{0, 0, 32768, 65535, 65535, 0});
    const U16 halves{0x3C00, 0x3800, 0x8000, 0xBC00, 0x7C00, 0x0001};
    // The last half, the smallest subnormal, gives 2, as if it had a leading 1: 1025 * 2^-25 *
    // 65535 is 2.002.
    CHECK(extracted<uint16_t>(pntAlphaExtractHalfTo16, halves) ==
          U16{65535, 32768, 0, 0, 65535, 2});
    CHECK(extracted<uint8_t>(pntAlphaExtractHalfTo8, halves) == U8{255, 128, 0, 0, 255, 0});
    const I16 fix13{8192, 8191, 8190, 4096, -1};
    // Full alpha is reached at 8191, not 8192, so 4096 gives 4096 * 65535 / 8191 = 32771.5,
    // rounded to 32772.
    CHECK(extracted<uint16_t>(pntAlphaExtractFix13To16, fix13) ==
          U16{65535, 65535, 65527, 32772, 0});
    CHECK(extracted<uint8_t>(pntAlphaExtractFix13To8, fix13) == U8{255, 255, 255, 128, 0});
    const I32 fix24{0x1000000, 0xFFFFFF, 0x800000, -1};
    CHECK(extracted<uint16_t>(pntAlphaExtractFix24To16, fix24) == U16{65535, 65535, 32768, 0});
    CHECK(extracted<uint8_t>(pntAlphaExtractFix24To8, fix24) == U8{255, 255, 128, 0});
    CHECK(extracted<uint16_t>(pntAlphaExtract8To16, U8{0x12, 255}) == U16{0x1212, 65535});
    CHECK(extracted<uint8_t>(pntAlphaExtract16To8, U16{0x1234}) == U8{0x12});
}

TEST_CASE("1-bit alpha fills whole bytes of each row") {
    const F32 floats{1, 0, -1, 0.1f, kNan, 0, 0, 1, 0, 1, /**/ 0, 0, 0, 0, 0, 0, 0, 0, 1, 0};
    U8 bits(6, 0xAA);
    pntAlphaExtractF32To1(1, floats.data(), 40, {10, 2}, bits.data(), 3);
    // Whatever is not zero or below sets its bit, first pixel on top, so NaN counts as set here: 1
    // 0 0 1 1 0 0 1 is 0x99. Ten pixels take two bytes with the spare bits cleared; the third byte
    // of the stride keeps 0xAA.
    CHECK(bits == U8{0x99, 0x40, 0xAA, 0x00, 0x80, 0xAA});

    const uint16_t halves[] = {0x3C00, 0x8000, 0xBC00, 0x0001};
    pntAlphaExtractHalfTo1(1, halves, 0, {4, 1}, bits.data(), 0);
    CHECK(bits[0] == 0x90);
    const int32_t fix24[] = {1, 0, -1, 5};
    pntAlphaExtractFix24To1(1, fix24, 0, {4, 1}, bits.data(), 0);
    CHECK(bits[0] == 0x90);
}

TEST_CASE("shared exponents spread over three samples") {
    // A sample is m / 256 * 2^(e - 128): 128 with exponent 129 is 1. The second pixel would reach
    // 1600 and is limited to 1, and exponent 0 makes all three samples 0.
    const uint8_t pixels[] = {128, 64, 0, 129, 200, 0, 0, 139, 255, 255, 255, 0, 255, 128, 1, 128};
    F32 floats(12);
    pntSampleConvertRgbeToF32(pixels, 8, {2, 2}, floats.data(), 24);
    CHECK(floats == F32{1, 0.5f, 0, 1, 0, 0, 0, 0, 0, 255 / 256.0f, 0.5f, 1 / 256.0f});
    U16 samples(12);
    pntSampleConvertRgbeToSc16(pixels, 8, {2, 2}, samples.data(), 12);
    // The path to Sc16 is not exact: 0.5 is expected as 8208, where 0.5 * 8192 + 4096 is 8192.
    CHECK(samples ==
          U16{12288, 8208, 4096, 12288, 4096, 4096, 4096, 4096, 4096, 12287, 8208, 4128});
}

TEST_CASE("conversion skips the samples behind the wanted ones") {
    const int16_t pixels[] = {0, 1, 2, 99, 3, 4, 5, 99, /**/ 6, 7, 8, 99, 9, 10, 11, 99};
    U16 samples(14, 1);
    // The target stride of 14 bytes is seven samples for six written, so the seventh keeps its 1.
    pntSampleConvertFix13ToSc16(3, 64, pixels, 16, {2, 2}, samples.data(), 14);
    CHECK(samples ==
          U16{4096, 4097, 4098, 4099, 4100, 4101, 1, 4102, 4103, 4104, 4105, 4106, 4107, 1});
    pntSampleConvertFix13ToSc16(3, 64, pixels, 16, {-1, 2}, samples.data(), 14);
    pntSampleConvertFix13ToSc16(4, 64, pixels, 16, {-1, 2}, samples.data(), 14);
    CHECK(samples[0] == 4096);
}

TEST_CASE("colour and alpha are separated, in either order") {
    const uint8_t pixels[] = {10, 20, 30, 40, 50, 60, 70, 0};
    U8 colour(6), alpha(2);
    pntSplitAlpha8(pixels, 8, {2, 1}, colour.data(), 0, alpha.data(), 0);
    CHECK(colour == U8{10, 20, 30, 50, 60, 70});
    CHECK(alpha == U8{40, 0});
    pntSplitAlpha8Rev(pixels, 8, {2, 1}, colour.data(), 0, alpha.data(), 0);
    CHECK(colour == U8{30, 20, 10, 70, 60, 50});
    // The last two arguments choose reversed colour and 1-bit alpha. Alphas 40 and 0 pack into the
    // bits 1 and 0, hence 0x80.
    pntSplitAlpha8N(4, pixels, 8, {2, 1}, colour.data(), 0, alpha.data(), 0, false, true);
    CHECK(colour == U8{10, 20, 30, 50, 60, 70});
    CHECK(alpha == U8{0x80, 0});
    U16 wide(6), wideAlpha(2);
    pntSplitAlpha8To16N(4, pixels, 8, {2, 1}, wide.data(), 0, wideAlpha.data(), 0, true);
    CHECK(wide == U16{30 * 257, 20 * 257, 10 * 257, 70 * 257, 60 * 257, 50 * 257});
    CHECK(wideAlpha == U16{40 * 257, 0});

    const float floats[] = {1.5f, 0.999f, -0.2f, 1};
    pntSplitAlphaF32To8(4, floats, 0, {1, 1}, colour.data(), 0, alpha.data(), 0);
    // Colour is cut where alpha is rounded: 0.999 * 255 = 254.7 gives 254.
    CHECK(colour == U8{255, 254, 0, 50, 60, 70});
    CHECK(alpha[0] == 255);
    pntSplitAlphaF32To16Rev(4, floats, 0, {1, 1}, wide.data(), 0, wideAlpha.data(), 0);
    CHECK(U16(wide.begin(), wide.begin() + 3) == U16{0, 65469, 65535});
    pntSplitAlphaF32ToSc16(floats, 0, {1, 1}, wide.data(), 0, wideAlpha.data(), 0);
    // Sc16 keeps colour outside 0 to 1, so 1.5 becomes 16384, but alpha stays a plain 16-bit value
    // with 65535 as full.
    CHECK(U16(wide.begin(), wide.begin() + 3) == U16{16384, 12280, 2459});
    CHECK(wideAlpha[0] == 65535);
}
