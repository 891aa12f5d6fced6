// The colour appearance model behind the space 'Jab ', a variant of CIECAM02: 2.55 J, a + 128,
// b + 128.
#pragma once

#include <array>

#include "color/core/stage.h"
#include "color/science/spaces.h"

// How colours are viewed.
struct CmmCamConditions {
    std::array<float, 3> white = CMM_D50;  // in the XYZ encoding
    float adaptingLuminance = 63.66f;      // cd/m²
    float surround = 1.0f;                 // 0.2 and more: average; above 0: dim; else dark
    float adaptation = -1.0f;  // its degree, 0 to 1; negative: it follows from the others
    float background = -1.0f;  // Y, where white has 100; 0 or less: a fifth of the white's
};

// Stage functions between 'XYZ ' and 'Jab '. The parameters are a CmmCamConditions, or null for
// the engine's own conditions: D50 with complete adaptation, which is not quite what a
// CmmCamConditions starts as. Nothing is clamped; every finite colour has a finite result as long
// as the conditions are physical.
void CmmCam02Forward(const float* in, float* out, const void* conditions);
void CmmCam02Inverse(const float* in, float* out, const void* conditions);

// The same as stages, which work out once what follows from the conditions. CMM_INVALID when that
// is no finite model, as for a black white.
CmmStatus CmmCam02ForwardCreate(CmmStagePtr& stage, const CmmCamConditions& conditions);
CmmStatus CmmCam02InverseCreate(CmmStagePtr& stage, const CmmCamConditions& conditions);
