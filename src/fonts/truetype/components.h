#pragma once

#include <cstdint>

#include "fonts/truetype/interpreter.h"
#include "fonts/truetype/scaling.h"
#include "fonts/truetype/tables.h"

struct FzenTtFont;

// One of the glyphs that a composite is made of.
struct FzenTtComponent {
    enum Flags : std::uint16_t {
        argumentWords = 0x0001,
        argumentOffsets = 0x0002,  // else point numbers
        roundToGrid = 0x0004,
        oneScale = 0x0008,
        moreComponents = 0x0020,
        twoScales = 0x0040,
        wholeMatrix = 0x0080,
        hasProgram = 0x0100,
        useMyMetrics = 0x0200,
        scaledOffset = 0x0800,  // the offset goes through the component's transform, too
    };

    std::uint16_t flags;
    std::uint16_t glyph;
    std::int32_t argument1, argument2;
    FzenTtMatrix transform;

    bool isTransformed() const { return !(transform == fzenTtIdentity); }
};

// Reads the data of a composite glyph, in the ordinary form or the compact one. Failures are
// thrown.
class FzenTtComponents {
  public:
    FzenTtComponents(const FzenTtFont& font, const FzenTtBytes& data);

    // Requires that the one before had `moreComponents`.
    FzenTtComponent next();
    // After the last component; empty when the composite has none.
    FzenTtCode program();

  private:
    const FzenTtFont& font_;
    FzenTtBytes data_;
    std::uint64_t position_;  // in bits
    std::uint32_t left_ = 0;  // compact: components to come
    bool hasProgram_ = false;

    std::uint32_t bits(unsigned count) { return data_.bits((position_ += count) - count, count); }
    std::uint16_t word() { return static_cast<std::uint16_t>(bits(16)); }
    std::uint16_t compactFlags();
    std::int32_t argument(std::uint16_t flags);
    FzenTtMatrix transform(std::uint16_t flags);
};
