#pragma once

#include <cstdint>

#include "fonts/core/char_record.h"
#include "fonts/core/outline_sink.h"
#include "fonts/raster/dropout.h"

struct FzenContext;

// A piece of a contour that only rises or only falls. Its crossings are columns, one a scanline,
// in the order in which the contour meets them.
struct FzenEdgeRun {
    std::uint32_t firstCrossing;
    std::uint32_t count;
    std::int32_t row;  // scanline of the first crossing
    std::int16_t winding;
    bool rising;
    std::uint32_t contour;
    std::uint32_t agreeing, disagreeing;  // span ends made as expected, and the other way round
};

// One pass of a glyph through the scan converter. Lives on the stack of that pass.
//
// Scanlines run through the centres of the pixel rows and are counted from 1 at the bottom;
// scanline r has y = r << shift. An edge crosses it when its lower end lies below and its upper end
// on or above it. A crossing stands for the first column whose centre lies right of it, so that the
// ink between two crossings is [left column, right column).
struct FzenScanState {
    std::int32_t shift;
    std::int32_t half;  // half a pixel
    std::int32_t rows;
    std::int32_t lastColumn;  // of the bitmap: one beyond the last that can hold ink
    std::uint32_t bytesPerRow;
    std::uint8_t* bitmap;  // cleared; its first row is scanline `rows`
    bool mirrored;
    bool dropout;
    FzenTrail trail;

    // Where the outline is.
    FzenPoint point;
    bool risingInk;  // rising edges of this contour have their ink to the right
    std::uint32_t contours;

    // Edge lists, in the context's buffers.
    std::uint32_t runCount;
    std::uint32_t crossingCount;
    bool runOpen;

    std::uint32_t lines;  // so far
};

// The sink that fills a pass. With edge lists crossings are kept for fzenEdgeListFill or
// fzenContourSenseScan; without them they toggle pixels for fzenParityFill.
FzenOutlineSink fzenScanInstall(FzenScanState& pass, bool edgeLists);

// Inks everything between an odd crossing and the next one of a row: the even-odd rule.
void fzenParityFill(FzenScanState& pass);

// The non-zero rule. 15 when a contour was not closed.
std::uint16_t fzenEdgeListFill(FzenContext& context, FzenScanState& pass);

// Writes a byte for each contour of the pass: 1 when most of its edges open and close spans the
// wrong way round. `turned` has room for pass.contours bytes, zeroed.
std::uint16_t fzenContourSenseScan(FzenContext& context, FzenScanState& pass, std::uint8_t* turned);
