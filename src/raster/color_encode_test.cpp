/*
 * Checks rovColorEncode, pntColorReverse and pntColorHash against numbers worked out by hand. One
 * case takes single samples from encoding to encoding, among them values out of range; the other
 * follows three distinct channels through reversal and changes of their number.
 */
#include "raster/color_encode.h"

#include <doctest/doctest.h>

#include <cmath>

#include "raster/test_output.h"

namespace {

// Flags and channel count have to stand in the destination before the call, since the encoder
// reads them from there. A count of 0 means as many as the source has.
pntColor_t encoded(const pntColor_t& source, uint32_t flags, uint32_t channels = 0) {
    pntColor_t out;
    out.flags = static_cast<uint16_t>(flags);
    out.channels = static_cast<uint8_t>(channels ? channels : source.channels);
    rovColorEncode(source, out);
    return out;
}

}  // namespace

TEST_CASE("samples keep their value from one encoding to the next") {
    constexpr uint32_t kBiased = pntColor16Bit | pntColorBiased;
    const struct {
        uint32_t from;
        float value;  // a number of the encoding
        uint32_t to;
        float expected;
    } cases[] = {
        {pntColor8Bit, 255, pntColorFloat, 1.0f},   {pntColor8Bit, 0, pntColorFloat, 0.0f},
        {pntColor8Bit, 127, pntColor16Bit, 32639},  {pntColor8Bit, 255, kBiased, 12288},
        {pntColor16Bit, 0x80FF, pntColor8Bit, 128}, {pntColor16Bit, 65535, kBiased, 12288},
        {kBiased, 8192, pntColor16Bit, 32767},      {kBiased, 8192, pntColor8Bit, 127},
        {kBiased, 4000, pntColor8Bit, 0},           {kBiased, 12289, pntColor16Bit, 65535},
        {kBiased, 20480, pntColorFloat, 2.0f},      {pntColorFloat, -0.5f, kBiased, 0},
        {pntColorFloat, 1.5f, pntColor8Bit, 255},   {pntColorFloat, 0.5f, pntColor16Bit, 32768},
        {pntColorFloat, NAN, pntColor8Bit, 0},      {pntColorFloat, 1e30f, kBiased, 65535},
    };
    for (const auto& c : cases) {
        pntColor_t source;
        source.channels = 1;
        source.flags = static_cast<uint16_t>(c.from);
        if (c.from == pntColorFloat)
            source.samplesFloat[0] = c.value;
        else
            source.samples16[0] = static_cast<uint16_t>(c.value);  // little-endian
        const pntColor_t out = encoded(source, c.to);
        const float value = c.to == pntColorFloat  ? out.samplesFloat[0]
                            : c.to == pntColor8Bit ? out.samples[0]
                                                   : out.samples16[0];
        INFO(c.from, " ", c.value, " -> ", c.to);
        CHECK(value == c.expected);
    }
}

TEST_CASE("channels go by their meaning, whatever their order and number") {
    pntColor_t rgb = testColor({10, 20, 30});
    rgb.alpha = 0.25f;
    const pntColor_t bgr = encoded(rgb, pntColor8Bit | pntColorReversed);
    CHECK(bgr.samples[0] == 30);
    CHECK(bgr.samples[2] == 10);
    CHECK(bgr.alpha == 0.25f);
    pntColor_t turned = rgb;
    pntColorReverse(turned);
    CHECK(std::equal(turned.samples, turned.samples + 3, bgr.samples));
    CHECK(turned.flags == bgr.flags);

    // Without pntColorReversed the order turns back, so 10 leads again. Widening multiplies by
    // 257, which takes 255 to 65535.
    const pntColor_t four = encoded(bgr, pntColor16Bit, 4);
    CHECK(four.samples16[0] == 10 * 257);
    CHECK(four.samples16[3] == 0);
    CHECK(encoded(four, pntColor8Bit, 255).samples[2] == 30);  // as many as there is room for

    // Sample 5 lies beyond the three channels, so it must not reach the hash.
    rgb.samples[5] = 99;
    CHECK(pntColorHash(rgb) == pntColorHash(testColor({10, 20, 30})));
}
