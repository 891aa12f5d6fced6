/*
 * Runs one compositing job twice, once in the form composite() picks by itself and once with
 * CompositeCode::plain, and counts the planes that come out different. A ramp of alpha laid across
 * a ramp of mask lets a single job meet a wide grid of level pairs. A separate case pins the
 * rounding of the division helpers, including where it departs from rounding to nearest.
 */
#include "bitmap/kernels/composite_weights.h"

#include <doctest/doctest.h>

#include <algorithm>

#include "bitmap/kernels/arithmetic.h"
#include "bitmap/kernels/test_composite_reference.h"

namespace {

// A job whose alpha runs with the columns and whose mask runs with the rows. `covered`: one colour
// through a coverage mask in place of a texture.
template <class Sample>
int formsDiffer(Weighing weighing, bool keepsAlpha, bool covered, uint32_t opacity,
                std::mt19937& random) {
    // 255 * 257 is 65535, so the 16-bit ramps also run from zero to full scale.
    constexpr uint32_t step = sizeof(Sample) == 1 ? 1 : 257;
    TestPlane<Sample> src(256, 256, 3), alpha(256, 256), mask(256, 256), dst(256, 256, 3),
        dstAlpha(256, 256);
    for (int32_t y = 0; y < 256; ++y) {
        for (int32_t x = 0; x < 256; ++x) {
            *alpha.at(x, y) = Sample(uint32_t(x) * step);
            *mask.at(x, y) = Sample(uint32_t(y) * step);
        }
    }
    src.fill(random);
    dst.fill(random);
    dstAlpha.fill(random);
    // Copied before the first composite, so that both runs blend onto the same random samples.
    TestPlane<Sample> plainDst = dst, plainAlpha = dstAlpha;

    CompositeJob<Sample> job;
    // Between 248 and 256, so a run may leave out up to eight of the highest alpha levels.
    job.width = 256 - random() % 9;
    job.height = 256;
    // A first bit of up to 31 plus 256 pixels takes 287 bits, within these 288.
    const TestCoverage coverage(32 + 256, 256, random);
    if (covered) {
        job.coverage = coverage.rows();
        job.coverageBit = random() % 32;
        std::copy_n(src.at(0, 0), 3, job.colour);
    } else {
        job.src = src.source();
        job.gateByFours = true;
    }
    job.alpha = alpha.source();
    if (weighing != Weighing::raw)
        job.mask = mask.source();
    job.opacity = Sample(opacity);
    job.weighing = weighing;
    job.dst = dst.rows();
    if (keepsAlpha)
        job.dstAlpha = dstAlpha.rows();
    composite(job);
    job.dst = plainDst.rows();
    if (keepsAlpha)
        job.dstAlpha = plainAlpha.rows();
    composite(job, CompositeCode::plain);
    return (dst.samples() != plainDst.samples()) + (dstAlpha.samples() != plainAlpha.samples());
}

}  // namespace

TEST_CASE("rounded products") {
    int exact = 0, differing = 0;
    uint32_t firstDiffering = 0;
    // Counting down leaves the smallest differing x in firstDiffering.
    for (uint32_t x = 255 * 255 + 1; x-- > 0;) {
        if (div255(x) != (2 * x + 255) / 510) {
            ++differing;
            firstDiffering = x;
        }
    }
    for (uint32_t v = 0; v < 65536; ++v)
        exact += div65535(65535 * v) == v;
    CHECK(exact == 65536);
    CHECK(differing == 126);
    CHECK(firstDiffering == 33023);
    // Both quotients are 11858 / 255, about 46.502, yet the single division by 65025 gives 46
    // where div255 gives 47.
    CHECK(div65025(49 * 242 * 255) == 46);
    CHECK(div255(49 * 242) == 47);
}

TEST_CASE("the vector form gives what the plain form gives for every alpha and mask sample") {
    std::mt19937 random(13);
    for (Weighing weighing : {Weighing::raw, Weighing::premultiplied, Weighing::straightMaskFirst,
                              Weighing::straightAlphaFirst, Weighing::straightOnce}) {
        int faults = 0;
        for (uint32_t opacity : {1, 100, 254, 255}) {
            for (int form = 0; form < 4; ++form) {
                const bool keepsAlpha = form & 1, covered = form & 2;
                faults += formsDiffer<uint8_t>(weighing, keepsAlpha, covered, opacity, random);
                // This weighing is compared in 8-bit samples only.
                if (weighing == Weighing::straightOnce)
                    continue;
                faults +=
                    formsDiffer<uint16_t>(weighing, keepsAlpha, covered, opacity * 257, random);
            }
        }
        CAPTURE(int(weighing));
        CHECK(faults == 0);
    }
}
