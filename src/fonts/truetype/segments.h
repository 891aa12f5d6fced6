#pragma once

#include <cstdint>

#include "fonts/truetype/tables.h"

// A font given as a header: its first word says where its segments begin. They stay in place; one
// that the header lacks has no data.
struct FzenTtSegments {
    FzenTtBytes tables;              // 'GT': a font file without glyphs
    FzenTtBytes codeRanges;          // 'GC'
    FzenTtBytes verticalExclusions;  // 'VE'
    FzenTtBytes verticalOrigin;      // 'VR'
    FzenTtBytes verticalForms;       // 'VT': pairs of glyphs
};

// `kind` is the font's `technologyCode`, 1 to 3.
FzenTtSegments fzenTtSegmentsRead(const FzenTtBytes& header, std::uint32_t kind);

// Bold, sans serif, italic and pitch as FzenFont::fontFlags has them.
std::uint16_t fzenTtHeaderAttributes(const FzenTtBytes& header);
