/*
 * Checks the fills and copies of each byte depth against planes painted pixel by pixel, over
 * random rectangles, masks and offsets. A round draws one case, builds the expected plane for six
 * kinds of call, then runs each kernel on a fresh copy of the starting plane. Whole buffers are
 * compared, so a write outside the rectangle counts as an error too. The plain form of the offset
 * fill runs beside the usual one and must give the same bytes.
 */
#include "bitmap/kernels/byte_planes.h"

#include <doctest/doctest.h>

#include "bitmap/kernels/test_plane.h"

namespace {

struct Kernels {
    int bits;
    pntPlaneCopy copy;
    pntPlaneFill fill;
    pntPlaneCopyMasked copyMasked;
    pntPlaneFillMasked fillMasked;
    pntPlaneCopyMaskedOffset copyOffset;
    pntPlaneFillMaskedOffset fillOffset;
    pntPlaneFillMaskedOffset fillPlain;
};

// The values follow the order of the fields in Kernels. fillOffset and fillPlain have the same
// type, so swapping them would still compile.
#define KERNELS(bits)                                                           \
    {                                                                           \
        bits, pntPlaneCopy##bits, pntPlaneFill##bits, pntPlaneCopyMasked##bits, \
            pntPlaneFillMasked##bits, pntPlaneCopyMaskedOffset##bits,           \
            pntPlaneFillMaskedOffset##bits, pntPlaneFillMaskedPlain##bits       \
    }
const Kernels kKernels[] = {KERNELS(8), KERNELS(16), KERNELS(24), KERNELS(32), KERNELS(48)};
#undef KERNELS

}  // namespace

TEST_CASE("copies and fills write the selected pixels of the rectangle and no others") {
    // The fixed seed repeats the same sequence of numbers on every run.
    std::mt19937 dice(1);
    int wrong[6] = {};
    for (int round = 0; round < 2500; ++round) {
        // The depths take turns, 500 rounds for each of the five.
        const Kernels& kernels = kKernels[round % 5];
        const auto x0 = static_cast<int32_t>(roll(dice, 0, 70));
        const auto width = static_cast<int32_t>(roll(dice, 0, 500));
        // The rectangle starts at row 1, which leaves row 0 to show stray writes, as does the
        // extra column at rect.x1. A width of 0 is drawn too.
        const pntRect_t rect{x0, 1, x0 + width, static_cast<int32_t>(roll(dice, 1, 4))};
        const int32_t first = x0 / 32 * 32;
        const pntOffset_t offset{static_cast<int32_t>(roll(dice, 0, 40)), 2};
        const TestPlane before = TestPlane::random(dice, kernels.bits, rect.x1 + 1, 4);
        TestPlane source = TestPlane::random(dice, kernels.bits, offset.x + width + 1, 5);
        TestPlane value = TestPlane::random(dice, kernels.bits, 1, 1);
        // Wide enough for both uses: an offset of up to 40 columns, or the up to 31 columns
        // between the aligned start and x0.
        TestPlane mask = randomMask(dice, 40 + width, 5);

        TestPlane expected[6] = {before, before, before, before, before, before};
        for (int32_t y = rect.y0; y < rect.y1; ++y) {
            const int32_t row = y - rect.y0;
            for (int32_t x = first; x < rect.x1; ++x) {
                const int32_t i = x - x0;
                const bool aligned = mask.get(x - first, row);
                // The aligned fill is the one kind that may paint before x0. The mask is random
                // there too, so those pixels are expected to change, and the other kinds start at
                // i = 0.
                if (aligned)
                    expected[3].set(x, y, value.get(0, 0));
                if (i < 0)
                    continue;
                expected[0].set(x, y, source.get(i, row));
                expected[1].set(x, y, value.get(0, 0));
                if (aligned)
                    expected[2].set(x, y, source.get(i, row));
                if (!mask.get(offset.x + i, offset.y + row))
                    continue;
                expected[4].set(x, y, source.get(offset.x + i, offset.y + row));
                expected[5].set(x, y, value.get(0, 0));
            }
        }
        for (int kind = 0; kind < 6; ++kind) {
            TestPlane dest = before;
            uint8_t* to = dest.bytes.data();
            const uint8_t *from = source.bytes.data(), *selected = mask.bytes.data();
            const uint8_t* colour = value.bytes.data();
            const int64_t stride = dest.stride;
            if (kind == 0)
                kernels.copy(from, source.stride, to, stride, rect);
            if (kind == 1)
                kernels.fill(to, stride, rect, colour);
            if (kind == 2) {
                kernels.copyMasked(selected, mask.stride, from, source.stride, to, stride, rect);
            }
            if (kind == 3)
                kernels.fillMasked(selected, mask.stride, to, stride, rect, colour);
            if (kind == 4) {
                kernels.copyOffset(selected, mask.stride, from, source.stride, to, stride, rect,
                                   offset);
            }
            if (kind == 5) {
                kernels.fillOffset(selected, mask.stride, to, stride, rect, colour, offset);
                TestPlane plain = before;
                kernels.fillPlain(selected, mask.stride, plain.bytes.data(), stride, rect, colour,
                                  offset);
                // On a processor with AVX2 this compares the vector painter with the portable one;
                // elsewhere both calls take the same path.
                wrong[kind] += plain.bytes != dest.bytes;
            }
            wrong[kind] += dest.bytes != expected[kind].bytes;
        }
    }
    // Errors are counted by kind and checked at the end, so a failure is reported once for a kind
    // and not for every round.
    for (const int each : wrong)
        CHECK(each == 0);
}
