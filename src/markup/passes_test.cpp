/*
 * Runs whole pages through optimizing and drawing with a small allowance. One test expects the
 * allowance to stop markup that is short but costly, the other expects an ordinary heavy page to
 * stay within it. Both go through eventsOf and judge by the event text alone.
 */
#include "markup/passes.h"

#include <doctest/doctest.h>

#include "markup/test_render.h"

namespace {

// The first number is 8,388,608.
constexpr cmnAllowance kSmall{8 << 20, 50'000'000};

std::string repeated(const std::string& text, int count) {
    std::string all;
    while (count-- > 0)
        all += text;
    return all;
}

// The square covers the whole page of 400 by 400 that eventsOf sets up.
std::string everywhere(const std::string& brush) {
    return "<Path Data='M 0,0 H 400 V 400 H 0 Z'><Path.Fill>" + brush + "</Path.Fill></Path>";
}

// The viewport is not among the fixed attributes, so callers must pass it.
std::string visualBrush(const std::string& attributes, const std::string& visual) {
    return "<VisualBrush ViewboxUnits='Absolute' ViewportUnits='Absolute' Viewbox='0,0,400,400' " +
           attributes + "><VisualBrush.Visual>" + visual + "</VisualBrush.Visual></VisualBrush>";
}

// The events of a page with the small allowance.
std::string eventsOf(const std::string& content) {
    TestRender page(400, 400, TestRender::withThinStrokes());
    page.load(content);
    // Set after loading, so that parsing long markup isn't held to the small allowance.
    page.page->allowance = kSmall;
    // Running out may end the page with an exception. That is accepted if an event explains it,
    // and the events are returned either way.
    try {
        page.optimize();
        page.draw();
    } catch (const cmnException&) {
        CHECK(page.markup.events() != "");
    }
    return page.markup.events();
}

}  // namespace

TEST_CASE("what a page generates ends with its allowance") {
    const std::string black = "<SolidColorBrush Color='#000000'/>";
    // 20,000 repeats make 40,000 lines across the page. The text closes its element, so cases
    // supply just the start of the tag.
    const std::string zigzag = " Data='M 0,0 L " + repeated("400,400 0,0 ", 20'000) + "'/>";
    // Tiles of 399 placed at 9 reach from -390 to 9 and from 9 to 408, so four of them touch the
    // square. Over 30 levels that multiplies to 4 to the power of 30.
    std::string tiles = black;
    for (int depth = 0; depth < 30; ++depth)
        tiles = visualBrush("Viewport='9,9,399,399' TileMode='FlipXY'", everywhere(tiles));
    const std::pair<const char*, std::string> cases[] = {
        {"dashes", repeated("<Path Stroke='#000000' StrokeDashArray='0.2 0.2' "
                            "StrokeDashCap='Round' Data='M 0,9 H 400'/>",
                            500)},
        {"joins", "<Path Stroke='#000000' StrokeThickness='1e6' StrokeLineJoin='Round'" + zigzag},
        {"curves",
         "<Path Fill='#000000' Data='M 0,0 C " + repeated("900,0 0,900 0,0 ", 40'000) + "'/>"},
        {"edges", "<Path Fill='#000000'" + zigzag},
        {"hairlines", "<Path Stroke='#000000' StrokeThickness='0.1'" + zigzag},
        {"strips",
         repeated(everywhere(
                      "<LinearGradientBrush MappingMode='Absolute' StartPoint='0,0' EndPoint='2,1' "
                      "SpreadMethod='Repeat'><LinearGradientBrush.GradientStops>"
                      "<GradientStop Offset='0' Color='#000000'/><GradientStop Offset='1' "
                      "Color='#FFFFFF'/>"
                      "</LinearGradientBrush.GradientStops></LinearGradientBrush>"),
                  300)},
        {"tiles", everywhere(tiles)},
        {"layers", repeated(everywhere("<SolidColorBrush Color='#10000000'/>"), 1000)},
        {"groups",
         repeated("<Canvas Opacity='0.9'>", 600) + everywhere(black) + repeated("</Canvas>", 600)},
    };
    // Each case is costly in another stage, and the allowance must be the first event in all of
    // them.
    for (const auto& [name, content] : cases) {
        CAPTURE(std::string(name));
        CHECK(eventsOf(content).starts_with("Page is too complex"));
    }
}

TEST_CASE("transparent marks don't copy a large brush beneath them one by one") {
    const std::string triangles = repeated("<Path Fill='#000000' Data='M 0,0 h 9 v 9 z'/>", 500);
    std::string content = everywhere(visualBrush("Viewport='0,0,400,400' TileMode='Tile'",
                                                 "<Canvas>" + triangles + "</Canvas>"));
    // Squares of 5 on a grid of 20, so none touches another: number 21 lies at 20,20. Copying the
    // 500 triangles for each of them would make 200,000.
    for (int i = 0; i < 400; ++i)
        content += "<Path Fill='#80FF0000' Data='M " + std::to_string(i % 20 * 20) + "," +
                   std::to_string(i / 20 * 20) + " h 5 v 5 h -5 z'/>";
    // No event at all: the page fits the same small allowance.
    CHECK(eventsOf(content) == "");
}
