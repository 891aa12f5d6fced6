// Curves through given points: the tone curves of plug-in data and plug-in models.
#pragma once

#include <cstdint>
#include <span>

#include "color/core/stage.h"

// Point after point; a point has `components` values for every channel, first the x of all
// channels, then their y, then whatever else.
struct CmmCurvePoints {
    uint32_t channels = 0;
    std::span<const float> values;
    uint32_t components = 2;
};

// A stage with one curve a channel. Points are expected in the order of rising x. By kind:
// - sampled and parametric: the y are the table of CmmChannelStageCreate, the x don't count.
//   Parameters are multiplied by 255, as all values are;
// - Bezier: smooth through the points, with control points kept within 0 to 255 in y;
// - cubic spline: the natural one;
// - spline: from each point a polynomial of `order` terms, 2 at least. Components 2 to `order` are
//   its derivatives at the point; without them it follows the natural spline to the next point.
// Beyond its points a curve stays at their y; only a spline goes on. The inverse of either spline
// is the natural spline of x over y. No points: the identity. CmmCurveInvert inverts every kind.
// CMM_INVALID for an unknown kind, too small an order, or values that make no whole points.
CmmStatus CmmCurveCreate(CmmStagePtr& stage, CmmCurveKind kind, const CmmCurvePoints& points,
                         uint32_t order = 0);
