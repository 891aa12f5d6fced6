#pragma once

#include <cstddef>
#include <cstdint>

// Bicubic pixels of images at a slant, on vectors. Results are bit for bit those of the code that
// goes sample by sample (resample.cpp).

// Some device pixels side by side.
struct pntCubicGroup {
    static constexpr int32_t kPixels = 8;
    // Each takes four pixels of the image from each of four rows. Of three channels a fifth is
    // read.
    const uint8_t* rows[kPixels][4];
    static constexpr int32_t pixelsRead(uint32_t channels) { return channels == 3 ? 5 : 4; }
    // Where it lies between the middle ones, of 2^16.
    int32_t across[kPixels];
    int32_t down[kPixels];
};

// Draws the first `count` pixels of a group.
using pntCubicDraw = void(const pntCubicGroup& group, int32_t count, uint8_t* out);

// For samples of 1 or 2 bytes that count from `zero`. Null when there is none, or when the
// processor lacks the vectors.
pntCubicDraw* pntFindCubicDraw(size_t sampleBytes, uint32_t channels, int32_t zero);
