/*
 * Checks the PNG decoder against the netpbm tools. Pixmaps made here are turned into PNG by
 * pnmtopng, decoded, and compared with the output of pngtopnm or with a known pixmap. Further
 * cases measure the work charged for interlaced images, damage files, spoil check sums, cut off
 * the end, and insert a profile chunk built by hand. The tools are run through the test folder, so
 * a case that needs them stops if they fail. Encoding is not tested here.
 */
#include "foundation/meter.h"
#include "resource_parts/test_images.h"

namespace {

// The alpha of an image, as a tool would write it.
Pixmap alphaOf(xpsImage& image) {
    const Decoded decoded = decodeWhole(image);
    const xpsImageInfo& info = *image.info();
    const xpsPixelFormat& format = info.format;
    const bool plane = format.has(xpsPixelAlphaPlane);
    // A plane has one bit per pixel if it is a mask, else 8. Alpha within the pixels has the depth
    // of the other channels.
    const uint32_t bits = !plane ? format.bitsPerChannel : format.has(xpsPixelAlphaMask) ? 1 : 8;
    Pixmap map{info.width, info.height, 1, (1u << bits) - 1, {}};
    // Within a pixel alpha is the last channel, so it is found backwards from the next pixel: for
    // gray with alpha at 8 bits, pixel 1 has it at bit 16 * 2 - 8 = 24.
    for (uint32_t y = 0; y < info.height; ++y)
        for (uint32_t x = 0; x < info.width; ++x)
            map.samples.push_back(static_cast<uint16_t>(
                plane ? bitsAt(&decoded.alpha[y * decoded.alphaStride], bits * x, bits)
                      : bitsAt(&decoded.pixels[y * decoded.stride],
                               uint64_t{format.bitsPerPixel} * (x + 1) - bits, bits)));
    return map;
}

}  // namespace

TEST_CASE("PNG images of every kind decode as pngtopnm does") {
    // channels, highest and steps describe the pixmap, options go to pnmtopng. The flags need only
    // be among those found, so alpha that comes from a transparent colour is not listed.
    struct Case {
        const char* name;
        uint32_t channels, highest, steps;
        const char* options;
        uint32_t flags, bitsPerPixel;
    };
    // pnmtopng picks a palette by itself when colours are few: 2 steps in 3 channels give at most
    // 8, which fit 4 bits, 5 steps up to 125, which need 8. With -force it keeps to plain samples.
    constexpr Case cases[] = {
        {"gray 1", 1, 1, 2, "", xpsPixelBilevel, 1},
        {"gray 2", 1, 3, 4, "", xpsPixelGray, 2},
        {"gray 4", 1, 15, 16, "-interlace", xpsPixelGray | xpsPixelInterlaced, 4},
        {"gray 8", 1, 255, 256, "", xpsPixelGray, 8},
        {"gray 16", 1, 65535, 65536, "", xpsPixelGray, 16},
        {"color 8", 3, 255, 256, "", xpsPixelRgb, 24},
        {"color 8 interlaced", 3, 255, 256, "-interlace", xpsPixelRgb | xpsPixelInterlaced, 24},
        {"color 16", 3, 65535, 65536, "", xpsPixelRgb, 48},
        {"palette 4", 3, 255, 2, "", xpsPixelRgb | xpsPixelIndexed, 4},
        {"palette 8", 3, 255, 5, "-interlace", xpsPixelRgb | xpsPixelIndexed | xpsPixelInterlaced,
         8},
        {"gray with alpha", 1, 255, 256, "-force -alpha=alpha.pgm", xpsPixelGray | xpsPixelAlpha,
         16},
        {"color with alpha 16", 3, 65535, 65536, "-force -alpha=alpha16.pgm",
         xpsPixelRgb | xpsPixelAlpha, 64},
        {"transparent gray", 1, 255, 9, "-force -transparent=gray50", xpsPixelGray, 8},
        {"transparent color", 3, 255, 3, "-force -transparent=white", xpsPixelRgb, 24},
        {"transparent color 16", 3, 65535, 3, "-force -transparent=white", xpsPixelRgb, 48},
        {"transparent palette", 3, 255, 2, "-transparent=white", xpsPixelRgb | xpsPixelIndexed, 4},
        {"palette with alpha", 3, 255, 2, "-alpha=few.pgm", xpsPixelRgb | xpsPixelIndexed, 8},
    };
    TestFolder folder;
    TestImages images;
    // No multiple of 8, so that rows of small depth end within a byte: 203 pixels of one bit take
    // 25 bytes and 3 bits.
    const uint32_t width = 203, height = 97;
    folder.write("alpha.pgm", writePixmap(testPixmap(width, height, 1, 255)));
    folder.write("alpha16.pgm", writePixmap(testPixmap(width, height, 1, 65535)));
    folder.write("few.pgm", writePixmap(testPixmap(width, height, 1, 255, 4)));
    for (const Case& c : cases) {
        INFO(std::string(c.name));
        folder.write("in.pnm",
                     writePixmap(testPixmap(width, height, c.channels, c.highest, c.steps)));
        REQUIRE(folder.run("pnmtopng " + std::string(c.options) +
                           " in.pnm > a.png 2> log && pngtopnm a.png > a.pnm 2> log && "
                           "pngtopnm -alpha a.png > a.pgm 2> log"));
        const auto image = images.open(opcKindPng, folder.read("a.png"));
        REQUIRE(image->info());
        const xpsPixelFormat& format = image->info()->format;
        CHECK((format.flags & c.flags) == c.flags);
        CHECK(format.bitsPerPixel == c.bitsPerPixel);
        CHECK(colorsOf(*image) == readPixmap(folder.read("a.pnm")));
        // Options without interlacing are those that bring alpha, so a new row with other options
        // would need a change here.
        if (*c.options && !format.has(xpsPixelInterlaced)) {
            CHECK(image->isAlpha());
            // Tools differ in the range that they give to a mask.
            Pixmap alpha = alphaOf(*image), expected = readPixmap(folder.read("a.pgm"));
            // Brings both to the range of 65535: 128 of 255 becomes 32896. The largest product,
            // 65535 * 65535, still fits 32 bits.
            for (Pixmap* map : {&alpha, &expected})
                for (uint16_t& sample : map->samples)
                    sample = static_cast<uint16_t>(sample * 65535u / map->highest);
            // pngtopnm takes the wrong pixels for the transparent colour, which is white here.
            if (c.channels == 3 && !format.has(xpsPixelIndexed) && format.has(xpsPixelAlphaPlane)) {
                // Expected alpha is made from the colours instead: 0 where all three samples are
                // at their highest, opaque elsewhere.
                const Pixmap colors = readPixmap(folder.read("a.pnm"));
                for (size_t i = 0; i < expected.samples.size(); ++i)
                    expected.samples[i] =
                        std::all_of(&colors.samples[3 * i], &colors.samples[3 * i] + 3,
                                    [&](uint16_t sample) { return sample == colors.highest; })
                            ? 0
                            : 65535;
            }
            // Only the samples are compared, as highest still has the old, differing ranges.
            CHECK(alpha.samples == expected.samples);
        }
        checkRectangles(*image);
    }
}

TEST_CASE("interlaced PNG images are charged by pixels and rows, however few bytes these have") {
    TestFolder folder;
    TestImages images;
    // Returns the work that decoding one interlaced gray image takes from a fresh allowance. The
    // meter has its own block, so it is gone before the allowance is read.
    const auto workOf = [&](uint32_t width, uint32_t height, uint32_t highest) {
        folder.write("in.pnm", writePixmap(testPixmap(width, height, 1, highest)));
        REQUIRE(folder.run("pnmtopng -interlace in.pnm > a.png 2> log"));
        const auto image = images.open(opcKindPng, folder.read("a.png"));
        cmnAllowance allowance = cmnAllowance::ofMadePage();
        {
            const cmnMeter page(allowance);
            decodeWhole(*image);
        }
        return cmnAllowance::ofMadePage().work - allowance.work;
    };
    // Rows of 50 bytes and of 400 have the same number of pixels. Charged by bytes alone, the
    // first image would cost an eighth.
    CHECK(workOf(400, 300, 1) > workOf(400, 300, 255) / 2);
    // A row of one pixel is charged as 8 bytes in each of seven passes, 56 in all.
    CHECK(workOf(1, 5000, 1) > 50 * 5000);
}

TEST_CASE("damaged PNG images fail with an event") {
    TestFolder folder;
    // The three take different ways: the reader that goes row by row, the one with passes, and the
    // transparency chunk.
    for (const char* options : {"", "-interlace", "-transparent=white"}) {
        INFO(std::string(options));
        folder.write("in.pnm", writePixmap(testPixmap(90, 70, 3, 255, 2)));
        REQUIRE(folder.run("pnmtopng " + std::string(options) + " in.pnm > a.png 2> log"));
        checkDamage(opcKindPng, folder.read("a.png"));
    }
}

TEST_CASE("PNG images whose rows are all there are read, whatever their sums and their end") {
    TestFolder folder;
    TestImages images;
    folder.write("in.pnm", writePixmap(testPixmap(90, 70, 3, 255, 4)));
    // The first adds a resolution chunk, whose sum is spoilt too, the second goes through the
    // passes.
    for (const char* options : {"-size '3780 3780 1'", "-interlace"}) {
        REQUIRE(folder.run("pnmtopng " + std::string(options) + " in.pnm > a.png 2> log"));
        const std::string good = folder.read("a.png");
        const Pixmap wanted = colorsOf(*images.open(opcKindPng, good));
        std::string withoutSums = good;
        // Starts behind the signature and steps from chunk to chunk. The header chunk moves at
        // from 8 to 33, and its sum, bytes 29 to 32, becomes zero. Lengths stay intact, so the
        // walk can rely on them.
        for (size_t at = 8; at < good.size();) {
            at += 12 + bitsAt(reinterpret_cast<const uint8_t*>(&good[at]), 0, 32);
            withoutSums.replace(at - 4, 4, 4, '\0');
        }
        // The last chunk takes 12 bytes and the sum of the one before 4, so this is the last byte
        // of the image data.
        withoutSums[good.size() - 17] ^= 1;  // in that of the deflated data
        CHECK(colorsOf(*images.open(opcKindPng, withoutSums)) == wanted);
        // Without the last chunk, and without the sum of the one before.
        for (const size_t missing : {12, 16}) {
            CAPTURE(missing);
            const auto cut = images.open(opcKindPng, good.substr(0, good.size() - missing));
            CHECK(colorsOf(*cut) == wanted);
        }
    }
    // Neither spoilt sums nor a missing end may leave an event.
    CHECK(images.log.text() == "");
}

TEST_CASE("PNG images whose profile is damaged are read without it") {
    TestFolder folder;
    TestImages images;
    const Pixmap wanted = testPixmap(40, 30, 3, 255);
    folder.write("in.pnm", writePixmap(wanted));
    REQUIRE(folder.run("pnmtopng in.pnm > a.png 2> log"));
    const std::string plain = folder.read("a.png");
    // "profile", stored without compression, and its sum.
    const std::string good("\x78\x01\x01\x07\0\xF8\xFFprofile\x0B\xFE\x02\xF2", 18);
    // Builds a profile chunk with the name "name", its NUL and method 0, and puts it into the
    // plain image.
    const auto open = [&](const std::string& profile) {
        const std::string data = "iCCPname" + std::string(2, '\0') + profile;
        // The length leaves out the type, hence the 4: 24 for the good profile. It fills a single
        // byte, so the data must stay below 256. "sum." stands where the CRC belongs, which is not
        // compared.
        const std::string chunk = std::string(3, '\0') + char(data.size() - 4) + data + "sum.";
        // 33 is the end of the header chunk: 8 + 12 + 13. The profile has to come before the image
        // data to be seen.
        return images.open(opcKindPng, std::string(plain).insert(33, chunk));
    };
    CHECK(profileOf(*open(good)) == "profile");
    // In turn: the closing sum is missing, its last byte is wrong, the data ends after three
    // letters, and the start is no deflated stream.
    for (const std::string& profile :
         {good.substr(0, 14), good.substr(0, 17) + "?", good.substr(0, 10), std::string("?")}) {
        // A new log for each profile, so that an event of the one before cannot satisfy the check.
        TestLog log;
        const auto image = open(profile);
        CHECK(profileOf(*image) == "none");
        CHECK(log.text().find("Failed to inflate profile for image") != std::string::npos);
        CHECK(colorsOf(*image) == wanted);
    }
}
