#pragma once

#include <cstdint>
#include <span>

#include "fonts/own/directory_glyph.h"
#include "fonts/own/outline_buffer.h"

// Writes the contours of a glyph that is mapped to the device's grid, with the curves of the output
// kind: lines for bitmaps and polylines, two quadratic curves for each of the glyph's, or cubic
// ones. Below quality 3 all points are joined by lines.
void fzenOwnContoursWrite(FzenOwnGlyph& glyph, std::uint16_t kind, std::uint8_t quality,
                          FzenOwnOutline& outline);
