// Cameras and scanners: a model fitted to samples of device RGB and the XYZ measured for them.
// Both operations answer CMM_INVALID for samples from which no model follows.
#pragma once

#include "color/core/stage.h"
#include "color/transform/profile_object.h"

struct CmmWcsDevice;

// Appends the stage from RGB to 'XYZ '; nothing on failure. There is none for the way back.
CmmStatus CmmSampleStagesAdd(CmmObjectList& pipeline, const CmmWcsDevice& device);

// Gives the profile the colorant and curve tags that stand in for the model.
CmmStatus CmmSampleTagsSet(const CmmWcsDevice& device, CmmProfile& profile);
