/*
 * Renders the same outline turned and upright in one vertical text, as a bitmap and as an outline,
 * and checks that the turned one lands in its em square.
 */
#include "fonts/raster/metrics.h"

#include <doctest/doctest.h>

#include "fonts/core/test_technology.h"

TEST_CASE("characters turned for vertical text stay in their em square") {
    FakeFont font;
    // One upright and one turned in the same text: the size is set up for each.
    font.glyphs = {{{fakeBox(100, -200, 900, 800)}, 1000, 0, true},
                   {{fakeBox(100, -200, 900, 800)}, 1000, 0, false}};
    FakeEngine engine;
    for (const int kind : {fzenKindBitmap, fzenKindOutline}) {
        FzenFontRequest request =
            FakeEngine::request(font, 100, static_cast<std::uint16_t>(fzenTrueType | kind));
        request.flags = fzenFlagVertical;
        fzenFontSelect(engine.context, request);
        const FzenChar* turned = engine.get(0);
        REQUIRE(turned);
        if (kind == fzenKindBitmap) {
            CHECK(turned->width == 100);
            CHECK(turned->rows == 80);
            CHECK(turned->originX == 0);
            // Turned, the box reaches from 10 to 90 pixels in height, and a shift of -20 takes its
            // top to 70. Bitmaps count that in sixteenths, outlines in 64ths.
            CHECK(turned->originY == 70 * 16);
        } else {
            CHECK(turned->box.xMin == 0);
            CHECK(turned->box.yMax == 70 * 64);
            CHECK(turned->points()[0].x == 100 * 64);
        }
        // Asked for after the turned one, because a matrix left over from that would make this 100
        // wide.
        const FzenChar* upright = engine.get(1);
        REQUIRE(upright);
        if (kind == fzenKindBitmap)
            CHECK(upright->width == 80);
    }
}
