#pragma once

#include <cstdint>

#include "fonts/core/outline_sink.h"

struct FzenChar;
struct FzenFont;
struct FzenGlyph;

// One font format. Each technology defines one table (fonts/truetype/technology.h,
// fonts/postscript/technology.h, fonts/own/directory_format.h, fonts/own/collection.h); the owner
// of a context lists those that it wants with fzenTechnologyAdd. All operations answer with an
// error number unless said otherwise.
struct FzenTechTable {
    std::uint16_t technology;  // fzenOwnFormat, fzenPostScript, fzenTrueType or fzenCollection

    // The technology's own record in the context, made when the engine is entered and freed when
    // it is left, after the last font. May be null.
    std::uint16_t (*enter)(FzenContext& context);
    void (*leave)(FzenContext& context);

    // Reads the font at font.fontData, allocates the technology's part of the font object and
    // fills the common fields that FzenFont lists. A failed open frees what it allocated.
    // 403 asks for one more attempt.
    std::uint16_t (*open)(FzenContext& context, FzenFont& font);
    // Frees everything that the technology allocated for the font. The font's data may be gone.
    void (*close)(FzenContext& context, FzenFont& font);
    // Called when size or transform changed, perhaps back to what they were a glyph ago: programs
    // that depend on the size had better wait for makeGlyph.
    // TrueType: 16.16, pixels an em; x' = m00 x + m10 y, y' = m01 x + m11 y.
    // PostScript: 21.11, sixteenths of a pixel a font unit; x' = m00 x + m01 y, y' = m10 x + m11 y.
    // Collections: as TrueType, without the scales of the axes. Directory fonts read context.size.
    std::uint16_t (*setTransform)(FzenContext& context, FzenFont& font, std::int32_t m00,
                                  std::int32_t m01, std::int32_t m10, std::int32_t m11);
    // Makes a character current and stores its font.glyphIndex. Anything but 0 starts the search
    // in fallback fonts. Comes before setTransform when both are due.
    std::uint16_t (*selectChar)(FzenContext& context, FzenFont& font, std::uint32_t code);
    // Prepares the current glyph: its box and metrics, and the outline for glyphOutline. Nothing of
    // it may depend on the glyphs before.
    std::uint16_t (*makeGlyph)(FzenContext& context, FzenFont& font, FzenGlyph& glyph);
    // Sends the prepared outline to the sink, each point moved by the offset. May be called more
    // than once for one makeGlyph.
    std::uint16_t (*glyphOutline)(FzenContext& context, FzenFont& font, const FzenOutlineSink& sink,
                                  std::int32_t xOffset, std::int32_t yOffset);
    // Advance of the current glyph in design units; 0 on failure.
    std::uint16_t (*glyphWidth)(FzenContext& context, FzenFont& font);

    // Optional: false when the open font is not the one that the request names although data,
    // number and face agree (fonts of one set, design values).
    bool (*nameMatch)(FzenContext& context, const FzenFont& font);

    // Optional: an open font is selected again, perhaps with another character map asked for.
    std::uint16_t (*reselect)(FzenContext& context, FzenFont& font);

    // Optional: embedded bitmaps. strikeFind looks for the current glyph at the current size and
    // fills the header's bitmap fields and metrics: 0 found, 607 found but empty, 64 none.
    // strikeDraw then writes the image into the zeroed rows that follow the header; when it fails
    // the outline is drawn.
    std::uint16_t (*strikeFind)(FzenContext& context, FzenFont& font, FzenChar& header);
    std::uint16_t (*strikeDraw)(FzenContext& context, FzenFont& font, FzenChar& character);

    // Optional: the code has no glyph, but may be a space of which the font knows the width. 607
    // with the glyph's metrics filled; 0 when the code means nothing at all; else 69.
    std::uint16_t (*spaceMake)(FzenContext& context, FzenFont& font, std::uint32_t code) = nullptr;
};
