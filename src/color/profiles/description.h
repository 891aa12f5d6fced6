// The tags in which a world tells of the profiles that it was made of.
#pragma once

#include "color/transform/link_state.h"

// Notes a profile for the world's description; once for each, in order.
CmmStatus CmmWorldProfileInfo(CmmLinkState& state, const CmmProfile& profile);
// Fills state.tags.
CmmStatus CmmWorldDescribe(CmmLinkState& state);
