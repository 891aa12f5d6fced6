// Pixel buffers in streams. Both operations begin at the stream's position.
#pragma once

#include "color/core/pixel_buffer.h"
#include "color/core/stream.h"

// CMM_UNSUPPORTED for what the format has no room for: more than 32 channels, offsets above 255,
// fields that lie at the low end of their samples, rows that run backwards.
CmmStatus CmmPixelBufferWrite(const CmmPixelBuffer& buffer, CmmStream& stream);

// Reads a buffer with storage of its own, from a stream that can seek. CMM_BAD_OBJECT for another
// signature, CMM_INVALID for an impossible layout, CMM_READ_FAILED when the stream has less than
// the header says. On failure `buffer` is as it was.
CmmStatus CmmPixelBufferRead(CmmPixelBuffer& buffer, CmmStream& stream);
