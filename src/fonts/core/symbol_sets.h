#pragma once

#include <cstdint>

#include "fonts/core/request.h"

struct FzenContext;

// Symbol sets map a caller's character codes through tables that the caller supplies
// (context.symbolSetTables). Sets from 0xFF00 on name character maps of the font and need none.

// Makes a symbol set current; false when the technology's table lacks it.
bool fzenSymbolSetSelect(FzenContext& context, std::uint16_t symbolSet, std::uint16_t typeBits);

// What the symbol set in force makes of a code, by the table that serves `technology`: 0 when it
// has nothing for it, the code itself when the set needs no table.
std::uint32_t fzenSymbolMap(const FzenContext& context, std::uint16_t technology,
                            std::uint32_t code);

// Takes the first and last code from a font header in memory.
void fzenCodeRange(FzenContext& context, const FzenFontRequest& request);

// The caller's symbol set for the one that a font header names; 0 when there is none.
std::uint16_t fzenSymbolSetLookup(FzenContext& context, const FzenFontRequest& request,
                                  std::uint16_t headerSymbolSet);
