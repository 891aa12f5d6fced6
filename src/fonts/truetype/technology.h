#pragma once

#include "fonts/core/technology.h"

// TrueType and OpenType font files and collections. Fonts with a 'CFF ' table need the PostScript
// technology beside this one.
extern const FzenTechTable fzenTrueTypeTechnology;
