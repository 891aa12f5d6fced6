/*
 * Renders small pages with image and visual brushes and compares the pixels with what plain
 * arithmetic expects. The colours of the test image tell its column and row, so a pixel on the
 * page shows which part of the content went there. Pictures sets up that image and builds markup
 * for it, and also a visual made of the same coloured squares, so that both kinds of brush can be
 * held to one expectation. Many tests pick sizes and resolutions that put tile edges on known
 * fractions of a pixel.
 */
#include "markup/brushes/tiled.h"

#include <doctest/doctest.h>

#include <array>
#include <cmath>
#include <map>
#include <numbers>
#include <set>

#include "markup/brushes/image.h"
#include "markup/path/path.h"
#include "markup/test_render.h"
#include "raster/image.h"

namespace {

// Pages with an image part "/image.png" of 8 x 6 pixels, no two of which are alike.
struct Pictures : TestRender {
    // The steps in colorAt fit this size: red reaches 40 + 25 * 7 = 215 and green 30 + 30 * 5 =
    // 180, both within a byte.
    static constexpr int kWidth = 8, kHeight = 6;

    // With alpha, columns 0 to 3 are opaque and columns 4 to 7 have an alpha of 128.
    Pictures(uint32_t width, uint32_t height, bool alpha = false,
             const cfgSettings& settings = withThinStrokes())
        : TestRender(width, height, settings) {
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
        // Markup can refer to a part once it has a relation to the page; the test of image brush
        // names shows what happens to a profile without one.
        image.addUse();
        CHECK(image.encode(info, {pixels.data(), pixels.size(), 0}));
    }
    // Red counts columns, green counts rows, and blue stays at 100. Column 2 of row 3 is 0x5A7864:
    // 90, 120, 100.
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
        // One path for each pixel of the image, a unit square in size, so a viewbox of 0,0,8,6
        // suits the visual and the image alike.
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

// The order in which markup lists the six numbers of a matrix.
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
    // Finds the tile by rounding down, which also holds left of the viewport, and then the place
    // inside of it. With a size of 24 and 8 pixels, -3 lies in tile -1 at 0.875, which is pixel 7,
    // or pixel 1 when mirrored. A mirrored part can be exactly 1, so the result is limited to the
    // last pixel.
    const auto place = [](double at, double size, bool mirrors, int pixels) {
        const double tile = std::floor(at / size);
        double part = at / size - tile;
        if (mirrors && std::fmod(tile, 2) != 0)
            part = 1 - part;
        return std::min(static_cast<int>(part * pixels), pixels - 1);
    };
    // Modes are the values of xamlTileMode: 2 and 4 mirror along x, 3 and 4 along y.
    return Pictures::colorAt(
        place(bx - viewport.x0, cmnRectWidth(viewport), mode == 2 || mode == 4, Pictures::kWidth),
        place(by - viewport.y0, cmnRectHeight(viewport), mode == 3 || mode == 4,
              Pictures::kHeight));
}

}  // namespace

// Looks each device pixel up through the inverse matrix and accepts a colour that the look-up
// finds within the case's distance. Paper showing through a seam would have none of the image's
// colours and count as wrong.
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
    // 130 rows don't divide evenly by 29, and tiles are cut by the borders of bands at changing
    // heights.
    page.output.bandRows = 29;
    const std::string visual = Pictures::visual();
    for (const auto& [degrees, scale, width, height, distance] : cases) {
        // The first four are images and the other four visuals, each in the modes 1 to 4; None is
        // left out.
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
            // Tries places around the middle of the pixel in steps of a quarter. The extra 0.01
            // keeps rounding from dropping the last step. With a distance of 0 a single place is
            // tried, 0.01 off the middle; with 1.5 there are 13 in each direction.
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

// Checks upright tiles, also turned by a right angle or mirrored, against whole-number arithmetic.
// Each device pixel must show an image pixel that can lie there, and each tile that is wholly on
// the page must show all 48 colours, so no row or column may get lost in rounding.
TEST_CASE("every row and column of an upright tile prints, wherever the tile lies") {
    // Places are in hundredths of a unit, and a pixel has eight of these: edges follow from whole
    // numbers alone.
    constexpr int64_t kPixel = 8;
    // Rounds to the nearest pixel, and halves up: 11 is 1.375 pixels and gives 1, while 12 is 1.5
    // and gives 2.
    const auto edge = [](int64_t place) {
        return static_cast<int32_t>(std::floor((static_cast<double>(place) + kPixel / 2) / kPixel));
    };
    // Along one axis of the device: where the viewport begins there, and which way.
    struct Side {
        int64_t start;
        int64_t size;
        int pixels;  // of the image
        bool reversed;
        bool mirrors;
    };
    struct Place {
        int32_t from, to;  // of the tile
        int first, last;   // of the image's pixels that may be here
    };
    // Finds the tile that holds a device pixel, and the image pixels that may be seen there. The
    // search begins two tiles early, since the division rounds towards zero and edges are rounded
    // too, and moves on until a tile ends behind the pixel.
    const auto placeOf = [&](const Side& side, int32_t pixel, int slack) {
        int64_t tile = (pixel * kPixel - side.start) / side.size - 2;
        while (edge(side.start + (tile + 1) * side.size) <= pixel)
            ++tile;
        Place place{edge(side.start + tile * side.size), edge(side.start + (tile + 1) * side.size),
                    0, 0};
        const int size = place.to - place.from, at = pixel - place.from;
        // These are the image pixels that the device pixel overlaps, widened by the slack. In a
        // tile 12 wide with 8 image pixels, device pixel 1 gets 1 * 8 / 12 = 0 to (2 * 8 - 1) / 12
        // = 1.
        place.first = std::max(at - slack, 0) * side.pixels / size;
        place.last = (std::min(at + 1 + slack, size) * side.pixels - 1) / size;
        // A mirrored tile on a reversed axis runs forward again, hence the comparison. Otherwise
        // the range is counted from the other end: 0 to 1 of 8 becomes 6 to 7.
        if (side.reversed != (side.mirrors && tile & 1)) {
            place = {place.from, place.to, side.pixels - 1 - place.last,
                     side.pixels - 1 - place.first};
        }
        return place;
    };

    constexpr int32_t kWidth = 75, kHeight = 58;
    Pictures page(kWidth, kHeight);
    // A unit is 12.5 pixels at this resolution, so a hundredth of it is an eighth of a pixel, as
    // kPixel says.
    page.resolution(1200);
    page.output.bandRows = 23;
    const std::string visual = Pictures::visual();
    uint32_t random = 1;
    // A generator with a fixed start, so that a failure comes back in the next run. The lowest 8
    // bits are dropped because they repeat after few steps.
    const auto upTo = [&](int64_t end) {
        random = random * 1664525 + 1013904223;
        return static_cast<int64_t>(random >> 8) % end;
    };
    for (int test = 0; test < 400; ++test) {
        // Whole tiles that begin in the middle of a pixel, perhaps far away, or any.
        const bool isWhole = upTo(2);
        // Whole tiles begin up to 6999.5 pixels away, the others within the first 63 pixels.
        const auto place = [&] { return isWhole ? kPixel / 2 + kPixel * upTo(7000) : upTo(500); };
        // At least as many device pixels as the image has, or there would be no room for each row
        // and column. The upper end is not reached.
        const auto size = [&](int64_t least, int64_t most) {
            return isWhole ? kPixel * (least + upTo(most - least))
                           : kPixel * least + upTo(kPixel * (most - least));
        };
        const bool turned = upTo(2), isVisual = upTo(2);
        const int64_t signX = upTo(2) ? 1 : -1, signY = upTo(2) ? 1 : -1;
        const int64_t mode = 1 + upTo(4), most = upTo(2) ? 12 : 50;
        const int64_t x = place(), y = place(), moveX = place(), moveY = place(),
                      width = size(Pictures::kWidth, most), height = size(Pictures::kHeight, most);
        // A negative sign turns the range around, so its end becomes its start. From 4 with a
        // length of 64 and a move of 100, it covers 32 to 96.
        const auto begin = [](int64_t sign, int64_t at, int64_t length, int64_t move) {
            return (sign > 0 ? at : -at - length) + move;
        };
        // When the tile is turned, the viewport's height and y run along the device's columns, and
        // its width and x along the rows. Start, size, direction and mirroring must be exchanged
        // together. An even mode mirrors along x, one above 2 along y.
        const Side columns{
            begin(turned ? signY : signX, turned ? y : x, turned ? height : width, moveX),
            turned ? height : width, turned ? Pictures::kHeight : Pictures::kWidth,
            (turned ? signY : signX) < 0, turned ? mode > 2 : mode % 2 == 0},
            rows{begin(turned ? signX : signY, turned ? x : y, turned ? width : height, moveY),
                 turned ? width : height, turned ? Pictures::kWidth : Pictures::kHeight,
                 (turned ? signX : signY) < 0, turned ? mode % 2 == 0 : mode > 2};
        char box[200];
        std::snprintf(box, sizeof box,
                      "Viewbox='0,0,8,6' Viewport='%g,%g,%g,%g' TileMode='%s' "
                      "Transform='%d,%d,%d,%d,%g,%g'",
                      x / 100.0, y / 100.0, width / 100.0, height / 100.0,
                      std::array{"Tile", "FlipX", "FlipY", "FlipXY"}[mode - 1],
                      turned ? 0 : int(signX), turned ? int(signX) : 0, turned ? int(signY) : 0,
                      turned ? 0 : int(signY), moveX / 100.0, moveY / 100.0);
        CAPTURE(std::string(box));
        CAPTURE(isVisual);
        page.render(
            page.everywhere(isVisual ? Pictures::visualBrush(box, visual) : Pictures::brush(box)));

        int wrong = 0;
        // Keyed by the corner of the tile on the page.
        std::map<std::pair<int32_t, int32_t>, std::set<uint32_t>> seen;  // of whole tiles
        for (int32_t py = 0; py < kHeight; ++py) {
            const Place row = placeOf(rows, py, isVisual);
            for (int32_t px = 0; px < kWidth; ++px) {
                const Place column = placeOf(columns, px, isVisual);
                const Place &across = turned ? row : column, &down = turned ? column : row;
                const uint32_t rgb = page.at(px, py);
                bool right = false;
                for (int i = across.first; i <= across.last; ++i)
                    for (int j = down.first; j <= down.last; ++j)
                        right = right || rgb == Pictures::colorAt(i, j);
                // Visuals have a slack of one device pixel on either side, images none.
                wrong += !right;
                // A tile that the page cuts off can't show all colours, so it is left out here.
                if (column.from >= 0 && column.to <= kWidth && row.from >= 0 && row.to <= kHeight)
                    seen[{column.from, row.from}].insert(rgb);
            }
        }
        for (const auto& [tile, colors] : seen)
            wrong += colors.size() != Pictures::kWidth * Pictures::kHeight;
        CHECK(wrong == 0);
    }
}

// A shear along one axis leaves the rows or the columns of the image straight. These are two
// pixels wide, so the content two pixels further must be the next row or column, over the borders
// of tiles too.
TEST_CASE("what a shear leaves level or upright of a tile prints, wherever the tile lies") {
    // Rows and columns of two pixels, which begin in the middle of one.
    Pictures page(75, 58);
    page.resolution(300);
    const std::string visual = Pictures::visual();
    // The two lowest bits of the counter pick the brush and the shear, so each pairing gets ten
    // places.
    for (int at = 0; at < 40; ++at) {
        const bool isVisual = at & 1, isLevel = at & 2;
        // A pixel is 0.32 units at 300 dpi, so tiles begin at 0.5, 1.5, 2.5 pixels and so on. The
        // viewport of 5.12 by 3.84 is 16 by 12 pixels.
        const double place = 0.32 * at + 0.16;
        char box[200];
        std::snprintf(box, sizeof box,
                      "Viewbox='0,0,8,6' Viewport='%g,%g,5.12,3.84' TileMode='Tile' "
                      "Transform='%s,0,0'",
                      place, place, isLevel ? "1,0,0.3,1" : "1,0.3,0,1");
        CAPTURE(std::string(box));
        CAPTURE(isVisual);
        page.render(
            page.everywhere(isVisual ? Pictures::visualBrush(box, visual) : Pictures::brush(box)));
        // The number of the row or column of the image.
        const auto numberAt = [&](uint32_t x, uint32_t y) {
            // The inverse of colorAt: a green of 120 is row 3, a red of 90 is column 2.
            return isLevel ? ((page.at(x, y) >> 8 & 255) - 30) / 30
                           : ((page.at(x, y) >> 16 & 255) - 40) / 25;
        };
        // The loops begin at 2 because each pixel is compared with the one two before it. After
        // the last row or column comes number 0 of the next tile.
        int wrong = 0;
        for (uint32_t y = 2; y < 58; ++y)
            for (uint32_t x = 2; x < 75; ++x)
                wrong += numberAt(x, y) != (isLevel ? (numberAt(x, y - 2) + 1) % Pictures::kHeight
                                                    : (numberAt(x - 2, y) + 1) % Pictures::kWidth);
        CHECK(wrong == 0);
    }
}

// Counts the pixels that a picture changes on a green page. Green works as a marker because the
// image has blue in each pixel, which still shows at a quarter of its opacity.
TEST_CASE("pictures fill their viewport and leave the rest alone") {
    Pictures page(60, 40);
    const auto draw = [&](const std::string& box, const std::string& path = "",
                          const std::string& data = "M 0,0 H 60 V 40 H 0 Z") {
        page.render("<Path Data='M 0,0 H 60 V 40 H 0 Z' Fill='#00FF00'/><Path Data='" + data +
                    "' " + path + "><Path.Fill>" + Pictures::brush(box) + "</Path.Fill></Path>");
        return 60 * 40 - page.count(0x00FF00);
    };
    // Viewports that begin anywhere.
    CHECK(draw("Viewbox='0,0,8,6' Viewport='10.6,3.2,16,12'") == 16 * 12);
    // The viewport from 10.6,3.2 to 26.6,15.2 is rounded to 11,3 and 27,15, which makes this the
    // first pixel and 26,14 the last.
    CHECK(page.at(11, 3) == Pictures::colorAt(0, 0));
    CHECK(page.at(26, 14) == Pictures::colorAt(7, 5));
    // Cut by the path's shape and its clip.
    CHECK(draw("Viewbox='0,0,8,6' Viewport='0,0,60,40'", "Clip='M 13,5 H 30 V 40 H 13 Z'",
               "M 0,0 H 20 V 20 H 0 Z") == 7 * 15);
    // A viewbox that reaches beyond the image.
    CHECK(draw("Viewbox='-8,0,16,6' Viewport='10,10,32,12'") == 16 * 12);
    // The image begins in the middle of the viewbox, so it fills the right half of the viewport,
    // from 10 + 16.
    CHECK(page.at(26, 10) == Pictures::colorAt(0, 0));
    // The image is the middle ninth of each tile of 24 by 18. Across the page it lies at 8, 32 and
    // 56, where the page leaves 4 pixels of it; down the page at 6 and 24.
    CHECK(draw("Viewbox='-8,-6,24,18' Viewport='0,0,24,18' TileMode='Tile'") ==
          (8 + 8 + 4) * (6 + 6));
    // Opacity of the path and of the brush.
    CHECK(draw("Viewbox='0,0,8,6' Viewport='0,0,8,6' Opacity='0.5'", "Opacity='0.5'") == 48);
    // Both opacities multiply to a quarter, and the green below adds no red.
    const uint32_t quarter = page.at(2, 2), red = Pictures::colorAt(2, 2) >> 16;
    CHECK(std::abs(int(quarter >> 16) - int(red / 4)) <= 1);
    // Far away, without area, and larger than all paper.
    CHECK(draw("Viewbox='0,0,8,6' Viewport='90,0,8,6'") == 0);
    CHECK(draw("Viewbox='0,0,8,6' Viewport='0,0,0,6' TileMode='Tile'") == 0);
    CHECK(draw("Viewbox='0,0,8,6' Viewport='1e7,3e6,10,10' TileMode='FlipX'") == 60 * 40);
    CHECK(draw("Viewbox='0,0,8,6' Viewport='-10,-10,1e6,1e6' TileMode='Tile'") == 60 * 40);
    // An image pixel is 125000 units wide here, so the whole page lies inside the first one.
    CHECK(page.at(59, 39) == Pictures::colorAt(0, 0));
    CHECK(draw("Viewbox='0,0,8,6' Viewport='0,0,1e9,1e9' TileMode='Tile'") == 60 * 40);
    CHECK(draw("Viewbox='0,0,8,6' Viewport='32,16,2e7,2e7' TileMode='FlipX'") == 60 * 40);
    // Left of 32 lies a mirrored tile, and its column 0 is the nearest one. Row 39 is below 16, in
    // the first row of the image.
    CHECK(page.at(0, 39) == Pictures::colorAt(0, 0));
    // FlipX doesn't mirror downwards, so the tile above 16 ends with the image's last row.
    CHECK(page.at(0, 0) == Pictures::colorAt(0, 5));
}

// Draws over a blue page, both enlarged four times and as tiles. Opaque columns must keep their
// colour, and the columns with an alpha of 128 must mix evenly with the blue.
TEST_CASE("partly transparent pictures show what lies below them") {
    for (const bool tiled : {false, true}) {
        CAPTURE(tiled);
        Pictures page(32, 24, true);
        page.render(page.everywhere("<SolidColorBrush Color='#0000FF'/>") +
                    page.everywhere(
                        Pictures::brush(std::string("Viewbox='0,0,8,6' Viewport=") +
                                        (tiled ? "'0,0,8,6' TileMode='FlipXY'" : "'0,0,32,24'"))));
        CHECK(page.at(1, 1) == Pictures::colorAt(tiled ? 1 : 0, tiled ? 1 : 0));
        // Both places show column 6: 25 / 4 when enlarged, 6 in the first tile.
        const uint32_t half = page.at(tiled ? 6 : 25, 1);
        const int column = 6, row = tiled ? 1 : 0;
        // The shift by 17 is the red divided by two; the page below has no red to add.
        CHECK(std::abs(int(half >> 16) - int(Pictures::colorAt(column, row) >> 17)) <= 1);
        CHECK(std::abs(int(half & 255) - (100 + 255) / 2) <= 1);
    }
}

// The viewbox is enlarged twice, and the red shape fills its left half. What the visual leaves
// empty must keep the blue of the page.
TEST_CASE("visuals paint what they cover") {
    Pictures page(60, 40);
    const std::string box = "Viewbox='0,0,10,10' Viewport='10,10,20,20'";
    const std::string disc = "<Path Fill='#FF0000' Data='M 0,0 H 5 V 10 H 0 Z'/>";
    const std::string below = page.everywhere("<SolidColorBrush Color='#0000FF'/>");
    const auto draw = [&](const std::string& brush, const std::string& path = "") {
        page.render(below + page.everywhere(brush, path));
    };
    draw(Pictures::visualBrush(box, disc));
    CHECK(page.count(0xFF0000) == 10 * 20);
    CHECK(page.count(0x0000FF) == 60 * 40 - 10 * 20);
    // The viewbox cuts the visual.
    draw(Pictures::visualBrush(box, "<Path Fill='#FF0000' Data='M -50,0 H 500 V 5 H -50 Z'/>"));
    // The shape is far wider than the viewbox, yet no red may lie outside of the viewport.
    CHECK(page.count(0xFF0000) == 20 * 10);
    // All opacities together.
    const std::string half = Pictures::visualBrush(
        box + " Opacity='0.5'", disc.substr(0, 6) + "Opacity='0.5' " + disc.substr(6));
    // Path, brush and visual each let half through, so an eighth of red is left over seven eighths
    // of blue. One tile and repeated ones must agree.
    for (const char* mode : {"", " TileMode='Tile'"}) {
        std::string brush = half;
        // The position right behind "<VisualBrush", where the attributes begin.
        brush.insert(12, mode);
        draw(brush, "Opacity='0.5'");
        const uint32_t mixed = page.at(12, 12);
        CHECK(std::abs(int(mixed >> 16) - 255 / 8) <= 1);
        CHECK(std::abs(int(mixed & 255) - 255 * 7 / 8) <= 1);
        // Lies in the viewport, but in the half that the visual doesn't cover.
        CHECK(page.at(22, 12) == 0x0000FF);
    }
    // As an opacity mask.
    for (const std::string& mask : {Pictures::visualBrush(box, disc),
                                    Pictures::brush("Viewbox='0,0,8,6' Viewport='10,10,10,20'")}) {
        // As a mask, a brush counts by what it covers: the left half of the visual, or the opaque
        // image in a viewport of 10 by 20.
        page.render(below + "<Path Data='M 0,0 H 60 V 40 H 0 Z' Fill='#FF0000'><Path.OpacityMask>" +
                    mask + "</Path.OpacityMask></Path>");
        CHECK(page.count(0xFF0000) == 10 * 20);
    }
}

// Three paths use one brush resource, whose visual is a resource as well. The colours change at
// 30, in the middle of the second path, so the counts are right when each path drew its own part
// of the content.
TEST_CASE("paths that share a visual brush don't take each other's content away") {
    Pictures page(60, 40);
    std::string paths;
    for (const char* x : {"0", "20", "40"})
        paths +=
            "<Path Fill='{StaticResource b}' Data='M " + std::string(x) + ",0 h 20 v 40 h -20 Z'/>";
    const std::string visual =
        "<Canvas x:Key='v'><Path Fill='#FF0000' Data='M 0,0 H 30 V 40 H 0 Z'/>"
        "<Path Fill='#00FF00' Data='M 30,0 H 60 V 40 H 30 Z'/></Canvas>";
    for (const char* mode : {"None", "FlipXY"}) {
        page.render(
            "<FixedPage.Resources><ResourceDictionary>" + visual +
            "<VisualBrush x:Key='b' Visual='{StaticResource v}' Viewbox='0,0,60,40' "
            "Viewport='0,0,60,40' ViewboxUnits='Absolute' ViewportUnits='Absolute' TileMode='" +
            mode + "'/></ResourceDictionary></FixedPage.Resources>" + paths);
        CHECK(page.count(0xFF0000) == 30 * 40);
        CHECK(page.count(0x00FF00) == 30 * 40);
    }
}

// In the tests with tiles of half a unit, these are less than a pixel across. A mean colour shows
// as a page of a single colour.
TEST_CASE("tiles too small to be seen become their mean colour") {
    Pictures page(40, 40);
    // Half of each tile is red, the rest lets the paper shine through.
    const std::string stripe = "<Path Fill='#FF0000' Data='M 0,0 H 5 V 10 H 0 Z'/>";
    page.render(page.everywhere(Pictures::visualBrush(
        "Viewbox='0,0,10,10' Viewport='0,0,0.5,0.5' TileMode='Tile'", stripe)));
    // Half of 255 can be rounded either way, so both results count.
    CHECK(std::abs(page.count(0xFF7F7F) + page.count(0xFF8080) - 1600) == 0);
    // What covers less counts as half.
    page.render(page.everywhere(Pictures::visualBrush(
        "Viewbox='0,0,50,10' Viewport='0,0,0.5,0.5' TileMode='FlipY'", stripe)));
    CHECK(page.count(0xFF7F7F) + page.count(0xFF8080) == 1600);
    // Long, but sheared to less than a pixel across.
    page.render(page.everywhere(Pictures::brush(
        "Viewbox='0,0,8,6' Viewport='0,0,99,99' TileMode='Tile' Transform='1,1,2.001,1.999,0,0'")));
    // The matrix makes the two edges almost parallel: they are hundreds of pixels long but about
    // 0.07 apart.
    CHECK(page.count(page.at(0, 0)) == 1600);
    page.render(page.everywhere(
        Pictures::brush("Viewbox='0,0,8,6' Viewport='3,3,0.5,0.5' TileMode='FlipX'")));
    // The mean of the columns is 40 + 25 * 3.5 = 127.5, that of the rows 30 + 30 * 2.5 = 105.
    const uint32_t mean = page.at(20, 20);
    CHECK(std::abs(int(mean >> 16) - 127) <= 1);
    CHECK(std::abs(int(mean >> 8 & 255) - 105) <= 1);
    CHECK(page.count(mean) == 1600);
}

// A tile exactly as long as the threshold must stay a pattern, although rounding may make it look
// a little shorter. One that is really shorter must turn into a plain colour.
TEST_CASE("tiles as long as the threshold are patterns, wherever they lie") {
    cfgSettings settings;
    settings.tinyTilesImgThreshold = settings.tinyTilesVisBrushThreshold = 1.28f;
    Pictures page(24, 24, false, settings);
    page.resolution(600);  // eight pixels
    const std::string visual = Pictures::visual();
    // True when the page has more than one colour.
    const auto isPattern = [&](double place, double size, bool isVisual) {
        char box[200];
        std::snprintf(box, sizeof box, "Viewbox='0,0,8,6' Viewport='%g,%g,%g,%g' TileMode='Tile'",
                      place, place, size, size);
        page.render(
            page.everywhere(isVisual ? Pictures::visualBrush(box, visual) : Pictures::brush(box)));
        return page.count(page.at(0, 0)) < 24 * 24;
    };
    for (const bool isVisual : {false, true}) {
        CAPTURE(isVisual);
        int patterns = 0;
        // The place moves on by 97 pixels each time, up to 3783, where coordinates leave less
        // precision for the size of a tile.
        for (int i = 0; i < 40; ++i)
            patterns += isPattern(0.16 * 97 * i, 1.28, isVisual);
        CHECK(patterns == 40);
        // 1.27 units are 7.94 pixels, just below the threshold of 8.
        CHECK(!isPattern(0, 1.27, isVisual));
    }
}

// Most of these tiles don't end on whole pixels at 300 dpi: 5 units are 15.625. The black line at
// the right edge must still appear once in each tile, neither lost nor doubled, whether it is
// filled or stroked.
TEST_CASE("a line at the edge of a tile prints in every tile") {
    for (const int size : {5, 6, 12, 13, 14}) {
        for (const int tiles : {2, 20}) {  // drawn in their places, and copied
            // 0.32 units are one pixel, so the filled line is a pixel wide.
            const std::string edge = std::to_string(size), inner = std::to_string(size - 0.32);
            const std::string box = "0,0," + edge + "," + edge;
            for (const std::string& line :
                 {"Fill='#000000' Data='M " + inner + ",0 H " + edge + " V 20 H " + inner + " Z'",
                  "Stroke='#000000' StrokeThickness='0.1' Data='M " + edge + ",0 V 20'"}) {
                CAPTURE(line);
                CAPTURE(tiles);
                // The page ends with the last tile: two tiles of 5 units make 31.25 pixels,
                // rounded to 31.
                Pictures page(static_cast<uint32_t>(cmnRoundToInt(size * tiles * 3.125)), 8);
                page.resolution(300);
                page.render(page.everywhere(Pictures::visualBrush(
                    "Viewbox='" + box + "' Viewport='" + box + "' TileMode='Tile'",
                    "<Canvas><Path Fill='#FF0000' Data='M 0,0 H 20 V 20 H 0 Z'/><Path " + line +
                        "/></Canvas>")));
                // One black column of 8 rows for each tile.
                CHECK(page.count(0) == tiles * 8);
                // No paper may show between the red tiles.
                CHECK(page.count(0xFFFFFF) == 0);
            }
        }
    }
}

// The viewbox cuts a stroke that lies on its edge, so one side of a tile has to supply the line
// without a break. Angles stay within 45 degrees of upright, which lets the test follow each line
// from row to row.
TEST_CASE("a hairline on the edge of a slanted tile is not dotted") {
    // Tiles are drawn in their places, and copied.
    for (const std::string size : {"70.3", "10.3"}) {
        for (const double degrees : {7, 30, 44, 200}) {
            for (const std::string& edge : {std::string("0"), size}) {
                CAPTURE(size);
                CAPTURE(degrees);
                CAPTURE(edge);
                const auto c = static_cast<float>(std::cos(degrees * std::numbers::pi / 180)),
                           s = static_cast<float>(std::sin(degrees * std::numbers::pi / 180));
                const std::string box = "0,0," + size + "," + size;
                Pictures page(120, 120);
                page.render(page.everywhere(Pictures::visualBrush(
                    "Viewbox='" + box + "' Viewport='" + box + "' TileMode='Tile' Transform='" +
                        numbers({c, s, -s, c, 0, 0}) + "'",
                    "<Path Stroke='#000000' StrokeThickness='0.1' Data='M " + edge + ",0 V " +
                        size + "'/>")));
                // The lines are steep: each pixel has one in the next row, or in the one after it
                // where tiles meet.
                const auto inkNear = [&](int32_t x, int32_t y) {
                    bool ink = false;
                    for (int32_t i = x - 3; i <= x + 3; ++i)
                        ink = ink || page.output.at(i, y) == 0;
                    return ink;
                };
                // A black pixel is a gap when neither of the next two rows has black within three
                // columns. The loops keep a distance from the page's border so that the search
                // stays inside of it.
                int gaps = 0;
                for (int32_t y = 0; y < 118; ++y)
                    for (int32_t x = 3; x < 117; ++x)
                        gaps +=
                            page.output.at(x, y) == 0 && !inkNear(x, y + 1) && !inkNear(x, y + 2);
                // Short lines are many: a pixel a row each.
                if (size == "10.3")
                    CHECK(page.count(0) ==
                          doctest::Approx(120 * 120 * std::fabs(c) / 10.3).epsilon(0.15));
                CHECK(page.count(0) > 100);
                CHECK(gaps == 0);
            }
        }
    }
}

// Half transparent black shows both kinds of fault at a border: pixels covered twice would be
// darker, and pixels left out would be lighter.
TEST_CASE("transparent tiles meet without a seam") {
    Pictures page(150, 130);
    for (const char* size : {"20.3,20.3", "90.3,70.6", "3e7,3e7"}) {
        // The last three have an edge that is all but level.
        for (const char* transform : {"1,0,0,1,0,0", "1,1,-1,1,0,0", "-0.4,1,-1,6e-17,0,0",
                                      "-1,-1e-16,-0.4,-1,0,0", "0.4,-1,1,-2e-16,0,0"}) {
            CAPTURE(std::string(size) + " " + transform);
            // The shape reaches beyond the viewbox on all sides, so its own edges play no part.
            page.render(page.everywhere(Pictures::visualBrush(
                std::string("Viewbox='0,0,20,20' TileMode='FlipXY' Viewport='0,0,") + size +
                    "' Transform='" + transform + "'",
                "<Path Fill='#80000000' Data='M -5,-5 H 25 V 25 H -5 Z'/>")));
            // 255 - 128 = 127, or 0x7F, in each channel on white paper.
            CHECK(page.count(0x7F7F7F) == 150 * 130);
        }
    }
}

// Reads image sources with and without a colour profile. What can't be resolved must make the
// parse fail and leave an event that says why.
TEST_CASE("image brushes name their parts") {
    Pictures page(10, 10);
    xpsProfile profile{u"/a.icc", &page.package.package};
    const auto parse = [&](const std::string& source) {
        return page.markup.parse(
            "<Path Data='M 0,0 H 9 V 9 Z'><Path.Fill><ImageBrush ImageSource='" + source +
            "' Viewbox='0,0,8,6' Viewport='0,0,8,6' ViewboxUnits='Absolute' "
            "ViewportUnits='Absolute'/></Path.Fill></Path>");
    };
    // The profile exists, but has no relation to the page before addUse() below.
    CHECK(!parse("{ColorConvertedBitmap image.png a.icc}"));
    CHECK(page.markup.events().find("Referenced profile does not have relation to page; uri: "
                                    "/a.icc") != std::string::npos);
    profile.addUse();
    // Extra blanks and text after the closing brace are accepted; the written form has single
    // blanks and full part names.
    const auto read = parse(" {  ColorConvertedBitmap  image.png   a.icc } more ");
    REQUIRE(read);
    CHECK(page.markup.write(*read).find(
              "ImageSource=\"{ColorConvertedBitmap /image.png /a.icc}\"") != std::string::npos);
    const struct {
        const char* source;
        const char* event;
    } cases[] = {
        {"{Bitmap image.png a.icc}", "Expecting ColorConvertedBitmap keyword; val: Bitmap"},
        {"{ColorConvertedBitmap image.png}", "Unexpected end of value"},
        {"{ColorConvertedBitmapX image.png a.icc}", "Missing closing brace"},
        {"none.png", "Failed to find referenced image part; uri: none.png"},
        {"a.icc", "Referenced part is not an image; uri: /a.icc, type: 11"},
    };
    for (const auto& test : cases) {
        CAPTURE(test.source);
        CHECK(!parse(test.source));
        CHECK(page.markup.events().find(test.event) != std::string::npos);
    }
}

// Writes what was read, reads that again and compares the second writing with the first, as the
// source itself may be laid out differently.
TEST_CASE("brushes are written as they were read") {
    Pictures page(10, 10);
    const std::string path = "<Path Data=\"M0,0 L9,0 9,9Z\"";
    const std::string visual = path + " Fill=\"#FF0000\" />";
    const std::string box =
        " Transform=\"2,0,0,2,0,1\" Viewbox=\"0,0,8,6\" ViewboxUnits=\"Absolute\" "
        "Viewport=\"1,2,8,6\" ViewportUnits=\"Absolute\" TileMode=\"FlipY\" Opacity=\"0.5\"";
    // Holds a brush resource that refers to a visual resource, a visual brush with its content
    // inside, and an image brush. The first five characters of the visual are "<Path", behind
    // which the key is put.
    const std::string content =
        "<FixedPage.Resources><ResourceDictionary>" + visual.substr(0, 5) + " x:Key=\"v\"" +
        visual.substr(5) + "<VisualBrush" + box +
        " x:Key=\"b\" Visual=\"{StaticResource v}\" /></ResourceDictionary></FixedPage.Resources>" +
        path + " Fill=\"{StaticResource b}\" />" + path + "><Path.Fill><VisualBrush" + box +
        "><VisualBrush.Visual>" + visual +
        "</VisualBrush.Visual></VisualBrush></Path.Fill></Path>" + path +
        "><Path.Fill><ImageBrush" + box + " ImageSource=\"/image.png\" /></Path.Fill></Path>";
    const auto read = page.markup.parse(content);
    CHECK(page.markup.events() == "");
    REQUIRE(read);
    const std::string written = page.markup.write(*read);
    const auto again = page.markup.parseWhole(written);
    REQUIRE(again);
    CHECK(page.markup.write(*again) == written);
    // The attributes must come in this order. The closing bracket picks the visual brush without a
    // key, since the resource has more attributes behind these.
    for (const std::string& part : {"<VisualBrush" + box + ">", "<ImageBrush" + box}) {
        CAPTURE(part);
        CHECK(written.find(part) != std::string::npos);
    }
}

// Renders the same page for several values of tagBits and expects the very pixels of the plain
// rendering. The page has a clipped visual brush and a half transparent image brush, both slanted.
TEST_CASE("tiles look the same when the device wants to know the kinds of objects") {
    Pictures page(90, 70);
    const std::string box =
        "Viewbox='0,0,8,6' Viewport='3,3,19,13' TileMode='Tile' "
        "Transform='0.8,0.6,-0.6,0.8,0,0'";
    const std::string content = page.everywhere(Pictures::visualBrush(box, Pictures::visual()),
                                                "Clip='M 0,0 H 45 V 70 Z'") +
                                page.everywhere(Pictures::brush(box), "Opacity='0.5'");
    page.render(content);
    const std::vector<uint32_t> plain = page.output.pixels;
    for (const uint32_t bits : {2u, 4u, 24u}) {
        page.output.tagBits = bits;
        page.colors.pageBegin();
        page.render(content);
        CHECK(page.output.pixels == plain);
    }
}

// Each level wraps the page in a mirrored tile of the page's size. If a level drew its content
// just twice, 30 levels would take 2^30 drawings, more than a thousand million, so the test would
// not end in reasonable time.
TEST_CASE("mirrored tiles inside each other come to an end") {
    Pictures page(40, 40);
    std::string fill = "<SolidColorBrush Color='#FF0000'/>";
    const auto nest = [&] {
        fill = Pictures::visualBrush("Viewbox='0,0,40,40' Viewport='0,0,40,40' TileMode='FlipXY'",
                                     page.everywhere(fill));
    };
    for (int depth = 0; depth < 4; ++depth)
        nest();
    page.render(page.everywhere(fill));
    CHECK(page.count(0xFF0000) == 1600);
    // Goes on from the four levels above to 30 in all.
    for (int depth = 4; depth < 30; ++depth)
        nest();
    page.render(page.everywhere(fill));
    CHECK(page.count(0xFF0000) == 1600);
}
