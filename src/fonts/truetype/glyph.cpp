/*
 * Turns a glyph of a TrueType font into scaled and, where wanted, hinted points, and sends them to
 * an outline sink. fzenTtGlyphMake sets the size, lets a Loader read the glyph, and derives box,
 * advance and origin from the result. The Loader calls itself for the components of a composite,
 * and each level appends to the same arrays in the font's glyph zone, so a place in them travels
 * along with each call. fzenTtGlyphOutline later walks that zone, which must still hold the glyph
 * made last. Bad font data ends the reading with a thrown FzenFailure.
 */
#include "fonts/truetype/glyph.h"

#include <algorithm>
#include <array>
#include <limits>
#include <optional>

#include "fonts/core/context.h"
#include "fonts/truetype/components.h"
#include "fonts/truetype/font.h"
#include "fonts/truetype/stroke_glyph.h"

// A glyph in 'glyf' is either a list of contours or a composite: a list of other glyphs, each with
// a transform and a place. Both begin with the number of contours, negative for a composite, and
// the glyph's box, and may have a program of their own. Compact glyph data has no box; its
// composites begin with a set bit (components.cpp).
//
// The contours of all components gather in the font's glyph zone. Behind the points of each
// element follow four phantom points, which programs can move: origin and advance, and twice the
// origin as it was. The next component's points take their place.

namespace {

constexpr std::int32_t phantoms = 4;
// The outermost glyph has depth 0, so depth 16 is still read and 17 is refused.
constexpr int deepestNesting = 16;

// The bits 16 and 32 have two meanings. With the short bit of their axis they make the byte
// positive; without it they say that the coordinate repeats and nothing is stored.
enum GlyphFlags : std::uint8_t {
    onCurveFlag = 1,
    xShort = 2,
    yShort = 4,
    repeatFlag = 8,
    xSameOrPositive = 16,
    ySameOrPositive = 32,
    filledFlag = 128,  // of the first point, in a stroke font: the glyph is an ordinary outline
};

using Component = FzenTtComponent;

// There are 64 units to a pixel, and halves go up: 95 becomes 64, 96 becomes 128 and -32 becomes
// 0.
constexpr std::int32_t roundedToGrid(std::int32_t value) {
    return fzenWrapAdd(value, 32) & -64;
}

// Where a glyph begins in 'glyf'.
std::uint64_t locationOf(const FzenTtFont& font, std::uint64_t glyph) {
    // The glyph number is 64 bits wide, so neither the products below nor the number after the
    // last glyph can wrap.
    const FzenTtBytes& loca = font.tables.need(fzenTtLoca);
    if (font.isCompact())
        return loca.bits(glyph * font.locationBits, font.locationBits);
    // Short entries hold half the offset, so an entry of 150 stands for byte 300.
    return font.longLocations ? loca.u32(4 * glyph) : 2u * loca.u16(2 * glyph);
}

// A glyph's length is the distance to the next location, so 'loca' needs one entry more than there
// are glyphs. Two equal locations make an empty glyph. A falling pair is refused, as the unsigned
// difference would wrap to an enormous length.
FzenTtBlock fzenTtGlyphLocate(const FzenTtFont& font, std::uint32_t glyph) {
    const std::uint64_t offset = locationOf(font, glyph), next = locationOf(font, glyph + 1ull);
    if (next < offset)
        throw FzenFailure{fzenTtErrorOutside};
    return {font.tables, fzenTtGlyf, offset, next - offset,
            font.isCompact() ? FzenTtBlock::plain : FzenTtBlock::glyph};
}

using Cursor = FzenCursor<fzenTtErrorOutside>;

// What reading a glyph hands back to its caller. For a composite the counts are the sums over its
// components, and the caller adds them to its own to find where the next component goes.
struct Element {
    std::int32_t points, contours;  // without the phantom points
    bool isComposite = false;
};

// Reads one glyph with everything it is composed of. A new one is needed for each requested glyph,
// because the decision about strokes is kept until the end.
class Loader {
  public:
    Loader(const FzenContext& context, FzenTtFont& font, std::uint32_t glyph, bool hinted)
        : context_(context),
          font_(font),
          globals_(font.globals),
          zone_(font.zones[1]),
          glyph_(glyph),
          hinted_(hinted) {}

    // Where an element goes and how it is transformed. The levels of a composite share the arrays
    // but not this: each component gets a changed copy.
    struct Place {
        std::int32_t point, contour;  // as many are there already
        FzenTtMatrix matrix;          // takes the glyph to the device
        // Scaling and hinting take place here; what remains of the matrix is applied to the points
        // afterwards.
        FzenTtSpace space;            // in which it is hinted
        bool turned;                  // it is mirrored within its composite
        int depth;
    };
    Element fzenTtGlyphRead(std::uint32_t glyph, const Place& place);

    // Whether the glyph is made of strokes; its first element with points decides for all.
    bool isStroked() const { return stroked_.value_or(false); }

  private:
    // What is known of an element before its outline is read.
    struct Source {
        std::uint32_t glyph;
        FzenTtBytes data;
        FzenTtMetrics metrics;
        // Together with the bearing it gives the origin, in setPhantoms.
        std::int32_t xMin;
    };

    Element fzenTtSimpleParse(const Source& source, std::int32_t contours, const Place& place);
    std::int32_t readContours(Cursor& cursor, std::int32_t contours, const Place& place);
    void readPoints(Cursor& cursor, std::int32_t count, const Place& place);
    bool isFilled(std::uint32_t glyph, std::uint8_t firstFlag) const;
    Element readComposite(const Source& source, const Place& place);
    Element addComponent(const Component& component, const Element& before, const Place& place);
    FzenTtVector componentOffset(const Component& component, const Element& before,
                                 const Element& added, const Place& place) const;
    void fzenTtComponentPlace(const Component& component, const Element& before,
                              const Element& added, const Place& place);
    void fzenTtCompositePhantoms(const Element& element, const Source& source, const Place& place);
    void fzenTtCompositeFit(const Element& element, FzenTtCode program, const Place& place);

    void readCoordinates(Cursor& cursor, std::int32_t* to, const std::uint8_t* flags,
                         std::int32_t count, std::uint8_t shortFlag, std::uint8_t sameFlag);
    void fzenTtPointsScale(const Element& element, const Place& place);
    void setPhantoms(const Element& element, std::int32_t xMin, const FzenTtMetrics& metrics,
                     const Place& place);
    std::int32_t scaledX(std::int32_t value, const FzenTtSpace& space) const {
        return space.uniform ? globals_.scale(value)
                             : cmnFixMul(globals_.scale(value), space.stretchX, 16);
    }
    std::int32_t scaledY(std::int32_t value, const FzenTtSpace& space) const {
        return space.uniform ? globals_.scale(value)
                             : cmnFixMul(globals_.scale(value), space.stretchY, 16);
    }
    void fzenTtElementFit(const Element& element, FzenTtCode program, const Place& place);
    void enterPrivateMode(FzenTtZone& zone);

    const FzenContext& context_;
    FzenTtFont& font_;
    FzenTtGlobals& globals_;
    FzenTtZone& zone_;
    // The glyph asked for, while the methods pass the number of the component at hand. isFilled
    // looks up both.
    std::uint32_t glyph_;
    bool hinted_;
    // Stays empty until an element with points turns up in a stroke font, so an ordinary font
    // counts as not stroked.
    std::optional<bool> stroked_;
};

// The common entry for the requested glyph and each component. It checks depth, cost and index
// before touching any data, and then chooses by the number of contours. A glyph without data
// counts as one with 0 contours and still gets its phantom points, so a space has an advance.
Element Loader::fzenTtGlyphRead(std::uint32_t glyph, const Place& place) {
    // Composites may repeat others again and again.
    if (place.depth > deepestNesting || !globals_.meter->take(fzenCost::element))
        throw FzenFailure{fzenTtErrorComposite};
    if (glyph >= font_.glyphCount)
        throw FzenFailure{fzenTtErrorGlyphIndex};
    const FzenTtBlock block = fzenTtGlyphLocate(font_, glyph);
    const FzenTtBytes& data = block.bytes();
    // Decoding costs by the byte, also where nothing reads it.
    if (font_.tables.container)
        globals_.meter->add((data.size + block.packedSize()) * fzenCost::packedByte);
    const FzenTtMetrics metrics = fzenTtHMetrics(font_, glyph);
    const std::int32_t contours = data ? data.s16(0) : 0;
    // Ordinary data allows only -1 here. In compact data the leading bit alone marks a composite,
    // so any negative reading is good.
    if (contours < -1 && !font_.isCompact())
        throw FzenFailure{fzenTtErrorComposite};
    // Without a box the bearing stands in for the left edge, which puts the origin, xMin minus
    // bearing, at 0.
    const std::int32_t xMin = contours == 0 ? 0 : font_.isCompact() ? metrics.bearing : data.s16(2);
    const Source source{glyph, data, metrics, xMin};
    return contours < 0 ? readComposite(source, place) : fzenTtSimpleParse(source, contours, place);
}

// ----- A list of contours ---------------------------------------------------------------------

// Coordinates are stored as differences, small ones in a byte.
void Loader::readCoordinates(Cursor& cursor, std::int32_t* to, const std::uint8_t* flags,
                             std::int32_t count, std::uint8_t shortFlag, std::uint8_t sameFlag) {
    // Works on plain pointers and gives the position back to the cursor at the end, so that the y
    // values are read from where the x values stop.
    const std::uint8_t* next = cursor.bytes.data + cursor.offset;
    const std::uint8_t* const end = cursor.bytes.data + cursor.bytes.size;
    std::int32_t value = 0;
    for (std::int32_t i = 0; i < count; ++i) {
        const std::uint8_t flag = flags[i];
        if (flag & shortFlag) {
            if (next == end)
                throw FzenFailure{fzenTtErrorOutside};
            // A positive byte 10, a negative byte 3 and a repeat give 10, 7 and 7.
            value += flag & sameFlag ? *next : -*next;
            ++next;
        } else if (!(flag & sameFlag)) {
            // Compares the room that is left, so that no pointer is formed beyond the end of the
            // data.
            if (end - next < 2)
                throw FzenFailure{fzenTtErrorOutside};
            // The sum cannot overflow: contour ends are 16-bit numbers, so there are at most 65536
            // differences of 16 bits each.
            value += fzenBigSigned16(next);
            next += 2;
        }
        to[i] = value;
    }
    cursor.offset = static_cast<std::uint64_t>(next - cursor.bytes.data);
}

// Reads where each contour ends; the number of points.
std::int32_t Loader::readContours(Cursor& cursor, std::int32_t contours, const Place& place) {
    // Checked before the first write, and in 64 bits. The contours of earlier components count as
    // well, since all share one array.
    if (place.contour + std::int64_t{contours} > font_.contourRoom)
        throw FzenFailure{fzenTtErrorContours};
    // Starting at -1 lets the first contour end at point 0. Each end must lie beyond the one
    // before, so no contour is empty, and ends of 3 and 7 mean 8 points.
    std::int32_t last = -1;
    for (std::int32_t i = 0; i < contours; ++i) {
        const std::uint16_t end = cursor.u16();
        if (end <= last)
            throw FzenFailure{fzenTtErrorContours};
        // Ends are stored relative to the element's own first point; addComponent shifts them for
        // the composite.
        last = zone_.contourEnds[place.contour + i] = end;
        font_.contourTurned[place.contour + i] = place.turned;
    }
    return last + 1;
}

// Reads the flags, then all x and then all y differences, in the order they are stored. The caller
// has made sure that the zone has room for the points. The results are running sums in font units,
// in oox and ooy.
void Loader::readPoints(Cursor& cursor, std::int32_t count, const Place& place) {
    // The whole flags are kept here for the time being, because both coordinate passes need them.
    // They are cut down to the on-curve bit only at the end.
    std::uint8_t* const flags = zone_.onCurve + place.point;
    for (std::int32_t i = 0; i < count;) {
        const std::uint8_t flag = cursor.u8();
        // The extra byte counts further copies: a 3 makes four points with this flag.
        const std::int32_t times = flag & repeatFlag ? cursor.u8() + 1 : 1;
        // A run must not pass the last point, or the fill would write into the room behind the
        // element.
        if (times > count - i)
            throw FzenFailure{fzenTtErrorPoints};
        std::fill_n(flags + i, times, flag);
        i += times;
    }
    readCoordinates(cursor, zone_.oox + place.point, flags, count, xShort, xSameOrPositive);
    readCoordinates(cursor, zone_.ooy + place.point, flags, count, yShort, ySameOrPositive);
    for (std::int32_t i = 0; i < count; ++i)
        flags[i] &= onCurveFlag;
}

bool Loader::isFilled(std::uint32_t glyph, std::uint8_t firstFlag) const {
    // Here the glyph lists decide, not the flag. A filled composite makes its components filled
    // too, hence the look at both numbers.
    if (font_.isCompact() || (context_.selected.flags & fzenFlagContainer))
        return fzenTtStrokeListed(font_, glyph_) || fzenTtStrokeListed(font_, glyph);
    return firstFlag & filledFlag;
}

// Parses one list of contours straight into the zone at the given place. The order matters:
// scaling needs the parsed points, the phantom points go behind them, and the program may use and
// move both.
Element Loader::fzenTtSimpleParse(const Source& source, std::int32_t contours, const Place& place) {
    Element element{0, contours};
    // The number of contours takes 2 bytes, and the box of an ordinary glyph another 8.
    Cursor cursor{source.data, font_.isCompact() ? 2u : 10u};
    // Stays empty for a glyph without contours, whose data has neither contour ends nor a program
    // length.
    FzenTtCode program{};
    if (contours > 0) {
        element.points = readContours(cursor, contours, place);
        program.length = cursor.u16();
        program.start = cursor.take(program.length).data;
    }
    // The phantom points are included, since even an element without points writes those four.
    if (place.point + std::int64_t{element.points} + phantoms > font_.pointRoom)
        throw FzenFailure{fzenTtErrorPoints};
    globals_.meter->add(static_cast<std::uint64_t>(element.points) * fzenCost::elementPoint);
    // Peeks at the first flag without moving the cursor, as readPoints has yet to read it. The
    // last test asks whether a decision exists, not what it is, so later components cannot change
    // it.
    if (element.points && font_.isStrokeFont() && !stroked_)
        stroked_ = !isFilled(source.glyph, source.data.u8(cursor.offset));
    if (element.points)
        readPoints(cursor, element.points, place);
    fzenTtPointsScale(element, place);
    setPhantoms(element, source.xMin, source.metrics, place);
    // Strokes are fitted even without a program: PUSHB 0, AA.
    static constexpr std::uint8_t defaultFit[] = {0xB0, 0x00, 0x7F};
    if (isStroked() && program.length == 0)
        program = {defaultFit, sizeof defaultFit};
    fzenTtElementFit(element, program, place);
    return element;
}

// Fills x and y with device positions from the design coordinates in oox and ooy. In a space that
// is not uniform each axis has a stretch of its own on top of the common scale.
void Loader::fzenTtPointsScale(const Element& element, const Place& place) {
    const FzenTtZone zone = zone_.from(place.point, place.contour);
    const FzenTtSpace& space = place.space;
    for (std::int32_t i = 0; i < element.points; ++i) {
        zone.x[i] = scaledX(zone.oox[i], space);
        zone.y[i] = scaledY(zone.ooy[i], space);
    }
    if (space.uniform)
        return;
    // The design coordinates are stretched only now, because scaledX and scaledY stretch by
    // themselves: done earlier, the stretch would count twice.
    for (std::int32_t i = 0; i < element.points; ++i) {
        zone.oox[i] = cmnFixMul(zone.oox[i], space.stretchX, 16);
        zone.ooy[i] = cmnFixMul(zone.ooy[i], space.stretchY, 16);
    }
}

// Where hinting is on, the origin comes to lie on the grid, and the whole element with it.
void Loader::setPhantoms(const Element& element, std::int32_t xMin, const FzenTtMetrics& metrics,
                         const Place& place) {
    const FzenTtZone zone = zone_.from(place.point, place.contour);
    const std::int32_t n = element.points;
    // With xMin 50, bearing 40 and advance 500 the origin is 10 and the four points lie at 10,
    // 510, 10 and 50.
    const std::int32_t origin = xMin - metrics.bearing;
    const std::int32_t design[phantoms] = {origin, origin + metrics.advance, origin, xMin};
    for (std::int32_t i = 0; i < phantoms; ++i) {
        zone.oox[n + i] =
            place.space.uniform ? design[i] : cmnFixMul(design[i], place.space.stretchX, 16);
        zone.x[n + i] = scaledX(design[i], place.space);
        // The phantom points start on the baseline, off the curve and untouched, whatever an
        // earlier component left in these slots.
        zone.ooy[n + i] = zone.y[n + i] = 0;
        zone.onCurve[n + i] = zone.touch[n + i] = 0;
    }
    if (!hinted_)
        return;
    // An origin at 70 goes to 64, so every point of the element moves by -6. The phantom points
    // move along, which leaves the advance as it was.
    const std::int32_t shift = fzenWrapSubtract(roundedToGrid(zone.x[n]), zone.x[n]);
    if (shift)
        for (std::int32_t i = 0; i < n + phantoms; ++i)
            zone.x[i] = fzenWrapAdd(zone.x[i], shift);
}

// Makes the advance whole pixels and runs the glyph's program, where hinting is on.
void Loader::fzenTtElementFit(const Element& element, FzenTtCode program, const Place& place) {
    if (!hinted_)
        return;
    const std::int32_t count = element.points + phantoms;
    // These are copies whose pointers lead to the shared arrays. A program changes the real
    // points, while the counts set below hold for this run only; fzenTtGlyphFit sets those of the
    // font's own zone.
    FzenTtZone zones[2] = {font_.zones[0], zone_.from(place.point, place.contour)};
    FzenTtZone& zone = zones[1];
    zone.pointCount = count;
    zone.contourCount = element.contours;
    // The copy of the positions is taken before the advance is rounded, so ox holds the advance as
    // scaled. Touch marks are cleared because an earlier component may have used the same slots.
    if (program.length) {
        std::copy_n(zone.x, count, zone.ox);
        std::copy_n(zone.y, count, zone.oy);
        std::fill_n(zone.touch, count, std::uint8_t{0});
    }
    std::int32_t* const origin = zone.x + element.points;
    // Rounds the distance and not the end point: from an origin at 64, an advance of 350 becomes
    // 320 and the end lies at 384. It happens without a program too.
    origin[1] = fzenWrapAdd(origin[0], roundedToGrid(fzenWrapSubtract(origin[1], origin[0])));
    if (program.length == 0)
        return;

    // Each element starts from the defaults, so nothing that the program of an earlier component
    // set carries over.
    globals_.state = globals_.defaultState;
    fzenTtSpaceEnter(font_, place.space);
    if (font_.isStrokeFont())
        enterPrivateMode(zone);
    const std::uint16_t error = fzenTtExecute(zones, program, FzenTtProgram::glyph, globals_);
    // Switched off before the error is thrown, so that private mode does not outlast a failed
    // program.
    if (font_.isStrokeFont())
        globals_.storage[fzenTtSlotMode] = 0;
    if (error)
        throw FzenFailure{error};
}

// Tells a stroke font's program about the pen through storage slots and globals. It marks the
// first point of a filled glyph, so it must run after fzenTtElementFit has cleared the touch marks
// and before the program starts.
void Loader::enterPrivateMode(FzenTtZone& zone) {
    const FzenTtPen pen = FzenTtPen::of(context_);
    std::int32_t* const storage = globals_.storage;
    globals_.penPpem = pen.pixelsPerEm;
    globals_.penFraction = storage[fzenTtSlotWeight] = pen.fraction;
    storage[fzenTtSlotMode] = fzenTtSlotOn;
    storage[fzenTtSlotDisabled] = 0;
    if (isStroked())
        storage[fzenTtSlotPenX] = storage[fzenTtSlotPenY] = pen.width();
    else
        zone.touch[0] = fzenTtFilled;
}

// ----- A list of components -------------------------------------------------------------------

void fzenTtPointsTransform(const FzenTtZone& zone, std::int32_t count, const FzenTtMatrix& m) {
    // Saves the pass over the points in the usual case of a component without a transform.
    if (m == fzenTtIdentity)
        return;
    for (std::int32_t i = 0; i < count; ++i) {
        // Both coordinates are read before either is written, as each result needs both. A quarter
        // turn with xy = 1 and yx = -1 takes (10, 0) to (0, 10).
        const std::int32_t x = zone.x[i];
        const std::int32_t y = zone.y[i];
        zone.x[i] = fzenWrapAdd(cmnFixMul(x, m.xx, 16), cmnFixMul(y, m.yx, 16));
        zone.y[i] = fzenWrapAdd(cmnFixMul(x, m.xy, 16), cmnFixMul(y, m.yy, 16));
    }
}

// Where a component goes: an offset in font units, or as far as brings two points together.
FzenTtVector Loader::componentOffset(const Component& component, const Element& before,
                                     const Element& added, const Place& place) const {
    if (!(component.flags & Component::argumentOffsets)) {
        // The first index counts in the points composed so far, the second in the new component.
        // Phantom points cannot be named.
        if (component.argument1 >= before.points || component.argument2 >= added.points)
            throw FzenFailure{fzenTtErrorComposite};
        const std::int32_t parent = place.point + component.argument1;
        const std::int32_t child = place.point + before.points + component.argument2;
        // This is the distance between finished positions, so it needs no scaling. The component
        // must have gone through its transform already.
        return FzenTtVector{zone_.x[parent], zone_.y[parent]} -
               FzenTtVector{zone_.x[child], zone_.y[child]};
    }
    // From here on the two arguments are a distance in font units.
    std::int32_t x = component.argument1;
    std::int32_t y = component.argument2;
    // The offset itself goes through the component's transform here: a component at half size
    // turns (100, 40) into (50, 20).
    if ((component.flags & Component::scaledOffset) && component.isTransformed()) {
        const FzenTtMatrix& m = component.transform;
        // Kept apart because the line for y still needs the old x.
        const std::int32_t turnedX = cmnFixMul(x, m.xx, 16) + cmnFixMul(y, m.yx, 16);
        y = cmnFixMul(x, m.xy, 16) + cmnFixMul(y, m.yy, 16);
        x = turnedX;
    }
    // Scaled in the space of the composite, not that of the component, whose points have been
    // brought back into it by now.
    FzenTtVector offset{scaledX(x, place.space), scaledY(y, place.space)};
    // Strokes that have been fitted stay on the grid.
    if (hinted_ && ((component.flags & Component::roundToGrid) ||
                    (font_.isStrokeFont() && !added.isComposite)))
        offset = {roundedToGrid(offset.x), roundedToGrid(offset.y)};
    return offset;
}

// Reads one component behind the points gathered so far and brings it into the space of its
// composite, but does not yet move it to its place. That is left to fzenTtComponentPlace, which
// may have to match points in their final shape.
Element Loader::addComponent(const Component& component, const Element& before,
                             const Place& place) {
    Place inner = place;
    inner.point += before.points;
    inner.contour += before.contours;
    ++inner.depth;
    // A component without a transform keeps the matrix, space and direction of its composite.
    if (component.isTransformed()) {
        inner.matrix = fzenTtMatrixConcat(component.transform, place.matrix);
        inner.space = FzenTtSpace::of(inner.matrix);
        // Two mirrorings cancel out, so the mark flips with each mirrored level.
        inner.turned = place.turned != component.transform.isMirrored();
    }
    const Element added = fzenTtGlyphRead(component.glyph, inner);

    // The component was hinted in its own space. The phantom points are converted as well, because
    // its metrics may come to count for the whole composite.
    const FzenTtZone zone = zone_.from(inner.point, inner.contour);
    if (component.isTransformed())
        fzenTtPointsTransform(zone, added.points + phantoms,
                              fzenTtBetween(inner.space, component.transform, place.space));
    // Makes the ends count from the first point of the composite: behind 8 earlier points, an end
    // of 3 becomes 11. With nested composites this happens once at each level.
    for (std::int32_t i = 0; i < added.contours; ++i)
        zone.contourEnds[i] = static_cast<std::uint16_t>(zone.contourEnds[i] + before.points);
    return added;
}

// Moves the points but not the phantom points, so a component that lends its metrics lends them
// without its offset.
void Loader::fzenTtComponentPlace(const Component& component, const Element& before,
                                  const Element& added, const Place& place) {
    const FzenTtZone zone = zone_.from(place.point + before.points, 0);
    const FzenTtVector offset = componentOffset(component, before, added, place);
    for (std::int32_t i = 0; i < added.points; ++i) {
        zone.x[i] = fzenWrapAdd(zone.x[i], offset.x);
        zone.y[i] = fzenWrapAdd(zone.y[i], offset.y);
    }
}

// Those of an element without points, behind the components: these are on the grid already.
void Loader::fzenTtCompositePhantoms(const Element& element, const Source& source,
                                     const Place& place) {
    Place behind = place;
    behind.point += element.points;
    // With an element of no points, rounding the origin shifts just the four phantom points and
    // leaves the placed components alone.
    setPhantoms({0, 0}, source.xMin, source.metrics, behind);
}

// The program sees the composed glyph as if it had been drawn so.
void Loader::fzenTtCompositeFit(const Element& element, FzenTtCode program, const Place& place) {
    const FzenTtZone zone = zone_.from(place.point, place.contour);
    // The inverse of scaling, from 1/64 pixels to font units: at 12 pixels an em of 1000 units,
    // 768 gives 1000.
    const auto fzenTtUnscale = [this](std::int32_t value) {
        return cmnFixMulDiv(value, font_.unitsPerEm * 1024, globals_.ppem16);
    };
    // Each component left its design coordinates without transform and offset, so they do not fit
    // together. They are computed anew from the composed positions, and only when a program will
    // read them.
    if (program.length) {
        std::transform(zone.x, zone.x + element.points + phantoms, zone.oox, fzenTtUnscale);
        std::transform(zone.y, zone.y + element.points + phantoms, zone.ooy, fzenTtUnscale);
    }
    fzenTtElementFit(element, program, place);
}

// Gathers the components one after another, each placed before the next is read, since a later one
// may be matched to any earlier point. The phantom points and the composite's own program come
// last, when all points are there.
Element Loader::readComposite(const Source& source, const Place& place) {
    Element element{0, 0, true};
    const std::int32_t* const x = zone_.x + place.point;
    std::optional<std::array<std::int32_t, 2>> ownPhantoms;  // of the component whose metrics count
    FzenTtComponents components(font_, source.data);
    Component component;
    do {
        component = components.next();
        const Element added = addComponent(component, element, place);
        fzenTtComponentPlace(component, element, added, place);
        element.points += added.points;
        element.contours += added.contours;
        // The first component with this flag wins. Its phantom points lie right behind the new end
        // and must be saved now, before the next component overwrites them.
        if ((component.flags & Component::useMyMetrics) && !ownPhantoms)
            ownPhantoms = {x[element.points], x[element.points + 1]};
    } while (component.flags & Component::moreComponents);

    // Written first with the composite's own metrics; a component that lends its metrics then
    // replaces only the x of the origin and of the advance.
    fzenTtCompositePhantoms(element, source, place);
    if (ownPhantoms)
        std::ranges::copy(*ownPhantoms, zone_.x + place.point + element.points);
    if (hinted_)
        fzenTtCompositeFit(element, components.program(), place);
    return element;
}

// ----- The current glyph ------------------------------------------------------------------------

void fzenTtGlyphFit(const FzenContext& context, FzenTtFont& font, std::uint32_t index, bool hinted,
                    FzenGlyph& glyph) {
    // Runs the Loader from the start of the zone and leaves there the finished outline with its
    // counts, phantom points included, for the functions below.
    const FzenTtSize& size = font.size;
    Loader loader(context, font, index, hinted);
    const Element element =
        loader.fzenTtGlyphRead(index, {0, 0, size.matrix, size.space, false, 0});
    glyph.isStroked = loader.isStroked();
    FzenTtZone& zone = font.zones[1];
    zone.pointCount = element.points + phantoms;
    zone.contourCount = element.contours;
    // In a uniform space the points are in device coordinates already. Otherwise the rest of the
    // size's matrix is still to be applied, after all hinting.
    if (!size.space.uniform)
        fzenTtPointsTransform(zone, zone.pointCount,
                              fzenTtBetween(size.space, size.matrix, fzenTtUpright));
}

// Sets the scale and runs the font's own programs; false when the glyph is not to be hinted.
bool prepareSize(FzenTtFont& font, const FzenFontRequest& request) {
    // Hinting can be refused by the request or by the font, whose answer is known only after its
    // programs have run. In both cases the scale is entered again as exact, replacing the one for
    // hinting.
    if (!(request.flags & fzenFlagUnhinted)) {
        fzenTtScaleEnter(font, FzenTtFit::hinted);
        if (const std::uint16_t error = fzenTtProgramsRun(font, request.scaleX))
            throw FzenFailure{error};
        if (!(font.globals.instructionControl & 1))
            return true;
    }
    fzenTtScaleEnter(font, FzenTtFit::exact);
    return false;
}

// Counts the contours that have an inside, and finds the box of their points.
void fzenTtGlyphStats(const FzenTtZone& zone, FzenGlyph& glyph) {
    constexpr std::int32_t most = std::numeric_limits<std::int32_t>::max();
    // The box starts inside out, so the first point sets all four sides.
    FzenBox box{most, -most, most, -most};
    std::int32_t first = 0;
    for (std::int32_t contour = 0; contour < zone.contourCount; ++contour) {
        const std::int32_t last = zone.contourEnds[contour];
        // A contour of one point encloses nothing. fzenTtGlyphOutline skips the same ones, so the
        // count agrees with what is drawn.
        if (last > first) {
            ++glyph.contours;
            for (std::int32_t p = first; p <= last; ++p) {
                // Points off the curve count too: the box always holds the curve but may be larger
                // than it.
                box.xMin = std::min(box.xMin, zone.x[p]);
                box.xMax = std::max(box.xMax, zone.x[p]);
                box.yMin = std::min(box.yMin, zone.y[p]);
                box.yMax = std::max(box.yMax, zone.y[p]);
            }
        }
        first = last + 1;
    }
    // With nothing to draw, the box of the glyph is left untouched.
    if (glyph.contours)
        glyph.box = box;
}

// Advances in 16.16 pixels: the one that hinting left, and the one that follows from the size.
void fzenTtGlyphMetrics(const FzenContext& context, const FzenTtFont& font,
                        const FzenTtMetrics& metrics, FzenGlyph& glyph) {
    const FzenTtZone& zone = font.zones[1];
    const std::int32_t origin = zone.pointCount - phantoms;
    // The distance between the first two phantom points is the advance as the programs left it.
    const FzenTtVector moved = zone.current(origin + 1) - zone.current(origin);
    const auto wide = [](std::int32_t value) {
        // Goes from 1/64 pixels to 16.16, so 64 becomes 65536. The shift is done unsigned, as the
        // advance may be negative.
        return static_cast<std::int32_t>(std::uint32_t(value) << 10);
    };
    const FzenTtVector hinted{wide(moved.x), wide(moved.y)};
    // This one ignores hinting: 500 units of 1000 at 12 pixels give 6.0, or 393216.
    const std::int32_t advance =
        cmnFixMulDiv(metrics.advance, font.globals.ppem16, font.unitsPerEm);
    const FzenTtMatrix& m = font.size.matrix;
    const FzenTtVector linear =
        font.size.space.uniform
            ? FzenTtVector{advance, 0}
            : FzenTtVector{cmnFixMul(advance, m.xx, 16), cmnFixMul(advance, m.xy, 16)};

    const std::int16_t rotation = context.size.rotation;
    const bool upright = rotation == 1 || rotation == 3;
    const bool quarter = rotation == 2 || rotation == 4;
    if (upright || quarter) {
        // In sixteenths of a pixel, an advance of 384 gives 96, which is 6 whole pixels and is
        // kept. One of 390 gives 97, which is no whole number of pixels, and metricsA becomes 0.
        const std::int32_t sixteenths = (upright ? moved.x : moved.y) >> 2;
        glyph.metricsA = sixteenths & 15 ? 0 : static_cast<std::uint16_t>(sixteenths);
        glyph.metricsB = upright ? linear.x : 0;
        glyph.metricsC = upright ? 0 : linear.y;
        return;
    }
    const auto isWhole = [](std::int32_t entry) { return entry == 0x10000 || entry == -0x10000; };
    // All four entries are 1 or -1 only for a turn by an odd multiple of 45 degrees. The advance
    // that follows from the size is taken then, otherwise the hinted one.
    const bool diagonal = isWhole(m.xx) && isWhole(m.xy) && isWhole(m.yx) && isWhole(m.yy);
    glyph.metricsB = diagonal ? linear.x : hinted.x;
    glyph.metricsC = diagonal ? linear.y : hinted.y;
}

// Sends one contour. Two points off the curve have one on it between them. An open one ends
// at its last point on the curve.
std::uint16_t drawContour(FzenContext& context, const FzenOutlineSink& sink, const FzenTtZone& zone,
                          std::int32_t first, std::int32_t last, FzenTtVector offset, bool isOpen) {
    const auto at = [&](std::int32_t p) {
        return FzenTtVector{fzenWrapAdd(zone.x[p], offset.x), fzenWrapAdd(zone.y[p], offset.y)};
    };
    const auto between = [](FzenTtVector a, FzenTtVector b) {
        // Added in 64 bits, since two large coordinates could overflow. An odd sum rounds down.
        return FzenTtVector{static_cast<std::int32_t>((std::int64_t{a.x} + b.x) >> 1),
                            static_cast<std::int32_t>((std::int64_t{a.y} + b.y) >> 1)};
    };

    // The start, and the points that follow it around the contour.
    FzenTtVector start = at(first);
    // The contour must have at least two points, which the caller guarantees, or this would be a
    // point of the next contour.
    std::int32_t next = first + 1;
    std::int32_t count = last - first;
    // An outline has to start on the curve. If only the first point is off it, the second one is
    // the start and the first comes round last. If both are off, the start is the middle between
    // them and all points are still to come, hence one more.
    if (!zone.onCurve[first]) {
        if (zone.onCurve[next]) {
            start = at(next++);
        } else {
            start = between(start, at(next));
            ++count;
        }
    }
    // No wrapping round here: only the points from next to the last one follow.
    if (isOpen)
        count = last + 1 - next;
    if (const std::uint16_t error = sink.moveTo(context, sink.pass, start.x, start.y))
        return error;

    FzenTtVector previous = start;
    bool hasControl = false;  // `previous` is off the curve
    // A point off the curve is held back in previous until the end of its curve is known. For on
    // A, off B, off C, on D this sends a curve by B to the middle of B and C, then one by C to D.
    const auto to = [&](FzenTtVector end) {
        return hasControl ? sink.quadTo(context, sink.pass, previous.x, previous.y, end.x, end.y)
                          : sink.lineTo(context, sink.pass, end.x, end.y);
    };
    for (; count > 0; --count, ++next) {
        // Leads a closed contour back to points that lie before the chosen start.
        if (next > last)
            next = first;
        const FzenTtVector point = at(next);
        const bool onCurve = zone.onCurve[next];
        std::uint16_t error = fzenOk;
        if (onCurve)
            error = to(point);
        else if (hasControl)
            error = to(between(previous, point));
        if (error)
            return error;
        previous = point;
        hasControl = !onCurve;
    }
    // Closes the contour with a curve if a control point is still waiting, with a line if the last
    // point is elsewhere, and with nothing if it is back at the start. An open one drops the
    // waiting point.
    return !isOpen && (hasControl || !(previous == start)) ? to(start) : std::uint16_t{fzenOk};
}

// Four words give the least bearing, the bits of a bearing, the least advance and the bits of an
// advance. The values follow as rows of bits, each counted from the least.
FzenTtMetrics readCompactMetrics(const FzenTtBytes& table, std::uint64_t count,
                                 std::uint32_t glyph) {
    const unsigned bearingBits = table.u16(2), advanceBits = table.u16(6);
    if (bearingBits > 32 || advanceBits > 32)
        throw FzenFailure{fzenTtErrorOutside};
    const FzenTtBytes rows = table.from(8);
    // Glyphs beyond the pairs use the last advance, and their bearings follow the pairs one by
    // one.
    const std::uint64_t pair = std::min<std::uint64_t>(glyph, count - 1);
    const std::uint64_t advance = pair * (advanceBits + bearingBits);
    // With 10 bits for an advance, 6 for a bearing and 3 pairs, glyph 4 has its advance at bit 32
    // and its bearing at 42 + 2 * 6 = 54.
    const std::uint64_t bearing = advance + advanceBits + (glyph - pair) * bearingBits;
    // The sums are cut to 16 bits, which makes negative minimums work: 0xFFF6 plus 15 gives a
    // bearing of 5.
    return {static_cast<std::uint16_t>(table.u16(4) + rows.bits(advance, advanceBits)),
            static_cast<std::int16_t>(table.u16(0) + rows.bits(bearing, bearingBits))};
}

// The first `count` glyphs have an advance each, the rest share the last one. What the table of a
// font leaves out is 0: its glyphs are good all the same.
FzenTtMetrics readMetrics(const FzenTtFont& font, FzenTtTableIndex index, std::uint64_t count,
                          std::uint32_t glyph) {
    const FzenTtBytes& table = font.tables.need(index);
    // Without this, count - 1 would wrap and any glyph would seem to have a pair.
    if (count == 0)
        throw FzenFailure{fzenTtErrorOutside};
    if (font.isCompact())
        return readCompactMetrics(table, count, glyph);
    const auto valueAt = [&](std::uint64_t at) {
        return table.has(at, 2) ? table.u16(at) : std::uint16_t{0};
    };
    const std::uint64_t pair = std::min<std::uint64_t>(glyph, count - 1);
    // With 3 pairs, glyph 5 takes its advance from byte 8 and its bearing from byte 16.
    return {valueAt(4 * pair),
            static_cast<std::int16_t>(valueAt(4 * pair + 2 + 2 * (glyph - pair)))};
}

}  // namespace

FzenTtMetrics fzenTtHMetrics(const FzenTtFont& font, std::uint32_t glyph) {
    return readMetrics(font, fzenTtHmtx, font.horizontalCount, glyph);
}

FzenTtMetrics fzenTtVMetrics(const FzenTtFont& font, std::uint32_t glyph) {
    // Vertical metrics are optional, so a font without 'vhea' gets zeros and no error.
    if (!font.tables[fzenTtVhea])
        return {0, 0};
    return readMetrics(font, fzenTtVmtx, font.tables[fzenTtVhea].u16(34), glyph);
}

// The steps build on each other: the size first, then the points, then what is measured from them.
// Errors leave in two ways, some as the returned number and those met while reading or hinting as
// a thrown FzenFailure.
std::uint16_t fzenTtGlyphMake(FzenContext& context, FzenFont& object, FzenGlyph& glyph) {
    FzenTtFont& font = *object.truetype;
    if (!font.isDrawable)
        return fzenTtErrorStrokeFont;
    const std::uint32_t index = object.glyphIndex;
    const bool hinted = prepareSize(font, context.selected);
    context.meter.begin();
    fzenTtGlyphFit(context, font, index, hinted, glyph);

    const FzenTtZone& zone = font.zones[1];
    const FzenTtMetrics metrics = fzenTtHMetrics(font, index);
    fzenTtGlyphStats(zone, glyph);
    fzenTtGlyphMetrics(context, font, metrics, glyph);
    // The third phantom point, which started out equal to the first. Programs may have moved
    // either.
    const FzenTtVector origin = zone.current(zone.pointCount - 2);
    glyph.originX = origin.x;
    glyph.originY = origin.y;
    glyph.escapement = metrics.advance;
    glyph.unitsPerEmX = glyph.unitsPerEmY = font.unitsPerEm;
    return glyph.isStroked ? fzenTtStrokeConvert(context, font, glyph) : std::uint16_t{fzenOk};
}

// Draws what fzenTtGlyphMake left in the glyph zone, so no other glyph of this font may be made in
// between. It changes no points and applies the offset on the way out.
std::uint16_t fzenTtGlyphOutline(FzenContext& context, FzenFont& object,
                                 const FzenOutlineSink& target, std::int32_t xOffset,
                                 std::int32_t yOffset) {
    const bool isOpen = context.glyph.isStroked;
    FzenTtThickPen pen;
    // Strokes without a pen are thickened on their way to the target; with a pen they go there as
    // open contours.
    const FzenOutlineSink sink =
        isOpen && !context.glyph.pen ? fzenTtStrokeThick(context, pen, target) : target;
    const FzenTtFont& font = *object.truetype;
    const FzenTtZone& zone = font.zones[1];
    std::uint16_t error = sink.beginGlyph(context, sink.pass);
    std::int32_t first = 0;
    for (std::int32_t contour = 0; contour < zone.contourCount && !error; ++contour) {
        const std::int32_t last = zone.contourEnds[contour];
        // This also keeps the promise of two points or more that drawContour relies on.
        if (last > first) {
            error = sink.beginContour(context, sink.pass, font.contourTurned[contour]);
            if (!error)
                error = drawContour(context, sink, zone, first, last, {xOffset, yOffset}, isOpen);
            if (!error)
                error = sink.endContour(context, sink.pass);
        }
        // Moves on for skipped contours as well, or the next one would start with their point.
        first = last + 1;
    }
    // The first error ends the loop and is returned as it is, without the call that ends the
    // glyph.
    return error ? error : sink.endGlyph(context, sink.pass);
}
