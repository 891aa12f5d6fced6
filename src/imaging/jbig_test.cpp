/*
 * Checks the JBIG encoder against three outside measures: a standard's known byte sequence for the
 * bare coder, an external decoder for whole images, and the result codes for calls made out of
 * order. picture() makes the pixels, encoded() drives one image through begin, bands, flushes and
 * end, and decoded() turns the bytes back into rows. encoded() takes the bytes out of the
 * TestEncoder it is given, so one encoder can serve several images in turn.
 */
#include <doctest/doctest.h>

#include <fstream>
#include <iterator>
#include <utility>

#include "imaging/jbig_coder.h"
#include "imaging/test_module.h"

namespace {

// Areas of noise, white and black, with stray dots and rows that repeat. The bits behind each row's
// last pixel are set.
TestImage picture(uint32_t width, uint32_t height) {
    TestImage image(width, height, 1);
    std::mt19937 random(width);
    for (uint32_t y = 0; y < height; ++y) {
        uint8_t* const row = image.row(y);
        for (uint32_t i = 0; i < image.stride; ++i) {
            const uint32_t area = (i / 13 + y / 9) % 4;
            row[i] = uint8_t(area == 0 ? random() : area == 2 ? 0xFF : 0);
            row[i] ^= uint8_t(random() % 23 == 0 ? 1 << random() % 8 : 0);
        }
        // The remainder is above 7 only from row 8 on, so there is a row above to copy.
        if (y % 11 > 7)
            std::copy_n(image.row(y - 1), image.stride, row);
        // Comes after the copy so that rows 20 to 26 stay white; encoded() passes null for bands
        // that lie within them.
        if (y >= 20 && y < 27)
            std::fill_n(row, image.stride, 0);
        // For width 61 the shift is 5 and 0x07 sets the three spare bits; for 640 it is 8 and
        // nothing changes.
        row[image.stride - 1] |= uint8_t(0xFF >> ((width - 1) % 8 + 1));
    }
    return image;
}

// The rows that the system's decoder makes of the bytes.
TestBytes decoded(const TestBytes& bytes, const ImxJBIGSize& size) {
    const std::string path = BUILD_DIR "/jbig_test";
    // The temporary stream closes at the end of this statement, so the file is complete before the
    // decoder starts.
    std::ofstream(path + ".jbg") << std::string(bytes.begin(), bytes.end());
    REQUIRE(std::system(("jbgtopbm '" + path + ".jbg' '" + path + ".pbm'").c_str()) == 0);
    std::ifstream file(path + ".pbm");
    std::string magic;
    // get() takes the one whitespace character behind the height; left there, it would count as
    // the first byte of pixels.
    uint32_t width = 0, height = 0;
    (file >> magic >> width >> height).get();
    CHECK((width == size.width && height == size.height));
    return {std::istreambuf_iterator<char>(file), {}};
}

TestBytes encoded(TestEncoder& output, TestImage& image, uint32_t stripeRows, uint32_t bandRows) {
    const ImxJBIGSize size{image.whole.width, image.whole.height};
    int32_t failures = ImxJBIGImageBegin(output.encoder, &size, stripeRows);
    for (uint32_t y = 0; y < size.height; y += bandRows) {
        const uint32_t rows = std::min(bandRows, size.height - y);
        // Bands of 1 row pass all seven white rows as null, bands of 5 only rows 20 to 24, and a
        // band of the full height none. The bytes must still agree.
        const bool isWhite = y >= 20 && y + rows <= 27;
        failures |= ImxJBIGImageBandAdd(output.encoder, isWhite ? nullptr : image.row(y), rows,
                                        image.stride);
        // Gives up a partly filled buffer, so the next byte has to ask for another in the middle
        // of a stripe.
        failures |= ImxJBIGImageFlush(output.encoder);
    }
    failures |= ImxJBIGImageEnd(output.encoder);
    failures |= ImxJBIGImageFlush(output.encoder);
    CHECK(failures == 0);
    return std::exchange(output.bytes, {});
}

}  // namespace

TEST_CASE("the coder gives the bytes of the test sequence of T.82 7.1") {
    const uint16_t pixels[16] = {0x05E0, 0x0000, 0x8B00, 0x01C4, 0x1700, 0x0034, 0x7FFF, 0x1A3F,
                                 0x951B, 0x05D8, 0x1D17, 0xE770, 0x0000, 0x0000, 0x0656, 0x0E6A};
    // The eleven words not given are zero, so only contexts 0 and 1 occur.
    const uint16_t contexts[16] = {0x0FE0, 0x0000, 0x0F00, 0x00F0, 0xFF00};
    TestEncoder sink(1, 0, 7);
    JbigOutput output(TestEncoder::take, uintptr_t(&sink));
    JbigCoder coder(output);
    coder.begin();
    for (uint32_t i = 0; i < 256; ++i)
        coder.code({contexts[i / 16] >> (15 - i % 16) & 1u, pixels[i / 16] >> (15 - i % 16) & 1u});
    coder.end();
    // end() leaves its last bytes in the buffer, and even a full one would wait there for the next
    // byte.
    output.flush();
    CHECK(sink.bytes == TestBytes{0x69, 0x89, 0x99, 0x5C, 0x32, 0xEA, 0xFA, 0xA0, 0xD5, 0xFF,
                                  0x00, 0x52, 0x7F, 0xFF, 0x00, 0xFF, 0x00, 0xFF, 0x00, 0xC0,
                                  0x00, 0x00, 0x00, 0x3F, 0xFF, 0x00, 0x2D, 0x20, 0x82, 0x91});
}

TEST_CASE("images decode bit for bit, and their bytes don't depend on bands and buffers") {
    // In turn: 3 pixels beyond whole bytes and a last stripe of 60 rows; whole bytes only, with a
    // stripe per row; 5 pixels over; and no whole byte, in a stripe that the image never fills.
    const struct {
        uint32_t width, height, stripeRows;
    } shapes[] = {{2051, 700, 128}, {640, 90, 1}, {61, 40, 7}, {1, 30, 1000}};
    for (uint32_t flags = 0; flags < 4; ++flags) {
        // These outlive each shape, so begin() must also clear what a wider image left behind.
        TestEncoder roomy(2051, flags, 4096), narrow(3000, flags, 1), exact(2051, flags, 20);
        for (const auto [width, height, stripeRows] : shapes) {
            INFO(flags, " ", std::to_string(width));
            TestImage image = picture(width, height);
            const TestBytes bytes = encoded(roomy, image, stripeRows, height);
            CHECK(encoded(narrow, image, stripeRows, 1) == bytes);
            CHECK(encoded(exact, image, stripeRows, 5) == bytes);
            CHECK(bytes[18] == 3);
            CHECK(bytes[19] == (flags & IMX_JBIGFLAG_DISABLE_TPBON ? 0x40 : 0x48));
            CHECK(bytes.back() == (flags & IMX_JBIGFLAG_STRIP_TERM_SDRST ? 3 : 2));
            // The decoder leaves the spare bits zero, so those that picture() set must go before
            // comparing. Width 61 keeps 0xF8.
            for (uint32_t y = 0; y < height; ++y)
                image.row(y)[image.stride - 1] &= uint8_t(0xFF00 >> ((width - 1) % 8 + 1));
            CHECK(decoded(bytes, {width, height}) == image.bytes);
        }
    }
}

TEST_CASE("calls out of place are refused and change nothing") {
    TestEncoder output(64, 0, 100);
    ImxJBIGEncoder* const encoder = output.encoder;
    // Refused even with no rows, because no image is open.
    CHECK(ImxJBIGImageBandAdd(encoder, nullptr, 0, 0) == IMX_ERR_INVALIDPARAM);
    CHECK(ImxJBIGImageEnd(encoder) == IMX_ERR_INVALIDPARAM);
    const ImxJBIGSize size{64, 2};
    for (const ImxJBIGSize wrong : {ImxJBIGSize{65, 2}, {0, 2}, {64, 0}})
        CHECK(ImxJBIGImageBegin(encoder, &wrong, 1) == IMX_ERR_INVALIDPARAM);
    CHECK(ImxJBIGImageBegin(encoder, nullptr, 1) == IMX_ERR_INVALIDPARAM);
    CHECK(ImxJBIGImageBegin(encoder, &size, 0) == IMX_ERR_INVALIDPARAM);
    CHECK(ImxJBIGImageBegin(encoder, &size, 8) == 0);
    CHECK(ImxJBIGImageBandAdd(encoder, nullptr, 1, 0) == 0);
    // Two rows when one is due: the band is refused whole, and the single row below still fits.
    CHECK(ImxJBIGImageBandAdd(encoder, nullptr, 2, 0) == IMX_ERR_INVALIDPARAM);
    CHECK(ImxJBIGImageEnd(encoder) == IMX_ERR_INVALIDPARAM);
    CHECK(ImxJBIGImageBandAdd(encoder, nullptr, 1, 0) == 0);
    CHECK(ImxJBIGImageEnd(encoder) == 0);
    CHECK(ImxJBIGImageEnd(encoder) == IMX_ERR_INVALIDPARAM);
    // Two rows of 8 white bytes. The refused calls to begin have put no header in front.
    CHECK(decoded(output.bytes, size) == TestBytes(16));
}

TEST_CASE("a callback that gives no room 16 times in a row ends the encoder") {
    TestEncoder output(64, 0, 4);
    const ImxJBIGSize size{64, 2};
    // The sixteenth request gets room, just within the limit.
    output.refusals = 15;
    CHECK(ImxJBIGImageBegin(output.encoder, &size, 1) == 0);
    CHECK(output.bytes.size() == 20);  // a header that fills a buffer goes at once
    // Drops the empty buffer obtained after the header, so the next byte must ask and meets the
    // refusals.
    CHECK(ImxJBIGImageFlush(output.encoder) == 0);
    output.refusals = 16;
    CHECK(ImxJBIGImageBandAdd(output.encoder, nullptr, 2, 0) == IMX_ERR_WRITEFAILURE);
    CHECK(ImxJBIGImageEnd(output.encoder) == IMX_ERR_WRITEFAILURE);
    // A new image doesn't lift the failure; the step isn't even run.
    CHECK(ImxJBIGImageBegin(output.encoder, &size, 1) == IMX_ERR_WRITEFAILURE);
    CHECK(output.refusals == 0);
}
