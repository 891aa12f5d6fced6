/*
 * Checks decoded JPEG XR pixels, image properties, worker processes and metered work. Most tests
 * have JxrEncApp encode a made-up picture, open the result through TestImages and compare the
 * decoded pixels with JxrDecApp's output or with the source. For pixel formats outside the tool's
 * reach, makeJpegXr drives the library's encoder directly and wraps its output in a hand-built
 * container. The test macros stop at a failed preparation step, since later checks would then say
 * nothing about the decoder.
 */
#include "resource_parts/test_images.h"

#include <signal.h>

#include <cstring>
#include <fstream>
#include <iterator>

#include "foundation/meter.h"

#include <jxrlib/windowsmediaphoto.h>

namespace {

// Little-endian, lowest byte first: number(0xBC01, 2) gives the bytes 01 BC.
std::string number(uint64_t value, int bytes) {
    std::string text;
    for (; bytes--; value >>= 8)
        text += static_cast<char>(value);
    return text;
}

// A file of a pixel format that no tool writes from common ones; `id` ends the format's GUID.
std::string makeJpegXr(uint8_t id, CWMImageInfo info, CWMIStrCodecParam parameters,
                       const std::string& pixels, uint32_t orientation) {
    // The callbacks receive only the WMPStream base and cast it back to File, so the encoder must
    // be handed this very object and not a copy of its base.
    struct File : WMPStream {
        std::string data;
        size_t position = 0;
    } file;
    // Clears the base's callbacks, which would otherwise be indeterminate; those not set below
    // stay null.
    static_cast<WMPStream&>(file) = {};
    file.Write = [](WMPStream* self, const void* from, size_t n) -> ERR {
        File& to = *static_cast<File*>(self);
        // Writes at the current position instead of appending, so that an encoder that has moved
        // back overwrites. With 10 bytes held, position 8 and n 4, the data grows to 12 and bytes
        // 8 to 11 are replaced; max keeps a write in the middle from cutting off the end.
        to.data.resize(std::max(to.data.size(), to.position + n));
        to.data.replace(to.position, n, static_cast<const char*>(from), n);
        to.position += n;
        return WMP_errSuccess;
    };
    file.SetPos = [](WMPStream* self, size_t position) -> ERR {
        static_cast<File*>(self)->position = position;
        return WMP_errSuccess;
    };
    file.GetPos = [](WMPStream* self, size_t* position) -> ERR {
        *position = static_cast<File*>(self)->position;
        return WMP_errSuccess;
    };
    parameters.pWStream = &file;
    parameters.bdBitDepth = BD_LONG;
    parameters.uiDefaultQPIndex = 1;
    CTXSTRCODEC codec = nullptr;
    REQUIRE(ImageStrEncInit(&info, &parameters, &codec) == ICERR_OK);
    // Holds only if `pixels` consists of whole rows of equal length: 222 bytes of bilevel data
    // over 37 rows give 6 bytes a row.
    const size_t stride = pixels.size() / info.cHeight;
    // The encoder takes one row of 16x16 blocks per call, and only the last may be shorter: 37
    // rows go in as 16, 16 and 5.
    for (size_t y = 0; y < info.cHeight; y += 16) {
        CWMImageBufferInfo rows{};
        rows.pv = const_cast<char*>(&pixels[y * stride]);
        rows.cLine = std::min<size_t>(16, info.cHeight - y);
        rows.cbStride = stride;
        REQUIRE(ImageStrEncEncode(codec, &rows) == ICERR_OK);
    }
    // Ending the encoder completes the stream, so this has to come before the size of `file.data`
    // goes into the container.
    REQUIRE(ImageStrEncTerm(codec) == ICERR_OK);

    const std::string guid = "\x24\xc3\xdd\x6f\x03\x4e\xfe\x4b\xb1\x85\x3d\x77\x76\x8d\xc9";
    // A directory entry takes 12 bytes: tag, type 4 (a 32-bit number), a count of 1 and the value
    // itself.
    const auto entry = [](uint32_t tag, uint32_t value) {
        return number(tag, 2) + number(4, 2) + number(1, 4) + number(value, 4);
    };
    // The offsets are fixed by this layout. The GUID starts at 8, after the mark and the
    // directory's offset, and its 16 bytes end at 24, where the directory starts. That takes 2 + 4
    // * 12 + 4 = 54 bytes, so the coded image starts at 78. Another entry would move it by 12.
    return "II\xBC\1" + number(24, 4) + guid + static_cast<char>(id) + number(4, 2) +
           entry(0xBC01, 8) + entry(0xBC02, orientation) + entry(0xBCC0, 78) +
           entry(0xBCC1, static_cast<uint32_t>(file.data.size())) + number(0, 4) + file.data;
}

}  // namespace

TEST_CASE("JPEG XR images decode as JxrDecApp does") {
    struct Case {
        const char* name;
        uint32_t channels, highest;
        const char* options;
        const char* extension;  // of the tool's output
        uint32_t flags, bitsPerPixel;
    };
    constexpr Case cases[] = {
        {"gray 8", 1, 255, "-c 2", "tif", xpsPixelGray, 8},
        {"gray 16, lossy", 1, 65535, "-c 3 -q 0.8", "tif", xpsPixelGray, 16},
        {"color 8", 3, 255, "-c 9", "pnm", xpsPixelRgb, 24},
        {"color 8, sequential, tiles", 3, 255, "-c 9 -f -p -V 4 -H 3 -q 0.6", "pnm", xpsPixelRgb,
         24},
        {"color 8, overlap, 4:2:0", 3, 255, "-c 9 -d 1 -l 2 -q 0.5", "pnm", xpsPixelRgb, 24},
        {"color 16", 3, 65535, "-c 10", "tif", xpsPixelRgb, 48},
        {"color 8, luma alone", 3, 255, "-c 9 -d 0", "pnm", xpsPixelRgb, 24},
    };
    TestFolder folder;
    TestImages images;
    for (const Case& c : cases) {
        INFO(std::string(c.name));
        const std::string in = std::string("in.") + c.extension;
        // Neither side is a multiple of 16 (203 = 12 * 16 + 11, 99 = 6 * 16 + 3), so the blocks at
        // the right and bottom edges are only partly used.
        folder.write("in.pnm", writePixmap(testPixmap(203, 99, c.channels, c.highest)));
        // Lossy cases can be compared exactly too, because the expected pixels are what JxrDecApp
        // makes of the same a.jxr, not the source picture.
        REQUIRE(folder.run("{ pamtotiff -truecolor -none in.pnm > in.tif; JxrEncApp -i " + in +
                           " -o a.jxr " + c.options + " && JxrDecApp -i a.jxr -o out." +
                           c.extension + "; } > log 2>&1"));
        // For "pnm" cases the tool has already written out.pnm itself.
        if (std::string(c.extension) == "tif")
            REQUIRE(folder.run("tifftopnm -byrow out.tif > out.pnm 2> log"));
        const auto image = images.open(opcKindJpegXr, folder.read("a.jxr"));
        INFO(images.log.text());
        REQUIRE(image->info());
        CHECK((image->info()->format.flags & c.flags) == c.flags);
        CHECK(image->info()->format.bitsPerPixel == c.bitsPerPixel);
        CHECK(colorsOf(*image) == readPixmap(folder.read("out.pnm")));
        checkRectangles(*image);
    }
}

TEST_CASE("JPEG XR images with alpha come back as they were") {
    TestFolder folder;
    TestImages images;
    xpsImageInfo info;
    info.width = 61;
    info.height = 45;
    info.format = {xpsPixelRgb | xpsPixelAlpha, 4, 64, 16, 0};
    // Four channels of 16 bits make 8 bytes a pixel, with no padding between rows.
    std::vector<uint8_t> pixels(info.width * 8 * info.height);
    for (size_t i = 0; i < pixels.size(); ++i)
        pixels[i] = static_cast<uint8_t>(i * 7 / (1 + i % 8));
    const auto tiff = images.open(opcKindTiff, "");
    REQUIRE(tiff->encode(info, {pixels.data(), pixels.size(), 0}));
    folder.write("packed.tif", readWhole(*tiff->openStream(opcOpenRead)));
    // Rewrites the TIFF without compression as input for JxrEncApp.
    REQUIRE(folder.run("tiffcp -c none packed.tif in.tif"));
    for (const char* kind : {"-a 2", "-a 3"}) {  // apart, and between the colours
        REQUIRE(folder.run("JxrEncApp -i in.tif -o a.jxr -c 23 " + std::string(kind) + " > log"));
        const auto image = images.open(opcKindJpegXr, folder.read("a.jxr"));
        std::vector<uint8_t> decoded(pixels.size());
        CHECK(image->decode({0, 0, 61, 45}, {decoded.data(), decoded.size(), 0}));
        // No -q is given, and the pixels must survive exactly, alpha included.
        CHECK(decoded == pixels);
        CHECK(image->isAlpha());
        checkRectangles(*image, 10);
    }
}

TEST_CASE("JPEG XR images of further pixel formats, and turned ones") {
    struct Case {
        const char* name;
        uint8_t id;
        // `outside` is the layout of the pixels handed to the encoder, `inside` the one it codes
        // them in.
        COLORFORMAT outside, inside;
        BITDEPTH_BITS depth;
        uint32_t bits, channels;
        uint32_t orientation;
    };
    constexpr Case cases[] = {
        {"bilevel", 0x05, Y_ONLY, Y_ONLY, BD_1, 1, 1, O_NONE},
        {"CMYK", 0x1C, CMYK, CMYK, BD_8, 32, 4, O_NONE},
        {"CMYK 16", 0x1F, CMYK, CMYK, BD_16, 64, 4, O_NONE},
        {"BGR", 0x0C, CF_RGB, YUV_444, BD_8, 24, 3, O_NONE},
        {"BGR 565", 0x0A, CF_RGB, YUV_444, BD_565, 16, 3, O_NONE},
        {"five channels", 0x22, NCOMPONENT, NCOMPONENT, BD_8, 40, 5, O_NONE},
        {"gray, mirrored", 0x08, Y_ONLY, Y_ONLY, BD_8, 8, 1, O_FLIPH},
        {"gray, turned", 0x08, Y_ONLY, Y_ONLY, BD_8, 8, 1, O_RCW},
    };
    TestImages images;
    for (const Case& c : cases) {
        INFO(std::string(c.name));
        CWMImageInfo info{};
        info.cWidth = 48;
        info.cHeight = 37;
        info.cfColorFormat = c.outside;
        info.bdBitDepth = c.depth;
        info.cBitsPerUnit = c.bits;
        info.bRGB = c.id != 0x0C;
        CWMIStrCodecParam parameters{};
        parameters.cfColorFormat = c.inside;
        parameters.cChannel = c.channels;
        parameters.olOverlap = OL_ONE;
        std::string pixels;
        for (size_t i = 0; i < info.cWidth * info.cHeight * c.bits / 8; ++i)
            pixels += static_cast<char>(i * i / 37);
        const auto image =
            images.open(opcKindJpegXr, makeJpegXr(c.id, info, parameters, pixels, c.orientation));
        const bool turned = c.orientation == O_RCW;
        // A quarter turn swaps the sides, while the encoded picture stays 48 by 37.
        const int32_t width = turned ? 37 : 48, height = turned ? 48 : 37;
        std::string decoded(pixels.size(), '\0');
        CHECK(image->decode({0, 0, width, height},
                            {reinterpret_cast<uint8_t*>(decoded.data()), decoded.size(), 0}));
        INFO(images.log.text());
        if (c.orientation != O_NONE) {
            // The copy only supplies the size, as every byte is then overwritten. Source pixel (0,
            // 0) lands at index 36 when turned, the end of the first 37-pixel row, and at 47 when
            // mirrored. The indices count bytes, so an oriented case must have 8 bits a pixel.
            std::string expected = decoded;
            for (int32_t y = 0; y < 37; ++y)
                for (int32_t x = 0; x < 48; ++x)
                    expected[turned ? x * 37 + 36 - y : y * 48 + 47 - x] = pixels[y * 48 + x];
            pixels = expected;
        }
        // The inner parentheses pass a single bool to the macro, so a failure does not print the
        // raw bytes.
        CHECK((decoded == pixels));
        checkRectangles(*image, 10);
    }
}

TEST_CASE("damaged JPEG XR images fail with an event, whatever they do to the library") {
    TestFolder folder;
    folder.write("in.pnm", writePixmap(testPixmap(120, 90, 3, 255)));
    // The damage has to start from a file that encoded properly.
    REQUIRE(folder.run("JxrEncApp -i in.pnm -o a.jxr -c 9 -q 0.5 -f -p > log"));
    checkDamage(opcKindJpegXr, folder.read("a.jxr"), 150);
}

TEST_CASE("JPEG XR images share one process, and go on when it has crashed") {
    // Lists the children started by the calling thread; one that has died but has not been waited
    // for still counts.
    const auto children = [] {
        std::ifstream list("/proc/thread-self/children");
        return std::vector<pid_t>(std::istream_iterator<pid_t>(list), {});
    };
    TestFolder folder;
    folder.write("in.pnm", writePixmap(testPixmap(50, 90, 3, 255)));
    REQUIRE(folder.run("JxrEncApp -i in.pnm -o a.jxr -c 9 > log"));
    {
        // This block destroys the images before the last check, which expects the worker process
        // to be gone.
        TestImages images;
        const auto first = images.open(opcKindJpegXr, folder.read("a.jxr"));
        const auto second = images.open(opcKindJpegXr, folder.read("a.jxr"));
        const Decoded whole = decodeWhole(*first);
        std::vector<pid_t> workers = children();
        for (int32_t y = 0; y < 90; y += 30) {
            for (xpsImage* image : {first.get(), second.get()}) {
                Decoded band;
                REQUIRE(decode(*image, {0, y, 50, y + 30}, band));
                // Bands start at rows 0, 30 and 60, so the later ones begin inside a row of
                // blocks.
                CHECK(std::equal(band.pixels.begin(), band.pixels.end(),
                                 &whole.pixels[y * whole.stride]));
            }
            REQUIRE(children().size() == 1);
            // The worker is killed after the band at 0, so only the band at 30 must find a
            // different process; at 60 the replacement is still running.
            CHECK((children() == workers) == (y != 30));
            workers = children();
            if (y == 0)
                kill(workers[0], SIGSEGV);
        }
        // The crash is recovered from without an event in the log.
        CHECK(images.log.empty());
    }
    CHECK(children().empty());
}

TEST_CASE("a row of a JPEG XR image counts as the 16 that are decoded for it") {
    TestFolder folder;
    TestImages images;
    folder.write("in.pnm", writePixmap(testPixmap(200, 48, 3, 255)));
    REQUIRE(folder.run("JxrEncApp -i in.pnm -o a.jxr -c 9 > log"));
    const auto image = images.open(opcKindJpegXr, folder.read("a.jxr"));
    std::vector<uint8_t> pixels(200 * 48 * 3);
    const auto workOf = [&](int32_t rows) {
        cmnAllowance allowance = cmnAllowance::ofMadePage();
        {
            const cmnMeter page(allowance);
            CHECK(image->decode({0, 0, 200, rows}, {pixels.data(), pixels.size(), 0}));
            // Closing the decoder makes each measurement pay for its own decoding, not profit from
            // the one before.
            image->closeDecoder();
        }
        return cmnAllowance::ofMadePage().work - allowance.work;
    };
    // Rows 1 to 16 lie in the first row of blocks; row 17 needs a second, which also covers row
    // 32.
    CHECK(workOf(1) == workOf(16));
    CHECK(workOf(17) == workOf(32));
    CHECK(workOf(17) > workOf(16));
}
