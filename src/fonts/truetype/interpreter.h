#pragma once

#include <cstdint>

#include "fonts/core/fixed.h"
#include "fonts/core/meter.h"
#include "fonts/truetype/errors.h"

// The interpreter of TrueType byte code: runs a font's programs on the points of a glyph.
//
// Coordinates and distances are 26.6 pixels, unit vectors 2.14, scale factors 16.16. Fonts are not
// trusted, and even good ones have slips: reading a point, control value, storage word or operand
// that does not exist gives 0, and writing it does nothing. A full stack, a jump out of the program
// or too much work ends the run.

struct FzenTtVector {
    std::int32_t x, y;

    bool operator==(const FzenTtVector&) const = default;
};

// a - b for coordinates out of fonts: wraps where the difference does not fit.
constexpr std::int32_t fzenWrapSubtract(std::int32_t a, std::int32_t b) {
    return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) - static_cast<std::uint32_t>(b));
}

constexpr FzenTtVector operator-(FzenTtVector a, FzenTtVector b) {
    return {fzenWrapSubtract(a.x, b.x), fzenWrapSubtract(a.y, b.y)};
}

enum FzenTtTouch : std::uint8_t {
    fzenTtTouchedX = 1,
    fzenTtTouchedY = 2,
    fzenTtFilled = 0x80,  // at the first point of a stroke font's glyph that is not made of strokes
};

// The points a program works on, each in three forms.
struct FzenTtZone {
    std::int32_t *x, *y;         // where they are now
    std::int32_t *ox, *oy;       // scaled, before any program moved them
    std::int32_t *oox, *ooy;     // in font units
    std::uint8_t* onCurve;       // 1 = on the curve
    std::uint8_t* touch;         // FzenTtTouch
    std::uint16_t* contourEnds;  // last point of each contour
    std::int32_t contourCount;
    std::int32_t pointCount;  // the four phantom points behind the outline included

    bool has(std::int32_t point) const {
        return static_cast<std::uint32_t>(point) < static_cast<std::uint32_t>(pointCount);
    }
    // Without the phantom points.
    std::int32_t outlinePoints() const { return contourStart(contourCount); }
    std::int32_t contourStart(std::int32_t contour) const {
        return contour ? contourEnds[contour - 1] + 1 : 0;
    }
    FzenTtVector current(std::int32_t p) const { return has(p) ? FzenTtVector{x[p], y[p]} : zero; }
    FzenTtVector scaled(std::int32_t p) const { return has(p) ? FzenTtVector{ox[p], oy[p]} : zero; }
    FzenTtVector design(std::int32_t p) const {
        return has(p) ? FzenTtVector{oox[p], ooy[p]} : zero;
    }

    // The zone's part from a point and a contour on.
    FzenTtZone from(std::int32_t point, std::int32_t contour) const {
        return {x + point,
                y + point,
                ox + point,
                oy + point,
                oox + point,
                ooy + point,
                onCurve + point,
                touch + point,
                contourEnds + contour,
                0,
                0};
    }

  private:
    static constexpr FzenTtVector zero{0, 0};
};

enum class FzenTtRound : std::uint8_t {
    toGrid,
    toHalfGrid,
    toDoubleGrid,
    down,
    up,
    off,
    super,    // by period, phase and threshold
    super45,  // the same with the period on a diagonal
};

struct FzenTtGraphicsState {
    std::int32_t cvtCutIn = 68;
    std::int32_t singleWidthCutIn = 0;
    std::int32_t singleWidth = 0;
    std::int32_t minimumDistance = 64;
    std::int32_t period45 = 0;  // 2.30 pixels
    std::int16_t period = 0, phase = 0, threshold = 0;
    std::int16_t singleWidthUnits = 0;  // in font units
    std::uint16_t scanControl = 0;
    std::uint16_t scanType = 0;
    std::uint16_t deltaBase = 9;
    std::uint16_t deltaShift = 3;
    std::uint16_t angleWeight = 128;
    FzenTtRound round = FzenTtRound::toGrid;
    bool autoFlip = true;
};

// From font units to 26.6 pixels: value * numerator / denominator, rounded. How it is computed
// follows from the numbers.
struct FzenTtScale {
    enum Mode : std::uint8_t { none, multiply, shift, divide };

    Mode mode;
    std::uint8_t bits;    // shift
    std::int32_t factor;  // multiply, 16.16
    std::int64_t numerator, denominator;

    std::int32_t operator()(std::int32_t value) const;
};

// A piece of a font's program, in the font's data.
struct FzenTtCode {
    const std::uint8_t* start;
    std::uint32_t length;
};

// The words of storage through which the programs of a stroke font are told about its pen and
// switch their private instructions. Every font has room for them.
enum FzenTtSlot {
    fzenTtSlotPenX,  // 26.6, whole pixels
    fzenTtSlotPenY,
    fzenTtSlotWeight,    // the pen as a fraction of the em
    fzenTtSlotMode,      // fzenTtSlotOn: the private mode
    fzenTtSlotDisabled,  // fzenTtSlotOn: AA does nothing in spite of it
};
constexpr std::int32_t fzenTtSlotOn = 2;

// Everything that programs keep from one run to the next, and what they may ask about the size.
struct FzenTtGlobals {
    std::int32_t* stack;
    std::int32_t* storage;
    std::int32_t* cvt;  // scaled control values
    FzenTtCode* functions;
    FzenTtCode* instructions;  // definitions of opcodes, in the order of their making
    std::uint8_t* instructionCodes;
    std::uint32_t stackSize, storageCount, cvtCount, functionCount;
    std::uint32_t instructionCount, instructionRoom;

    FzenTtGraphicsState defaultState;  // that every glyph program starts from
    FzenTtGraphicsState state;
    std::uint8_t instructionControl;  // bit 0: no glyph programs; bit 1: 'prep' sets no defaults

    std::int32_t ppem16;  // pixels an em, 16.16
    std::uint16_t ppem;   // rounded
    std::uint16_t pointSize;
    std::int32_t compensation[4];  // by distance type
    FzenTtScale scale;

    // Transforms that scale x and y differently are hinted in a space of their own.
    bool uniform;
    bool rotated, stretched;
    std::int32_t stretchX, stretchY;  // 16.16, relative to ppem

    FzenMeter* meter;  // ends programs that run for ever

    // Stroke fonts have instructions of their own, and a private mode.
    bool isStrokeFont;
    std::int32_t penFraction, penPpem;  // the pen is this fraction, 16.16, of so many pixels
    std::int32_t relScaleX, relScaleY;  // 16.16, relative to the larger one

    bool isPrivateMode() const { return isStrokeFont && (storage[fzenTtSlotMode] & fzenTtSlotOn); }
};

enum class FzenTtProgram : std::uint8_t { font, controlValues, glyph };

// Runs a program on the two zones: 0 the twilight zone, 1 the glyph. Sizes of a pixel an em or
// less run nothing but the font program. 0, or fzenTtErrorProgram: what was moved stays moved.
std::uint16_t fzenTtExecute(FzenTtZone (&zones)[2], FzenTtCode code, FzenTtProgram program,
                            FzenTtGlobals& globals);
