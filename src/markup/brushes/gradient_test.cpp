/*
 * Tests gradients from markup to pixels and back to markup. Most cases put a brush together as
 * text, draw it through a path that fills a small page, and compare the pixels with values worked
 * out separately from the geometry. One case asks the ramp for its colours directly, and the last
 * writes a page, reads the result and writes it again. The helpers linear and radial run from
 * black to white unless told otherwise, so the red byte of a pixel is 255 times its place along
 * the gradient.
 */
#include "markup/brushes/gradient.h"

#include <doctest/doctest.h>

#include <cmath>

#include "markup/brushes/ramp.h"
#include "markup/brushes/visual.h"
#include "markup/elements/canvas.h"
#include "markup/path/path.h"
#include "markup/test_render.h"

namespace {

// Draws a gradient on a path that covers the side.
struct Painted : TestRender {
    using TestRender::TestRender;

    // The attributes go on the Path and not on the brush, so a RenderTransform given here acts on
    // outline and gradient together.
    void paint(const std::string& brush, const std::string& attributes = "") {
        const std::string width = std::to_string(side.x1), height = std::to_string(side.y1);
        render("<Path Data='M 0,0 L " + width + ",0 " + width + "," + height + " 0," + height +
               " Z' " + attributes + "><Path.Fill>" + brush + "</Path.Fill></Path>");
    }
    // Needs no mask, since a pixel has nothing above its red byte: full red is 0xFF0000.
    uint32_t red(uint32_t x, uint32_t y) const { return at(x, y) >> 16; }
};

// Also closes the brush element, which linear and radial open and leave open.
std::string stops(const char* kind,
                  std::initializer_list<std::pair<const char*, const char*>> all) {
    std::string text = std::string("<") + kind + ".GradientStops>";
    for (const auto& [offset, color] : all)
        text += std::string("<GradientStop Offset='") + offset + "' Color='" + color + "'/>";
    return text + "</" + kind + ".GradientStops></" + kind + ">";
}

std::string linear(const std::string& attributes,
                   std::initializer_list<std::pair<const char*, const char*>> all = {
                       {"0", "#000000"}, {"1", "#FFFFFF"}}) {
    return "<LinearGradientBrush MappingMode='Absolute' " + attributes + ">" +
           stops("LinearGradientBrush", all);
}

std::string radial(const std::string& attributes,
                   std::initializer_list<std::pair<const char*, const char*>> all = {
                       {"0", "#000000"}, {"1", "#FFFFFF"}}) {
    return "<RadialGradientBrush MappingMode='Absolute' " + attributes + ">" +
           stops("RadialGradientBrush", all);
}

}  // namespace

TEST_CASE("linear gradients run evenly from stop to stop") {
    Painted page(256, 40);
    page.paint(linear("StartPoint='0,0' EndPoint='256,0'"));
    int wrong = 0;
    // Three things are checked in each column: the value within 1, such as 127 at x = 128; the
    // same pixel in the top and bottom rows; and no fall from left to right. The test of x before
    // the last keeps x - 1 from wrapping round at column 0.
    for (uint32_t x = 0; x < 256; ++x)
        wrong += std::abs(int(page.red(x, 20)) - int(255 * x / 256)) > 1 ||
                 page.at(x, 0) != page.at(x, 39) || (x && page.red(x, 9) < page.red(x - 1, 9));
    CHECK(wrong == 0);

    // At any angle, and in an element with a transform of its own, against the distance along the
    // gradient.
    const struct {
        // For a gradient from S to E with d = E - S, the factors are d / |d|² and the offset is
        // -S·d / |d|². In the second case d is (150, -100) and |d|² is 32500, which gives 3/650,
        // -2/650 and 15000/32500 = 300/650. With a transform, the same is worked out after going
        // back from device pixels: in the last case x counts half, so 1/200 becomes 0.0025.
        std::string brush;
        const char* transform;
        double x, y, offset;  // of the place along the gradient, by device pixels
    } cases[] = {
        {"StartPoint='0,0' EndPoint='150,100'", "1,0,0,1,0,0", 3 / 650.0, 2 / 650.0, 0},
        {"StartPoint='0,150' EndPoint='150,50'", "1,0,0,1,0,0", 3 / 650.0, -2 / 650.0, 300 / 650.0},
        {"StartPoint='200,0' EndPoint='0,1'", "1,0,0,1,0,0", -200 / 40001.0, 1 / 40001.0,
         40000 / 40001.0},
        {"StartPoint='0,0' EndPoint='0,200' Transform='1,0.5,0,1,0,0'", "1,0,0,1,0,0", -0.0025,
         0.005, 0},
        {"StartPoint='0,0' EndPoint='100,100'", "2,0,0,1,0,0", 0.0025, 0.005, 0},
    };
    Painted large(200, 150);
    for (const auto& test : cases) {
        CAPTURE(test.brush);
        large.paint(linear(test.brush + " SpreadMethod='Reflect'"),
                    std::string("RenderTransform='") + test.transform + "'");
        int far = 0;
        for (int y = 0; y < 150; ++y)
            for (int x = 0; x < 200; ++x) {
                // Taken at the centre of the pixel, hence the halves.
                const double t = test.x * (x + 0.5) + test.y * (y + 0.5) + test.offset;
                // The distance from the nearest even number is what Reflect makes of t: 1.25 is
                // 0.75 away from 2, so the colour is the one at 0.75.
                const double expected = 255 * std::fabs(std::remainder(t, 2));
                far += std::fabs(large.red(uint32_t(x), uint32_t(y)) - expected) > 2;
            }
        CHECK(far == 0);
    }
}

TEST_CASE("radial gradients, with the origin inside, outside and on the ellipse") {
    struct Origin {
        double x, y;
    };
    constexpr double centerX = 150, centerY = 100, radiusX = 90, radiusY = 60;
    // By (dx / 90)² + (dy / 60)² from the centre, these are 0, about 0.42, exactly 1, about 2.3
    // and more than 7: the centre, inside, on the ellipse, and twice outside.
    for (const Origin origin : {Origin{150, 100}, {100, 80}, {60, 100}, {20, 70}, {-100, 120}}) {
        const std::string geometry = "Center='150,100' RadiusX='90' RadiusY='60' GradientOrigin='" +
                                     std::to_string(origin.x) + "," + std::to_string(origin.y) +
                                     "'";
        CAPTURE(geometry);
        Painted page(300, 200);
        page.paint(radial(geometry + " SpreadMethod='Reflect'"));
        int far = 0;
        for (int y = 0; y < 200; ++y)
            for (int x = 0; x < 300; ++x) {
                // |p - t k| = t, on the far side of the ellipse.
                const double px = (x + 0.5 - origin.x) / radiusX,
                             py = (y + 0.5 - origin.y) / radiusY;
                // Dividing by the radii turns the ellipse into a unit circle. Here k leads from
                // the origin to the centre and p, above, from the origin to the pixel.
                const double kx = (centerX - origin.x) / radiusX,
                             ky = (centerY - origin.y) / radiusY;
                const double along = px * kx + py * ky, square = px * px + py * py;
                const double lean = kx * kx + ky * ky;
                // Squaring |p - t k| = t gives (lean - 1) t² - 2 along t + square = 0. Its
                // solution is used in the form square / (along + root), which also holds for an
                // origin on the ellipse, where lean is 1 and the usual form would divide by 0.
                // With the origin in the centre and a pixel half a radius away, along is 0, square
                // and root are 0.25, and t is 0.25 / 0.5 = 0.5.
                const double root = along * along - (lean - 1) * square;
                // Stays black where no circle reaches the pixel, as happens beside and behind an
                // origin outside the ellipse.
                double expected = 0;
                if (root >= 0 && along + std::sqrt(root) > 0 && (lean < 1 || along > 0))
                    expected =
                        255 * std::fabs(std::remainder(square / (along + std::sqrt(root)), 2));
                // Off by more than 6 of 255 counts as far. A few such pixels are allowed for
                // below, out of 60000.
                far += std::fabs(page.red(uint32_t(x), uint32_t(y)) - expected) > 6;
            }
        // Where circles crowd, a pixel holds many: along the tangent of an origin on the ellipse.
        CHECK(far < (origin.x == 60 ? 3000 : 50));

        // No pixel is left out or painted twice.
        for (const char* spread : {"Pad", "Repeat"}) {
            // Both stops have no red and an alpha of 0x80, so wherever a pixel lies, one coat over
            // white leaves 127. A pixel left out would keep 255, and one painted twice would come
            // to about 63.
            page.paint(radial(geometry + " SpreadMethod='" + spread + "'",
                              {{"0", "#80000000"}, {"1", "#800000FF"}}));
            int wrong = 0;
            for (const uint32_t pixel : page.output.pixels)
                wrong += std::abs(int(pixel >> 16) - 127) > 2;
            CHECK(wrong == 0);
        }
    }

    // An origin on the ellipse but for rounding: beyond the tangent lies one colour.
    Painted page(192, 192);
    // The origin is the topmost point, as 91 - 31.1 = 59.9, but these numbers have no exact binary
    // form. The tangent runs level at 59.9, so rows 0 to 58 lie wholly beyond it.
    page.paint(
        radial("Center='79.8,91' RadiusX='33.2' RadiusY='31.1' GradientOrigin='79.8,59.9' "
               "SpreadMethod='Reflect'"));
    int colored = 0;
    for (uint32_t y = 0; y < 59; ++y)
        for (uint32_t x = 0; x < 192; ++x)
            colored += page.red(x, y) != 0;
    CHECK(colored == 0);
}

TEST_CASE("transparent gradients through an opacity mask") {
    const auto content = [](const char* mask) {
        const std::string ring = "Center='40,30' GradientOrigin='50,30' RadiusX='40' RadiusY='30'";
        return "<Path Data='M 0,0 H 80 V 60 H 0 Z' Fill='#8040FF00'/><Path Data='M 0,0 H 80 L "
               "60,60 "
               "0,50 Z'><Path.Fill>" +
               radial(ring, {{"0.2", "#000000FF"}, {"1", "#FFFF0000"}}) + "</Path.Fill>" + mask +
               "</Path>";
    };
    Painted plain(80, 60), masked(80, 60);
    plain.render(content(""));
    // The mask goes from alpha 254 to 255 within 0.8 pixels and stays there. It counts as
    // transparent, yet changes next to nothing, so the picture must match the one without it.
    masked.render(content(
        ("<Path.OpacityMask>" +
         linear("StartPoint='0,0' EndPoint='80,0'", {{"0", "#FE000000"}, {"0.01", "#FF000000"}}) +
         "</Path.OpacityMask>")
            .c_str()));
    int far = 0;
    // Compares blue, green and red one by one, with 2 steps allowed for rounding.
    for (size_t i = 0; i < plain.output.pixels.size(); ++i)
        for (const int shift : {0, 8, 16})
            far += std::abs(int(plain.output.pixels[i] >> shift & 255) -
                            int(masked.output.pixels[i] >> shift & 255)) > 2;
    CHECK(far == 0);
    // The gradient's origin, where the colour before the stop at 0.2 is fully transparent and the
    // green below shows.
    CHECK((plain.at(50, 30) >> 8 & 255) > 240);
    // Outside the ellipse, where padding continues the opaque red of the last stop.
    CHECK(plain.at(2, 2) == 0xFF0000);
}

TEST_CASE("gradients without extent have one colour") {
    // With padding, no extent means the last colour, and with Repeat the mean of the ramp, 127.5
    // cut to 0x7F. The end at 1e30 is so far away that the page stays at the first colour, and the
    // centre at 5e9 so far that it lies beyond the last. The reflected radial opens to the left,
    // away from the page, and leaves it black.
    const struct {
        std::string brush;
        uint32_t rgb;
    } cases[] = {
        {linear("StartPoint='5,5' EndPoint='5,5'"), 0xFFFFFF},
        {linear("StartPoint='5,5' EndPoint='5,5' SpreadMethod='Repeat'"), 0x7F7F7F},
        {linear("StartPoint='0,0' EndPoint='5,5' Transform='1,1,1,1,0,0'"), 0xFFFFFF},
        {linear("StartPoint='0,0' EndPoint='1e30,0'"), 0x000000},
        {radial("Center='5,5' GradientOrigin='5,5' RadiusX='0' RadiusY='9'"), 0xFFFFFF},
        {radial("Center='5,5' GradientOrigin='5,5' RadiusX='1e-30' RadiusY='1e30'"), 0xFFFFFF},
        {radial("Center='-50,5' GradientOrigin='-9,5' RadiusX='9' RadiusY='9' "
                "SpreadMethod='Reflect'"),
         0x000000},
        {radial("Center='5e9,5' GradientOrigin='5e9,5' RadiusX='9' RadiusY='9'"), 0xFFFFFF},
        {linear("StartPoint='0,0' EndPoint='9,0'", {{"0.3", "#123456"}}), 0x123456},
    };
    for (const auto& [brush, rgb] : cases) {
        CAPTURE(brush);
        Painted page(20, 10);
        page.paint(brush);
        // The page has 20 × 10 pixels, so each must have the exact colour.
        CHECK(page.count(rgb) == 200);
    }
}

TEST_CASE("stops in any order and anywhere make a ramp from 0 to 1") {
    // The ramp is cut off at 0 and 1 with the colour it has there, and padding goes on from that:
    // stops at -1 and 1 from 0 to 0x80 give 0x40 at 0, and so at -3 too. From 0.2 to 2, t = 1 is
    // 0.8 / 1.8 of the way to 0x90, again 0x40. Of several stops at one offset, the first counts
    // below it and the last above. Repeat takes 1.25 as 0.25, Reflect as 0.75.
    const struct {
        std::initializer_list<std::pair<const char*, const char*>> stops;
        const char* spread;
        double t;
        uint32_t green;
    } cases[] = {
        {{{"0.5", "#000000"}, {"0.5", "#001000"}, {"0.5", "#002000"}}, "Pad", 0.4, 0x00},
        {{{"0.5", "#000000"}, {"0.5", "#001000"}, {"0.5", "#002000"}}, "Pad", 0.6, 0x20},
        {{{"0.8", "#008000"}, {"0.2", "#002000"}}, "Pad", 0.1, 0x20},
        {{{"0.8", "#008000"}, {"0.2", "#002000"}}, "Pad", 0.5, 0x50},
        {{{"0.8", "#008000"}, {"0.2", "#002000"}}, "Pad", 7, 0x80},
        {{{"-1", "#000000"}, {"1", "#008000"}}, "Pad", -3, 0x40},
        {{{"0.2", "#000000"}, {"2", "#009000"}}, "Pad", 1, 0x40},
        {{{"3", "#007000"}}, "Pad", 0.5, 0x70},
        {{{"-3", "#007000"}}, "Repeat", 0.5, 0x70},
        {{{"0", "#001000"}, {"0", "#002000"}, {"1", "#002000"}}, "Pad", 0, 0x20},
        {{{"0", "#001000"}, {"0", "#002000"}, {"1", "#002000"}}, "Pad", -1, 0x10},
        {{{"0", "#000000"}, {"1", "#008000"}}, "Repeat", 1.25, 0x20},
        {{{"0", "#000000"}, {"1", "#008000"}}, "Reflect", 1.25, 0x60},
        {{{"0", "#000000"}, {"1", "#008000"}}, "Reflect", -0.25, 0x20},
        {{{"0", "#000000"}, {"1e37", "#008000"}}, "Reflect", 1e300, 0x00},
        {{{"0", "#000000"}, {"0.9999999", "#008000"}}, "Repeat", 0.99999999, 0x80},
    };
    TestRender page(10, 10);
    for (size_t i = 0; i < std::size(cases); ++i) {
        CAPTURE(i);
        page.load("<Path Data='M 0,0 L 1,1'><Path.Fill>" +
                  linear(std::string("StartPoint='0,0' EndPoint='1,1' SpreadMethod='") +
                             cases[i].spread + "'",
                         cases[i].stops) +
                  "</Path.Fill></Path>");
        const auto& path = static_cast<xamlPath&>(*page.page->firstChild());
        // The ramp is made from the stops, so the brush must not have been cut into strips before.
        const xamlGradientRamp ramp(static_cast<xamlGradientBrush&>(*path.fill()), page.colors, {});
        CHECK(ramp.colorAt(cases[i].t).color.value.samples[1] == cases[i].green);
    }
}

TEST_CASE("brushes and pens are written as they were read") {
    TestMarkup markup;
    const auto written = [&](const std::string& content) {
        const cmnRef<xamlFixedPage> page = markup.parse(content);
        // Shown only if a check fails, to tell why the markup was turned down.
        INFO(markup.events());
        REQUIRE(page);
        return markup.write(*page);
    };
    const std::string content =
        "<Path Data='M 0,0 L 9,9' StrokeThickness='2.5' StrokeDashArray='1 2 3 4' "
        "StrokeDashOffset='0.5' StrokeDashCap='Round' StrokeStartLineCap='Square' "
        "StrokeLineJoin='Bevel' SnapsToDevicePixels='true'><Path.Fill>" +
        radial(
            "Center='1,2' GradientOrigin='3,4' RadiusX='5' RadiusY='6' SpreadMethod='Repeat' "
            "Opacity='0.5'") +
        "</Path.Fill><Path.Stroke>" +
        linear("StartPoint='1,2' EndPoint='3,4' Transform='2,0,0,2,0,0'") + "</Path.Stroke></Path>";
    const std::string once = written(content);
    for (const char* part :
         {"StrokeThickness=\"2.5\"", "StrokeDashArray=\"1 2 3 4\"", "StrokeDashCap=\"Round\"",
          "StrokeDashOffset=\"0.5\"", "StrokeStartLineCap=\"Square\"", "StrokeLineJoin=\"Bevel\"",
          "SnapsToDevicePixels=\"true\"", "<Path.Stroke><LinearGradientBrush", "EndPoint=\"3,4\"",
          "<RadialGradientBrush.GradientStops><GradientStop Offset=\"0\" Color=\"#000000\" />",
          "SpreadMethod=\"Repeat\"", "GradientOrigin=\"3,4\"", "RadiusY=\"6\"", "Opacity=\"0.5\"",
          "MappingMode=\"Absolute\""}) {
        CAPTURE(once);
        CAPTURE(std::string(part));
        CHECK(once.find(part) != std::string::npos);
    }
    // The content sets no miter limit, and a value that was not given must not turn up in the
    // output.
    CHECK(once.find("StrokeMiterLimit") == std::string::npos);
    const size_t begin = once.find("<Path "), end = once.find("</FixedPage>");
    // If the path is missing, begin is npos, the largest value, and the case ends here before
    // substr could throw.
    REQUIRE(begin < end);
    // Compared with the first output and not with the content, whose order and quotes the writer
    // need not keep. Reading and writing once more must change nothing.
    CHECK(written(once.substr(begin, end - begin)) == once);

    // In turn: a word in lower case, an odd number of dash lengths, a length that is no number,
    // and an empty value.
    for (const char* wrong : {"StrokeLineJoin='round'", "StrokeDashArray='1 2 3'",
                              "StrokeDashArray='1 x'", "StrokeDashCap=''"})
        CHECK(!markup.parse(std::string("<Path ") + wrong + "/>"));
    CHECK(!markup.parse("<Path><Path.Fill>" +
                        linear("StartPoint='0,0' EndPoint='1,1' SpreadMethod='pad'") +
                        "</Path.Fill></Path>"));
}
