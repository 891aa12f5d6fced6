#pragma once

#include <cstdint>
#include <vector>

#include "platform/errors.h"

// The system's fonts, as far as they come out of memory: installed under the family names that
// their files hold, and drawn a glyph at a time. Glyphs are not hinted.
//
// Fonts may be installed and found by any thread; one installed font with all that is made from it
// is used by one thread at a time.

struct platformFontFile;  // installed faces of one file
struct platformFont;      // one of them at a size

// Installs all faces of a file. Its data must stay unchanged until it is removed.
platformError AddFontMemResourceEx(const void* data, uint64_t size, platformFontFile*& file,
                                   uint32_t& faceCount);
// After the fonts made from it.
void RemoveFontMemResourceEx(platformFontFile* file);

struct LOGFONTW {
    float lfHeight;           // of the em
    int32_t lfWeight;         // 700: strokes are drawn 1/50 em thicker; 400: as they are
    char16_t lfFaceName[32];  // the family; ends with a NUL
};
// ERROR_FILE_NOT_FOUND when no installed face has that family name.
platformError CreateFontIndirectW(const LOGFONTW& description, platformFont*& font);
void DeleteObject(platformFont* font);

// x' = x eM11 + y eM21 + eDx, y' = x eM12 + y eM22 + eDy; y points downwards before and after.
struct XFORM {
    float eM11, eM12, eM21, eM22, eDx, eDy;
};

// One bit a pixel, the most significant of a byte leftmost; 1 is ink.
struct platformGlyphBitmap {
    int32_t x = 0, y = 0;  // of the top left pixel
    int32_t width = 0, height = 0;
    uint32_t bytesPerRow = 0;
    std::vector<uint8_t> bits;
    uint64_t work = 0;  // that drawing it took, in nanoseconds or so
};
// Draws a glyph with its origin at (0, 0). ERROR_INVALID_PARAMETER when it is too large for that,
// or has too many edges.
platformError ExtTextOutW(platformFont& font, uint16_t glyph, const XFORM& transform,
                          platformGlyphBitmap& bitmap);

// Outlines are contours of such records, each beginning with a start and closed at its end.
enum platformCurveKind : uint32_t {
    TT_PRIM_START = 0,    // 1 point
    TT_PRIM_LINE = 1,     // 1 point
    TT_PRIM_QSPLINE = 2,  // 2 points: control, end
    TT_PRIM_CSPLINE = 3,  // 3 points: 2 controls, end
};
struct TTPOLYCURVE {
    platformCurveKind wType;
    struct {
        float x, y;
    } apfx[3];
};
// Appends a glyph's outline.
platformError GetGlyphOutlineW(platformFont& font, uint16_t glyph, const XFORM& transform,
                               std::vector<TTPOLYCURVE>& outline);
