// Stages at the end of a link that keep special colours from what a purely colorimetric conversion
// does to them. They take the new device values, and behind them values of the source that
// travelled along (CmmLink).
#pragma once

#include "color/transform/link_state.h"

enum class CmmKSource { Lab, Cmyk };

// Black and grey get black ink only, in the lightness of the converted colour. `handOn` leaves the
// source's values behind the colour for the next stage.
CmmStatus CmmKPreserveAdd(CmmLinkState& state, const CmmProfile& destination, CmmKSource source,
                          bool handOn);

// The share of black in a CMYK source survives in the CMYK destination.
CmmStatus CmmKeepBlackAdd(CmmLinkState& state, const CmmProfile& destination, bool handOn);

// Colours of one or two pure inks, white and black get no ink that the source did not have. Both
// spaces must have primaries.
void CmmPurePrimariesAdd(CmmLinkState& state, uint32_t sourceSpace);

// Whether the first three channels of a space are red, green and blue or their complements.
bool CmmSpaceHasPrimaries(uint32_t space);

// Converts to Lab, where colours outside the destination's gamut lose saturation, the more the
// further out they are.
CmmStatus CmmGamutDesaturateAdd(CmmLinkState& state, const CmmProfile& destination);
