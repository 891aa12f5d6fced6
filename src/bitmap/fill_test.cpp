/*
 * Checks that drawing textures and stencils through masks gives the right pixels, along two paths.
 * One works out source-over in floating point from a copy of the backdrop and allows for rounding;
 * the other draws the same thing by different routes (whole page or bands, runs or bits, one piece
 * or many) and demands equal bytes. The helpers fill bitmaps with random bytes from one shared
 * generator, so those bitmaps need their memory first, while uniform planes stand in for constant
 * masks and colours. The remaining tests pin down single values at the edges of rectangles and in
 * tags.
 */
#include "bitmap/fill.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "bitmap/band.h"
#include "bitmap/test_formats.h"
#include "device/imo.h"
#include "foundation/failure.h"

namespace {

// The fixed seed makes a full run repeatable, but what a test draws depends on the draws made
// before it. drawScene seeds this generator anew wherever its content must not depend on that
// history.
std::mt19937 dice(3);

// Samples of a plane as numbers from 0 to 1 (of scRGB planes: their own value).
double sampleAt(const pntBitmap& bitmap, uint32_t plane, int32_t x, int32_t y, uint32_t channel) {
    const pntPlaneFormat_t& format = bitmap.format->planes[plane];
    const pntPlane_t& p = bitmap.planes[plane];
    const bool wide = format.bits / format.channels == 16;
    const uint8_t* pixel = p.data + y * p.stride + x * format.bits / 8;
    if (p.isUniform())
        pixel = p.pixelSource(format);
    if (!wide)
        return pixel[channel] / 255.0;
    // Samples of 16 bits have their low byte first.
    const int value = pixel[2 * channel] | pixel[2 * channel + 1] << 8;
    // In scRGB planes 4096 stands for 0 and 12288 for 1: (12288 - 4096) / 8192 = 1. Values below 0
    // and above 1 can be held as well.
    return format.flags & pntPlaneScrgb ? (value - 4096) / 8192.0 : value / 65535.0;
}

// Writes straight into the planes' memory, so the bitmap must be allocated. All planes are filled,
// alpha and tags included.
void randomize(pntBitmap& bitmap) {
    bitmap.beginWrite();
    for (uint32_t i = 0; i < bitmap.planeCount(); ++i) {
        pntPlane_t& plane = bitmap.planes[i];
        for (uint64_t b = 0; b < plane.memorySize(); ++b)
            plane.data[b] = static_cast<uint8_t>(dice());
    }
}

// Colours within the range of their format, multiplied by their alpha.
void makeImage(pntBitmap& bitmap) {
    randomize(bitmap);
    if (bitmap.format->planes[0].flags & pntPlaneScrgb) {
        auto* samples = reinterpret_cast<uint16_t*>(bitmap.planes[0].data);
        // The remainder is 0 to 8192, so samples run from 4096 to 12288, which sampleAt reads as 0
        // to 1.
        for (uint64_t i = 0; i < bitmap.planes[0].memorySize() / 2; ++i)
            samples[i] = static_cast<uint16_t>(4096 + samples[i] % 8193);
    }
    // Some are wholly transparent, some opaque.
    if (const int alpha = bitmap.alphaPlaneIndex(); alpha >= 0) {
        pntPlane_t& plane = bitmap.planes[alpha];
        // Bytes 0 to 3 become 255, bytes 16 to 19 become 0, bytes 32 to 35 become 255 again, and
        // so on; the rest stay random. Whole bytes of 0 or 255 mean the same in 8 and 16 bits, so
        // both depths get their extremes.
        for (uint64_t b = 0; b < plane.memorySize(); b += 16)
            std::fill_n(plane.data + b, 4, static_cast<uint8_t>(b % 32 ? 0 : 255));
    }
    // Must come last: the alpha has just been changed, and colours multiplied before that would
    // not match it.
    bitmap.premultiply();
}

void makeMask(pntBitmap& mask) {
    randomize(mask);
    // Bytes 0, 5, 10 and so on become eight covered pixels in a row, so the mask has solid
    // stretches among its random bits.
    for (uint64_t b = 0; b < mask.planes[0].memorySize(); ++b)
        mask.planes[0].data[b] |= static_cast<uint8_t>(b % 5 ? 0 : 255);
}

// Tells whether a mask lets a pixel through, counted from the mask's corner. A uniform mask covers
// everything if black, else nothing. Otherwise the top bit is the leftmost pixel: x = 10 is in
// byte 1, shifted down by 5.
bool covered(const pntBitmap& mask, int32_t x, int32_t y) {
    const pntPlane_t& plane = mask.planes[0];
    if (plane.isUniform())
        return plane.isBlack();
    return plane.data[y * plane.stride + x / 8] >> (7 - x % 8) & 1;
}

}  // namespace

TEST_CASE("A texture is composited source-over, in every format, whatever the bitmaps' places") {
    const cmnRectInt page{5, 3, 105, 23};
    struct Case {
        const pntFormat_t& format;
        const pntFormat_t& opacityFormat;
        // Allows for rounding in the sample's own steps. A step of a scRGB sample is 1/8192, about
        // 8/65535, so 16/65535 permits two of them.
        double tolerance;
    };
    for (const Case& c :
         {Case{kRgbAlpha, kAlpha8, 3.0 / 255}, Case{kRgb, kAlpha8, 3.0 / 255},
          Case{kGrayAlpha, kAlpha8, 3.0 / 255}, Case{kAlpha8, kAlpha8, 3.0 / 255},
          Case{kAlpha16, kAlpha16, 4.0 / 65535}, Case{kRgbAlpha, kAlpha16, 3.0 / 255},
          Case{kScrgbAlpha, kAlpha16, 16.0 / 65535}}) {
        // The bits of variant choose the inputs: 1 an image instead of a solid texture, 2 a random
        // mask instead of a black one, 4 an opacity mask, 8 an opacity of 0.7. Variant 13 is thus
        // an image through a black mask with an opacity mask and 0.7.
        for (int variant = 0; variant < 16; ++variant) {
            CAPTURE(c.format.id);
            CAPTURE(variant);
            pntBitmapFeral target(c.format, page), old(c.format, page);
            target.alloc();
            old.alloc();
            makeImage(target);
            target.settle();
            // The fill changes target in place, so the backdrop is kept here for the expected
            // values.
            old.copyRect(target, page, page, pntRopCopy);
            old.settle();

            // Lies within the page with a margin on all sides; there the weight stays 0 and the
            // old pixels must survive. The texture has its own origin, so its pixel (0, 0) lands
            // on (40, 7).
            const cmnRectInt rect{40, 7, 90, 20};
            pntBitmapFeral texture(c.format, {0, 0, 50, 13});
            if (variant & 1) {
                texture.alloc();
                makeImage(texture);
            } else {
                const uint8_t grey[24] = {};
                const uint16_t linear[12] = {8000, 4096, 5000};
                // 0x8080 works for both depths: 32896 / 65535 equals 128 / 255, and a plane of 8
                // bits finds 0x80 in the first byte.
                const uint16_t half[12] = {0x8080};
                const bool biased = c.format.planes[0].flags & pntPlaneScrgb;
                texture.planes[0].setSolid(biased ? static_cast<const void*>(linear) : grey);
                if (const int alpha = texture.alphaPlaneIndex(); alpha >= 0)
                    texture.planes[alpha].setSolid(half);
            }
            // Mask and opacity mask begin at other places than rect, so offsets get mixed up
            // visibly if confused: the first pixel of rect is at (3, 2) in the mask and at (7, 0)
            // in the opacity mask.
            pntBitmapFeral mask(kMaskFormat, {37, 5, 111, 25});
            if (variant & 2) {
                mask.alloc();
                makeMask(mask);
            } else {
                mask.planes[0].setBlack();
            }
            pntBitmapFeral opacityMask(c.opacityFormat, {33, 7, 101, 22});
            if (variant & 4) {
                opacityMask.alloc();
                randomize(opacityMask);
            }
            const float opacity = variant & 8 ? 0.7f : 1.0f;
            target.fillTexture(mask, texture, rect, opacity, variant & 4 ? &opacityMask : nullptr);
            target.settle();

            const int alpha = target.alphaPlaneIndex();
            // If the flag is set, the texture's colours already contain its alpha, and the
            // expected colour below must not be multiplied by it again.
            const bool premultiplied = texture.planes[0].flags & pntPlanePremultiplied;
            const uint32_t channels = c.format.planes[0].channels;
            int wrong = 0;
            for (int32_t y = 0; y < 20; ++y) {
                for (int32_t x = 0; x < 100; ++x) {
                    const int32_t px = x + page.x0, py = y + page.y0;
                    double weight = 0;
                    const bool inside =
                        px >= rect.x0 && px < rect.x1 && py >= rect.y0 && py < rect.y1;
                    if (inside && covered(mask, px - mask.x, py - mask.y))
                        weight = opacity;
                    // Sampled only where the weight is above 0, hence inside rect. Further left px
                    // - 33 would be negative and read outside the plane; the texture is guarded in
                    // the same way below.
                    if (weight > 0 && variant & 4)
                        weight *= sampleAt(opacityMask, 0, px - 33, py - 7, 0);
                    const int32_t tx = px - rect.x0, ty = py - rect.y0;
                    const double a =
                        weight > 0 && alpha >= 0 ? sampleAt(texture, alpha, tx, ty, 0) : 1;
                    if (alpha >= 0) {
                        const double was = sampleAt(old, alpha, x, y, 0);
                        // With a = 0.5 and a weight of 0.7 the source counts for 0.35 and the old
                        // alpha for 0.65.
                        const double expected = a * weight + was * (1 - a * weight);
                        wrong +=
                            std::abs(sampleAt(target, alpha, x, y, 0) - expected) > c.tolerance;
                    }
                    // An alpha index of 0 means the plane is alpha alone and was checked above.
                    // Formats without alpha have a negative index, so their colours are checked,
                    // with a = 1.
                    for (uint32_t i = 0; alpha != 0 && i < channels; ++i) {
                        const double was = sampleAt(old, 0, x, y, i);
                        const double colour = weight > 0 ? sampleAt(texture, 0, tx, ty, i) : 0;
                        const double expected =
                            colour * weight * (premultiplied ? 1 : a) + was * (1 - a * weight);
                        wrong += std::abs(sampleAt(target, 0, x, y, i) - expected) > c.tolerance;
                    }
                }
            }
            // One check for the count of wrong samples instead of thousands; the captures name the
            // format and variant that failed.
            CHECK(wrong == 0);
        }
    }
}

namespace {

// A little page of solid colours, images, masks of runs, tags and opacity masks, drawn into a
// bitmap that may cover any part of it.
void drawScene(pntBitmap& band) {
    // A generator of its own with a fixed seed, so that each call draws the same 24 objects
    // however much dice has been used.
    std::mt19937 scene(11);
    for (int object = 0; object < 24; ++object) {
        const auto x = static_cast<int32_t>(scene() % 150), y = static_cast<int32_t>(scene() % 60);
        const cmnRectInt shape{x, y, x + 40, y + 30};
        // Drawn before the test for an empty rect. A band that misses an object must still use up
        // its three numbers, or all later objects would differ from those of other bands.
        const auto seed = scene();
        const cmnRectInt rect = cmnRectIntersectTo(shape, band.rect());
        if (cmnRectIsEmpty(rect))
            continue;

        // The mask begins at a word of the band.
        const cmnRectInt area{rect.x0 - (rect.x0 - band.x) % 32, rect.y0, rect.x1, rect.y1};
        // With band.x = 13 and rect.x0 = 50, (50 - 13) % 32 is 5, so the mask starts at 45, which
        // is 32 pixels into the band.
        pntBitmapFeral mask(kMaskFormat, area);
        if (object % 3) {
            std::vector<uint32_t> rowEnds;
            std::vector<uint16_t> runs;
            for (int32_t row = rect.y0; row < rect.y1; ++row) {
                // Taken from the page's row and the object alone, so the slanted edges are the
                // same in each band; clipping to rect comes afterwards.
                const int32_t indent = (row * 7 + object) % 19;
                const int32_t from = std::max(shape.x0 + indent, rect.x0);
                const int32_t to = std::min(shape.x1 - indent / 2, rect.x1);
                if (from < to) {
                    runs.push_back(static_cast<uint16_t>(from - area.x0));
                    runs.push_back(static_cast<uint16_t>(to - area.x0));
                }
                // Runs are places where coverage changes, starting uncovered, and a row is closed
                // with the area's width. With a width of 40, a stretch from 5 to 30 gives 5, 30,
                // 40; one from 5 to 40 gives 5, 40; an empty row gives just 40.
                if (from >= to || to < area.x1)
                    runs.push_back(static_cast<uint16_t>(area.x1 - area.x0));
                // Holds the end of the row's entries in runs, counted over all rows so far.
                rowEnds.push_back(static_cast<uint32_t>(runs.size()));
            }
            const pntBitmapFeral coverage(kMaskFormat, area, rowEnds.data(), runs.data(),
                                          static_cast<uint32_t>(runs.size()));
            mask.alloc();
            mask.copyRect(coverage, area, area, pntRopCopy);
        } else {
            mask.planes[0].setBlack();
        }

        // Pixels of an image depend on their place in the shape alone.
        pntBitmapFeral whole(*band.format, shape), texture(*band.format, rect);
        const bool solid = object % 2;
        if (solid) {
            const uint8_t colour[24] = {static_cast<uint8_t>(seed % 100), 50, 90};
            // Objects 1, 5, 9 and so on are opaque, objects 3, 7, 11 and so on half transparent.
            const uint8_t alpha[24] = {static_cast<uint8_t>(object % 4 == 1 ? 255 : 128)};
            texture.planes[0].setSolid(colour);
            texture.planes[1].setSolid(alpha);
        } else {
            // The image is made for the whole shape from the object's seed and then cut to rect.
            // Made at the size of rect, its pixels would shift with the band.
            dice.seed(seed);
            whole.alloc();
            makeImage(whole);
            texture.alloc();
            texture.copyRect(whole, rect, rect, pntRopCopy);
            // makeImage has multiplied the colours by alpha already; without the flag they would
            // be multiplied a second time.
            texture.planes[0].flags |= pntPlanePremultiplied;
        }
        pntTagFillInit(solid ? IMO_HINT_TYPE_TEXT : IMO_HINT_TYPE_IMAGE, band.format->planes[2],
                       texture.planes[2]);
        // Covers the shape rather than rect, for the same reason as the image: its random bytes
        // must not depend on the band.
        pntBitmapFeral opacityMask(kAlpha8, shape);
        if (object % 5 == 0) {
            dice.seed(seed);
            opacityMask.alloc();
            randomize(opacityMask);
        }
        band.fillTexture(mask, texture, rect, object % 7 ? 0.6f : 1.0f,
                         object % 5 ? nullptr : &opacityMask);
    }
    band.settle();
}

}  // namespace

TEST_CASE("A page has the same pixels whatever its bands and what their memory held") {
    const cmnRectInt page{0, 0, 190, 90};
    pntBitmapFeral expected(kRgbAlphaTag, page);
    expected.alloc();
    expected.clear();
    drawScene(expected);
    CHECK(expected.isDirty());

    for (const int32_t height : {1, 7, 32}) {
        // With 13 the bands begin off the byte and word boundaries of the page, so masks and
        // images are cut at different bits.
        for (const int32_t left : {0, 13}) {
            CAPTURE(height);
            CAPTURE(left);
            int different = 0;
            for (int32_t y = 0; y < page.y1; y += height) {
                const cmnRectInt area{left, y, page.x1, std::min(y + height, page.y1)};
                pntBitmapFeral band(kRgbAlphaTag, area);
                band.alloc();
                // Leaves rubbish in the memory before clear, so that a pixel depending on old
                // content shows up as a difference.
                randomize(band);
                band.clear();
                drawScene(band);
                pntBitmapFeral part(kRgbAlphaTag, area);
                part.alloc();
                part.copyRect(expected, area, area, pntRopCopy);
                for (uint32_t i = 0; i < 3; ++i) {
                    const pntPlane_t &a = band.planes[i], &b = part.planes[i];
                    // Compares the bytes of the pixels and leaves out the rest of the stride.
                    const size_t bytes =
                        static_cast<size_t>(a.width) * kRgbAlphaTag.planes[i].bits / 8;
                    for (int32_t row = 0; row < a.height; ++row)
                        different +=
                            !std::equal(a.data + row * a.stride, a.data + row * a.stride + bytes,
                                        b.data + row * b.stride);
                }
            }
            CHECK(different == 0);
        }
    }
}

TEST_CASE("Uniform masks and textures") {
    const cmnRectInt page{0, 0, 64, 8};
    pntBitmapFeral band(kRgbAlpha, page), mask(kMaskFormat, page), texture(kRgbAlpha, page);
    band.alloc();
    band.clear();
    const uint8_t red[24] = {255}, opaque[24] = {255};
    texture.planes[0].setSolid(red);
    texture.planes[1].setSolid(opaque);

    band.fillTexture(mask, texture, page, 1.0f);  // covers nothing
    CHECK(sampleAt(band, 1, 3, 3, 0) == 0);
    mask.planes[0].setBlack();
    band.fillTexture(mask, texture, page, 0.0f);
    band.fillTexture(mask, texture, page, std::nanf(""));
    pntBitmapFeral opacityMask(kAlpha8, page);
    opacityMask.planes[0].setWhite();  // transparent
    band.fillTexture(mask, texture, page, 1.0f, &opacityMask);
    // Covers the four fills above together: an empty mask, an opacity of 0, one that is not a
    // number, and a transparent opacity mask must each leave the alpha at 0.
    CHECK(sampleAt(band, 1, 3, 3, 0) == 0);
    opacityMask.planes[0].setBlack();
    // The checks after it look at the first and last column inside, 8 and 15, and at their
    // neighbours outside, 7 and 16.
    band.fillTexture(mask, texture, {8, 0, 16, 8}, 1.0f, &opacityMask);
    CHECK(sampleAt(band, 0, 8, 0, 0) == 1);
    CHECK(sampleAt(band, 1, 15, 7, 0) == 1);
    CHECK(sampleAt(band, 1, 7, 0, 0) == 0);
    CHECK(sampleAt(band, 1, 16, 0, 0) == 0);
    const uint8_t half[24] = {128};
    opacityMask.planes[0].setSolid(half);
    band.fillTexture(mask, texture, {16, 0, 24, 8}, 1.0f, &opacityMask);
    CHECK(sampleAt(band, 0, 16, 0, 0) == doctest::Approx(128 / 255.0));
}

TEST_CASE("Runs of a mask are painted as its bits are") {
    const cmnRectInt area{3, 2, 203, 22};
    std::vector<uint32_t> rowEnds;
    std::vector<uint16_t> runs;
    for (int32_t y = area.y0; y < area.y1; ++y) {
        const size_t begin = runs.size();
        // Steps are at least 1, so the places strictly rise. Odd rows get short runs of up to 5
        // pixels, even rows runs of up to 60.
        for (uint32_t x = dice() % 9; x < 200; x += 1 + dice() % (y % 2 ? 5 : 60))
            runs.push_back(static_cast<uint16_t>(x));
        // A row with an odd count has an open run, which 200 closes. With an even count the
        // closing 200 is added unless y divides by 3, so rows both with and without that last
        // entry are tried.
        if ((runs.size() - begin) % 2 || runs.size() == begin || y % 3)
            runs.push_back(200);
        rowEnds.push_back(static_cast<uint32_t>(runs.size()));
    }
    const pntBitmapFeral mask(kMaskFormat, area, rowEnds.data(), runs.data(),
                              static_cast<uint32_t>(runs.size()));
    pntBitmapFeral bits(kMaskFormat, area);
    bits.alloc();
    bits.copyRect(mask, area, area, pntRopCopy);
    for (const uint32_t bytes : {1u, 2u, 3u, 4u, 6u}) {
        const pntFormat_t format = testFormat(
            200 + bytes, {testPlane(static_cast<uint16_t>(8 * bytes), 1, pntPlaneWhiteOnes)});
        pntBitmapStatic texture(format, 1, 1);
        // The bytes of a pixel all differ, so a pixel written at a shifted byte is noticed.
        texture.planes[0].setSolid("abcdef", bytes);
        // rect begins 7 pixels into the mask and reaches past the right edges of both mask and
        // target, so runs are cut at both ends.
        const cmnRectInt target{0, 0, 190, 30}, rect{10, 5, 400, 20};
        pntBitmapFeral byRuns(format, target), byBits(format, target);
        for (pntBitmapFeral* each : {&byRuns, &byBits}) {
            each->alloc();
            each->clear();
            each->stencilAny(each == &byRuns ? mask : bits, texture, rect);
            each->settle();
        }
        CAPTURE(bytes);
        // Guards against two empty bitmaps comparing equal.
        CHECK(byRuns.isDirty());
        CHECK(std::equal(byRuns.planes[0].data,
                         byRuns.planes[0].data + byRuns.planes[0].memorySize(),
                         byBits.planes[0].data));
    }
}

TEST_CASE("Planes that hold no mixtures refuse an opacity") {
    pntFormat_t halved = testFormat(102, {testPlane(8, 1, pntPlaneBlackOnes)});
    halved.planes[0].xRes = halved.planes[0].yRes = 300;
    const cmnRectInt page{3, 5, 67, 69};
    for (const pntFormat_t& format : {kCmyk, halved}) {
        pntBitmapFeral band(format, page), mask(kMaskFormat, page), texture(format, page);
        band.alloc();
        band.clear();
        mask.planes[0].setBlack();
        texture.planes[0].setBlack();
        CHECK_THROWS_AS(band.fillTexture(mask, texture, page, 0.25f), cmnException);
        // The refusal has to come before anything is drawn, so the band must still count as
        // untouched.
        CHECK_FALSE(band.isDirty());
        band.fillTexture(mask, texture, page, 1.0f);
        CHECK(band.isDirty());
    }
}

TEST_CASE("A plane with a resolution of its own gets the same pixels however a mask is cut up") {
    const cmnRectInt page{7, 11, 67, 47};
    pntBitmapFeral mask(kMaskFormat, page);
    mask.alloc();
    makeMask(mask);
    // A plane of 300 has half the page's pixels per side, as the next test shows. One of 150
    // therefore has a pixel for 4 by 4 of the page, one of 400 two for three, and one of 1200 two
    // for one.
    for (const uint32_t resolution : {150, 200, 300, 400, 1200}) {
        CAPTURE(resolution);
        pntFormat_t format = testFormat(102, {testPlane(8, 1, pntPlaneBlackOnes)});
        format.planes[0].xRes = format.planes[0].yRes = resolution;
        pntBitmapFeral texture(format, page);
        texture.planes[0].setBlack();
        // Paints the same mask in tiles and returns a copy of the plane, as the band ends with the
        // call. The last tiles may pass the page's edge: with a width of 7 the ninth runs from 63
        // to 70, though the page ends at 67.
        const auto inPieces = [&](int32_t width, int32_t height) {
            pntBitmapFeral band(format, page);
            band.alloc();
            band.clear();
            for (int32_t y = page.y0; y < page.y1; y += height)
                for (int32_t x = page.x0; x < page.x1; x += width)
                    band.stencilAny(mask, texture, {x, y, x + width, y + height});
            const pntPlane_t& plane = band.planes[0];
            return std::vector<uint8_t>(plane.data, plane.data + plane.memorySize());
        };
        const std::vector<uint8_t> whole = inPieces(60, 36);
        CHECK(std::count(whole.begin(), whole.end(), 255) > 0);
        // Tiles of 7 by 5 cut through pixels of the coarser planes, so the result must not depend
        // on where a tile starts. The extra parentheses hand doctest a plain bool instead of two
        // vectors.
        CHECK((inPieces(7, 5) == whole));
        CHECK((inPieces(1, 3) == whole));
    }
}

TEST_CASE("Planes of lower resolution are stencilled through a scaled mask") {
    pntFormat_t format =
        testFormat(102, {testPlane(8, 1, pntPlaneBlackOnes), testPlane(8, 1, pntPlaneBlackOnes)});
    format.flags = pntFormatMixedRes;
    format.planes[1].xRes = format.planes[1].yRes = 300;
    const cmnRectInt page{0, 0, 40, 8};
    pntBitmapFeral band(format, page), mask(kMaskFormat, page), texture(format, page);
    band.alloc();
    band.clear();
    CHECK(band.planes[1].width == 20);
    mask.alloc();
    // Paint is expected where this rectangle lies: columns 10 to 29 and rows 2 to 5 in plane 0,
    // and halved, columns 5 to 14 and rows 1 to 2, in plane 1.
    mask.clearRect({10, 2, 30, 6});
    const uint8_t value[24] = {77};
    texture.planes[0].setSolid(value);
    texture.planes[1].setSolid(value);
    band.stencilAny(mask, texture, page);
    const auto at = [&](uint32_t plane, int x, int y) {
        return band.planes[plane].data[y * band.planes[plane].stride + x];
    };
    CHECK(at(0, 10, 2) == 77);
    CHECK(at(0, 30, 2) == 0);
    CHECK(at(1, 5, 1) == 77);
    CHECK(at(1, 14, 2) == 77);
    CHECK(at(1, 15, 2) == 0);
    CHECK(at(1, 5, 0) == 0);
}

TEST_CASE("Tags tell text, graphics and images apart") {
    pntPlane_t tag, alpha;
    pntTagFillInit(IMO_HINT_TYPE_TEXT | IMO_HINT_TYPE_IMAGE, testPlane(2, 1, pntPlaneTag), tag);
    // Text and image together give a tag of binary 11, and four such pixels fill a byte.
    CHECK(tag.data[0] == 0xFF);
    CHECK(tag.width == 16);
    pntTagFillInit(0, testPlane(4, 1, pntPlaneTag), tag);
    // Without hints the tag is 2, and a byte holds two pixels of 4 bits.
    CHECK(tag.data[3] == 0x22);
    const uint8_t half[24] = {128};
    alpha.setSolid(half);
    const pntPlaneFormat_t alphaFormat = testPlane(8, 1, kTestAlpha);
    pntTagFillInit(IMO_HINT_TYPE_IMAGE, testPlane(24, 3, pntPlaneTag), tag, &alphaFormat, &alpha);
    CHECK(tag.isSolid());
    CHECK(tag.solid[0] == 0);
    // The alpha of 128 shows up in the third channel, while the first stays 0 for an image.
    CHECK(tag.solid[2] == 128);
}
