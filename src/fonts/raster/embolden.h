#pragma once

#include <cstdint>

#include "fonts/core/char_record.h"
#include "fonts/core/outline_sink.h"

struct FzenContext;
struct FzenFont;

// Synthetic bold. Two filters in front of a sink smear the outline along one vector each, across
// and up: edges that face away from the vector move by it, the others stay, and a connecting line
// joins them where that changes. The result overlaps itself and needs the non-zero rule.

struct FzenBoldVectors {
    FzenPoint horizontal, vertical;
};

// Computes the vectors for the request's `outlineParam` and widens the current glyph's box and
// advance. 1103 above 32768; 9005 for a font without units per em.
std::uint16_t fzenBoldSetup(FzenContext& context, const FzenFont& font, FzenBoldVectors& vectors);

struct FzenBoldFilter {
    FzenPoint vector;
    FzenOutlineSink next;
    std::uint16_t flag;
    bool firstSegment;
    FzenPoint first, previous;
    bool firstPositive, firstKept;  // of the first edge
    bool positive;                  // of the current one: it turns away from the vector
};

// The sink that filters into `next`. `filter` must outlive it.
FzenOutlineSink fzenBoldSink(FzenBoldFilter& filter, FzenPoint vector, const FzenOutlineSink& next);
