#pragma once

#include <cstdint>

#include "fonts/core/glyph.h"
#include "fonts/core/outline_sink.h"

struct FzenTtFont;

// Most glyphs of a stroke font are centre lines: open paths, to be drawn with a pen as wide as the
// request's `emboldenFraction` of the em. They are loaded and hinted like any other glyph.

// The pen for the selected request and size.
struct FzenTtPen {
    std::int32_t pixelsPerEm;
    std::int32_t fraction;  // 16.16 of the em

    static FzenTtPen of(const FzenContext& context);

    // Rounded; may be 0.
    std::int32_t pixels() const {
        return static_cast<std::int32_t>((std::int64_t{pixelsPerEm} * fraction + 0x8000) >> 16);
    }
    // 26.6: whole pixels, at least one.
    std::int32_t width() const { return 64 * (pixels() > 0 ? pixels() : 1); }
    // How much wider than usual it makes a glyph, 16.16 pixels; negative for a thin pen.
    std::int32_t extraAdvance() const;
};

// True when 'nstk' lists the glyph as an ordinary outline. Fails without that table.
bool fzenTtStrokeListed(const FzenTtFont& font, std::uint32_t glyph);

// Completes the description of the stroke glyph in the font's zone, which has the box and metrics
// of its centre lines: chooses between the scan converter's pen and outlines, and makes room for
// either. Takes from the work that is left for the glyph; fzenErrorTooLarge when that is too
// little.
std::uint16_t fzenTtStrokeConvert(FzenContext& context, FzenTtFont& font, FzenGlyph& glyph);

// Turns centre lines into outlines: a closed contour around each segment.
struct FzenTtThickPen {
    FzenOutlineSink next;
    double radius;       // device units
    std::int32_t shift;  // to the right, into the room of the wider advance
    FzenPoint point;
};

// The sink that takes the centre lines. `pen` must outlive it.
FzenOutlineSink fzenTtStrokeThick(const FzenContext& context, FzenTtThickPen& pen,
                                  const FzenOutlineSink& next);
