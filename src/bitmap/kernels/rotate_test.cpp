/*
 * Compares pntRotate with a plain reference, `turned`, which moves one pixel at a time and lays
 * down the zero padding of packed rows itself. Both start from the same random destination and are
 * then compared by their bytes, so that a byte written where none belongs shows as much as a wrong
 * pixel. Further cases cover a 1-bit plane with a single pixel set and calls that must leave the
 * destination as it was.
 */
#include "bitmap/kernels/rotate.h"

#include <doctest/doctest.h>

#include <algorithm>

#include "bitmap/kernels/test_plane.h"

namespace {

// Turned pixel by pixel over what `dest` holds. At fewer than 8 bits per pixel, rows are written
// up to the end of a group of bytes, with zeros after the last pixel.
TestPlane turned(const TestPlane& source, TestPlane dest, int angle) {
    const bool quarter = angle % 180 != 0;
    const int64_t width = quarter ? source.height : source.width;
    const int64_t height = quarter ? source.width : source.height;
    // Bytes in a group: 8 pixels for quarter turns and for 1 bit, otherwise 32 bits. A row of 5
    // pixels of 2 bits takes (10 + 15) / 16 * 2 = 2 bytes after a quarter turn, but (10 + 31) / 32
    // * 4 = 4 after a half turn.
    const int64_t group = quarter || source.bits == 1 ? source.bits : 4;
    if (angle && source.bits < 8) {
        const int64_t bytes = (width * source.bits + group * 8 - 1) / (group * 8) * group;
        for (int64_t y = 0; y < height; ++y)
            std::fill_n(dest.at(0, y), bytes, 0);
    }
    for (int64_t y = 0; y < source.height; ++y) {
        for (int64_t x = 0; x < source.width; ++x) {
            // Distances from the opposite edges; they serve as coordinates along an axis that is
            // read backwards.
            const int64_t right = source.width - 1 - x, below = source.height - 1 - y;
            const uint64_t pixel = source.get(x, y);
            if (angle == 0)
                dest.set(x, y, pixel);
            if (angle == 90)
                dest.set(below, x, pixel);
            if (angle == 180)
                dest.set(right, below, pixel);
            if (angle == 270)
                dest.set(y, right, pixel);
        }
    }
    return dest;
}

}  // namespace

TEST_CASE("areas of every depth and size turn pixel by pixel") {
    std::mt19937 dice(1);
    int wrong = 0;
    for (int bits : {1, 2, 4, 8, 16, 24, 32, 48}) {
        for (int angle : {0, 90, 180, 270}) {
            for (int round = 0; round < 54; ++round) {
                // The last four rounds may exceed 512 columns and 256 rows, so that kernels
                // working in tiles have to join several.
                const int64_t most = round < 50 ? 70 : 600;
                TestPlane source =
                    TestPlane::random(dice, bits, roll(dice, 1, most), roll(dice, 1, most));
                // Whole bytes are copied at 0 degrees: none may have pixels beyond the width.
                if (angle == 0)
                    source.width = std::max<int64_t>(source.width & ~7, 8);
                if (angle == 0)
                    source = TestPlane::random(dice, bits, source.width, source.height);
                const bool quarter = angle % 180 != 0;
                TestPlane dest =
                    TestPlane::random(dice, bits, quarter ? source.height : source.width,
                                      quarter ? source.width : source.height);
                const TestPlane expected = turned(source, dest, angle);
                pntRotate(dest.surface(), source.surface(), static_cast<uint32_t>(angle + 360));
                wrong += dest.bytes != expected.bytes;
            }
        }
    }
    CHECK(wrong == 0);
}

TEST_CASE("blank and nearly blank 1-bit planes turn like others") {
    TestPlane source(1, 200, 200);
    // Turned clockwise, this pixel lands at (200 - 1 - 70, 130) = (129, 130).
    source.set(130, 70, 1);
    std::mt19937 dice(2);
    // Random contents, so that blank squares have to be written as zeros and not just skipped.
    TestPlane dest = TestPlane::random(dice, 1, 200, 200);
    const TestPlane expected = turned(source, dest, 90);
    pntRotate(dest.surface(), source.surface(), 90);
    CHECK(dest.bytes == expected.bytes);
}

TEST_CASE("other angles, other depths and empty areas change nothing") {
    struct Case {
        int bits;
        int32_t width;
        int32_t height;
        int angle;
    };
    // As unsigned, -90 becomes 4294967206, which is 166 modulo 360 and so no quarter turn.
    const Case cases[] = {{8, 16, 16, 45}, {8, 16, 16, -90}, {12, 16, 16, 90},
                          {1, 16, 0, 90},  {24, 0, 16, 90},  {8, -1, 16, 180},
                          {1, 0, 16, 180}, {4, 16, -3, 270}, {1, -1, 16, 0}};
    std::mt19937 dice(3);
    for (const Case& each : cases) {
        TestPlane source = TestPlane::random(dice, each.bits, 16, 16);
        TestPlane dest = TestPlane::random(dice, each.bits, 16, 16);
        const TestPlane before = dest;
        pntSurface_t area = source.surface();
        area.width = each.width;
        area.height = each.height;
        pntRotate(dest.surface(), area, static_cast<uint32_t>(each.angle));
        CHECK(dest.bytes == before.bytes);
    }
}
