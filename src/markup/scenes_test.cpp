/*
 * Renders made-up pages three times each, in one band, in bands of 50 rows with another bitmap
 * held in memory, and in bands of a single row, and expects the same pixels. Author makes the
 * markup from random numbers, nesting canvases and visual brushes to a limited depth. Scene
 * supplies the font and the two images that the markup names and is built anew for each run. The
 * first run of a page gives the pixels that the others are compared with.
 */
#include <doctest/doctest.h>

#include <random>

#include "markup/test_render.h"
#include "opentype/test_fonts.h"
#include "raster/glyphs/font_memory.h"
#include "raster/image.h"

namespace {

struct Scene : TestRender {
    Scene() : TestRender(400, 320) {
        // Page units are scaled by 131/96, about 1.36, so edges seldom fall on whole pixels.
        // Points of up to 300 x 240 units reach 409 x 327 pixels, a little beyond the side.
        resolution(131);
        font.addUse();
        xpsImageInfo info;
        info.width = 150;
        info.height = 110;
        std::vector<uint8_t> pixels(4 * info.width * info.height);
        // A row of the translucent image has 150 * 4 = 600 bytes, so i / 600 is the row, and the
        // first 5 of every 20 rows get an alpha of 0. Elsewhere alpha varies like the colours:
        // byte 3003, in row 5, gets 4204 % 256 = 108.
        for (size_t i = 0; i < pixels.size(); ++i)
            pixels[i] = static_cast<uint8_t>(i % 4 == 3 && i / 600 % 20 < 5 ? 0 : i * 7 / 5);
        info.format = {xpsPixelRgb, 3, 24, 8, 0};
        opaque.encode(info, {pixels.data(), pixels.size(), 0});
        info.format = {xpsPixelRgb | xpsPixelAlpha, 4, 32, 8, 0};
        translucent.encode(info, {pixels.data(), pixels.size(), 0});
        for (pntImage* image : {&opaque, &translucent})
            image->addUse();
    }
    // The page belongs to the base and would outlive the images and the font, which are members
    // here. So it is let go first.
    ~Scene() { page.reset(); }

    cmnRef<cmnStream> file() { return cmnMake<cmnStreamMemGrow>(); }
    // The names of the images and the font are those that Author writes into ImageSource and
    // FontUri.
    pntImage opaque{u"/0.png", opcKindPng, &package.package, colors, file().get()};
    pntImage translucent{u"/1.png", opcKindPng, &package.package, colors, file().get()};
    std::unique_ptr<pntFontRip> rip = pntFontRip::create(memory, configuration, nullptr);
    // The stream views this string, and the font is made from the stream and the rip. Members are
    // built from the top down and freed in reverse, so they must keep this order.
    const std::string data = testFont(testDejaVu);
    const cmnRef<cmnStream> stream = cmnMake<cmnStreamMem>(std::string_view(data));
    pntFont font{*rip, u"/font.ttf", opcKindFont, &package.package, stream.get()};
};

// Makes up elements of all kinds, with all that they can have.
class Author {
  public:
    explicit Author(uint32_t seed) : random_(seed) {}

    // No element lies deeper than 3. From there on only the first two kinds are chosen, so
    // canvases end, and brush() makes visual brushes only up to depth 1, whose content is then at
    // 2 at most.
    std::string element(int depth = 0) {
        const char* const kinds[] = {"Glyphs", "Path", "Path", "Canvas"};
        const std::string kind = kinds[below(depth > 2 ? 2 : 4)];
        std::string out = "<" + kind, inner;
        if (kind == "Glyphs") {
            out += " FontUri='font.ttf' UnicodeString='Hagjy Wq' FontRenderingEmSize='" +
                   numbers({{5, 60}}) + "' OriginX='" + numbers({{0, 200}}) + "' OriginY='" +
                   numbers({{0, 250}}) + "' StyleSimulations='" +
                   (below(2) ? "None'" : "BoldItalicSimulation'");
        } else if (kind == "Path") {
            out += " Data='" + shape() + "' Stroke='" + color() + "' StrokeThickness='" +
                   numbers({{0, 9}}) + "'";
        } else {
            for (uint32_t i = below(3) + 1; i--;)
                inner += element(depth + 1);
        }
        // The number has two digits, from 10 to 99, so the opacity is 0.10 to 0.99 without any
        // padding.
        if (!below(4))
            out += " Opacity='0." + std::to_string(below(90) + 10) + "'";
        if (!below(4))
            out += " Clip='" + shape() + "'";
        if (!below(4))
            out += " RenderTransform='" + transform() + "'";
        if (kind != "Canvas")
            inner = part(kind + ".Fill", brush(depth));
        // Put in front, since a canvas must have its properties before its children. The mask
        // counts as one level deeper, which limits visual brushes within masks further.
        if (!below(5))
            inner = part(kind + ".OpacityMask", brush(depth + 1)) + inner;
        return out + ">" + inner + "</" + kind + ">";
    }

  private:
    uint32_t below(uint32_t end) { return random_() % end; }
    // One within each range.
    std::string numbers(std::initializer_list<std::pair<int, int>> ranges) {
        std::string out;
        for (const auto& [low, high] : ranges) {
            // Steps of a tenth, without the upper end: {5, 60} has 550 values, from 5.0 to 59.9.
            const uint32_t tenths = below(static_cast<uint32_t>(high - low) * 10);
            out += (out.empty() ? "" : ",") + std::to_string(low + tenths / 10.0);
        }
        return out;
    }
    std::string point() { return numbers({{0, 300}, {0, 240}}); }
    std::string color() {
        char text[10];
        // Half of the colours are opaque. The text is a number sign and eight digits, which with
        // the final zero fill the 10 bytes.
        std::snprintf(text, sizeof text, "#%02X%06X", below(2) ? 255 : below(256),
                      below(0x1000000));
        return text;
    }
    std::string transform() {
        // Unchanged, a quarter turn, mirrored, and a slanted turn that keeps sizes, as 0.8 and 0.6
        // squared add up to 1. The offset brings most of what was turned away back onto the page.
        const char* const turns[] = {"1,0,0,1,", "0,1,-1,0,", "-1,0,0,1,", "0.8,0.6,-0.6,0.8,"};
        return turns[below(4)] + numbers({{50, 250}, {0, 150}});
    }
    std::string shape() {
        std::string out = "M " + point();
        // Two to six segments, of which about a third are curves with two control points before
        // their end.
        for (uint32_t i = below(5) + 2; i--;) {
            out += below(3) ? " L " : " C " + point() + " " + point() + " ";
            out += point();
        }
        return out + " Z";
    }
    static std::string part(const std::string& name, const std::string& content) {
        return "<" + name + ">" + content + "</" + name + ">";
    }
    std::string brush(int depth) {
        // Of the numbers, 2 and 3 both mean an image, and 4 a visual brush, which can't come up
        // below depth 1.
        const uint32_t kind = below(depth > 1 ? 4 : 5);
        if (kind == 0)
            return "<SolidColorBrush Color='" + color() + "'/>";
        if (kind == 1) {
            const std::string stops = "<GradientStop Offset='0' Color='" + color() +
                                      "'/><GradientStop Offset='1' Color='" + color() + "'/>";
            return "<LinearGradientBrush MappingMode='Absolute' StartPoint='" + point() +
                   "' EndPoint='" + point() + "'>" +
                   part("LinearGradientBrush.GradientStops", stops) + "</LinearGradientBrush>";
        }
        const char* const modes[] = {"None", "Tile", "FlipX", "FlipXY"};
        const std::string tile = " ViewboxUnits='Absolute' ViewportUnits='Absolute' TileMode='" +
                                 std::string(modes[below(4)]) + "' Transform='" + transform() +
                                 "' Viewport='" +
                                 numbers({{0, 100}, {0, 100}, {10, 250}, {10, 250}}) + "'";
        if (kind < 4)
            return "<ImageBrush Viewbox='0,0,150,110' ImageSource='/" + std::to_string(below(2)) +
                   ".png'" + tile + "/>";
        return "<VisualBrush Viewbox='0,0,300,240'" + tile + ">" +
               part("VisualBrush.Visual", element(depth + 1)) + "</VisualBrush>";
    }

    std::mt19937 random_;
};

}  // namespace

TEST_CASE("a page has the same pixels in any bands and with little memory") {
    for (uint32_t seed = 70; seed < 152; ++seed) {  // some of these have found faults
        Author author(seed);
        const std::string content = author.element() + author.element() + author.element();
        CAPTURE(content);
        std::vector<uint32_t> whole;
        // The side has 320 rows, so the first run needs one band, the second six of 50 and one of
        // 20, the third 320.
        for (const uint32_t rows : {320, 50, 1}) {
            Scene scene;
            // Takes all the memory but what the page can't do without.
            pntFormat_t format = testFormat(99, {testPlane(8, 1, 0)});
            // Only the run with 50 rows really holds pixels here; in the others one side is 0. It
            // has to live until the page is rendered.
            pntBitmapManaged others(format, rows == 50 ? 4000 : 0, 4000, scene.colors, 0);
            scene.output.bandRows = rows;
            scene.render(content);
            if (whole.empty())
                whole = scene.output.pixels;
            // The second parentheses keep doctest from splitting the comparison and printing both
            // sides, 128,000 numbers each.
            CHECK((scene.output.pixels == whole));
        }
    }
}
