#pragma once

#include <cstdint>

#include "fonts/core/sizing.h"
#include "fonts/own/directory_glyph.h"

// What the hints of all glyphs of a directory font refer to; design units. Fonts do not store it:
// they are opened with these values.
struct FzenOwnHints {
    static constexpr std::int16_t noStem = 32767;

    struct Stems {
        std::int16_t usual = noStem;
        std::int16_t listed[8] = {};  // a hint group may choose one of these
        std::uint8_t count = 0;
    };
    struct Zone {
        std::int16_t lower, upper;
    };

    Stems xStems, yStems;
    // Stems near the standard one become like it where a pixel is at least this large; 0: nowhere.
    std::int16_t snapThreshold = 0;

    Zone zones[8] = {{0, fzenOwnUnitsPerEm}};
    std::uint8_t zoneCount = 1;
    std::int16_t verticalReference = 5380;  // the height that zones are counted from
    std::int16_t baseline = 0;              // moves all zones

    // 1.15. A slanted stem follows its ends when they move up or down. With `fittedSlant` the stem
    // gets that slant in place of `slant`.
    std::int16_t slant = 0, fittedSlant = 0;
    // Points that lie nearly level with their root move further; 0: they do not.
    std::int16_t levelStep = 0;

    std::uint8_t symmetry = 0;  // as FzenGlyph has it
};

// Fits the glyph's points to the pixels and maps them to the device's grid, with the glyph's origin
// at `origin`. Throws FzenFailure.
void fzenFmt0000GlyphFit(const FzenSize& size, const FzenOwnHints& hints, FzenPoint origin,
                         FzenOwnGlyph& glyph);
