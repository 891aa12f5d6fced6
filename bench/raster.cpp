// Draws pages of 600 dpi, A4, band by band: the time of each kind of object against something that
// can't be avoided.

#define DOCTEST_CONFIG_DISABLE  // the pages come from helpers of tests

#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "config/test_configuration.h"
#include "markup/test_render.h"
#include "measure.h"
#include "opentype/test_fonts.h"
#include "package/test_package.h"
#include "photograph.h"
#include "raster/draw_context.h"
#include "raster/glyphs/font_memory.h"
#include "raster/image.h"
#include "raster/test_output.h"

namespace {

constexpr int32_t kPageWidth = 4960, kPageHeight = 7016, kBandRows = 128;

// Of the process, in megabytes, since the last call.
double highestMemory() {
    double kilobytes = 0;
    std::ifstream status("/proc/self/status");
    for (std::string word; kilobytes == 0 && status >> word;)
        if (word == "VmHWM:")
            status >> kilobytes;
    std::ofstream("/proc/self/clear_refs") << 5;
    return kilobytes / 1024;
}

void reportPage(const char* name, double seconds, double fixedSeconds, const char* fixed) {
    report(name, 1 / seconds, "pages/s", seconds / fixedSeconds, fixed);
    std::printf("%-44s %10.1f MB\n", "", highestMemory());
}

struct Page {
    Page(uint32_t filter, uint64_t budget) : configuration(settings(filter)), memory(budget) {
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
    TestPackage package{Contents{{"a", ""}}};
    TestOutput output;
    TestConfiguration configuration;
    pntMemMgr memory;
    xpsProfile srgb{u"/srgb.icc", &package.package};
    pntColorMgr colors{configuration, output, memory};
    pntDrawContext context{colors, output, configuration};
};

double decodeSeconds(const std::string& data) {
    TestPackage package(Contents{{"a", ""}});
    const auto stream = cmnMake<cmnStreamMem>(std::string_view(data));
    std::vector<uint8_t> pixels(size_t{kPhotoWidth} * kPhotoHeight * 3);
    return bestSeconds([&] {
        xpsImage image(u"/image", opcKindJpeg, &package.package, stream.get());
        if (!image.decode({0, 0, kPhotoWidth, kPhotoHeight},
                          {pixels.data(), pixels.size(), kPhotoWidth * 3}))
            std::puts("decode failed");
    });
}

void photographs() {
    const TestFolder folder;
    folder.write("in.ppm", photograph());
    if (!folder.run("cjpeg -quality 90 in.ppm > a")) {
        std::puts("photographs not made");
        return;
    }
    const std::string data = folder.read("a");
    const double decoding = decodeSeconds(data);
    highestMemory();
    const auto stream = cmnMake<cmnStreamMem>(std::string_view(data));
    const struct {
        const char* name;
        uint32_t filter;
        uint64_t budget;
        cmnMatrix matrix;  // from pixels of the image to the page
    } cases[] = {
        {"photograph, a whole page", 0, 64, {0, 1.16933f, -1.24f, 0, 4960, 0}},
        {"  with 200 MB", 0, 200, {0, 1.16933f, -1.24f, 0, 4960, 0}},
        {"photograph across the page", 0, 64, {4960.0f / 6000, 0, 0, 4960.0f / 6000, 0, 0}},
        {"photograph, stretched", 0, 64, {4960.0f / 6000, 0, 0, 7016.0f / 4000, 0, 0}},
        {"  with 200 MB", 0, 200, {4960.0f / 6000, 0, 0, 7016.0f / 4000, 0, 0}},
        {"  bilinear", 1, 64, {4960.0f / 6000, 0, 0, 7016.0f / 4000, 0, 0}},
        {"  bicubic", 2, 64, {4960.0f / 6000, 0, 0, 7016.0f / 4000, 0, 0}},
        {"photograph, turned by 30 degrees", 0, 200, {0.6f, 0.35f, -0.35f, 0.6f, 1400, 0}},
    };
    for (const auto& c : cases) {
        Page page(c.filter, c.budget << 20);
        const double seconds = bestSeconds([&] {
            pntImage image(u"/image", opcKindJpeg, &page.package.package, page.colors,
                           stream.get());
            pntImagePlacement placement;
            image.sizeInDips(placement.viewbox.x1, placement.viewbox.y1);
            placement.viewport = {0, 0, kPhotoWidth, kPhotoHeight};
            placement.transform = c.matrix;
            for (int32_t y = 0; y < kPageHeight; y += kBandRows) {
                const cmnRectInt band{0, y, kPageWidth, std::min(y + kBandRows, kPageHeight)};
                if (!image.getTransformed(placement, page.colors.workFormat, band, 8, page.context))
                    std::puts("not drawn");
            }
        });
        reportPage(c.name, seconds, decoding, "decoding");
    }
}

// Pages of markup, within a memory budget of 16 MB.
struct Drawing : TestRender {
    Drawing() : TestRender(kPageWidth, kPageHeight) {
        resolution(600);
        output.bandRows = kBandRows;
        output.pixels.clear();
        output.pixels.shrink_to_fit();
        font.addUse();
    }
    ~Drawing() { page.reset(); }

    double seconds(const std::string& content) {
        load(content);
        const cmnRef<xamlFixedPage> original = page;
        return bestSeconds([&] {
            page = xamlCopy(*original);
            optimize();
            draw();
        });
    }

    std::unique_ptr<pntFontRip> rip = pntFontRip::create(memory, configuration, nullptr);
    const std::string data = testFont(testDejaVu);
    const cmnRef<cmnStream> stream = cmnMake<cmnStreamMem>(std::string_view(data));
    pntFont font{*rip, u"/font.ttf", opcKindFont, &package.package, stream.get()};
};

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
    const double clearing = bestSeconds([&] {
        for (int32_t y = 0; y < kPageHeight; y += kBandRows) {
            std::fill(band.begin(), band.end(), uint8_t{255});
            asm volatile("" ::"r"(band.data()) : "memory");
        }
    });
    Drawing drawing;
    highestMemory();
    const auto run = [&](const char* name, const std::string& content) {
        reportPage(name, drawing.seconds(content), clearing, "clearing the bands");
    };
    run("empty page", "");
    run("page of text", text());
    run("page of 500 shapes", shapes());
}

}  // namespace

int main() {
    pages();
    photographs();
}
