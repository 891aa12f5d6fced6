/*
 * Checks JPEG reading from outside, through images opened from bytes in memory. Ordinary files
 * come from cjpeg and are compared with what djpeg makes of them; CMYK files are written here with
 * libjpeg, as their pixels must be known. For the header test, markers are built as strings and
 * spliced into one plain file, so that a case differs from the next in its markers or a few bytes.
 */
#include "resource_parts/test_images.h"

#include <jpeglib.h>

#include <cstring>

namespace {

// `code` is the byte behind 0xFF; `data` leaves out the length, which withMarkers puts before it.
struct Marker {
    int code;
    std::string data;
};

// Four channels at high quality, which no tool writes.
std::string makeCmyk(const Pixmap& map, J_COLOR_SPACE space, bool adobe) {
    jpeg_compress_struct codec;
    jpeg_error_mgr errors;
    codec.err = jpeg_std_error(&errors);
    jpeg_create_compress(&codec);
    unsigned char* data = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&codec, &data, &size);
    codec.image_width = map.width;
    codec.image_height = map.height;
    codec.input_components = 4;
    codec.in_color_space = JCS_CMYK;
    jpeg_set_defaults(&codec);
    jpeg_set_colorspace(&codec, space);
    jpeg_set_quality(&codec, 100, TRUE);
    // Must follow jpeg_set_colorspace, which turns the Adobe marker on for both four-channel
    // spaces.
    codec.write_Adobe_marker = adobe;
    jpeg_start_compress(&codec, TRUE);
    std::vector<JSAMPLE> row(map.width * 4);
    for (uint32_t y = 0; y < map.height; ++y) {
        // The map's samples are wider than a JSAMPLE, so each row is narrowed into a buffer first.
        std::copy_n(&map.samples[y * row.size()], row.size(), row.begin());
        JSAMPROW rows[] = {row.data()};
        jpeg_write_scanlines(&codec, rows, 1);
    }
    jpeg_finish_compress(&codec);
    jpeg_destroy_compress(&codec);
    // libjpeg allocated the buffer with malloc, and `data` and `size` are final only after
    // jpeg_finish_compress. The caller has to free it.
    const std::string bytes(reinterpret_cast<char*>(data), size);
    free(data);
    return bytes;
}

// Markers right behind the file's beginning.
std::string withMarkers(std::string jpeg, const std::vector<Marker>& markers) {
    size_t at = 2;
    for (const Marker& marker : markers) {
        // A marker's length counts its own two bytes but not the two of the code: 16 bytes of data
        // give 18, and `at` moves on by 20, which keeps the markers in the order given.
        const size_t size = marker.data.size() + 2;
        const std::string bytes = {'\xFF', char(marker.code), char(size >> 8), char(size)};
        jpeg.insert(at, bytes + marker.data);
        at += size + 2;
    }
    return jpeg;
}

// The explicit length 12 keeps the NUL, at which a plain literal would end.
std::string profilePiece(int number, int total, const std::string& bytes) {
    return std::string("ICC_PROFILE\0", 12) + char(number) + char(total) + bytes;
}

std::string littleEndian(uint64_t value, int bytes) {
    std::string text;
    for (; bytes--; value >>= 8)
        text += char(value);
    return text;
}

std::string exifEntry(int tag, int type, uint32_t value) {
    return littleEndian(tag, 2) + littleEndian(type, 2) + littleEndian(1, 4) +
           littleEndian(value, 4);
}

// Offsets count from "II", behind the six bytes of "Exif": the directory's offset is at 4, the one
// fraction at 8 (over) and 12 (under), the count at 16, the entries from 18. Hence entries with
// value 8 lead to the fraction.
std::string exif(const std::vector<std::string>& entries, uint32_t over, uint32_t under) {
    std::string text = std::string("Exif\0\0II\x2A\0", 10) + littleEndian(16, 4) +
                       littleEndian(over | uint64_t{under} << 32, 8) +
                       littleEndian(entries.size(), 2);
    for (const std::string& entry : entries)
        text += entry;
    return text;
}

}  // namespace

TEST_CASE("JPEG images decode as djpeg does") {
    struct Case {
        const char* options;
        uint32_t channels;
    };
    constexpr Case cases[] = {
        {"-quality 90", 1},
        {"-quality 85", 3},
        {"-quality 95 -sample 1x1 -restart 1", 3},
        {"-quality 85 -sample 2x1", 3},
        {"-quality 80 -progressive", 3},
        {"-quality 80 -scans scans", 3},
        {"-quality 80 -arithmetic", 3},
    };
    TestFolder folder;
    TestImages images;
    folder.write("scans", "0;\n1;\n2;\n");  // a channel after the other
    for (const Case& c : cases) {
        INFO(std::string(c.options));
        // Neither 203 nor 99 is a multiple of 8, so blocks at the right and lower edges are partly
        // filled.
        folder.write("in.pnm", writePixmap(testPixmap(203, 99, c.channels, 255)));
        // The comparison is exact, so djpeg needs the fast DCT and plain upsampling that the
        // reader sets.
        REQUIRE(folder.run("cjpeg " + std::string(c.options) +
                           " in.pnm > a.jpg && djpeg -dct fast -nosmooth -pnm a.jpg > a.pnm"));
        const auto image = images.open(opcKindJpeg, folder.read("a.jpg"));
        CHECK(colorsOf(*image) == readPixmap(folder.read("a.pnm")));
        CHECK_FALSE(image->isAlpha());
        checkRectangles(*image);
        // Damage shows where the decoder notices it; what is missing always does.
        const std::string data = folder.read("a.jpg");
        checkDamage(opcKindJpeg, data, 60, data.size() / 3);
        // With arithmetic coding only the end marker proves the data complete, so without it
        // decoding fails.
        if (std::strstr(c.options, "arithmetic"))
            continue;
        // But for the end marker, which some files lack, and the last blocks, which are damage.
        TestLog log;
        decodeWhole(*images.open(opcKindJpeg, data.substr(0, data.size() - 2)));
        CHECK(log.text() == "");
        decodeWhole(*images.open(opcKindJpeg, data.substr(0, data.size() - 4)));
        CHECK(log.text().find("JPEG data is damaged") != std::string::npos);
    }
}

TEST_CASE("CMYK JPEG images: those with an Adobe marker are inverted") {
    TestImages images;
    Pixmap map = testPixmap(64, 48, 4, 255);
    // Each row is the same ramp: pixel 10 has 20 in its first channel and 80 in its fourth.
    for (size_t i = 0; i < map.samples.size(); ++i)  // no noise, so that little is lost
        map.samples[i] = static_cast<uint16_t>(i / 4 % 64 * 2 + i % 4 * 20);
    // YCCK without the marker is left out, as libjpeg takes four unmarked channels for CMYK.
    for (const auto& [space, adobe] :
         {std::pair(JCS_YCCK, true), std::pair(JCS_CMYK, true), std::pair(JCS_CMYK, false)}) {
        const auto image = images.open(opcKindJpeg, makeCmyk(map, space, adobe));
        const Decoded decoded = decodeWhole(*image);
        REQUIRE(image->info());
        CHECK(image->info()->format == xpsPixelFormat{xpsPixelCmyk, 4, 32, 8, 0});
        int worst = 0;
        for (uint32_t i = 0; i < map.samples.size(); ++i) {
            // A row has 64 * 4 = 256 samples, while the decoded stride may be longer: sample 300
            // is byte 44 of row 1.
            const int value = decoded.pixels[i / 256 * decoded.stride + i % 256];
            worst = std::max(worst, std::abs((adobe ? 255 - value : value) - map.samples[i]));
        }
        CHECK(worst < 8);
        checkRectangles(*image, 10);
    }
}

TEST_CASE("JPEG headers: resolution and colour profile") {
    TestFolder folder;
    TestImages images;
    folder.write("in.pnm", writePixmap(testPixmap(20, 10, 1, 255)));
    REQUIRE(folder.run("cjpeg in.pnm > a.jpg"));
    const std::string plain = folder.read("a.jpg");
    const auto resolution = [&](const std::string& jpeg) {
        float x = 0, y = 0;
        CHECK(images.open(opcKindJpeg, jpeg)->resolution(x, y));
        return std::pair(x, y);
    };
    // The JFIF marker of cjpeg states the unit at 13, the densities behind it.
    const auto density = [&](int unit, int x, int y) {
        // Densities are big-endian 16-bit numbers; only their low bytes are set here, which
        // suffices up to 255.
        std::string jpeg = plain;
        jpeg[13] = char(unit);
        jpeg[15] = char(x);
        jpeg[17] = char(y);
        return resolution(jpeg);
    };
    // Unit 0 gives just an aspect ratio, so the default of 96 stays.
    CHECK(density(0, 118, 118) == std::pair(96.0f, 96.0f));
    CHECK(density(1, 118, 72) == std::pair(118.0f, 72.0f));
    // Unit 2 is dots per centimetre: 118 * 2.54 = 299.72.
    CHECK(density(2, 118, 118).first == doctest::Approx(299.72));

    const std::string x = exifEntry(282, 5, 8), y = exifEntry(283, 5, 8), cm = exifEntry(296, 3, 3);
    const auto withExif = [&](const std::vector<std::string>& entries, uint32_t under) {
        return resolution(withMarkers(plain, {{0xE1, exif(entries, 300, under)}}));
    };
    CHECK(withExif({x, y}, 1) == std::pair(300.0f, 300.0f));
    CHECK(withExif({x, y, cm}, 1) == std::pair(762.0f, 762.0f));
    // The unit scales only what was read before it; coming first, it multiplies zeros.
    CHECK(withExif({cm, x, y}, 1) == std::pair(300.0f, 300.0f));
    CHECK(withExif({x, y}, 0) == std::pair(96.0f, 96.0f));
    // Only fractions count, of either type; a number would lead to one here, too.
    CHECK(withExif({exifEntry(282, 4, 8), exifEntry(283, 10, 8)}, 1) == std::pair(96.0f, 300.0f));
    // The first entry points outside the block, which reads as 0; the second is a byte short of 12
    // and ends the loop.
    CHECK(withExif({exifEntry(282, 5, 0xFFFFFFF0), std::string(11, '\x1A')}, 1) ==
          std::pair(96.0f, 96.0f));

    const auto profile = [&](const std::vector<Marker>& pieces) {
        return profileOf(*images.open(opcKindJpeg, withMarkers(plain, pieces)));
    };
    // `small` lacks the byte for the total, so it is skipped rather than counted as a second piece
    // 1.
    const Marker first{0xE2, profilePiece(1, 3, "ab")}, second{0xE2, profilePiece(2, 3, "cd")},
        third{0xE2, profilePiece(3, 3, "ef")}, small{0xE2, std::string("ICC_PROFILE\0\1", 13)};
    // Pieces are joined by number, whatever their order in the file. A gap or a differing total,
    // as below, drops the whole profile.
    CHECK(profile({second, first, small, third}) == "abcdef");
    CHECK(profile({first, third}) == "none");
    CHECK(profile({first, second, {0xE2, profilePiece(3, 4, "ef")}}) == "none");
    CHECK(profile({}) == "none");
}
