// Conversions of one colour from one colour space to another, with the signature of stage functions
// (core/stage.h). Values are on the scale of 0 to 255 in the space's encoding. `in` and `out` have
// three values each and do not overlap.
#pragma once

#include <array>

// The white of the connection spaces, in the XYZ encoding.
constexpr std::array<float, 3> CMM_D50 = {122.9355f, 127.5f, 105.17474f};

// White point: three floats in the XYZ encoding; null is D50.
void CmmLabToXyz(const float* in, float* out, const void* white);
void CmmXyzToLab(const float* in, float* out, const void* white);
void CmmLuvToXyz(const float* in, float* out, const void* white);
void CmmXyzToLuv(const float* in, float* out, const void* white);
void CmmXyzToSrgb(const float* in, float* out, const void* white);
void CmmSrgbToXyz(const float* in, float* out, const void* white);
void CmmXyzToRgbd(const float* in, float* out, const void* white);
void CmmRgbdToXyz(const float* in, float* out, const void* white);

// These take no parameters.
void CmmCartesianToPolar(const float* in, float* out, const void*);
void CmmPolarToCartesian(const float* in, float* out, const void*);
void CmmXyzToYxy(const float* in, float* out, const void*);
void CmmYxyToXyz(const float* in, float* out, const void*);
void CmmRgbToHls(const float* in, float* out, const void*);
void CmmHlsToRgb(const float* in, float* out, const void*);
void CmmSrgbToRgbd(const float* in, float* out, const void*);
void CmmRgbdToSrgb(const float* in, float* out, const void*);
void CmmSrgbToYcbcr(const float* in, float* out, const void*);
void CmmYcbcrToSrgb(const float* in, float* out, const void*);

// XYZ colours against the white or the black of a medium: three floats, required.
void CmmMediaWhiteScale(const float* in, float* out, const void* mediaWhite);
void CmmMediaWhiteUnscale(const float* in, float* out, const void* mediaWhite);
void CmmBlackPointAdd(const float* in, float* out, const void* blackPoint);
void CmmBlackPointRemove(const float* in, float* out, const void* blackPoint);

// Brings XYZ colours outside a wide RGB gamut to its surface.
void CmmWideGamutClip(const float* in, float* out, const void*);
