#pragma once

#include <cstdint>
#include <utility>

#include "fonts/core/request.h"

struct FzenContext;
struct FzenFont;

// The own formats fit glyphs to the pixels of an axis with integers: a pixel is mantissa / 2^shift
// design units.
struct FzenAxisScale {
    std::int32_t mantissa;  // 16384..32767
    std::int32_t shift;
    std::int32_t offset;  // by which the request thickens stems, in the units of the mantissa

    std::int32_t half() const { return mantissa >> 1; }
    std::int32_t pixel() const { return mantissa >> shift; }
};

// The own formats' usual design space: 2000 / 8 points at 2540 units an inch of 72.3 points.
constexpr std::uint16_t fzenOwnUnitsPerEm = 8782;

constexpr double fzenDesignEm(double designUnit, double resolution) {
    return designUnit / 8 * 0.01383 * resolution;
}

// An advance of that space in one of 2048 units an em.
constexpr std::uint16_t fzenRescaledUnitsPerEm = 2048;
constexpr std::int32_t fzenRescaled(std::int32_t advance) {
    return (advance * 3335 + 7181) / 14362;
}

// Outlines of the own formats have this many bits more than their grid.
constexpr std::int32_t fzenExtraBits = 3;

// Makes the matrix with the rows (a, b) and (c, d) first apply an orientation, 0..7, by which (x,
// y) becomes (x, y), (-y, x), (-x, y), (-y, -x), (x, -y), (y, x), (-x, -y) or (y, -x).
template <class Number>
constexpr void fzenOrient(unsigned orientation, Number& a, Number& b, Number& c, Number& d) {
    constexpr int firstSigns[8] = {1, 1, -1, -1, 1, 1, -1, -1};
    constexpr int secondSigns[8] = {1, -1, 1, -1, -1, 1, -1, 1};
    if (orientation & 1) {
        std::swap(a, c);
        std::swap(b, d);
    }
    a *= firstSigns[orientation & 7];
    b *= firstSigns[orientation & 7];
    c *= secondSigns[orientation & 7];
    d *= secondSigns[orientation & 7];
}

// Everything that follows from a request's size and matrix; valid from a font's setTransform on.
struct FzenSize {
    // Device matrix in pixels an em (a design unit of the own formats): x' = a x + c y,
    // y' = b x + d y.
    double a, b, c, d;

    std::int16_t pixelsPerEm;   // length of (a, b), rounded
    std::int16_t pixelsPerEmX;  // a, rounded
    std::int16_t pixelsPerEmY;  // d, rounded
    // 1 upright; 2, 3, 4 the quarter turns; negative when mirrored; 0 any other matrix.
    std::int16_t rotation;
    bool mirrored;

    bool dropout;    // thin parts leave ink even between pixel centres
    bool edgeLists;  // fill by the non-zero rule; else even-odd
    // Outlines only: the matrix was divided by 2^scaleDown, which the character's exponent undoes.
    std::int16_t scaleDown;

    // Device units: 2^shift a pixel. 6 for TrueType, 4 for PostScript.
    std::int32_t shift;
    double em;  // what an em is to the matrix: 1, or the design units of an own format

    // The own formats.
    FzenAxisScale x, y;
    std::int32_t gridShift;  // their points lie on a grid of 2^gridShift a pixel, 0..4
    // Directory fonts. 1: curves are straight; 2: they bend at their middle; 3: they are round.
    std::uint8_t quality;
};

// Sets up the size for the request and the font that draws; does nothing when neither changed.
std::uint16_t fzenSizeSetup(FzenContext& context, const FzenFontRequest& request, FzenFont& font);

// Gives the font its device matrix again: a PostScript font calls this when its fontMatrix
// changed between two glyphs.
std::uint16_t fzenPsTransformSet(FzenContext& context, FzenFont& font);
std::uint16_t fzenTtTransformSet(FzenContext& context, FzenFont& font);
