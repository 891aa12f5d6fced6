// WCS documents for tests.
#pragma once

#include "color/plugin/test_models.h"
#include "color/profiles/test_profiles.h"
#include "color/wcs/documents.h"
#include "color/wcs/profile.h"

inline const std::string kOurPlugin = "GUID='" + std::string(CMM_PLUGIN_GUID) + "'";

// `more` stands behind the device element, as a sibling inside the model, not among the
// measurements.
inline std::string deviceModel(const std::string& device, const std::string& measurements,
                               const std::string& more = "") {
    return element("cdm:ColorDeviceModel",
                   element("cdm:" + device, element("cdm:MeasurementData", measurements)) + more);
}

// The primaries and the curve of sRGB, with the white of D50.
inline std::string virtualSrgb(const std::string& more = "") {
    // The primaries add up to the white on a scale of 100, for example Y = 22.249 + 71.687 +
    // 6.061, about 100. A change to one of them needs a matching change to the white.
    return deviceModel("RGBVirtualDevice",
                       "<cdm:WhitePrimary X='96.42' Y='100' Z='82.49'/>"
                       "<cdm:RedPrimary X='43.607' Y='22.249' Z=' 1.392'/>"
                       "<cdm:GreenPrimary X='38.515' Y='71.687' Z=' 9.708'/>"
                       "<cdm:BluePrimary X='14.307' Y=' 6.061' Z='71.410'/>"
                       "<cdm:BlackPrimary X='0' Y='0' Z='0'/>"
                       "<cdm:GammaOffsetGainLinearGain Gamma='2.4' Offset='0.052133' "
                       "Gain='0.947867' LinearGain='0.077399' TransitionPoint='0.04045'/>",
                       more);
}

// Writes both the baseline and the plug-in element, even if one is empty. A test of the baseline
// alone therefore passes empty plug-in data.
inline std::string gamutMapModel(const std::string& pluginData, const std::string& baseline = "") {
    return element("gmm:GamutMapModel",
                   element("gmm:DefaultBaselineGamutMapModel", baseline) +
                       element("gmm:PlugInGamutMapModel", element("kel:KELPlugInData", pluginData),
                               kOurPlugin));
}

// `space` names the space in which the procedure takes and gives its colours.
inline std::string inlineMapping(const std::string& nodes, const std::string& space = "Lab") {
    return gamutMapModel(element("kel:GamutMappingConfiguration",
                                 procedure(nodes, "StimulusCodes='" + space + "'")));
}

// Only the name is stored. The content has to come from the file reader that is passed when the
// world is created.
inline std::string fileMapping(const std::string& name, const std::string& baseline = "") {
    return gamutMapModel("<kel:GamutMappingConfigurationFile Name='" + name + "'/>", baseline);
}

// A file of mappings with one procedure, which gives one colour.
inline std::string mappingFile(const std::string& mapping, const std::string& lab) {
    // The constant colour shows in the result whether this procedure was chosen; `mapping` is the
    // code by which it is found.
    return element(
        "KEL", element("ObjectList",
                       procedure(values(3, lab), "StimulusCodes='Lab' InfoCode='" + mapping + "'"),
                       "InfoCode='GamutMapping'"));
}

// A copy of the profile with documents in the order of their slots.
inline CmmProfilePtr withDocuments(const CmmProfile& profile,
                                   const std::array<std::string, CMM_SLOT_COUNT>& documents) {
    // A list with fewer documents than slots leaves the rest as empty strings, and so as empty
    // slots. The profile passed in is not changed.
    CmmWcsTag tag;
    for (size_t slot = 0; slot < documents.size(); slot++)
        tag.documents[slot] = bytesOf(documents[slot]);
    auto copy = std::make_shared<CmmProfile>(profile);
    setTag(*copy, CMM_WCS_TAG, tag);
    return copy;
}
