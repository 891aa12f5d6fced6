#pragma once

#include <cstdint>

struct FzenCocCollection;
struct FzenContext;
struct FzenFont;

// Collections of compact outline fonts (own/collection.h) are not named by requests: the caller
// installs them, after fzenEnter. One of them may lend characters to fonts that lack them.

constexpr std::uint32_t fzenCollectionSlots = 3;

// Which fonts of the fallback collection serve a style. A row lists font numbers (255: none) for
// the 8 styles, then for 4 pairs of them, for 2 fours, and for all.
struct FzenFallbackTable {
    std::int32_t groupCount;
    std::int8_t rowOfGroup[8];  // negative: none
    std::uint8_t rows[8][15];
};

struct FzenCollections {
    FzenCocCollection* slots[fzenCollectionSlots];
    FzenCocCollection* fallbackFonts;
    FzenFallbackTable fallbackTable;
    bool noFallbackForParts;  // parts of compound glyphs come from their own font only
};

// The search for the character being selected.
struct FzenFallback {
    std::uint8_t fonts[8];
    std::uint32_t count;
    std::uint32_t index;         // where the search stands: 0 the request's font, 1 fonts[0]
    std::uint16_t primaryUnits;  // an em of the request's font when that is a collection's, else 0
};

// Set by the caller: the next character made from a collection is this one, whatever its code.
struct FzenCocSubstitution {
    std::uint16_t code;
    std::int16_t x, y, advance;  // design units
};

constexpr std::uint16_t fzenNoSubstitution = 0xFFFF;
constexpr std::uint16_t fzenStyleNoFallback = 0x8000;

// Puts a collection, or null, into a slot; 507 when there is no such slot. What was made from the
// one before is dropped. The collection and its data stay in place until they are replaced or the
// engine is left.
std::uint16_t fzenCollectionInstall(FzenContext& context, std::uint32_t slot,
                                    FzenCocCollection* collection);

// The same for the fallback fonts. Drops all that is cached.
void fzenFallbackInstall(FzenContext& context, FzenCocCollection* fonts,
                         const FzenFallbackTable& table);

// Fills the context's list with the fallback fonts for the font's style.
void fzenCocFallbackList(FzenContext& context, const FzenFont& font);

// A collection as the `fontData` by which its fonts are known.
inline const std::uint8_t* fzenCollectionData(const FzenCocCollection* collection) {
    return reinterpret_cast<const std::uint8_t*>(collection);
}
