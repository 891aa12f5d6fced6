#pragma once

#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "fonts/core/engine.h"
#include "fonts/truetype/technology.h"

// For tests: an entered engine that draws TrueType fonts.

using FontFile = std::vector<std::uint8_t>;

inline FontFile readFont(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

struct TrueTypeEngine {
    FzenContext context{};

    TrueTypeEngine() {
        fzenInit(context);
        fzenTechnologyAdd(context, fzenTrueTypeTechnology);
        fzenEnter(context);
    }
    ~TrueTypeEngine() { release(); }

    void release() {
        fzenCachePurge(context);
        fzenScratchRelease(context);
        fzenFontsRelease(context);
        fzenFontListRelease(context);
    }

    bool isEmpty() const {
        const FzenBudgetCount* budgets = context.memory.budgets;
        return budgets[0].remaining == 384000 && budgets[1].remaining == 1024000 &&
               budgets[2].remaining == 384000;
    }

    // Codes are glyph indexes, until the caller changes the symbol set.
    static FzenFontRequest request(const FontFile& font, double pixelsPerEm,
                                   std::uint16_t kind = fzenKindBitmap) {
        FzenFontRequest request{};
        request.fontData = font.data();
        request.fontDataSize = font.size();
        request.transformForm = 2;
        request.matrix[0] = request.matrix[3] = 0x10000;
        request.matrixFractionBits = request.sizeFractionBits = 16;
        request.sizeX = request.sizeY = static_cast<std::int32_t>(pixelsPerEm * 65536);
        request.scaleX = request.scaleY = 0x10000;
        request.symbolSet = fzenSymbolSetGlyphs;
        request.typeBits = fzenTrueType | fzenTypeInMemory | fzenTypeNonZero | kind;
        return request;
    }

    std::uint16_t get(FzenFontRequest request, std::uint32_t code, FzenChar*& character) {
        character = nullptr;
        if (const std::uint16_t error = fzenFontSelect(context, request))
            return error;
        return fzenCharGet(context, code, character, 0);
    }
};
