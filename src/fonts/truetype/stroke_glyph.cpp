#include "fonts/truetype/stroke_glyph.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "fonts/core/context.h"
#include "fonts/core/vector.h"
#include "fonts/truetype/font.h"

// Pens of up to four pixels are left to the scan converter, which dabs them along the lines. A
// thicker one is round, and each segment becomes a contour of its own, clockwise: along its left
// side, around its end in two quarter circles, back along its right side and around its start. The
// contours overlap where segments meet, which makes the joins.

namespace {

// Coordinates beyond this are no glyph's; sums of them fit 32 bits.
constexpr std::int32_t farthest = 1 << 28;

// ----- Outlines around segments -----------------------------------------------------------------

using Vector = FzenVector;

// Along x for a vector without length.
Vector fzenTtUnitVector(Vector v) {
    const double length = std::sqrt(dot(v, v));
    return length == 0 ? Vector{1, 0} : (1 / length) * v;
}

// Where the lines through p along d and through q along e meet; between p and q if they don't.
Vector fzenTtLineIntersect(Vector p, Vector d, Vector q, Vector e) {
    const double sine = cross(d, e);
    return std::fabs(sine) < 1e-6 ? 0.5 * (p + q) : p + cross(q - p, e) / sine * d;
}

// A place on a centre line, and the direction in which the line runs there.
struct Station {
    Vector point, direction;

    Station reversed() const { return {point, -1 * direction}; }
};

// One contour, from the left side of a station on. It keeps the sink's first error.
class Contour {
  public:
    Contour(FzenContext& context, const FzenTtThickPen& pen, const Station& start)
        : context_(context), pen_(pen), sink_(pen.next), at_(start) {
        const FzenPoint p = device(beside(start));
        // The flag counts before the mirroring, and this contour is made after it.
        error_ = sink_.beginContour(context, sink_.pass, context.size.mirrored);
        if (!error_)
            error_ = sink_.moveTo(context, sink_.pass, p.x, p.y);
    }

    void lineTo(const Station& end) {
        const FzenPoint p = device(beside(at_ = end));
        if (!error_)
            error_ = sink_.lineTo(context_, sink_.pass, p.x, p.y);
    }

    void curveTo(const Station& end) {
        const FzenPoint c =
            device(fzenTtLineIntersect(beside(at_), at_.direction, beside(end), end.direction));
        const FzenPoint p = device(beside(at_ = end));
        if (!error_)
            error_ = sink_.quadTo(context_, sink_.pass, c.x, c.y, p.x, p.y);
    }

    // Half a turn on the spot.
    void cap() {
        const Station back = at_.reversed();
        curveTo({back.point, back.direction.left()});
        curveTo(back);
    }

    std::uint16_t close() { return error_ ? error_ : sink_.endContour(context_, sink_.pass); }

  private:
    FzenContext& context_;
    const FzenTtThickPen& pen_;
    const FzenOutlineSink& sink_;
    Station at_;
    std::uint16_t error_;

    Vector beside(const Station& station) const {
        return station.point + pen_.radius * station.direction.left();
    }
    FzenPoint device(Vector p) const {
        const auto rounded = [](double value) {
            return fzenRoundWithin(std::floor(value + 0.5), 4.0 * farthest);
        };
        return {rounded(p.x) + pen_.shift, rounded(p.y)};
    }
};

// A line without length is a dot.
std::uint16_t outlineLine(FzenContext& context, const FzenTtThickPen& pen, Vector from, Vector to) {
    const Vector direction = fzenTtUnitVector(to - from);
    const Station start{from, direction}, end{to, direction};
    Contour contour(context, pen, start);
    for (const Station& station : {end, start.reversed()}) {
        if (from != to)
            contour.lineTo(station);
        contour.cap();
    }
    return contour.close();
}

// A curve that the sides of its outline can follow in two pieces each: it turns by little more than
// a right angle, and nowhere so tightly that the inner side would turn over.
bool isGentle(Vector first, Vector second, double radius) {
    const Vector change = second - first;
    const Vector slowest =
        first + std::clamp(-dot(first, change) / dot(change, change), 0.0, 1.0) * change;
    const double speed = std::sqrt(dot(slowest, slowest));
    return dot(fzenTtUnitVector(first), fzenTtUnitVector(second)) > -0.2 &&
           2 * speed * speed * speed > radius * std::fabs(cross(first, second));
}

// Others are halved, and in the end taken for lines.
std::uint16_t outlineCurve(FzenContext& context, const FzenTtThickPen& pen, Vector from,
                           Vector control, Vector to, int halvings) {
    constexpr double straightSine = 2287 / 65536.0;  // two degrees
    const Station start{from, fzenTtUnitVector(control - from)},
        end{to, fzenTtUnitVector(to - control)};
    if (from == control || control == to ||
        std::fabs(cross(start.direction, end.direction)) < straightSine)
        return outlineLine(context, pen, from, to);
    const Vector first = 0.5 * (from + control), second = 0.5 * (control + to);
    const Station middle{0.5 * (first + second), fzenTtUnitVector(to - from)};
    if (!isGentle(control - from, to - control, pen.radius)) {
        if (halvings == 0)
            return outlineLine(context, pen, from, to);
        const std::uint16_t error =
            outlineCurve(context, pen, from, first, middle.point, halvings - 1);
        return error ? error : outlineCurve(context, pen, middle.point, second, to, halvings - 1);
    }
    Contour contour(context, pen, start);
    contour.curveTo(middle);
    contour.curveTo(end);
    contour.cap();
    contour.curveTo(middle.reversed());
    contour.curveTo(start.reversed());
    contour.cap();
    return contour.close();
}

// A curve that comes back nearly the way it went counts as the line between its ends.
bool isHairpin(Vector from, Vector control, Vector to) {
    const Vector out = fzenTtUnitVector(control - from), back = fzenTtUnitVector(to - control);
    return std::fabs(cross(out, back)) < 0.5 && out.x * back.x < 0 && out.y * back.y < 0;
}

std::uint16_t moveTo(FzenContext&, void* pass, std::int32_t x, std::int32_t y) {
    static_cast<FzenTtThickPen*>(pass)->point = {x, y};
    return fzenOk;
}

std::uint16_t lineTo(FzenContext& context, void* pass, std::int32_t x, std::int32_t y) {
    auto& pen = *static_cast<FzenTtThickPen*>(pass);
    return outlineLine(context, pen, std::exchange(pen.point, {x, y}), FzenPoint{x, y});
}

std::uint16_t quadTo(FzenContext& context, void* pass, std::int32_t cx, std::int32_t cy,
                     std::int32_t x, std::int32_t y) {
    auto& pen = *static_cast<FzenTtThickPen*>(pass);
    const Vector from = std::exchange(pen.point, {x, y});
    const Vector control = FzenPoint{cx, cy}, to = FzenPoint{x, y};
    if (from == control && control == to)
        return fzenOk;
    return isHairpin(from, control, to) ? outlineLine(context, pen, from, to)
                                        : outlineCurve(context, pen, from, control, to, 3);
}

// ----- The glyph --------------------------------------------------------------------------------

// Half of the extra advance, in whole pixels, goes to the left of the glyph. 26.6.
std::int32_t shiftOf(const FzenTtPen& pen) {
    return pen.extraAdvance() / 0x20000 * 64;
}

bool isThin(const FzenFontRequest& request, const FzenTtPen& pen) {
    return pen.pixels() >= 1 && pen.pixels() <= 4 && fzenOutputKind(request) == fzenKindBitmap &&
           request.matrix[1] == 0 && request.matrix[2] == 0 && request.outlineParam == 0;
}

// A thin pen also works by the pixels that it passes.
std::uint64_t workOf(const FzenTtZone& zone, bool isThin) {
    const std::int32_t count = zone.outlinePoints();
    std::int64_t length = 0;
    for (std::int32_t i = 1; isThin && i < count; ++i)
        length += std::abs(std::int64_t{zone.x[i]} - zone.x[i - 1]) +
                  std::abs(std::int64_t{zone.y[i]} - zone.y[i - 1]);
    return static_cast<std::uint64_t>(count) * fzenCost::strokePoint +
           static_cast<std::uint64_t>(length) / 64 * fzenCost::strokePixel;
}

// The accent is the last contour that reaches above the glyph's first point.
std::int32_t fzenTtAccentMeasure(const FzenTtZone& zone) {
    for (std::int32_t contour = zone.contourCount - 1;; --contour) {
        const auto [low, high] = std::minmax_element(zone.y + zone.contourStart(contour),
                                                     zone.y + zone.contourEnds[contour] + 1);
        if (*high > zone.y[0] || contour == 0)
            return cmnFixMul(*low, 2048, 1);
    }
}

void widenAdvance(const FzenTtPen& pen, FzenGlyph& glyph) {
    const std::int32_t extra = pen.extraAdvance();
    if (extra == 0)
        return;
    const Vector growth = extra * fzenTtUnitVector(FzenPoint{glyph.metricsB, glyph.metricsC});
    if (glyph.metricsB)
        glyph.metricsB = fzenWrapAdd(glyph.metricsB, fzenRoundToLong(growth.x));
    glyph.metricsC = fzenWrapAdd(glyph.metricsC, fzenRoundToLong(growth.y));
    if (glyph.metricsA)
        glyph.metricsA = static_cast<std::uint16_t>(16 * cmnFixMul(glyph.metricsB, 1, 16));
    const std::int32_t units =
        fzenRoundToShort(extra / 65536.0 * glyph.unitsPerEmX / pen.pixelsPerEm);
    glyph.escapement = static_cast<std::uint16_t>(std::clamp(glyph.escapement + units, 0, 0xFFFF));
}

}  // namespace

FzenTtPen FzenTtPen::of(const FzenContext& context) {
    // Not the size's `pixelsPerEm`: outlines of very large glyphs are made smaller than that.
    return {fzenRoundToShort(std::hypot(context.size.a, context.size.b)),
            context.selected.emboldenFraction};
}

std::int32_t FzenTtPen::extraAdvance() const {
    return cmnFixMul(pixelsPerEm, fraction - fzenUsualEmboldenFraction, 1);
}

bool fzenTtStrokeListed(const FzenTtFont& font, std::uint32_t glyph) {
    // A count, and as many glyphs in ascending order.
    const FzenTtBytes& list = font.tables.need(fzenTtNstk);
    for (std::uint32_t low = 1, high = list.u16(0) + 1u; low < high;) {
        const std::uint32_t middle = (low + high) / 2;
        const std::uint16_t listed = list.u16(2 * middle);
        if (listed == glyph)
            return true;
        if (listed < glyph)
            low = middle + 1;
        else
            high = middle;
    }
    return false;
}

std::uint16_t fzenTtStrokeConvert(FzenContext& context, FzenTtFont& font, FzenGlyph& glyph) {
    const FzenTtPen pen = FzenTtPen::of(context);
    widenAdvance(pen, glyph);
    if (glyph.contours == 0)
        return fzenOk;
    const FzenTtZone& zone = font.zones[1];
    if (font.code == 243 || font.code == 211)
        context.accentBottoms[font.code == 211] = fzenTtAccentMeasure(zone);

    const bool thin = isThin(context.selected, pen);
    FzenBox& box = glyph.box;
    if (!context.meter.take(workOf(zone, thin)) || std::min(box.xMin, box.yMin) < -farthest ||
        std::max(box.xMax, box.yMax) > farthest)
        return fzenErrorTooLarge;

    if (thin) {
        glyph.pen = static_cast<std::uint8_t>(pen.pixels());
        const std::int32_t room = pen.width() / 2 + 64;
        box = {(box.xMin - room) & -64, (box.xMax + room + 63) & -64, (box.yMin - room) & -64,
               (box.yMax + room + 63) & -64};
    } else {
        // Quarter circles of one curve each bulge by 6 %.
        const std::int32_t room = cmnFixMul(pen.width(), 69512, 17), shift = shiftOf(pen);
        box = {box.xMin - room + shift, box.xMax + room + shift, box.yMin - room, box.yMax + room};
    }
    return fzenOk;
}

FzenOutlineSink fzenTtStrokeThick(const FzenContext& context, FzenTtThickPen& pen,
                                  const FzenOutlineSink& next) {
    const FzenTtPen size = FzenTtPen::of(context);
    pen = {next, size.width() / 2.0, shiftOf(size), {}};
    // The paths themselves are no contours, and none has cubic curves.
    return {fzenForward<FzenTtThickPen, &FzenOutlineSink::beginGlyph>,
            fzenForward<FzenTtThickPen, &FzenOutlineSink::endGlyph>,
            fzenIgnore,
            fzenIgnore,
            moveTo,
            lineTo,
            quadTo,
            fzenIgnore,
            &pen};
}
