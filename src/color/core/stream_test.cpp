/*
 * Checks the streams mostly at their borders: the last byte, positions past the end, windows
 * inside a parent and data cut short in the middle of a value. Small arrays whose bytes equal
 * their index show which position was really read or written. Most cases go on with one stream
 * from check to check, so the order of the lines matters. The file case needs BUILD_DIR to be a
 * directory that it can write to.
 */
#include "color/core/stream.h"

#include <doctest/doctest.h>

#include <cstdio>
#include <cstring>

#include "color/core/object.h"

// Two digits for each byte, with a leading zero where needed; the third char of the buffer holds
// the terminator.
static std::string hex(const CmmDigest& digest) {
    std::string text;
    char byte[3];
    for (const uint8_t b : digest) {
        std::snprintf(byte, sizeof byte, "%02x", b);
        text += byte;
    }
    return text;
}

TEST_CASE("statuses map to result numbers") {
    CHECK(CmmResultFromError(CMM_OK) == 0);
    CHECK(CmmResultFromError(CMM_UNSUPPORTED) == 1);
    CHECK(CmmResultFromError(CMM_OUT_OF_MEMORY) == 2);
    CHECK(CmmResultFromError(CMM_OPEN_FAILED) == 3);
    CHECK(CmmResultFromError(CMM_FILE_CREATED) == 4);
    CHECK(CmmResultFromError(CMM_READ_FAILED) == 6);
    CHECK(CmmResultFromError(CMM_NOT_A_PROFILE) == 7);
    CHECK(CmmResultFromError(CMM_TAG_TOO_SMALL) == 9);
    // A status that the mapping does not know gives 9 as well.
    CHECK(CmmResultFromError(CmmStatus(0x12345678)) == 9);
}

TEST_CASE("a memory stream ends with its memory, wherever it was moved") {
    uint8_t bytes[8] = {0, 1, 2, 3, 4, 5, 6, 7};
    CmmMemStream stream{std::span<uint8_t>(bytes)};
    uint8_t to[8] = {};
    REQUIRE(stream.seek(4, CmmSeek::End) == CMM_OK);
    CHECK(stream.tell() == 4);
    // Asks for 8 with 4 left: the read is cut short, and to[3] is the last byte of the array.
    CHECK(stream.read(to, 8) == 4);
    CHECK(to[3] == 7);
    CHECK(stream.atEnd());
    CHECK(stream.read(to, 1) == 0);
    CHECK(stream.readAll(to, 1) == CMM_READ_FAILED);
    // Nothing asked for is nothing missing, even at the end.
    CHECK(stream.readAll(to, 0) == CMM_OK);

    // A position just below 2^32 must not come round to the start.
    REQUIRE(stream.seek(0xFFFFFFFE, CmmSeek::Start) == CMM_OK);
    CHECK(stream.read(to, 4) == 0);
    CHECK(stream.atEnd());
    CHECK(stream.seek(-1, CmmSeek::Start) == CMM_INVALID);

    // Two bytes are left from here. Three do not fit, so nothing is written and the position stays
    // at 6, where the next write of two just fits.
    REQUIRE(stream.seek(6, CmmSeek::Start) == CMM_OK);
    CHECK(stream.write("abc", 3) == 0);
    CHECK(bytes[6] == 6);
    CHECK(stream.writeAll("ab", 2) == CMM_OK);
    CHECK(bytes[7] == 'b');

    // The const span selects the read-only constructor, although the array itself could be
    // written.
    CmmMemStream constant{std::span<const uint8_t>(bytes)};
    CHECK(constant.write("a", 1) == 0);
}

TEST_CASE("a range stream stays within its window") {
    uint8_t bytes[10] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
    CmmMemStream parent{std::span<uint8_t>(bytes)};
    CmmRangeStream range(parent, 2, 5);
    uint8_t to[10] = {};
    // The window covers bytes 2 to 6 of the parent, so the fifth byte read is a 6.
    CHECK(range.read(to, 10) == 5);
    CHECK(to[4] == 6);
    REQUIRE(range.seek(100, CmmSeek::Start) == CMM_OK);
    CHECK(range.tell() == 5);
    REQUIRE(range.seek(2, CmmSeek::End) == CMM_OK);
    // Position 3 of the window is byte 5 of the parent. The window cuts the write to the two bytes
    // left before the parent sees it, so "x" and "y" go to bytes 5 and 6 and byte 7 stays.
    CHECK(range.write("xyz", 3) == 2);
    CHECK(bytes[6] == 'y');
    CHECK(bytes[7] == 7);
}

TEST_CASE("digests follow RFC 1321 and can be taken on the way") {
    CmmMd5Stream stream;
    CHECK(hex(stream.digest()) == "d41d8cd98f00b204e9800998ecf8427e");
    stream.write("abc", 3);
    CHECK(hex(stream.digest()) == "900150983cd24fb0d6963f7d28e17f72");
    // Asked twice, to show that taking a digest does not change the stream.
    CHECK(hex(stream.digest()) == "900150983cd24fb0d6963f7d28e17f72");
    CmmMd5Stream digits;
    // 80 bytes in tens: the seventh write crosses the block border at 64, with 4 bytes before it
    // and 6 after.
    for (int i = 0; i < 8; i++)
        digits.write("1234567890", 10);
    CHECK(hex(digits.digest()) == "57edf4a22be3c955ac49da2e2107b67a");
    // 56 bytes are the first length that needs a second block for its padding.
    CmmMd5Stream edge;
    edge.write("12345678901234567890123456789012345678901234567890123456", 56);
    CHECK(hex(edge.digest()) == "49f193adce178490e34d1b3a4ec0064c");
}

TEST_CASE("values are big-endian, and those that are not there stay untouched") {
    const uint8_t bytes[] = {1, 2, 3, 4, 5, 6, 7};
    CmmMemStream stream{std::span<const uint8_t>(bytes)};
    uint32_t words[2] = {0, 99};
    // Seven bytes hold one word and three bytes of the next, so the 99 has to survive.
    CHECK(CmmStreamReadValues(stream, words, CMM_VALUE_WORD, 2) == CMM_READ_FAILED);
    CHECK(words[0] == 0x01020304);
    CHECK(words[1] == 99);
    REQUIRE(stream.seek(0, CmmSeek::Start) == CMM_OK);
    // Skips two values of two bytes; the next one is made of the bytes 5 and 6.
    REQUIRE(CmmStreamReadValues(stream, nullptr, CMM_VALUE_U16, 2) == CMM_OK);
    uint16_t half;
    REQUIRE(CmmStreamReadValues(stream, &half, CMM_VALUE_U16, 1) == CMM_OK);
    CHECK(half == 0x0506);

    // 10000 bytes take three chunks of at most 4096, so the pointers have to move on correctly
    // between them.
    std::vector<uint16_t> many(5000), back(5000);
    for (size_t i = 0; i < many.size(); i++)
        many[i] = uint16_t(i * 13);
    CmmMemStream large(10000);
    REQUIRE(CmmStreamWriteValues(large, many.data(), CMM_VALUE_U16, many.size()) == CMM_OK);
    // The second value is 13, stored as 0 and 13 in bytes 2 and 3.
    CHECK(large.bytes()[3] == 13);
    REQUIRE(large.seek(0, CmmSeek::Start) == CMM_OK);
    REQUIRE(CmmStreamReadValues(large, back.data(), CMM_VALUE_U16, back.size()) == CMM_OK);
    CHECK(back == many);
    // The reads have left the stream at its end, with no room for four more bytes.
    CHECK(CmmWriteU32(large, 1) == CMM_WRITE_FAILED);
}

TEST_CASE("a source is as long as its data, or as its profile says when that is less") {
    std::vector<uint8_t> data(200);
    // Writes a big-endian length at 0 and the signature at 36, and returns how many bytes the
    // opened stream yields.
    const auto length = [&](uint32_t declared, const char* magic) {
        for (int i = 0; i < 4; i++)
            data[i] = uint8_t(declared >> (24 - 8 * i));
        std::memcpy(&data[36], magic, 4);
        std::unique_ptr<CmmStream> stream;
        REQUIRE(CmmSourceStreamOpen(stream, {data, {}}) == CMM_OK);
        std::vector<uint8_t> to(1000);
        return stream->read(to.data(), to.size());
    };
    CHECK(length(150, "acsp") == 150);
    // A declared length beyond the data is cut to the 200 bytes that exist.
    CHECK(length(1u << 30, "acsp") == 200);
    CHECK(length(0x3C3F786D, "text") == 200);  // "<?xm"

    std::unique_ptr<CmmStream> stream;
    CHECK(CmmSourceStreamOpen(stream, {}) == CMM_INVALID);
    CHECK(CmmSourceStreamOpen(stream, {{}, "/nowhere/at/all"}) == CMM_OPEN_FAILED);
}

TEST_CASE("files are read, written and created") {
    const std::string path = std::string(BUILD_DIR) + "/color_stream_test.tmp";
    // A file left by an earlier run would make the update below answer CMM_OK.
    std::remove(path.c_str());
    CmmFileStream file;
    CHECK(file.open(path, CmmFileMode::Read) == CMM_OPEN_FAILED);
    CHECK(file.open(path, CmmFileMode(9)) == CMM_OPEN_FAILED);
    CHECK(file.open(path, CmmFileMode::Update) == CMM_FILE_CREATED);
    CHECK(CmmWriteU32(file, 0x01020304) == CMM_OK);
    // Opening again closes the file first, which writes out the four bytes; now that it exists,
    // the update does not create it.
    CHECK(file.open(path, CmmFileMode::Update) == CMM_OK);
    REQUIRE(file.seek(2, CmmSeek::End) == CMM_OK);
    CHECK(file.tell() == 2);
    CHECK(!file.atEnd());
    uint8_t to[4];
    // The bytes 3 and 4 are left of the four.
    CHECK(file.read(to, 4) == 2);
    CHECK(to[1] == 4);
    CHECK(file.atEnd());
    file.close();
    std::remove(path.c_str());
}
