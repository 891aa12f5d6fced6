/*
 * Writes small bitmaps to the temporary folder, reads the files back and checks sizes, header
 * fields and single pixel bytes against fixed values; the transfer curve is called directly. The
 * bitmaps are a 1-bit mask, solid planes without allocated pixels and packed 3-bit pixels, the
 * last also written to a path that cannot be opened.
 */
#include "bitmap/bmp_file.h"

#include <doctest/doctest.h>

#include <cstring>
#include <string>

#include "bitmap/band.h"
#include "bitmap/test_formats.h"
#include "foundation/failure.h"
#include "foundation/file_streams.h"
#include "platform/file.h"

namespace {

struct Folder {
    std::u16string path;
    Folder() { REQUIRE(platformTemporaryFolder(path) == ERROR_SUCCESS); }

    std::string read(const char16_t* name) const {
        cmnFileStream file(path + name, cmnRead);
        uint64_t size = 0;
        file.getSize(&size);
        std::string content(static_cast<size_t>(size), '\0');
        CHECK(file.readAll(content.data(), size));
        return content;
    }
};

uint32_t number(const std::string& file, size_t at) {
    uint32_t value;
    // Offset 2 and others are not multiples of 4, so the bytes are copied instead of read through
    // a pointer.
    std::memcpy(&value, file.data() + at, 4);
    return value;
}

}  // namespace

TEST_CASE("Planes as bitmap files") {
    const Folder folder;
    const std::u16string name = folder.path + u"band-test.bmp";

    pntBitmapFeral mask(kMaskFormat, {0, 0, 33, 2});
    mask.alloc();
    mask.clearRect({0, 1, 2, 2});
    REQUIRE(mask.write(name));
    std::string file = folder.read(u"band-test.bmp");
    // Headers and two palette entries make 62 bytes; two rows of 33 bits, each filled up to 8
    // bytes, make 16.
    CHECK(file.size() == 62 + 16);
    CHECK(number(file, 2) == file.size());
    CHECK(number(file, 22) == static_cast<uint32_t>(-2));
    CHECK(number(file, 58) == 0xFFFFFF);
    CHECK(static_cast<uint8_t>(file[62 + 8]) == 0xC0);

    // Colour and alpha; a plane without pixels; red and blue change places.
    pntBitmapFeral colour(kRgbAlpha, {0, 0, 10, 2});
    const uint8_t value[24] = {1, 2, 3};
    colour.planes[0].setSolid(value);
    colour.planes[1].setBlack();
    REQUIRE(colour.write(name));
    file = folder.read(u"band-test.bmp");
    CHECK(file.size() == 54 + 64);
    // The second row starts 32 bytes in and its pixel 9 another 27 later; two fill bytes follow.
    CHECK(file.substr(54 + 32 + 27, 5) == std::string("\3\2\1\0\0", 5));
    file = folder.read(u"band-test.bmp.alpha.bmp");
    // Here 256 palette entries take 1024 bytes, and rows of 10 bytes are filled up to 12.
    CHECK(static_cast<uint8_t>(file[54 + 1024 + 12 + 9]) == 255);

    const pntFormat_t three = testFormat(7, {testPlane(3, 1, pntPlaneBlackOnes)});
    pntBitmapFeral packed(three, {0, 0, 3, 1});
    packed.alloc();
    packed.planes[0].data[0] = 0b10101100;  // 5, 3, ...
    packed.planes[0].data[1] = 0b10000000;  // 1
    REQUIRE(packed.write(name));
    file = folder.read(u"band-test.bmp");
    CHECK(file.substr(54 + 64, 2) == "\x53\x10");

    cmnErrorLog log;
    // Exactly one event is expected, so the callers of the failed open must not log it again.
    log.activate();
    CHECK_FALSE(packed.write(folder.path + u"no such folder\\x.bmp"));
    CHECK(log.count() == 1);
}

TEST_CASE("Linear samples get the transfer curve") {
    CHECK(pntScRgb16To8(4096) == 0);
    // This sample lies on the straight part of the curve; the others test its ends and the
    // clipping above.
    CHECK(pntScRgb16To8(4200) == 15);
    CHECK(pntScRgb16To8(12288) == 255);
    CHECK(pntScRgb16To8(65535) == 255);
}
