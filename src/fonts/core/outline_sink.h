#pragma once

#include <cstdint>

struct FzenContext;

// Where a technology sends an outline: the recorder of outline characters, the scan converter, or
// an emboldening filter in front of either. Each callback gets the context and `pass`; a result
// other than 0 ends the outline at once and is returned by whoever called.
//
// Order of calls: beginGlyph, then for each contour beginContour, moveTo, segments, endContour,
// then endGlyph. The last segment of a contour must end exactly on its moveTo point: no sink
// closes a contour by itself. Only the pen (raster/stroke.h) takes open ones.
//
// Coordinates are device units: 1/64 pixel for TrueType, 1/16 pixel for PostScript, for the own
// formats as the size has them; y up.
struct FzenOutlineSink {
    std::uint16_t (*beginGlyph)(FzenContext& context, void* pass);
    std::uint16_t (*endGlyph)(FzenContext& context, void* pass);
    // flag 1: outer contours run counter-clockwise (y up), as in PostScript; 0: clockwise, as in
    // TrueType.
    std::uint16_t (*beginContour)(FzenContext& context, void* pass, std::uint16_t flag);
    std::uint16_t (*endContour)(FzenContext& context, void* pass);
    std::uint16_t (*moveTo)(FzenContext& context, void* pass, std::int32_t x, std::int32_t y);
    std::uint16_t (*lineTo)(FzenContext& context, void* pass, std::int32_t x, std::int32_t y);
    std::uint16_t (*quadTo)(FzenContext& context, void* pass, std::int32_t cx, std::int32_t cy,
                            std::int32_t x, std::int32_t y);
    std::uint16_t (*cubicTo)(FzenContext& context, void* pass, std::int32_t c1x, std::int32_t c1y,
                             std::int32_t c2x, std::int32_t c2y, std::int32_t x, std::int32_t y);
    void* pass;
};

// A callback that has nothing to do.
template <class... Arguments>
std::uint16_t fzenIgnore(FzenContext&, void*, Arguments...) {
    return 0;
}

// A filter's callback that only hands on. A filter is a record with the sink behind it in `next`.
template <class Filter, auto callback, class... Arguments>
std::uint16_t fzenForward(FzenContext& context, void* pass, Arguments... arguments) {
    const FzenOutlineSink& next = static_cast<Filter*>(pass)->next;
    return (next.*callback)(context, next.pass, arguments...);
}
