#pragma once

#include <cstdint>

#include "fonts/postscript/bytes.h"
#include "fonts/postscript/hints.h"

struct FzenContext;
struct FzenPsFont;

// The operands of a DICT entry.
struct FzenCffOperands {
    double values[48];
    std::int32_t count;

    // 0 when absent.
    double operator[](std::int32_t i) const { return i < count ? values[i] : 0; }
    std::int32_t rounded(std::int32_t i) const;
    // An offset or size; fails with the error when negative.
    std::uint64_t offset(std::int32_t i, std::uint16_t error) const;
    // Stored as differences; at most `size`, the number of values is returned.
    std::int32_t deltas(std::int32_t* result, std::int32_t size) const;
};

// Two-byte operators are cffEscape + the second byte.
constexpr int cffEscape = 0x0C00;

// Goes through the entries of a DICT.
class FzenCffDict {
  public:
    FzenCffDict(FzenContext& context, FzenPsFont& font, const FzenPsBytes& dict);

    // The next entry's operator with its operands; -1 at the end.
    int next(FzenCffOperands& operands);

  private:
    FzenContext& context;
    FzenPsFont& font;
    FzenPsBytes dict;
    std::uint64_t position = 0;

    double readNumber(std::uint8_t first);
    double readReal();
    void runProgram(FzenCffOperands& operands);
};
