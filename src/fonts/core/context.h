#pragma once

#include <cstdint>

#include "fonts/core/collections.h"
#include "fonts/core/font.h"
#include "fonts/core/glyph.h"
#include "fonts/core/memory.h"
#include "fonts/core/meter.h"
#include "fonts/core/request.h"
#include "fonts/core/sizing.h"

struct FzenOwnFontSet;
struct FzenPsState;

// Which character map or symbol set serves the codes of the current font.
struct FzenSymbols {
    std::uint16_t inForce;              // symbol set; 0 = none
    bool wanted;                        // codes are to be mapped
    bool alternateLookup;               // second search of a request with fzenFlagAlternate
    std::uint16_t firstCode, lastCode;  // that the symbol set or the font header covers
    const std::uint8_t* mapping;        // big-endian 16-bit values by code - firstCode, or null
    std::uint16_t platform, encoding, language;  // character map asked for
};

// The engine's whole state. The caller owns it, calls fzenInit first and passes it to every
// operation. One thread at a time uses a context; contexts share nothing.
struct FzenContext {
    // Configuration, set by the caller between fzenInit and fzenEnter.
    std::uint16_t rowAlignBits;         // bitmap rows are padded to this: 8, 16, 24 or 32
    std::uint16_t largeCharLimit;       // larger characters do not stay in the cache
    const std::uint8_t* fontDirectory;  // own/directory_format.h; may be null
    std::uint64_t fontDirectorySize;    // with the data of its fonts
    const FzenOwnFontSet* fontSet;      // the numbers of its special fonts; may be null
    const std::uint8_t* symbolSetTables[3];
    std::uint32_t options;           // 0
    std::uint32_t substitutionCode;  // the code of requests with fzenFlagGlyphCodes
    // The character of a font whose header says that it holds bitmaps; the caller prepares it.
    FzenChar* presetBlock;
    FzenCocSubstitution substitution;
    FzenCollections collections;
    FzenMeter meter;

    std::uint16_t stateFlags;  // FzenStateFlags
    const FzenTechTable* technologies[4];
    FzenMemory memory;

    // The selection. `selected` is the request in force, also inside a technology.
    FzenFontRequest selected;
    FzenInstance* instance;
    FzenFont* font;
    FzenSymbols symbols;
    FzenFallback fallback;
    bool presetMode;  // characters are `presetBlock`

    // The size that is set up, the request and the font it was set up for.
    FzenSize size;
    FzenFontRequest sizedRequest;
    const FzenFont* sizedFont;
    bool sizedQuarterTurn;
    std::uint8_t sizedSymmetry;

    // The character being made.
    FzenGlyph glyph;
    // Where the accents of the stroke glyphs last made for the codes 243 and 211 begin: their
    // lowest y, 16.16 pixels.
    std::int32_t accentBottoms[2];

    FzenWorkBuffers buffers;

    // The technology's own record, made and freed by its enter and leave.
    FzenPsState* postscript;
};

enum FzenStateFlags : std::uint16_t {
    fzenNoFontList = 2,
    fzenNoInstanceList = 4,
    fzenNoDirectory = 16,
};

// Bits of `options`.
enum FzenOptions : std::uint32_t {
    fzenOptionFlexModes = 0x300,   // PostScript flex threshold
    fzenOptionDropout = 0x200000,  // drop-out control at every size
};
