/*
 * Combines rows of runs with a packed 1-bit plane without expanding them to pixels. The code is
 * reduced to one effect for runs of zeros and one for runs of ones; each row then walks its flips
 * from the source's left edge and fills or leaves whole stretches of the destination.
 */
#include "bitmap/kernels/run_blit.h"

#include <algorithm>
#include <iterator>

#include "bitmap/kernels/packed_bits.h"

// What a raster operation does to a run of source pixels of one value.
namespace {

enum class Effect { Keep, Clear, Set };

struct Effects {
    uint32_t code;
    Effect zeros;
    Effect ones;
};

constexpr Effects kEffects[] = {
    {0xCC, Effect::Clear, Effect::Set},
    {0xEE, Effect::Keep, Effect::Set},
    {0x88, Effect::Clear, Effect::Keep},
    {0x22, Effect::Keep, Effect::Clear},
};

}  // namespace

void pntRopBltRle1(const pntSurface_t& dest, const pntRunPlane_t& source, const pntRect_t& rect,
                   const pntRect_t& clip, uint32_t code) {
    const auto* effects = std::find_if(std::begin(kEffects), std::end(kEffects),
                                       [code](const Effects& each) { return each.code == code; });
    if (effects == std::end(kEffects))
        return;
    const int64_t x0 = std::max(rect.x0, clip.x0);
    const int64_t y0 = std::max(rect.y0, clip.y0);
    if (x0 >= std::min(rect.x1, clip.x1) || y0 >= std::min(rect.y1, clip.y1))
        return;

    const int64_t end = int64_t{source.x} + source.width;
    for (int64_t j = 0; j < source.height; ++j) {
        uint8_t* row = static_cast<uint8_t*>(dest.data) + (y0 + j) * dest.stride;
        const int64_t line = source.y + j;
        // Entries of `rows` are ends, so a row starts where the one before it ends.
        const uint16_t* run = source.runs + (line ? source.rows[line - 1] : 0);
        const uint16_t* const runEnd = source.runs + source.rows[line];
        bool value = false;
        // An entry equal to source.x is left for the loop below, where it makes an empty run and
        // flips the value.
        for (; run < runEnd && *run < source.x; ++run)
            value = !value;
        // With flips 0, 5, 9, source.x = 3 and end = 12, the runs are ones 3 to 5, zeros 5 to 9,
        // ones 9 to 12.
        for (int64_t from = source.x; from < end; value = !value) {
            // A list may end before the span does: its last value then holds to the end.
            const int64_t to = run < runEnd ? std::min<int64_t>(*run++, end) : end;
            // A flip lower than the one before ends the row; `from` would otherwise move
            // backwards.
            if (to < from)
                break;
            const Effect effect = value ? effects->ones : effects->zeros;
            if (effect != Effect::Keep) {
                fillBits(row, x0 + from - source.x, x0 + to - source.x, effect == Effect::Set);
            }
            from = to;
        }
    }
}
