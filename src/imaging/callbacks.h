#pragma once

#include "device/imo.h"

// What a device module gets at its start, along with the job's pntOut as its host. All functions
// are also exported under their names, but the three for transforms by bands.
extern const ImxCallbackTable imxCallbacks;

ImxCmmTransform* ImxCmmTransformCreate(const ImxSource* profile);
void ImxCmmTransformDestroy(ImxCmmTransform* transform);
int32_t ImxCmmTransformApplyImage(ImxCmmTransform* transform, const IMO_BITMAP* source,
                                  IMO_BITMAP* destination, uint32_t band);
