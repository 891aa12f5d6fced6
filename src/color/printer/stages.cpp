// Around the model of a printer stand its linearisation curves, on the side of the device, and for
// the colorimetric intents what gives its colours the cast of the medium again.
#include "color/printer/stages.h"

#include "color/printer/four_inks.h"
#include "color/printer/many_inks.h"
#include "color/printer/three_inks.h"
#include "color/science/spaces.h"
#include "color/transform/link_state.h"

namespace {

CmmStatus buildModel(CmmPrinterModel& model, const CmmWcsDevice& device, CmmDirection direction) {
    constexpr uint32_t kResolution = 32;
    const uint32_t inks = device.samples.inputs;
    switch (device.kind) {
        // The model of three inks makes stages of three channels whatever the samples hold, so
        // fewer are refused here. A chart with a fourth ink is cut to the rows where that ink is
        // within 0.1 of 0.
        case CmmDeviceKind::Printer3:
            return inks < 3 ? CMM_INVALID
                            : CmmPrinterModel3Create(model, CmmSamplesAtLevel(device.samples, 0),
                                                     direction, device.totalInk, kResolution);
        case CmmDeviceKind::Printer4:
        case CmmDeviceKind::EBook:
            return inks != 4 ? CMM_INVALID
                             : CmmPrinterModel4Create(model, device, direction, kResolution);
        case CmmDeviceKind::PrinterN:
            return CmmPrinterModelNCreate(model, device, direction);
        default:
            return CMM_UNSUPPORTED_KIND;
    }
}

// The cast comes first: only once it is back does the paper have the colour `axis.white`, which
// the scaling is given. The absolute intent stops after the cast.
void CmmColorimetricStagesAdd(CmmObjectList& pipeline, const CmmNeutralAxis& axis,
                              uint32_t intent) {
    if (intent == CMM_INTENT_RELATIVE || intent == CMM_INTENT_ABSOLUTE)
        pipeline.append(CmmParamStageCreate(CmmNeutralAxisRestore, 3, 3, &axis, sizeof axis));
    if (intent == CMM_INTENT_RELATIVE && std::ranges::min(axis.white) > 0) {
        pipeline.append(
            CmmParamStageCreate(CmmMediaWhiteScale, 3, 3, axis.white.data(), sizeof axis.white));
    }
}

}  // namespace

CmmStatus CmmPrinterStagesAdd(CmmObjectList& pipeline, const CmmWcsDevice& device,
                              CmmDirection direction, uint32_t intent, CmmStagePtr* gamut) {
    CmmPrinterModel model;
    // The model is complete before anything is appended, so a failure here leaves the pipeline as
    // it was.
    CMM_TRY(buildModel(model, device, direction));
    const bool knownInks = device.kind != CmmDeviceKind::PrinterN;
    if (direction == CmmDirection::ToPcs) {
        // The curve leads from the model's values to those of the device. It is inverted here and
        // used as it is on the way back.
        if (device.linearization)
            pipeline.append(CmmCurveInvert(device.linearization));
        pipeline.append(model.stage);
        if (knownInks)
            CmmColorimetricStagesAdd(pipeline, model.axis, intent);
        return CMM_OK;
    }
    // A caller that passes `gamut` gets no darkening stage. For PrinterN the pointer also stays
    // untouched, because those models may have several boundaries and not one to hand over.
    if (!gamut)
        pipeline.append(CmmGamutDescentStageCreate(model.gamuts));
    else if (knownInks)
        *gamut = CmmGamutClipStageCreate(model.gamuts[0]);
    pipeline.append(model.stage);
    if (device.linearization)
        pipeline.append(device.linearization);
    return CMM_OK;
}
