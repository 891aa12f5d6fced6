#pragma once

#include <cstdint>

#include "fonts/core/bytes.h"
#include "fonts/postscript/errors.h"

using FzenPsBytes = FzenBytes<fzenPsErrorOutside>;
