#pragma once

#include <algorithm>
#include <cstdint>

#include "fonts/core/char_record.h"
#include "fonts/core/context.h"
#include "fonts/postscript/bytes.h"
#include "fonts/postscript/outline.h"

// What the interpreters of both kinds of charstring have in common: bytes, operands, the current
// point and the limits. Everything fails by throwing.

struct FzenPsFont;

constexpr std::int32_t fzenPsOne = 0x10000;  // 16.16
constexpr int fzenPsDeepestCall = 10;

// The cipher of Type 1 fonts: gives a byte's plain form and moves the key on.
constexpr std::uint8_t fzenT1Decrypt(std::uint8_t byte, std::uint16_t& key) {
    const auto plain = static_cast<std::uint8_t>(byte ^ key >> 8);
    key = static_cast<std::uint16_t>((byte + key) * 52845u + 22719);
    return plain;
}

// Reads a charstring or a subroutine, and decrypts on the way: the font's data stays as it is.
class FzenPsCode {
  public:
    // Reading beyond the end fails with `error`.
    FzenPsCode(const FzenPsBytes& bytes, std::uint16_t error)
        : at(bytes.data), end(bytes.data + bytes.size), error(error) {}

    // From here on the bytes are encrypted; the first `padding` of them mean nothing.
    void decrypt(std::uint32_t padding) {
        isEncrypted = true;
        for (; padding > 0; --padding)
            next();
    }

    std::uint64_t left() const { return static_cast<std::uint64_t>(end - at); }

    std::uint8_t next() {
        if (at == end)
            throw FzenFailure{error};
        return isEncrypted ? fzenT1Decrypt(*at++, key) : *at++;
    }

    // A signed number of 2 or 4 bytes.
    std::int32_t integer(int size) {
        auto value = static_cast<std::uint32_t>(static_cast<std::int8_t>(next()));
        while (--size > 0)
            value = value << 8 | next();
        return static_cast<std::int32_t>(value);
    }

    // The number that begins with a byte of 32 to 254.
    std::int32_t smallNumber(std::uint8_t first) {
        if (first <= 246)
            return first - 139;
        return first <= 250 ? (first - 247) * 256 + next() + 108
                            : -(first - 251) * 256 - next() - 108;
    }

  private:
    const std::uint8_t* at;
    const std::uint8_t* end;
    std::uint16_t error;
    std::uint16_t key = 4330;
    bool isEncrypted = false;
};

// Operands. Too many and too few fail with fzenPsErrorOperands.
struct FzenPsStack {
    static constexpr std::int32_t room = 52;

    std::int32_t values[room];
    std::int32_t count;

    // From the bottom.
    std::int32_t& operator[](std::int32_t i) { return values[i]; }

    void need(std::int32_t operands) const {
        if (operands < 0 || count < operands)
            throw FzenFailure{fzenPsErrorOperands};
    }
    void push(std::int32_t value) {
        if (count == room)
            throw FzenFailure{fzenPsErrorOperands};
        values[count++] = value;
    }
    // Removes the topmost operands; they stay where they are until the next push.
    std::int32_t* take(std::int32_t operands) {
        need(operands);
        count -= operands;
        return values + count;
    }
    std::int32_t pop() { return *take(1); }
};

// 16.16 to font units.
constexpr std::int32_t fzenPsRounded(std::int64_t value) {
    return static_cast<std::int32_t>(
        std::clamp<std::int64_t>((value + fzenPsOne / 2) >> 16, -32767, 32767));
}

// One run of an interpreter: it begins a glyph in the context's outline, draws there from a current
// point, and does so within the font's work. Distances are 16.16; only finished points are rounded
// to font units.
class FzenPsRun {
  public:
    FzenPsRun(FzenContext& context, FzenPsFont& font);

    // Fails with fzenPsErrorProgram when the glyph has taken too much work.
    void charge(std::uint64_t steps) {
        if (!context.meter.take(steps))
            throw FzenFailure{fzenPsErrorProgram};
    }

    // The bytes of one of the font's charstrings or subroutines, decrypted if they need it.
    FzenPsCode open(const FzenPsBytes& bytes, std::uint16_t error);

    // Moves the current point without drawing.
    FzenPoint by(std::int32_t dx, std::int32_t dy) {
        x += dx;
        y += dy;
        return {fzenPsRounded(x), fzenPsRounded(y)};
    }

    void close() { fzenPsCloseContour(context, outline); }
    // Closes the open contour and begins the next.
    void moveBy(std::int32_t dx, std::int32_t dy) {
        close();
        fzenPsMoveTo(outline, by(dx, dy));
    }
    void lineBy(std::int32_t dx, std::int32_t dy) { fzenPsLineTo(context, outline, by(dx, dy)); }
    void curveBy(std::int32_t dx1, std::int32_t dy1, std::int32_t dx2, std::int32_t dy2,
                 std::int32_t dx3, std::int32_t dy3) {
        const FzenPoint c1 = by(dx1, dy1), c2 = by(dx2, dy2), end = by(dx3, dy3);
        fzenPsCurveTo(context, outline, {c1, c2, end});
    }

    // A stem between two distances from `stemsX` or `stemsY`.
    FzenPsStem stem(bool isVertical, std::int64_t low, std::int64_t high) const {
        const std::int64_t origin = isVertical ? stemsX : stemsY;
        return {fzenPsRounded(origin + low), fzenPsRounded(origin + high), isVertical};
    }

    // Puts the current point, and the point from which stems count, somewhere else.
    void startAt(std::int64_t atX, std::int64_t atY) {
        x = stemsX = atX;
        y = stemsY = atY;
    }

    FzenContext& context;
    FzenPsFont& font;
    FzenPsOutline& outline;
    std::int64_t x = 0, y = 0;

  private:
    std::int64_t stemsX = 0, stemsY = 0;
};
