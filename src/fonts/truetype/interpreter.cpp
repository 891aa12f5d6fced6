/*
 * Runs font programs and supplies the fixed-point arithmetic for moving and rounding points.
 * fzenTtExecute decides whether a program is worth running, builds a fresh FzenTtExec, sets both
 * vectors to the x axis and turns a thrown failure into an error code, with 0 for success.
 * fzenTtRun fetches opcodes and calls their handlers, and call instructions re-enter it with the
 * same exec. Distances are in 26.6, vectors in 2.14, and stretches in 16.16.
 */
#include "fonts/truetype/interpreter.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "fonts/truetype/exec.h"

// The loop that runs a program, and the arithmetic that the instructions share. The instructions
// themselves are in instructions.cpp and point_instructions.cpp, those of stroke fonts behind
// private_hints.h.
//
// Everything that a program does counts as work of the task that the caller began: so a glyph can
// keep the engine busy for milliseconds, not for ever.

namespace {

// Calls in a font program recurse on the native stack, so their nesting needs a limit.
constexpr std::int32_t deepestCall = 64;

// The length of the projection vector on axes of these scales.
std::int32_t privateStretch(FzenTtVector v, std::int32_t scaleX, std::int32_t scaleY) {
    if (v.x == 0 || v.y == 0)
        return v.y == 0 ? scaleX : scaleY;
    const auto part = [](std::int32_t component, std::int32_t scale) {
        // The square of a 2.14 component is brought back to 2.14, and the factor 4 makes it 16.16
        // like the squared scale.
        return cmnFixMul(4 * (component * component >> 14), cmnFixMul(scale, scale, 16), 16);
    };
    const std::int32_t square = part(v.x, scaleX) + part(v.y, scaleY);
    // The cap at 1.0 also keeps the shift within 32 bits. The shift turns 16.16 into the 2.30 that
    // fzenTtSqrt takes, and the result is rounded back: a square of 0x4000, a quarter, gives
    // 0x8000, a half.
    return square >= 0x10000 ? 0x10000 : (fzenTtSqrt(square << 14) + 0x2000) >> 14;
}

}  // namespace

std::int32_t FzenTtScale::operator()(std::int32_t value) const {
    switch (mode) {
        case multiply:
            return cmnFixMul(value, factor, 16);
        case shift:
            return static_cast<std::int32_t>((value * numerator + denominator / 2) >> bits);
        // Negative values are negated around the division, so halves go away from zero on both
        // sides: -3 / 2 gives -2, as 3 / 2 gives 2.
        case divide: {
            const std::int64_t product = value * numerator;
            const std::int64_t half = denominator / 2;
            return static_cast<std::int32_t>(value >= 0 ? (product + half) / denominator
                                                        : -((half - product) / denominator));
        }
        default:
            return 0;
    }
}

std::uint16_t fzenTtExecute(FzenTtZone (&zones)[2], FzenTtCode code, FzenTtProgram program,
                            FzenTtGlobals& globals) {
    // The font program is exempt from the size tests. For the others a size of one pixel or less,
    // on either axis when they differ, counts as success with nothing run.
    if (program != FzenTtProgram::font) {
        if (globals.ppem <= 1)
            return 0;
        if (!globals.uniform && (cmnFixMul(globals.ppem16, globals.stretchX, 16) <= 0x10000 ||
                                 cmnFixMul(globals.ppem16, globals.stretchY, 16) <= 0x10000))
            return 0;
        if (program == FzenTtProgram::glyph && globals.state.singleWidthUnits)
            globals.state.singleWidth = globals.scale(globals.state.singleWidthUnits);
    }

    FzenTtExec exec{.globals = globals, .zones = zones, .program = program};
    fzenTtDirectionsSet(exec, {0x4000, 0}, {0x4000, 0});
    try {
        fzenTtRun(exec, code);
    } catch (const FzenFailure& failure) {
        return failure.error;
    }
    return 0;
}

void fzenTtRun(FzenTtExec& exec, FzenTtCode code) {
    if (exec.depth == deepestCall)
        FzenTtExec::fail();
    // Start, end and position belong to the running code and are put back when it ends. A failure
    // skips that, since fzenTtExecute then gives up the whole exec.
    const std::uint8_t* const caller[3] = {exec.start, exec.end, exec.ip};
    ++exec.depth;
    exec.start = exec.ip = code.start;
    exec.end = code.start + code.length;
    // Charged on entry too, so that calling an empty function over and over still uses up work.
    exec.charge(1);
    while (exec.ip < exec.end) {
        exec.charge(1);
        // The position moves on before the handler runs; inline data and jump offsets are counted
        // from there.
        exec.opcode = *exec.ip++;
        fzenTtInstructionTable[exec.opcode](exec);
    }
    --exec.depth;
    exec.start = caller[0];
    exec.end = caller[1];
    exec.ip = caller[2];
}

void fzenTtDirectionsSet(FzenTtExec& exec, FzenTtVector projection, FzenTtVector freedom) {
    exec.projection = exec.dualProjection = FzenTtDirection::along(projection);
    exec.freedom = FzenTtDirection::along(freedom);
    if (projection == freedom) {
        exec.dot = 0x4000;
        exec.moveAxis = exec.freedom.axis;
        return;
    }
    exec.moveAxis = FzenTtAxis::other;
    // The cosine of the angle between the vectors, in 2.14. Below 1024, a sixteenth, it is
    // replaced by 1.0 with its sign: an x projection with freedom (1000, 16352) gives 1000 and so
    // 0x4000.
    const std::int32_t dot = (projection.x * freedom.x >> 14) + (projection.y * freedom.y >> 14);
    exec.dot = static_cast<std::int16_t>(dot);
    // Nearly square to each other: a tiny divisor would throw points out of the glyph.
    if (exec.dot > -1024 && exec.dot < 1024)
        exec.dot = exec.dot < 0 ? -0x4000 : 0x4000;
}

FzenTtVector fzenTtTravel(const FzenTtExec& exec, std::int32_t distance) {
    const FzenTtVector freedom = exec.freedom.vector;
    if (exec.dot == 0x4000)
        return {fzenTtAlong(distance, freedom.x), fzenTtAlong(distance, freedom.y)};
    // Dividing by the cosine makes the move measure the full distance along the projection. With
    // projection on x and freedom (11585, 11585), dot is 11585, and a distance of 64 moves the
    // point by 64 on both axes.
    return {cmnFixMulDiv(distance, freedom.x, exec.dot),
            cmnFixMulDiv(distance, freedom.y, exec.dot)};
}

void fzenTtMovePoint(const FzenTtExec& exec, FzenTtZone& zone, std::int32_t point,
                     FzenTtVector travel) {
    // An axis without a freedom component keeps both its coordinate and its touch flag. The flag
    // is set even when the travel is 0.
    if (exec.freedom.vector.x) {
        zone.x[point] = fzenWrapAdd(zone.x[point], travel.x);
        zone.touch[point] |= fzenTtTouchedX;
    }
    if (exec.freedom.vector.y) {
        zone.y[point] = fzenWrapAdd(zone.y[point], travel.y);
        zone.touch[point] |= fzenTtTouchedY;
    }
}

void fzenTtMoveAlongFreedom(const FzenTtExec& exec, FzenTtZone& zone, std::int32_t point,
                            std::int32_t distance) {
    fzenTtMovePoint(exec, zone, point, fzenTtTravel(exec, distance));
}

std::int32_t fzenTtStretch(const FzenTtExec& exec) {
    const FzenTtGlobals& globals = exec.globals;
    const FzenTtVector v = exec.projection.vector;
    if (globals.isPrivateMode())
        return privateStretch(v, globals.relScaleX, globals.relScaleY);
    if (v.y == 0)
        return globals.stretchX;
    if (v.x == 0)
        return globals.stretchY;
    // The squares of a unit vector add up to one, so they weigh the two stretches: on a diagonal,
    // 0x10000 and 0x8000 give about 0xC000.
    return fzenWrapAdd(cmnFixMul(globals.stretchX, v.x * v.x >> 14, 14),
                       cmnFixMul(globals.stretchY, v.y * v.y >> 14, 14));
}

std::int32_t fzenTtRoundValue(const FzenTtGraphicsState& state, std::int32_t value,
                              std::int32_t compensation) {
    // Rounded by size; the sign comes back at the end.
    const std::int64_t size = std::abs(std::int64_t{value});
    // In 64 bits neither the size of the lowest 32-bit value nor the added compensation can
    // overflow.
    const std::int64_t moved = size + compensation;
    std::int64_t result = 0;
    std::int64_t least = 0;  // in place of a result beyond 0
    switch (state.round) {
        case FzenTtRound::toGrid:
            result = (moved + 32) & -64;
            break;
        case FzenTtRound::toHalfGrid:
            result = (moved & -64) + 32;
            least = 32;
            break;
        case FzenTtRound::toDoubleGrid:
            result = (moved + 16) & -32;
            break;
        case FzenTtRound::down:
            result = moved & -64;
            break;
        case FzenTtRound::up:
            result = (moved + 63) & -64;
            break;
        case FzenTtRound::off:
            result = moved;
            break;
        case FzenTtRound::super:
            // The phase is taken off before the cut and added back, so results lie on the phase
            // plus whole periods: period 64, phase 16 and threshold 32 turn 100 into (116 & -64) +
            // 16 = 80.
            result = ((moved + state.threshold - state.phase) & -std::int64_t{state.period}) +
                     state.phase;
            least = state.phase;
            break;
        case FzenTtRound::super45: {
            const auto shifted = static_cast<std::int32_t>(moved + state.threshold - state.phase);
            // Counts whole periods with the exact 2.30 length and multiplies back, so the error of
            // the short period does not add up: ten half diagonals make about 452, not 450.
            const std::int32_t periods = cmnFixDiv(shifted, state.period45, 30) & -64;
            result = std::int64_t{state.phase} + cmnFixMul(state.period45, periods, 30);
            least = state.phase;
            break;
        }
    }
    // A negative compensation may push a small size below zero, which would flip the sign: 10 with
    // -20 on the half grid gives -32 and becomes 32.
    if (result < 0 && value != 0)
        result = least;
    return static_cast<std::int32_t>(value < 0 ? -result : result);
}

std::int32_t fzenTtCompensate(std::int32_t value, std::int32_t compensation) {
    const std::int64_t size = std::abs(std::int64_t{value});
    // A size stops at 0 rather than change sign: 10 with -20 gives 0. Zero itself has no sign to
    // protect and takes the compensation as it is.
    const std::int64_t result =
        value == 0 ? compensation : std::max<std::int64_t>(size + compensation, 0);
    return static_cast<std::int32_t>(value < 0 ? -result : result);
}

std::int32_t fzenTtSqrt(std::int32_t value) {
    if (value < 0)
        return -0x7FFFFFFF;
    // The extra 30 bits make a 2.30 input give a 2.30 root, so 0x40000000, or 1.0, maps to itself.
    // The shifted value stays below 2^61.
    const std::uint64_t square = std::uint64_t(value) << 30;
    auto root = static_cast<std::uint64_t>(std::sqrt(static_cast<double>(square)));
    // The nearest integer is one more when the square lies beyond (root + 1/2)^2.
    if (root * root + root < square)
        ++root;
    return static_cast<std::int32_t>(root);
}

FzenTtVector fzenTtVectorNormalize(FzenTtVector v) {
    const std::uint32_t largest = std::max(fzenFixed::magnitude(v.x), fzenFixed::magnitude(v.y));
    // As many bits as fit, for precision.
    const int room = 30 - std::bit_width(largest);
    const auto scaled = [room](std::int32_t c) {
        return room >= 0 ? static_cast<std::int32_t>(std::int64_t{c} << room) : c >> -room;
    };
    v = {scaled(v.x), scaled(v.y)};
    const std::int32_t length = fzenTtSqrt(static_cast<std::int32_t>(std::min<std::int64_t>(
        std::int64_t{cmnFixMul(v.x, v.x, 30)} + cmnFixMul(v.y, v.y, 30), 0x7FFFFFFF)));
    // A vector without length has no direction and becomes the x axis, which also avoids a
    // division by zero.
    if (length == 0)
        return {0x4000, 0};
    return {(cmnFixDiv(v.x, length, 30) + 0x8000) >> 16,
            (cmnFixDiv(v.y, length, 30) + 0x8000) >> 16};
}
