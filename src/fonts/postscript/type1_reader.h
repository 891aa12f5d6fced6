#pragma once

#include "fonts/postscript/font.h"

// Opens a Type 1 font program: in binary segments, or as text with a binary or hexadecimal
// encrypted part, or CID-keyed. Failures are thrown; what `font.postscript->type1` holds by then is
// for the caller to free.
void fzenT1ParseTop(FzenContext& context, FzenFont& font, FzenPsBytes program);
