#pragma once

#include <cstdint>

#include "fonts/core/request.h"
#include "fonts/core/technology.h"

struct FzenChar;
struct FzenPsFont;
struct FzenTtFont;

// An opened font. Lives in the font list until it is forgotten, purged or evicted.
struct FzenFont {
    FzenFont* next;
    FzenFont* prev;
    const FzenTechTable* tech;
    bool inUse;  // the current font: never evicted

    // Identity.
    const std::uint8_t* fontData;
    std::uint64_t fontDataSize;  // bytes at fontData; every read is checked against it
    std::uint32_t fontNumber;
    std::uint32_t identityKey;
    std::uint16_t faceIndex;

    std::uint16_t requestTypeBits;  // of the request that last used the font
    std::uint32_t requestFlags;
    std::uint32_t technologyCode;  // 0 a font file; 1, 2, 3 kinds of header; 254 preset blocks
    char* fontName;                // copy of the name in an external module's header, or null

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

    // Filled by selectChar.
    std::uint32_t glyphIndex;

    // Kept by the engine: which contours of the current glyph are drawn the wrong way round.
    std::uint32_t senseGlyph;  // glyphIndex + 1; 0 = none
    std::uint32_t senseCount;
    std::uint8_t* sense;  // a byte a contour, 1 = turned

    // The technology's own part, allocated by open and freed by close.
    FzenTtFont* truetype;
    FzenPsFont* postscript;
};

// The font that draws the glyphs.
inline FzenFont& fzenDrawingFont(FzenFont& font) {
    return font.subFont ? *font.subFont : font;
}

// Sets key, data and number of the current identity; 65 when the directory lacks the font.
std::uint16_t fzenFontIdentify(FzenContext& context, const FzenFontRequest& request);

// Finds or opens the font of the selected request and makes it current.
std::uint16_t fzenFontFind(FzenContext& context, FzenFont*& font);

void fzenFontClose(FzenContext& context, FzenFont& font);
void fzenFontCacheFree(FzenContext& context);

// Symbol sets: tables that map a caller's character codes.
bool fzenSymbolSetSelect(FzenContext& context, std::uint16_t symbolSet, std::uint16_t typeBits);
void fzenCodeRange(FzenContext& context, const std::uint8_t* header, std::uint16_t typeBits);
std::uint16_t fzenSymbolSetLookup(FzenContext& context, const FzenFontRequest& request,
                                  std::uint16_t headerSymbolSet);

// Selects the character in the current font. 607: a blank that needs no glyph.
std::uint16_t fzenCharSelect(FzenContext& context, std::uint32_t code, FzenFont*& font);

// Selects the character, then sets up its font for size and transform.
std::uint16_t fzenCharPrepare(FzenContext& context, std::uint32_t code, FzenFont*& font);
