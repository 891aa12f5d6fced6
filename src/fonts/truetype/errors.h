#pragma once

#include <cstdint>

#include "fonts/core/errors.h"
#include "fonts/core/failure.h"

// The technology's own error numbers, beside those of fonts/core/errors.h.
enum FzenTtError : std::uint16_t {
    fzenTtErrorStrokeFont = 96,       // stroke font of a kind whose glyphs cannot be drawn
    fzenTtErrorGlyphFormat = 98,      // unknown kind of compact glyph data
    fzenTtErrorDataForm = 402,        // font data neither in memory nor a header
    fzenTtErrorNoFile = 412,          // no font data at all
    fzenTtErrorFace = 418,            // no such face in the collection
    fzenTtErrorImageFormat = 420,     // embedded bitmap of an unknown format, or too short
    fzenTtErrorImageObsolete = 421,   // embedded bitmap of an obsolete format
    fzenTtErrorImageComponent = 422,  // component of an embedded bitmap missing, or nested too deep
    fzenTtErrorNoGlyphs = 440,        // no tables, or neither 'glyf' nor 'CFF '
    fzenTtErrorContainerMemory = 1026,  // no memory for the record of a compressed container
    fzenTtErrorDirectory = 3003,        // table directory beyond the font data
    fzenTtErrorGlyphIndex = 3005,       // glyph index beyond the font's glyphs
    fzenTtErrorProgram = 3006,          // a program of the font went wrong
    fzenTtErrorPoints = 3007,           // more points than the font said
    fzenTtErrorContours = 3008,         // more contours than the font said, or none that make sense
    fzenTtErrorHead = 3009,             // 'head' without its mark
    fzenTtErrorCharmap = 3010,          // no character map for the request
    fzenTtErrorComposite = 3011,        // composite glyph malformed or without end
    fzenTtErrorOutside = 3012,          // a table or field lies outside the font data
    fzenTtErrorMissing = 3013,          // a required table is absent
    fzenTtErrorCharmapFormat = 3014,    // character map of an unsupported format
};
