/*
 * Checks the texture kernels against a model that works out each pixel on its own. For every key
 * from 0 to 31, textureFaults builds random planes, tells the target what to expect at each pixel
 * that passes the zero tests, and only then runs the 8-bit or 16-bit kernel and returns the
 * target's fault count. The bits of the key decide which planes and options the kernel gets, and
 * textureCase maps the same key to the expected weights, so the two must agree on what each bit
 * means. A last case compares the weighted kernel with values worked out by hand.
 */
#include "bitmap/kernels/composite_texture.h"

#include <doctest/doctest.h>

#include "bitmap/kernels/test_composite_reference.h"

namespace {

template <class Sample>
PixelCase textureCase(int key, uint32_t a, uint32_t m, uint32_t o) {
    using K = Rule<Sample>;
    constexpr bool wide = sizeof(Sample) == 2;
    const auto likeStraight = [](uint32_t k) { return PixelCase{k, k, false, wide && k == 0}; };
    const auto premultiplied = [&](uint32_t f) {
        // The factor leaves the source alpha out, so an alpha of 0 needs a test of its own.
        return PixelCase{f, K::R(a * f), false, wide && (f == 0 || a == 0)};
    };
    const PixelCase asItIs{0, a, true, false};
    switch (key) {
        case 0:
        case 4:
        case 16:
            return premultiplied(K::R(m * o));
        case 2:
        case 6:
        case 18:
            return premultiplied(m);
        case 1:
        case 5:
            // Keys 1 and 5 have alpha plane, mask and partial opacity at once: one rounding at 8
            // bits, two at 16.
            return likeStraight(wide ? K::R(K::R(a * o) * m) : K::R3(a * m * o));
        case 3:
        case 7:
        case 23:
            return likeStraight(K::R(m * a));
        case 8:
        case 12:
        case 24:
            return premultiplied(o);
        case 10:
        case 14:
        case 26:
            return asItIs;
        case 11:
        case 15:
        case 31:
            return likeStraight(a);
        case 17:
        case 19:
        // Keys 20 and 22 are premultiplied, yet a uniform alpha without destination alpha weighs
        // the colour as for a straight source.
        case 20:
        case 21:
        case 22:
            return likeStraight(K::R(m * K::R(a * o)));
        default:
            return likeStraight(K::R(a * o));
    }
}

// Whether the traversal reaches pixel x of a row: blocks of eight go by groups of four.
template <class Sample>
bool isReached(const TestPlane<Sample>& gate, int32_t x, int32_t y, int32_t width) {
    // In a row of 21 pixels, 0 to 15 go by fours and 16 to 20 are tested singly.
    if (x >= width / 8 * 8)
        return *gate.at(x, y) != 0;
    const Sample* four = gate.at(x / 4 * 4, y);
    return four[0] || four[1] || four[2] || four[3];
}

template <class Sample>
int textureFaults(int key, std::mt19937& random) {
    const bool uniform = key & 16, noMask = key & 8, noAlpha = key & 4, straight = key & 1;
    const pntRect_t rect = randomArea(random, 100);
    const int32_t width = rect.x1 - rect.x0, height = rect.y1 - rect.y0;
    const Sample o = randomOpacity<Sample>(random, key & 2);
    TestPlane<Sample> src(width, height, 3), alpha(width, height), mask(width, height);
    src.fill(random);
    alpha.fill(random);
    mask.fill(random);
    TestTarget<Sample> target(rect, !noAlpha, random);

    const Sample one = *alpha.at(0, 0);
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            // A uniform alpha is not gated, so even a value of 0 goes on to the pixel rule.
            if (!uniform && !isReached(alpha, x, y, width))
                continue;
            if (!noMask && !isReached(mask, x, y, width))
                continue;
            const uint32_t a = uniform ? one : *alpha.at(x, y);
            target.expect(rect.x0 + x, rect.y0 + y, src.at(x, y),
                          textureCase<Sample>(key, a, *mask.at(x, y), o));
        }
    }
    using Rows = pntRows_t<const Sample>;
    const Rows colours = src.source();
    // The stride of 0 is what makes the kernel take this as one alpha for all pixels.
    const Rows alphas = uniform ? Rows{&one, 0} : alpha.source();
    const Rows opacities = noMask ? Rows{} : mask.source();
    if constexpr (sizeof(Sample) == 1) {
        pntCompositeTexture24(colours, alphas, opacities, target.colour.rows(), target.alphaRows(),
                              rect, o, !straight);
    } else {
        pntCompositeTexture48(colours, alphas, opacities, target.colour.rows(), target.alphaRows(),
                              rect, o, !straight);
    }
    return target.faults();
}

}  // namespace

TEST_CASE("textures over a full rectangle follow the pixel rule in every case") {
    std::mt19937 random(12);
    for (int key = 0; key < 32; ++key) {
        int texture24 = 0, texture48 = 0;
        for (int run = 0; run < 120; ++run) {
            texture24 += textureFaults<uint8_t>(key, random);
            texture48 += textureFaults<uint16_t>(key, random);
        }
        CAPTURE(key);
        CHECK(texture24 == 0);
        CHECK(texture48 == 0);
    }
}

TEST_CASE("a texture weighted per pixel") {
    const uint8_t src[] = {100, 100, 100, 100, 100, 100}, alpha[] = {128, 255}, mask[] = {128, 255};
    uint8_t dst[] = {50, 50, 50, 50, 50, 50};
    pntCompositeTextureWeighted24({src, 6}, {alpha, 2}, {mask, 2}, {dst, 6}, 2, 1);
    // The weight is R(128 * 128) = 64, so R(100 * 64) + R(50 * 191) = 25 + 37 = 62.
    CHECK(dst[0] == 62);
    CHECK(dst[3] == 100);
    // A height of 0 must leave the earlier result in place.
    pntCompositeTextureWeighted24({src, 6}, {alpha, 2}, {mask, 2}, {dst, 6}, 2, 0);
    CHECK(dst[0] == 62);
}
