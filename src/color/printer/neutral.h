// The axis from a printer's black to its white. The models are fitted to samples that were moved so
// that this axis is neutral; the colorimetric intents move their results back.
#pragma once

#include "color/core/model_stage.h"
#include "color/science/spaces.h"
#include "color/wcs/device.h"

struct CmmNeutralAxis {
    CmmTriple white = CMM_D50, black = {0, 0, 0};  // XYZ
    CmmTriple whiteJab = {255, 128, 128}, blackJab = {0, 128, 128};
    float lowestJ = 255, highestJ = 0;  // of all samples
};

// An XYZ colour in 'Jab ', under the engine's own viewing conditions.
CmmTriple CmmJabOf(std::span<const float, 3> xyz);

// The square of the chroma of a 'Jab ' colour.
inline float CmmChromaSquared(const CmmTriple& jab) {
    return (jab[1] - 128) * (jab[1] - 128) + (jab[2] - 128) * (jab[2] - 128);
}

// Finds white and black, and changes the samples' colours: none stays beyond those two in
// lightness, and those near the axis become neutral. Without a white or a black the samples stay.
CmmNeutralAxis CmmNeutralAxisAnalyse(CmmSampleSet& samples);

// Moves an XYZ colour near the axis to, or towards, the grey of D50.
void CmmNeutralAxisCorrect(std::span<float, 3> xyz, const CmmNeutralAxis& axis);

// A stage function that gives XYZ colours near grey the cast of the axis, a CmmNeutralAxis.
void CmmNeutralAxisRestore(const float* in, float* out, const void* axis);
