#pragma once

#include <cstdint>

#include "fonts/core/request.h"

struct FzenContext;
struct FzenFont;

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
    std::int16_t axisAligned;  // with rotation 0: 1 when b = 0, 2 when a = 0
    bool mirrored;

    bool dropout;    // thin parts leave ink even between pixel centres
    bool edgeLists;  // fill by the non-zero rule; else even-odd
    // Outlines only: the matrix was divided by 2^scaleDown, which the character's exponent undoes.
    std::int16_t scaleDown;

    // Device units: 2^shift a pixel. 6 for TrueType, 4 for PostScript.
    std::int32_t shift;
};

// Sets up the size for the request and the font that draws; does nothing when neither changed.
std::uint16_t fzenSizeSetup(FzenContext& context, const FzenFontRequest& request, FzenFont& font);

// Gives the font its device matrix again: a PostScript font calls this when its fontMatrix
// changed between two glyphs.
std::uint16_t fzenPsTransformSet(FzenContext& context, FzenFont& font);
std::uint16_t fzenTtTransformSet(FzenContext& context, FzenFont& font);
