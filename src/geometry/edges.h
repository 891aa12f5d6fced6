#pragma once

#include <algorithm>

#include "foundation/rect.h"
#include "tree/shape.h"

// A part of a line, which itself runs from 0 to 1.
struct xamlLinePart {
    double from = 0;
    double to = 1;

    bool isEmpty() const { return !(from <= to); }
};

// What lies inside of the box of the line from p to q.
inline xamlLinePart xamlLineInside(cmnVec2 p, cmnVec2 q, const cmnRect& box) {
    xamlLinePart part;
    const auto cut = [&](double start, double end, double low, double high) {
        if (start != end) {
            const double a = (low - start) / (end - start), b = (high - start) / (end - start);
            part = {std::max(part.from, std::min(a, b)), std::min(part.to, std::max(a, b))};
        } else if (start < low || start > high) {
            part.to = -1;
        }
    };
    cut(p.x, q.x, box.x0, box.x1);
    cut(p.y, q.y, box.y0, box.y1);
    return part;
}
