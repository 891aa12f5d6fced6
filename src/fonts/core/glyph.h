#pragma once

#include <cstdint>

#include "fonts/core/char_record.h"

constexpr unsigned fzenMostParts = 10;

// What a technology's makeGlyph says about the current glyph. Zeroed before selectChar.
struct FzenGlyph {
    // 0 = the glyph has no image (a blank); its metrics are valid all the same.
    std::uint32_t contours;
    // All points of the outline, control points included, before any offset. Device units.
    FzenBox box;
    // The glyph's origin in the outline's own coordinates, device units. 0, 0 unless the outline
    // is not drawn relative to its origin.
    std::int32_t originX, originY;

    // The glyph is made of strokes. With a pen, 1 to 4 pixels, its contours are their open centre
    // lines, and its box, of whole pixels, has room for the pen; only bitmaps are made so. Without
    // one they are the strokes' outlines, which overlap and all run the same way round.
    bool isStroked;
    std::uint8_t pen;

    // A compound character whose parts are filled one by one: how many contours there are up to the
    // end of each part. Fewer than 2 parts: the glyph is filled as a whole.
    std::uint8_t partCount;
    std::uint16_t partEnds[fzenMostParts];
    // Set by selectChar: the character is the glyph turned or mirrored, 0..7 (fzenOrient).
    std::uint8_t symmetry;

    std::uint16_t escapement;                // advance in design units
    std::uint16_t unitsPerEmX, unitsPerEmY;  // design units an em
    std::uint16_t metricsA;                  // whole-pixel advance in 1/16 pixel, else 0
    std::int32_t metricsB, metricsC;         // x and y advance, 16.16 pixels

    // Vertical text (fzenFlagVertical), design units.
    bool quarterTurn;             // set by selectChar: the character is turned a quarter turn
    std::int16_t verticalOrigin;  // of the font
    std::uint16_t advanceHeight;  // of the character
    std::int16_t topSideBearing;
};
