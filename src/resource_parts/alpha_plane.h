#pragma once

#include <cstdint>

#include "resource_parts/image.h"

// Fills the alpha plane of a decoded rectangle from the image's transparency: `width` pixels in
// each of `height` rows, the plane's first bit or byte for the first column.
void xpsFillAlphaPlane(const xpsImageInfo& info, uint32_t width, uint32_t height,
                       const xpsImageRows& pixels, const xpsImageRows& alpha);
