#pragma once

#include <cstdint>

#include "foundation/text.h"

// Fields of a device font that don't count when it is compared.
enum cfgDevFontIgnore : uint32_t {
    cfgIgnoreFaceName = 1,
    cfgIgnoreCharacterSet = 2,
    cfgIgnoreBold = 4,
    cfgIgnoreItalic = 8,
    cfgIgnoreSymbolSet = 16,
    cfgIgnoreFontName = 32,
};

// A font that lives in the printer, or the description of one that is looked for.
struct cfgDevFont {
    uint32_t flags = 0;  // cfgIgnore...
    cmnString deviceId;
    cmnString faceName;
    cmnString characterSet;
    bool bold = false;
    bool italic = false;
    uint16_t symbolSet = 0;
    cmnString fontName;

    // All fields agree that neither of the two ignores; the device id never counts.
    bool matches(const cfgDevFont& other) const noexcept;
};
