// The document is kept byte for byte and parsed again for every world; the other tags serve those
// who don't ask for its models.
#include "color/wcs/profile.h"

#include <algorithm>

#include "color/core/numbers.h"
#include "color/profiles/icc.h"
#include "color/profiles/tags.h"
#include "color/wcs/display.h"
#include "color/wcs/documents.h"
#include "color/wcs/measured.h"

namespace {

CmmStatus setTag(CmmProfile& profile, uint32_t signature, const CmmTagType& tag) {
    return CmmProfileTagSet(profile, signature, CmmTagTypeWrite(tag));
}

// Only a gamut map gets as far as the intent, and any intent other than relative or saturation
// counts as perceptual. The intent is read from the model, because a gamut map's header is not
// copied to the profile.
CmmWcsSlot slotOf(const CmmWcsModel& model) {
    if (std::holds_alternative<CmmWcsDevice>(model.body))
        return CMM_SLOT_DEVICE;
    if (std::holds_alternative<CmmCamConditions>(model.body))
        return CMM_SLOT_APPEARANCE;
    if (model.header.intent == CMM_INTENT_RELATIVE)
        return CMM_SLOT_COLORIMETRIC;
    return model.header.intent == CMM_INTENT_SATURATION ? CMM_SLOT_SATURATION : CMM_SLOT_PERCEPTUAL;
}

// A printer's ends are its samples of no and of full colorants, any other device's its darkest and
// its lightest one.
CmmStatus setWhiteAndBlack(const CmmWcsDevice& device, bool prints, CmmProfile& profile) {
    const CmmSampleSet& samples = device.samples;
    CmmXyzTag low{}, high{CMM_D50_NUMBER};
    float darkest = 255, lightest = 0;
    for (uint32_t row = 0; row < samples.rows(); row++) {
        // A gamma row holds the parameters of a curve, so its numbers must not compete as a
        // luminance.
        if (samples.isGammaRow(row))
            continue;
        // Compares exactly: a printer's sample at 254.9 is not full. With several matches the last
        // one stays, since a printer's Y values are not compared.
        const auto all = [&](float value) {
            return std::ranges::count(samples.device(row), value) == samples.inputs;
        };
        const float y = samples.xyz(row)[1];
        if (prints ? all(0) : y < darkest) {
            low.xyz = CmmXyzNumber(samples.xyz(row));
            darkest = y;
        }
        if (prints ? all(255) : y > lightest) {
            high.xyz = CmmXyzNumber(samples.xyz(row));
            lightest = y;
        }
    }
    // Without colorants a subtractive device shows its white, so there the low end is the white
    // point and the high end the black one.
    CMM_TRY(setTag(profile, CmmSignature("wtpt"), device.subtractive ? low : high));
    return setTag(profile, CmmSignature("bkpt"), device.subtractive ? high : low);
}

// Goes by the class in the profile's header, which therefore has to be set before. A printer gets
// no tags beyond white and black.
CmmStatus setDeviceTags(const CmmWcsDevice& device, CmmProfile& profile) {
    const uint32_t deviceClass = profile.header.deviceClass;
    CMM_TRY(setWhiteAndBlack(device, deviceClass == CmmSignature("prtr"), profile));
    if (deviceClass == CmmSignature("mntr"))
        return CmmDisplayTagsSet(device, profile);
    return deviceClass == CmmSignature("scnr") ? CmmSampleTagsSet(device, profile) : CMM_OK;
}

}  // namespace

CmmStatus CmmWcsProfileRead(CmmProfile& profile, std::span<const uint8_t> document) {
    CmmWcsModel model;
    // Parsing comes first, so a document that is refused leaves the caller's profile as it was. A
    // failure further down leaves a new profile with only some of its tags.
    CMM_TRY(CmmWcsParse(model, document));
    const CmmWcsDevice* device = std::get_if<CmmWcsDevice>(&model.body);
    profile = CmmProfileCreate();
    if (device) {
        // The whole header is replaced next, so the new profile's magic is carried over into the
        // model's.
        model.header.magic = profile.header.magic;
        profile.header = model.header;
    }
    CmmWcsTag documents;
    documents.documents[slotOf(model)] = document;
    CMM_TRY(setTag(profile, CMM_WCS_TAG, documents));
    if (model.description)
        CMM_TRY(setTag(profile, CmmSignature("desc"), CmmDescriptionTag{*model.description}));
    if (model.author)
        CMM_TRY(setTag(profile, CmmSignature("cprt"), CmmTextTag{*model.author}));
    return device ? setDeviceTags(*device, profile) : CMM_OK;
}
