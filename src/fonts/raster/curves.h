/*
 * Turns quadratic and cubic curves into lines. fzenQuadSplit and fzenCubicSplit measure how far a
 * curve bends, get a halving depth from that, emit the points between the ends by recursion and
 * then the end point itself, unrounded. Points come in order along the curve, and the first
 * nonzero answer of the callback stops the work and is passed back.
 */
#pragma once

#include <cstdint>
#include <cstdlib>

#include "fonts/core/char_record.h"

// Curves become lines by halving them all to one depth, which follows from how far the curve
// leaves its chord: each level allows four times the deviation. `line` is called with each new
// point, the end point last, and answers 0 to go on. Coordinates have `shift` fraction bits.

namespace fzenCurves {

// The smaller distance plus twice the larger: a cheap measure of length.
inline std::int64_t deviation(std::int64_t x, std::int64_t y) {
    // The result lies between 2 and 2.24 times the true length and needs no square root: 3 and 4
    // give 3 + 8 = 11 for a length of 5.
    x = std::llabs(x);
    y = std::llabs(y);
    return x < y ? x + 2 * y : y + 2 * x;
}

inline int depthFor(std::int64_t distance, int shift) {
    int depth = 0;
    // With shift 0 the limit is 8: a distance of 100 shrinks to 25 and then 6, which gives depth
    // 2.
    for (const std::int64_t limit = std::int64_t{8} << shift; distance > limit; distance >>= 2)
        ++depth;
    return depth;
}

constexpr std::int32_t middle(std::int32_t a, std::int32_t b) {
    // The sum of two 32-bit values needs 64 bits. Halves round up: 1 and 2 give 2.
    return static_cast<std::int32_t>((std::int64_t{a} + b + 1) >> 1);
}

constexpr FzenPoint middle(FzenPoint a, FzenPoint b) {
    return {middle(a.x, b.x), middle(a.y, b.y)};
}

// Emits the points between the ends.
template <class Line>
std::uint16_t fzenQuadSubdivide(FzenPoint start, FzenPoint control, FzenPoint end, int depth,
                                Line& line) {
    // Needs a depth of at least 1, since the centre is emitted in any case. Depth d gives 2^d - 1
    // points.
    const FzenPoint left = middle(start, control);
    const FzenPoint right = middle(control, end);
    const FzenPoint centre = middle(left, right);
    std::uint16_t error = depth > 1 ? fzenQuadSubdivide(start, left, centre, depth - 1, line) : 0;
    if (!error)
        error = line(centre);
    if (!error && depth > 1)
        error = fzenQuadSubdivide(centre, right, end, depth - 1, line);
    return error;
}

constexpr std::int32_t weighted(std::int64_t a, std::int64_t b, std::int64_t c) {
    // Rounds once, where a middle of two middles would round twice.
    return static_cast<std::int32_t>((a + 2 * b + c + 2) >> 2);
}

template <class Line>
std::uint16_t fzenCubicSubdivide(FzenPoint p0, FzenPoint c1, FzenPoint c2, FzenPoint p1, int depth,
                                 Line& line) {
    const auto half = [](std::int64_t a, std::int64_t b) {
        return static_cast<std::int32_t>((a + b) >> 1);
    };
    const auto centreOf = [](std::int64_t a, std::int64_t b, std::int64_t c, std::int64_t d) {
        return static_cast<std::int32_t>((a + 3 * (b + c) + d + 4) >> 3);
    };
    // The left half recurses, and the right half becomes the next turn of the loop. Depth 0 emits
    // nothing, so fzenCubicSplit need not test for it.
    for (; depth > 0; --depth) {
        const FzenPoint centre{centreOf(p0.x, c1.x, c2.x, p1.x), centreOf(p0.y, c1.y, c2.y, p1.y)};
        std::uint16_t error = 0;
        if (depth > 1)
            error = fzenCubicSubdivide(p0, {half(p0.x, c1.x), half(p0.y, c1.y)},
                                       {weighted(p0.x, c1.x, c2.x), weighted(p0.y, c1.y, c2.y)},
                                       centre, depth - 1, line);
        if (!error)
            error = line(centre);
        if (error)
            return error;
        p0 = centre;
        // c1 must be set before c2, because it is made from the old c2.
        c1 = {weighted(c1.x, c2.x, p1.x), weighted(c1.y, c2.y, p1.y)};
        c2 = {half(c2.x, p1.x), half(c2.y, p1.y)};
    }
    return 0;
}

}  // namespace fzenCurves

template <class Line>
std::uint16_t fzenQuadSplit(FzenPoint start, FzenPoint control, FzenPoint end, int shift,
                            Line&& line) {
    // This is 0 when the control point lies midway between the ends, and the curve is then one
    // line. Points 0 0, 50 100 and 100 0 at shift 0 give 4 * 400 = 1600, depth 4 and so 16 lines.
    const std::int64_t distance =
        4 * fzenCurves::deviation(std::int64_t{start.x} - 2 * std::int64_t{control.x} + end.x,
                                  std::int64_t{start.y} - 2 * std::int64_t{control.y} + end.y);
    if (const int depth = fzenCurves::depthFor(distance, shift)) {
        if (const std::uint16_t error =
                fzenCurves::fzenQuadSubdivide(start, control, end, depth, line))
            return error;
    }
    return line(end);
}

template <class Line>
std::uint16_t fzenCubicSplit(FzenPoint start, FzenPoint c1, FzenPoint c2, FzenPoint end, int shift,
                             Line&& line) {
    const std::int64_t first = fzenCurves::deviation(2 * std::int64_t{c1.x} - start.x - c2.x,
                                                     2 * std::int64_t{c1.y} - start.y - c2.y);
    const std::int64_t second = fzenCurves::deviation(2 * std::int64_t{c2.x} - c1.x - end.x,
                                                      2 * std::int64_t{c2.y} - c1.y - end.y);
    // The end that bends more decides the depth for the whole curve.
    const int depth = fzenCurves::depthFor(48 * (first > second ? first : second), shift);
    if (const std::uint16_t error = fzenCurves::fzenCubicSubdivide(start, c1, c2, end, depth, line))
        return error;
    return line(end);
}
