// Stages from the lookup-table and curve tags of ICC profiles.
#pragma once

#include "color/core/stage.h"
#include "color/core/stream.h"
#include "color/transform/profile_object.h"

// Which way a profile is used.
enum class CmmDirection { ToPcs, FromPcs };

// Makes a stage of one channel from the 'curv' or 'para' element at the stream's position; away
// from the PCS it is the curve's inverse. CMM_BAD_CURVE for other elements.
CmmStatus CmmCurveRead(CmmStagePtr& stage, CmmMemStream& stream, CmmDirection direction);

// Appends the stages of a lookup-table tag ('mft1', 'mft2', 'mAB ', 'mBA ') that leads from one
// colour space to another. CMM_BAD_TABLE for a tag of another type, CMM_INVALID when its channels
// are not those of the two spaces or when its parts do not fit each other. On failure nothing is
// appended.
CmmStatus CmmLutStagesAdd(CmmObjectList& pipeline, const CmmProfile& profile,
                          const CmmTagEntry& tag, uint32_t from, uint32_t to);
