// The XML documents of the Windows Color System (WCS): device models, gamut map models and
// appearance models, with this system's plug-in data ("kel:") for printers and gamut mappings.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "color/science/appearance.h"
#include "color/transform/link_state.h"
#include "color/wcs/device.h"
#include "color/xml/tree.h"

// Marks the plug-in data that are ours.
constexpr std::string_view CMM_PLUGIN_GUID = "{7C1D5E52-93A4-4B6F-8E27-D0F3A96B41C8}";

// One of the two, or neither: colours then stay as they are.
struct CmmWcsGamutMap {
    std::optional<CmmXmlElement> procedure;  // a plug-in model (plugin/model.h), not yet compiled
    CmmProfilePtr profile;                   // an abstract one
    uint32_t space = CmmSignature("Jab ");   // in which it works
};

struct CmmWcsModel {
    std::variant<CmmWcsDevice, CmmWcsGamutMap, CmmCamConditions> body;
    // What the header of a profile would say: class, spaces, intent and illuminant.
    CmmIccHeader header;
    std::optional<std::string> description, author;
};

// Reads a document. Elements are known by their prefixes ("cdm:", "gmm:", "cam:"), not by their
// namespaces. A gamut mapping may stand in a file, an abstract profile or XML, which `files` is
// asked for; a file that is missing or of no use leaves the model without a mapping.
// CMM_NOT_A_PROFILE for data that are no such document, or lack a device's measurements;
// CMM_INVALID for more than CMM_WCS_MAX_SAMPLES samples or more than 4096 points in a curve.
CmmStatus CmmWcsParse(CmmWcsModel& model, std::span<const uint8_t> document,
                      const CmmFileReader& files = {});
