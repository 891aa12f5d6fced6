/*
 * Checks the texture kernels in all 32 combinations of their switches, for both sample sizes and
 * both mask layouts. alignedFaults and offsetFaults each build random planes, announce the
 * expected pixels to a target and then call the kernel, whose deviations the target counts. The
 * expectations come from alignedCase and offsetCase, which are separate because the two layouts
 * round their products in different orders and skip pixels under different conditions. A last test
 * holds one pixel to results written out as numbers.
 */
#include "bitmap/kernels/composite.h"

#include <doctest/doctest.h>

#include "bitmap/kernels/test_composite_reference.h"

namespace {

// The switches, as the bits of a number from 0 to 31.
struct Switches {
    // `uniform` is one alpha for all pixels, `noMask` no opacity mask, `noAlpha` no alpha plane in
    // the destination, and `straight` a source that is not premultiplied. Key 9, for instance,
    // sets noMask and straight.
    bool uniform, noMask, noAlpha, full, straight;
    explicit Switches(int key)
        : uniform(key & 16), noMask(key & 8), noAlpha(key & 4), full(key & 2), straight(key & 1) {}
};

// Two overloads under one name, so that the templates below need not choose a kernel themselves.
// The constraint drops the overload whose kernel does not accept the row types given. As the
// parameters are deduced, callers pass typed rows rather than bare braces.
void texture(auto... arguments) requires requires {
    pntCompositeTextureMask24(arguments...);
}
{ pntCompositeTextureMask24(arguments...); }
void texture(auto... arguments) requires requires {
    pntCompositeTextureMask48(arguments...);
}
{ pntCompositeTextureMask48(arguments...); }
void textureOffset(auto... arguments) requires requires {
    pntCompositeTextureMaskOffset24(arguments...);
}
{ pntCompositeTextureMaskOffset24(arguments...); }
void textureOffset(auto... arguments) requires requires {
    pntCompositeTextureMaskOffset48(arguments...);
}
{ pntCompositeTextureMaskOffset48(arguments...); }

// The expected arithmetic for a covered pixel of the aligned kernels, from alpha a, mask sample m
// and opacity o. The cases differ mainly in what is rounded first, which can change a result by
// one.
template <class Sample>
PixelCase alignedCase(const Switches& k, uint32_t a, uint32_t m, uint32_t o) {
    using K = Rule<Sample>;
    constexpr bool wide = sizeof(Sample) == 2;
    PixelCase p;
    if (!k.uniform && a == 0)
        p.untouched = true;
    if (!k.noMask && m == 0)
        p.untouched = true;
    const uint32_t w = !k.noMask ? K::R(m * o) : o;
    // With neither mask nor partial opacity the alpha is taken as it is.
    const bool fullWeight = k.noMask && k.full;
    p.t = fullWeight ? a : K::R(a * w);
    // Only 8-bit straight sources multiply all three factors before rounding: 200, 128 and 200
    // give 79, where rounding the mask with the opacity first gives 78. An alpha plane at full
    // opacity keeps the two steps.
    if (!wide && !k.noMask && k.straight && (k.uniform || !k.full))
        p.t = K::R3(m * a * o);
    p.f = k.straight ? p.t : w;
    p.unweighted = fullWeight && !k.straight;
    if (wide && !p.unweighted && p.f == 0)
        p.untouched = true;
    return p;
}

// The counterpart for a source with its own grid. It has no shortcut for full opacity, and a
// single alpha brings an order of its own.
template <class Sample>
PixelCase offsetCase(const Switches& k, uint32_t a, uint32_t m, uint32_t o) {
    using K = Rule<Sample>;
    constexpr bool wide = sizeof(Sample) == 2;
    PixelCase p;
    if (!k.uniform && a == 0)
        p.untouched = true;
    if (!k.noMask && m == 0)
        p.untouched = true;
    const uint32_t w = k.noMask ? o : K::R(m * o);
    p.t = K::R(a * w);
    if (k.straight && !k.noMask) {
        if (k.uniform) {
            // One alpha is joined with the opacity ahead of the mask, since that product is the
            // same for all pixels: 200 and 200 give 157, and with mask 128 that becomes 79.
            p.t = K::R(m * K::R(a * o));
        } else if (!wide) {
            p.t = K::R3(m * a * o);
        }
    }
    p.f = k.straight ? p.t : w;
    if (wide && p.f == 0)
        p.untouched = true;
    // One alpha for all pixels may end the call.
    if (k.uniform) {
        // Which product ends the call depends on the switches. Alpha 1 at opacity 100 is not 0 by
        // itself, but 100 / 255 rounds to 0, so only the second test leaves the pixels untouched.
        const bool premultipliedByAlphaAlone = !k.straight && (!k.noMask || k.noAlpha);
        if ((premultipliedByAlphaAlone ? a : K::R(a * o)) == 0)
            p.untouched = true;
    }
    return p;
}

template <class Sample>
int alignedFaults(int key, std::mt19937& random) {
    const Switches k(key);
    const pntRect_t rect = randomArea(random, 300);
    const int32_t width = rect.x1 - rect.x0, height = rect.y1 - rect.y0, left = rect.x0 % 32;
    const Sample o = randomOpacity<Sample>(random, k.full);
    // The mask has `left` extra columns because it starts at the rounded column; source and alpha
    // start at the rectangle.
    TestPlane<Sample> src(width, height, 3), alpha(width, height), mask(left + width, height);
    src.fill(random);
    alpha.fill(random);
    mask.fill(random);
    // Bits left of the rectangle stay random here, unlike in the tests of solid colours: these
    // kernels must ignore them.
    const TestCoverage coverage(left + width, height, random);
    TestTarget<Sample> target(rect, !k.noAlpha, random);

    const Sample uniform = *alpha.at(0, 0);
    // A single alpha of 0 cancels the expectations for 16-bit samples only; 8-bit pixels still go
    // through alignedCase.
    const bool nothing = o == 0 || (sizeof(Sample) == 2 && k.uniform && uniform == 0);
    for (int32_t y = 0; y < height && !nothing; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            if (!coverage.covers(left + x, y))
                continue;
            const uint32_t a = k.uniform ? uniform : *alpha.at(x, y);
            const PixelCase p = alignedCase<Sample>(k, a, *mask.at(left + x, y), o);
            target.expect(rect.x0 + x, rect.y0 + y, src.at(x, y), p);
        }
    }
    using Rows = pntRows_t<const Sample>;
    texture(coverage.rows(), src.source(), k.uniform ? Rows{&uniform, 0} : alpha.source(),
            k.noMask ? Rows{} : mask.source(), target.colour.rows(), target.alphaRows(), rect, o,
            !k.straight);
    return target.faults();
}

template <class Sample>
int offsetFaults(int key, std::mt19937& random) {
    const Switches k(key);
    const pntRect_t rect = randomArea(random, 300);
    const int32_t width = rect.x1 - rect.x0, height = rect.y1 - rect.y0;
    const pntPoint_t origin{int32_t(random() % 40), int32_t(random() % 3)};
    const Sample o = randomOpacity<Sample>(random, k.full);
    const int32_t gridWidth = origin.x + width, gridHeight = origin.y + height;
    // Source and alpha cover the grid from its pixel (0, 0), so they include the margin before the
    // origin; the opacity mask covers the rectangle alone.
    TestPlane<Sample> src(gridWidth, gridHeight, 3), alpha(gridWidth, gridHeight),
        mask(width, height);
    src.fill(random);
    alpha.fill(random);
    mask.fill(random);
    const TestCoverage coverage(gridWidth, gridHeight, random);
    TestTarget<Sample> target(rect, !k.noAlpha, random);

    const Sample uniform = *alpha.at(0, 0);
    // There is no early exit as in alignedFaults: offsetCase marks the pixels of a call that ends
    // early one by one.
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            if (!coverage.covers(origin.x + x, origin.y + y))
                continue;
            const uint32_t a = k.uniform ? uniform : *alpha.at(origin.x + x, origin.y + y);
            const PixelCase p = offsetCase<Sample>(k, a, *mask.at(x, y), o);
            target.expect(rect.x0 + x, rect.y0 + y, src.at(origin.x + x, origin.y + y), p);
        }
    }
    using Rows = pntRows_t<const Sample>;
    // The kernel's last argument asks for a premultiplied source, hence the negated switch.
    textureOffset(coverage.rows(), src.source(), k.uniform ? Rows{&uniform, 0} : alpha.source(),
                  k.noMask ? Rows{} : mask.source(), target.colour.rows(), target.alphaRows(),
                  origin, rect, o, !k.straight);
    return target.faults();
}

}  // namespace

// The key counts through all 32 settings, with 60 random runs of each kernel per setting. The seed
// is fixed, so a failing key fails again.
TEST_CASE("textures through a coverage mask follow the pixel rule in every case") {
    std::mt19937 random(10);
    for (int key = 0; key < 32; ++key) {
        int aligned24 = 0, aligned48 = 0, offset24 = 0, offset48 = 0;
        for (int run = 0; run < 60; ++run) {
            aligned24 += alignedFaults<uint8_t>(key, random);
            aligned48 += alignedFaults<uint16_t>(key, random);
            offset24 += offsetFaults<uint8_t>(key, random);
            offset48 += offsetFaults<uint16_t>(key, random);
        }
        CAPTURE(key);
        CHECK(aligned24 == 0);
        CHECK(aligned48 == 0);
        CHECK(offset24 == 0);
        CHECK(offset48 == 0);
    }
}

TEST_CASE("worked values of a texture through a coverage mask") {
    const uint8_t coverage = 0x80;
    const uint8_t src[] = {150, 100, 50}, alpha = 200, mask = 128;
    const pntRect_t pixel{0, 0, 1, 1};
    // The first row: mask 128 at opacity 200 weighs 100, which makes 59 of the source's 150 and 78
    // of its alpha. The old 40 keeps 177 / 255, or 28, and 59 + 28 = 87. The second row is not
    // premultiplied: its alpha becomes 79, and 150 * 79 / 255 and 40 * 176 / 255 add up to 74.
    struct {
        uint8_t opacity;
        bool premultiplied, masked;
        uint8_t dst[3], dstAlpha;
    } const cases[] = {
        {200, true, true, {87, 95, 103}, 122},   {200, false, true, {74, 86, 98}, 123},
        {200, true, false, {133, 109, 85}, 182}, {200, false, false, {107, 93, 77}, 182},
        {255, true, false, {159, 117, 76}, 214}, {255, false, false, {127, 95, 65}, 214},
    };
    for (const auto& c : cases) {
        uint8_t dst[] = {40, 80, 120}, dstAlpha = 64;
        // A null pointer means no mask although the stride is 1. The alpha's stride of 1 makes it
        // a plane rather than one alpha for all pixels, which selects other rounding rules.
        pntCompositeTextureMask24({&coverage, 1}, {src, 3}, {&alpha, 1},
                                  {c.masked ? &mask : nullptr, 1}, {dst, 3}, {&dstAlpha, 1}, pixel,
                                  c.opacity, c.premultiplied);
        CAPTURE(int(c.opacity));
        CAPTURE(c.premultiplied);
        CHECK(std::equal(dst, dst + 3, c.dst));
        CHECK(dstAlpha == c.dstAlpha);
    }
}
