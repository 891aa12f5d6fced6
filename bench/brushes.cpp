// A letter page at 600 dots per inch, filled with tiles and pictures.

#define DOCTEST_CONFIG_DISABLE  // the pages come from helpers of tests

#include <string>
#include <vector>

#include "markup/test_render.h"
#include "measure.h"
#include "raster/image.h"

namespace {

struct Pages : TestRender {
    // The size is in pixels: 8.5 inches * 600 = 5100 and 11 inches * 600 = 6600.
    Pages() : TestRender(5100, 6600) {
        resolution(600);
        output.bandRows = 256;
        image.addUse();
        xpsImageInfo info;
        info.width = info.height = 256;
        info.format = {xpsPixelRgb, 3, 24, 8, 0};
        std::vector<uint8_t> pixels(3 * 256 * 256);
        // Values climb by 7 in every 5 bytes and wrap at 256: byte 5 gets 7, byte 183 gets 256,
        // stored as 0.
        for (size_t i = 0; i < pixels.size(); ++i)
            pixels[i] = static_cast<uint8_t>(i * 7 / 5);
        image.encode(info, {pixels.data(), pixels.size(), 0});
    }
    double seconds(const std::string& fill) {
        load("<Path Data='M 0,0 H 816 V 1056 H 0 Z'><Path.Fill>" + fill + "</Path.Fill></Path>");
        // Each round optimizes and draws a fresh copy of the loaded tree; otherwise later rounds
        // would start from one already optimized. The copying is timed, the parsing is not.
        const cmnRef<xamlFixedPage> original = page;
        return bestSeconds([&] {
            page = xamlCopy(*original);
            optimize();
            draw();
        });
    }
    // Initialized after the base class, whose package and colours it takes, and before the
    // constructor's body, which encodes into it.
    pntImage image{u"/image.png", opcKindPng, &package.package, colors,
                   cmnMake<cmnStreamMemGrow>().get()};
};

}  // namespace

int main() {
    Pages pages;
    const double solid = pages.seconds("<SolidColorBrush Color='#336699'/>");
    const double megapixels = 5100.0 * 6600 / 1e6;
    const auto run = [&](const char* what, const std::string& fill) {
        const double seconds = pages.seconds(fill);
        report(what, megapixels / seconds, "Mpixel/s", seconds / solid, "the time of one colour");
    };
    // The blanks at both ends keep the attributes apart when the strings are joined.
    const std::string units = " ViewboxUnits='Absolute' ViewportUnits='Absolute' ";
    const auto image = [&](const std::string& box) {
        return "<ImageBrush ImageSource='/image.png' Viewbox='0,0,256,256'" + units + box + "/>";
    };
    const auto visual = [&](const std::string& box) {
        return "<VisualBrush Viewbox='0,0,10,10'" + units + box +
               "><VisualBrush.Visual><Canvas><Path Fill='#EEEEEE' Data='M 0,0 H 10 V 10 H 0 Z'/>"
               "<Path Fill='#CC0000' Data='M 5,0 L 10,5 5,10 0,5 Z'/></Canvas>"
               "</VisualBrush.Visual></VisualBrush>";
    };
    // A pure rotation, as 0.8 * 0.8 + 0.6 * 0.6 = 1, so the tiles keep their size.
    const std::string turned = " Transform='0.8,0.6,-0.6,0.8,0,0'";
    run("picture", image("Viewport='0,0,816,1056'"));
    // 32 units of 1/96 inch are 32 * 600 / 96 = 200 pixels.
    run("picture in tiles of 200 pixels", image("Viewport='0,0,32,32' TileMode='Tile'"));
    run("the same, turned", image("Viewport='0,0,32,32' TileMode='Tile'" + turned));
    run("pattern of 10 pixels", visual("Viewport='0,0,1.6,1.6' TileMode='Tile'"));
    run("the same, turned", visual("Viewport='0,0,1.6,1.6' TileMode='Tile'" + turned));
    // 10 units are 62.5 pixels. Neighbouring tiles are mirrored, so the pattern repeats after two
    // of them, 125 pixels.
    run("pattern of 60 pixels", visual("Viewport='0,0,10,10' TileMode='FlipXY'"));
    run("pattern of 2000 pixels", visual("Viewport='0,0,320,320' TileMode='Tile'"));
    return 0;
}
