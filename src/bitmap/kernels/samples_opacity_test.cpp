/*
 * Checks the kernels that scale samples by an opacity, multiply colour by alpha, divide it out
 * again and average a plane below a mask. The scaling and alpha kernels work in place, and later
 * calls in a case often start from what earlier ones left, so their order matters. Sc16 samples
 * have their zero at 4096, not at 0.
 */
#include "bitmap/kernels/samples_opacity.h"

#include <doctest/doctest.h>

#include <cstddef>
#include <vector>

#include "bitmap/kernels/arithmetic.h"

using U8 = std::vector<uint8_t>;
using U16 = std::vector<uint16_t>;

TEST_CASE("an opacity scales every sample of every row and nothing between them") {
    U8 bytes{255, 100, 0, 7, 255, 100, 0, 7};
    // Products are cut, not rounded: 255 * 0.5 is 127.5 and gives 127. One pixel of three samples
    // leaves the fourth byte of each 4-byte row, the 7, alone.
    pntOpacityScale8(1, 2, bytes.data(), 4, 0.5f, 3);
    CHECK(bytes == U8{127, 50, 0, 7, 127, 50, 0, 7});
    pntOpacityScale8(4, 2, bytes.data(), 4, 1.0f, 1);
    CHECK(bytes[0] == 127);
    U16 samples{0, 4096, 12288, 65535};
    // Distances from 4096 are scaled: 0 becomes 4096 - 2048 = 2048, and 65535 becomes 4096 +
    // 30719.5, cut to 34815.
    pntOpacityScaleSc16(4, 1, samples.data(), 0, 0.5f, 1);
    CHECK(samples == U16{2048, 4096, 8192, 34815});
    pntOpacityScaleSc16(4, 1, samples.data(), 0, 0.0f, 1);
    CHECK(samples == U16(4, 4096));
    samples = {65535, 2, 0, 1};
    pntOpacityScale16(1, 1, samples.data(), 0, 0.5f, 3);
    CHECK(samples == U16{32767, 1, 0, 1});
}

TEST_CASE("every product of two 8-bit samples is the rounded one") {
    U8 values, alphas;
    for (uint32_t i = 0; i < 65536; ++i) {
        values.push_back(static_cast<uint8_t>(i));
        alphas.push_back(static_cast<uint8_t>(i >> 8));
    }
    pntAlphaMultiply8(65536, 1, values.data(), 0, alphas.data(), 0, 1);
    int wrong = 0;
    for (uint32_t i = 0; i < 65536; ++i)
        wrong += values[i] != div255((i & 255) * (i >> 8));
    CHECK(wrong == 0);
}

TEST_CASE("colour times alpha, and back") {
    U8 bytes, alphas, expected;
    for (int alpha = 0; alpha < 256; ++alpha) {
        // Values stop at alpha so that the quotient fits 8 bits; alpha 0 leaves only the value 0,
        // for which 0 is expected.
        for (int value = 0; value <= alpha; value += 5) {
            alphas.push_back(static_cast<uint8_t>(alpha));
            for (int i = 0; i < 3; ++i) {
                bytes.push_back(static_cast<uint8_t>(value));
                expected.push_back(static_cast<uint8_t>(alpha ? value * 255 / alpha : 0));
            }
        }
    }
    const auto width = static_cast<uint32_t>(alphas.size());
    const U8 premultiplied = bytes;
    pntUnpremultiply24Plane(width, 1, bytes.data(), 0, alphas.data(), 0);
    CHECK(bytes == expected);
    // Rounding down on the way there loses at most one step on the way back.
    pntAlphaMultiply8x3(width, 1, bytes.data(), 0, alphas.data(), 0);
    int wrong = 0;
    // At alpha 200 the value 50 becomes 12750 / 200 = 63, and 63 * 200 / 255 = 49.4 comes back as
    // 49.
    for (size_t i = 0; i < bytes.size(); ++i) {
        wrong += bytes[i] > premultiplied[i] || bytes[i] + 1 < premultiplied[i];
    }
    CHECK(wrong == 0);

    U8 four{128, 64, 0, 128, 200, 100, 50, 200};
    pntUnpremultiply32Const(1, 2, four.data(), 4, 128);
    CHECK(U8(four.begin(), four.begin() + 4) == U8{255, 127, 0, 255});
    // A sample above alpha wraps instead of stopping at 255: 51000 / 128 is 398, whose low byte is
    // 142.
    CHECK(four[4] == static_cast<uint8_t>(200 * 255 / 128));
    pntUnpremultiply32Const(1, 1, four.data(), 4, 0);
    CHECK(U8(four.begin(), four.begin() + 4) == U8{0, 0, 0, 0});
}

TEST_CASE("samples with an offset are multiplied and divided about their zero") {
    const U16 alphas{32768, 65535, 0, 65535};
    U16 samples{12288, 0, 9, 65535};
    pntAlphaMultiplySc16(4, 1, samples.data(), 0, alphas.data(), 0, 1);
    CHECK(samples == U16{8192, 0, 4096, 65535});
    U16 pixels{8192, 4096, 2048, 65535, 0, 4096, 9, 9, 9};
    const U16 three{32768, 65535, 0};
    pntUnpremultiply48ScPlane(3, 1, pixels.data(), 0, three.data(), 0);
    // Quotients are cut towards 4096 from both sides: 2048 lies 2048 below it, which grows to
    // 4095.9, and 4096 - 4095 is 1. Alpha 0 gives 4096.
    CHECK(pixels == U16{12287, 4096, 1, 65535, 0, 4096, 4096, 4096, 4096});
    U16 plain{32768, 16384, 65535, 1};
    pntUnpremultiply16Plane(4, 1, plain.data(), 0, U16{32768, 32768, 65535, 0}.data(), 0);
    CHECK(plain == U16{65535, 32767, 65535, 0});
}

TEST_CASE("the average colour below a mask") {
    uint32_t results[2];
    float coverage;
    U8 bytes(64, 9);
    for (int i = 0; i < 16; i += 2)
        bytes[i] = 100, bytes[i + 1] = 50;
    const U8 mask{0xFF, 0x00, 0x00, 0x00};
    pntPlaneAverageMasked8(bytes.data(), 32, mask.data(), 2, 16, 2, results, 2, &coverage);
    CHECK((results[0] == 100 && results[1] == 50 && coverage == 0.25f));

    U16 samples(16, 9);
    for (int i = 0; i < 8; ++i)
        samples[i] = 100;
    pntPlaneAverageMasked16(samples.data(), 32, mask.data(), 2, 16, 1, results, 1, &coverage);
    // The eight selected samples are all 100, yet the 16-bit form returns 50, half their mean.
    CHECK((results[0] == 50 && coverage == 0.5f));
    // Stride 0 lets both rows read the zero bytes mask[1] and mask[2]; a stride of 2 would run
    // past the vector. With nothing selected, average and coverage are 0.
    pntPlaneAverageMasked8(bytes.data(), 32, &mask[1], 0, 16, 2, results, 2, &coverage);
    CHECK((results[0] == 0 && coverage == 0));
    pntPlaneAverageMasked8(bytes.data(), 32, mask.data(), 2, 0, 0, results, 2, &coverage);
    CHECK((results[0] == 0 && coverage == 0));
}
