#pragma once

#include <cstdint>

#include "fonts/core/outline_sink.h"
#include "fonts/raster/embolden.h"

struct FzenChar;
struct FzenContext;
struct FzenFont;
struct FzenSense;

// The glyph that a character is being made from. Lives on the stack of fzenCharMake.
struct FzenGlyphWork {
    FzenFont* font;  // the one that draws it
    FzenBoldVectors bold;
    const FzenSense* sense;    // null: all contours run the right way
    std::uint16_t escapement;  // asked for by the caller; 0 = the glyph's own
};

// Makes the character for a code of the selected request. With 0 and 607 (blank) `character` is a
// new block that the caller owns; with any other result there is none.
std::uint16_t fzenCharMake(FzenContext& context, std::uint32_t code, std::uint16_t escapement,
                           FzenChar*& character);

// Sends the prepared glyph to a sink through the filters that the request asks for.
std::uint16_t fzenOutlineRun(FzenContext& context, const FzenGlyphWork& work,
                             const FzenOutlineSink& sink, std::int32_t xOffset,
                             std::int32_t yOffset);

// Makes an outline character of the prepared glyph.
std::uint16_t fzenOutlineRecord(FzenContext& context, const FzenGlyphWork& work,
                                FzenChar*& character);

// A character without image: only its metrics.
std::uint16_t fzenBlankChar(FzenContext& context, const FzenGlyphWork& work, FzenChar*& character);
