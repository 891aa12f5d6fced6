#pragma once

#include <cstdint>

#include "fonts/core/char_record.h"
#include "fonts/core/outline_sink.h"

struct FzenContext;
struct FzenFont;

// Which contours of a glyph run against the direction that their place in the glyph asks for. Some
// fonts overlap contours of opposite direction, which the non-zero rule and the emboldening
// filters would turn into holes. Kept with the font for its latest glyphs.
struct FzenSense {
    std::uint32_t glyph;
    std::uint32_t count;
    std::uint8_t turned[4];  // `count` bytes, 1 = the contour is to be taken the other way round

    bool isTurned(std::uint32_t contour) const { return contour < count && turned[contour]; }
};

// Null while nothing is known about the glyph.
const FzenSense* fzenSenseFind(const FzenFont& font, std::uint32_t glyph);

// Keeps a byte a contour for the glyph; 92 when there is no memory.
std::uint16_t fzenContourSenseStore(FzenContext& context, FzenFont& font, std::uint32_t glyph,
                                    const std::uint8_t* turned, std::uint32_t count);

void fzenSenseFree(FzenContext& context, FzenFont& font);

// The sink that hands an outline to `next` with the flags of turned contours inverted. `filter`
// must outlive it.
struct FzenSenseFilter {
    const FzenSense* sense;
    FzenOutlineSink next;
    std::uint32_t contour;
};
FzenOutlineSink fzenSenseSink(FzenSenseFilter& filter, const FzenSense& sense,
                              const FzenOutlineSink& next);

// Sums up the signed area of an outline. It is negative when a glyph's contours run the other way
// round than their flags say, as in fonts that were converted carelessly, or when it is mirrored.
struct FzenAreaPass {
    double area;
    double sign;  // of the contour
    FzenPoint last;
};
FzenOutlineSink fzenAreaSink(FzenAreaPass& pass);
