#pragma once

#include <algorithm>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <vector>

#include "fonts/core/test_engine.h"
#include "fonts/truetype/technology.h"

// For tests: an entered engine that draws TrueType fonts.

inline FontFile readFont(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

struct TrueTypeEngine : TestEngine {
    TrueTypeEngine() { enter({&fzenTrueTypeTechnology}); }

    // Codes are glyph indexes, until the caller changes the symbol set.
    static FzenFontRequest request(const FontFile& font, double pixelsPerEm,
                                   std::uint16_t kind = fzenKindBitmap) {
        FzenFontRequest request =
            sized(pixelsPerEm, fzenTrueType | fzenTypeInMemory | fzenTypeNonZero | kind);
        request.fontData = font.data();
        request.fontDataSize = font.size();
        return request;
    }
};
