#pragma once

#include "fonts/core/technology.h"

// CFF font sets and Type 1 font programs, alone or as the 'CFF ' table of an OpenType font.
extern const FzenTechTable fzenPostScriptTechnology;
