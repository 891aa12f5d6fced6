#pragma once

#include <cstdint>

#include "fonts/core/char_record.h"
#include "fonts/own/collection.h"

// Finding the glyphs of a collection's fonts.

// What glyphs of one build have in common, whatever their font.
struct FzenCocProgram {
    FzenCocBytes bytes;
    FzenCocBytes signs;  // in place of those in `bytes`; without data when there are none
    std::uint8_t zoneClass, contourCount, pointCount;
    bool followsSlant;
};

// A glyph with data, or a compound of such.
struct FzenCocGlyph {
    enum Kind : std::uint8_t { simple, pair, list };
    // Where the glyph or the shapes of its curves come from.
    enum Source : std::uint8_t { ownData = 0, fromCompanion = 1, fromBase = 3 };

    Kind kind;
    const FzenCocFont* font;  // in which it was found
    std::uint16_t code;
    std::int32_t advance;
    std::int32_t baseAdvance;  // of a glyph that comes from a base, there
    bool nested;               // looked up for a derived font

    Source source;
    std::uint16_t ownAdvance;
    FzenCocProgram program;
    FzenCocBytes data;

    FzenCocGlyph* parts;  // owned
    std::uint32_t partCount;

    // As a part of a list.
    FzenPoint offset;
    std::uint8_t partFlags;  // an orientation, and 8: it is placed by its own height
    FzenCocFont* fallback;   // owned: the font that had to lend it; else null
};

// Fills a zeroed record. Throws FzenFailure, 69 when the font lacks the code; the record is to be
// freed all the same.
void fzenCocGlyphFind(FzenContext& context, const FzenCocFont& font, std::uint16_t code,
                      FzenCocGlyph& glyph);

// Frees what the record owns; its other fields stay.
void fzenCocGlyphFree(FzenContext& context, FzenCocGlyph& glyph);

// The code by which a font knows a character of the request; 0 for none.
std::uint16_t fzenCocCodeOf(const FzenContext& context, const FzenCocFont& font,
                            std::uint32_t code);
