/*
 * Checks what pntResample draws in four ways: against a slow evaluation of the filters in doubles,
 * against the same samples drawn as part of five channels, on flat or tiny images whose result is
 * known, and with matrices that are singular or extreme. A TestPlane owns the pixels of a source
 * or a target and reads any sample back as a double. A mapping has to be set before drawing, and
 * spans then say which device pixels of each row are drawn. The larger tests count the samples
 * that differ and check that count once per drawing.
 */
#include "raster/resample.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

#include "bitmap/test_formats.h"

namespace {

// `reference` clamps positions to this width and height, so it fits images of this size and no
// other.
constexpr int32_t kWidth = 23, kHeight = 17, kDrawn = 60;

// A plane of random pixels, or one to draw into.
struct TestPlane {
    // The storage is cleared because samples that no span covers are expected to read 0
    // afterwards.
    TestPlane(const pntPlaneFormat_t& format, int32_t width, int32_t height) : format(format) {
        plane.width = width;
        plane.height = height;
        plane.getLocalStorage(format);
        std::fill_n(plane.data, plane.memorySize(), uint8_t{0});
    }
    ~TestPlane() { plane.freeLocalStorage(); }

    // Holds for interleaved samples of equal width: 48 stored bits with 3 channels make 16.
    uint64_t sampleBits() const { return format.storedBits() / format.channels; }
    // Finds the sample by its bit offset within the row. A width that none of the branches takes
    // is read as a 32-bit float.
    double get(int64_t x, int64_t y, uint32_t channel) const {
        const uint64_t bits = sampleBits();
        const uint8_t* row = plane.data + static_cast<uint64_t>(y) * plane.stride;
        const uint64_t at = static_cast<uint64_t>(x) * format.storedBits() + channel * bits;
        // The first pixel lies in the highest bits. With 2 bits, x = 1 starts at bit 2, so the
        // byte is shifted right by 8 - 2 - 2 = 4 and masked with 3.
        if (bits < 8)
            return row[at / 8] >> (8 - bits - at % 8) & ((1 << bits) - 1);
        if (bits == 8)
            return row[at / 8];
        // Low byte first: 0x34, 0x12 is 0x1234.
        if (bits == 16)
            return row[at / 8] | row[at / 8 + 1] << 8;
        float value;
        std::memcpy(&value, row + at / 8, 4);
        return value;
    }
    // The same seed gives the same pixels, so a failing case can be repeated.
    void randomize(uint32_t seed) {
        std::minstd_rand random(seed);
        for (uint64_t i = 0; i < plane.memorySize(); ++i)
            plane.data[i] = static_cast<uint8_t>(random() >> 8);
        // Arbitrary bytes could form a NaN, and comparisons with NaN are false, so a wrong sample
        // would count as right. These values run from -1 to 1999 / 500 - 1 = 2.998 instead.
        if (sampleBits() == 32)
            for (uint64_t i = 0; i < plane.memorySize(); i += 4) {
                const float value = static_cast<float>(random() % 2000) / 500 - 1;
                std::memcpy(plane.data + i, &value, 4);
            }
    }
    const pntPlaneFormat_t format;
    pntPlane_t plane;
};

// The filters as they are defined, at any place of the image.
double reference(pntFilter filter, const TestPlane& image, double u, double v, uint32_t channel) {
    // Outside the image the nearest edge pixel counts: x = -2 reads column 0, x = 23 reads column
    // 22. Callers pass whole numbers, so the cast towards zero doesn't shift negative ones.
    const auto pixel = [&](double x, double y) {
        return image.get(std::clamp<int64_t>(static_cast<int64_t>(x), 0, kWidth - 1),
                         std::clamp<int64_t>(static_cast<int64_t>(y), 0, kHeight - 1), channel);
    };
    // Pixel k reaches from k to k + 1, with its centre at k + 0.5.
    if (filter == pntFilter::Nearest)
        return pixel(std::floor(u), std::floor(v));
    // Weight by distance from a pixel's centre. The bicubic one is the cubic B-spline: right on a
    // centre, that pixel counts 4/6 and its neighbours 1/6 each, so the image is smoothed even
    // there.
    const auto weight = [&](double distance) {
        const double d = std::fabs(distance);
        if (filter == pntFilter::Bilinear)
            return std::max(1 - d, 0.0);
        return d < 1   ? (4 - 6 * d * d + 3 * d * d * d) / 6
               : d < 2 ? (2 - d) * (2 - d) * (2 - d) / 6
                       : 0.0;
    };
    double sum = 0;
    // For v = 5.2 this visits rows 3 to 7, whose centres are 1.7, 0.7, 0.3, 1.3 and 2.3 away. Rows
    // too many do no harm, as their weight is 0.
    for (double y = std::floor(v - 0.5) - 1; y < v + 2; ++y)
        for (double x = std::floor(u - 0.5) - 1; x < u + 2; ++x)
            sum += pixel(x, y) * weight(x + 0.5 - u) * weight(y + 0.5 - v);
    return sum;
}

struct Kind {
    const char* name;
    uint32_t bits, channels, flags;
    // 0 marks formats that are not interpolated: the nearest pixel is then wanted whichever filter
    // is asked for.
    double tolerance;  // of interpolated samples
};
// A shift of 1/4096 between black and white changes a 16-bit sample by 65535 / 4096, about 16, but
// an 8-bit one by only 0.06.
constexpr Kind kKinds[] = {
    {"1 bit", 1, 1, 0, 0},
    {"2 bits", 2, 1, 0, 0},
    {"4 bits", 4, 1, 0, 0},
    {"gray", 8, 1, 0, 1},
    {"RGB", 24, 3, 0, 1},
    {"CMYK", 32, 4, 0, 1},
    {"RGB 16", 48, 3, 0, 40},  // positions have 12 bits
    {"biased", 48, 3, pntPlaneScrgb, 40},
    {"RGBA 16", 64, 4, pntPlaneAlpha, 40},
    {"float", 96, 3, pntPlaneFloat | pntPlaneScrgb, 1e-3},
};

}  // namespace

TEST_CASE("pixels are those that the filters define") {
    // The first three keep the axes parallel to the device's, the others don't. The quarter turn
    // has zeros on its diagonal, so code that relies on the diagonal alone fails.
    const struct {
        const char* name;
        cmnMatrix matrix;
    } matrices[] = {{"enlarged", {2.3f, 0, 0, 3.1f, 0, 0}},
                    {"reduced", {0.41f, 0, 0, 0.57f, 0, 0}},
                    {"mirrored", {-1.7f, 0, 0, 1.3f, 0, 0}},
                    {"turned", {1.1f, 0.9f, -0.8f, 1.3f, 0, 0}},
                    {"quarter turn", {0, 1.9f, -2.1f, 0, 0, 0}}};
    for (const Kind& kind : kKinds) {
        TestPlane image(testPlane(kind.bits, kind.channels, kind.flags), kWidth, kHeight);
        image.randomize(kind.bits);
        for (const auto& [name, matrix] : matrices) {
            // Of the box only the size is used: mirrored, it lies from -39.1 to 0, and the mapping
            // gets 39.1.
            cmnRect box{0, 0, kWidth, kHeight};
            matrix.transformRect(&box);
            const double width = cmnRectWidth(box), height = cmnRectHeight(box);
            pntImageMapping mapping;
            REQUIRE(mapping.set(matrix, {cmnRectWidth(box), cmnRectHeight(box)}, kWidth, kHeight));
            cmnMatrix inverse;
            // Expected positions come from this inverse rather than from the mapping, so that
            // mistakes in the mapping show.
            REQUIRE(matrix.invert(&inverse));
            for (const pntFilter filter :
                 {pntFilter::Nearest, pntFilter::Bilinear, pntFilter::Bicubic}) {
                const bool sharp = filter == pntFilter::Nearest || kind.tolerance == 0;
                // Device position of the target's first pixel. The two differ and aren't 0, so a
                // lost or swapped offset gives wrong pixels.
                const int32_t x0 = 2, y0 = 1;
                TestPlane drawn(image.format, kDrawn, 40);
                // Ends are exclusive, so columns 0, 58 and 59 must stay 0, and so must the whole
                // of row 3, whose span is empty.
                pntSpans spans(40, {1, kDrawn - 2});
                spans[3] = {7, 7};
                pntResample(filter, mapping, image.format, {image.plane, 0, 0}, drawn.plane, x0, y0,
                            spans);
                int wrong = 0;
                for (int32_t y = 0; y < 40; ++y) {
                    for (int32_t x = 0; x < kDrawn; ++x) {
                        // The centre of the box falls on the centre of the image. Enlarged, column
                        // 0 has dx = 2.5 - 26.45 = -23.95; divided by 2.3 that is -10.41, and 11.5
                        // - 10.41 puts u at 1.09, in pixel 1.
                        const double dx = x0 + x + 0.5 - width / 2, dy = y0 + y + 0.5 - height / 2;
                        const double u = kWidth / 2.0 + dx * inverse.m11 + dy * inverse.m21;
                        const double v = kHeight / 2.0 + dx * inverse.m12 + dy * inverse.m22;
                        // This close to a border between pixels, rounding decides which one is
                        // nearest, and either is right. Interpolated samples hardly change there
                        // and are compared all the same.
                        const auto ambiguous = [](double a) {
                            return std::fabs(a - std::round(a)) < 1e-4;
                        };
                        if (sharp && (ambiguous(u) || ambiguous(v)))
                            continue;
                        const pntSpan_t span = spans[static_cast<size_t>(y)];
                        for (uint32_t c = 0; c < kind.channels; ++c) {
                            const double wanted =
                                x < span.start || x >= span.end
                                    ? 0
                                    : reference(sharp ? pntFilter::Nearest : filter, image, u, v,
                                                c);
                            // Adds 1 for a sample that is too far off. Sharp ones must match
                            // exactly.
                            wrong += std::fabs(drawn.get(x, y, c) - wanted) >
                                     (sharp ? 0 : kind.tolerance + 0.01);
                        }
                    }
                }
                CAPTURE(kind.name);
                CAPTURE(name);
                CAPTURE(static_cast<int>(filter));
                CHECK(wrong == 0);
            }
        }
    }
}

// Five channels are drawn sample by sample; others on vectors, in one way where the axes are
// parallel and in another at a slant.
TEST_CASE("samples have the same values however they are drawn") {
    std::vector<pntImageMapping> mappings;
    const auto add = [&](const cmnMatrix& matrix, int32_t width, int32_t height) {
        cmnRect box{0, 0, static_cast<float>(width), static_cast<float>(height)};
        matrix.transformRect(&box);
        REQUIRE(mappings.emplace_back().set(matrix, {cmnRectWidth(box), cmnRectHeight(box)}, width,
                                            height));
    };
    // Each scale is used once with parallel axes and once at a slant, to reach both ways of
    // drawing.
    for (const float scale : {2.3f, -2.9f, 0.4f, 20.0f}) {
        add({scale, 0, 0, 1.7f, 0, 0}, kWidth, kHeight);
        add({scale, scale / 3, -0.6f, 1.1f, 0, 0}, kWidth, kHeight);
    }
    // Smaller than the four neighbours that bicubic takes, so edge pixels have to be repeated. The
    // planes keep 23 by 17 pixels; the mapping alone says how many belong to the image.
    add({9, 2, -3, 8, 0, 0}, 2, 3);
    add({9, 2, -3, 8, 0, 0}, kWidth, 1);

    constexpr uint32_t kPlain = 5;
    constexpr int32_t kRows = 30;
    pntSpans spans(kRows, {0, kDrawn});
    // Row 4 gets {4, 59}, 55 pixels, and row 8 gets {8, 58}, 50 pixels. The lengths leave
    // different rests after groups of four or eight.
    for (int32_t y = 0; y < kRows; y += 2)
        spans[static_cast<size_t>(y)] = {y, kDrawn - y / 4};
    const std::pair<uint32_t, uint32_t> samples[] = {{8, 0}, {16, 0}, {16, pntPlaneScrgb}};
    for (const auto& [bits, flags] : samples) {
        const uint32_t bytes = bits / 8;
        TestPlane all(testPlane(bits * kPlain, kPlain, flags), kWidth, kHeight);
        all.randomize(bits);
        // Puts black and white among the random bytes, where rounding and clamping matter most. A
        // step of 3 shares no factor with pixels of 5 or 10 bytes, so it reaches every channel.
        for (uint64_t i = 0; i < all.plane.memorySize(); i += 3)
            all.plane.data[i] = all.plane.data[i] & 1 ? 255 : 0;
        for (const uint32_t channels : {1u, 3u, 4u}) {
            TestPlane image(testPlane(bits * channels, channels, flags), kWidth, kHeight);
            // Copies the first channels of each pixel, so both images hold equal samples. With 3
            // channels of 2 bytes, x = 2 goes from byte 20 to byte 12.
            for (uint64_t y = 0; y < kHeight; ++y)
                for (uint64_t x = 0; x < kWidth; ++x)
                    std::memcpy(image.plane.data + y * image.plane.stride + x * channels * bytes,
                                all.plane.data + y * all.plane.stride + x * kPlain * bytes,
                                channels * bytes);
            for (const pntImageMapping& mapping : mappings) {
                for (const pntFilter filter : {pntFilter::Bilinear, pntFilter::Bicubic}) {
                    TestPlane drawn(image.format, kDrawn, kRows), wanted(all.format, kDrawn, kRows);
                    // Starts two rows and columns before the box of the image, so that positions
                    // outside it are compared too.
                    pntResample(filter, mapping, image.format, {image.plane, 0, 0}, drawn.plane, -2,
                                -2, spans);
                    pntResample(filter, mapping, all.format, {all.plane, 0, 0}, wanted.plane, -2,
                                -2, spans);
                    int wrong = 0;
                    for (uint32_t c = 0; c < channels; ++c)
                        for (int32_t y = 0; y < kRows; ++y)
                            for (int32_t x = 0; x < kDrawn; ++x)
                                wrong += drawn.get(x, y, c) != wanted.get(x, y, c);
                    CAPTURE(bits);
                    CAPTURE(flags);
                    CAPTURE(channels);
                    CAPTURE(mapping.a);
                    CAPTURE(mapping.b);
                    CAPTURE(static_cast<int>(filter));
                    CHECK(wrong == 0);
                }
            }
        }
    }
}

TEST_CASE("areas of one colour keep it, and halves round as defined") {
    for (const uint32_t bits : {8u, 16u}) {
        const double white = bits == 8 ? 255 : 65535;
        TestPlane flat(testPlane(bits, 1, 0), 4, 4);
        std::fill_n(flat.plane.data, flat.plane.memorySize(), uint8_t{0xFF});
        pntImageMapping mapping;
        // 4 * 977 = 3908 columns give many different fractions. Weights whose sum is rounded to
        // just below 1 would turn white into 254 if the fraction were simply dropped.
        REQUIRE(mapping.set({977, 0, 0, 331, 0, 0}, {3908, 1324}, 4, 4));
        for (const pntFilter filter : {pntFilter::Bilinear, pntFilter::Bicubic}) {
            TestPlane drawn(flat.format, 3908, 40);
            // Rows 600 to 639 lie at 1.81 to 1.93 of the image, between the centres of its rows 1
            // and 2.
            pntResample(filter, mapping, flat.format, {flat.plane, 0, 0}, drawn.plane, 0, 600,
                        pntSpans(40, {0, 3908}));
            int wrong = 0;
            for (int32_t y = 0; y < 40; ++y)
                for (int32_t x = 0; x < 3908; ++x)
                    wrong += drawn.get(x, y, 0) != white;
            CHECK(wrong == 0);
        }
    }
    // Black and white side by side; the middle of the line between them.
    TestPlane two(testPlane(8, 1, 0), 2, 1);
    two.plane.data[1] = 255;
    pntImageMapping mapping;
    REQUIRE(mapping.set({1.5f, 0, 0, 1, 0, 0}, {3, 1}, 2, 1));
    TestPlane drawn(two.format, 3, 1);
    pntResample(pntFilter::Bilinear, mapping, two.format, {two.plane, 0, 0}, drawn.plane, 0, 0,
                pntSpans(1, {0, 3}));
    // The device centres 0.5, 1.5 and 2.5 fall on 0.33, 1 and 1.67 of the image. The outer two lie
    // beyond the pixel centres and keep the edge colours; the middle one is 127.5, and halves go
    // down.
    CHECK(drawn.get(0, 0, 0) == 0);
    CHECK(drawn.get(1, 0, 0) == 127);
    CHECK(drawn.get(2, 0, 0) == 255);
}

TEST_CASE("matrices without an inverse draw nothing, and extreme ones stay inside the image") {
    pntImageMapping mapping;
    // The determinant is 1 * 4 - 2 * 2 = 0.
    CHECK_FALSE(mapping.set({1, 2, 2, 4, 0, 0}, {10, 10}, 5, 5));
    // NaN is unequal to 0, so a test for a zero determinant alone would let this one pass.
    CHECK_FALSE(mapping.set({NAN, 0, 0, 1, 0, 0}, {10, 10}, 5, 5));
    TestPlane image(testPlane(24, 3, 0), 5, 5);
    for (const float scale : {1e-30f, 1e-9f, 1e9f, 1e30f}) {
        // An extreme scale may be refused. Once it is accepted, the region must have pixels and
        // lie inside the image.
        if (!mapping.set({scale, 0, scale / 3, 2, 0, 0}, {10, 10}, 60000, 5))
            continue;
        const cmnRectInt region = mapping.sourceOf({0, 0, 10, 10});
        CHECK(cmnRectIntersectTo(region, {0, 0, 60000, 5}) == region);
        CHECK_FALSE(cmnRectIsEmpty(region));
        for (const pntFilter filter :
             {pntFilter::Nearest, pntFilter::Bilinear, pntFilter::Bicubic}) {
            TestPlane drawn(image.format, 10, 10);
            pntResample(filter, mapping, image.format, {image.plane, 59990, 0}, drawn.plane, 0, 0,
                        pntSpans(10, {0, 10}));
            CHECK(drawn.get(9, 9, 0) == 0);
        }
    }
}
