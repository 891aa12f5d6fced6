#include "fonts/truetype/private_hints.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include "fonts/core/request.h"

// Fits a whole stroke glyph to the grid without a program of its own. A stroke covers whole pixels
// when its centre line lies on a pixel centre, for a pen of odd width, or else on a pixel edge. So
// on each axis the coordinates of level segments and the extremes, the keys, go to such places, and
// all others follow in proportion.
//
// The font keeps three alignment zones and its spacing in its last control values. A table too
// short for them gives 0, as everywhere.

namespace {

using Exec = FzenTtExec;
using Wide = std::int64_t;

enum Selector { fitStrokes = 1, fitStrokesPlain = 3, deltaStream = 253 };

// Counted back from the end of the control values.
enum Entry {
    overA = 12,
    flatA = 11,
    flatB = 10,
    overB = 9,
    flatC = 8,
    overC = 7,
    rightSpacing = 6,
    leftSpacing = 5
};

Wide controlValue(const Exec& exec, Entry entry) {
    return fzenTtCvtRead(exec, static_cast<std::int32_t>(exec.globals.cvtCount) - entry);
}

// What does not fit wraps.
constexpr std::int32_t narrow(Wide value) {
    return static_cast<std::int32_t>(value);
}

constexpr Wide wholePixels(Wide value) {
    return value & -64;
}

// One coordinate of the outline's points.
struct Axis {
    std::span<std::int32_t> values;
    bool isOddPen;

    Axis(const Exec& exec, std::int32_t* coordinates, FzenTtSlot pen)
        : values(coordinates, static_cast<std::size_t>(exec.zp0->outlinePoints())),
          isOddPen(exec.globals.storage[pen] & 64) {}

    std::int32_t rounded(Wide value) const {
        return narrow(isOddPen ? wholePixels(value) + 32 : wholePixels(value + 32));
    }
    void round(std::int32_t point) const { values[point] = rounded(values[point]); }
    bool isLevel(std::size_t i) const {
        return i + 1 < values.size() && values[i] == values[i + 1];
    }
};

class Keys {
  public:
    // Not twice, and not beyond the room.
    void add(std::int32_t from, std::int32_t to) {
        Key* const end = keys_ + count_;
        Key* const place = std::ranges::lower_bound(keys_, end, from, {}, &Key::from);
        if (end == std::end(keys_) || (place != end && place->from == from))
            return;
        std::copy_backward(place, end, end + 1);
        *place = {from, to};
        ++count_;
    }

    // Requires a key. Beyond the outermost ones coordinates move as these do.
    void map(std::span<std::int32_t> values) const {
        const Key* const end = keys_ + count_;
        for (std::int32_t& value : values) {
            const Key* const above = std::ranges::upper_bound(keys_, end, value, {}, &Key::from);
            const Key& key = above == keys_ ? *above : above[-1];
            std::int32_t distance = fzenWrapSubtract(value, key.from);
            if (above != keys_ && above != end)
                distance = cmnFixMulDiv(distance, fzenWrapSubtract(above->to, key.to),
                                        fzenWrapSubtract(above->from, key.from));
            value = fzenWrapAdd(key.to, distance);
        }
    }

  private:
    struct Key {
        std::int32_t from, to;
    } keys_[32];
    std::int32_t count_ = 0;
};

void fzenTtGridFitAxis(const FzenTtZone& zone, const Axis& axis) {
    Keys keys;
    for (std::size_t i = 0; i < axis.values.size(); ++i)
        if (axis.isLevel(i))
            keys.add(axis.values[i], axis.rounded(axis.values[i]));
    const auto [low, high] = std::ranges::minmax(axis.values);
    keys.add(low, axis.rounded(low));
    keys.add(high, axis.rounded(high));
    keys.map(axis.values);
    for (std::int32_t contour = 0; contour < zone.contourCount; ++contour) {
        axis.round(zone.contourStart(contour));
        axis.round(zone.contourEnds[contour]);
    }
}

// Makes the glyph a whole number of pixels wide and gives it its spacing on both sides.
void fzenTtPrivateFitX(const Exec& exec, const Axis& axis) {
    FzenTtZone& zone = *exec.zp0;
    const auto [low, high] = std::ranges::minmax(axis.values);
    const Wide left = controlValue(exec, leftSpacing) + 32,
               right = controlValue(exec, rightSpacing);
    const Wide offset = axis.rounded(right) - wholePixels(left + right) + wholePixels(left + low);
    const std::int32_t width = fzenWrapSubtract(high, low);
    const std::int32_t fitted = narrow(wholePixels(Wide{width} + 32));
    for (std::int32_t& x : axis.values)
        x = narrow(cmnFixMulDiv(fitted, fzenWrapSubtract(x, low), width) + offset);

    // The advance grows by half of what the pen is wider than usual.
    if (const std::int32_t advance = zone.outlinePoints() + 1; zone.has(advance)) {
        const Wide extra =
            (Wide{exec.globals.penFraction} - fzenUsualEmboldenFraction) * exec.globals.penPpem >>
            11;
        zone.x[advance] = narrow(fitted + wholePixels(right + 32 + zone.x[advance] - high) -
                                 axis.rounded(right) + offset + wholePixels(extra + 32));
    }
    fzenTtGridFitAxis(zone, axis);
}

// Heights that many glyphs share, with the overshoot of round ones, and where both go.
struct Alignment {
    Wide flat, over;
    Wide flatTarget, overTarget;
    Wide low, high;  // of the coordinates that it catches

    // `sign`: 1 when the overshoot lies above, -1 below.
    Alignment(const Exec& exec, const Axis& axis, Entry flatEntry, Entry overEntry, int sign)
        : flat(controlValue(exec, flatEntry)),
          over(controlValue(exec, overEntry)),
          flatTarget(axis.rounded(flat)),
          overTarget(flatTarget + sign * wholePixels(sign * (over - flat))),
          low((sign > 0 ? flat : over) - 4),
          high((sign > 0 ? over : flat) + 4) {}
};

std::int32_t alignedKey(std::span<const Alignment> zones, const Axis& axis, std::int32_t y) {
    const auto zone =
        std::ranges::find_if(zones, [y](const Alignment& z) { return y >= z.low && y <= z.high; });
    if (zone != zones.end() && std::abs(y - zone->flat) < 32)
        return narrow(zone->flatTarget);
    if (zone != zones.end() && std::abs(y - zone->over) < 32)
        return narrow(zone->overTarget);
    return axis.rounded(y);
}

void fzenTtPrivateFitY(const Exec& exec, const Axis& axis) {
    const Alignment a(exec, axis, flatA, overA, 1), c(exec, axis, flatC, overC, -1);
    Alignment b(exec, axis, flatB, overB, 1);
    // Small letters stay lower than capitals.
    if (a.flatTarget - b.flatTarget <= 64)
        b.flatTarget -= 64;
    if (a.overTarget - b.overTarget <= 64)
        b.overTarget -= 64;
    const Alignment zones[] = {c, a, b};

    Keys keys;
    const auto [low, high] = std::ranges::minmax(axis.values);
    for (std::size_t i = 0; i < axis.values.size(); ++i)
        if (const std::int32_t y = axis.values[i]; axis.isLevel(i) || y == low || y == high)
            keys.add(y, alignedKey(zones, axis, y));
    keys.map(axis.values);
}

// A stroke shorter than half a pixel becomes a dot.
void shrinkToDot(const Axis& across, const Axis& along, std::int32_t p, std::int32_t q) {
    if (across.values[p] == across.values[q] &&
        std::abs(Wide{along.values[p]} - along.values[q]) < 32)
        along.values[p] = along.values[q] = std::max(along.values[p], along.values[q]);
}

// Puts the ends of open strokes on the grid.
void fitEnds(const FzenTtZone& zone, const Axis& x, const Axis& y) {
    for (std::int32_t contour = 0; contour < zone.contourCount; ++contour) {
        const std::int32_t p = zone.contourStart(contour), q = zone.contourEnds[contour];
        if (q == p + 1) {
            shrinkToDot(x, y, p, q);
            shrinkToDot(y, x, p, q);
        }
        if (zone.current(p) == zone.current(q))
            continue;
        for (const std::int32_t end : {p, q}) {
            x.round(end);
            y.round(end);
        }
    }
}

void fzenTtPrivateFitDefault(const Exec& exec, const Axis& x, const Axis& y) {
    if (x.values.empty())
        return;
    fzenTtGridFitAxis(*exec.zp0, x);
    fzenTtGridFitAxis(*exec.zp0, y);
}

void fzenTtPrivateFitStrokes(const Exec& exec, const Axis& x, const Axis& y) {
    FzenTtZone& zone = *exec.zp0;
    if (x.values.size() < 2) {
        if (const std::int32_t advance = zone.outlinePoints() + 1; zone.has(advance))
            zone.x[advance] = narrow(wholePixels(Wide{zone.x[advance]} + 32));
        return;
    }
    fzenTtPrivateFitX(exec, x);
    fzenTtPrivateFitY(exec, y);
    fitEnds(zone, x, y);
}

void fzenTtPrivateFitStrokesPlain(const Exec& exec, const Axis& x, const Axis& y) {
    if (x.values.empty())
        return;
    fzenTtGridFitAxis(*exec.zp0, x);
    fzenTtPrivateFitY(exec, y);
    fitEnds(*exec.zp0, x, y);
}

}  // namespace

void fzenTtPushAdvance(Exec& exec) {
    const FzenTtZone& zone = exec.zones[1];
    exec.push((zone.scaled(zone.outlinePoints() + 1) - zone.scaled(zone.outlinePoints())).x);
}

void fzenTtPrivateSelect(Exec& exec) {
    const std::int32_t selector = exec.pop();
    const FzenTtZone& zone = *exec.zp0;
    if (!exec.globals.isPrivateMode() ||
        (exec.globals.storage[fzenTtSlotDisabled] & fzenTtSlotOn) ||
        (zone.has(0) && (zone.touch[0] & fzenTtFilled)))
        return;
    if (selector == deltaStream)
        return fzenTtDeltaStream(exec);
    exec.charge(8 * Wide{zone.pointCount});
    const auto fit = selector == fitStrokes        ? fzenTtPrivateFitStrokes
                     : selector == fitStrokesPlain ? fzenTtPrivateFitStrokesPlain
                                                   : fzenTtPrivateFitDefault;
    fit(exec, {exec, zone.x, fzenTtSlotPenX}, {exec, zone.y, fzenTtSlotPenY});
}
