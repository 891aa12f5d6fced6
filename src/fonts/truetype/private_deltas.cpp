#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "fonts/truetype/private_hints.h"

// Exceptions for single sizes, as stroke fonts have them: for whole contours, for runs of points
// and for all edges in line, and a compressed list of those for single points.

namespace {

using Exec = FzenTtExec;

// ----- Contours, runs and edges -----------------------------------------------------------------

// Pops a count and as many values as there are of it; the deepest comes first.
std::span<const std::int32_t> popList(Exec& exec) {
    const std::int32_t asked = exec.pop();
    const std::int32_t count = std::clamp(asked, 0, exec.stackDepth());
    exec.chargePassed(count);
    exec.sp -= count;
    return {exec.sp, static_cast<std::size_t>(count)};
}

// Pops a list of exceptions, which ascends by size; how far the one for this size moves points.
std::optional<FzenTtVector> popException(Exec& exec, std::uint8_t firstOpcode) {
    const std::int64_t wanted = 16 * std::int64_t{fzenTtDeltaSize(exec, exec.opcode - firstOpcode)};
    for (const std::int32_t argument : popList(exec)) {
        if ((argument & -16) == wanted)
            return fzenTtAlongFreedom(exec, fzenTtDeltaAmount(exec, argument));
        if (argument > wanted)
            break;
    }
    return std::nullopt;
}

struct Range {
    std::int32_t first, last;
};

// The points of the contour that holds a point; none for a point outside the outline.
Range contourOf(const FzenTtZone& zone, std::int32_t point) {
    if (point < 0 || point >= zone.outlinePoints())
        return {0, -1};
    const auto contour = static_cast<std::int32_t>(
        std::lower_bound(zone.contourEnds, zone.contourEnds + zone.contourCount, point) -
        zone.contourEnds);
    return {zone.contourStart(contour), zone.contourEnds[contour]};
}

void shift(Exec& exec, Range range, FzenTtVector travel) {
    exec.chargePassed(range.last - range.first);
    for (std::int32_t point = range.first; point <= range.last; ++point)
        fzenTtMovePoint(exec, *exec.zp0, point, travel);
}

bool isOnCurve(const FzenTtZone& zone, std::int32_t point) {
    return point >= 0 && point < zone.outlinePoints() && zone.onCurve[point];
}

// True for a point on the curve that began level with another, seen along the projection vector.
bool isInLine(const Exec& exec, std::int32_t point, std::int32_t other) {
    const FzenTtZone& zone = *exec.zp0;
    return zone.onCurve[point] && fzenTtProject(exec.projection, zone.scaled(point)) ==
                                      fzenTtProject(exec.projection, zone.scaled(other));
}

// ----- The compressed list ----------------------------------------------------------------------
//
// It goes through the sizes, for each size through the amounts, and for each amount through the
// points, all ascending, and says in prefix codes how far to go on and where to move points.

enum Action { nextSize, nextAmount, skip16, skip8, onePoint, pointRun, setRepeat, endOfList };

struct Code {
    std::uint8_t bits, length, meaning;
};

constexpr Code actions[] = {
    {0b110, 3, nextSize}, {0b111, 3, nextAmount}, {0b000, 3, skip16},      {0b0011, 4, skip8},
    {0b01, 2, onePoint},  {0b10, 2, pointRun},    {0b00101, 5, setRepeat}, {0b00100, 5, endOfList},
};
constexpr Code offsets[] = {
    {0b10, 2, 0},  {0b111, 3, 1}, {0b011, 3, 2},  {0b010, 3, 3},
    {0b001, 3, 4}, {0b000, 3, 5}, {0b1101, 4, 6}, {0b1100, 4, 7},
};
constexpr Code repeats[] = {
    {0b11, 2, 4},   {0b00, 2, 5},   {0b011, 3, 6},   {0b1001, 4, 7},
    {0b1000, 4, 8}, {0b0101, 4, 9}, {0b0100, 4, 10}, {0b101, 3, 11},
};

// The low 16 bits of each word on the stack, from the top down. Zeros follow the last.
struct Bits {
    Exec& exec;
    std::int32_t position;  // in the top word
    bool isExhausted = false;

    std::int32_t fzenTtBitsRead(int count) {
        exec.charge(count);
        std::int32_t value = 0;
        for (; count > 0; --count) {
            isExhausted = exec.stackDepth() == 0;
            value = value << 1 | (isExhausted ? 0 : exec.sp[-1] >> (15 - position) & 1);
            if (++position == 16) {
                position = 0;
                exec.pop();
            }
        }
        return value;
    }

    // The codes are complete: any bits are one of them.
    std::int32_t decode(std::span<const Code> codes) {
        for (std::int32_t bits = 0, length = 1;; ++length) {
            bits = bits << 1 | fzenTtBitsRead(1);
            for (const Code& code : codes)
                if (code.length == length && code.bits == bits)
                    return code.meaning;
        }
    }
};

struct Stream {
    Bits bits;
    std::int32_t firstAmount, amountStep;
    std::int32_t size;

    std::int32_t amount = firstAmount;
    std::int32_t point = 0;
    std::int32_t repeat = 1;

    // The point behind a run is known not to move, unless the run is as long as a run can be.
    void move(std::int32_t offset, std::int32_t count) {
        Exec& exec = bits.exec;
        if (size != exec.globals.ppem || bits.isExhausted)
            return;
        const std::int32_t first = point + offset;
        for (point = first; point < first + count; ++point)
            fzenTtShiftPoints(exec, *exec.zp2, point, fzenTtAlongFreedom(exec, amount));
        point += count < 8;
        exec.loop = 1;
    }

    // False at the end.
    bool step() {
        switch (const std::int32_t action = bits.decode(actions)) {
            case nextSize:
                size += std::exchange(repeat, 1);
                amount = firstAmount;
                point = 0;
                return size <= bits.exec.globals.ppem;
            case nextAmount:  // 0 is left out
                for (std::int32_t times = std::exchange(repeat, 1); times > 0; --times) {
                    const std::int32_t sum = fzenWrapAdd(amount, amountStep);
                    amount = sum ? sum : amountStep;
                }
                point = 0;
                return true;
            case skip16:
            case skip8:
                point += (action == skip16 ? 16 : 8) * std::exchange(repeat, 1);
                return true;
            case onePoint:
                move(bits.decode(offsets), 1);
                return true;
            case pointRun: {
                const std::int32_t count = bits.fzenTtBitsRead(3) + 1;
                move(bits.fzenTtBitsRead(3), count);
                return true;
            }
            case setRepeat:
                repeat = bits.decode(repeats);
                return true;
            default:
                return false;
        }
    }
};

}  // namespace

void fzenTtDeltaStream(Exec& exec) {
    const std::int32_t firstAmount = exec.pop();
    const std::int32_t amountStep = exec.pop();
    const std::int32_t start = exec.pop();
    const std::int32_t shortCut = exec.pop();
    Stream stream{{exec, 0}, firstAmount, amountStep, start & 0xFF};

    // Larger sizes may begin further on: so many words and bits, at such a size.
    const std::int32_t words = shortCut & 0x3FF, bits = start >> 9 & 15, size = shortCut >> 10;
    if (words + bits != 0 && exec.globals.ppem >= size) {
        exec.sp -= std::min(words, exec.stackDepth());
        stream.bits.position = bits;
        stream.size = size;
    }
    while (stream.step() && !stream.bits.isExhausted)
        continue;
    exec.sp = exec.globals.stack;
}

void fzenTtContourDelta(Exec& exec) {
    const std::span<const std::int32_t> points = popList(exec);
    if (const auto travel = popException(exec, 0xA7))
        for (const std::int32_t point : points)
            shift(exec, contourOf(*exec.zp0, static_cast<std::int16_t>(point)), *travel);
}

void fzenTtRunDelta(Exec& exec) {
    const std::int32_t point = static_cast<std::int16_t>(exec.pop());
    const auto travel = popException(exec, 0xAA);
    if (!travel || !isOnCurve(*exec.zp0, point))
        return;
    const Range contour = contourOf(*exec.zp0, point);
    Range run{point, point};
    while (run.last < contour.last && isInLine(exec, run.last + 1, point))
        ++run.last;
    while (run.first > contour.first && isInLine(exec, run.first - 1, point))
        --run.first;
    shift(exec, run, *travel);
}

void fzenTtEdgeDelta(Exec& exec) {
    FzenTtZone& zone = *exec.zp0;
    const std::int32_t point = static_cast<std::int16_t>(exec.pop());
    const auto travel = popException(exec, 0xAD);
    if (!travel || !isOnCurve(zone, point))
        return;
    exec.charge(zone.pointCount);
    for (std::int32_t other = 0; other < zone.outlinePoints(); ++other)
        if (isInLine(exec, other, point))
            fzenTtMovePoint(exec, zone, other, *travel);
}
