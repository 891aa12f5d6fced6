#pragma once

#include <cstdint>

// Every operation of the engine answers with one of these numbers; 0 is success. The technologies
// add their own numbers in their folders.
enum FzenError : std::uint16_t {
    fzenOk = 0,
    fzenErrorNoDirectory = 3,       // own-format font requested, but no font directory was read
    fzenErrorOddEdges = 15,         // a row with an odd number of span boundaries
    fzenErrorFontsExist = 33,       // engine entered twice
    fzenErrorNotSupported = 52,     // no technology serves this kind of request
    fzenErrorNoFont = 53,           // character asked for without a selected font
    fzenErrorSymbolSet = 54,        // symbol set not available for the font
    fzenErrorNoBitmapMemory = 63,   // no memory for a character bitmap or its working buffers
    fzenErrorNotFound = 64,         // font or character code not found in a lookup
    fzenErrorNoCharacter = 69,      // character not in the font, after all fallback fonts
    fzenErrorNoListMemory = 92,     // no memory for a list head, an instance or a contour table
    fzenErrorNoOutlineMemory = 93,  // no memory for an outline
    fzenErrorNoFontMemory = 403,    // a technology could not allocate; the open is tried again once
    fzenErrorStopped = 404,         // the caller wants no more work done (FzenMeter)
    fzenErrorEmboldenRange = 423,   // `emboldenFraction` outside 256..8192
    fzenErrorSlot = 507,            // no such slot for a collection
    fzenErrorTooLarge = 600,        // character bitmap too large
    fzenErrorScale = 603,           // bitmap asked for at a scale beyond the technology's limit
    fzenErrorAxisScale = 604,       // own formats: a pixel is too few or too many design units
    fzenErrorTransformForm = 606,   // `transformForm` other than 2
    fzenErrorBlank = 607,           // not a failure: no image (a space); the escapement is valid
    fzenErrorSingular = 608,        // singular matrix where the technology needs an inverse
    fzenErrorPresetBlock = 609,     // not a failure: the character is the caller's `presetBlock`
    fzenErrorNoObjectMemory = 804,  // no memory for a font object or its name
    fzenErrorOutputKind = 950,      // output kind not supported
    fzenErrorTableMemory = 1020,    // no memory for a block listed in a handle table
    fzenErrorTableFull = 1021,      // no free entry in a handle table
    fzenErrorResizeMemory = 1022,   // no memory to resize a listed block
    fzenErrorResizeUnlisted = 1023,  // block to resize not listed
    fzenErrorFreeUnlisted = 1025,    // block to free not listed
    fzenErrorOpenContour = 1102,     // contour to embolden does not end where it began
    fzenErrorStrength = 1103,        // `outlineParam` above 32768
    fzenErrorNoData = 3001,          // TrueType font object without its data
    fzenNoteDivision = 9005,         // a division by zero during the set-up; its value counts as 0
};
