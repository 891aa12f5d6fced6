#pragma once

#include <cstdint>

#include "fonts/core/errors.h"
#include "fonts/core/failure.h"

// The technology's own error numbers, beside those of fonts/core/errors.h.
enum FzenPsError : std::uint16_t {
    fzenPsErrorOutlineFull = 328,     // outline too large
    fzenPsErrorStems = 350,           // more stems than a glyph may have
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
    fzenPsErrorSelect = 1241,         // unknown way to find a glyph's font dictionary
    fzenPsErrorNotSized = 1399,       // glyph made before any size was set
};
