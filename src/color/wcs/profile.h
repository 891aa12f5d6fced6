// A WCS document as a profile.
#pragma once

#include <span>

#include "color/transform/profile_object.h"

// The tag that holds a profile's documents (CmmWcsTag), and their places in it.
constexpr uint32_t CMM_WCS_TAG = CmmSignature("MS00");
constexpr uint32_t CMM_WCS_MAX_BYTES = 64 << 20;  // of that tag, and of a document by itself
enum CmmWcsSlot {
    CMM_SLOT_DEVICE,
    CMM_SLOT_APPEARANCE,
    CMM_SLOT_PERCEPTUAL,  // the gamut map models
    CMM_SLOT_COLORIMETRIC,
    CMM_SLOT_SATURATION,
    CMM_SLOT_COUNT,
};

// A new profile that holds the document, with its description and author as tags. A device model
// also gives the header, the white and the black point and, unless it is a printer, the curves and
// colorants that come nearest to it. Opens no file. Fails as CmmWcsParse does, and with CMM_INVALID
// for measurements from which no such tags follow.
CmmStatus CmmWcsProfileRead(CmmProfile& profile, std::span<const uint8_t> document);
