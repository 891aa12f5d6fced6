/*
 * Checks the TIFF reader and writer against independent tools and against each other. Netpbm's
 * tools and tiffcp make files in many layouts, whose decoded colours have to equal what tifftopnm
 * makes of them; other tests limit the memory of a decode, damage a colour map and read back what
 * encode wrote. Within a test, the files in the folder are overwritten from case to case, so the
 * order of the commands matters.
 */
#include "foundation/meter.h"
#include "resource_parts/test_images.h"

TEST_CASE("TIFF images of every kind decode as tifftopnm does") {
    struct Case {
        const char* name;
        // The highest sample value and the number of levels a channel takes. Few levels keep the
        // colours within a palette: 2 give 2^3 = 8 for 16 entries, 5 give 5^3 = 125 for 256.
        uint32_t channels, highest, steps;
        const char* options;  // of pnmtotiff
        const char* rewrite;  // of tiffcp
        // Those that must be set; others may be set as well.
        uint32_t flags;
    };
    constexpr Case cases[] = {
        {"bilevel", 1, 1, 2, "-none", "", xpsPixelBilevel},
        {"fax", 1, 1, 2, "-g4 -miniswhite", "-r 16",
         xpsPixelBilevel | xpsPixelMinIsWhite | xpsPixelCompressed},
        {"gray 4", 1, 15, 16, "-packbits -rowsperstrip 5", "", xpsPixelGray | xpsPixelCompressed},
        {"gray 8", 1, 255, 256, "-none -rowsperstrip 8", "", xpsPixelGray},
        {"gray 8, white is zero", 1, 255, 256, "-lzw -miniswhite", "-r 7",
         xpsPixelGray | xpsPixelMinIsWhite},
        {"gray 16, big-endian", 1, 65535, 65536, "-none", "-B -r 9", xpsPixelGray},
        {"color 8", 3, 255, 256, "-truecolor -none", "-r 1", xpsPixelRgb},
        {"color 8, lzw, one strip", 3, 255, 256, "-truecolor -lzw -predictor 2", "-r 1000",
         xpsPixelRgb | xpsPixelCompressed},
        {"color 8, deflated planes", 3, 255, 256, "-truecolor -none", "-p separate -c zip -r 11",
         xpsPixelRgb},
        {"color 16", 3, 65535, 65536, "-truecolor -none", "-c zip", xpsPixelRgb},
        {"color 8, zstd", 3, 255, 256, "-truecolor -none", "-c zstd",
         xpsPixelRgb | xpsPixelCompressed},
        {"color 8, jpeg", 3, 255, 256, "-truecolor -none", "-c jpeg:r -r 48",
         xpsPixelRgb | xpsPixelCompressed},
        {"palette 4", 3, 255, 2, "-indexbits=4", "", xpsPixelRgb | xpsPixelIndexed},
        {"palette 8", 3, 255, 5, "-indexbits=8", "-c lzw", xpsPixelRgb | xpsPixelIndexed},
    };
    TestFolder folder;
    TestImages images;
    for (const Case& c : cases) {
        INFO(std::string(c.name));
        // 203 pixels of one bit end inside a byte, and 99 rows in strips of 16 leave a last strip
        // of 3, so both kinds of remainder are met.
        folder.write("in.pnm", writePixmap(testPixmap(203, 99, c.channels, c.highest, c.steps)));
        REQUIRE(folder.run("pamtotiff " + std::string(c.options) +
                           " in.pnm > b.tif 2> log && tiffcp " + c.rewrite +
                           " b.tif a.tif 2> log && tifftopnm " +
                           (c.highest > 255 ? "-byrow " : "") + "a.tif > a.pnm 2> log"));
        const auto image = images.open(opcKindTiff, folder.read("a.tif"));
        REQUIRE(image->info());
        CHECK((image->info()->format.flags & c.flags) == c.flags);
        CHECK(colorsOf(*image) == readPixmap(folder.read("a.pnm")));
        checkRectangles(*image);
        const std::string data = folder.read("a.tif");
        checkDamage(opcKindTiff, data, 60, data.size() / 4);
    }
    // Works on the b.tif that the last case left behind. Tiles and LZMA are both refused when the
    // header is read, so info() is null and no decode is needed.
    for (const char* unread : {"-t -w 32 -l 32", "-c lzma"}) {
        REQUIRE(folder.run("tiffcp " + std::string(unread) + " b.tif a.tif"));
        TestLog log;
        CHECK_FALSE(images.open(opcKindTiff, folder.read("a.tif"))->info());
        CHECK(log.text().find("not supported") != std::string::npos);
    }
}

TEST_CASE("TIFF strips that are decoded at once count as the page's memory") {
    TestFolder folder;
    TestImages images;
    folder.write("in.pnm", writePixmap(testPixmap(400, 300, 3, 255)));
    REQUIRE(folder.run("pamtotiff -truecolor -none in.pnm > b.tif 2> log"));
    std::vector<uint8_t> pixels(3 * 400 * 300);
    for (const char* options : {"-c zip", "-c webp", "-c lerc", "-c lerc -p separate"}) {
        INFO(std::string(options));
        // 300 rows a strip put the whole image into one, or into one for each channel with
        // separate planes.
        REQUIRE(folder.run("tiffcp -r 300 " + std::string(options) + " b.tif a.tif"));
        const auto image = images.open(opcKindTiff, folder.read("a.tif"));
        // The meter holds for this one call, so that the same image can be tried with different
        // amounts.
        const auto decodeWithin = [&](size_t memory) {
            cmnAllowance allowance{static_cast<int64_t>(memory), 1 << 30};
            const cmnMeter page(allowance);
            return image->decode({0, 0, 400, 300}, {pixels.data(), pixels.size()}, {});
        };
        CHECK(decodeWithin(2 * pixels.size()));
        // The image is 3 * 400 * 300 = 360000 bytes. WebP and LERC decoders hold the whole strip,
        // so Reader asks for that much up front, and an allowance of 180000 makes it throw.
        // Deflate hands out row after row and gets by with the same allowance.
        if (std::strcmp(options, "-c zip"))
            CHECK_THROWS_AS(decodeWithin(pixels.size() / 2), cmnException);
        else
            CHECK(decodeWithin(pixels.size() / 2));
    }
}

TEST_CASE("a TIFF palette that can't be read leaves an event") {
    TestFolder folder;
    TestImages images;
    folder.write("in.pnm", writePixmap(testPixmap(40, 30, 3, 255, 5)));
    REQUIRE(folder.run("pamtotiff -none -indexbits=8 in.pnm > a.tif 2> log"));
    std::string data = folder.read("a.tif");
    CHECK(images.open(opcKindTiff, data)->info());
    // Shows that the event below comes from the damage and not from the file as it was made.
    CHECK(images.log.text() == "");
    // The start of the directory entry for the colour map, in little-endian order: tag 0x0140,
    // type 3 for 16-bit values, and a count of 0x300 = 768, which is 3 * 256. The length is given
    // because of the NULs.
    const size_t entry = data.find(std::string("\x40\x01\x03\0\0\x03\0\0", 8));
    REQUIRE(entry != std::string::npos);
    // This is the second byte of the count, which drops from 768 to 512.
    data[entry + 5] = 2;  // too few colours
    CHECK(images.open(opcKindTiff, data)->info());
    CHECK(images.log.text().find("ColorMap") != std::string::npos);
}

TEST_CASE("images written as PNG and TIFF are read the same") {
    struct Case {
        xpsPixelFormat format;
        // False for BGR and bilevel pixels, which the TIFF encoder refuses.
        bool tiff;
    };
    constexpr uint32_t plane = xpsPixelAlphaPlane, mask = plane | xpsPixelAlphaMask;
    constexpr Case cases[] = {
        {{xpsPixelGray, 1, 8, 8, 0}, true},
        {{xpsPixelGray, 1, 16, 16, 0}, true},
        {{xpsPixelGray | mask, 1, 8, 8, 0}, true},
        {{xpsPixelRgb, 3, 24, 8, 0}, true},
        {{xpsPixelRgb | plane, 3, 24, 8, 0}, true},
        {{xpsPixelRgb | xpsPixelAlpha, 4, 32, 8, 0}, true},
        {{xpsPixelBgr | mask, 3, 24, 8, 0}, false},
        {{xpsPixelBilevel | xpsPixelAlpha, 1, 1, 1, 0}, false},
    };
    TestImages images;
    // A fixed seed, so that a failure comes back with the same pixels.
    std::minstd_rand random(5);
    for (const Case& c : cases)
        for (const uint32_t kind : {opcKindPng, opcKindTiff}) {
            if (kind == opcKindTiff && !c.tiff)
                continue;
            CAPTURE(c.format.flags);
            CAPTURE(kind);
            xpsImageInfo info;
            info.width = 37;
            info.height = 11;
            // Two different values, or an exchange of the two would go unnoticed.
            info.xRes = 300;
            info.yRes = 150;
            info.format = c.format;
            // The 2 bytes more than a row needs, like the 40 for 37 pixels of alpha, are filled
            // with noise too, and would show up in the comparison if encode ignored the stride.
            const uint64_t stride = info.format.rowBytes(info.width) + 2;
            std::vector<uint8_t> pixels(stride * info.height), alpha(40 * info.height);
            for (auto* bytes : {&pixels, &alpha})
                for (uint8_t& byte : *bytes)
                    byte = static_cast<uint8_t>(random());
            // Begins without data; encode supplies what decodeWhole then reads.
            const auto image = images.open(kind, "");
            INFO(images.log.text());
            REQUIRE(image->encode(info, {pixels.data(), pixels.size(), stride},
                                  {alpha.data(), alpha.size(), 40}));
            const Decoded decoded = decodeWhole(*image);
            REQUIRE(image->info());
            // Not exact, because PNG counts whole pixels per metre: 300 an inch is 11811.02,
            // stored as 11811.
            CHECK(image->info()->xRes == doctest::Approx(300).epsilon(0.001));
            CHECK(image->info()->yRes == doctest::Approx(150).epsilon(0.001));
            CHECK(image->isAlpha() == c.format.has(xpsPixelAlpha | xpsPixelAlphaPlane));
            // The pixel sizes differ when alpha went in as a plane: RGB of 24 bits comes back as
            // 32, with the alpha behind the colours.
            const uint32_t bits = c.format.bitsPerPixel, read = image->info()->format.bitsPerPixel;
            int different = 0;
            for (uint32_t y = 0; y < info.height; ++y)
                for (uint32_t x = 0; x < info.width; ++x) {
                    const uint8_t* from = &pixels[y * stride];
                    const uint8_t* to = &decoded.pixels[y * decoded.stride];
                    for (uint32_t b = 0; b < bits; b += 8) {
                        // Compares byte by byte, or the single bit of a bilevel pixel.
                        const uint32_t n = std::min(8u, bits);
                        // BGR comes back as RGB, so the channel at bit 0 of the result is looked
                        // for at bit 16 of the source.
                        const uint32_t at = c.format.has(xpsPixelBgr) ? 16 - b : b;
                        different += bitsAt(from, x * bits + at, n) != bitsAt(to, x * read + b, n);
                    }
                    // A mask has one bit a pixel, which has to come back as 0 or 255.
                    if (c.format.has(xpsPixelAlphaPlane))
                        different += (c.format.has(xpsPixelAlphaMask)
                                          ? bitsAt(&alpha[y * 40], x, 1) * 255
                                          : alpha[y * 40 + x]) != bitsAt(to, x * read + bits, 8);
                }
            CHECK(different == 0);
        }
}
