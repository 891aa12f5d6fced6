// What the functors of plug-in colour models compute. Colours are in ordinary units there:
// lightness from 0 to 100, axes around 0, hues in degrees, XYZ with 1 for the white's Y.
#pragma once

#include <span>

// An operation gets at least the inputs that it names, and exactly its outputs: one, where nothing
// else is said.
using CmmFunctorIn = std::span<const float>;
using CmmFunctorOut = std::span<float>;
using CmmFunctorOperation = void (*)(CmmFunctorIn in, CmmFunctorOut out);

// Of any number of inputs. Select: the first one picks among the others, from 0 on.
void CmmFunctorSelect(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorMultiply(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorAdd(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorMax(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorMin(CmmFunctorIn in, CmmFunctorOut out);

// Of two. A divisor keeps 1e-6 away from 0; a power keeps the sign of its base.
void CmmFunctorDivide(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorDifference(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorGamma(CmmFunctorIn in, CmmFunctorOut out);

// Conditions are 0 when they hold and 1 when they don't. Comparisons take two inputs.
void CmmFunctorLess(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorMore(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorLessOrEqual(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorMoreOrEqual(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorOr(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorAnd(CmmFunctorIn in, CmmFunctorOut out);

// Any number of outputs: the inputs as they are, or within 0 to 255.
void CmmFunctorWatch(CmmFunctorIn in, CmmFunctorOut out);
void CmmFunctorClip(CmmFunctorIn in, CmmFunctorOut out);

// Between two points of three coordinates.
void CmmFunctorDistance(CmmFunctorIn in, CmmFunctorOut out);
// Value, midpoint and width: an S-curve from 0 to 1.
void CmmFunctorContrast(CmmFunctorIn in, CmmFunctorOut out);

// Colour, reference, source and target as L, C, h, and six weights of a quadratic form: the colour
// moves to the target, the more the nearer the reference is to the source. Gives it and the
// reference.
void CmmFunctorColorShift(CmmFunctorIn in, CmmFunctorOut out);

// Colour, reference, three anchors and three targets as J, a, b; three keep factors, three
// exponents and a cross factor: the colour moves to a target, the more the reference consists of
// that target's anchor alone. Gives it and the reference.
void CmmFunctorPureColor(CmmFunctorIn in, CmmFunctorOut out);

// Stage functions (core/stage.h) between ordinary units and the engine's encodings. The way out of
// an encoding clamps to its range.
void CmmLabToEncoded(const float* in, float* out, const void*);
void CmmEncodedToLab(const float* in, float* out, const void*);
void CmmLchToEncoded(const float* in, float* out, const void*);
void CmmEncodedToLch(const float* in, float* out, const void*);
void CmmXyzToEncoded(const float* in, float* out, const void*);
void CmmEncodedToXyz(const float* in, float* out, const void*);
