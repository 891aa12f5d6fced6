#pragma once

#include <cstdint>

#include "fonts/core/errors.h"
#include "fonts/core/failure.h"

// The technology's own error numbers, beside those of fonts/core/errors.h. Each hinting entry of a
// Type 1 font has its own too, in the tables of type1_private.cpp.
enum FzenPsError : std::uint16_t {
    fzenPsErrorToken = 301,           // malformed text, or FontMatrix, in a Type 1 program
    fzenPsErrorNoPrivate = 303,       // no Private dictionary
    fzenPsErrorLenIV = 304,           // lenIV is no integer
    fzenPsErrorSubrs = 312,           // malformed Subrs, or a subroutine without end
    fzenPsErrorSubrNumber = 313,      // no subroutine of that number
    fzenPsErrorGlyphData = 314,       // malformed CharStrings, or a charstring without end
    fzenPsErrorGlyphNumber = 315,     // more glyphs than the font said; a CID that its map lacks
    fzenPsErrorNoSubrs = 317,         // a call in a font without subroutines
    fzenPsErrorCommand = 325,         // unknown command in a Type 1 charstring
    fzenPsErrorComponent = 326,       // no glyph for a part of an accented character
    fzenPsErrorOutlineFull = 328,     // outline too large
    fzenPsErrorWeights = 339,         // malformed WeightVector, or not one weight for each master
    fzenPsErrorAxes = 342,            // malformed BlendAxisTypes
    fzenPsErrorMapSyntax = 344,       // malformed BlendDesignMap
    fzenPsErrorDesignMap = 347,       // the design map or the masters' positions make no sense
    fzenPsErrorFontBox = 348,         // malformed FontBBox
    fzenPsErrorStems = 350,           // more stems than a glyph may have
    fzenPsErrorDesignValue = 354,     // requested design value below the font's range
    fzenPsErrorCidSubrs = 361,        // subroutines of a CID-keyed font outside its data
    fzenPsErrorNoContour = 376,       // a line or curve before the first move
    fzenPsErrorFontName = 1200,       // no font of the requested name in the set
    fzenPsErrorOperands = 1201,       // an operator finds too few operands, or too many
    fzenPsErrorIndex = 1203,          // an INDEX with offsets of an impossible size
    fzenPsErrorDesign = 1207,         // design programs missing, or without a sensible result
    fzenPsErrorOutside = 1208,        // a structure lies outside the font data
    fzenPsErrorEmptyElement = 1209,   // an INDEX element without bytes
    fzenPsErrorStore = 1215,          // bad registry access, store
    fzenPsErrorLoad = 1216,           // bad registry access, load
    fzenPsErrorPut = 1217,            // transient element out of range, put
    fzenPsErrorGet = 1218,            // transient element out of range, get
    fzenPsErrorElement = 1219,        // no element of that number
    fzenPsErrorSyntheticBase = 1222,  // no such base font, or a base font with a base of its own
    fzenPsErrorEncoding = 1224,       // negative offset
    fzenPsErrorCharStrings = 1225,    // negative offset
    fzenPsErrorNoCharStrings = 1226,  // no charstrings
    fzenPsErrorDict = 1228,           // unsupported entry
    fzenPsErrorProgram = 1229,        // a charstring or subroutine cannot be read, or runs too long
    fzenPsErrorCharset = 1230,        // negative offset
    fzenPsErrorNoNumber = 1235,       // character code without a glyph name
    fzenPsErrorAccent = 1237,         // endchar with components, but not as it should be
    fzenPsErrorUnmapped = 1239,       // the symbol set has nothing for the code
    fzenPsErrorSelect = 1241,         // unknown way to find a glyph's font dictionary
    fzenPsErrorNotSized = 1399,       // glyph made before any size was set
};
