// The tags by which a profile made of a device model also serves as one of curves and colorants.
#pragma once

#include <functional>

#include "color/core/model_stage.h"
#include "color/profiles/tags.h"
#include "color/transform/profile_object.h"

// The nearest s15Fixed16 number towards 0.
int32_t CmmFixedOf(double value);

// 1025 values of a function from 0..1 to 0..1.
CmmCurveTag CmmCurveTagOf(const std::function<double(double)>& curve);

// Sets 'rXYZ' and 'rTRC' for channel 0, and so on. The colorant is in the XYZ encoding.
CmmStatus CmmShaperTagsSet(CmmProfile& profile, size_t channel, const CmmTriple& colorant,
                           const CmmTagType& curve);
