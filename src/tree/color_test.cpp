/*
 * Checks that colour text becomes samples and alpha, that malformed text throws, and that blending
 * and premultiplying work on 8-bit samples.
 */
#include "tree/color.h"

#include <doctest/doctest.h>

#include "tree/test_parsing.h"

TEST_CASE("colours are read from their three forms") {
    xamlTestParse test;
    xamlColor_t color;
    xamlColor_t::ParseColor(test.walker, u" #80FF0A01 ", color);
    CHECK(color.value.alpha == doctest::Approx(128 / 255.0));
    // Eight-bit samples lie blue first, so FF, the red of the text, is at index 2.
    CHECK((color.value.samples[2] == 0xFF && color.value.samples[1] == 0x0A &&
           color.value.samples[0] == 0x01));

    xamlColor_t::ParseColor(test.walker, u"sc#1.5, 0.25 ,2,-1", color);
    // Alpha 1.5 is cut to 1, while the colour samples keep 2 and -1; floats lie red first.
    CHECK(color.value.alpha == 1.0f);
    CHECK((color.value.samplesFloat[0] == 0.25f && color.value.samplesFloat[1] == 2.0f &&
           color.value.samplesFloat[2] == -1.0f));

    for (const char16_t* bad : {u"#F00", u"#GG0000", u"sc#1,2", u"sc#1,2,3,4,5", u"sc#1;2;3",
                                u"red", u"ContextColor", u""}) {
        CAPTURE(cmnStringA(bad).c_str());
        CHECK_THROWS_AS(xamlColor_t::ParseColor(test.walker, bad, color), cmnException);
    }
}

TEST_CASE("interpolation and premultiplying keep to the encoding") {
    xamlColor_t black;
    black.value.flags = pntColor8Bit;
    black.value.channels = 3;
    xamlColor_t gray = black;
    gray.value.samples[0] = 255;
    gray.value.samples[1] = 10;
    gray.value.alpha = 0;
    xamlColor_t half = xamlColor_t::interpolate(0.5f, black, gray);
    CHECK((half.value.samples[0] == 127 && half.value.samples[1] == 5));
    CHECK(half.value.alpha == 0.5f);
    half.premultiply();
    // The second call must change nothing: 127 * 0.5 rounds to 64, and multiplying again would
    // give 32.
    half.premultiply();
    CHECK(half.value.samples[0] == 64);
}
