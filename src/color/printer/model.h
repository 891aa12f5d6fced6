// What the models of printers with three, four and more inks have in common.
#pragma once

#include "color/printer/gamut.h"
#include "color/printer/neutral.h"
#include "color/profiles/tables.h"

// A printer in one direction.
struct CmmPrinterModel {
    CmmStagePtr stage;  // from device values to XYZ with a neutral axis, or from 'Jab ' to them
    CmmNeutralAxis axis;
    // Towards the device: one, or with many inks one for each three of them.
    std::vector<CmmGamutBoundaryPtr> gamuts;
};
