#pragma once

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "fonts/core/engine.h"

// For tests: an engine, and the means to make fonts for it byte by byte and to damage them.

using FontFile = std::vector<std::uint8_t>;

struct FontBytes : std::vector<std::uint8_t> {
    using vector::vector;

    FontBytes& u8(int value) {
        push_back(static_cast<std::uint8_t>(value));
        return *this;
    }
    FontBytes& u16(int value) { return u8(value >> 8).u8(value); }
    FontBytes& u32(std::uint32_t value) {
        return u16(static_cast<int>(value >> 16)).u16(static_cast<int>(value & 0xFFFF));
    }
    FontBytes& words(std::initializer_list<int> values) {
        for (const int value : values)
            u16(value);
        return *this;
    }
    FontBytes& little(std::initializer_list<int> values) {
        for (const int value : values)
            u8(value).u8(value >> 8);
        return *this;
    }
    int length() const { return static_cast<int>(size()); }
    FontBytes& add(const std::vector<std::uint8_t>& bytes) {
        insert(end(), bytes.begin(), bytes.end());
        return *this;
    }
    void set16(std::size_t offset, int value) {
        at(offset) = static_cast<std::uint8_t>(value >> 8);
        at(offset + 1) = static_cast<std::uint8_t>(value);
    }
};

// Fields of bits; the most significant bit of a byte is its first.
struct FontBits {
    FontBytes bytes;
    int count = 0;

    FontBits& put(std::uint32_t value, int width) {
        for (; width-- > 0; ++count) {
            bytes.resize(count / 8 + 1);
            bytes.back() |= (value >> width & 1) << (7 - count % 8);
        }
        return *this;
    }
};

// A table with the symbol set 0x55, which maps the codes from 1 on.
inline FontBytes symbolTable(std::initializer_list<int> numbers) {
    FontBytes table;
    table.words({0, 0, 1, 28})
        .little({0x55})
        .words({0x0155, 0, 0, 1, static_cast<int>(numbers.size())});
    table.resize(28);
    return table.u32(36).u32(0).words(numbers);
}

struct TestEngine {
    FzenContext context{};

    TestEngine() { fzenInit(context); }
    ~TestEngine() { release(); }

    std::uint16_t enter(std::initializer_list<const FzenTechTable*> technologies) {
        for (const FzenTechTable* technology : technologies)
            fzenTechnologyAdd(context, *technology);
        return fzenEnter(context);
    }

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

    // A request without a font, whose codes are not mapped.
    static FzenFontRequest sized(double pixelsPerEm, std::uint16_t typeBits) {
        FzenFontRequest request{};
        request.transformForm = 2;
        request.matrix[0] = request.matrix[3] = 0x10000;
        request.matrixFractionBits = request.sizeFractionBits = 16;
        request.sizeX = request.sizeY = static_cast<std::int32_t>(pixelsPerEm * 65536);
        request.scaleX = request.scaleY = 0x10000;
        request.symbolSet = fzenSymbolSetGlyphs;
        request.typeBits = typeBits;
        return request;
    }

    std::uint16_t get(FzenFontRequest request, std::uint32_t code, FzenChar*& character) {
        character = nullptr;
        if (const std::uint16_t error = fzenFontSelect(context, request))
            return error;
        return fzenCharGet(context, code, character, 0);
    }

    // An outline in pixels, as "M x y L x y Q x y x y"; or the error number.
    std::string path(const FzenFontRequest& request, std::uint32_t code) {
        FzenChar* character;
        if (const std::uint16_t error = get(request, code, character))
            return std::to_string(error);
        std::ostringstream text;
        const FzenPoint* point = character->points();
        for (std::uint32_t i = 0; i < character->segmentCount; ++i) {
            const int segment = character->segments()[i];
            text << (i ? " " : "") << "MLQC"[segment];
            for (int k = 0; k < std::max(segment, 1); ++k, ++point)
                text << ' ' << std::ldexp(point->x, character->unitExponent) << ' '
                     << std::ldexp(point->y, character->unitExponent);
        }
        return text.str();
    }
};

// Counts the work that an engine tells of, and can stop it.
struct WorkCount {
    std::uint64_t steps = 0;
    bool goesOn = true;

    explicit WorkCount(FzenContext& context) {
        context.meter.caller = this;
        context.meter.spend = [](void* caller, std::uint64_t steps) {
            auto& count = *static_cast<WorkCount*>(caller);
            count.steps += steps;
            return count.goesOn;
        };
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
inline int drawAtRandom(TestEngine& engine, FzenFontRequest request, std::uint32_t glyphs,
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
