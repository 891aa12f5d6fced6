#pragma once

#include <cstdint>

#include "bitmap/plane.h"

// Makes `record` an endless plane that marks pixels as text, graphics or image, as the hints
// (IMO_HINT_TYPE_*) tell. With a tag plane of 24 bits and a uniform alpha plane beside it, the tag
// is weighted by that alpha. Bands and textures get their tags from here.
void pntTagFillInit(uint32_t hints, const pntPlaneFormat_t& tagFormat, pntPlane_t& record,
                    const pntPlaneFormat_t* alphaFormat = nullptr,
                    const pntPlane_t* alpha = nullptr);
