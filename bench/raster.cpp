// Draws pages of 600 dpi, A4, band by band: the time of each kind of object against something that
// can't be avoided.

#define DOCTEST_CONFIG_DISABLE  // the pages come from helpers of tests

#include <sys/resource.h>

#include <fstream>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "bitmap/test_formats.h"
#include "config/test_configuration.h"
#include "markup/test_render.h"
#include "measure.h"
#include "opentype/test_fonts.h"
#include "package/test_package.h"
#include "photograph.h"
#include "raster/draw_context.h"
#include "raster/glyphs/font_memory.h"
#include "raster/image.h"
#include "raster/resample.h"
#include "raster/test_output.h"

namespace {

// A4 is 8.27 by 11.69 inches, times 600. The page takes 55 bands, the last one with 7016 - 54 *
// 128 = 104 rows.
constexpr int32_t kPageWidth = 4960, kPageHeight = 7016, kBandRows = 128;

// Of the process, in megabytes, since the last call.
double highestMemory() {
    // Linux keeps the highest resident size of the process as VmHWM, in kilobytes; writing 5 to
    // clear_refs sets it back to the present size. A call whose result is dropped thus starts a
    // new measurement. Child processes aren't included.
    double kilobytes = 0;
    std::ifstream status("/proc/self/status");
    for (std::string word; kilobytes == 0 && status >> word;)
        if (word == "VmHWM:")
            status >> kilobytes;
    std::ofstream("/proc/self/clear_refs") << 5;
    return kilobytes / 1024;
}

// The memory printed is the highest since the previous call of highestMemory(), so it covers
// whatever ran in between, the measurement of a reference included. Drop the peak first if a
// costly preparation shouldn't show.
void reportPage(const char* name, double seconds, double fixedSeconds, const char* fixed) {
    report(name, 1 / seconds, "pages/s", seconds / fixedSeconds, fixed);
    std::printf("%-44s %10.1f MB\n", "", highestMemory());
}

// What drawing an image needs without any markup. The members are built from top to bottom and
// refer to those above them, so their order must be kept: `colors` needs the memory, and `context`
// needs `colors`.
struct Page {
    Page(uint32_t filter, uint64_t budget) : configuration(settings(filter)), memory(budget) {
        // The profile has to be set up before it is added to `colors`, and pageBegin() comes when
        // the profiles are in place.
        srgb.setBuiltIn(pntSpaceSrgb, xpsSignature("sRGB"), 3);
        colors.addProfile(&srgb);
        colors.setProfileRgb(&srgb);
        colors.setProfileBlend(nullptr);
        colors.pageBegin();
    }
    static cfgSettings settings(uint32_t filter) {
        cfgSettings settings;
        settings.imageTransformUpscale = settings.imageTransformDownscale = filter;
        return settings;
    }
    // Holds a single empty file, as the profile and the images ask for a package; the images get
    // their data from streams.
    TestPackage package{Contents{{"a", ""}}};
    TestOutput output;
    TestConfiguration configuration;
    pntMemMgr memory;
    xpsProfile srgb{u"/srgb.icc", &package.package};
    pntColorMgr colors{configuration, output, memory};
    pntDrawContext context{colors, output, configuration};
};

// A JPEG file, and where its pixels come to lie on the page.
struct Picture {
    // Only a reference, so the string has to live until the page is drawn.
    const std::string& data;
    cmnMatrix matrix;
};

// With the process that decodes JPEG XR, which has ended by then.
double processorSeconds() {
    // User and system time of this process and of children that have ended and been waited for.
    // Time spent waiting doesn't count, and that of several threads adds up.
    double seconds = 0;
    for (const int who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
        rusage usage;
        getrusage(who, &usage);
        for (const timeval& time : {usage.ru_utime, usage.ru_stime})
            seconds += static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    }
    return seconds;
}

void drawPage(Page& page, const std::vector<Picture>& pictures) {
    // A list, because its elements stay where they are while more are added; each pair is built in
    // place, without moving an image.
    std::list<std::pair<pntImage, pntImagePlacement>> placed;
    for (const Picture& picture : pictures) {
        const auto stream = cmnMake<cmnStreamMem>(std::string_view(picture.data));
        auto& [image, placement] =
            placed.emplace_back(std::piecewise_construct,
                                std::forward_as_tuple(u"/image", opcKindJpeg, &page.package.package,
                                                      page.colors, stream.get()),
                                std::tuple());
        // The whole image is the viewbox, and the viewport is its size in pixels, so the matrix of
        // the picture leads straight from pixels of the image to pixels of the page.
        image.sizeInDips(placement.viewbox.x1, placement.viewbox.y1);
        placement.viewport = {0, 0, static_cast<float>(image.info()->width),
                              static_cast<float>(image.info()->height)};
        placement.transform = picture.matrix;
    }
    // Each band goes through all the images before the next begins, as in printing, so images side
    // by side are read in turns while those one below the other are read one after another.
    for (int32_t y = 0; y < kPageHeight; y += kBandRows) {
        const cmnRectInt band{0, y, kPageWidth, std::min(y + kBandRows, kPageHeight)};
        for (auto& [image, placement] : placed)
            if (!image.getTransformed(placement, page.colors.workFormat, band, 8, page.context))
                std::puts("not drawn");
    }
}

// Of the processor, the best of three runs.
double pageSeconds(const std::vector<Picture>& pictures, uint64_t megabytes, uint32_t filter = 0) {
    // The budget is turned into bytes: 16 << 20 is 16,777,216. One Page serves the three runs, but
    // drawPage() creates the images anew, so decoding counts in each.
    Page page(filter, megabytes << 20);
    double best = 1e30;
    for (int run = 0; run < 3; ++run) {
        const double start = processorSeconds();
        drawPage(page, pictures);
        best = std::min(best, processorSeconds() - start);
    }
    return best;
}

double decodeSeconds(const std::string& data) {
    TestPackage package(Contents{{"a", ""}});
    const auto stream = cmnMake<cmnStreamMem>(std::string_view(data));
    // 72 million bytes, allocated outside of the timed part. `data` has to be a picture of the
    // full 6000 by 4000 pixels.
    std::vector<uint8_t> pixels(size_t{kPhotoWidth} * kPhotoHeight * 3);
    return bestSeconds([&] {
        // Constructed for each call, so that reading the header is part of the time and nothing
        // decoded before can be reused.
        xpsImage image(u"/image", opcKindJpeg, &package.package, stream.get());
        if (!image.decode({0, 0, kPhotoWidth, kPhotoHeight},
                          {pixels.data(), pixels.size(), kPhotoWidth * 3}))
            std::puts("decode failed");
    });
}

// Pixels of an enlarged image, by the nanoseconds that each takes.
void filters() {
    // Owns its pixels: the constructor takes the storage, once the size is set, and the destructor
    // gives it back.
    struct Plane : pntPlane_t {
        Plane(const pntPlaneFormat_t& format, int32_t size) {
            width = height = size;
            getLocalStorage(format);
            std::fill_n(data, memorySize(), uint8_t{90});
        }
        ~Plane() { freeLocalStorage(); }
    };
    constexpr int32_t kSize = 1000;
    const std::pair<const char*, pntPlaneFormat_t> formats[] = {{"gray", testPlane(8, 1, 0)},
                                                                {"RGB", testPlane(24, 3, 0)},
                                                                {"CMYK", testPlane(32, 4, 0)},
                                                                {"RGB 16", testPlane(48, 3, 0)}};
    // The slanted matrix enlarges by sqrt(2.4 * 2.4 + 0.8 * 0.8) = 2.53, nearly as much as the
    // straight one, so the two differ in direction rather than in scale.
    const std::pair<const char*, cmnMatrix> places[] = {
        {"straight", {2.5f, 0, 0, 2.5f, 0, 0}}, {"at a slant", {2.4f, 0.8f, -0.8f, 2.4f, 0, 0}}};
    const pntSpans spans(kSize, {0, kSize});
    for (const auto& [formatName, format] : formats) {
        const Plane image(format, kSize);
        Plane drawn(format, kSize);
        for (const auto& [placeName, matrix] : places) {
            pntImageMapping mapping;
            mapping.set(matrix, {2 * kSize, 2 * kSize}, kSize, kSize);
            // The unit for the other two filters at the same place, so "nearest" has to stay first
            // in the list; its own ratio comes out as 1.
            double nearest = 0;
            for (const auto& [filterName, filter] : {std::pair{"nearest", pntFilter::Nearest},
                                                     {"bilinear", pntFilter::Bilinear},
                                                     {"bicubic", pntFilter::Bicubic}}) {
                // Three calls and 50 ms in all are enough for each of the 24 combinations.
                const double seconds = bestSeconds(
                    [&] {
                        pntResample(filter, mapping, format, {image, 0, 0}, drawn, 500, 500, spans);
                    },
                    0.05);
                if (filter == pntFilter::Nearest)
                    nearest = seconds;
                const std::string name =
                    std::string(formatName) + " " + placeName + ", " + filterName;
                // Here the first figure is a time, not a rate, so less is better: 5 ms for the
                // 1000 x 1000 pixels drawn are 5 ns each.
                report(name.c_str(), seconds * 1e9 / kSize / kSize, "ns", seconds / nearest,
                       "nearest");
            }
        }
    }
}

// A photograph that fills the page. Within the budget, no way of lying should take more than 1.5
// times the upright one.
void wholePage(const std::string& data) {
    const double decoding = decodeSeconds(data);
    // Drops the peak left by decoding, whose buffer alone takes 72 million bytes, so that it isn't
    // reported for the first page.
    highestMemory();
    // The page is filled whatever its proportions: 0.83 across and 1.75 down. Lying on its side,
    // the picture has its 4000 rows across the page, which gives 1.24 and 1.17.
    constexpr float across = 4960.0f / kPhotoWidth, down = 7016.0f / kPhotoHeight;
    constexpr float turnedAcross = 4960.0f / kPhotoHeight, turnedDown = 7016.0f / kPhotoWidth;
    const cmnMatrix upright{across, 0, 0, down, 0, 0};
    // The shifts bring the turned picture back onto the page. For the quarter turn x becomes 4960
    // - 1.24 * y and y becomes 1.17 * x, so the corner 6000,4000 lands at 0,7016.
    const std::pair<const char*, cmnMatrix> turns[] = {
        {"  mirrored", {-across, 0, 0, down, kPageWidth, 0}},
        {"  a quarter turn", {0, turnedDown, -turnedAcross, 0, kPageWidth, 0}},
        {"  a half turn", {-across, 0, 0, -down, kPageWidth, kPageHeight}},
        {"  three quarter turns", {0, -turnedDown, turnedAcross, 0, 0, kPageHeight}},
    };
    const auto seconds = [&](const cmnMatrix& matrix, uint64_t megabytes, uint32_t filter = 0) {
        return pageSeconds({{data, matrix}}, megabytes, filter);
    };
    // Decoded whole, the picture takes about 69 MB: that fits into the first budget but not into
    // the second.
    for (const uint64_t megabytes : {200, 16}) {
        const double plain = seconds(upright, megabytes);
        const std::string name = "photograph, budget " + std::to_string(megabytes) + " MB";
        reportPage(name.c_str(), plain, decoding, "decoding");
        // Measured against the upright page of the same budget, not against decoding, so that the
        // ratio shows what the turn alone costs.
        for (const auto& [turn, matrix] : turns)
            reportPage(turn, seconds(matrix, megabytes), plain, "upright");
    }
    // 0.1 * 6000 = 600 pixels, an inch at 600 dpi.
    reportPage("  one inch wide", seconds({0.1f, 0, 0, 0.1f, 0, 0}, 16), decoding, "decoding");
    reportPage("photograph, bilinear, 64 MB", seconds(upright, 64, 1), decoding, "decoding");
    reportPage("photograph, bicubic, 64 MB", seconds(upright, 64, 2), decoding, "decoding");
    // atan(0.35 / 0.6) is 30 degrees. The shift of 1400 makes up for 0.35 * 4000, so the lower
    // left corner of the picture touches the left edge of the page.
    reportPage("photograph, turned by 30 degrees, 200 MB",
               seconds({0.6f, 0.35f, -0.35f, 0.6f, 1400, 0}, 200), decoding, "decoding");
}

// Six photographs, each 1.3 inches wide, a step apart.
double sixSeconds(const std::string& data, cmnVec2 step) {
    // A picture of 2800 by 3600 becomes 784 by 1008 pixels. Steps of 800 across put all six into
    // the same bands; steps of 1100 down keep them apart, the last one ending at 6508. Both
    // arrangements fit the page.
    std::vector<Picture> pictures;
    for (float i = 0; i < 6; ++i)
        pictures.push_back({data, {0.28f, 0, 0, 0.28f, i * step.x, i * step.y}});
    return pageSeconds(pictures, 200);
}

// Pages of markup, within a memory budget of 16 MB.
struct Drawing : TestRender {
    Drawing() : TestRender(kPageWidth, kPageHeight) {
        resolution(600);
        output.bandRows = kBandRows;
        // The output is told the height of a band, and the pixels it held before are given back,
        // so that they don't count as memory of the page.
        output.pixels.clear();
        output.pixels.shrink_to_fit();
        font.addUse();
    }
    // The page belongs to the base class and would otherwise outlive the font below, which its
    // letters may still use.
    ~Drawing() { page.reset(); }

    // Loading the markup isn't timed. Each run starts with a fresh copy of the page as loaded,
    // since optimize() and draw() work on `page` itself; the copying is part of the time.
    double seconds(const std::string& content) {
        load(content);
        const cmnRef<xamlFixedPage> original = page;
        return bestSeconds([&] {
            page = xamlCopy(*original);
            optimize();
            draw();
        });
    }

    // The order of these four matters: the stream is made from a view of `data`, and the font from
    // the rip and the stream.
    std::unique_ptr<pntFontRip> rip = pntFontRip::create(memory, configuration, nullptr);
    const std::string data = testFont(testDejaVu);
    const cmnRef<cmnStream> stream = cmnMake<cmnStreamMem>(std::string_view(data));
    pntFont font{*rip, u"/font.ttf", opcKindFont, &package.package, stream.get()};
};

// 69 lines, with baselines from 20 to 1108. A size of 13.3 units is 10 points.
std::string text() {
    std::string lines;
    for (int y = 20; y < 1120; y += 16)
        lines +=
            "<Glyphs FontUri='font.ttf' FontRenderingEmSize='13.3' Fill='#000000' OriginX='20'"
            " OriginY='" +
            std::to_string(y) +
            "' UnicodeString='The quick brown fox jumps over"
            " the lazy dog, and the dog, being lazy, lets it pass; and again.'/>";
    return lines;
}

// Every other one with an outline, every fifth one translucent.
std::string shapes() {
    // Shape 7 is opaque, has the colour 7 * 33331 = 0x038F65 and an outline, leans by 0.7 and
    // stands at 189,0. The colours all differ, as even 499 * 33331 stays below 2^24. The shapes
    // lie in 20 rows of 25, 27 units apart, and are up to 120 wide, so neighbours overlap.
    std::string paths;
    for (int i = 0; i < 500; ++i) {
        char path[400];
        std::snprintf(path, sizeof path,
                      "<Path Fill='#%s%06X' %s Data='M 0,60 C 0,-20 120,-20 120,60 L 90,140 60,100 "
                      "Q 20,160 0,60 Z' RenderTransform='1,0.%d,0,1,%d,%d'/>",
                      i % 5 ? "FF" : "80", i * 33331 & 0xFFFFFF,
                      i % 2 ? "Stroke='#000000' StrokeThickness='2'" : "", i % 10, i % 25 * 27,
                      i / 25 * 48);
        paths += path;
    }
    return paths;
}

void pages() {
    std::vector<uint8_t> band(size_t{kPageWidth} * 3 * kBandRows);
    // What can't be avoided: writing each byte of the page once, 1.9 MB a band and about 105 MB in
    // all.
    const double clearing = bestSeconds([&] {
        for (int32_t y = 0; y < kPageHeight; y += kBandRows) {
            std::fill(band.begin(), band.end(), uint8_t{255});
            // Tells the compiler that the band may be read here; otherwise it could drop the
            // fills, whose result is used nowhere.
            asm volatile("" ::"r"(band.data()) : "memory");
        }
    });
    Drawing drawing;
    // Setting up the Drawing, with its font, shouldn't count as memory of the empty page.
    highestMemory();
    const auto run = [&](const char* name, const std::string& content) {
        reportPage(name, drawing.seconds(content), clearing, "clearing the bands");
    };
    run("empty page", "");
    run("page of text", text());
    run("page of 500 shapes", shapes());
}

// Of the processor, for a page of markup with 300 images of 32 x 32 pixels.
double smallImagesSeconds(uint32_t kind, const std::string& data) {
    double best = 1e30;
    for (int run = 0; run < 3; ++run) {
        // New for each run, so that nothing is left over from the one before, and made before the
        // clock is read.
        Drawing drawing;
        const double start = processorSeconds();
        // The images must not move once the page refers to them, which a list ensures.
        std::list<pntImage> images;
        std::string markup;
        for (int i = 0; i < 300; ++i) {
            cmnString name;
            // The names "/0" to "/299" are those in the ImageSource of the paths. The data is the
            // same for all, but under different names they are 300 images.
            name.appendFormat("/%d", i);
            images
                .emplace_back(std::u16string(name.view()).c_str(), kind, &drawing.package.package,
                              drawing.colors, cmnMake<cmnStreamMem>(std::string_view(data)).get())
                .addUse();
            char path[400];
            std::snprintf(path, sizeof path,
                          "<Path Data='M 0,0 h 32 v 32 h -32 z' RenderTransform='1,0,0,1,%d,%d'>"
                          "<Path.Fill><ImageBrush ImageSource='/%d' Viewbox='0,0,32,32' "
                          "Viewport='0,0,32,32' ViewboxUnits='Absolute' ViewportUnits='Absolute'/>"
                          "</Path.Fill></Path>",
                          i % 20 * 38, i / 20 * 38, i);
            markup += path;
        }
        drawing.load(markup);
        drawing.optimize();
        drawing.draw();
        // The page goes before the images that its brushes use. Both go before the clock is read,
        // so giving them back is part of the time.
        drawing.page.reset();
        images.clear();
        best = std::min(best, processorSeconds() - start);
    }
    return best;
}

void pictures() {
    const TestFolder folder;
    folder.write("in.ppm", photograph());
    // Makes a baseline JPEG of the whole picture, a progressive one of 2800 by 3600 pixels without
    // reduced colour, and a corner of 32 by 32 as PNG and as JPEG XR. Joined by &&, the commands
    // stop at the first that fails, and then the measurements with pictures are left out.
    if (!folder.run(
            "cjpeg -quality 90 in.ppm > whole && pamcut 0 0 2800 3600 in.ppm | "
            "cjpeg -quality 90 -progressive -sample 1x1 > part && "
            "pamcut 0 0 32 32 in.ppm > small.pnm && pnmtopng -force small.pnm > small.png && "
            "JxrEncApp -i small.pnm -o small.jxr -c 9")) {
        std::puts("pictures not made");
        return;
    }
    wholePage(folder.read("whole"));

    // At most 1.5 times.
    const std::string part = folder.read("part");
    // In a column the pictures hardly share a band, which makes it the reference for the row,
    // where all six are needed in each band they touch.
    const double column = sixSeconds(part, {0, 1100});
    reportPage("six progressive photographs in a row", sixSeconds(part, {800, 0}), column,
               "in a column");

    // At most 3 times.
    const double asPng = smallImagesSeconds(opcKindPng, folder.read("small.png"));
    reportPage("page of 300 small JPEG XR images",
               smallImagesSeconds(opcKindJpegXr, folder.read("small.jxr")), asPng, "as PNG");
}

}  // namespace

int main() {
    filters();
    pages();
    pictures();
}
