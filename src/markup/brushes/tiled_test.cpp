#include "markup/brushes/tiled.h"

#include <doctest/doctest.h>

#include <cmath>

#include "markup/brushes/image.h"
#include "markup/path/path.h"
#include "markup/test_render.h"
#include "raster/image.h"

namespace {

// Pages with an image part "/image.png" of 8 x 6 pixels, no two of which are alike.
struct Pictures : TestRender {
    static constexpr int kWidth = 8, kHeight = 6;

    Pictures(uint32_t width, uint32_t height, bool alpha = false) : TestRender(width, height) {
        xpsImageInfo info;
        info.width = kWidth;
        info.height = kHeight;
        info.format = alpha ? xpsPixelFormat{xpsPixelRgb | xpsPixelAlpha, 4, 32, 8, 0}
                            : xpsPixelFormat{xpsPixelRgb, 3, 24, 8, 0};
        std::vector<uint8_t> pixels;
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                for (const int shift : {16, 8, 0})
                    pixels.push_back(static_cast<uint8_t>(colorAt(x, y) >> shift));
                if (alpha)
                    pixels.push_back(x < kWidth / 2 ? 255 : 128);
            }
        image.addUse();
        CHECK(image.encode(info, {pixels.data(), pixels.size(), 0}));
    }
    static uint32_t colorAt(int x, int y) {
        return static_cast<uint32_t>((40 + 25 * x) << 16 | (30 + 30 * y) << 8 | 100);
    }

    static std::string brush(const std::string& attributes) {
        return "<ImageBrush ImageSource='/image.png' ViewboxUnits='Absolute' "
               "ViewportUnits='Absolute' " +
               attributes + "/>";
    }
    static std::string visualBrush(const std::string& attributes, const std::string& visual) {
        return "<VisualBrush ViewboxUnits='Absolute' ViewportUnits='Absolute' " + attributes +
               "><VisualBrush.Visual>" + visual + "</VisualBrush.Visual></VisualBrush>";
    }
    // The same pixels as the image has.
    static std::string visual() {
        std::string all = "<Canvas>";
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                char path[100];
                std::snprintf(path, sizeof path,
                              "<Path Fill='#%06X' Data='M %d,%d h 1 v 1 h -1 Z'/>", colorAt(x, y),
                              x, y);
                all += path;
            }
        return all + "</Canvas>";
    }
    std::string everywhere(const std::string& fill, const std::string& attributes = "") const {
        const std::string x = std::to_string(side.x1), y = std::to_string(side.y1);
        return "<Path Data='M 0,0 L " + x + ",0 " + x + "," + y + " 0," + y + " Z' " + attributes +
               "><Path.Fill>" + fill + "</Path.Fill></Path>";
    }

    pntImage image{u"/image.png", opcKindPng, &package.package, colors,
                   cmnMake<cmnStreamMemGrow>().get()};
};

std::string numbers(const cmnMatrix& m) {
    std::string text;
    for (const float value : {m.m11, m.m12, m.m21, m.m22, m.dx, m.dy})
        text += (text.empty() ? "" : ",") + std::to_string(value);
    return text;
}

// The pixel of the image that lies at a place of the device.
uint32_t reference(const cmnMatrix& fromDevice, const cmnRect& viewport, uint32_t mode, double x,
                   double y) {
    const double bx = x * fromDevice.m11 + y * fromDevice.m21 + fromDevice.dx;
    const double by = x * fromDevice.m12 + y * fromDevice.m22 + fromDevice.dy;
    const auto place = [](double at, double size, bool mirrors, int pixels) {
        const double tile = std::floor(at / size);
        double part = at / size - tile;
        if (mirrors && std::fmod(tile, 2) != 0)
            part = 1 - part;
        return std::min(static_cast<int>(part * pixels), pixels - 1);
    };
    return Pictures::colorAt(
        place(bx - viewport.x0, cmnRectWidth(viewport), mode == 2 || mode == 4, Pictures::kWidth),
        place(by - viewport.y0, cmnRectHeight(viewport), mode == 3 || mode == 4,
              Pictures::kHeight));
}

}  // namespace

TEST_CASE("tiles lie where a plain look-up puts them, at any angle and without a seam") {
    const char* const modes[] = {"None", "Tile", "FlipX", "FlipY", "FlipXY"};
    const struct {
        float degrees, scale, width, height;
        double distance;  // how far a pixel may have moved: tiles lie on whole pixels
    } cases[] = {
        {0, 1, 16, 12, 0},    {0, 1, 20.5f, 13.3f, 1.5}, {90, 1, 16, 12, 0},
        {180, 1, 16, 12, 0},  {1, 1, 24, 18, 1.5},       {30, 1, 24, 18, 1.5},
        {45, 1, 40, 30, 1.5}, {-77, 1, 25.7f, 18, 1.5},  {3, 9, 24, 18, 1.5},
        {0, 9, 24, 18, 0},
    };
    Pictures page(150, 130);
    page.output.bandRows = 29;
    const std::string visual = Pictures::visual();
    for (const auto& [degrees, scale, width, height, distance] : cases) {
        for (uint32_t test = 0; test < 8; ++test) {
            const uint32_t mode = test % 4 + 1;
            const bool isVisual = test > 3;
            CAPTURE(isVisual);
            CAPTURE(degrees);
            CAPTURE(scale);
            CAPTURE(width);
            CAPTURE(mode);
            const cmnRect viewport{10, 10, 10 + width, 10 + height};
            cmnMatrix matrix, back;
            matrix.rotate(degrees);
            matrix.scale(scale, scale);
            matrix.translate(50, 40);
            REQUIRE(matrix.invert(&back));
            const std::string attributes = "Viewbox='0,0,8,6' Viewport='10,10," +
                                           std::to_string(width) + "," + std::to_string(height) +
                                           "' TileMode='" + modes[mode] + "' Transform='" +
                                           numbers(matrix) + "'";
            page.render(page.everywhere(isVisual ? Pictures::visualBrush(attributes, visual)
                                                 : Pictures::brush(attributes)));
            const auto isNear = [&](int x, int y) {
                for (double dy = -distance - 0.01; dy <= distance + 0.01; dy += 0.25)
                    for (double dx = -distance - 0.01; dx <= distance + 0.01; dx += 0.25)
                        if (page.at(x, y) ==
                            reference(back, viewport, mode, x + 0.5 + dx, y + 0.5 + dy))
                            return true;
                return false;
            };
            int wrong = 0;
            for (int y = 0; y < page.side.y1; ++y)
                for (int x = 0; x < page.side.x1; ++x)
                    wrong += !isNear(x, y);
            CHECK(wrong == 0);
        }
    }
}
