#pragma once

#include <algorithm>
#include <cstdint>

#include "fonts/core/sizing.h"
#include "fonts/own/collection_lookup.h"

// Runs a glyph's program, which places its points on the device's grid.

// How design units become units of the grid on one axis.
struct FzenCocAxisScale {
    FzenAxisScale scale;
    std::int32_t gridShift;

    std::int32_t pixel() const { return 1 << gridShift; }
    // The nearest edge of a pixel.
    std::int64_t grid(std::int64_t value) const { return (value + pixel() / 2) & -pixel(); }
    std::int64_t toGrid(std::int64_t design) const {
        return ((design << (scale.shift + gridShift)) + scale.half()) / scale.mantissa;
    }
    // The same, as a whole number of pixels.
    std::int64_t toPixels(std::int16_t design) const {
        const std::int64_t pixels =
            ((std::int64_t{design < 0 ? -design : design} << scale.shift) + scale.half()) /
            scale.mantissa;
        return (design < 0 ? -pixels : pixels) * pixel();
    }
};

// Points 0 and 1 are the origin and the advance; the contours follow; behind them may stand four
// anchors, by which an accent and its letter meet. Every point of a contour is set.
struct FzenCocPoints {
    static constexpr std::int32_t unset = 0x7FFFFFFF;
    static constexpr std::int32_t limit = 1 << 24;  // of all that are set
    static constexpr unsigned firstOfContours = 2;
    static constexpr unsigned spare = 20;  // points beyond the program's count

    std::int32_t x[255 + spare], y[255 + spare];
    std::uint8_t contourEnds[63];
    unsigned count, contourCount;

    unsigned startOf(unsigned contour) const {
        return contour ? contourEnds[contour - 1] + 1u : firstOfContours;
    }
};

// `slant` is that of the glyph's font on the device, 1.15. Gives how many bytes of the glyph's data
// the program took. Throws FzenFailure.
std::uint64_t fzenCocGlyphDecode(const FzenCocGlyph& glyph, const FzenCocAxisScale& x,
                                 const FzenCocAxisScale& y, std::int32_t slant,
                                 FzenCocPoints& points);
