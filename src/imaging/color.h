#pragma once

#include "color/core/pixel_buffer.h"
#include "color/core/work.h"
#include "color/transform/profile_object.h"
#include "device/imo.h"

// IMX_ERR_*, or the number of a system error. The profile stays null for IMX_SOURCE_NONE.
int32_t ImxCmmProfileSourceLoad(const ImxSource& source, CmmProfilePtr& profile);

// Of this thread: what the engine does in a job is its page's work, whoever asks for it.
CmmMeter imxMeter();

// The bitmap's first plane as the colour engine sees images; false when it is none.
bool imxDescribeImage(const IMO_BITMAP& bitmap, CmmPixelBuffer& buffer);
