// A link between profiles, and its two halves: from device values to the connection space, and from
// there to device values.
#pragma once

#include "color/transform/link_state.h"

// What one link is to do, and what its halves tell each other.
struct CmmLink {
    uint32_t intent = CMM_INTENT_DEFAULT;
    uint32_t flags = 0;

    // The values that travel behind the colour for the stages that preserve something (preserve.h):
    // first L, a, b of the colour, then the device values of the first profile.
    bool carriesLab = false;
    uint32_t carriedSpace = 0;  // of the device values; 0: none

    uint32_t inputVersion = 0;      // of the profile on the input side; 0: none
    bool inputBlackLifted = false;  // its connection space has the perceptual black of version 4
};

// Appends the stages from the first profile to the second, which may be null. With CMM_FLAG_WCS a
// profile's WCS models serve where it has some that can be built, else its other tags; when these
// fail, too, the status is that of the models. For lack of memory nothing else serves.
CmmStatus CmmPipelineAddProfile(CmmLinkState& state, uint32_t intent, uint32_t flags,
                                const CmmProfile& first, const CmmProfile* second);

// Appends a profile from its device values to its connection space; a device link or an abstract
// profile as a whole.
CmmStatus CmmInputStagesAdd(CmmLinkState& state, const CmmProfile& profile, CmmLink& link);

// Appends a profile from the state's current space to its device values.
CmmStatus CmmOutputStagesAdd(CmmLinkState& state, const CmmProfile& profile, const CmmLink& link);

// The profile's tag of a family ('A2B0', 'B2A0') that serves the intent best, or null.
const CmmTagEntry* CmmLutTagFind(const CmmProfile& profile, uint32_t family, uint32_t intent);

// Appends the conversion from the current space, which must be one that the engine converts
// itself. CMM_CANNOT_JOIN when there is none.
CmmStatus CmmSpaceConvert(CmmLinkState& state, uint32_t to);
