#pragma once

#include <cstdint>

#include "fonts/truetype/charmap.h"
#include "fonts/truetype/interpreter.h"
#include "fonts/truetype/scaling.h"
#include "fonts/truetype/tables.h"

// The technology's part of a font object. All of it, with the work areas behind it, is one block.
struct FzenTtFont {
    FzenTtTables tables;
    std::uint16_t glyphCount;
    std::uint16_t unitsPerEm;
    std::uint16_t horizontalCount;  // glyphs with an advance of their own
    std::int16_t descender;
    bool longLocations;  // 'loca' has 32-bit offsets
    bool wholePixels;    // sizes are rounded to whole pixels an em
    bool isStrokeFont;

    FzenTtCharmap charmap;

    FzenTtSize size;
    FzenTtPrograms programs;
    FzenWorkAccount work;
    FzenTtGlobals globals;
    FzenTtZone zones[2];  // twilight points; the current glyph
    std::uint32_t pointRoom, contourRoom;
    std::uint8_t* contourTurned;  // of the current glyph: 1 = runs the other way round
};
