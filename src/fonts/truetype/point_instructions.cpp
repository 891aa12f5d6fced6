#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "fonts/truetype/exec.h"

// The instructions that read and move points. Those that move a point by reference measure along
// the projection vector: the point goes where its distance from the reference point becomes the
// wanted one.

namespace {

using Exec = FzenTtExec;

// Opcode bits of MDRP and MIRP.
enum : std::uint8_t { bitSetReference = 0x10, bitMinimumDistance = 0x08, bitRound = 0x04 };

std::int32_t project(const Exec& exec, FzenTtVector v) {
    return fzenTtProject(exec.projection, v);
}

std::int32_t fzenTtProjectDual(const Exec& exec, FzenTtVector v) {
    return fzenTtProject(exec.dualProjection, v);
}

// Runs `operation` for as many points as SLOOP asked for.
template <class Operation>
void forLoopPoints(Exec& exec, Operation operation) {
    for (; exec.loop > 0; --exec.loop)
        operation(exec.pop());
    exec.loop = 1;
}

// Moves a point of zp1 until it is `distance` away from the reference point.
void moveToDistance(Exec& exec, std::int32_t point, std::int32_t distance) {
    const std::int32_t now = project(exec, exec.zp1->current(point) - exec.zp0->current(exec.rp0));
    fzenTtMove(exec, *exec.zp1, point, fzenWrapSubtract(distance, now));
}

void setReferences(Exec& exec, std::int32_t point, bool setReference) {
    exec.rp1 = exec.rp0;
    exec.rp2 = point;
    if (setReference)
        exec.rp0 = point;
}

// Twilight points have no outline behind them: what places them gives them their original, too.
void placeTwilight(FzenTtZone& zone, std::int32_t point, FzenTtVector place) {
    if (!zone.has(point))
        return;
    zone.ox[point] = zone.x[point] = place.x;
    zone.oy[point] = zone.y[point] = place.y;
}

FzenTtVector alongProjection(const Exec& exec, FzenTtVector from, std::int32_t distance) {
    const FzenTtVector direction = exec.projection.vector;
    return {fzenWrapAdd(from.x, fzenTtAlong(distance, direction.x)),
            fzenWrapAdd(from.y, fzenTtAlong(distance, direction.y))};
}

// Distances close to the single width become that.
std::int32_t fzenTtSingleWidthApply(const Exec& exec, std::int32_t distance) {
    const std::int64_t cutIn = exec.state.singleWidthCutIn;
    if (cutIn == 0)
        return distance;
    const std::int32_t width = fzenTtStretched(exec, exec.state.singleWidth);
    const std::int32_t signedWidth = distance < 0 ? fzenWrapSubtract(0, width) : width;
    return std::abs(std::int64_t{distance} - signedWidth) < cutIn ? signedWidth : distance;
}

std::int32_t keepMinimum(const Exec& exec, std::int32_t original, std::int32_t distance) {
    const std::int32_t minimum = exec.state.minimumDistance;
    return original < 0 ? std::min(distance, fzenWrapSubtract(0, minimum))
                        : std::max(distance, minimum);
}

// ----- Shifting along with a reference point ---------------------------------------------------

struct Shift {
    const FzenTtZone* zone;  // of the reference point
    std::int32_t point;
    FzenTtVector travel;
};

Shift fzenTtShiftGet(const Exec& exec) {
    Shift shift;
    shift.zone = exec.opcode & 1 ? exec.zp0 : exec.zp1;
    shift.point = exec.opcode & 1 ? exec.rp1 : exec.rp2;
    shift.travel = fzenTtTravel(
        exec, project(exec, shift.zone->current(shift.point) - shift.zone->scaled(shift.point)));
    return shift;
}

// Shifts the points first..last but the reference point.
void shiftRange(Exec& exec, FzenTtZone& zone, std::int32_t first, std::int32_t last) {
    const Shift shift = fzenTtShiftGet(exec);
    exec.chargePassed(last - first);
    for (std::int32_t point = first; point <= last; ++point)
        if (&zone != shift.zone || point != shift.point)
            fzenTtShiftPoints(exec, zone, point, shift.travel);
}

// ----- Interpolation of a contour's untouched points ---------------------------------------------

// One coordinate of a zone's points.
struct Coordinates {
    std::int32_t* current;
    const std::int32_t* scaled;
    const std::int32_t* design;
};

// Moves the points first..last, which lie between the touched points a and b: inside their range
// in proportion, outside it along with the nearer one.
void interpolateBetween(const Coordinates& c, std::int32_t a, std::int32_t b, std::int32_t first,
                        std::int32_t last) {
    if (first > last)
        return;
    const bool bIsLow = c.design[a] >= c.design[b];
    const std::int32_t low = bIsLow ? b : a;
    const std::int32_t high = bIsLow ? a : b;
    const std::int32_t lowShift = fzenWrapSubtract(c.current[low], c.scaled[low]);
    const std::int32_t highShift = fzenWrapSubtract(c.current[high], c.scaled[high]);
    const std::int32_t designRange = fzenWrapSubtract(c.design[high], c.design[low]);
    const std::int32_t currentRange = fzenWrapSubtract(c.current[high], c.current[low]);
    if (designRange == 0) {
        for (std::int32_t p = first; p <= last; ++p)
            c.current[p] = fzenWrapAdd(c.current[p], lowShift);
        return;
    }
    const bool small = designRange < 32768 && std::abs(std::int64_t{currentRange}) < 32768;
    const std::int32_t ratio = small ? 0 : cmnFixDiv(currentRange, designRange, 16);
    for (std::int32_t p = first; p <= last; ++p) {
        if (c.scaled[p] <= c.scaled[low]) {
            c.current[p] = fzenWrapAdd(c.scaled[p], lowShift);
        } else if (c.scaled[p] >= c.scaled[high]) {
            c.current[p] = fzenWrapAdd(c.scaled[p], highShift);
        } else {
            const std::int32_t distance = fzenWrapSubtract(c.design[p], c.design[low]);
            const std::int32_t moved =
                small ? static_cast<std::int32_t>(
                            (std::int64_t{distance} * currentRange + (designRange >> 1)) /
                            designRange)
                      : cmnFixMul(ratio, distance, 16);
            c.current[p] = fzenWrapAdd(c.current[low], moved);
        }
    }
}

void interpolateContour(const Coordinates& c, const std::uint8_t* touch, std::uint8_t axis,
                        std::int32_t first, std::int32_t last) {
    std::int32_t firstTouched = first;
    while (firstTouched <= last && !(touch[firstTouched] & axis))
        ++firstTouched;
    if (firstTouched > last)
        return;
    std::int32_t a = firstTouched;
    for (std::int32_t p = a + 1; p <= last; ++p) {
        if (!(touch[p] & axis))
            continue;
        interpolateBetween(c, a, p, a + 1, p - 1);
        a = p;
    }
    // Around the end of the contour.
    interpolateBetween(c, a, firstTouched, a + 1, last);
    interpolateBetween(c, a, firstTouched, first, firstTouched - 1);
}

// ----- Exceptions for single sizes ---------------------------------------------------------------

// Pops a list of exceptions and calls `apply` with number and amount of those for this size.
template <class Apply>
void fzenTtDelta(Exec& exec, int range, Apply apply) {
    const std::int32_t asked = exec.pop();
    const std::int32_t count = std::clamp(asked, 0, exec.stackDepth() / 2);
    exec.sp -= 2 * std::ptrdiff_t{count};
    const std::int32_t size = fzenTtDeltaSize(exec, range);
    if (size < 0 || size > 15)
        return;
    exec.chargePassed(count);
    for (std::int32_t i = 0; i < count; ++i) {
        const std::int32_t argument = exec.sp[2 * i];
        if ((argument & -16) == size << 4)
            apply(exec.sp[2 * i + 1], fzenTtDeltaAmount(exec, argument));
    }
}

}  // namespace

void fzenTtIntersect(Exec& exec) {
    const FzenTtVector b1 = exec.zp0->current(exec.pop());
    const FzenTtVector b0 = exec.zp0->current(exec.pop());
    const FzenTtVector a1 = exec.zp1->current(exec.pop());
    const FzenTtVector a0 = exec.zp1->current(exec.pop());
    const std::int32_t point = exec.pop();
    FzenTtZone& zone = *exec.zp2;
    if (!zone.has(point))
        return;

    const FzenTtVector da = a1 - a0;
    const FzenTtVector db = b1 - b0;
    const FzenTtVector between = b0 - a0;
    const auto cross = [](FzenTtVector v, FzenTtVector w) {
        return double(v.x) * w.y - double(v.y) * w.x;
    };
    const double slant = cross(da, db);
    if (slant == 0) {
        // Parallel lines: the middle between the middles of the two.
        const auto middle = [](std::int32_t a, std::int32_t d, std::int32_t b, std::int32_t e) {
            return static_cast<std::int32_t>((std::int64_t{e >> 1} + a + (d >> 1) + b) >> 1);
        };
        zone.x[point] = middle(a0.x, da.x, b0.x, db.x);
        zone.y[point] = middle(a0.y, da.y, b0.y, db.y);
    } else {
        const double t = cross(between, db) / slant;
        zone.x[point] = fzenWrapAdd(a0.x, fzenRoundToLong(t * da.x));
        zone.y[point] = fzenWrapAdd(a0.y, fzenRoundToLong(t * da.y));
    }
    zone.touch[point] |= fzenTtTouchedX | fzenTtTouchedY;
}

void fzenTtAlignPoints(Exec& exec) {
    const std::int32_t p1 = exec.pop();
    const std::int32_t p2 = exec.pop();
    const std::int32_t distance = project(exec, exec.zp0->current(p1) - exec.zp1->current(p2));
    const std::int32_t half = distance >> 1;
    fzenTtMove(exec, *exec.zp1, p2, half);
    fzenTtMove(exec, *exec.zp0, p1, half - distance);
}

void fzenTtUntouchPoint(Exec& exec) {
    const std::int32_t point = exec.pop();
    if (!exec.zp0->has(point))
        return;
    const std::uint8_t axes =
        (exec.freedom.vector.x ? fzenTtTouchedX : 0) | (exec.freedom.vector.y ? fzenTtTouchedY : 0);
    exec.zp0->touch[point] &= ~axes;
}

void fzenTtMoveDirect(Exec& exec) {
    const std::int32_t point = exec.pop();
    exec.rp0 = exec.rp1 = point;
    std::int32_t distance = 0;
    if (exec.opcode & 1) {
        const std::int32_t now = project(exec, exec.zp0->current(point));
        distance =
            fzenWrapSubtract(fzenTtRoundValue(exec.state, now, exec.globals.compensation[0]), now);
    }
    fzenTtMove(exec, *exec.zp0, point, distance);
}

void fzenTtMoveIndirect(Exec& exec) {
    std::int32_t target = fzenTtCvtRead(exec, exec.pop());
    const std::int32_t point = exec.pop();
    exec.rp0 = exec.rp1 = point;
    if (exec.isTwilight(exec.zp0))
        placeTwilight(*exec.zp0, point, alongProjection(exec, {0, 0}, target));
    const std::int32_t now = project(exec, exec.zp0->current(point));
    if (exec.opcode & 1) {
        if (std::abs(std::int64_t{target} - now) > exec.state.cvtCutIn)
            target = now;
        target = fzenTtRoundValue(exec.state, target, exec.globals.compensation[0]);
    }
    fzenTtMove(exec, *exec.zp0, point, fzenWrapSubtract(target, now));
}

void fzenTtMoveDirectRelative(Exec& exec) {
    const std::int32_t point = exec.pop();
    const FzenTtZone& zp0 = *exec.zp0;
    const FzenTtZone& zp1 = *exec.zp1;
    const bool twilight = exec.isTwilight(&zp0) || exec.isTwilight(&zp1);
    std::int32_t original =
        twilight
            ? fzenTtProjectDual(exec, zp1.scaled(point) - zp0.scaled(exec.rp0))
            : exec.globals.scale(fzenTtProjectDual(exec, zp1.design(point) - zp0.design(exec.rp0)));
    original = fzenTtSingleWidthApply(exec, original);

    const std::int32_t compensation = exec.globals.compensation[exec.opcode & 3];
    std::int32_t distance = exec.opcode & bitRound
                                ? fzenTtRoundValue(exec.state, original, compensation)
                                : fzenTtCompensate(original, compensation);
    if (exec.opcode & bitMinimumDistance)
        distance = keepMinimum(exec, original, distance);
    moveToDistance(exec, point, distance);
    setReferences(exec, point, exec.opcode & bitSetReference);
}

void fzenTtMoveIndirectRelative(Exec& exec) {
    std::int32_t wanted = fzenTtSingleWidthApply(exec, fzenTtCvtRead(exec, exec.pop()));
    const std::int32_t point = exec.pop();
    FzenTtZone& zp1 = *exec.zp1;
    const FzenTtVector reference = exec.zp0->scaled(exec.rp0);
    if (exec.isTwilight(&zp1))
        placeTwilight(zp1, point, alongProjection(exec, reference, wanted));
    const std::int32_t original = fzenTtProjectDual(exec, zp1.scaled(point) - reference);
    if (exec.state.autoFlip && (wanted ^ original) < 0)
        wanted = fzenWrapSubtract(0, wanted);

    const std::int32_t compensation = exec.globals.compensation[exec.opcode & 3];
    std::int32_t distance;
    if (exec.opcode & bitRound) {
        if (std::abs(std::int64_t{wanted} - original) > exec.state.cvtCutIn)
            wanted = original;
        distance = fzenTtRoundValue(exec.state, wanted, compensation);
    } else {
        distance = fzenTtCompensate(wanted, compensation);
    }
    if (exec.opcode & bitMinimumDistance)
        distance = keepMinimum(exec, original, distance);
    moveToDistance(exec, point, distance);
    setReferences(exec, point, exec.opcode & bitSetReference);
}

void fzenTtMoveStackIndirect(Exec& exec) {
    const std::int32_t distance = exec.pop();
    const std::int32_t point = exec.pop();
    if (exec.isTwilight(exec.zp1))
        placeTwilight(*exec.zp1, point,
                      alongProjection(exec, exec.zp0->scaled(exec.rp0), distance));
    moveToDistance(exec, point, distance);
    setReferences(exec, point, exec.opcode & 1);
}

void fzenTtAlignToReference(Exec& exec) {
    forLoopPoints(exec, [&](std::int32_t point) { moveToDistance(exec, point, 0); });
}

void fzenTtInterpolatePoints(Exec& exec) {
    const bool twilight =
        exec.isTwilight(exec.zp0) || exec.isTwilight(exec.zp1) || exec.isTwilight(exec.zp2);
    const auto original = [twilight](const FzenTtZone& zone, std::int32_t point) {
        return twilight ? zone.scaled(point) : zone.design(point);
    };
    const FzenTtVector start = exec.zp0->current(exec.rp1);
    const FzenTtVector originalStart = original(*exec.zp0, exec.rp1);
    const std::int32_t range = project(exec, exec.zp1->current(exec.rp2) - start);
    const std::int32_t originalRange =
        fzenTtProjectDual(exec, original(*exec.zp1, exec.rp2) - originalStart);
    forLoopPoints(exec, [&](std::int32_t point) {
        FzenTtZone& zone = *exec.zp2;
        std::int32_t distance = fzenTtProjectDual(exec, original(zone, point) - originalStart);
        if (originalRange)
            distance = cmnFixMulDiv(range, distance, originalRange);
        else if (!twilight)
            distance = exec.globals.scale(distance);
        const std::int32_t now = project(exec, zone.current(point) - start);
        fzenTtMove(exec, zone, point, fzenWrapSubtract(distance, now));
    });
}

void fzenTtShiftPoint(Exec& exec) {
    const Shift shift = fzenTtShiftGet(exec);
    forLoopPoints(
        exec, [&](std::int32_t point) { fzenTtShiftPoints(exec, *exec.zp2, point, shift.travel); });
}

void fzenTtShiftPixels(Exec& exec) {
    const FzenTtVector travel = fzenTtAlongFreedom(exec, exec.pop());
    forLoopPoints(exec,
                  [&](std::int32_t point) { fzenTtShiftPoints(exec, *exec.zp2, point, travel); });
}

void fzenTtShiftContour(Exec& exec) {
    const std::int32_t contour = exec.pop();
    FzenTtZone& zone = *exec.zp2;
    if (contour < 0 || contour >= zone.contourCount)
        return;
    shiftRange(exec, zone, zone.contourStart(contour), zone.contourEnds[contour]);
}

void fzenTtShiftZone(Exec& exec) {
    const std::int32_t number = exec.pop();
    if (number != 0 && number != 1)
        return;
    FzenTtZone& zone = exec.zones[number];
    if (zone.contourCount)
        shiftRange(exec, zone, 0, zone.contourEnds[zone.contourCount - 1]);
}

void fzenTtInterpolateUntouched(Exec& exec) {
    const FzenTtZone& zone = *exec.zp2;
    const bool x = exec.opcode & 1;
    const Coordinates coordinates =
        x ? Coordinates{zone.x, zone.ox, zone.oox} : Coordinates{zone.y, zone.oy, zone.ooy};
    exec.chargePassed(zone.pointCount);
    std::int32_t first = 0;
    for (std::int32_t contour = 0; contour < zone.contourCount; ++contour) {
        const std::int32_t last = zone.contourEnds[contour];
        interpolateContour(coordinates, zone.touch, x ? fzenTtTouchedX : fzenTtTouchedY, first,
                           last);
        first = last + 1;
    }
}

void fzenTtGetCoordinate(Exec& exec) {
    const std::int32_t point = exec.pop();
    exec.push(exec.opcode & 1 ? fzenTtProjectDual(exec, exec.zp2->scaled(point))
                              : project(exec, exec.zp2->current(point)));
}

void fzenTtSetCoordinate(Exec& exec) {
    const std::int32_t target = exec.pop();
    const std::int32_t point = exec.pop();
    FzenTtZone& zone = *exec.zp2;
    const std::int32_t now = project(exec, zone.current(point));
    fzenTtMove(exec, zone, point, fzenWrapSubtract(target, now));
    if (exec.isTwilight(&zone))
        placeTwilight(zone, point, zone.current(point));
}

void fzenTtMeasureDistance(Exec& exec) {
    const std::int32_t p1 = exec.pop();
    const std::int32_t p2 = exec.pop();
    exec.push(exec.opcode & 1 ? project(exec, exec.zp0->current(p2) - exec.zp1->current(p1))
                              : exec.globals.scale(fzenTtProjectDual(
                                    exec, exec.zp0->design(p2) - exec.zp1->design(p1))));
}

void fzenTtDeltaPoint(Exec& exec) {
    FzenTtZone& zone = *exec.zp0;
    fzenTtDelta(exec, exec.opcode == 0x5D ? 0 : exec.opcode - 0x70,
                [&](std::int32_t point, std::int32_t amount) {
                    // The last two points hold the glyph's vertical place, not for programs.
                    if (point < zone.pointCount - 2)
                        fzenTtMove(exec, zone, point, amount);
                });
}

void fzenTtDeltaControlValue(Exec& exec) {
    fzenTtDelta(exec, exec.opcode - 0x73, [&](std::int32_t index, std::int32_t amount) {
        if (static_cast<std::uint32_t>(index) < exec.globals.cvtCount)
            exec.globals.cvt[index] = fzenWrapAdd(exec.globals.cvt[index], amount);
    });
}

void fzenTtFlipPoint(Exec& exec) {
    forLoopPoints(exec, [&](std::int32_t point) {
        if (exec.zp0->has(point))
            exec.zp0->onCurve[point] ^= 1;
    });
}

void fzenTtFlipRange(Exec& exec) {
    const std::int32_t high = std::min(exec.pop(), exec.zp0->pointCount - 1);
    const std::int32_t low = std::max(exec.pop(), 0);
    if (low > high)
        return;
    exec.chargePassed((high - low) / 8);
    std::fill(exec.zp0->onCurve + low, exec.zp0->onCurve + high + 1,
              static_cast<std::uint8_t>(exec.opcode & 1));
}
