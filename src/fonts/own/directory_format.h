#pragma once

#include <cstdint>

#include "fonts/core/bytes.h"
#include "fonts/core/char_record.h"
#include "fonts/core/glyph.h"
#include "fonts/core/technology.h"
#include "fonts/own/directory_fitting.h"

// The own outline format 0x0000. Its fonts stand in the caller's font directory
// (context.fontDirectory), and requests name them by number. All its numbers are little-endian.

extern const FzenTechTable fzenOwnTechnology;

// Fonts that belong together: a directory has all of a group or none. Without such a record every
// font is an ordinary one.
struct FzenOwnFontSet {
    std::uint32_t trio[3];       // among the fonts with flag 16
    std::uint32_t secondSet[3];  // among those with flag 32
    std::uint32_t listed[15];    // among the others; smaller selections of these are complete, too
    std::uint16_t families[2];   // of fixed-pitch fonts given as headers: flag 32, flag 16
};

// A font's data, in place.
struct FzenOwnFace {
    static constexpr unsigned firstSegment = 100, segmentCount = 12;

    std::uint16_t flags;
    FzenOwnBytes data;   // from the font's start to the directory's end
    FzenOwnBytes index;  // entries of code and place, ascending
    std::uint32_t glyphCount;
    FzenOwnBytes segments[segmentCount];  // without data when absent

    // Index entries and compound characters have one word less.
    bool isNarrow() const { return (flags & 0x3000) == 0x2000; }
    unsigned entrySize() const { return isNarrow() ? 6 : 8; }
    const FzenOwnBytes& segment(unsigned code) const { return segments[code - firstSegment]; }
};

struct FzenOwnComponent {
    std::uint16_t code;
    std::int32_t glyph;  // place in the index
    FzenPoint offset;    // design units
};

// A character is one glyph, or is composed of several.
struct FzenOwnCharacter {
    FzenOwnComponent components[fzenMostParts];
    std::uint32_t count;
    bool isComposite;
    std::uint16_t escapement;  // of a composite
};

// The technology's part of a font object.
struct FzenOwnFont {
    FzenOwnFace face;  // empty for a font given as a header
    FzenOwnHints hints;
    std::uint16_t spaceWidths[3], blankWidth;
    bool hasSpaceWidths;
    FzenOwnCharacter current;
};

// Finds the glyph for a component's code in the current font's companion, the font with the negated
// number, and gives its data. 702 when it is not there; 64 when the code of a request with a header
// maps to nothing; 65 without a companion; 605 when that lacks its tables.
std::uint16_t fzenOwnGlyphFind(const FzenContext& context, std::uint32_t code, FzenOwnBytes& data);
