// Draws a page of 600 dpi, A4, band by band: the time of each kind of object against something that
// can't be avoided.
#include <memory>
#include <string>
#include <vector>

#include "config/test_configuration.h"
#include "measure.h"
#include "package/test_package.h"
#include "raster/draw_context.h"
#include "raster/image.h"
#include "raster/test_output.h"

namespace {

constexpr int32_t kPageWidth = 4960, kPageHeight = 7016, kBandRows = 128;
constexpr uint32_t kWidth = 6000, kHeight = 4000;

// Soft shapes with the noise of a camera.
std::string photograph() {
    std::string text = "P6\n" + std::to_string(kWidth) + " " + std::to_string(kHeight) + "\n255\n";
    text.reserve(text.size() + size_t{kWidth} * kHeight * 3);
    uint32_t random = 1;
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < kWidth; ++x)
            for (uint32_t c = 0; c < 3; ++c) {
                random = random * 1664525 + 1013904223;
                const uint32_t shape = (x * x + y * y * (c + 1)) >> 17 & 255;
                text +=
                    static_cast<char>((shape < 128 ? shape : 255 - shape) + 60 + (random >> 27));
            }
    return text;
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
    std::vector<uint8_t> pixels(size_t{kWidth} * kHeight * 3);
    return bestSeconds([&] {
        xpsImage image(u"/image", opcKindJpeg, &package.package, stream.get());
        if (!image.decode({0, 0, kWidth, kHeight}, {pixels.data(), pixels.size(), kWidth * 3}))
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
            placement.viewport = {0, 0, kWidth, kHeight};
            placement.transform = c.matrix;
            for (int32_t y = 0; y < kPageHeight; y += kBandRows) {
                const cmnRectInt band{0, y, kPageWidth, std::min(y + kBandRows, kPageHeight)};
                if (!image.getTransformed(placement, page.colors.workFormat, band, 8, page.context))
                    std::puts("not drawn");
            }
        });
        report(c.name, 1 / seconds, "pages/s", seconds / decoding, "decoding");
    }
}

}  // namespace

int main() {
    photographs();
}
