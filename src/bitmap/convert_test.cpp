/*
 * Checks that pixel samples keep their value when a bitmap changes format, and that alpha,
 * palettes and averages follow the same rules. The conversion tests wrap a short literal row of
 * samples as a bitmap of one plane, convert it into a second bitmap of the same rectangle and
 * compare the samples read back with numbers worked out by hand. A target gets its rows from
 * alloc() before it is converted into, except where the plane is to stay one solid colour. The
 * later tests fill bitmaps directly and look at palettes, alpha scans, premultiplying and the
 * average colour below a mask.
 */
#include <doctest/doctest.h>

#include <cstring>
#include <deque>
#include <initializer_list>
#include <vector>

#include "bitmap/band.h"
#include "bitmap/palette.h"
#include "bitmap/test_formats.h"

namespace {

// A row of samples as a bitmap of one plane.
template <class Sample>
class Row {
  public:
    // The width follows from the literal samples: 8 bytes in pixels of 32 stored bits make 2
    // pixels, 3 bytes in pixels of 1 bit make 24. The samples must fill whole pixels, since the
    // division drops a remainder.
    Row(const pntPlaneFormat_t& format, std::initializer_list<Sample> samples)
        : samples_(samples), format_(testFormat(200, {format})) {
        const size_t pixelBits = format.storedBits();
        // Eight zero samples of slack follow the row. The width above is taken from the argument
        // and not from this vector, so they never count as pixels.
        samples_.resize(samples_.size() + 8);
        bitmap.emplace_back(
            format_, static_cast<uint32_t>(samples.size() * sizeof(Sample) * 8 / pixelBits), 1u);
        // The plane borrows the vector's memory, so this has to come after the resize, which may
        // move the samples.
        bitmap[0].planes[0].data = reinterpret_cast<uint8_t*>(samples_.data());
    }
    pntBitmapStatic& operator*() { return bitmap.front(); }

  private:
    // Declared before the bitmap that points into it, and therefore destroyed after it.
    std::vector<Sample> samples_;
    pntFormat_t format_;
    // Holds a single bitmap. A deque constructs its element in place and needs no move for that,
    // so the bitmap can be made in the constructor's body, once its width is known.
    std::deque<pntBitmapStatic> bitmap;
};

// Copies from the start of the plane's first row. A uniform plane is read through its one stored
// pixel instead, so there the count must not go beyond that pixel's samples.
template <class Sample>
std::vector<Sample> samplesOf(const pntBitmap& bitmap, uint32_t plane, size_t count) {
    const pntPlane_t& p = bitmap.planes[plane];
    std::vector<Sample> samples(count);
    std::memcpy(samples.data(),
                p.isUniform() ? p.pixelSource(bitmap.format->planes[plane]) : p.data,
                count * sizeof(Sample));
    return samples;
}

// Sample has to match the depth of the target format, because the result's bytes are reinterpreted
// and not converted again.
template <class Source, class Sample>
std::vector<Sample> converted(const pntPlaneFormat_t& from, std::initializer_list<Source> source,
                              const pntPlaneFormat_t& to, size_t count) {
    Row<Source> row(from, source);
    const pntFormat_t format = testFormat(201, {to});
    pntBitmapFeral result(format, (*row).rect());
    result.alloc();
    (*row).convertInto(result);
    return samplesOf<Sample>(result, 0, count);
}

using Bytes = std::vector<uint8_t>;
using Words = std::vector<uint16_t>;
using Floats = std::vector<float>;

// Padding widens the stored pixel but not the samples: 30 bits in 3 channels with 2 bits of
// padding are still 10-bit samples, in pixels of 32 bits.
pntPlaneFormat_t padded(pntPlaneFormat_t format, uint8_t padBits) {
    format.padBits = padBits;
    return format;
}

const pntPlaneFormat_t kBytes3 = testPlane(24, 3, pntPlaneWhiteOnes);
const pntPlaneFormat_t kWords3 = testPlane(48, 3, pntPlaneWhiteOnes);
const pntPlaneFormat_t kFloats3 = testPlane(96, 3, pntPlaneScrgb | pntPlaneFloat);

}  // namespace

TEST_CASE("Integer samples change depth and order") {
    const pntPlaneFormat_t bgrx = padded(testPlane(24, 3, pntPlaneReversed), 8);
    // The 99s lie in the padding byte and must not turn up in the result.
    CHECK(converted<uint8_t, uint8_t>(bgrx, {1, 2, 3, 99, 4, 5, 6, 99}, kBytes3, 6) ==
          Bytes{3, 2, 1, 6, 5, 4});
    // Widening multiplies by 257, which takes 255 to exactly 65535.
    CHECK(converted<uint8_t, uint16_t>(kBytes3, {0, 1, 255}, kWords3, 3) == Words{0, 257, 65535});
    // Narrowing keeps the high byte and does not round: 255 becomes 0, although 255 / 257 is
    // nearly 1.
    CHECK(converted<uint16_t, uint8_t>(kWords3, {0x1234, 255, 65535}, kBytes3, 3) ==
          Bytes{0x12, 0, 255});
    // Red in the top bits of all packed pixels.
    const pntPlaneFormat_t five = padded(testPlane(15, 3, pntPlaneFiveBit | pntPlaneReversed), 1);
    // The top five bits are 31 and give 255; the lowest five are 1, and 1 * 255 / 31 gives 8.
    CHECK(converted<uint16_t, uint8_t>(five, {0x7C01}, kBytes3, 3) == Bytes{255, 0, 8});
    const pntPlaneFormat_t six = testPlane(16, 3, pntPlaneFiveBit | pntPlaneReversed);
    // Green has six bits here, so its lowest step is 255 / 63, or 4, where five bits would give 8.
    CHECK(converted<uint16_t, uint8_t>(six, {0xF820, 0x07E0}, kBytes3, 6) ==
          Bytes{255, 4, 0, 0, 255, 0});
    const pntPlaneFormat_t ten = padded(testPlane(30, 3, 0), 2);
    // The first channel is in the highest of the 30 bits. A last channel of 1 becomes 65535 /
    // 1023, or 64.
    CHECK(converted<uint32_t, uint16_t>(ten, {1023u << 20 | 1}, kWords3, 3) == Words{65535, 0, 64});
}

TEST_CASE("Floating and fixed-point samples") {
    // Biased samples are 4096 + 8192 * value, so 0.25 gives 4096 + 2048 = 6144.
    CHECK(converted<float, uint16_t>(kFloats3, {0.0f, 1.0f, 0.25f}, testPlane(48, 3, kTestBiased),
                                     3) == Words{4096, 12288, 6144});
    // Values are scaled without a tone curve and rounded, 127.5 to 128; those outside 0 to 1 are
    // clamped.
    CHECK(converted<float, uint8_t>(kFloats3, {0.5f, 7.0f, -1.0f}, kBytes3, 3) ==
          Bytes{128, 255, 0});
    const pntPlaneFormat_t fixed = testPlane(48, 3, pntPlaneScrgb | pntPlaneFixed);
    // In 16-bit fixed point 8192 stands for 1.0, so 4096 is a half and 32767.5 rounds up.
    CHECK(converted<int16_t, uint16_t>(fixed, {0, 8192, 4096}, kWords3, 3) ==
          Words{0, 65535, 32768});
    const pntPlaneFormat_t half = testPlane(48, 3, pntPlaneScrgb | pntPlaneHalf);
    // Gray beside alpha spreads over three channels.
    CHECK(converted<float, uint16_t>(testPlane(64, 2, pntPlaneAlpha | pntPlaneFloat), {1.0f, 0.5f},
                                     testPlane(48, 3, kTestBiased),
                                     3) == Words{12288, 12288, 12288});
    CHECK(converted<uint16_t, float>(half, {0x3C00, 0x3800, 0}, kFloats3, 3) ==
          Floats{1.0f, 0.5f, 0.0f});
}

TEST_CASE("Images get the format that they can be drawn in") {
    struct Case {
        // The bits are those of the working format's first plane, from which interleaved alpha and
        // padding are gone: 40 bits in five channels with alpha leave 32 bits of colour.
        pntPlaneFormat_t native;
        uint32_t id;  // 0: as they are
        uint32_t bits;
    };
    for (const Case& c : {
             Case{kBytes3, 0, 0},
             Case{padded(testPlane(24, 3, pntPlaneReversed), 8), 2, 24},
             Case{testPlane(128, 4, pntPlaneAlpha | pntPlaneScrgb | pntPlaneFloat), 7, 48},
             Case{testPlane(64, 4, pntPlaneAlpha), 20, 48},
             Case{testPlane(16, 2, pntPlaneAlpha), 17, 8},
             Case{testPlane(32, 4, pntPlaneAlpha), 3, 24},
             Case{testPlane(40, 5, pntPlaneAlpha), 3, 32},
             Case{padded(testPlane(30, 3, 0), 2), 19, 48},
         }) {
        // Made anew for each case, because a format that needs no change must leave the id and the
        // depth at 0.
        pntFormat_t working;
        CAPTURE(c.id);
        CHECK(pntBitmap::workingFormat(testFormat(9, {c.native}), working) == (c.id != 0));
        CHECK(working.id == c.id);
        CHECK(working.planes[0].bits == c.bits);
    }
}

TEST_CASE("Interleaved alpha gets a plane of its own") {
    pntFormat_t working;
    // Reversed order concerns the colour only: alpha stays the fourth sample of each pixel, here 4
    // and 8.
    Row<uint8_t> rgba(testPlane(32, 4, pntPlaneAlpha | pntPlaneReversed), {1, 2, 3, 4, 5, 6, 7, 8});
    REQUIRE(pntBitmap::workingFormat(*(*rgba).format, working));
    pntBitmapFeral result(working, (*rgba).rect());
    result.alloc();
    (*rgba).convertInto(result);
    CHECK(samplesOf<uint8_t>(result, 0, 6) == Bytes{3, 2, 1, 7, 6, 5});
    CHECK(samplesOf<uint8_t>(result, 1, 2) == Bytes{4, 8});

    // The same into planes of other depths, and the alpha alone.
    pntBitmapFeral wide(kScrgbAlpha, (*rgba).rect());
    wide.alloc();
    (*rgba).convertInto(wide, true);
    // Only the alpha plane is compared, since the call with true converts nothing else.
    CHECK(samplesOf<uint16_t>(wide, 1, 2) == Words{4 * 257, 8 * 257});
    Row<float> floats(testPlane(128, 4, pntPlaneAlpha | pntPlaneScrgb | pntPlaneFloat),
                      {1.0f, 0.0f, 0.5f, 0.25f});
    pntBitmapFeral linear(kScrgbAlpha, (*floats).rect());
    linear.alloc();
    (*floats).convertInto(linear);
    CHECK(samplesOf<uint16_t>(linear, 0, 3) == Words{12288, 4096, 8192});
    // Alpha has no bias, unlike the colour beside it: 0.25 * 65535 rounds to 16384.
    CHECK(samplesOf<uint16_t>(linear, 1, 1) == Words{16384});

    // Without alpha everything is opaque, and an image.
    Row<uint8_t> rgb(kBytes3, {1, 2, 3});
    pntBitmapFeral tagged(kRgbAlphaTag, (*rgb).rect());
    tagged.alloc();
    (*rgb).convertInto(tagged);
    CHECK(samplesOf<uint8_t>(tagged, 0, 3) == Bytes{1, 2, 3});
    // A black alpha plane means opaque throughout.
    CHECK(tagged.planes[1].isBlack());
    // An image is 3 in a tag of two bits, so the first pixel sets the two top bits. The six below
    // lie outside this row of one pixel and may hold anything.
    CHECK(tagged.planes[2].data[0] >= 0xC0);

    // A plane of one colour stays one.
    pntBitmapFeral solid(kRgb, (*rgb).rect());
    const uint8_t value[24] = {255, 0, 1};
    solid.planes[0].setSolid(value);
    const pntFormat_t deep = testFormat(201, {kWords3});
    // Gets no alloc(): the converted colour is kept as the plane's solid value, which samplesOf
    // reads without rows.
    pntBitmapFeral wideSolid(deep, (*rgb).rect());
    solid.convertInto(wideSolid);
    CHECK(wideSolid.planes[0].isSolid());
    CHECK(samplesOf<uint16_t>(wideSolid, 0, 3) == Words{65535, 0, 257});
}

TEST_CASE("Palettes hold every index and expand into any order and depth") {
    // Counts round up to what indexes of 1, 2, 4 or 8 bits can address; beyond 256 they stay as
    // asked.
    const uint32_t counts[][2] = {{0, 2},  {1, 2},   {2, 2},    {3, 4},     {4, 4},
                                  {5, 16}, {16, 16}, {17, 256}, {256, 256}, {300, 300}};
    for (const auto& [asked, given] : counts)
        CHECK(cmnColorPalette(asked).count() == given);
    // The second argument sets the depth of the index, so 10 colours still get all 256 entries.
    CHECK(cmnColorPalette(10, 8).count() == 256);

    pntPalette palette(3);
    for (uint8_t i = 0; i < 3; ++i) {
        // Entry i holds 10i, 10i + 1 and 10i + 2 in reversed order, with an alpha of 0, 0.5 or 1,
        // so each expected sample shows its entry and channel.
        palette[i].channels = 3;
        palette[i].flags = pntColor8Bit | pntColorReversed;
        palette[i].alpha = static_cast<float>(i) / 2;
        for (uint8_t c = 0; c < 3; ++c)
            palette[i].samples[c] = static_cast<uint8_t>(10 * i + c);
    }
    // The first byte puts index 1 in its highest bits: at 2 bits it is 64, or 01 00 00 00, which
    // reads as 1 and then 0. At 8 bits the 0 is the second byte.
    for (const uint32_t bits : {1u, 2u, 4u, 8u}) {
        CAPTURE(bits);
        // Indexes 1 and 0; with 8 bits also one that the palette does not have.
        Row<uint8_t> indexes(testPlane(bits, 1, pntPlaneAlpha | pntPlanePalette),
                             {static_cast<uint8_t>(1u << (8 - bits)), 0, 200});
        (*indexes).planes[0].palette = &palette;
        pntBitmapFeral colours(kRgbAlpha, (*indexes).rect());
        colours.alloc();
        (*indexes).convertInto(colours);
        CHECK(samplesOf<uint8_t>(colours, 0, 6) == Bytes{12, 11, 10, 2, 1, 0});
        CHECK(samplesOf<uint8_t>(colours, 1, 2) == Bytes{128, 0});
        // Index 200 is past the three entries and must expand to 0 instead of reading beyond the
        // palette.
        if (bits == 8)
            CHECK(samplesOf<uint8_t>(colours, 0, 9)[8] == 0);
        const pntFormat_t reversed = testFormat(201, {testPlane(48, 3, pntPlaneReversed)});
        pntBitmapFeral wide(reversed, (*indexes).rect());
        wide.alloc();
        (*indexes).convertInto(wide);
        // Palette and target are both reversed, so the order stays and only the depth changes.
        CHECK(samplesOf<uint16_t>(wide, 0, 3) == Words{10 * 257, 11 * 257, 12 * 257});
    }

    pntPalette ramp(4);
    ramp.makeGrayRamp(false);
    // Four entries lie 255 / 3 = 85 apart. The inverted ramp starts at 255, which puts 170 at
    // entry 1.
    CHECK(ramp[2].samples[0] == 170);
    ramp.makeGrayRamp(true);
    CHECK(ramp[0].samples[0] == 255);
    CHECK(ramp[1].samples[0] == 170);
}

TEST_CASE("Opaque and two-level alpha are found in every encoding") {
    // Gives 3 for opaque alpha, which also counts as two-level, 2 for alpha of only 0 and full,
    // and 0 for anything between.
    const auto scan = [](auto& row) {
        bool opaque = false;
        const bool twoLevel = (*row).planes[0].scanAlpha((*row).format->planes[0], opaque);
        return 2 * twoLevel + opaque;
    };
    const pntPlaneFormat_t bytes = testPlane(16, 2, pntPlaneAlpha);
    const pntPlaneFormat_t words = testPlane(32, 2, pntPlaneAlpha);
    const pntPlaneFormat_t floats = testPlane(64, 2, pntPlaneAlpha | pntPlaneFloat);
    Row<uint8_t> opaque8(bytes, {1, 255, 2, 255}), twoLevel8(bytes, {1, 0, 2, 255});
    Row<uint8_t> mixed8(bytes, {1, 0, 2, 128});
    // 65534 is one step short of opaque and must not pass for it.
    Row<uint16_t> opaque16(words, {1, 65535}), mixed16(words, {1, 65534});
    // Floating alpha above 1 is opaque too.
    Row<float> opaqueFloat(floats, {0.5f, 1.5f}), mixedFloat(floats, {0.5f, 0.5f});
    CHECK(scan(opaque8) == 3);
    CHECK(scan(twoLevel8) == 2);
    CHECK(scan(mixed8) == 0);
    CHECK(scan(opaque16) == 3);
    CHECK(scan(mixed16) == 0);
    CHECK(scan(opaqueFloat) == 3);
    CHECK(scan(mixedFloat) == 0);
}

TEST_CASE("Multiplying by alpha happens once, and is undone") {
    for (const pntFormat_t* format : {&kRgbAlpha, &kScrgbAlpha, &kGrayAlpha}) {
        CAPTURE(format->id);
        pntBitmapFeral bitmap(*format, {0, 0, 64, 2});
        bitmap.alloc();
        const bool wide = format == &kScrgbAlpha;
        const uint32_t samples = 64 * format->planes[0].channels;
        const auto get = [&](uint32_t i) {
            return wide ? reinterpret_cast<uint16_t*>(bitmap.planes[0].data)[i]
                        : bitmap.planes[0].data[i];
        };
        // Only the first row is filled and checked. The largest index, 191, fits in a byte, and
        // 4096 + 40 * 191 stays below 12288, the biased 1.0.
        for (uint32_t i = 0; i < samples; ++i) {
            if (wide)
                reinterpret_cast<uint16_t*>(bitmap.planes[0].data)[i] =
                    static_cast<uint16_t>(4096 + 40 * i);
            else
                bitmap.planes[0].data[i] = static_cast<uint8_t>(i);
        }
        for (uint32_t i = 0; i < 64; ++i) {
            if (wide)
                reinterpret_cast<uint16_t*>(bitmap.planes[1].data)[i] =
                    static_cast<uint16_t>(32768);
            else
                bitmap.planes[1].data[i] = 128;
        }
        bitmap.premultiply();
        const uint32_t once = get(50);
        // In bytes 50 * 128 / 255 rounds to 25. In biased samples only the distance from 4096 is
        // weighted: 2000 becomes 1000.
        CHECK(once == (wide ? 4096 + 1000 : 25));
        // Weighting again would take the 25 down to 13.
        bitmap.premultiply();
        CHECK(get(50) == once);
        bitmap.undoPreMultAlpha();
        uint32_t far = 0;
        // A rounded product is off by up to a half, which undoing about doubles, so a difference
        // of 2 is let through. The casts to int allow negative differences.
        for (uint32_t i = 0; i < samples; ++i)
            far +=
                std::abs(static_cast<int>(get(i)) - static_cast<int>(wide ? 4096 + 40 * i : i)) > 2;
        CHECK(far == 0);
    }
    // Nothing is left of the colour of transparent pixels.
    pntBitmapFeral transparent(kRgbAlpha, {0, 0, 4, 4});
    transparent.alloc();
    transparent.clear(true);
    transparent.planes[1].setWhite();
    transparent.premultiply();
    // A plane of one value need not have it in its rows; settling writes it there before data is
    // read.
    transparent.settle();
    CHECK(transparent.planes[0].data[0] == 0);
}

TEST_CASE("Average colours below a mask") {
    for (const pntFormat_t* format : {&kRgbAlpha, &kScrgbAlpha}) {
        CAPTURE(format->id);
        const bool wide = format == &kScrgbAlpha;
        const cmnRectInt page{0, 0, 40, 10};
        pntBitmapFeral bitmap(*format, page), mask(kMaskFormat, page);
        bitmap.alloc();
        bitmap.clear(true);
        mask.alloc();
        pntColor_t color;
        // White is 12288 in biased samples.
        const auto isWhite = [&] {  // the 16-bit sums lose fractions
            return wide ? color.samples16[2] > 12270 : color.samples[2] == 255;
        };
        // A newly allocated mask covers nothing, so there is no colour to check yet.
        bitmap.averageColor(color, mask);
        CHECK(color.alpha == 0);
        mask.clearRect({0, 0, 40, 1});  // a tenth
        bitmap.averageColor(color, mask);
        // Alpha is not the plain share of covered pixels: 40 of 400 already give 0.5, and all of
        // them give 1.
        CHECK(color.alpha == doctest::Approx(0.5f).epsilon(0.001));
        CHECK(isWhite());
        mask.planes[0].setBlack();
        bitmap.averageColor(color, mask);
        CHECK(color.alpha == doctest::Approx(1.0f).epsilon(0.001));
        CHECK(color.channels == 3);
        CHECK(isWhite());
    }
}
