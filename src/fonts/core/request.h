#pragma once

#include <array>
#include <cstdint>

// The parts of `typeBits`.
enum FzenTypeBits : std::uint16_t {
    // What kind of character is asked for.
    fzenKindBitmap = 0,
    fzenKindPolyline = 1,  // outline of straight lines; keeps its curves when there are too many
    fzenKindOutline = 2,   // outline with the font's own curves
    fzenKindCubic = 3,     // outline with cubic curves only
    fzenKindStrikes = 5,   // bitmap from the font's bitmap strikes only
    fzenKindMask = 15,

    fzenTypeNonZero = 0x0010,   // fill by the non-zero rule in place of even-odd
    fzenTypeRescale = 0x0040,   // passed on; rescales fonts of 8782 units an em
    fzenTypeHeader = 0x0400,    // `fontData` is a font header
    fzenTypeInMemory = 0x0800,  // `fontData` is a font file in memory

    // The technology.
    fzenOwnFormat = 0x0000,
    fzenPostScript = 0x1000,
    fzenTrueType = 0x2000,
    fzenCollection = 0x3000,
    fzenTypeTechnology = 0x3000,  // their mask

    fzenTypeQuality = 0xC000,  // of directory fonts, 1 to 3; 0 = by the size
};

// Bits of `flags`.
enum FzenRequestFlags : std::uint32_t {
    fzenFlagIdentity = 0x1,   // part of the font's identity
    fzenFlagContainer = 0x2,  // the data is a compressed container
    fzenFlagHeaderKind = 0x8,
    fzenFlagAlternate = 0x80,        // look again in an alternate way; glyph 0 is drawn
    fzenFlagVertical = 0x100,        // vertical text: vertical metrics, quarter turns
    fzenFlagSubstitute = 0x200,      // vertical glyph forms
    fzenFlagContourSense = 0x1000,   // find contours drawn the wrong way round and turn them
    fzenFlagUnhinted = 0x2000,       // run no program of the font at all
    fzenFlagNoFallback = 0x100000,   // look in no other font
    fzenFlagGlyphCodes = 0x1000000,  // take codes through `substitutionCode`, no symbol sets
};

constexpr std::uint16_t fzenSymbolSetNone = 0x8000;
constexpr std::uint16_t fzenSymbolSetGlyphs = 0xFF11;    // codes are glyph indexes
constexpr std::uint16_t fzenSymbolSetExplicit = 0xFF13;  // character map by platform and encoding

constexpr std::int32_t fzenUsualEmboldenFraction = 3277;

// One selection of a font, size and kind of output. Start from a value-initialised record. Two
// equal records share their cached characters.
struct FzenFontRequest {
    const std::uint8_t* fontData;  // stays valid and unchanged until fzenFontForget
    std::uint64_t fontDataSize;    // no byte beyond it is read
    // Of a directory font. For a collection: its slot in the high half, the font in the low one.
    std::uint32_t fontNumber;
    std::uint32_t flags;     // FzenRequestFlags
    std::uint16_t typeBits;  // FzenTypeBits
    std::uint16_t symbolSet;
    std::uint16_t faceIndex;  // face in a collection file

    std::uint16_t transformForm;       // 2
    std::int32_t matrix[4];            // m00, m01, m10, m11; x' = m00 x + m10 y, y' = m01 x + m11 y
    std::int32_t sizeX, sizeY;         // pixels an em
    std::uint16_t matrixFractionBits;  // of `matrix`; any number, 16 is a good one
    std::uint16_t sizeFractionBits;    // of `sizeX` and `sizeY`
    std::uint32_t scaleX, scaleY;      // 16.16; 0x10000

    std::uint16_t outlineParam;  // emboldening as a fraction of the em, 32768 = half; 0 = none
    std::int32_t
        emboldenFraction;  // pen of stroke fonts: 16.16 of the em, 256..8192; 0 becomes 3277

    std::uint16_t platformId, encodingId;  // for fzenSymbolSetExplicit
    std::uint32_t cmapSelector;            // with fzenFlagGlyphCodes: platform, encoding << 4
    std::uint16_t designValues[4];         // multiple masters; all 0 = none asked for
    std::array<char, 72> fontName;         // font of a CFF font set; empty = its first

    bool operator==(const FzenFontRequest&) const = default;
};

inline std::uint16_t fzenTechnologyOf(const FzenFontRequest& request) {
    return request.typeBits & fzenTypeTechnology;
}

constexpr bool fzenIsOwnFormat(std::uint16_t technology) {
    return technology == fzenOwnFormat || technology == fzenCollection;
}

inline std::uint16_t fzenOutputKind(const FzenFontRequest& request) {
    return request.typeBits & fzenKindMask;
}
