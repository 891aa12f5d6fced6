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
    CHECK(page.at(58, 35) == 0xFFFFFF);
}
