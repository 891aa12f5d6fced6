#pragma once

#include <cstdint>
#include <span>

#include "fonts/core/bytes.h"
#include "fonts/core/char_record.h"
#include "fonts/core/errors.h"

// The glyphs of directory fonts, decoded from either of their two forms.

// The format's own error numbers, beside those of fonts/core/errors.h.
enum FzenOwnError : std::uint16_t {
    fzenOwnErrorDirectory = 5,   // font directory cut short, or a group of fonts incomplete
    fzenOwnErrorFontCount = 8,   // no selection of the listed fonts has that many
    fzenOwnErrorNoFont = 65,     // font number not in the directory
    fzenOwnErrorData = 605,      // the font lacks a table, or its data run out
    fzenOwnErrorSkeleton = 610,  // too many skeleton points on an axis
    fzenOwnErrorHintsY = 611,    // the hints of an axis name points that are not there
    fzenOwnErrorHintsX = 612,
    fzenOwnErrorLevel = 702,           // glyph of an unknown level, and not in the companion font
    fzenOwnErrorRoom = 703,            // glyph too large
    fzenOwnErrorComponentCount = 805,  // more than 10 components
    fzenOwnErrorComponent = 806,       // a component is not in the font
    fzenOwnErrorContours = 906,        // more than 64 contours in a compressed glyph
    fzenOwnErrorNoGlyph = 65535,       // no such character, or a header of an unknown format
};

using FzenOwnBytes = FzenBytes<fzenOwnErrorData>;
using FzenOwnCursor = FzenCursor<fzenOwnErrorData>;

// All points lie on the outline. A curve has three: its start, its middle and its end.
struct FzenOwnPoint : FzenPoint {
    enum Flags : std::uint8_t {
        straightAfter = 1,  // a line leaves the point; else a curve does
        straightBefore = 2,
        xSkeleton = 4,  // hints place the point on that axis
        ySkeleton = 8,
    };
    std::uint8_t flags;
};

struct FzenOwnContour {
    std::uint16_t first, count;  // points; the one that closes the contour is not stored
    bool flag;                   // as for FzenOutlineSink::beginContour
};

// The hints of one axis. Its skeleton points are counted through the glyph.
struct FzenOwnHintGroup {
    FzenOwnBytes points, flags;       // trees: a root, followed by the points that depend on it
    FzenOwnBytes froms, tos, counts;  // pairs of points, and how many of `listed` lie between
    FzenOwnBytes listed;
    std::uint8_t stem;  // which of the font's standard stems
};

struct FzenOwnGlyph {
    // A glyph may take this many bytes: 4 and a byte a point for each contour, and 4 for each point
    // and each curve's middle.
    static constexpr unsigned room = 9000;

    FzenOwnPoint points[room / 4];
    FzenOwnContour contours[room / 10];
    std::uint16_t pointCount, contourCount;
    FzenPoint reference;  // the glyph's origin
    bool hasHints;
    FzenOwnHintGroup yHints, xHints;

    std::span<FzenOwnPoint> pointsOf(const FzenOwnContour& contour) {
        return {points + contour.first, contour.count};
    }
};

// Decodes the glyph at the start of `data`; at quality 1 without the middles of its curves. False
// for a glyph of a level that is not known. Throws FzenFailure.
bool fzenFmt0000GlyphLoad(const FzenOwnBytes& data, std::uint8_t quality, FzenOwnGlyph& glyph);
