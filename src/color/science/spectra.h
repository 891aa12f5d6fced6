// The space 'SPTR': reflectance from 380 to 730 nm in steps of 10, on the scale of XYZ (127.5
// reflects all light).
#pragma once

#include <array>

#include "color/core/stage.h"

constexpr uint32_t CMM_SPECTRUM_BANDS = 36;
using CmmSpectrum = std::array<float, CMM_SPECTRUM_BANDS>;

enum class CmmObserver { Cie1931, Cie1964 };  // of 2 and of 10 degrees

// The CIE daylight of a correlated colour temperature in kelvin; 100 at 560 nm.
CmmSpectrum CmmDaylightSpectrum(float temperature);

struct CmmSpectralParams {
    CmmObserver observer = CmmObserver::Cie1931;
    CmmSpectrum illuminant = CmmDaylightSpectrum(5000);
};

// The stage from a reflectance to its XYZ. CMM_SINGULAR for an illuminant without luminance.
CmmStatus CmmSpectrumToXyzCreate(CmmStagePtr& stage, const CmmSpectralParams& parameters = {});

// The stage from XYZ to a spectrum of three lines that has it, at the peaks of the observer's
// functions. CMM_SINGULAR also for an illuminant that lacks one of these wavelengths.
CmmStatus CmmXyzToSpectrumCreate(CmmStagePtr& stage, const CmmSpectralParams& parameters = {});
