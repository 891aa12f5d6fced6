#pragma once

#include <cstdint>

#include "fonts/truetype/charmap.h"
#include "fonts/truetype/interpreter.h"
#include "fonts/truetype/scaling.h"
#include "fonts/truetype/segments.h"
#include "fonts/truetype/tables.h"

// By the glyph data format in 'head'.
enum class FzenTtClass : std::uint8_t {
    ordinary,
    strokes,  // the first point of each glyph says whether it is made of strokes
    compact,  // 'nstk' does; locations, metrics and composites are rows of bits
};

// The technology's part of a font object. All of it, with the work areas behind it, is one block.
struct FzenTtFont {
    FzenTtTables tables;
    FzenTtSegments segments;  // of a font given as a header
    std::uint16_t glyphCount;
    std::uint16_t unitsPerEm;
    std::uint16_t horizontalCount;  // glyphs with an advance of their own
    std::int16_t descender;
    bool longLocations;  // 'loca' has 32-bit offsets
    bool wholePixels;    // sizes are rounded to whole pixels an em

    FzenTtClass formatClass;
    bool isDrawable;  // each class of stroke fonts has a second format, which is not
    std::uint8_t locationBits, componentCountBits;  // of compact data
    std::uint32_t code;                             // of the current character

    FzenTtCharmap charmap;

    FzenTtSize size;
    FzenTtPrograms programs;
    FzenTtGlobals globals;
    FzenTtZone zones[2];  // twilight points; the current glyph
    std::uint32_t pointRoom, contourRoom;
    std::uint8_t* contourTurned;  // of the current glyph: 1 = runs the other way round

    bool isStrokeFont() const { return formatClass != FzenTtClass::ordinary; }
    bool isCompact() const { return formatClass == FzenTtClass::compact; }
};
