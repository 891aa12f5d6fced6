/*
 * Checks the pixel buffer by its results: derived layouts, channel order, owned and shared
 * storage, bit-packed rows and sample conversion. Layout cases run from a table whose failing rows
 * expect zeros, the state of a fresh buffer. Packed rows are filled from a byte pattern, unpacked,
 * packed again and compared with the pattern. Conversions to and from float go through two small
 * helpers that each convert a single value.
 */
#include "color/core/pixel_buffer.h"

#include <doctest/doctest.h>

#include <cmath>
#include <cstring>
#include <limits>

TEST_CASE("an image's layout follows from what the caller knows") {
    struct Case {
        uint32_t channels, sampleBytes, bytesPerPixel;
        CmmStatus status;
        uint32_t expectedBytes, expectedStep;
    };
    // Four bytes for 3 channels give 1 byte a sample; 8 for 4 give 2. The failures are no size at
    // all, samples of 3 and of 4 bytes, no channels, 4 channels in 3 bytes, and 7 bytes that are
    // not whole 2-byte samples.
    static const Case kCases[] = {
        {3, 0, 4, CMM_OK, 1, 4},      {4, 0, 8, CMM_OK, 2, 4},      {3, 1, 0, CMM_OK, 1, 3},
        {3, 2, 0, CMM_OK, 2, 3},      {3, 0, 0, CMM_INVALID, 0, 0}, {3, 3, 0, CMM_INVALID, 0, 0},
        {1, 0, 4, CMM_INVALID, 0, 0}, {0, 1, 0, CMM_INVALID, 0, 0}, {4, 1, 3, CMM_INVALID, 0, 0},
        {3, 2, 7, CMM_INVALID, 0, 0},
    };
    for (const Case& c : kCases) {
        CAPTURE(c.channels);
        CAPTURE(c.bytesPerPixel);
        CmmPixelBuffer buffer;
        CHECK(CmmPixelBufferCreate(buffer, {.channels = c.channels,
                                            .width = 10,
                                            .height = 2,
                                            .sampleBytes = c.sampleBytes,
                                            .bytesPerPixel = c.bytesPerPixel,
                                            .rowStride = 5}) == c.status);
        // A failed call must leave the fresh buffer alone, so its zeros are expected. The stride
        // of 5 is shorter than each valid row and is raised, hence a row step of width times pixel
        // step.
        CHECK(buffer.sampleBytes == c.expectedBytes);
        CHECK(buffer.pixelStep == c.expectedStep);
        CHECK(buffer.rowStep == 10 * c.expectedStep);
    }
    CmmPixelBuffer buffer;
    CHECK(CmmPixelBufferCreate(buffer, {.channels = 3, .width = 0, .sampleBytes = 1}) ==
          CMM_INVALID);
}

TEST_CASE("channel orders are told apart") {
    const auto flags = [](std::vector<uint32_t> offsets) {
        CmmPixelBuffer buffer;
        REQUIRE(CmmPixelBufferCreate(buffer, {.channels = 3,
                                              .width = 1,
                                              .height = 1,
                                              .sampleBytes = 1,
                                              .channelOffsets = offsets}) == CMM_OK);
        CHECK(buffer.channelOffsets[0] == int32_t(offsets[0]));
        // Drops the channel count and sample size, which share the flags.
        return buffer.flags & (CMM_LAYOUT_REVERSED | CMM_LAYOUT_OFFSETS);
    };
    CHECK(flags({0, 1, 2}) == 0);
    CHECK(flags({2, 1, 0}) == CMM_LAYOUT_REVERSED);
    CHECK(flags({1, 0, 2}) == CMM_LAYOUT_OFFSETS);
}

TEST_CASE("a buffer of its own takes no more rows than it has, and clones apart") {
    const uint8_t pixels[12] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    CmmPixelBuffer buffer;
    REQUIRE(CmmPixelBufferCreate(
                buffer,
                {.channels = 3, .width = 2, .height = 2, .sampleBytes = 1, .ownStorage = true},
                pixels) == CMM_OK);
    CHECK(buffer.data != pixels);
    CHECK(buffer.row(1)[5] == 12);
    CHECK(CmmPixelBufferSetData(buffer, 3, pixels) == CMM_INVALID);
    // pixels + 6 is the second row, so 7 becomes the first sample.
    CHECK(CmmPixelBufferSetData(buffer, 1, pixels + 6) == CMM_OK);
    CHECK(buffer.height == 1);
    CHECK(buffer.data[0] == 7);

    // The write of 99 must show in the plain copy and not in the clone.
    const CmmPixelBuffer shared = buffer, clone = CmmPixelBufferClone(buffer);
    buffer.data[0] = 99;
    CHECK(shared.data[0] == 99);
    CHECK(clone.data[0] == 7);
    // The pixels now differ, 7 against 99, yet the digest depends on the layout alone; a changed
    // height does alter it.
    CHECK(CmmPixelBufferDigest(clone) == CmmPixelBufferDigest(buffer));
    buffer.height = 2;
    CHECK(CmmPixelBufferDigest(clone) != CmmPixelBufferDigest(buffer));
}

TEST_CASE("packed rows unpack, and pack back without touching their neighbours") {
    struct Case {
        std::vector<uint32_t> channels, rowBytes;
        uint32_t width, sampleBytes;
    };
    // Bits; padded bits taken as 4; two pixels a byte; 24 bits a pixel over word ends; 16-bit
    // samples; planes of different depth.
    static const Case kCases[] = {{{1}, {3}, 19, 1}, {{1}, {5}, 8, 1},  {{4}, {2}, 4, 1},
                                  {{3}, {21}, 7, 1}, {{1}, {10}, 5, 2}, {{1, 1}, {2, 9}, 9, 1},
                                  {{5}, {20}, 5, 1}};
    for (const Case& c : kCases) {
        CAPTURE(c.width);
        CmmPixelBuffer buffer;
        REQUIRE(CmmPlanarBufferCreate(buffer, c.channels, c.rowBytes, c.width, 3) == CMM_OK);
        CHECK(buffer.sampleBytes == c.sampleBytes);
        size_t bytes = 0;
        for (const uint32_t row : c.rowBytes)
            bytes += row * 3;
        std::vector<uint8_t> image(bytes);
        // An odd factor keeps all bytes of an image distinct, as none has more than 256 of them,
        // so a misplaced byte shows.
        for (size_t i = 0; i < bytes; i++)
            image[i] = uint8_t(i * 151 + 77);
        REQUIRE(CmmPixelBufferSetData(buffer, 3, image.data()) == CMM_OK);
        // uint16_t gives room and alignment for either sample size.
        std::vector<uint16_t> row(size_t(buffer.rowStep));
        for (uint32_t y = 0; y < 3; y++) {
            CmmPixelUnpack(buffer, y, row.data());
            CmmPixelPack(buffer, y, row.data());
        }
        // Covers the padding too, which packing must leave as it was.
        CHECK(std::memcmp(buffer.storage.get(), image.data(), bytes) == 0);
        for (auto& sample : row)
            sample = 0xFFFF;
        // All ones in the middle row must fill its first byte and leave rows 0 and 2 of the first
        // plane alone.
        CmmPixelPack(buffer, 1, row.data());
        const uint32_t stride = c.rowBytes[0];
        CHECK(std::memcmp(buffer.storage.get(), image.data(), stride) == 0);
        CHECK(buffer.storage[stride] == 0xFF);
        CHECK(std::memcmp(buffer.storage.get() + 2 * stride, &image[2 * stride], stride) == 0);
    }
    CmmPixelBuffer buffer;
    // One byte for 8 pixels is 1 bit a pixel, too few for 4 channels; none gives a plane without
    // channels.
    const uint32_t counts[] = {4}, rows[] = {1}, none[] = {0};
    CHECK(CmmPlanarBufferCreate(buffer, counts, rows, 8, 1) == CMM_INVALID);
    CHECK(CmmPlanarBufferCreate(buffer, none, rows, 8, 1) == CMM_INVALID);
    CHECK(CmmPlanarBufferCreate(buffer, counts, rows, 0, 1) == CMM_INVALID);
}

TEST_CASE("fields fill a sample from its top, or are taken as they are") {
    CmmPixelBuffer buffer;
    const uint32_t counts[] = {2}, rows[] = {2};
    REQUIRE(CmmPlanarBufferCreate(buffer, counts, rows, 2, 1) == CMM_OK);
    const uint8_t image[] = {0x5A, 0xF1};
    REQUIRE(CmmPixelBufferSetData(buffer, 1, image) == CMM_OK);
    // CmmPlanarBufferCreate makes only positive widths, so the as-is field is set by hand. 0x5A
    // then unpacks to 0x50 and 0x0A, 0xF1 to 0xF0 and 0x01.
    buffer.planes[0].bitWidths[1] = -4;
    uint8_t row[4];
    CmmPixelUnpack(buffer, 0, row);
    CHECK(row[0] == 0x50);
    CHECK(row[1] == 0x0A);
    CHECK(row[2] == 0xF0);
    CHECK(row[3] == 0x01);
}

// To must match the type given, since the conversion writes through a void pointer and goes by the
// type alone.
template <class To>
static To fromFloat(CmmValueType type, float value, uint32_t bits = 0) {
    To to{};
    REQUIRE(CmmSamplesConvert(CmmFloatSamples(&value, 1, 1), {1, 1, type, bits, &to}) == CMM_OK);
    return to;
}

template <class From>
static float toFloat(CmmValueType type, From value, uint32_t bits = 0) {
    // Starts at -1 so that a result never written shows.
    float to = -1;
    REQUIRE(CmmSamplesConvert({1, 1, type, bits, &value}, CmmFloatSamples(&to, 1, 1)) == CMM_OK);
    return to;
}

TEST_CASE("samples convert, round and saturate") {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    CHECK(fromFloat<uint8_t>(CMM_VALUE_U8, 254.6f) == 255);
    CHECK(fromFloat<uint8_t>(CMM_VALUE_U8, 254.4f) == 254);
    CHECK(fromFloat<uint8_t>(CMM_VALUE_U8, -1) == 0);
    CHECK(fromFloat<uint8_t>(CMM_VALUE_U8, nan) == 0);
    CHECK(fromFloat<uint16_t>(CMM_VALUE_U16, 1e9f) == 65535);
    // 1 * 65535 / 255 = 257, and 257 converts back to 1 below.
    CHECK(fromFloat<uint16_t>(CMM_VALUE_U16, 1) == 257);
    CHECK(fromFloat<int8_t>(CMM_VALUE_S8, -300) == -127);
    CHECK(fromFloat<int16_t>(CMM_VALUE_S16, 255) == 32767);
    CHECK(fromFloat<uint32_t>(CMM_VALUE_U32, 255) == 0xFFFFFFFF);
    CHECK(fromFloat<uint32_t>(CMM_VALUE_U32, 1e30f) == 0xFFFFFFFF);
    CHECK(fromFloat<int32_t>(CMM_VALUE_FIXED, -1e30f, 16) == INT32_MIN);
    CHECK(fromFloat<int32_t>(CMM_VALUE_FIXED, 1e30f, 16) == INT32_MAX);

    CHECK(toFloat<uint8_t>(CMM_VALUE_U8, 255) == 255);
    CHECK(toFloat<uint16_t>(CMM_VALUE_U16, 257) == doctest::Approx(1));
    CHECK(toFloat<uint16_t>(CMM_VALUE_U16, 4095, 12) == 255);
    // -32768 * 255 / 65536 = -127.5.
    CHECK(toFloat<int32_t>(CMM_VALUE_S15F16, -0x8000) == -127.5f);

    uint16_t half = 0x1234;
    uint8_t byte = 0x56;
    uint32_t word = 0;
    // Results feed later steps: word becomes 0x12341234 by repeating the 16 bits, and its top byte
    // 0x12 is what the last narrowing keeps.
    CHECK(CmmSamplesConvert({1, 1, CMM_VALUE_U16, 0, &half}, {1, 1, CMM_VALUE_U32, 0, &word}) ==
          CMM_OK);
    CHECK(word == 0x12341234);
    CHECK(CmmSamplesConvert({1, 1, CMM_VALUE_U8, 0, &byte}, {1, 1, CMM_VALUE_U16, 0, &half}) ==
          CMM_OK);
    CHECK(half == 0x5656);
    CHECK(CmmSamplesConvert({1, 1, CMM_VALUE_U32, 0, &word}, {1, 1, CMM_VALUE_U8, 0, &byte}) ==
          CMM_OK);
    CHECK(byte == 0x12);
    CHECK(CmmSamplesConvert({1, 1, CMM_VALUE_WORD, 0, &word}, {1, 1, CMM_VALUE_U8, 0, &byte}) ==
          CMM_UNSUPPORTED);
}
