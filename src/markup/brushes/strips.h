#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "foundation/rect.h"
#include "markup/brushes/solid.h"

struct xamlBrushJob;

// What a gradient is painted in: strips, each in one colour, that follow each other along the
// gradient. The last one has no end and is also all that lies in no other.
struct xamlGradientStrips {
    xamlVector<double> ends;  // along the gradient, of all but the last one
    xamlVector<cmnRef<xamlSolidColorBrush>> colors;
    // Too narrow for the patterns by which devices with few colours mix others.
    bool fine = false;

    uint32_t at(double t) const;
};

// Where the strips lie in rows of device pixels.
class xamlStripRows {
  public:
    struct Run {
        int32_t end;  // counted from the left edge
        uint32_t strip;
    };

    virtual ~xamlStripRows() = default;
    // From left to right: the first run begins at the left edge, each other one at the end of the
    // one before, the last one ends at the width. Some may be empty. Valid until the next call.
    virtual std::span<const Run> at(int32_t y) = 0;
    // Whether the first strip may lie between two rows, y0 and y1 included, whatever lies in these.
    virtual bool beginsBetween(int32_t /*y0*/, int32_t /*y1*/) const { return false; }
};

void xamlPaintStrips(const xamlGradientStrips& strips, xamlStripRows& rows,
                     const xamlBrushJob& job);
// One strip that covers all.
void xamlPaintStrip(xamlSolidColorBrush& color, const xamlBrushJob& job);
