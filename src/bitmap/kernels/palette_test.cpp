/*
 * Runs each palette kernel on random indices and colours and compares the destination, byte for
 * byte, with a plane built by looking up one pixel at a time. A table of cases pairs each kernel
 * with its index depth and pixel size.
 */
#include "bitmap/kernels/palette.h"

#include <doctest/doctest.h>

#include "bitmap/kernels/test_plane.h"

TEST_CASE("indices become the pixels of their entries") {
    struct Case {
        pntPaletteExpand expand;
        int indexBits;
        int bytes;
    };
    // The size must match the kernel's fixed one; only the xN kernels are free to take others,
    // such as 5 or 7 bytes, which reach them through the surface's bpp.
    const Case cases[] = {
        {pntPaletteExpand1To8x1, 1, 1},  {pntPaletteExpand1To8x3, 1, 3},
        {pntPaletteExpand1To8x4, 1, 4},  {pntPaletteExpand1To8xN, 1, 5},
        {pntPaletteExpand1To16x1, 1, 2}, {pntPaletteExpand1To16x3, 1, 6},
        {pntPaletteExpand1To16x4, 1, 8}, {pntPaletteExpand1To16xN, 1, 4},
        {pntPaletteExpand2To8x1, 2, 1},  {pntPaletteExpand2To8x3, 2, 3},
        {pntPaletteExpand2To8x4, 2, 4},  {pntPaletteExpand2To8xN, 2, 2},
        {pntPaletteExpand2To16x1, 2, 2}, {pntPaletteExpand2To16x3, 2, 6},
        {pntPaletteExpand2To16x4, 2, 8}, {pntPaletteExpand2To16xN, 2, 4},
        {pntPaletteExpand4To8x1, 4, 1},  {pntPaletteExpand4To8x3, 4, 3},
        {pntPaletteExpand4To8x4, 4, 4},  {pntPaletteExpand4To8xN, 4, 7},
        {pntPaletteExpand4To16x1, 4, 2}, {pntPaletteExpand4To16x3, 4, 6},
        {pntPaletteExpand4To16x4, 4, 8}, {pntPaletteExpand4To16xN, 4, 4},
    };
    std::mt19937 dice(1);
    int wrong = 0;
    for (const Case& each : cases) {
        // Covers empty rows and every remainder of an index byte, which holds up to eight pixels.
        for (int32_t width = 0; width < 40; ++width) {
            TestPlane indices = TestPlane::random(dice, each.indexBits, width, 3);
            TestPlane colours = TestPlane::random(dice, each.bytes * 8, 16, 1);
            const void* entries[16];
            // Sixteen entries suffice for 4-bit indices; the shallower depths use only the first
            // two or four.
            for (int i = 0; i < 16; ++i)
                entries[i] = colours.at(i, 0);
            TestPlane dest = TestPlane::random(dice, each.bytes * 8, width, 3);
            TestPlane expected = dest;
            for (int32_t y = 0; y < 3; ++y) {
                for (int32_t x = 0; x < width; ++x) {
                    expected.set(x, y, colours.get(static_cast<int64_t>(indices.get(x, y)), 0));
                }
            }
            each.expand(indices.surface(), dest.surface(), entries);
            wrong += dest.bytes != expected.bytes;
        }
    }
    CHECK(wrong == 0);
}
