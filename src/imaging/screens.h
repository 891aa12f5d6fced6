#pragma once

#include <cstdint>
#include <vector>

#include "device/imo.h"
#include "foundation/memory.h"

// One channel's screen. Each of its pixels has the same number of thresholds, and the level that a
// value gets there is the number of those that it reaches.
struct ImxHalftoneScreen {
    // The thresholds of so many pixels can be read from any column below `period` on.
    static constexpr uint32_t kGroup = 16;

    uint32_t bits = 0;  // of a level
    uint32_t height = 0;
    uint32_t repeatWidth = 0;  // of the tile of a colour: a multiple of the screen's width
    uint32_t period = 0;       // another multiple of it, kGroup at least
    uint32_t thresholdsPerPixel = 0;
    // For each row one line with the first threshold of every pixel, one with the second, and so
    // on.
    std::vector<uint8_t, cmnAllocator<uint8_t>> thresholds;

    size_t lineLength() const { return period + kGroup; }
    const uint8_t* row(uint32_t y) const {
        return thresholds.data() + size_t{y} * thresholdsPerPixel * lineLength();
    }
};

// Only loading changes it.
struct ImxHalftone : cmnHeapObject {
    ImxOutputConfig config{};
    // One a channel; none unless the last load succeeded.
    std::vector<ImxHalftoneScreen, cmnAllocator<ImxHalftoneScreen>> screens;
};
