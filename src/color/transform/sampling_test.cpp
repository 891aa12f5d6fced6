/*
 * Each case fills a CmmTablePair from the pipeline that mix makes, sends pixel memory wrapped by
 * image through apply, and compares the result with arithmetic on the inputs. The calls keep one
 * order: CmmTablePairCreate sizes the tables, CmmTablePairFill samples the pipeline, and only then
 * may apply run. Float values are on the scale of 0 to 255, so a 16-bit sample is 257 times its
 * float value. Between them the cases cover accuracy, a restricted input domain, channel counts
 * that do not match, and planar memory.
 */
#include "color/transform/sampling.h"

#include <doctest/doctest.h>

#include <cmath>

namespace {

// Output o is the mean of inputs o and o + 1, counted round: three inputs a, b, c give (a+b)/2,
// (b+c)/2, (c+a)/2, and a single input is passed through. Being linear, it bends nowhere between
// the grid's nodes, so small tolerances can hold.
CmmStagePtr mix(uint32_t inputs, uint32_t outputs) {
    struct Parameters {
        uint32_t inputs, outputs;
    } parameters{inputs, outputs};
    // The lambda captures nothing, so the channel counts reach it only through the parameter
    // block.
    return CmmParamStageCreate(
        [](const float* in, float* out, const void* p) {
            const auto& [inputs, outputs] = *static_cast<const Parameters*>(p);
            for (uint32_t o = 0; o < outputs; o++)
                out[o] = (in[o % inputs] + in[(o + 1) % inputs]) / 2;
        },
        inputs, outputs, &parameters, sizeof parameters);
}

// The pixels stay the caller's: the tests read their own arrays after apply, so the memory must
// outlive the buffer. A layout that is refused ends the test case here.
CmmPixelBuffer image(void* data, uint32_t channels, uint32_t sampleBytes, uint32_t width,
                     uint32_t height) {
    CmmPixelBuffer buffer;
    REQUIRE(
        CmmPixelBufferCreate(
            buffer,
            {.channels = channels, .width = width, .height = height, .sampleBytes = sampleBytes},
            data) == CMM_OK);
    return buffer;
}

}  // namespace

TEST_CASE("the sampled tables give what the pipeline gives, at every depth") {
    for (const uint32_t inputs : {1u, 2u, 3u, 4u, 5u, 6u, 10u, 15u}) {
        for (const uint32_t outputs : {1u, 3u, 4u, 6u}) {
            CAPTURE(inputs);
            CAPTURE(outputs);
            const CmmStagePtr source = mix(inputs, outputs);
            CmmTablePair pair;
            // Nodes multiply with each input: even two points an axis make 2^15 = 32768 nodes for
            // 15 inputs. From 10 inputs on the test therefore asks for quality 1.
            REQUIRE(CmmTablePairCreate(pair, inputs, outputs, inputs < 10 ? 4 : 1) == CMM_OK);
            REQUIRE(CmmTablePairFill(pair, source) == CMM_OK);

            constexpr uint32_t kPixels = 500;
            std::vector<uint8_t> in8(kPixels * inputs), out8(kPixels * outputs);
            std::vector<uint16_t> in16(in8.size()), out16(out8.size()), mixed(out8.size());
            for (size_t i = 0; i < in8.size(); i++) {
                // The cast wraps modulo 256, which scatters the values but repeats them on every
                // run: 0, 38, 138, 44, 12 and so on.
                in8[i] = uint8_t(i * i * 31 + i * 7);
                // 257 maps 0 to 255 onto 0 to 65535 exactly, so both images hold the same colours;
                // 38 becomes 9766.
                in16[i] = uint16_t(in8[i] * 257);
            }
            const CmmPixelBuffer from8 = image(in8.data(), inputs, 1, kPixels, 1);
            const CmmPixelBuffer from16 = image(in16.data(), inputs, 2, kPixels, 1);
            REQUIRE(pair.apply(0, from8, image(out8.data(), outputs, 1, kPixels, 1)) == CMM_OK);
            REQUIRE(pair.apply(0, from16, image(out16.data(), outputs, 2, kPixels, 1)) == CMM_OK);
            // One side has 2-byte samples, so this takes the 16-bit table although the input is
            // 8-bit.
            REQUIRE(pair.apply(0, from8, image(mixed.data(), outputs, 2, kPixels, 1)) == CMM_OK);
            double worst8 = 0, worst16 = 0;
            for (uint32_t p = 0; p < kPixels; p++) {
                std::vector<float> in(in8.begin() + p * inputs, in8.begin() + (p + 1) * inputs);
                std::vector<float> out(outputs);
                source->eval(0, in, out);
                for (uint32_t o = 0; o < outputs; o++) {
                    const size_t i = p * outputs + o;
                    worst8 = std::max(worst8, std::abs(double(out8[i]) - out[o]));
                    worst16 = std::max(worst16, std::abs(out16[i] / 257.0 - out[o]));
                }
            }
            CHECK(worst8 <= 2.5);
            // A tenth of an 8-bit level is about 25 steps of the 16-bit code.
            CHECK(worst16 <= 0.1);
            // Exact equality: widening 8-bit input on the way in must give the same code as the
            // multiplication by 257 above.
            CHECK(mixed == out16);
        }
    }
}

TEST_CASE("a restricted range leaves the colours where they are") {
    const CmmInputRange range{{15.937743f, 15.937743f, 0}, {47.813229f, 47.813229f, 255}};
    CmmTablePair pair;
    REQUIRE(CmmTablePairCreate(pair, 3, 3, 4) == CMM_OK);
    REQUIRE(CmmTablePairFill(pair, mix(3, 3), &range) == CMM_OK);
    // In 16-bit code the bounds lie just under 4096 and 12288 (15.937743 x 257 and 47.813229 x
    // 257). The domain encloses them from 4095 to 12288, hence the span of 8193, which the 8-bit
    // table also counts in 16-bit code.
    CHECK(pair.table16.domain[0].low == 4095);
    CHECK(pair.table16.domain[0].high == 12288);
    CHECK(pair.table8.domain[0].span == 8193);
    // The second pixel lies outside the domain in its first two channels. They are clamped to
    // 12288 and 4095, so its first output is their mean, 8191, and not 30000.
    uint16_t in[] = {8192, 6000, 50000, 60000, 0, 0}, out[6];
    REQUIRE(pair.apply(0, image(in, 3, 2, 2, 1), image(out, 3, 2, 2, 1)) == CMM_OK);
    CHECK(std::abs(out[0] - (8192 + 6000) / 2) <= 3);
    CHECK(std::abs(out[1] - (6000 + 50000) / 2) <= 3);
    CHECK(std::abs(out[0 + 3] - (12288 + 4095) / 2) <= 3);

    CmmTablePair four;
    REQUIRE(CmmTablePairCreate(four, 4, 3, 4) == CMM_OK);
    REQUIRE(CmmTablePairFill(four, mix(4, 3), &range) == CMM_OK);
    // A range describes three channels at most; with four inputs it is ignored and the grid covers
    // everything.
    CHECK(four.table16.domain[0].whole());
    CHECK(four.digest() != pair.digest());
}

TEST_CASE("images with too few channels are refused untouched, more channels are welcome") {
    CmmTablePair pair;
    REQUIRE(CmmTablePairCreate(pair, 4, 4, 1) == CMM_OK);
    REQUIRE(CmmTablePairFill(pair, mix(4, 4)) == CMM_OK);
    uint8_t in[5] = {100, 100, 100, 100, 1}, out[5] = {9, 9, 9, 9, 9};
    CHECK(pair.apply(0, image(in, 3, 1, 1, 1), image(out, 4, 1, 1, 1)) == CMM_INVALID);
    CHECK(pair.apply(0, image(in, 4, 1, 1, 1), image(out, 3, 1, 1, 1)) == CMM_INVALID);
    CHECK(out[0] == 9);
    CHECK(pair.apply(0, image(in, 5, 1, 1, 1), image(out, 5, 1, 1, 1)) == CMM_OK);
    // The last output is the mean of the fourth and, counted round, the first input. The 1 in the
    // surplus fifth channel must not enter it, and the surplus output channel keeps its 9.
    CHECK(out[3] == 100);
    CHECK(out[4] == 9);
}

TEST_CASE("packed images give the same colours as interleaved ones") {
    constexpr uint32_t kWidth = 13, kHeight = 37;
    CmmTablePair pair;
    REQUIRE(CmmTablePairCreate(pair, 3, 3, 4) == CMM_OK);
    REQUIRE(CmmTablePairFill(pair, mix(3, 3)) == CMM_OK);
    // A plane for each channel, against three bytes a pixel.
    std::vector<uint8_t> planes(3 * kWidth * kHeight), pixels(planes.size()), out(planes.size());
    for (size_t i = 0; i < planes.size(); i++) {
        planes[i] = uint8_t(i * 73);
        // With 481 pixels, i / 481 is the plane and i % 481 the pixel: sample 500 is pixel 19 of
        // plane 1 and goes to byte 19 * 3 + 1 = 58.
        pixels[i % (kWidth * kHeight) * 3 + i / (kWidth * kHeight)] = planes[i];
    }
    const uint32_t counts[] = {1, 1, 1}, rows[] = {kWidth, kWidth, kWidth};
    CmmPixelBuffer source, destination;
    REQUIRE(CmmPlanarBufferCreate(source, counts, rows, kWidth, kHeight) == CMM_OK);
    REQUIRE(CmmPlanarBufferCreate(destination, counts, rows, kWidth, kHeight) == CMM_OK);
    REQUIRE(CmmPixelBufferSetData(source, kHeight, planes.data()) == CMM_OK);
    // The destination was given no memory by the test; its result is read from its own storage,
    // plane after plane.
    REQUIRE(pair.apply(0, source, destination) == CMM_OK);
    REQUIRE(pair.apply(0, image(pixels.data(), 3, 1, kWidth, kHeight),
                       image(out.data(), 3, 1, kWidth, kHeight)) == CMM_OK);
    size_t different = 0;
    for (size_t i = 0; i < planes.size(); i++)
        different +=
            destination.storage[i] != out[i % (kWidth * kHeight) * 3 + i / (kWidth * kHeight)];
    CHECK(different == 0);
}
