/*
 * Sizes a palette to a count that an index can span, and fills one with an even gray ramp.
 */
#include "bitmap/palette.h"

#include <algorithm>
#include <memory>

#include "foundation/failure.h"

static uint32_t roundedCount(uint32_t count) {
    for (const uint32_t size : {2u, 4u, 16u, 256u}) {
        if (count <= size)
            return size;
    }
    return count;
}

// The larger demand wins: 5 colours with 2-bit indexes give 16 entries, as do 3 colours with 4-bit
// ones.
cmnColorPalette::cmnColorPalette(uint32_t count, uint32_t indexBits)
    : count_(std::max(roundedCount(count), 1u << std::min(indexBits, 16u))),
      entries_(cmnAllocArray<pntColor_t>(count_)) {
    if (!entries_) {
        cmnErrorLog::Add(cmnAboutMemory, cmnNoMemory, cmnRecord, "cmnColorPalette::cmnColorPalette",
                         "Could not allocate palette; cnt: %u", count_);
        throw std::bad_alloc();
    }
    std::uninitialized_value_construct(begin(), end());
    for (pntColor_t& color : *this)
        color.alpha = 0;
}

void pntPalette::makeGrayRamp(bool whiteFirst) {
    // count() is at least 2, so the division below never meets a zero; with 16 entries, i = 5
    // gives 5 * 17 = 85.
    const uint32_t last = count() - 1;
    for (uint32_t i = 0; i <= last; ++i) {
        pntColor_t& color = (*this)[whiteFirst ? last - i : i];
        color = {};
        color.samples[0] = static_cast<uint8_t>(i * (255.0 / last));
        color.channels = 1;
        color.flags = pntColor8Bit;
    }
}
