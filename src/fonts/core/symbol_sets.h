#pragma once

#include <cstdint>

#include "fonts/core/request.h"

struct FzenContext;

// Symbol sets map a caller's character codes through tables that the caller supplies
// (context.symbolSetTables). Sets from 0xFF00 on name character maps of the font and need none.

// Makes a symbol set current; false when the technology's table lacks it.
bool fzenSymbolSetSelect(FzenContext& context, std::uint16_t symbolSet, std::uint16_t typeBits);

// Takes the first and last code from a font header in memory.
void fzenCodeRange(FzenContext& context, const FzenFontRequest& request);

// The caller's symbol set for the one that a font header names; 0 when there is none.
std::uint16_t fzenSymbolSetLookup(FzenContext& context, const FzenFontRequest& request,
                                  std::uint16_t headerSymbolSet);
