/*
 * Checks how strokes turn into pixels, against counts worked out from lengths in units and the
 * resolution. Markup goes through load, optimize and draw in that order where a test looks at the
 * page in between, and through render where pixels alone matter. A unit is a 96th of an inch, so
 * it has 3.125 pixels at 300 dpi and 6.25 at 600. Tests about thin strokes switch them on through
 * withThinStrokes() or their own settings, and several shift a figure by fractions of a pixel,
 * since rounding differs from place to place.
 */
#include "markup/path/strokes.h"

#include <doctest/doctest.h>

#include "markup/path/path.h"
#include "markup/test_render.h"

namespace {

// The kinds of the page's children, those of canvases in brackets.
std::string outline(const xamlElement& parent) {
    // Recursion makes the nesting visible: a canvas with two filled paths, followed by a stroked
    // one, gives "[ff]s".
    std::string text;
    for (xamlElement* child = parent.firstChild(); child; child = child->nextSibling()) {
        if (child->kind() == xamlKindCanvas) {
            text += "[" + outline(*child) + "]";
            continue;
        }
        // Whatever is no canvas is taken for a path without a check, so pages with other kinds of
        // elements must not be passed in.
        const auto& path = static_cast<xamlPath&>(*child);
        // "b" has both fill and stroke, "f" a fill, "s" a stroke and "-" neither, as is left of a
        // stroke without thickness.
        text += path.fill() ? path.stroke() ? "b" : "f" : path.stroke() ? "s" : "-";
    }
    return text;
}

// A closed frame of 40 by 30 units. A pen of 4 covers 44 * 34 - 36 * 26 = 560 pixels of it, the
// number that the tests below build on. The leading space lets it follow another attribute.
const std::string kFrame = " Data='M 10,10 L 50,10 50,40 10,40 Z'";

}  // namespace

// One unit is one pixel here. Dash lengths are multiples of the thickness: '2 2' at 4 means 8 on
// and 8 off, so 100 units hold six dashes and a rest of 4, which is 52 * 4 = 208 pixels. With '1
// 1' and an offset of 1 the line starts in a gap and has twelve dashes of 4, so 192. Square caps
// add 2 at both ends, 104 * 4 = 416, and the shift by 5 keeps the first cap on the page. The miter
// limit of 1 cuts off one pixel at each of the four corners.
TEST_CASE("strokes cover the pixels that the pen sweeps") {
    const std::string line = " Data='M 0,10 L 100,10' StrokeThickness='4'";
    const struct {
        std::string attributes;
        int pixels;
        std::string children;
    } cases[] = {
        {kFrame + " StrokeThickness='4'", 560, "ffff"},
        {kFrame + " StrokeThickness='4' StrokeMiterLimit='1'", 560 - 4, "f"},
        {kFrame + " StrokeThickness='4' RenderTransform='0,1,-1,0,60,0'", 560, "ffff"},
        {kFrame + " StrokeThickness='0'", 0, "-"},
        {line + " StrokeDashArray='2 2'", 208, "f"},
        {line, 400, "f"},
        {line + " StrokeStartLineCap='Square' StrokeEndLineCap='Square' RenderTransform='1,0,0,1,"
                "5,0'",
         416, "f"},
        {line + " StrokeDashArray='1 1' StrokeDashOffset='1'", 192, "f"},
    };
    // The children are compared before drawing, so a wrong split into paths shows up even where
    // the pixels happen to be right.
    for (const auto& [attributes, pixels, children] : cases) {
        CAPTURE(attributes);
        TestRender page(120, 70);
        page.load("<Path Stroke='#000000'" + attributes + "/>");
        page.optimize();
        CHECK(outline(*page.page) == children);
        page.draw();
        CHECK(page.count(0) == pixels);
    }
}

// The stroke reaches 2 units into the shape, so 36 * 26 pixels of the fill stay visible. The five
// children are the fill and the four sides of the frame.
TEST_CASE("a filled shape keeps its fill below its stroke") {
    TestRender page(60, 50);
    const std::string both = "<Path Fill='#FF0000' Stroke='#0000FF' StrokeThickness='4'" + kFrame;
    page.load(both + "/>");
    page.optimize();
    CHECK(outline(*page.page) == "fffff");
    page.draw();
    CHECK(page.count(0x0000FF) == 560);
    CHECK(page.count(0xFF0000) == 36 * 26);

    // Opacity is that of both together.
    page.load(both + " Opacity='0.5'/>");
    // If fill and stroke were blended one after the other, red would shine through the inner half
    // of the stroke, 40 * 30 - 36 * 26 = 264 pixels, and the second count would fall short of 560.
    // Two values are accepted for each colour because half of 255 can be rounded either way.
    page.optimize();
    page.draw();
    CHECK(page.count(0xFF8080) + page.count(0xFF7F7F) == 36 * 26);
    CHECK(page.count(0x8080FF) + page.count(0x7F7FFF) == 560);
}

// Reads the pen that the handler leaves behind instead of counting pixels. 0.64 units are 4 pixels
// at 600 dpi, while 0.01 units are a sixteenth of one and still get a whole pixel.
TEST_CASE("thin strokes get a thickness of whole pixels") {
    cfgSettings settings;
    settings.flattenThinStrokesEnabled = true;
    settings.thinStrokeMaximum = 1;
    TestConfiguration configuration(settings);
    TestRender page(10, 10);
    const auto thickness = [&](const char* width, const char* scale = "1") {
        page.load("<Path Stroke='#000000' Data='M 0,0 L 9,9' StrokeThickness='" +
                  std::string(width) + "' RenderTransform='" + scale + ",0,0," + scale + ",0,0'/>");
        // The walker is set up by hand with nothing but the stroke handler. The resolution and the
        // matrix have to agree: 600 / 96 = 6.25 pixels to the unit.
        xamlStOptimize walker(configuration, page.colors, page.memory, nullptr, nullptr, page.side);
        walker.xRes = walker.yRes = 600;
        walker.deviceMatrix.scale(6.25f, 6.25f);
        walker.registerHandler(xamlOptiStrokeToFill);
        walker.walk(*page.page);
        const auto& path = static_cast<xamlPath&>(*page.page->firstChild());
        // No stroke left means that the path has become a filled outline; -1 cannot be mistaken
        // for a thickness.
        return path.stroke() ? int(path.pen->deviceThickness) : -1;
    };
    // The widths lie on both sides of the limit: 1.02 units are 6.375 pixels and give a pen of 6,
    // whereas 1.12 units are 7 pixels and give an outline.
    CHECK(thickness("0.01") == 1);
    CHECK(thickness("0.64") == 4);
    // Half a pixel counts as a whole one, however the thickness came about.
    for (const auto& [width, scale] : {std::pair{"0.24", "1"}, {"2.4", "0.1"}, {"0.12", "2"}}) {
        // All three come to 0.24 units, or 1.5 pixels, after the transform. Float products may
        // land just below that, and must still give 2.
        CAPTURE(scale);
        CHECK(thickness(width, scale) == 2);
    }
    CHECK(thickness("1.02") == 6);
    CHECK(thickness("1.12") == -1);  // an outline
}

TEST_CASE("every hairline prints, wherever it lies between the pixels") {
    TestRender page(200, 150, TestRender::withThinStrokes());
    page.resolution(300);
    page.render("<Path Stroke='#000000' StrokeThickness='0.25' Data='M 12,12 H 60 V 44 H 12 Z'/>");
    // 48 by 32 units are 150 by 100 pixels, and the pen of 0.78 pixels counts as one.
    CHECK(page.count(0) == 2 * (150 + 100));

    std::string lines;
    for (int y = 1; y <= 40; ++y)
        lines += " M 0," + std::to_string(y) + " h 8";
    page.render("<Path Stroke='#000000' StrokeThickness='0.16' StrokeDashArray='20 10' Data='" +
                lines + "'/>");
    // The pen is half a pixel thick, so dashes have 10 pixels and gaps 5. The 25 pixels of a line
    // hold a dash, a gap and a dash, whichever of the 40 heights it has.
    CHECK(page.count(0) == 40 * 2 * 10);

    // On round numbers all parts of a line take the same column, however each is placed.
    page.resolution(600);
    int apart = 0;
    for (int i = 0; i < 20; ++i) {
        // 0.08 units are half a pixel, so x is 9 * i + 0.5 pixels, the centre of a column. The
        // second part is written 7.3 units further right and moved back by its transform, which
        // brings in rounding errors that must not push it into the next column.
        const double x = 0.08 * (18 * i + 1);
        char parts[200];
        std::snprintf(parts, sizeof parts,
                      "<Path Stroke='#000000' StrokeThickness='0.1' Data='M %g,0 V 9'/>"
                      "<Path Stroke='#000000' StrokeThickness='0.1' Data='M %g,9 V 20' "
                      "RenderTransform='1,0,0,1,-7.3,0'/>",
                      x, x + 7.3);
        page.render(parts);
        // The parts meet at 9 units, which is row 56, so row 10 crosses the first one and row 100
        // the second.
        for (uint32_t column = 0; column < 200; ++column)
            apart += page.at(column, 10) != page.at(column, 100);
    }
    CHECK(apart == 0);
}

// The line runs from 6.25 to 106.25 pixels and touches rows 6 to 106, hence 101 and not 100. The
// closed square has sides of 50 pixels and so 4 * 50 in its outline. A clip without area still
// hides everything.
TEST_CASE("a clip around the points of a hairline leaves it whole") {
    const struct {
        const char *line, *clip, *attributes;
        int pixels;
    } cases[] = {
        // As narrow as the line.
        {"v 64", "m -0.15,0 v 64 h 0.3 v -64 Z", "", 101},
        {"v 64 v -32", "m -0.15,0 v 64 h 0.3 v -64 Z", "Fill='#FF0000'", 101},
        {"v 64", "m -0.15,0 v 64 h 0.3 v -64 Z", "RenderTransform='0,1,-1,0,96,0'", 101},
        {"v 32", "m -0.15,0 v 32 h 0.3 v -32 Z", "RenderTransform='2,0,0,2,0,0'", 101},
        {"h 32 v 32 h -32 Z", "h 32 v 32 h -32 Z", "", 200},
        // Shorter, or empty.
        {"v 80", "m -9,0 v 64 h 18 v -64 Z", "", 101},
        {"v 64", "v 64 v 0 v -64 Z", "", 0},
    };
    TestRender page(160, 160, TestRender::withThinStrokes());
    page.resolution(150);
    for (const auto& [line, clip, attributes, pixels] : cases) {
        CAPTURE(std::string(line));
        CAPTURE(std::string(attributes));
        // A step is 0.04 * 1.5625 = 1/16 pixel, so sixteen of them try a whole pixel's worth of
        // positions.
        for (int i = 0; i < 16; ++i) {
            const std::string start = "'M " + std::to_string(20 + i * 0.04) + ",4 ";
            page.render("<Path Stroke='#000000' StrokeThickness='0.3' Data=" + start + line +
                        "' Clip=" + start + clip + "' " + attributes + "/>");
            CHECK(page.count(0) == pixels);
        }
    }
}

TEST_CASE("lines are as wide as the thinnest one in every direction, however they are squeezed") {
    TestRender page(200, 150, TestRender::withThinStrokes());
    page.resolution(300);
    // 30 lines of 25 pixels, a little over 3 pixels apart.
    const struct {
        std::string transform, line, step, pen;
    } cases[] = {
        {"1,0,0,0.5,0,0", "h 8", "m -8,2.1", " StrokeThickness='0.1' StrokeDashArray='100 1'"},
        {"1,0,0,0.1,0,0", "h 8", "m -8,10.5", " StrokeThickness='0.1' StrokeDashArray='100 1'"},
        {"1,0,0,0.1,0,0", "v 80", "m 1.05,-80", " StrokeThickness='0.1' StrokeDashArray='1000 1'"},
        {"1,0,0,0.1,0,0", "h 8", "m -8,10.5", " StrokeThickness='1'"},
        // Turned by an eighth, then squeezed.
        {"0.7071,0.35355,-0.7071,0.35355,20,0", "l 5.657,-5.657", "m -4.172,7.142",
         " StrokeThickness='0.1' StrokeDashArray='100 1'"},
        {"0.7071,0.7071,-0.7071,0.7071,20,0", "l 5.657,-5.657", "m -4.915,6.4",
         " StrokeThickness='0.1' StrokeDashArray='100 1'"},
    };
    for (const auto& [transform, line, step, pen] : cases) {
        CAPTURE(transform);
        CAPTURE(line);
        std::string lines = "M 5,5 ";
        for (int i = 0; i < 30; ++i)
            lines += line + " " + step + " ";
        page.render("<Path Stroke='#000000' RenderTransform='" + transform + "'" + pen + " Data='" +
                    lines + "'/>");
        // One pixel more or less at the ends of a line is allowed on average; lines two pixels
        // wide would give about 1500.
        CHECK(page.count(0) >= 30 * 24);
        CHECK(page.count(0) <= 30 * 26);
    }

    // Twice as many pixels across make it two of them wide.
    page.output.media.xRes = 600;
    // The matrix has to follow the resolution. Now 8 units across are 50 pixels in one row, and 8
    // units down are 25 rows of two pixels.
    page.device.scale(2, 1);
    const std::string thin = "<Path Stroke='#000000' StrokeThickness='0.1' StrokeDashArray='100 1'";
    page.render(thin + " Data='M 5,5 h 8'/>");
    CHECK(page.count(0) == 50);
    page.render(thin + " Data='M 5,5 v 8'/>");
    CHECK(page.count(0) == 50);
}

// Dots are 1.73 units or 5.4 pixels apart, and 3.24 where a transform squeezes them to 0.6, so
// neighbours cannot share a pixel.
TEST_CASE("every dot prints, wherever it lies between the pixels") {
    // 20 rows of 20 dots, at least 3 pixels apart: as figures without length and as dashes.
    std::string points, rows;
    for (int i = 0; i < 20; ++i) {
        const std::string y = std::to_string(3 + i * 1.73);
        rows += " M 50," + y + " h 32.9";
        for (int k = 0; k < 20; ++k)
            points += " M " + std::to_string(50 + k * 1.73) + "," + y + " h 0";
    }
    TestRender page(400, 400, TestRender::withThinStrokes());
    page.resolution(300);
    for (const std::string transform :
         {"1,0,0,1,0,0", "0.7,0.7,-0.7,0.7,10,0", "-1,0,0,0.6,130,0"}) {
        for (const std::string cap : {"Round", "Square", "Triangle"}) {
            for (const double thickness : {0.05, 0.34}) {
                CAPTURE(transform);
                CAPTURE(cap);
                CAPTURE(thickness);
                const std::string pen = "<Path Stroke='#000000' StrokeThickness='" +
                                        std::to_string(thickness) + "' RenderTransform='" +
                                        transform + "' StrokeStartLineCap='" + cap +
                                        "' StrokeEndLineCap='" + cap + "' StrokeDashCap='" + cap;
                page.render(pen + "' Data='" + points + "'/>");
                CHECK(page.count(0) == 400);
                // Dashes count in thicknesses, so the gap is divided by it to stay 1.73 units. The
                // 32.9 units of a row are just over 19 gaps, which makes 20 dots.
                page.render(pen + "' StrokeDashArray='0 " + std::to_string(1.73 / thickness) +
                            "' Data='" + rows + "'/>");
                // Dots made from dashes may take a second pixel now and then, but none may be
                // lost.
                CHECK(page.count(0) >= 400);
                CHECK(page.count(0) < 520);
            }
        }
    }
    // Where pixels meet a dot takes one of them.
    page.render(
        "<Path Stroke='#000000' StrokeThickness='0.4' StrokeDashArray='0 8' "
        "StrokeDashCap='Round' Data='M 3.2,3.2 h 33'/>");
    // The gap is 8 * 0.4 = 3.2 units or 10 pixels, and the line starts at pixel 10 exactly, so
    // each dot sits on a corner of four pixels. 33 units have room for 11 dots.
    CHECK(page.count(0) == 11);
}

TEST_CASE("every dash prints, however short it is") {
    TestRender page(400, 400, TestRender::withThinStrokes());
    page.resolution(300);
    // Half a pixel every 8 pixels.
    const std::string pen =
        "<Path Stroke='#000000' StrokeThickness='0.32' StrokeDashArray='0.5 7.5' Data='M ";
    // Counts separate marks, not pixels: a black pixel counts if the one to its left and the three
    // above it are white. A dash that spreads over two neighbouring pixels is thus one mark, and
    // dashes that run together lower the count. The outermost pixels are left out because their
    // neighbours would lie off the page.
    const auto marks = [&](const std::string& data) {
        page.render(pen + data + "'/>");
        const auto isBlack = [&](uint32_t x, uint32_t y) { return page.at(x, y) == 0; };
        int count = 0;
        for (uint32_t y = 1; y < 399; ++y)
            for (uint32_t x = 1; x < 399; ++x)
                count += isBlack(x, y) && !isBlack(x - 1, y) && !isBlack(x - 1, y - 1) &&
                         !isBlack(x, y - 1) && !isBlack(x + 1, y - 1);
        return count;
    };
    // Moves the start by 1/16 pixel each time, right and up, through one whole pixel.
    for (int i = 0; i < 16; ++i) {
        const std::string at = std::to_string(10 + i * 0.02) + "," + std::to_string(9 - i * 0.02);
        CAPTURE(at);
        // Gaps at the ends of lines leave nothing behind them.
        CHECK(marks(at + " v 102.4") == 40);
        CHECK(marks(at + " h 102.4") == 40);
        // 81.92 and 61.44 are the sides of a 3-4-5 triangle, so the slope is 102.4 units long as
        // well: 320 pixels, or 40 dashes.
        CHECK(marks(at + " l 81.92,61.44") == 40);
        // The circle is 2 * pi * 50 units or 981.7 pixels round, which is 122.7 periods of 8, so a
        // 123rd dash begins.
        CHECK(marks(at + " m 0,50 a 50,50 0 0 1 100,0 a 50,50 0 0 1 -100,0") == 123);
    }
    // All dashes of a line lie in one row or column.
    for (int i = 0; i < 128; ++i) {
        const std::string at = std::to_string(9 + i * 0.0025);
        CAPTURE(at);
        page.render(pen + "10," + at + " h 102.4 M " + at + ",10 v 102.4'/>");
        // 40 dashes across and 40 down with one pixel each. The step of 1/128 pixel finds places
        // where a coordinate close to a pixel's edge could make dashes of one line change sides.
        CHECK(page.count(0) == 80);
    }
}

// An edge through the centres of pixels must be decided the same way everywhere. The pen is 3
// pixels wide, so at pixel 10 it covers 9.5 to 12.5: column 9 stays white, and 10 to 12 are black.
// The far ends of the shapes, and the extra triangle at 300 units, lie off the page and merely
// make other kinds of paths.
TEST_CASE("lines on round numbers are equally wide wherever they lie") {
    // Both edges lie on centres of pixels.
    const std::string stroke = "Stroke='#000000' StrokeThickness='0.96'", fill = "Fill='#000000'";
    const struct {
        const char* shape;
        std::string attributes;
        double place;
        uint32_t first, last;  // of the pixels from there
    } cases[] = {
        {"%g,-9 V 200", stroke, 1, 0, 2},
        {"%g,-9 V 200 H 200 V -9 Z", stroke, 1, 0, 2},
        {"%g,-9 h 0.32 V 200 h -0.32 Z", fill, 0.5, 1, 1},
        {"%g,-9 h 0.32 V 200 h -0.32 Z M 300,0 h 1 v 1 Z", fill, 0.5, 1, 1},
    };
    TestRender page(320, 320);
    page.resolution(300);
    for (const auto& [shape, attributes, place, first, last] : cases) {
        CAPTURE(std::string(shape));
        int wrong = 0;
        for (uint32_t at = 10; at < 310; at += 11) {
            char data[80];
            std::snprintf(data, sizeof data, shape, (at + place) * 0.32);
            page.render("<Path " + attributes + " Data='M " + data + "'/>");
            // Looks at five pixels from at - 1 on, so that the white ones on both sides are
            // checked along with the black ones.
            for (uint32_t i = 0; i < 5; ++i)
                wrong += (page.at(at + i - 1, 50) == 0) != (i >= first + 1 && i <= last + 1);
        }
        CHECK(wrong == 0);
    }
}

// A period is 3 * 4 = 12 units. The far start lies 1,200,000 units further left, exactly 100,000
// periods, so the dashes on the page must have the same phase.
TEST_CASE("dashes that come from far away lie where they should") {
    TestRender page(40, 20);
    const auto dashed = [&](const std::string& data) {
        page.render(
            "<Path Stroke='#000000' StrokeThickness='4' StrokeDashArray='1 2' "
            "StrokeDashCap='Round' Data='" +
            data + "'/>");
        return page.output.pixels;
    };
    const auto near = dashed("M -13,10 H 60");
    CHECK(dashed("M -1200013,10 H 1200000") == near);
    page.load("<Path Stroke='#000000' StrokeDashArray='1 1' Data='M -9e5,10 H 9e5'/>");
    page.optimize();
    // The line has some 900,000 dashes, of which 20 fit on a page 40 wide. Those outside must not
    // become figures, or such a line would use up time and memory.
    CHECK(static_cast<xamlPath&>(*page.page->firstChild()).data->shape.figures.size() < 40);
}

// The area is pi * 50 * 50 = 7854 pixels, and that of the ring pi * (55 * 55 - 45 * 45) = 3142.
// The tolerance of 60 leaves room for flattening and for pixels at the edge.
TEST_CASE("curves are lines when they are drawn") {
    TestRender page(120, 120);
    // One circle is filled, one clips, one is a ring.
    const std::string circle = "M 10,60 A 50,50 0 0 1 110,60 A 50,50 0 0 1 10,60 Z'";
    page.render("<Path Fill='#FF0000' Data='" + circle + "/>");
    const int disc = page.count(0xFF0000);
    CHECK(std::abs(disc - 7854) < 60);
    page.render("<Path Fill='#FF0000' Data='M 0,0 L 120,0 120,120 0,120 Z' Clip='" + circle + "/>");
    // Exactly equal, since a clip has to be flattened into the same lines as a fill.
    CHECK(page.count(0xFF0000) == disc);
    page.render("<Path Stroke='#FF0000' StrokeThickness='10' Data='" + circle + "/>");
    CHECK(std::abs(page.count(0xFF0000) - 3142) < 60);
}
