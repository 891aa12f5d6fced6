/*
 * Checks that thin filled rectangles keep a row or column of pixels where they are rules of a
 * table, and are left alone where they are not. The first test counts black pixels. The second
 * renders the same markup with and without thin strokes and wants identical pages. Both build
 * their markup from the helpers below, at 300 dpi.
 */
#include "markup/path/table_rules.h"

#include <doctest/doctest.h>

#include "markup/test_render.h"

namespace {

std::string number(double value) {
    return std::to_string(value);
}

// Half a pixel thick at 300 dpi and 100 pixels long.
std::string level(double x, double y) {
    // Ends in a space, so that figures can be strung together in one path.
    return "M " + number(x) + "," + number(y) + " h 32 v 0.16 h -32 z ";
}
std::string upright(double x, double y) {
    return "M " + number(x) + "," + number(y) + " v 32 h 0.16 v -32 z ";
}

std::string black(const std::string& data, const std::string& attributes = "") {
    return "<Path Fill='#000000' " + attributes + " Data='" + data + "'/>";
}

}  // namespace

// 2.93 units are 9.16 pixels, so the 40 rules lie at ever different places between the pixels, and
// some miss all centres. The clip at 20 units leaves 50 of the 100 pixels. A cell's border of 30
// pixels beside a lost rule takes less than half its length, so that rule still gets its row: 130.
TEST_CASE("every rule of a table prints, wherever it lies between the pixels") {
    std::string rows, columns, figures, chart;
    for (int i = 0; i < 40; ++i) {
        const double at = 4 + i * 2.93;
        rows += black(level(4.3, at));
        columns += black(upright(at, 4.3));
        figures += level(4, at);
        chart += black(upright(4 + i * 0.66, 4));
    }
    const struct {
        std::string content;
        int pixels;
    } cases[] = {
        {rows, 4000},
        {columns, 4000},
        {chart, 4000},
        {black("F1 " + figures), 4000},
        {black(figures), 4000},
        {"<Canvas RenderTransform='0.7,0,0,0.7,1,1'>" + rows + "</Canvas>", 2800},
        {"<Canvas RenderTransform='0,1,-1,0,125,0'>" + rows + "</Canvas>", 4000},
        {"<Canvas Clip='M 0,0 H 20 V 200 H 0 Z'>" + rows + "</Canvas>", 2000},
        // Borders of neighbouring cells lie on each other, or side by side.
        {black(level(4, 9.81)) + black(level(4, 9.81)), 100},
        {black("F1 M 4,9.80 h 32 v 0.05 h -32 z M 4,9.85 h 32 v 0.05 h -32 z"), 100},
        // The border of one cell, and below it that of the whole row.
        {black("M 4,9.68 h 9.6 v 0.18 h -9.6 z") + black(level(4, 9.85)), 130},
        // A rule along an area of the same path, whose figures may run either way.
        {black(level(4, 9.84) + "M 4,10 h 32 v 9.6 h -32 z"), 3000},
        {black(level(4, 9.84) + "M 4,10 v 9.6 h 32 v -9.6 z"), 3000},
        {black("F1 " + level(4, 9.84) + "M 4,10 v 9.6 h 32 v -9.6 z"), 3000},
    };
    TestRender page(400, 400, TestRender::withThinStrokes());
    page.resolution(300);
    for (const auto& [content, pixels] : cases) {
        CAPTURE(content.substr(0, 200));
        page.render(content);
        // With the area, 3000 is 30 rows of 100: the rule's row falls on the area's first one and
        // must not cut it out.
        CHECK(page.count(0) == pixels);
    }
}

// The short runs have 9.4 pixels, below the least length of ten for a rule. The strips of the
// hatch are 0.7 pixels apart, so a lost one has neighbours that already take its row.
TEST_CASE("thin rectangles that are no rules print as all shapes do") {
    std::string figures, runs, rows, hatch, colors;
    for (int i = 0; i < 42; ++i) {
        figures += level(4, 4 + i * 2.93);
        runs += black("M 4," + number(4 + i * 2.93) + " h 3 v 0.16 h -3 z");
        // An area, and a slope.
        rows += level(4 + i * 0.1, 4 + i * 0.16);
        hatch += level(4, 4 + i * 0.226);
        // From 100000 to 514141, so there are six digits for a colour each time.
        colors += "<Path Fill='#" + std::to_string(100000 + i * 10101) + "' Data='" +
                  upright(4 + i * 0.16, 4) + "'/>";
    }
    const std::string contents[] = {
        // Joined to shapes that cut them out, or to others than rectangles.
        black(figures + upright(9, 4)),
        black(figures + "M 2,2 h 40 v 130 h -40 z"),
        black(figures + "M 60,9 h 9 l 0,9 z"),
        black("F1 " + figures, "Opacity='0.5'"),
        "<Path Fill='#80000000' Data='F1 " + figures + "'/>",
        runs,
        black("F1 " + rows),
        black("F1 " + hatch),
        colors,
        black("F1 M 4,9 h 99 v 0 h -99 z M 4,20 h 99 v 9 h -99 z"),
    };
    TestRender page(400, 400, TestRender::withThinStrokes()), plain(400, 400);
    page.resolution(300);
    plain.resolution(300);
    for (const std::string& content : contents) {
        CAPTURE(content.substr(0, 200));
        page.render(content);
        plain.render(content);
        CHECK(page.output.pixels == plain.output.pixels);
        // Two blank pages would be equal as well, so something has to be printed.
        CHECK(page.count(0xFFFFFF) < 400 * 400);
    }
}
