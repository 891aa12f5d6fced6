// Printers of three colorants, RGB or CMY; also the part without black of those that have four.
#pragma once

#include "color/printer/model.h"

// The samples whose fourth colorant is within 0.1 of the level, without that colorant. All of
// them, when they have only three.
CmmSampleSet CmmSamplesAtLevel(const CmmSampleSet& samples, float level);

// Makes the samples' axis neutral and fits a smooth function from device values to XYZ to them.
// CMM_INVALID when they are too few, or too much alike.
CmmStatus CmmPrinterFit(CmmPrinterModel& model, CmmSampleSet& samples);

// `resolution` is that of the gamut boundary. Colorants add up to `totalInk` at most.
CmmStatus CmmPrinterModel3Create(CmmPrinterModel& model, CmmSampleSet samples,
                                 CmmDirection direction, double totalInk, uint32_t resolution);

// Scales three colorants so that the strongest colour of their proportions just meets the budget,
// and lighter ones change less and less; and back. Without any budget there is no ink.
CmmTriple CmmInkLimit(double budget, const CmmTriple& inks);
CmmTriple CmmInkUnlimit(double budget, const CmmTriple& inks);
