/*
 * Writes two tiny images to memory streams, compares the bytes with the expected layout, and reads
 * them back. `interleaved` and `packed` supply one image of each kind, `stored` turns a buffer
 * into bytes and `load` turns bytes into a buffer. The last case changes single bytes of a good
 * stream and expects a particular status for each change.
 */
#include "color/core/stored_buffer.h"

#include <doctest/doctest.h>

#include <numeric>

namespace {

std::vector<uint8_t> stored(const CmmPixelBuffer& buffer) {
    CmmMemStream stream(1000);
    REQUIRE(CmmPixelBufferWrite(buffer, stream) == CMM_OK);
    // Only the part up to the write position belongs to the image.
    return {stream.bytes().begin(), stream.bytes().begin() + ptrdiff_t(stream.tell())};
}

CmmStatus load(CmmPixelBuffer& buffer, std::span<const uint8_t> bytes) {
    CmmMemStream stream(bytes);
    return CmmPixelBufferRead(buffer, stream);
}

// Two rows of one pixel: three 16-bit samples in reverse order, and padding between the rows.
CmmPixelBuffer interleaved() {
    // Static, so the samples outlive the buffer that is made from them. The second row ends right
    // after its pixel, with no padding in memory behind it.
    static const std::vector<uint16_t> kSamples = {0x0102, 0x0304, 0x0506, 0, 7, 8, 9};
    const uint32_t offsets[] = {4, 2, 0};
    CmmPixelBuffer buffer;
    REQUIRE(CmmPixelBufferCreate(buffer, {3, 1, 2, 2, 6, 8, offsets}, kSamples.data()) == CMM_OK);
    return buffer;
}

// Two rows of four pixels: 5, 6 and 5 bits in one plane, 2 bits in another.
CmmPixelBuffer packed() {
    // Four pixels of 16 bits fill 8 bytes, and four of 2 bits fill one.
    const uint32_t channels[] = {3, 1}, rowBytes[] = {8, 1};
    CmmPixelBuffer buffer;
    REQUIRE(CmmPlanarBufferCreate(buffer, channels, rowBytes, 4, 2) == CMM_OK);
    buffer.planes[0].bitOffsets = {0, 5, 11};
    buffer.planes[0].bitWidths = {5, 6, 5};
    // Two rows of 8 + 1 bytes make 18.
    std::iota(buffer.storage.get(), buffer.storage.get() + 18, uint8_t(100));
    return buffer;
}

}  // namespace

TEST_CASE("pixel buffers are stored big-endian behind blocks of 128 bytes, and come back") {
    const std::vector<uint8_t> plain = stored(interleaved()), planes = stored(packed());
    REQUIRE(plain.size() == 128 + 16);
    // The steps 3 and 4 and the offsets 2, 1, 0 count samples, though the buffer was made with 6,
    // 8 and 4, 2, 0 in bytes.
    const uint32_t header[] = {CmmSignature("KEL "), 0x104000, 3, 1, 2, 2, 3, 4, 0x02010000};
    for (size_t i = 0; i < std::size(header); i++)
        CHECK(CmmBigEndian32(&plain[4 * i]) == header[i]);
    CHECK(CmmBigEndian32(&plain[128]) == 0x01020304);
    REQUIRE(planes.size() == 3 * 128 + 18);
    // The plane count follows 32 bytes of words and 32 of offsets. In the first block, bits per
    // pixel stand at 8 and the widths 5, 6, 5 at 12 + 32 = 44.
    CHECK(CmmBigEndian32(&planes[64]) == 2);
    CHECK(CmmBigEndian32(&planes[128 + 8]) == 16);
    CHECK(CmmBigEndian32(&planes[128 + 44]) == 0x05060500);

    for (const CmmPixelBuffer& buffer : {interleaved(), packed()}) {
        CmmPixelBuffer read;
        REQUIRE(load(read, stored(buffer)) == CMM_OK);
        CHECK(CmmPixelBufferDigest(read) == CmmPixelBufferDigest(buffer));
        CHECK(stored(read) == stored(buffer));
    }
    CmmPixelBuffer lowEnd = packed();
    lowEnd.planes[1].bitWidths = {-2};
    CmmMemStream stream(1000);
    CHECK(CmmPixelBufferWrite(lowEnd, stream) == CMM_UNSUPPORTED);
}

TEST_CASE("stored pixel buffers are not taken at their word") {
    // `at` is the byte to change. Byte 16 is the top of the height, so 0xFF there claims over four
    // billion rows; byte 12 is the top of the width, which then no longer fits the row.
    const struct {
        bool planes;
        size_t at;
        uint8_t value;
        CmmStatus status;
    } kCases[] = {
        {false, 0, 'k', CMM_BAD_OBJECT},     {false, 6, 0x50, CMM_BAD_OBJECT},
        {false, 11, 33, CMM_INVALID},        {false, 16, 0xFF, CMM_READ_FAILED},
        {false, 28, 0xFF, CMM_READ_FAILED},  {false, 12, 0xFF, CMM_INVALID},
        {false, 32, 9, CMM_INVALID},         {true, 64, 0xFF, CMM_INVALID},
        {true, 32, 4, CMM_INVALID},          {true, 128 + 3, 40, CMM_INVALID},
        {true, 128 + 11, 24, CMM_INVALID},   {true, 128 + 14, 12, CMM_INVALID},
        {true, 128 + 4, 1, CMM_READ_FAILED},
    };
    for (const auto& c : kCases) {
        CAPTURE(&c - kCases);
        std::vector<uint8_t> bytes = stored(c.planes ? packed() : interleaved());
        bytes[c.at] = c.value;
        CmmPixelBuffer buffer;
        CHECK(load(buffer, bytes) == c.status);
        // The buffer must still be as it was made, with no channels.
        CHECK(buffer.channels == 0);
    }
}
