#pragma once

#include <cstdint>

#include "fonts/core/char_record.h"
#include "fonts/postscript/hints.h"

struct FzenContext;
struct FzenFont;
struct FzenPsFont;

// How the points of a font go to device units at one size.
struct FzenPsTransform {
    // Null until a size is set.
    FzenPoint (*point)(const FzenPsTransform& transform, FzenPsHints& hints, FzenPoint p);
    std::int32_t m0, m1, m2, m3;  // 21.11; x' = m0 x + m1 y, y' = m2 x + m3 y

    // What the hints need; scale 0: no output axis depends on this axis alone.
    std::int32_t xScale, yScale;
    FzenPsWidths xSnap, ySnap;  // device units
    FzenPsZones zones;          // device units

    bool isHinted() const { return xScale || yScale; }
};

// Sets up font.postscript->transform for the matrix and the Private values in force.
std::uint16_t fzenPsSetTransform(FzenContext& context, FzenFont& font, std::int32_t m0,
                                 std::int32_t m1, std::int32_t m2, std::int32_t m3);
