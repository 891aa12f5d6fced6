/*
 * Builds random run lists together with the bitmap they describe, combines a random rectangle of
 * them with a random plane, and compares the result with the same operation done bit by bit. The
 * whole destination is compared, so that bits changed outside the rectangle count as errors too.
 */
#include "bitmap/kernels/run_blit.h"

#include <doctest/doctest.h>

#include "bitmap/kernels/test_plane.h"

TEST_CASE("runs are combined like the pixels that they stand for") {
    std::mt19937 dice(1);
    int wrong = 0;
    for (int round = 0; round < 3000; ++round) {
        // Rows end with an entry equal to the width, or with the run that reaches it, or with
        // nothing: the next row's entries must not be taken for theirs.
        TestPlane mask(1, roll(dice, 1, 200), roll(dice, 1, 4));
        std::vector<uint16_t> runs;
        std::vector<uint32_t> rows;
        for (int64_t y = 0; y < mask.height; ++y) {
            bool value = false;
            for (int64_t x = 0; x < mask.width; ++x) {
                // Runs last about 16 pixels on average; a flip at x = 0 stores the entry 0 of a
                // row that begins with ones.
                if (roll(dice, 0, 15) == 0) {
                    value = !value;
                    runs.push_back(static_cast<uint16_t>(x));
                }
                mask.set(x, y, value);
            }
            if (roll(dice, 0, 1))
                runs.push_back(static_cast<uint16_t>(mask.width));
            rows.push_back(static_cast<uint32_t>(runs.size()));
        }
        // Asks for spare capacity to be dropped, so that a read beyond the last row's entries
        // leaves the allocation.
        runs.shrink_to_fit();

        // Large enough for the widest placement: 60 + 200 columns and 2 + 4 rows.
        TestPlane dest = TestPlane::random(dice, 1, 260, 6);
        TestPlane expected = dest;
        pntRunPlane_t from{runs.data(), rows.data(), 0, 0, 0, 0};
        from.x = static_cast<int32_t>(roll(dice, 0, mask.width - 1));
        from.y = static_cast<int32_t>(roll(dice, 0, mask.height - 1));
        from.width = static_cast<int32_t>(roll(dice, 1, mask.width - from.x));
        // May be 0, which makes `rect` empty and the call do nothing.
        from.height = static_cast<int32_t>(roll(dice, 0, mask.height - from.y));
        const auto x0 = static_cast<int32_t>(roll(dice, 0, 60));
        const auto y0 = static_cast<int32_t>(roll(dice, 0, 2));
        // 0x66 is not among the supported codes and must leave the plane unchanged.
        const uint32_t code = std::vector<uint32_t>{0xCC, 0xEE, 0x88, 0x22, 0x66}[round % 5];
        for (int32_t y = 0; y < from.height; ++y) {
            for (int32_t x = 0; x < from.width; ++x) {
                const uint64_t old = dest.get(x0 + x, y0 + y);
                const uint64_t value = mask.get(from.x + x, from.y + y);
                const uint64_t result = code == 0xCC   ? value
                                        : code == 0xEE ? old | value
                                        : code == 0x88 ? old & value
                                        : code == 0x22 ? old & ~value
                                                       : old;
                expected.set(x0 + x, y0 + y, result);
            }
        }
        const pntRect_t rect{x0, y0, x0 + from.width, y0 + from.height};
        pntRopBltRle1(dest.surface(), from, rect, rect, code);
        wrong += dest.bytes != expected.bytes;
    }
    CHECK(wrong == 0);
}
