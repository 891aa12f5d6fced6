// Displays: three curves and a matrix. All operations answer CMM_INVALID for samples from which no
// model follows, and append nothing when they fail.
#pragma once

#include "color/core/stage.h"
#include "color/profiles/tables.h"
#include "color/transform/profile_object.h"

struct CmmWcsDevice;

// Appends the stages from RGB to 'XYZ ', or back, fitted to measured ramps of the primaries and of
// grey.
CmmStatus CmmDisplayStagesAdd(CmmObjectList& pipeline, const CmmWcsDevice& device,
                              CmmDirection direction);

// The same for a virtual device, whose six rows give its primaries and its curve.
CmmStatus CmmVirtualStagesAdd(CmmObjectList& pipeline, const CmmWcsDevice& device,
                              CmmDirection direction);

// Gives the profile the colorant and curve tags of a display of either sort, in the forms that the
// version in its header asks for.
CmmStatus CmmDisplayTagsSet(const CmmWcsDevice& device, CmmProfile& profile);
