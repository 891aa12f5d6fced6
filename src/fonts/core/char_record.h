#pragma once

#include <cstdint>

struct FzenInstance;

// A box in device units, or in pixels. The fields have one order everywhere.
struct FzenBox {
    std::int32_t xMin, xMax, yMin, yMax;
};

struct FzenPoint {
    std::int32_t x, y;
};

enum FzenSegment : std::uint8_t {
    fzenSegmentMove = 0,   // 1 point
    fzenSegmentLine = 1,   // 1 point
    fzenSegmentQuad = 2,   // 2 points: control, end
    fzenSegmentCubic = 3,  // 3 points: 2 controls, end
};

// One contour of an outline character: its segment codes and points stand in two arrays.
struct FzenContour {
    std::uint32_t segmentCount;  // the opening move included
    std::uint32_t pointCount;
    std::uint32_t firstSegment;  // index into the character's codes
    std::uint32_t firstPoint;    // index into the character's points
    std::uint32_t flag;          // 1: runs the PostScript way (outer contours counter-clockwise)
};

// A character as fzenCharGet returns it: a bitmap or an outline, by the request's output kind.
// Its data follows the record in the same block. Valid until the next character is made or the
// next font selected.
struct FzenChar {
    // The cache's part.
    FzenChar* next;
    FzenChar* prev;
    FzenInstance* instance;
    FzenChar* bucketNext;
    FzenChar* bucketPrev;
    std::uint32_t code;
    bool stale;

    // Not 0: the character can't be made, and this is why. Such a record stays in the cache.
    std::uint16_t error;

    bool fromStrike;  // the bitmap is one of the font's own

    // Both kinds.
    std::uint16_t escapement;                // advance in design units
    std::uint16_t unitsPerEmX, unitsPerEmY;  // design units an em
    std::uint16_t metricsA;                  // whole-pixel advance in 1/16 pixel; 0 = not whole
    std::int32_t metricsB, metricsC;         // x and y advance, 16.16 pixels
    std::uint32_t dataSize;                  // bytes after the record; 0 = blank

    // A bitmap: `rows` rows of `bytesPerRow` bytes from top to bottom, the most significant bit
    // of a byte leftmost. Rows may have white columns beyond `width`.
    std::uint16_t bytesPerRow, rows;
    std::int16_t width, height;
    std::int32_t originX;  // left edge of the bitmap right of the glyph origin, 1/16 pixel
    std::int32_t originY;  // top edge of the bitmap above the glyph origin, 1/16 pixel

    // An outline: a coordinate value v stands for v * 2^unitExponent pixels, y up.
    std::int16_t unitExponent;
    std::uint32_t contourCount, pointCount, segmentCount;
    FzenBox box;

    std::uint8_t* data() { return reinterpret_cast<std::uint8_t*>(this + 1); }
    const std::uint8_t* data() const { return reinterpret_cast<const std::uint8_t*>(this + 1); }

    // The parts of an outline's data, in their order in memory.
    const FzenPoint* points() const { return reinterpret_cast<const FzenPoint*>(data()); }
    const FzenContour* contours() const {
        return reinterpret_cast<const FzenContour*>(points() + pointCount);
    }
    const std::uint8_t* segments() const {
        return reinterpret_cast<const std::uint8_t*>(contours() + contourCount);
    }
};
