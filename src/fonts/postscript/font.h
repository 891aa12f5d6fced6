#pragma once

#include <cstdint>

#include "fonts/core/work.h"
#include "fonts/postscript/bytes.h"
#include "fonts/postscript/hints.h"
#include "fonts/postscript/outline.h"
#include "fonts/postscript/points.h"

// An array of byte strings in CFF data.
struct FzenCffIndex {
    std::uint32_t count;
    std::uint8_t offsetSize;
    FzenPsBytes offsets;
    FzenPsBytes elements;
};

// What one Private DICT says; a CID-keyed font has several.
struct FzenPsPrivate {
    FzenCffIndex subrs;
    std::int32_t defaultWidth, nominalWidth;  // 16.16
    FzenPsWidths stemSnapH, stemSnapV;
    FzenPsZones zones;
};

// A multiple-master font's axes; `count` 0: an ordinary font.
struct FzenPsMasters {
    std::int32_t count, axes;
    std::uint16_t requested[4];
    // What design programs read and write, 16.16.
    std::int32_t weights[16];
    std::int32_t normalized[4];
    std::int32_t user[4];
};

constexpr std::uint32_t fzenCffNoDictionary = 0xFFFFFFFF;

// The technology's part of a font object. Everything is read in place.
struct FzenPsFont {
    FzenPsBytes cff;
    std::uint32_t fontIndex;  // in the set
    FzenCffIndex names, topDicts, strings, globalSubrs, charStrings;
    std::uint64_t charset, encoding;  // offsets, or numbers of predefined ones
    bool isFixedPitch;

    // CID-keyed fonts: glyphs have no names, and each belongs to one of several font dictionaries.
    bool isCid;
    FzenCffIndex fontDicts;
    std::uint64_t fontDictSelect;  // offset
    std::uint32_t dictionary;      // the current one
    bool dictionaryChanged;        // since the transform was set

    bool hasTopMatrix;
    double topMatrix[4];
    FzenPsPrivate values;
    FzenPsMasters masters;

    FzenPsTransform transform;
    FzenPsBytes charString;  // of the current glyph
    FzenWorkAccount work;
};

// The technology's record in the context: the glyph being made.
struct FzenPsState {
    FzenPsOutline outline;
    FzenPsHints hints;
};
