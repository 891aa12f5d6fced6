#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "fonts/truetype/interpreter.h"

// Inside the interpreter: the state of one run, and what the instructions have in common.

enum class FzenTtAxis : std::uint8_t { x, y, other };

// A unit vector; most lie on an axis.
struct FzenTtDirection {
    FzenTtVector vector;  // 2.14
    FzenTtAxis axis;

    static constexpr FzenTtDirection along(FzenTtVector vector) {
        return {vector, vector == FzenTtVector{0x4000, 0}   ? FzenTtAxis::x
                        : vector == FzenTtVector{0, 0x4000} ? FzenTtAxis::y
                                                            : FzenTtAxis::other};
    }
};

// As a program finds it, once the directions are set.
struct FzenTtExec {
    FzenTtGlobals& globals;
    FzenTtZone* zones;  // 0 twilight, 1 glyph
    FzenTtProgram program;

    FzenTtGraphicsState& state = globals.state;
    FzenMeter& meter = *globals.meter;
    FzenTtZone *zp0 = zones + 1, *zp1 = zp0, *zp2 = zp0;

    // The code being run, and the next byte of it.
    const std::uint8_t* start = nullptr;
    const std::uint8_t* end = nullptr;
    const std::uint8_t* ip = nullptr;
    std::uint8_t opcode = 0;
    std::int32_t depth = 0;

    std::int32_t* sp = globals.stack;  // next free stack slot
    std::int32_t* stackEnd = globals.stack + globals.stackSize;

    FzenTtDirection projection{}, dualProjection{}, freedom{};
    std::int32_t dot = 0;   // projection . freedom, 2.14, kept away from 0
    FzenTtAxis moveAxis{};  // x, y: both vectors lie on it
    std::int32_t rp0 = 0, rp1 = 0, rp2 = 0;
    std::int32_t loop = 1;

    [[noreturn]] static void fail() { throw FzenFailure{fzenTtErrorProgram}; }

    // Counts in instructions.
    void charge(std::int64_t amount) const {
        if (!meter.take(static_cast<std::uint64_t>(amount) * fzenCost::instruction))
            fail();
    }

    // For each of the points, bytes or stack entries that an instruction goes through.
    void chargePassed(std::int64_t count) const {
        if (!meter.take(static_cast<std::uint64_t>(std::max<std::int64_t>(count, 0)) *
                        fzenCost::passed))
            fail();
    }

    void push(std::int32_t value) {
        if (sp == stackEnd)
            fail();
        *sp++ = value;
    }
    std::int32_t pop() {
        if (sp == globals.stack)
            fail();
        return *--sp;
    }
    std::int32_t stackDepth() const { return static_cast<std::int32_t>(sp - globals.stack); }

    bool isTwilight(const FzenTtZone* zone) const { return zone == zones; }
};

// One operation for each opcode.
using FzenTtInstruction = void (*)(FzenTtExec&);
extern const std::array<FzenTtInstruction, 256> fzenTtInstructionTable;

// The instructions that read and move points (point_instructions.cpp).
void fzenTtIntersect(FzenTtExec& exec);             // ISECT
void fzenTtAlignPoints(FzenTtExec& exec);           // ALIGNPTS
void fzenTtUntouchPoint(FzenTtExec& exec);          // UTP
void fzenTtMoveDirect(FzenTtExec& exec);            // MDAP
void fzenTtInterpolateUntouched(FzenTtExec& exec);  // IUP
void fzenTtShiftPoint(FzenTtExec& exec);            // SHP
void fzenTtShiftContour(FzenTtExec& exec);          // SHC
void fzenTtShiftZone(FzenTtExec& exec);             // SHZ
void fzenTtShiftPixels(FzenTtExec& exec);           // SHPIX
void fzenTtInterpolatePoints(FzenTtExec& exec);     // IP
void fzenTtMoveStackIndirect(FzenTtExec& exec);     // MSIRP
void fzenTtAlignToReference(FzenTtExec& exec);      // ALIGNRP
void fzenTtMoveIndirect(FzenTtExec& exec);          // MIAP
void fzenTtGetCoordinate(FzenTtExec& exec);         // GC
void fzenTtSetCoordinate(FzenTtExec& exec);         // SCFS
void fzenTtMeasureDistance(FzenTtExec& exec);       // MD
void fzenTtDeltaPoint(FzenTtExec& exec);            // DELTAP1, DELTAP2, DELTAP3
void fzenTtDeltaControlValue(FzenTtExec& exec);     // DELTAC1, DELTAC2, DELTAC3
void fzenTtFlipPoint(FzenTtExec& exec);             // FLIPPT
void fzenTtFlipRange(FzenTtExec& exec);             // FLIPRGON, FLIPRGOFF
void fzenTtMoveDirectRelative(FzenTtExec& exec);    // MDRP
void fzenTtMoveIndirectRelative(FzenTtExec& exec);  // MIRP

// Runs a piece of code to its end.
void fzenTtRun(FzenTtExec& exec, FzenTtCode code);

// 2.14 product: value * component / 1.0.
inline std::int32_t fzenTtAlong(std::int32_t value, std::int32_t component) {
    return cmnFixMul(value, component, 14);
}

inline std::int32_t fzenTtProject(const FzenTtDirection& direction, FzenTtVector v) {
    switch (direction.axis) {
        case FzenTtAxis::x:
            return v.x;
        case FzenTtAxis::y:
            return v.y;
        default:
            return fzenWrapAdd(fzenTtAlong(v.x, direction.vector.x),
                               fzenTtAlong(v.y, direction.vector.y));
    }
}

// Sets one or both vectors and all that follows from them.
void fzenTtDirectionsSet(FzenTtExec& exec, FzenTtVector projection, FzenTtVector freedom);

// How far a point travels on each axis for a distance measured along the projection vector.
FzenTtVector fzenTtTravel(const FzenTtExec& exec, std::int32_t distance);

// The same for a distance measured along the freedom vector itself.
inline FzenTtVector fzenTtAlongFreedom(const FzenTtExec& exec, std::int32_t distance) {
    return {fzenTtAlong(distance, exec.freedom.vector.x),
            fzenTtAlong(distance, exec.freedom.vector.y)};
}

// Moves a point by what fzenTtTravel gave and marks the axes of the freedom vector as touched.
void fzenTtMovePoint(const FzenTtExec& exec, FzenTtZone& zone, std::int32_t point,
                     FzenTtVector travel);
// The same for a point that may not exist.
inline void fzenTtShiftPoints(const FzenTtExec& exec, FzenTtZone& zone, std::int32_t point,
                              FzenTtVector travel) {
    if (zone.has(point))
        fzenTtMovePoint(exec, zone, point, travel);
}

// Moves a point along the freedom vector by a distance measured along the projection vector.
void fzenTtMoveAlongFreedom(const FzenTtExec& exec, FzenTtZone& zone, std::int32_t point,
                            std::int32_t distance);

inline void fzenTtMove(const FzenTtExec& exec, FzenTtZone& zone, std::int32_t point,
                       std::int32_t distance) {
    if (!zone.has(point))
        return;
    if (exec.moveAxis == FzenTtAxis::y) {
        zone.y[point] = fzenWrapAdd(zone.y[point], distance);
        zone.touch[point] |= fzenTtTouchedY;
    } else if (exec.moveAxis == FzenTtAxis::x) {
        zone.x[point] = fzenWrapAdd(zone.x[point], distance);
        zone.touch[point] |= fzenTtTouchedX;
    } else {
        fzenTtMoveAlongFreedom(exec, zone, point, distance);
    }
}

// The scale of the projection vector's direction relative to ppem, 16.16.
std::int32_t fzenTtStretch(const FzenTtExec& exec);

// A value that belongs to ppem at the size that the projection vector sees.
inline std::int32_t fzenTtStretched(const FzenTtExec& exec, std::int32_t value) {
    return exec.globals.uniform ? value : cmnFixMul(value, fzenTtStretch(exec), 16);
}

inline std::int32_t fzenTtCvtRead(const FzenTtExec& exec, std::int32_t index) {
    const FzenTtGlobals& globals = exec.globals;
    if (static_cast<std::uint32_t>(index) >= globals.cvtCount)
        return 0;
    return fzenTtStretched(exec, globals.cvt[index]);
}

// The argument of an exception holds a size, counted from the start of one of three ranges of 16,
// and in its low four bits a step. The current size counted so, and the distance of a step:
inline std::int32_t fzenTtDeltaSize(const FzenTtExec& exec, int range) {
    return fzenTtStretched(exec, exec.globals.ppem) - exec.state.deltaBase - 16 * range;
}
inline std::int32_t fzenTtDeltaAmount(const FzenTtExec& exec, std::int32_t argument) {
    const int step = argument & 15;
    return (step < 8 ? step - 8 : step - 7) * 64 >> (exec.state.deltaShift & 31);
}

// Rounds by the round state.
std::int32_t fzenTtRoundValue(const FzenTtGraphicsState& state, std::int32_t value,
                              std::int32_t compensation);

// Adds the compensation of a distance type without rounding.
std::int32_t fzenTtCompensate(std::int32_t value, std::int32_t compensation);

// The square root of a 2.30 number; 0x80000001 for a negative one.
std::int32_t fzenTtSqrt(std::int32_t value);

// The direction of a displacement as 2.14 vector; the x axis when there is none.
FzenTtVector fzenTtVectorNormalize(FzenTtVector displacement);
