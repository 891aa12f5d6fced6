#pragma once

#include <cstdint>

#include "fonts/own/collection_program.h"
#include "fonts/own/outline_buffer.h"

// Joins the points of a collection's glyph with its lines and curves.

// 16.16; x' = xx x + yx y, y' = xy x + yy y.
struct FzenCocMatrix {
    std::int32_t xx, xy, yx, yy;
};

// How the points of a part get to the device: moved, then multiplied.
struct FzenCocOrient {
    FzenPoint offset;
    FzenCocMatrix matrix;
    bool reflected;  // the part is mirrored within its glyph, and runs the other way round
};

// The matrix that first turns or mirrors by an orientation (fzenOrient), and then applies `matrix`.
FzenCocMatrix fzenCocOrientMatrix(unsigned orientation, FzenCocMatrix matrix);

FzenPoint fzenCocMatrixApply(const FzenCocMatrix& matrix, FzenPoint point);

// Writes the contours of `points`. `segments` describes them with the shapes in the tables of
// `font`; `slant` is as for fzenCocGlyphDecode. Throws FzenFailure.
void fzenCocSegmentsDecode(const FzenCocPoints& points, const FzenCocBytes& segments,
                           const FzenCocFont& font, std::int32_t slant, const FzenCocOrient& orient,
                           FzenOwnOutline& outline);
