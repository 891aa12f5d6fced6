/*
 * Compares the stretching blits with a slow reference that works out each pixel on its own, over
 * random depths, rectangles, clips, directions and operations. The reference reads pixels through
 * TestPlane as integers whose first byte in memory is the highest, converts them, combines them
 * and stores them in a copy of the destination, which must then match the blit's result byte for
 * byte. The remaining cases fix what random input would rarely reach: very large coordinates, a
 * mirrored rectangle as its own clip, unsupported depths and the named kernels.
 */
#include "bitmap/kernels/stretch_blit.h"

#include <doctest/doctest.h>

#include <algorithm>

#include "bitmap/kernels/stretch_blit_kernels.h"
#include "bitmap/kernels/test_plane.h"

namespace {

struct Pair {
    int source;
    int dest;
    bool palette;
};

// The same pairs as the conversion table of the blit; one added there is compared with the
// reference only once it is listed here too.
const Pair kPairs[] = {
    {1, 1, false},   {2, 2, false},   {4, 4, false},   {8, 8, false},   {16, 16, false},
    {24, 24, false}, {32, 32, false}, {48, 48, false}, {16, 24, false}, {32, 24, false},
    {1, 8, true},    {1, 16, true},   {1, 24, true},   {1, 32, true},   {1, 48, true},
    {4, 8, true},    {4, 16, true},   {4, 24, true},   {4, 32, true},   {4, 48, true},
    {8, 8, true},    {8, 16, true},   {8, 24, true},   {8, 32, true},   {8, 48, true},
};

// The 5-bit fields are counted from a word stored low byte first, while pixel values here carry
// the first byte on top, so the bytes change places before the fields are taken.
uint64_t swapped16(uint64_t value) {
    return (value & 255) << 8 | value >> 8;
}

// A source pixel as a destination pixel.
uint64_t converted(const Pair& pair, uint64_t value, const std::vector<uint8_t>& palette) {
    if (pair.palette) {
        uint64_t pixel = 0;
        // Entries are 4 bytes apart, or 8 for 48-bit pixels; bytes of an entry beyond the pixel's
        // size are skipped.
        const uint8_t* entry = palette.data() + value * (pair.dest == 48 ? 8 : 4);
        for (int i = 0; i < pair.dest / 8; ++i)
            pixel = pixel << 8 | entry[i];
        return pixel;
    }
    if (pair.source == pair.dest)
        return value;
    if (pair.source == 32)
        return value >> 8;
    // What remains is 16 to 24 bits. The lowest field becomes the first byte, widened and cut: 16
    // * 255 / 31 = 131.6 gives 131.
    const uint64_t fields = swapped16(value);
    uint64_t pixel = 0;
    for (int i = 0; i < 3; ++i)
        pixel = pixel << 8 | (fields >> 5 * i & 31) * 255 / 31;
    return pixel;
}

uint64_t combined(uint32_t code, uint64_t dest, uint64_t source) {
    switch (code) {
        case 0x22:
            return dest & ~source;
        case 0x33:
            return ~source;
        case 0x66:
            return dest ^ source;
        case 0x88:
            return dest & source;
        case 0xEE:
            return dest | source;
    }
    // Reached by 0xCC and by unknown codes. 0x122 is among the codes tested because its low byte
    // is that of dest AND NOT source, yet it has to copy.
    return source;
}

}  // namespace

TEST_CASE("every blit of the grid equals the pixel by pixel form") {
    std::mt19937 dice(1);
    const uint32_t codes[] = {0x22, 0x33, 0x66, 0x88, 0xCC, 0xEE, 0x122};
    int wrong = 0;
    for (int round = 0; round < 6000; ++round) {
        const Pair pair = kPairs[round % std::size(kPairs)];
        // 97 shares no factor with the 25 pairs, so the 62 wide rounds visit every pair.
        const bool wide = round % 97 == 0;  // wider than the strips that the kernels work in
        TestPlane source =
            TestPlane::random(dice, pair.source, roll(dice, 1, wide ? 3000 : 90), roll(dice, 1, 9));
        TestPlane dest =
            TestPlane::random(dice, pair.dest, roll(dice, 1, wide ? 3000 : 90), roll(dice, 1, 12));
        std::vector<uint8_t> palette(256 * 8);
        for (uint8_t& byte : palette)
            byte = static_cast<uint8_t>(dice());

        pntSurface_t from = source.surface();
        from.palette = pair.palette ? palette.data() : nullptr;
        // The corner is drawn first and the size from what is left, which keeps the area inside
        // the source as the blit requires.
        from.x = static_cast<int32_t>(roll(dice, 0, source.width - 1));
        from.y = static_cast<int32_t>(roll(dice, 0, source.height - 1));
        from.width = static_cast<int32_t>(roll(dice, 1, source.width - from.x));
        from.height = static_cast<int32_t>(roll(dice, 1, source.height - from.y));
        pntSurface_t to = dest.surface();
        to.x = static_cast<int32_t>(roll(dice, -20, 20));
        to.y = static_cast<int32_t>(roll(dice, -20, 20));

        // The rectangle may lie partly outside the plane; the clip keeps to it.
        const auto x0 = static_cast<int32_t>(to.x + roll(dice, -5, dest.width - 1));
        const auto y0 = static_cast<int32_t>(to.y + roll(dice, -5, dest.height - 1));
        // Half the rounds keep the source's width, since equal widths without mirroring or a
        // change of depth take a path of their own that uses the source row directly.
        const bool sameWidth = roll(dice, 0, 1);
        const auto w = static_cast<int32_t>(sameWidth ? from.width : roll(dice, 0, dest.width + 9));
        const auto h = static_cast<int32_t>(roll(dice, 0, dest.height + 9));
        // The clip never leaves the plane, so the blit may write wherever rectangle and clip
        // overlap. Its sides are ordered even when the rectangle is later passed mirrored.
        const pntRect_t clip{std::max(x0, to.x) + static_cast<int32_t>(roll(dice, 0, 3)),
                             std::max(y0, to.y),
                             to.x + static_cast<int32_t>(dest.width - roll(dice, 0, 3)),
                             to.y + static_cast<int32_t>(dest.height)};
        const bool mirrored = w && roll(dice, 0, 1), upsideDown = h && roll(dice, 0, 1);
        pntRect_t rect{x0, y0, x0 + w, y0 + h};
        const uint32_t code = codes[roll(dice, 0, std::size(codes) - 1)];

        TestPlane expected = dest;
        // An empty rectangle or clip leaves nothing to loop over, so w and h are never 0 where
        // they divide.
        const int32_t left = std::max(x0, clip.x0), right = std::min(x0 + w, clip.x1);
        for (int32_t y = std::max(y0, clip.y0); y < std::min(y0 + h, clip.y1); ++y) {
            for (int32_t x = left; x < right; ++x) {
                // The two directions differ: columns are reversed within the clipped span, rows
                // about the whole rectangle. With x0 = 0 and columns 2 to 5 visible, x = 2 shows
                // column 5, however wide the rectangle is.
                const int32_t column = mirrored ? left + right - 1 - x - x0 : x - x0;
                const int32_t row = upsideDown ? y0 + h - 1 - y : y - y0;
                const uint64_t pixel = converted(
                    pair,
                    source.get(from.x + column * from.width / w, from.y + row * from.height / h),
                    palette);
                expected.set(x - to.x, y - to.y,
                             combined(code, dest.get(x - to.x, y - to.y), pixel));
            }
        }
        if (mirrored)
            std::swap(rect.x0, rect.x1);
        if (upsideDown)
            std::swap(rect.y0, rect.y1);
        // The reference has already read with the positive height; the sign must make no
        // difference to the blit, and so it is flipped only now.
        if (roll(dice, 0, 1))
            from.height = -from.height;
        pntRopStretchBlt(to, from, rect, clip, code);
        // Comparing all bytes also catches writes outside the clip.
        wrong += dest.bytes != expected.bytes;
    }
    CHECK(wrong == 0);
}

TEST_CASE("positions whose products pass 32 bits reach the right source pixels") {
    std::mt19937 dice(2);
    for (const bool mirrored : {false, true}) {
        TestPlane source = TestPlane::random(dice, 8, 60000, 1);
        TestPlane dest(8, 1000, 1);
        pntSurface_t to = dest.surface();
        to.x = 99000;
        // Column 99000 times 60000 is 5.94e9, beyond 32 bits. Only the last 1000 columns exist in
        // the plane, which is why to.x is 99000.
        const pntRect_t rect{mirrored ? 100000 : 0, 0, mirrored ? 0 : 100000, 1};
        pntRopStretchBlt(to, source.surface(), rect, {99000, 0, 100000, 1}, 0xCC);
        int wrong = 0;
        for (int64_t x = 0; x < 1000; ++x) {
            // Reversal stays within the clip, so the mirrored run shows columns 99999 down to
            // 99000, not 999 down to 0.
            const int64_t column = mirrored ? 99999 - x : 99000 + x;
            wrong += dest.get(x, 0) != source.get(column * 60000 / 100000, 0);
        }
        CHECK(wrong == 0);
    }
}

TEST_CASE("a rectangle given as its own clip is mirrored whole") {
    TestPlane source(8, 3, 1), dest(8, 7, 1);
    for (int x = 0; x < 3; ++x)
        source.set(x, 0, x + 1);
    // Taken as a real clip, these swapped sides would enclose nothing; being equal to the
    // rectangle, they mean no clipping. Columns 0 to 6 times 3 / 7 show 1 1 1 2 2 3 3, then
    // reversed. The eighth byte lies behind the row.
    const pntRect_t rect{7, 1, 0, 0};
    pntRopStretchBlt(dest.surface(), source.surface(), rect, rect, 0xCC);
    CHECK(dest.bytes == std::vector<uint8_t>{3, 3, 2, 2, 1, 1, 1, 0});
}

TEST_CASE("pairs of depths outside the grid write nothing") {
    const Pair pairs[] = {{24, 8, false}, {48, 24, false}, {16, 8, false}, {32, 48, false},
                          {2, 24, true},  {4, 4, true},    {1, 12, true},  {12, 12, false}};
    std::mt19937 dice(3);
    for (const Pair& pair : pairs) {
        TestPlane source = TestPlane::random(dice, pair.source, 8, 8);
        TestPlane dest = TestPlane::random(dice, pair.dest, 8, 8);
        const TestPlane before = dest;
        pntSurface_t from = source.surface();
        // Any pointer that is not null marks the source as indexed; with no conversion for the
        // pair, the entries are never read.
        if (pair.palette)
            from.palette = source.bytes.data();
        pntRopStretchBlt(dest.surface(), from, {0, 0, 8, 8}, {0, 0, 8, 8}, 0x88);
        CHECK(dest.bytes == before.bytes);
    }
}

TEST_CASE("kernels do what their names say") {
    const uint8_t entries[] = {0, 0, 0, 0, 0x10, 0x20, 0x30, 0x40};
    const pntRect_t rect{0, 0, 2, 1};
    TestPlane indices(8, 2, 1);
    indices.set(1, 0, 1);
    pntSurface_t from = indices.surface();
    from.palette = entries;
    TestPlane dest(24, 2, 1);
    pntRopNotPal8To24(dest.surface(), from, rect, rect, false);
    CHECK(dest.get(0, 0) == 0xFFFFFF);
    CHECK(dest.get(1, 0) == 0xEFDFCF);
    // This call works on the result of the one before. Mirrored, the source is 0x102030 then 0,
    // and 0xFFFFFF ^ 0x102030 is 0xEFDFCF, while the second pixel is combined with 0 and stays.
    // The rectangle keeps its order because the kernel itself carries the direction.
    pntStretchRopPal8To24Mirror(dest.surface(), from, rect, rect, 0x66, false);
    CHECK(dest.get(0, 0) == 0xEFDFCF);
    CHECK(dest.get(1, 0) == 0xEFDFCF);
}
