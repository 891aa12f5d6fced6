#pragma once

#include <cstdint>

#include "fonts/core/request.h"
#include "fonts/core/technology.h"

struct FzenChar;
struct FzenCocOpened;
struct FzenOwnFont;
struct FzenPsFont;
struct FzenSense;
struct FzenTtFont;

// An opened font. Lives in the font list until it is forgotten, purged or evicted.
struct FzenFont {
    FzenFont* next;
    FzenFont* prev;
    const FzenTechTable* tech;
    bool inUse;  // the current font: never evicted

    // Identity.
    const std::uint8_t* fontData;  // of a collection's font: the address of its FzenCocCollection
    std::uint64_t fontDataSize;    // bytes at fontData; every read is checked against it
    std::uint32_t fontNumber;
    std::uint32_t identityKey;
    std::uint16_t faceIndex;

    std::uint16_t requestTypeBits;  // of the request that last used the font
    std::uint32_t requestFlags;
    std::uint32_t technologyCode;  // 0 a font file; 1, 2, 3 kinds of header

    // A font file with a 'CFF ' table: the TrueType font sets `hasSubFont` and where the table
    // lies; the engine then opens a PostScript font beside it, which draws the glyphs. The
    // sub-font reaches character maps and 'hmtx' advances through `parent`: selectChar gives
    // parent->glyphIndex, after which glyphWidth answers for that glyph.
    bool hasSubFont;
    std::uint64_t cffOffset, cffLength;  // within fontData; in the sub-font, too
    FzenFont* subFont;
    FzenFont* parent;  // null unless this is a sub-font

    // Filled by the technology's open.
    std::uint16_t fontFlags;  // 1 bold, 2 sans serif or family match, 4 italic, 8, 16, 32 pitch
    std::uint16_t unitsPerEm;
    double fontMatrix[4];            // PostScript: FontMatrix; the device matrix is times this
    std::uint16_t dropoutThreshold;  // 0: the usual one
    double designEm;  // own formats: the design units that the request's size stands for
    std::uint16_t fallbackStyle;  // chooses its fallback fonts (fzenCocFallbackList)

    // Filled by selectChar.
    std::uint32_t glyphIndex;

    // Kept by the engine: which contours of a glyph run the wrong way (contour_sense.h).
    FzenSense** senses;

    // The technology's own part, allocated by open and freed by close.
    FzenTtFont* truetype;
    FzenPsFont* postscript;
    FzenOwnFont* own;
    FzenCocOpened* collection;
};

// The font that draws the glyphs.
inline FzenFont& fzenDrawingFont(FzenFont& font) {
    return font.subFont ? *font.subFont : font;
}

// Finds or opens a font and makes it current: with index 0 that of the selected request, else
// that entry of the fallback list, counted from 1.
std::uint16_t fzenFontFind(FzenContext& context, std::uint32_t fallbackIndex);

// Frees the font object with its sub-font, and the memory of everything made from them but cached
// characters.
void fzenFontClose(FzenContext& context, FzenFont& font);
void fzenFontCacheFree(FzenContext& context);

// Selects the character in the request's font or else in a fallback font, and makes that font
// current (context.font). 607: a space, of which context.glyph has the metrics.
std::uint16_t fzenCharSelect(FzenContext& context, std::uint32_t code);
