/*
 * Renders small pages of path markup through TestRender and checks single pixels, or how many
 * pixels have one colour. The cases go from plain fills and a clip over shared edges and a half
 * transparent canvas to numbers of extreme size. Each case makes its own pages, so none depends on
 * another.
 */
#include <doctest/doctest.h>

#include "markup/test_render.h"

TEST_CASE("shapes in one colour arrive as pixels") {
    TestRender page(60, 40);
    page.render(
        "<Path Fill='#FF0000' Data='M 10,10 L 50,10 50,30 10,30 Z'/>"
        "<Path Fill='#0000FF' Data='M 20,20 L 60,20 60,40 Z' Clip='M 0,0 L 60,0 60,35 0,35 Z'/>");
    CHECK(page.at(9, 10) == 0xFFFFFF);
    CHECK(page.at(10, 10) == 0xFF0000);
    CHECK(page.at(30, 29) == 0xFF0000);
    CHECK(page.at(30, 30) == 0xFFFFFF);
    CHECK(page.at(45, 25) == 0x0000FF);
    CHECK(page.at(58, 34) == 0x0000FF);
    // The triangle still covers this pixel, as its slanted edge is at y = 39.25 here. Only the
    // clip, which ends at 35, keeps it white.
    CHECK(page.at(58, 35) == 0xFFFFFF);
}

TEST_CASE("shapes that share an edge leave no gap, however each is placed") {
    // Every second edge lies on the centres of a row.
    TestRender page(60, 350);
    // A strip is then 0.56 * 600 / 96 = 3.5 pixels high, so 100 of them fill the 350 rows, and
    // 62.5 pixels wide, which is more than the 60 columns.
    page.resolution(600);
    std::string strips;
    for (int i = 0; i < 100; ++i) {
        char strip[120];
        std::snprintf(strip, sizeof strip,
                      "<Path Fill='#000000' Data='M 0,0 H 1 V 1 H 0 Z' "
                      "RenderTransform='10,0,0,0.56,0,%g'/>",
                      i * 0.56);
        strips += strip;
    }
    page.render(strips);
    CHECK(page.count(0) == 60 * 350);
}

TEST_CASE("a transparent canvas shows the upper of two shapes alone") {
    TestRender page(40, 20);
    page.render(
        "<Canvas Opacity='0.5'><Path Fill='#FF0000' Data='M 0,0 L 20,0 20,20 0,20 Z'/>"
        "<Path Fill='#0000FF' Data='M 10,0 L 30,0 30,20 10,20 Z'/></Canvas>");
    // Half of 255 is 127.5, which may be rounded either way, so red and green may be off by one.
    // Blue has to be exact.
    const auto isNear = [](uint32_t a, uint32_t b) {
        return std::abs(int(a >> 16) - int(b >> 16)) <= 1 &&
               std::abs(int(a >> 8 & 255) - int(b >> 8 & 255)) <= 1 && (a & 255) == (b & 255);
    };
    // Blue hides red before the canvas is blended with white. Blended one by one, the two would
    // give about 7F3FBF.
    CHECK(isNear(page.at(15, 10), 0x7F7FFF));
    CHECK(isNear(page.at(25, 10), 0x7F7FFF));
    CHECK((page.at(5, 10) >> 16) == 255);
    CHECK(page.at(35, 10) == 0xFFFFFF);
}

TEST_CASE("numbers beyond all measure draw nothing, or what is sensible") {
    const std::string square = "Data='M 0,0 L 20,0 20,20 0,20 Z'";
    const struct {
        std::string path;
        int black;  // -1: anything, in no time
    } cases[] = {
        {"Fill='#000000' RenderTransform='1e30,0,0,1e30,0,0' " + square, 400},
        {"Fill='#000000' RenderTransform='1e-30,0,0,1e-30,0,0' " + square, 0},
        {"Fill='#000000' RenderTransform='1,1,1,1,0,0' " + square, 0},
        {"Fill='#000000' Data='M -1e30,-1e30 L 1e30,-1e30 1e30,1e30 -1e30,1e30 Z'", 400},
        {"Fill='#000000' Data='M 0,0 L 3e38,0 3e38,3e38 -3e38,3e38 Z'", -1},
        {"Stroke='#000000' StrokeThickness='1e30' " + square, 400},
        {"Stroke='#000000' StrokeThickness='1e-30' Data='M 0,0 L 20,20'", -1},
        {"Stroke='#000000' StrokeThickness='4' StrokeDashArray='1e-9 1e-9' "
         "Data='M 0,10 L 1e9,10'",
         80},
        {"Stroke='#000000' StrokeThickness='4' StrokeMiterLimit='1e30' "
         "Data='M 0,10 L 20,10 0,10.0001 Z'",
         -1},
        {"Stroke='#000000' StrokeThickness='4' RenderTransform='0,0,0,0,5,5' " + square, 0},
    };
    for (const auto& [path, black] : cases) {
        CAPTURE(path);
        TestRender page(20, 20);
        page.render("<Path " + path + "/>");
        // Rows with -1 pass once render returns, whatever it drew.
        if (black >= 0)
            CHECK(page.count(0) == black);
    }
}
