#pragma once

#include <cstdint>

#include "fonts/core/char_record.h"
#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/core/request.h"

// The font engine: turns a character code of a font in memory, at a size, transform and kind of
// output, into a one-bit bitmap or an outline.
//
// How the pieces fit. The caller owns one FzenContext (context.h), the engine's whole state, and
// selects a font and size with an FzenFontRequest (request.h). fzenCharGet looks the code up among
// the cached characters of that selection (cache.h). On a miss it finds or opens the font object
// (font.h), whose FzenTechTable (technology.h) does all that depends on the font's format: select
// the character, take the size's matrix (sizing.h), make the glyph (glyph.h) and send its outline
// to an FzenOutlineSink (outline_sink.h). The sink is the recorder of outline characters
// (character.h) or the scan converter (raster/scan.h), with emboldening filters in front when the
// request wants them. The result, an FzenChar (char_record.h), goes into the cache and to the
// caller. All memory is charged to three budgets (memory.h); fixed-point numbers follow fixed.h.
//
// What to know before changing anything:
// - Finding a glyph's contour senses selects another request while a character is being made. State
//   of one call belongs on the stack; what must be switched in the context is switched back on
//   every path.
// - A returned character lives until the next character allocation: the next fzenCharGet or
//   fzenFontSelect.
// - A bitmap has one column more than `width`, unless drop-out ink needs that one, too; scanline r,
//   counted from the bottom and from 1, is row `rows` - r in memory.
// - Sinks do not close contours: the technologies emit the closing segment.
// - Storage, twilight points and definitions of TrueType programs persist from glyph to glyph; the
//   control-value program resets control values and twilight points, not storage.
// - Fonts come out of documents: no byte of one may be trusted.

// Zeroes the context and sets the defaults. Afterwards set `rowAlignBits`, `largeCharLimit` and
// the technologies.
std::uint16_t fzenInit(FzenContext& context);

// Makes a font format available; before fzenEnter.
void fzenTechnologyAdd(FzenContext& context, const FzenTechTable& technology);

// Prepares the engine for work; on failure nothing is left allocated.
std::uint16_t fzenEnter(FzenContext& context);

// Selects font, size and kind of output for the following characters. Writes defaults into the
// request. The font's data must stay in place until fzenFontForget.
std::uint16_t fzenFontSelect(FzenContext& context, FzenFontRequest& request);

// The character for a code (a glyph index with symbol set fzenSymbolSetGlyphs). 607: blank, the
// record holds only metrics. 609: the context's `presetBlock`. Any other result but 0: no
// character. `escapement` 0 is the glyph's own; a positive one centres a bitmap in that advance.
std::uint16_t fzenCharGet(FzenContext& context, std::uint32_t code, FzenChar*& character,
                          std::uint16_t escapement);

// Frees all cached characters and fonts; the bytes given back.
std::uint32_t fzenCachePurge(FzenContext& context);

// Drops everything made from the request's `fontData`, whatever the rest of the request says.
std::uint16_t fzenFontForget(FzenContext& context, const FzenFontRequest& request);

// Leaving: these three in this order, after fzenCachePurge. The engine can be entered again.
std::uint16_t fzenScratchRelease(FzenContext& context);
void fzenFontsRelease(FzenContext& context);
void fzenFontListRelease(FzenContext& context);
