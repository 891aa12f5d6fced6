#pragma once

#include <cstdint>
#include <vector>

#include "bitmap/format.h"
#include "foundation/rect.h"
#include "foundation/vector.h"
#include "tree/vector.h"

struct xamlPen_t;

// An edge of a polygon on its way down the rows. Its x at the centre of row r is start + r slope.
struct ScanEdge {
    double start;
    double slope;
    float x;          // in the current row
    int32_t lastRow;  // inclusive
    int32_t winding;  // 1 down, -1 up
    uint32_t next;    // of those that begin in the same row; 0 ends the list, i is edge i - 1
};

// A line of a thin pen, and where it may mark pixels.
struct ThinLine {
    cmnVec2 from;
    cmnVec2 to;
    cmnRectInt marked;
};

// What scan conversion needs besides the shape. The buffers are kept from shape to shape, so that
// nothing is allocated per edge or row. The drawing walker derives from this.
struct ScanContext {
    template <class T>
    using Vector = xamlVector<T>;

    // The format outlives the context; its id is pntFormatMask.
    ScanContext(const pntFormat_t& maskFormat, uint32_t xRes, uint32_t yRes)
        : maskFormat(&maskFormat), xRes(xRes), yRes(yRes) {}

    const pntFormat_t* maskFormat;  // of the coverage masks made here
    uint32_t xRes;                  // of the device, in dots per inch
    uint32_t yRes;
    // Set while a thin stroke is drawn: shapes are then drawn as lines of this pen's
    // deviceThickness.
    const xamlPen_t* thinPen = nullptr;

    // The runs of the last scanConvert, as a run plane of a coverage mask holds them (pntPlane_t).
    Vector<uint32_t> rowEnds;
    Vector<uint16_t> runs;

    Vector<ScanEdge> edges;
    Vector<uint32_t> firstOfRow;  // edges that begin in each row, see ScanEdge::next
    Vector<ScanEdge> active;
    Vector<ScanEdge> starting;
    Vector<ThinLine> lines;
};
