#pragma once

#include <cstdint>

#include "fonts/core/bytes.h"
#include "fonts/core/errors.h"
#include "fonts/core/technology.h"

// The own format 0x3000: a collection of many small fonts that share their glyph programs, their
// classes of zones and their tables of curve shapes. The caller describes the collection in an
// FzenCocCollection and installs that (core/collections.h). Numbers are big-endian.

extern const FzenTechTable fzenCollectionTechnology;

// The format's own error numbers, beside those of fonts/core/errors.h.
enum FzenCocError : std::uint16_t {
    fzenCocErrorGlyph = 505,  // a glyph's program or segments make no sense; compound in a compound
    fzenCocErrorOutline = 510,     // the glyph's curves are nowhere, or more than `maxPoints`
    fzenCocErrorFontMemory = 518,  // no memory for a font's record
    fzenCocErrorData = 519,        // no such font or program; anything beyond the data
    fzenCocErrorPart = 520,        // part of a compound glyph not found, or nested without end
    fzenCocErrorEntry = 521,       // the glyph is to come from where the font has nothing
    fzenCocErrorDirectory = 524,   // no such character directory
    fzenCocErrorBase = 526,        // no memory for a derived font's base, or derived without end
    fzenCocErrorZoneMemory = 527,
    fzenCocErrorMetrics = 528,  // the font has no metrics
};

using FzenCocBytes = FzenBytes<fzenCocErrorData>;
using FzenCocCursor = FzenCursor<fzenCocErrorData>;

struct FzenCocCollection;

// A list of 32-bit offsets.
struct FzenCocIndex {
    const FzenCocCollection* reader;  // whose data hold the list; null: the collection's own
    std::uint32_t base;               // added to each offset
    std::int32_t count;
    std::uint32_t offset;  // of the list
};

// Offsets count from the start of `data`.
struct FzenCocCollection {
    static constexpr std::uint32_t noPairs = 0xFFFF;
    static constexpr std::uint32_t errorClassTable = 101;

    FzenCocBytes data;
    mutable std::uint32_t error;  // once it is set, nothing more is read
    std::int32_t version;         // from 19 on, derived fonts have a scale
    FzenCocIndex charDirs, fonts, programs;

    std::uint32_t pairMarker;  // `noPairs`, or anything else
    std::uint32_t pairTableOffset;

    // The tables of curve shapes: a list of their 16-bit starts, and where the last one ends.
    std::uint32_t classBase, classEnd, classOffsetTable, classTableCount;

    std::uint32_t referenceMetrics[4];  // of an em of 8782 units

    // `zoneData` has little-endian words: for each zone class its first y entry, then for each its
    // first x entry; a descriptor byte for each entry, y before x; a default byte for each. At
    // `classInfoOffset` follow the record size of each class of curve shapes, a byte, and then the
    // number of each one's first table.
    std::uint32_t zoneClassCount, zoneYCount, zoneXCount;
    FzenCocBytes zoneData;
    std::uint32_t classCount, classInfoOffset;
    // A count byte; for each zone the number of its lower reference byte; then of its upper one.
    FzenCocBytes zoneRefTables;

    std::uint32_t maxPoints;  // of a glyph's outline
    bool metricsPresent;
    bool wideEntries;  // entries of code tables have three words in place of two
};

// The data from where entry `number` of an index points. Throws `error` when there is no such
// entry.
FzenCocBytes fzenCocSeek(const FzenCocCollection& collection, const FzenCocIndex& index,
                         std::uint32_t number, std::uint16_t error);

// Entries of a code and a value, by ascending code.
struct FzenCocCodeTable {
    FzenCocBytes bytes;
    std::uint32_t count, entrySize;

    // -1 when the code is not there.
    std::int32_t find(std::uint32_t code) const {
        return fzenSearch(count, code,
                          [this](std::uint32_t i) { return bytes.u16(i * entrySize); });
    }
    std::uint16_t value(std::uint32_t index) const { return bytes.u16(index * entrySize + 2); }
};

// What the hints of a font's glyphs refer to on one axis; design units.
struct FzenCocAxisZones {
    std::int16_t height;                  // four times the unit of large distances
    std::int16_t stem;                    // the font's standard stem
    FzenCocBytes classStems;              // a word for each zone class
    std::int32_t otherStem, otherHeight;  // the collection's units for the same two
};

struct FzenCocZones {
    FzenCocAxisZones y, x;
    std::int16_t slant;       // 1.15
    FzenCocBytes references;  // heights, in 256ths of the y unit
    // A value for each of the collection's zone entries, then flags for each. Owned by the font.
    std::uint8_t* entries;
};

struct FzenCocMetrics {
    std::uint16_t unitsPerEm;
    std::uint16_t spaceWidths[4];  // space, thin space, en space, em space
    std::uint16_t dropoutThreshold;
    // Pixels smaller than the first take no rules for stems; only those smaller than the second
    // keep the stems of their class apart from the font's.
    std::uint16_t hintBounds[2];
    std::uint16_t style;
};

struct FzenCocFont;

// A font that takes glyphs from another.
struct FzenCocDerivation {
    static constexpr std::uint16_t fullScale = 32768;

    FzenCocFont* base;             // null: the font is not derived
    std::int16_t slant;            // 1.15
    std::uint16_t scale;           // of x, 1.15
    std::int16_t xOffset;          // of slanted glyphs
    FzenCocCodeTable adjustments;  // of x, by code
    FzenCocCodeTable exempt;       // codes that are not slanted

    // Such a font has no glyphs and tables of its own.
    bool isScaled() const { return base && scale != fullScale; }
};

struct FzenCocClassTable {
    FzenCocBytes records;
    std::uint8_t recordSize, indexBits;
};

// One font, read in place.
struct FzenCocFont {
    static constexpr unsigned shapeClasses = 6;

    const FzenCocCollection* collection;
    FzenCocFont* companion;  // lends the shapes of its curves; may be null
    FzenCocDerivation derivation;
    FzenCocClassTable classes[shapeClasses];
    FzenCocZones zones;
    FzenCocMetrics metrics;

    // The character directory, which fonts share.
    FzenCocCodeTable shared, pairs, lists;
    FzenCocBytes pairParts, listParts;

    FzenCocCodeTable own;
    FzenCocBytes listAdvances;
    FzenCocBytes offsetMask, offsets;  // of the lists' parts: which are not 0, and those
    FzenCocBytes glyphs;               // a size byte for each shared and own glyph, then their data
};

// Opens a font with all that it borrows from. Throws FzenFailure.
FzenCocFont* fzenCocFontLoad(FzenContext& context, const FzenCocCollection& collection,
                             std::uint32_t number);
// Null does nothing.
void fzenCocFontFree(FzenContext& context, FzenCocFont* font);
