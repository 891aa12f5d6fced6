#pragma once

#include <cstdint>
#include <string_view>

// A standard paper: its option name in print tickets (empty for papers that tickets don't name) and
// its size in tenths of a millimetre.
struct cfgPaperSize {
    std::u16string_view name;
    uint16_t width;
    uint16_t height;
};

// By paper number, which is how print systems name a paper; 0 x 0 where a number stands for none.
inline constexpr uint32_t cfgPaperCount = 120;
extern const cfgPaperSize ptStandardMediaSizes[cfgPaperCount];
