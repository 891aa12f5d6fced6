// Printers of three colorants and black, and screens of red, green, blue and white.
#pragma once

#include "color/printer/model.h"

// Requires samples of four colorants. `resolution` is that of the gamut boundary.
CmmStatus CmmPrinterModel4Create(CmmPrinterModel& model, const CmmWcsDevice& device,
                                 CmmDirection direction, uint32_t resolution);
