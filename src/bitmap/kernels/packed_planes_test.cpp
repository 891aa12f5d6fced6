/*
 * Checks the kernels against a plain model that works one pixel at a time. Each case draws random
 * sizes, offsets and contents, applies the operation to an expected plane with get and set, runs
 * the kernel on a plane that began with the same contents, and compares all bytes, so a write
 * outside the area counts as much as a wrong pixel inside it. Mismatches are summed and checked
 * after the loop: a failure tells how many rounds went wrong, not which. Each case seeds its own
 * generator with a fixed number, so its rounds do not depend on the other cases.
 */
#include "bitmap/kernels/packed_planes.h"

#include <doctest/doctest.h>

#include <algorithm>

#include "bitmap/kernels/test_plane.h"

namespace {

// A pattern as the kernels want it: `working` pixels and on to the end of the last word, in words
// of the machine's own order.
struct TestTile {
    TestTile(std::mt19937& dice, int bits, int64_t width, int64_t height, int64_t working)
        : pattern(TestPlane::random(dice, bits, width, height)), words(bits, working, height) {
        for (int64_t y = 0; y < height; ++y) {
            // Runs over the whole stride, not just the working width, so that the last word is
            // filled to its end.
            for (int64_t bit = 0; bit < words.stride * 8; ++bit) {
                // The position within one repeat, in bits. With width 3 at 2 bits a repeat has 6
                // bits, so bit 7 gives 1, the low bit of pixel 0.
                const int64_t from = bit % (width * bits);
                const uint64_t pixel = pattern.get(from / bits, y);
                uint8_t& byte = words.bytes[y * words.stride + bit / 8];
                // Bits enter from the right, so the first of eight ends on top, and nothing of the
                // byte's former value is left.
                byte = static_cast<uint8_t>(byte << 1 | (pixel >> (bits - 1 - from % bits) & 1));
            }
        }
        // The bytes so far run from most to least significant. Reversing each four makes words
        // that a little-endian machine loads with pixel 0 in the top bits.
        for (size_t i = 0; i < words.bytes.size(); i += 4) {
            std::reverse(&words.bytes[i], &words.bytes[i] + 4);
        }
    }

    // Wraps by the pattern's own size, never by the working width, so the expected pixels do not
    // depend on how often the pattern is repeated in `words`.
    uint64_t get(int64_t x, int64_t y) const {
        return pattern.get(x % pattern.width, y % pattern.height);
    }

    TestPlane pattern;
    TestPlane words;
};

constexpr int kRounds = 2000;
// Indexed by round % 3, in the same order as the kernel arrays of the cases that use it.
const int kDepths[] = {1, 2, 4};

}  // namespace

TEST_CASE("tiles fill rectangles from any phase, whatever their width") {
    const pntPackedTileFill fills[] = {pntPackedTileFill1Any, pntPackedTileFill2Any,
                                       pntPackedTileFill4Any};
    std::mt19937 dice(1);
    int wrong = 0;
    for (int round = 0; round < kRounds; ++round) {
        const int depth = round % 3, bits = kDepths[depth];
        // Narrow patterns may be repeated: width 5 with 3 repeats is passed as tw = 15.
        const int64_t width = roll(dice, 1, 70), repeats = width < 17 ? roll(dice, 1, 4) : 1;
        TestTile tile(dice, bits, width, roll(dice, 1, 5), width * repeats);
        TestPlane dest = TestPlane::random(dice, bits, roll(dice, 1, 200), 8);
        // w and h may be 0. x0 + w stays within the width, and y0 + h is at most 8, the plane's
        // height.
        const int64_t x0 = roll(dice, 0, dest.width - 1), w = roll(dice, 0, dest.width - x0);
        const int64_t y0 = roll(dice, 0, 4), h = roll(dice, 0, 4);
        // The phase may exceed the tile's size, so the kernel has to wrap it: oy = 7 on 3 rows
        // starts at row 1.
        const int64_t ox = roll(dice, 0, 100), oy = roll(dice, 0, 100);
        TestPlane expected = dest;
        for (int64_t y = 0; y < h; ++y) {
            for (int64_t x = 0; x < w; ++x) {
                expected.set(x0 + x, y0 + y, tile.get(ox + x, oy + y));
            }
        }
        fills[depth](dest.surface(), tile.words.surface(), static_cast<uint32_t>(x0),
                     static_cast<uint32_t>(y0), static_cast<uint32_t>(w), static_cast<uint32_t>(h),
                     static_cast<uint32_t>(ox), static_cast<uint32_t>(oy),
                     static_cast<uint32_t>(width * repeats),
                     static_cast<uint32_t>(tile.pattern.height));
        wrong += dest.bytes != expected.bytes;
    }
    CHECK(wrong == 0);
}

TEST_CASE("tiles and copies reach only the pixels that the mask selects") {
    const pntPackedTileFillMasked fills[] = {
        pntPackedTileFillMasked1Any, pntPackedTileFillMasked2Any, pntPackedTileFillMasked4Any};
    const pntPackedCopyMasked copies[] = {pntPackedCopyMasked1, pntPackedCopyMasked2,
                                          pntPackedCopyMasked4};
    std::mt19937 dice(2);
    int wrongFills = 0, wrongCopies = 0;
    for (int round = 0; round < kRounds; ++round) {
        const int depth = round % 3, bits = kDepths[depth];
        const int64_t base = 32 * roll(dice, 0, 2), s = roll(dice, 0, 31);
        // At least s + 1 columns, so that the source made below has at least one pixel.
        TestPlane mask = randomMask(dice, roll(dice, s + 1, 150), 3);
        const TestPlane before = TestPlane::random(dice, bits, base + mask.width, 3);

        TestPlane dest = before, expected = before;
        const int64_t ox = roll(dice, 0, 69), oy = roll(dice, 0, 9);
        const auto tw = static_cast<uint32_t>(roll(dice, 1, 70));
        TestTile tile(dice, bits, tw, 2, tw);
        for (int64_t y = 0; y < 3; ++y) {
            for (int64_t x = 0; x < mask.width; ++x) {
                if (mask.get(x, y))
                    expected.set(base + x, y, tile.get(ox + x, oy + y));
            }
        }
        pntSurface_t to = dest.surface();
        // base is a multiple of 32, so its column begins a word at each of these depths.
        to.data = dest.at(base, 0);
        fills[depth](to, mask.surface(), tile.words.surface(), static_cast<uint32_t>(ox),
                     static_cast<uint32_t>(oy), tw, 2);
        wrongFills += dest.bytes != expected.bytes;

        TestPlane source = TestPlane::random(dice, bits, mask.width - s, 3);
        // Both planes return to the common start, so that the copy is not judged on top of the
        // fill.
        dest = expected = before;
        for (int64_t y = 0; y < 3; ++y) {
            for (int64_t x = s; x < mask.width; ++x) {
                if (mask.get(x, y))
                    expected.set(base + x, y, source.get(x - s, y));
            }
        }
        // Rounds the bit offset of column base + s down to a word, then turns it back into a
        // column. With base 32, s 21 and 4 bits, 53 * 4 = 212 goes down to 192, which is column
        // 48. The word at base would be too early here.
        to.data = dest.at((base + s) * bits / 32 * 32 / bits, 0);
        copies[depth](to, mask.surface(), source.surface(), static_cast<uint32_t>(s));
        wrongCopies += dest.bytes != expected.bytes;
    }
    CHECK(wrongFills == 0);
    CHECK(wrongCopies == 0);
}

TEST_CASE("copies land at any pixel") {
    const pntPackedCopy copies[] = {pntPackedCopy1, pntPackedCopy2, pntPackedCopy4};
    std::mt19937 dice(3);
    int wrong = 0;
    for (int round = 0; round < kRounds; ++round) {
        const int depth = round % 3, bits = kDepths[depth];
        TestPlane source = TestPlane::random(dice, bits, roll(dice, 1, 150), 3);
        const int64_t x0 = roll(dice, 0, 70), w = roll(dice, 0, source.width);
        // Row 0 lies above the copy, and columns from x0 + w on lie to its right; both must
        // survive.
        TestPlane dest = TestPlane::random(dice, bits, x0 + source.width, 4);
        TestPlane expected = dest;
        for (int64_t y = 0; y < 3; ++y) {
            for (int64_t x = 0; x < w; ++x)
                expected.set(x0 + x, 1 + y, source.get(x, y));
        }
        copies[depth](dest.surface(), source.surface(), static_cast<uint32_t>(x0), 1,
                      static_cast<uint32_t>(w), 3);
        wrong += dest.bytes != expected.bytes;
    }
    CHECK(wrong == 0);
}

TEST_CASE("rectangles are set and cleared, directly and through masks") {
    // The first index is bits - 1, the second the value of `ones`: 0 clears, 1 sets.
    const pntPackedRect rects[4][2] = {{pntPackedRectClear1, pntPackedRectSet1},
                                       {pntPackedRectClear2, pntPackedRectSet2},
                                       {pntPackedRectClear3, pntPackedRectSet3},
                                       {pntPackedRectClear4, pntPackedRectSet4}};
    const pntPackedMask masks[4][2] = {{pntPackedMaskClear1, pntPackedMaskSet1},
                                       {pntPackedMaskClear2, pntPackedMaskSet2},
                                       {pntPackedMaskClear3, pntPackedMaskSet3},
                                       {pntPackedMaskClear4, pntPackedMaskSet4}};
    std::mt19937 dice(4);
    int wrongRects = 0, wrongMasks = 0;
    for (int round = 0; round < kRounds; ++round) {
        // Eight rounds go through all pairs of depth and value; round 5, for example, sets pixels
        // of 2 bits.
        const int bits = round % 4 + 1, ones = round / 4 % 2;
        const TestPlane before = TestPlane::random(dice, bits, roll(dice, 1, 200), 5);
        const auto x0 = static_cast<int32_t>(roll(dice, 0, before.width - 1));
        const auto x1 = static_cast<int32_t>(roll(dice, x0, before.width));
        // The ends are exclusive and may equal the starts, which gives empty rectangles.
        const pntRect_t rect{x0, 1, x1, static_cast<int32_t>(roll(dice, 1, 5))};
        const int32_t first = x0 / 32 * 32;
        // x1 - first is 0 for an empty rectangle at a multiple of 32; the mask still gets one
        // column then.
        TestPlane mask = randomMask(dice, std::max(x1 - first, 1), 4);

        TestPlane dest = before, expected = before, masked = before;
        for (int32_t y = rect.y0; y < rect.y1; ++y) {
            for (int32_t x = x0; x < x1; ++x)
                expected.set(x, y, ones ? 15 : 0);
            // Starts at `first`, not x0: with x0 = 40, mask pixels 0 to 7 paint columns 32 to 39
            // wherever they are set.
            for (int32_t x = first; x < x1; ++x) {
                if (mask.get(x - first, y - 1))
                    masked.set(x, y, ones ? 15 : 0);
            }
        }
        rects[bits - 1][ones](dest.bytes.data(), dest.stride, rect);
        wrongRects += dest.bytes != expected.bytes;
        dest = before;
        masks[bits - 1][ones](mask.bytes.data(), mask.stride, dest.bytes.data(), dest.stride, rect);
        wrongMasks += dest.bytes != masked.bytes;
    }
    CHECK(wrongRects == 0);
    CHECK(wrongMasks == 0);
}

TEST_CASE("the general blit paints constants, tiles and planes through any mask") {
    std::mt19937 dice(5);
    int wrong[3] = {};
    for (int round = 0; round < 2 * kRounds; ++round) {
        // Kind 0 is a constant, 1 a tile, 2 a source plane; the twelve pairs with the depths
        // repeat every twelve rounds.
        const int bits = round % 4 + 1, kind = round / 4 % 3;
        const bool align = roll(dice, 0, 1), masked = roll(dice, 0, 3);
        const auto x = static_cast<uint32_t>(roll(dice, 0, 70));
        const uint32_t areaX = align ? x / 32 * 32 : x;
        const auto maskX = static_cast<uint32_t>(masked ? roll(dice, 0, 40) : 0);
        // Adding x - areaX keeps at least one column at or after x, where a source plane begins.
        const auto width = static_cast<int32_t>(x - areaX + roll(dice, 1, 500));
        TestPlane mask = randomMask(dice, maskX + width, 3);
        TestPlane dest = TestPlane::random(dice, bits, areaX + width, 4);
        const auto sx = static_cast<uint32_t>(roll(dice, 0, 50));
        const auto sy = static_cast<uint32_t>(roll(dice, 0, 2));
        const int64_t tw = roll(dice, 1, 50);
        int64_t working = tw;
        // Repeats the pattern until it exceeds half a word: at 3 bits the limit is 32 / 3 / 2 = 5
        // pixels, so tw = 2 grows to 6.
        while (working <= 32 / bits / 2)
            working += tw;
        TestTile tile(dice, bits, tw, 2, working);
        TestPlane plane = TestPlane::random(dice, bits, sx + areaX + width - x, sy + 3);
        const uint64_t pixel = plane.get(0, 0);
        uint32_t word = 0;  // full of that pixel
        // Lays the pixel end to end from the top bit. At 3 bits, ten pixels take 30 bits and the
        // last two hold the start of another.
        for (int bit = 0; bit < 32; ++bit)
            word = word << 1 | (pixel >> (bits - 1 - bit % bits) & 1);

        TestPlane expected = dest;
        for (int32_t r = 0; r < 3; ++r) {
            for (int32_t k = 0; k < width; ++k) {
                const int64_t column = areaX + k;
                if (masked && !mask.get(maskX + k, r))
                    continue;
                if (kind == 0)
                    expected.set(column, 1 + r, pixel);
                if (kind == 1)
                    expected.set(column, 1 + r, tile.get(sx + k, sy + r));
                // A tile counts from the area's first column, a plane from x. With align and x =
                // 40 the area begins at 32, so k = 0 to 7 is skipped and k = 8 reads plane column
                // sx.
                if (kind == 2 && column >= x) {
                    expected.set(column, 1 + r, plane.get(sx + column - x, sy + r));
                }
            }
        }
        pntSurface_t selected = mask.surface();
        // The mask plane is maskX columns wider than the area, and the blit takes the area's width
        // from here, even when the data is null.
        selected.width = width;
        if (!masked)
            selected.data = nullptr, selected.stride = -1;
        pntSurface_t source = kind == 1 ? tile.words.surface() : plane.surface();
        if (kind == 0)
            source.data = nullptr, source.stride = word;
        pntPackedBltMasked(dest.surface(), selected, source, sx, sy, kind == 1,
                           static_cast<uint32_t>(tw), 2, align, x, 1, maskX);
        wrong[kind] += dest.bytes != expected.bytes;
    }
    CHECK(wrong[0] == 0);
    CHECK(wrong[1] == 0);
    CHECK(wrong[2] == 0);
}
