// Stages from the curves, colorants, white and black points of profiles without lookup tables, and
// those that fit the connection spaces of two profiles to each other.
#pragma once

#include "color/core/stage.h"
#include "color/profiles/tables.h"
#include "color/transform/profile_object.h"

// All of these append to the pipeline, and nothing when they fail. CMM_TAG_MISSING when the profile
// lacks a tag that the stage needs.

// Grey or colour curves: 'kTRC', or 'rTRC', 'gTRC' and 'bTRC'.
CmmStatus CmmTrcStagesAdd(CmmObjectList& pipeline, const CmmProfile& profile,
                          CmmDirection direction, uint32_t channels);

// 'rXYZ', 'gXYZ' and 'bXYZ', with device white brought to D50 exactly. CMM_SINGULAR for colorants
// that do not span a space.
CmmStatus CmmColorantMatrixAdd(CmmObjectList& pipeline, const CmmProfile& profile,
                               CmmDirection direction);

// XYZ relative to the medium's white ('wtpt') to absolute XYZ, or back. Nothing for a profile
// without a usable white.
CmmStatus CmmMediaWhiteAdd(CmmObjectList& pipeline, const CmmProfile& profile,
                           CmmDirection direction);

// Maps the medium's black ('bkpt') to 0, or back. Nothing for a profile without a usable black.
CmmStatus CmmBlackPointStageAdd(CmmObjectList& pipeline, const CmmProfile& profile,
                                CmmDirection direction);

// XYZ with 0 as its perceptual black to the black of version 4, or back.
void CmmPerceptualBlackAdd(CmmObjectList& pipeline, bool toVersion4);

// Between grey and a connection space, after and before the grey curve.
void CmmGrayInputAdd(CmmObjectList& pipeline, uint32_t pcs);
void CmmGrayOutputAdd(CmmObjectList& pipeline, uint32_t pcs);
