/*
 * Checks the JPEG XR decoder against the reference tools: both decode the same file and must give
 * the same colors. Each case writes a generated pixmap into a test folder, encodes and decodes it
 * there with the tools, then opens the encoded bytes as an image part and compares. As both sides
 * start from the same a.jxr, lossy options need no tolerance.
 */
#include "xps/parts/test_images.h"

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
    };
    TestFolder folder;
    TestImages images;
    for (const Case& c : cases) {
        INFO(std::string(c.name));
        const std::string in = std::string("in.") + c.extension;
        // Neither 203 nor 99 is a multiple of 16, the side of a JPEG XR macroblock, so cropped
        // edges are compared too.
        folder.write("in.pnm", writePixmap(testPixmap(203, 99, c.channels, c.highest)));
        REQUIRE(folder.run("{ pamtotiff -truecolor -none in.pnm > in.tif; JxrEncApp -i " + in +
                           " -o a.jxr " + c.options + " && JxrDecApp -i a.jxr -o out." +
                           c.extension + "; } > log 2>&1"));
        // readPixmap is given out.pnm in each case, which the pnm cases have already.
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
