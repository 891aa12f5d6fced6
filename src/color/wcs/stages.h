// The stages of a profile that carries WCS documents.
#pragma once

#include <optional>

#include "color/profiles/tables.h"
#include "color/wcs/documents.h"

// The models of a profile that serve one intent.
struct CmmWcsModelSet {
    CmmWcsDevice device;
    std::optional<CmmCamConditions> appearance;
    CmmWcsGamutMap gamutMap;
};

// Parses the documents in the data of an 'MS00' tag. CMM_NO_WCS_MODEL for a tag of an unknown type,
// CMM_NOT_A_PROFILE for a document that lies outside it or is none, CMM_WRONG_MODEL without a
// device model, CMM_WRONG_GAMUT_MODEL for another document in the place of the gamut map model.
CmmStatus CmmWcsModelsLoad(CmmWcsModelSet& models, std::span<const uint8_t> tag, uint32_t intent,
                           const CmmFileReader& files = {});

// Appends the profile's models: from device values to the header's PCS, or from the state's current
// space through the gamut mapping to device values. Guarded; on failure the state is as it was.
// Besides the above: CMM_NO_WCS_MODEL without the tag, CMM_WRONG_MODEL for a device of other
// channels than the header's, CMM_UNSUPPORTED_KIND for no device, and towards a camera or scanner.
CmmStatus CmmWcsStagesAdd(CmmLinkState& state, const CmmProfile& profile, CmmDirection direction,
                          uint32_t intent);
