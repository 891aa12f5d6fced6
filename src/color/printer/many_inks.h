// Printers that are described by a number of colorants, whatever those are.
#pragma once

#include "color/printer/model.h"

constexpr uint32_t CMM_MAX_PRINTER_INKS = 8;

// CMM_INVALID for too many colorants, and towards a device of fewer than three. Of more than three,
// a colour gets three at a time, and never the last.
CmmStatus CmmPrinterModelNCreate(CmmPrinterModel& model, const CmmWcsDevice& device,
                                 CmmDirection direction);
