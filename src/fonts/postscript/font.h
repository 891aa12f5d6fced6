#pragma once

#include <cstdint>
#include <optional>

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

// What one Private dictionary says; a CID-keyed font has several.
struct FzenPsPrivate {
    FzenCffIndex subrs;
    bool isEncrypted;                         // charstrings and subroutines are,
    std::uint16_t lenIV;                      // and begin with so many bytes that mean nothing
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

constexpr std::uint32_t fzenPsNoDictionary = 0xFFFFFFFF;

using FzenPsMatrix = double[4];

// Where a string lies in a Type 1 font's `data`; offset 0: there is none.
struct FzenT1String {
    std::uint32_t offset, length;
};

struct FzenPsGlyph {
    FzenT1String name, charString;
};

// One font dictionary of a CID-keyed Type 1 font.
struct FzenCidDictionary {
    FzenPsBytes privateText;  // while the font is opened
    bool hasMatrix;
    FzenPsMatrix matrix;
    FzenPsPrivate values;
    std::uint32_t subrMapOffset, sdBytes, subrCount;
};

// What is known of a Type 1 font program. The arrays are blocks of the font budget.
struct FzenT1Font {
    FzenPsBytes data;  // the decrypted part of the program; CID-keyed: the binary data
    std::uint8_t* decrypted;
    FzenT1String* subrs;
    FzenPsGlyph* glyphs;  // in the order of CharStrings
    std::uint32_t subrCount, glyphCount;
    std::uint16_t error;  // that ended the reading before the last glyph

    FzenCidDictionary* dictionaries;
    std::uint32_t dictionaryCount;
    std::uint32_t cidCount, cidMapOffset, fdBytes, gdBytes;

    FzenPsBytes bytesOf(FzenT1String string) const {
        return data.part(string.offset, string.length);
    }
};

// The technology's part of a font object: a font of a CFF set, which is read in place, or a Type 1
// font program.
struct FzenPsFont {
    bool isType1;
    bool hasType1CharStrings;  // a CFF font may have them, too
    FzenT1Font type1;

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
    FzenPsMatrix topMatrix;
    FzenPsPrivate values;
    FzenPsMasters masters;

    FzenPsTransform transform;
    FzenPsBytes charString;  // of the current glyph
};

// Bits of FzenFont::fontFlags.
enum FzenPsFontFlag : std::uint16_t {
    fzenPsBold = 1,
    fzenPsFamily = 2,
    fzenPsItalic = 4,
    fzenPsFixedPitch = 8
};

// Gives the font object the top matrix, behind that of a font dictionary if there is one.
void fzenPsMatrixSet(FzenFont& font, const double* dictionary = nullptr);

// The glyph that a code stands for, where codes are glyph numbers or the OpenType font around this
// one knows; none where they are codes of an encoding. Other symbol sets fail.
std::optional<std::uint32_t> fzenPsGlyphNumber(FzenContext& context, FzenFont& font,
                                               std::uint32_t code);

// The technology's record in the context: the glyph being made.
struct FzenPsState {
    FzenPsOutline outline;
    FzenPsHints hints;
};
