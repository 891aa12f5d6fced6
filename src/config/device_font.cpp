/*
 * Compares two device fonts field by field, passing over the fields that either of them ignores.
 */
#include "config/device_font.h"

bool cfgDevFont::matches(const cfgDevFont& other) const noexcept {
    // Joining both sets of flags makes the result the same whichever font is asked. A field
    // ignored by neither must be equal.
    const uint32_t ignored = flags | other.flags;
    const auto agree = [&](uint32_t flag, const auto& a, const auto& b) {
        return (ignored & flag) != 0 || a == b;
    };
    return agree(cfgIgnoreFaceName, faceName, other.faceName) &&
           agree(cfgIgnoreCharacterSet, characterSet, other.characterSet) &&
           agree(cfgIgnoreBold, bold, other.bold) && agree(cfgIgnoreItalic, italic, other.italic) &&
           agree(cfgIgnoreSymbolSet, symbolSet, other.symbolSet) &&
           agree(cfgIgnoreFontName, fontName, other.fontName);
}
