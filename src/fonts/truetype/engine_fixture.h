#pragma once

#include <algorithm>
#include <fstream>
#include <iterator>
#include <random>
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

// Changes a few bytes, half of them among the first `head`, and sometimes cuts the end off. The
// result has no spare room, so that the sanitizers see every read beyond it.
inline FontFile damaged(FontFile font, std::mt19937& random, std::size_t head = 3000) {
    const auto below = [&random](std::size_t limit) { return random() % limit; };
    for (std::size_t changes = 1 + below(4); changes > 0; --changes) {
        constexpr std::uint8_t extremes[] = {0, 1, 0x7F, 0x80, 0xFF};
        const std::size_t limit = below(2) ? font.size() : std::min(font.size(), head);
        font[below(limit)] = below(2) ? extremes[below(5)] : static_cast<std::uint8_t>(random());
    }
    if (below(10) == 0)
        font.resize(below(font.size()));
    font.shrink_to_fit();
    return font;
}

// Asks for the first glyphs of a font at random sizes, slants and kinds; how many were drawn.
inline int drawAtRandom(TrueTypeEngine& engine, FzenFontRequest request, std::uint32_t glyphs,
                        std::mt19937& random) {
    int drawn = 0;
    for (int i = 0; i < 10; ++i) {
        constexpr std::uint16_t kinds[] = {fzenKindBitmap, fzenKindBitmap, fzenKindPolyline,
                                           fzenKindCubic};
        request.typeBits = (request.typeBits & ~fzenKindMask) | kinds[random() % 4];
        request.sizeX = request.sizeY = static_cast<std::int32_t>(5 + random() % 150) << 16;
        request.matrix[2] = random() % 4 ? 0 : static_cast<std::int32_t>(random());
        FzenChar* character;
        drawn +=
            engine.get(request, static_cast<std::uint32_t>(random() % glyphs), character) == fzenOk;
    }
    return drawn;
}
