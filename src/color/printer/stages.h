// The stages of a printer that is described by measurements.
#pragma once

#include <cstdint>

#include "color/core/stage.h"
#include "color/profiles/tables.h"

struct CmmWcsDevice;

// Appends the stages from device values to 'XYZ ', or from 'Jab ' to device values; nothing on
// failure. CMM_INVALID for samples from which no model follows, for more than eight inks, and
// towards a device of fewer than three; CMM_UNSUPPORTED_KIND for a device that is no printer.
//
// `gamut` is for a caller that puts a gamut mapping in front. Towards a printer of three or four
// inks it receives the boundary to clip colours with: a stage from J, a, b to J, a, b, with J from
// 0 to 255 and a, b around 0. Without it, colours too light for their chroma are darkened first.
CmmStatus CmmPrinterStagesAdd(CmmObjectList& pipeline, const CmmWcsDevice& device,
                              CmmDirection direction, uint32_t intent,
                              CmmStagePtr* gamut = nullptr);
