/*
 * Checks the solid colour kernels against a reference worked out pixel by pixel, and against a few
 * results written out as numbers. For each random case solidFaults lays out the planes as the
 * chosen kernel expects them, announces to the target what each covered pixel should become by the
 * rule of solidCase, and only then calls the kernel. The target counts the faults, and the test
 * wants none. The remaining tests pin down painting left of the rectangle, 16-bit rounding and
 * weights per pixel.
 */
#include "bitmap/kernels/composite_solid.h"

#include <doctest/doctest.h>

#include "bitmap/kernels/test_composite_reference.h"

namespace {

// Chooses the kernel family: every pixel, coverage from column (rect.x0 & ~31), or coverage on a
// grid of its own.
enum class Mask { none, aligned, offset };

// The expected arithmetic for one covered pixel with alpha a, mask sample m and opacity o.
// `straight` means an alpha plane and a colour that is not premultiplied. An opacity or a single
// alpha of 0 ends the whole call and is left to solidFaults.
template <class Sample>
PixelCase solidCase(bool masked, bool straight, uint32_t a, uint32_t m, uint32_t o) {
    using K = Rule<Sample>;
    PixelCase p;
    if (masked && m == 0)
        p.untouched = true;
    if (straight && a == 0)
        p.untouched = true;
    p.f = masked ? K::R(m * o) : o;
    p.t = K::R(a * p.f);
    if (straight) {
        // Follows the kernel's choice of straightOnce: with a mask and partial opacity the three
        // factors are multiplied before any rounding.
        if (masked && o != K::M)
            p.t = K::R3(a * m * o);
        p.f = p.t;
    }
    // A product can vanish although neither factor is 0: mask 1 under opacity 1000 is 1000 /
    // 65535. Such a 16-bit pixel is expected to stay as it was.
    if (sizeof(Sample) == 2 && p.f == 0)
        p.untouched = true;
    return p;
}

// `weights`: an alpha plane in place of one alpha, where the kernel takes one.
template <class Sample>
int solidFaults(Mask kind, bool masked, bool keepsAlpha, bool weights, std::mt19937& random) {
    constexpr bool wide = sizeof(Sample) == 2;
    const pntRect_t rect = randomArea(random, 300);
    const int32_t width = rect.x1 - rect.x0, height = rect.y1 - rect.y0, left = rect.x0 % 32;
    // Up to 39 columns of offset let the rectangle start at any bit of a coverage byte, and beyond
    // the first 32 columns too.
    const pntPoint_t origin =
        kind == Mask::aligned ? pntPoint_t{left, 0} : pntPoint_t{int32_t(random() % 40), 2};
    TestCoverage coverage(origin.x + width, origin.y + height, random);
    // The aligned kernels paint covered pixels left of the rectangle as well, so the random bits
    // there have to go before the call.
    if (kind == Mask::aligned) {
        for (int32_t x = 0; x < left; ++x) {
            for (int32_t y = 0; y < height; ++y)
                coverage.clear(x, y);
        }
    }
    // Where the opacity mask's first sample lies, seen from the rectangle's corner.
    pntPoint_t maskOrigin{0, 0};
    // Only the 16-bit kernel without coverage starts its opacity mask at the rounded column; the
    // 8-bit one starts it at the corner.
    if (kind == Mask::aligned || (wide && kind == Mask::none))
        maskOrigin = {left, 0};
    if (wide && kind == Mask::offset)
        maskOrigin = origin;
    TestPlane<Sample> mask(maskOrigin.x + width, maskOrigin.y + height), alpha(width, height);
    mask.fill(random);
    alpha.fill(random);
    TestPlane<Sample> colour(1, 1, 3);
    colour.fill(random);
    const Sample* c = colour.at(0, 0);
    const Sample o = randomOpacity<Sample>(random, random() % 2);
    const Sample uniform = *alpha.at(0, 0);
    TestTarget<Sample> target(rect, keepsAlpha, random);

    // With an alpha plane the single alpha is never passed on, so its being 0 must not cancel the
    // expectations.
    const bool nothing = o == 0 || (!weights && uniform == 0);
    for (int32_t y = 0; y < height && !nothing; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            if (kind != Mask::none && !coverage.covers(origin.x + x, origin.y + y))
                continue;
            const uint32_t a = weights ? *alpha.at(x, y) : uniform;
            const uint32_t m = *mask.at(maskOrigin.x + x, maskOrigin.y + y);
            target.expect(rect.x0 + x, rect.y0 + y, c, solidCase<Sample>(masked, weights, a, m, o));
        }
    }

    const pntRows_t<const Sample> opacity = masked ? mask.source() : pntRows_t<const Sample>{};
    const auto dst = target.colour.rows();
    const auto dstAlpha = target.alphaRows();
    if constexpr (!wide) {
        // The stride of 0 is what tells the kernel to use one alpha for all pixels.
        const pntRows_t<const Sample> alphas =
            weights ? alpha.source() : pntRows_t<const Sample>{&uniform, 0};
        if (kind == Mask::none) {
            pntCompositeSolid24(c, uniform, opacity, dst, dstAlpha, rect, o);
        } else if (kind == Mask::aligned) {
            pntCompositeSolidMask24(coverage.rows(), c, alphas, opacity, dst, dstAlpha, rect, o);
        } else {
            pntCompositeSolidMaskOffset24(coverage.rows(), c, uniform, opacity, dst, dstAlpha,
                                          origin, rect, o);
        }
    } else if (masked) {
        if (kind == Mask::none) {
            pntCompositeSolid48Masked(dst, dstAlpha, rect, c, uniform, o, opacity);
        } else if (kind == Mask::aligned) {
            pntCompositeSolidMask48Masked(coverage.rows(), dst, dstAlpha, rect, c, uniform, o,
                                          opacity);
        } else {
            pntCompositeSolidMaskOffset48Masked(coverage.rows(), dst, dstAlpha, rect, origin, c,
                                                uniform, o, opacity);
        }
    } else {
        if (kind == Mask::none) {
            pntCompositeSolid48(dst, dstAlpha, rect, c, uniform, o);
        } else if (kind == Mask::aligned) {
            pntCompositeSolidMask48(coverage.rows(), dst, dstAlpha, rect, c, uniform, o);
        } else {
            pntCompositeSolidMaskOffset48(coverage.rows(), dst, dstAlpha, rect, origin, c, uniform,
                                          o);
        }
    }
    return target.faults();
}

}  // namespace

// The fixed seed makes a failure repeatable. All kernels draw from one generator, so adding or
// dropping a run changes the inputs of those after it.
TEST_CASE("solid colours follow the pixel rule in every case") {
    std::mt19937 random(11);
    for (Mask kind : {Mask::none, Mask::aligned, Mask::offset}) {
        for (int switches = 0; switches < 4; ++switches) {
            const bool masked = switches & 1, keepsAlpha = switches & 2;
            int solid24 = 0, solid48 = 0, weighted24 = 0;
            for (int run = 0; run < 200; ++run) {
                solid24 += solidFaults<uint8_t>(kind, masked, keepsAlpha, false, random);
                // The 16-bit kernels get a destination alpha in every run, whatever keepsAlpha
                // says.
                solid48 += solidFaults<uint16_t>(kind, masked, true, false, random);
                if (kind == Mask::aligned) {
                    weighted24 += solidFaults<uint8_t>(kind, masked, keepsAlpha, true, random);
                }
            }
            CAPTURE(int(kind));
            CAPTURE(switches);
            CHECK(solid24 == 0);
            CHECK(solid48 == 0);
            CHECK(weighted24 == 0);
        }
    }
}

TEST_CASE("a solid colour paints covered pixels left of the rectangle") {
    const uint8_t coverage[] = {0x50};  // columns 1 and 3 of a rectangle that starts at 2
    const uint8_t colour[] = {1, 2, 3}, alpha = 255;
    uint8_t dst[12] = {};
    // The area grows from columns 2 and 3 to columns 0 to 3, so bit 1 of the mask paints column 1.
    pntCompositeSolidMask24({coverage, 1}, colour, {&alpha, 0}, {}, {dst, 12}, {}, {2, 0, 4, 1},
                            255);
    const uint8_t expected[12] = {0, 0, 0, 1, 2, 3, 0, 0, 0, 1, 2, 3};
    CHECK(std::equal(dst, dst + 12, expected));
}

TEST_CASE("16-bit colours keep the rounding of samples below the zero level") {
    const uint16_t colour[] = {12288, 4095, 0};
    const pntRect_t pixel{0, 0, 1, 1};
    uint16_t dst[] = {20000, 20000, 20000}, dstAlpha = 65535;
    // At full alpha and opacity nothing of 20000 remains. The sample above the zero level arrives
    // exactly, those below it one higher: 4095 as 4096 and 0 as 1.
    pntCompositeSolid48({dst, 6}, {&dstAlpha, 2}, pixel, colour, 65535, 65535);
    CHECK(dst[0] == 12288);
    CHECK(dst[1] == 4096);
    CHECK(dst[2] == 1);
    uint16_t low[] = {4096, 0, 0}, lowAlpha = 65535;
    const uint16_t black[] = {12288, 4096, 4096};
    // About half of each side: 8192 above the zero level adds 4096 to 4096. The old 0 lies 4096
    // below it and keeps some 2048 of that, again ending one higher, at 2049.
    pntCompositeSolid48({low, 6}, {&lowAlpha, 2}, pixel, black, 65535, 32768);
    CHECK(low[0] == 8192);
    CHECK(low[1] == 2049);
    CHECK(lowAlpha == 65535);
}

TEST_CASE("a colour weighted per pixel") {
    const uint8_t coverage[] = {0xB0}, colour[] = {200, 200, 200};
    const uint8_t weights[] = {77, 77, 0, 255};
    uint8_t dst[12];
    std::fill_n(dst, 12, uint8_t(10));
    // 0xB0 covers columns 0, 2 and 3. Column 0 gets 10 + 190 * 77 / 255, about 67; column 1 is not
    // covered, column 2 has weight 0, and column 3 takes the colour whole.
    pntCompositeSolidWeighted24({coverage, 1}, colour, {weights, 4}, {dst, 12}, 4, 1);
    CHECK(dst[0] == 67);
    CHECK(dst[3] == 10);
    CHECK(dst[6] == 10);
    CHECK(dst[9] == 200);
}
