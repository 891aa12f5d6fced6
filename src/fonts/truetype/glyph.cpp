#include "fonts/truetype/glyph.h"

#include <algorithm>
#include <limits>

#include "fonts/core/context.h"
#include "fonts/truetype/font.h"

// A glyph in 'glyf' is either a list of contours or a composite: a list of other glyphs, each with
// a transform and a place. Both begin with the number of contours, negative for a composite, and
// the glyph's box, and may have a program of their own.
//
// The contours of all components gather in the font's glyph zone. Behind the points of each
// element follow four phantom points, which programs can move: origin and advance, and twice the
// origin as it was. The next component's points take their place.

namespace {

constexpr std::int32_t phantoms = 4;
constexpr int deepestNesting = 16;

// Work that loading an element counts for: composites may repeat others again and again.
constexpr std::int32_t elementWork = 64;

enum GlyphFlags : std::uint8_t {
    onCurveFlag = 1,
    xShort = 2,
    yShort = 4,
    repeatFlag = 8,
    xSameOrPositive = 16,
    ySameOrPositive = 32,
};

enum ComponentFlags : std::uint16_t {
    argumentWords = 0x0001,
    argumentOffsets = 0x0002,  // else point numbers
    roundToGrid = 0x0004,
    oneScale = 0x0008,
    moreComponents = 0x0020,
    twoScales = 0x0040,
    wholeMatrix = 0x0080,
    hasProgram = 0x0100,
    useMyMetrics = 0x0200,
    scaledOffset = 0x0800,  // the offset goes through the component's transform, too
};

constexpr std::int32_t roundedToGrid(std::int32_t value) {
    return fzenWrapAdd(value, 32) & -64;
}

FzenTtBytes fzenTtGlyphLocate(const FzenTtFont& font, std::uint32_t glyph) {
    const FzenTtBytes& loca = font.tables.need(fzenTtLoca);
    const std::uint64_t offset =
        font.longLocations ? loca.u32(4ull * glyph) : 2ull * loca.u16(2ull * glyph);
    const std::uint64_t next =
        font.longLocations ? loca.u32(4ull * glyph + 4) : 2ull * loca.u16(2ull * glyph + 2);
    if (next < offset)
        throw FzenFailure{fzenTtErrorOutside};
    if (next == offset)
        return {};
    return font.tables.need(fzenTtGlyf).part(offset, next - offset);
}

// Reads on from a place in the glyph's data.
struct Cursor {
    const FzenTtBytes& bytes;
    std::uint64_t offset;

    std::uint8_t u8() { return bytes.u8(offset++); }
    std::int8_t s8() { return static_cast<std::int8_t>(u8()); }
    std::uint16_t u16() { return fzenBig16(take(2)); }
    std::int16_t s16() { return fzenBigSigned16(take(2)); }
    const std::uint8_t* take(std::uint64_t length) {
        const std::uint8_t* const data = bytes.at(offset, length);
        offset += length;
        return data;
    }
};

struct Element {
    std::int32_t points, contours;  // without the phantom points
};

struct Component {
    std::uint16_t flags;
    std::uint16_t glyph;
    std::int32_t argument1, argument2;
    FzenTtMatrix transform;

    bool isTransformed() const { return !(transform == fzenTtIdentity); }
};

Component readComponent(Cursor& cursor) {
    Component component{};
    component.flags = cursor.u16();
    component.glyph = cursor.u16();
    const bool words = component.flags & argumentWords;
    const bool offsets = component.flags & argumentOffsets;
    for (std::int32_t* argument : {&component.argument1, &component.argument2}) {
        if (offsets)
            *argument = words ? cursor.s16() : cursor.s8();
        else
            *argument = words ? cursor.u16() : cursor.u8();
    }
    // 2.14
    const auto scale = [&cursor] { return cursor.s16() * 4; };
    FzenTtMatrix& m = component.transform = fzenTtIdentity;
    if (component.flags & oneScale) {
        m.xx = m.yy = scale();
    } else if (component.flags & twoScales) {
        m.xx = scale();
        m.yy = scale();
    } else if (component.flags & wholeMatrix) {
        m.xx = scale();
        m.xy = scale();
        m.yx = scale();
        m.yy = scale();
    }
    return component;
}

class Loader {
  public:
    Loader(FzenTtFont& font, bool hinted)
        : m_font(font), m_globals(font.globals), m_zone(font.zones[1]), m_hinted(hinted) {}

    struct Place {
        std::int32_t point, contour;  // as many are there already
        FzenTtMatrix matrix;          // takes the glyph to the device
        FzenTtSpace space;            // in which it is hinted
        bool turned;                  // it is mirrored within its composite
        int depth;
    };
    Element load(std::uint32_t glyph, const Place& place);

  private:
    Element loadSimple(const FzenTtBytes& data, std::int32_t contours, const FzenTtMetrics& metrics,
                       const Place& place);
    std::int32_t readContours(Cursor& cursor, std::int32_t contours, const Place& place);
    void readPoints(Cursor& cursor, std::int32_t count, const Place& place);
    Element loadComposite(const FzenTtBytes& data, const FzenTtMetrics& metrics,
                          const Place& place);
    Element addComponent(const Component& component, const Element& before, const Place& place);
    FzenTtVector componentOffset(const Component& component, const Element& before,
                                 const Element& added, const Place& place) const;

    void readCoordinates(Cursor& cursor, std::int32_t* to, const std::uint8_t* flags,
                         std::int32_t count, std::uint8_t shortFlag, std::uint8_t sameFlag);
    void scaleElement(const Element& element, const Place& place);
    void setPhantoms(const Element& element, std::int32_t xMin, const FzenTtMetrics& metrics,
                     const Place& place);
    std::int32_t scaledX(std::int32_t value, const FzenTtSpace& space) const {
        return space.uniform ? m_globals.scale(value)
                             : cmnFixMul(m_globals.scale(value), space.stretchX, 16);
    }
    std::int32_t scaledY(std::int32_t value, const FzenTtSpace& space) const {
        return space.uniform ? m_globals.scale(value)
                             : cmnFixMul(m_globals.scale(value), space.stretchY, 16);
    }
    void fit(const Element& element, FzenTtCode program, const Place& place);

    FzenTtFont& m_font;
    FzenTtGlobals& m_globals;
    FzenTtZone& m_zone;
    bool m_hinted;
};

Element Loader::load(std::uint32_t glyph, const Place& place) {
    if (m_globals.work < elementWork || place.depth > deepestNesting)
        throw FzenFailure{fzenTtErrorComposite};
    m_globals.work -= elementWork;
    if (glyph >= m_font.glyphCount)
        throw FzenFailure{fzenTtErrorGlyphIndex};
    const FzenTtBytes data = fzenTtGlyphLocate(m_font, glyph);
    const FzenTtMetrics metrics = fzenTtHMetrics(m_font, glyph);
    const std::int32_t contours = data ? data.s16(0) : 0;
    if (contours < -1)
        throw FzenFailure{fzenTtErrorComposite};
    return contours == -1 ? loadComposite(data, metrics, place)
                          : loadSimple(data, contours, metrics, place);
}

// ----- A list of contours ---------------------------------------------------------------------

// Coordinates are stored as differences, small ones in a byte.
void Loader::readCoordinates(Cursor& cursor, std::int32_t* to, const std::uint8_t* flags,
                             std::int32_t count, std::uint8_t shortFlag, std::uint8_t sameFlag) {
    const std::uint8_t* next = cursor.bytes.data + cursor.offset;
    const std::uint8_t* const end = cursor.bytes.data + cursor.bytes.size;
    std::int32_t value = 0;
    for (std::int32_t i = 0; i < count; ++i) {
        const std::uint8_t flag = flags[i];
        if (flag & shortFlag) {
            if (next == end)
                throw FzenFailure{fzenTtErrorOutside};
            value += flag & sameFlag ? *next : -*next;
            ++next;
        } else if (!(flag & sameFlag)) {
            if (end - next < 2)
                throw FzenFailure{fzenTtErrorOutside};
            value += fzenBigSigned16(next);
            next += 2;
        }
        to[i] = value;
    }
    cursor.offset = static_cast<std::uint64_t>(next - cursor.bytes.data);
}

// Reads where each contour ends; the number of points.
std::int32_t Loader::readContours(Cursor& cursor, std::int32_t contours, const Place& place) {
    if (place.contour + std::int64_t{contours} > m_font.contourRoom)
        throw FzenFailure{fzenTtErrorContours};
    std::int32_t last = -1;
    for (std::int32_t i = 0; i < contours; ++i) {
        const std::uint16_t end = cursor.u16();
        if (end <= last)
            throw FzenFailure{fzenTtErrorContours};
        last = m_zone.contourEnds[place.contour + i] = end;
        m_font.contourTurned[place.contour + i] = place.turned;
    }
    return last + 1;
}

void Loader::readPoints(Cursor& cursor, std::int32_t count, const Place& place) {
    std::uint8_t* const flags = m_zone.onCurve + place.point;
    for (std::int32_t i = 0; i < count;) {
        const std::uint8_t flag = cursor.u8();
        const std::int32_t times = flag & repeatFlag ? cursor.u8() + 1 : 1;
        if (times > count - i)
            throw FzenFailure{fzenTtErrorPoints};
        std::fill_n(flags + i, times, flag);
        i += times;
    }
    readCoordinates(cursor, m_zone.oox + place.point, flags, count, xShort, xSameOrPositive);
    readCoordinates(cursor, m_zone.ooy + place.point, flags, count, yShort, ySameOrPositive);
    for (std::int32_t i = 0; i < count; ++i)
        flags[i] &= onCurveFlag;
}

Element Loader::loadSimple(const FzenTtBytes& data, std::int32_t contours,
                           const FzenTtMetrics& metrics, const Place& place) {
    Element element{0, contours};
    Cursor cursor{data, 10};
    FzenTtCode program{};
    if (contours > 0) {
        element.points = readContours(cursor, contours, place);
        program.length = cursor.u16();
        program.start = cursor.take(program.length);
    }
    if (place.point + std::int64_t{element.points} + phantoms > m_font.pointRoom)
        throw FzenFailure{fzenTtErrorPoints};
    if (element.points)
        readPoints(cursor, element.points, place);
    scaleElement(element, place);
    setPhantoms(element, contours > 0 ? data.s16(2) : 0, metrics, place);
    fit(element, program, place);
    return element;
}

void Loader::scaleElement(const Element& element, const Place& place) {
    const FzenTtZone zone = m_zone.from(place.point, place.contour);
    const FzenTtSpace& space = place.space;
    for (std::int32_t i = 0; i < element.points; ++i) {
        zone.x[i] = scaledX(zone.oox[i], space);
        zone.y[i] = scaledY(zone.ooy[i], space);
    }
    if (space.uniform)
        return;
    for (std::int32_t i = 0; i < element.points; ++i) {
        zone.oox[i] = cmnFixMul(zone.oox[i], space.stretchX, 16);
        zone.ooy[i] = cmnFixMul(zone.ooy[i], space.stretchY, 16);
    }
}

// Where hinting is on, the origin comes to lie on the grid, and the whole element with it.
void Loader::setPhantoms(const Element& element, std::int32_t xMin, const FzenTtMetrics& metrics,
                         const Place& place) {
    const FzenTtZone zone = m_zone.from(place.point, place.contour);
    const std::int32_t n = element.points;
    const std::int32_t origin = xMin - metrics.bearing;
    const std::int32_t design[phantoms] = {origin, origin + metrics.advance, origin, xMin};
    for (std::int32_t i = 0; i < phantoms; ++i) {
        zone.oox[n + i] =
            place.space.uniform ? design[i] : cmnFixMul(design[i], place.space.stretchX, 16);
        zone.x[n + i] = scaledX(design[i], place.space);
        zone.ooy[n + i] = zone.y[n + i] = 0;
        zone.onCurve[n + i] = zone.touch[n + i] = 0;
    }
    if (!m_hinted)
        return;
    const std::int32_t shift = fzenWrapSubtract(roundedToGrid(zone.x[n]), zone.x[n]);
    if (shift)
        for (std::int32_t i = 0; i < n + phantoms; ++i)
            zone.x[i] = fzenWrapAdd(zone.x[i], shift);
}

// Makes the advance whole pixels and runs the glyph's program, where hinting is on.
void Loader::fit(const Element& element, FzenTtCode program, const Place& place) {
    if (!m_hinted)
        return;
    const std::int32_t count = element.points + phantoms;
    FzenTtZone zones[2] = {m_font.zones[0], m_zone.from(place.point, place.contour)};
    FzenTtZone& zone = zones[1];
    zone.pointCount = count;
    zone.contourCount = element.contours;
    if (program.length) {
        std::copy_n(zone.x, count, zone.ox);
        std::copy_n(zone.y, count, zone.oy);
        std::fill_n(zone.touch, count, std::uint8_t{0});
    }
    std::int32_t* const origin = zone.x + element.points;
    origin[1] = fzenWrapAdd(origin[0], roundedToGrid(fzenWrapSubtract(origin[1], origin[0])));
    if (program.length == 0)
        return;

    m_globals.state = m_globals.defaultState;
    fzenTtSpaceEnter(m_font, place.space);
    if (const std::uint16_t error = fzenTtExecute(zones, program, FzenTtProgram::glyph, m_globals))
        throw FzenFailure{error};
}

// ----- A list of components -------------------------------------------------------------------

void transformPoints(const FzenTtZone& zone, std::int32_t count, const FzenTtMatrix& m) {
    if (m == fzenTtIdentity)
        return;
    for (std::int32_t i = 0; i < count; ++i) {
        const std::int32_t x = zone.x[i];
        const std::int32_t y = zone.y[i];
        zone.x[i] = fzenWrapAdd(cmnFixMul(x, m.xx, 16), cmnFixMul(y, m.yx, 16));
        zone.y[i] = fzenWrapAdd(cmnFixMul(x, m.xy, 16), cmnFixMul(y, m.yy, 16));
    }
}

// Where a component goes: an offset in font units, or as far as brings two points together.
FzenTtVector Loader::componentOffset(const Component& component, const Element& before,
                                     const Element& added, const Place& place) const {
    if (!(component.flags & argumentOffsets)) {
        if (component.argument1 >= before.points || component.argument2 >= added.points)
            throw FzenFailure{fzenTtErrorComposite};
        const std::int32_t parent = place.point + component.argument1;
        const std::int32_t child = place.point + before.points + component.argument2;
        return FzenTtVector{m_zone.x[parent], m_zone.y[parent]} -
               FzenTtVector{m_zone.x[child], m_zone.y[child]};
    }
    std::int32_t x = component.argument1;
    std::int32_t y = component.argument2;
    if ((component.flags & scaledOffset) && component.isTransformed()) {
        const FzenTtMatrix& m = component.transform;
        const std::int32_t turnedX = cmnFixMul(x, m.xx, 16) + cmnFixMul(y, m.yx, 16);
        y = cmnFixMul(x, m.xy, 16) + cmnFixMul(y, m.yy, 16);
        x = turnedX;
    }
    FzenTtVector offset{scaledX(x, place.space), scaledY(y, place.space)};
    if (m_hinted && (component.flags & roundToGrid))
        offset = {roundedToGrid(offset.x), roundedToGrid(offset.y)};
    return offset;
}

Element Loader::addComponent(const Component& component, const Element& before,
                             const Place& place) {
    Place inner = place;
    inner.point += before.points;
    inner.contour += before.contours;
    ++inner.depth;
    if (component.isTransformed()) {
        inner.matrix = fzenTtMatrixConcat(component.transform, place.matrix);
        inner.space = FzenTtSpace::of(inner.matrix);
        inner.turned = place.turned != component.transform.isMirrored();
    }
    const Element added = load(component.glyph, inner);

    const FzenTtZone zone = m_zone.from(inner.point, inner.contour);
    if (component.isTransformed())
        transformPoints(zone, added.points + phantoms,
                        fzenTtBetween(inner.space, component.transform, place.space));
    for (std::int32_t i = 0; i < added.contours; ++i)
        zone.contourEnds[i] = static_cast<std::uint16_t>(zone.contourEnds[i] + before.points);
    return added;
}

Element Loader::loadComposite(const FzenTtBytes& data, const FzenTtMetrics& metrics,
                              const Place& place) {
    Element element{0, 0};
    Cursor cursor{data, 10};
    std::uint16_t allFlags = 0;
    std::int32_t ownPhantoms[2]{};  // of the component whose metrics count
    Component component;
    do {
        component = readComponent(cursor);
        const Element added = addComponent(component, element, place);
        const FzenTtZone zone = m_zone.from(place.point + element.points, 0);
        if ((component.flags & useMyMetrics) && !(allFlags & useMyMetrics))
            std::copy_n(zone.x + added.points, 2, ownPhantoms);
        const FzenTtVector offset = componentOffset(component, element, added, place);
        for (std::int32_t i = 0; i < added.points; ++i) {
            zone.x[i] = fzenWrapAdd(zone.x[i], offset.x);
            zone.y[i] = fzenWrapAdd(zone.y[i], offset.y);
        }
        element.points += added.points;
        element.contours += added.contours;
        allFlags |= component.flags;
    } while (component.flags & moreComponents);

    const FzenTtZone zone = m_zone.from(place.point, place.contour);
    const std::int32_t count = element.points + phantoms;
    // The components are on the grid already.
    const Element none{0, 0};
    Place behind = place;
    behind.point += element.points;
    setPhantoms(none, data.s16(2), metrics, behind);
    if (allFlags & useMyMetrics)
        std::copy_n(ownPhantoms, 2, zone.x + element.points);

    FzenTtCode program{};
    if (m_hinted && (allFlags & hasProgram)) {
        program.length = cursor.u16();
        program.start = cursor.take(program.length);
        // The program sees the composed glyph as if it had been drawn so.
        const auto unitsPerPixel = static_cast<std::int32_t>(m_font.unitsPerEm * 1024);
        for (std::int32_t i = 0; i < count; ++i) {
            zone.oox[i] = cmnFixMulDiv(zone.x[i], unitsPerPixel, m_globals.ppem16);
            zone.ooy[i] = cmnFixMulDiv(zone.y[i], unitsPerPixel, m_globals.ppem16);
        }
    }
    fit(element, program, place);
    return element;
}

// ----- The current glyph ------------------------------------------------------------------------

void fzenTtGlyphFit(FzenTtFont& font, std::uint32_t glyph, bool hinted) {
    const FzenTtSize& size = font.size;
    const Element element =
        Loader(font, hinted).load(glyph, {0, 0, size.matrix, size.space, false, 0});
    FzenTtZone& zone = font.zones[1];
    zone.pointCount = element.points + phantoms;
    zone.contourCount = element.contours;
    if (!size.space.uniform)
        transformPoints(zone, zone.pointCount,
                        fzenTtBetween(size.space, size.matrix, fzenTtUpright));
}

// Sets the scale and runs the font's own programs; false when the glyph is not to be hinted.
bool prepareSize(FzenTtFont& font, const FzenFontRequest& request) {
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

void fzenTtGlyphLoad(FzenTtFont& font, const FzenFontRequest& request, std::uint32_t glyph) {
    const bool hinted = prepareSize(font, request);
    if (hinted && font.work.isSpent())
        throw FzenFailure{fzenTtErrorProgram};
    const FzenWorkAllowance allowance = fzenTtWorkBegin(font);
    fzenTtGlyphFit(font, glyph, hinted);
}

// Counts the contours that have an inside, and finds the box of their points.
void fzenTtGlyphStats(const FzenTtZone& zone, FzenGlyph& glyph) {
    constexpr std::int32_t most = std::numeric_limits<std::int32_t>::max();
    FzenBox box{most, -most, most, -most};
    std::int32_t first = 0;
    for (std::int32_t contour = 0; contour < zone.contourCount; ++contour) {
        const std::int32_t last = zone.contourEnds[contour];
        if (last > first) {
            ++glyph.contours;
            for (std::int32_t p = first; p <= last; ++p) {
                box.xMin = std::min(box.xMin, zone.x[p]);
                box.xMax = std::max(box.xMax, zone.x[p]);
                box.yMin = std::min(box.yMin, zone.y[p]);
                box.yMax = std::max(box.yMax, zone.y[p]);
            }
        }
        first = last + 1;
    }
    if (glyph.contours)
        glyph.box = box;
}

// Advances in 16.16 pixels: the one that hinting left, and the one that follows from the size.
void fzenTtGlyphMetrics(const FzenContext& context, const FzenTtFont& font,
                        const FzenTtMetrics& metrics, FzenGlyph& glyph) {
    const FzenTtZone& zone = font.zones[1];
    const std::int32_t origin = zone.pointCount - phantoms;
    const FzenTtVector moved = zone.current(origin + 1) - zone.current(origin);
    const auto wide = [](std::int32_t value) {
        return static_cast<std::int32_t>(std::uint32_t(value) << 10);
    };
    const FzenTtVector hinted{wide(moved.x), wide(moved.y)};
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
        const std::int32_t sixteenths = (upright ? moved.x : moved.y) >> 2;
        glyph.metricsA = sixteenths & 15 ? 0 : static_cast<std::uint16_t>(sixteenths);
        glyph.metricsB = upright ? linear.x : 0;
        glyph.metricsC = upright ? 0 : linear.y;
        return;
    }
    const auto isWhole = [](std::int32_t entry) { return entry == 0x10000 || entry == -0x10000; };
    const bool diagonal = isWhole(m.xx) && isWhole(m.xy) && isWhole(m.yx) && isWhole(m.yy);
    glyph.metricsB = diagonal ? linear.x : hinted.x;
    glyph.metricsC = diagonal ? linear.y : hinted.y;
}

// Sends one contour. Two points off the curve have one on it between them.
std::uint16_t drawContour(FzenContext& context, const FzenOutlineSink& sink, const FzenTtZone& zone,
                          std::int32_t first, std::int32_t last, FzenTtVector offset) {
    const auto at = [&](std::int32_t p) {
        return FzenTtVector{fzenWrapAdd(zone.x[p], offset.x), fzenWrapAdd(zone.y[p], offset.y)};
    };
    const auto between = [](FzenTtVector a, FzenTtVector b) {
        return FzenTtVector{static_cast<std::int32_t>((std::int64_t{a.x} + b.x) >> 1),
                            static_cast<std::int32_t>((std::int64_t{a.y} + b.y) >> 1)};
    };

    // The start, and the points that follow it around the contour.
    FzenTtVector start = at(first);
    std::int32_t next = first + 1;
    std::int32_t count = last - first;
    if (!zone.onCurve[first]) {
        if (zone.onCurve[next]) {
            start = at(next++);
        } else {
            start = between(start, at(next));
            ++count;
        }
    }
    if (const std::uint16_t error = sink.moveTo(context, sink.pass, start.x, start.y))
        return error;

    FzenTtVector previous = start;
    bool hasControl = false;  // `previous` is off the curve
    const auto to = [&](FzenTtVector end) {
        return hasControl ? sink.quadTo(context, sink.pass, previous.x, previous.y, end.x, end.y)
                          : sink.lineTo(context, sink.pass, end.x, end.y);
    };
    for (; count > 0; --count, ++next) {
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
    return hasControl || !(previous == start) ? to(start) : std::uint16_t{fzenOk};
}

}  // namespace

namespace {

// The first `count` glyphs have an advance each, the rest share the last one. Some fonts leave
// out the bearings of these.
FzenTtMetrics readMetrics(const FzenTtBytes& table, std::uint64_t count, std::uint32_t glyph) {
    if (count == 0)
        throw FzenFailure{fzenTtErrorOutside};
    if (glyph < count)
        return {table.u16(4ull * glyph), table.s16(4ull * glyph + 2)};
    const std::uint64_t bearing = 4 * count + 2 * (glyph - count);
    return {table.u16(4 * (count - 1)),
            table.has(bearing, 2) ? table.s16(bearing) : std::int16_t{0}};
}

}  // namespace

FzenTtMetrics fzenTtHMetrics(const FzenTtFont& font, std::uint32_t glyph) {
    return readMetrics(font.tables.need(fzenTtHmtx), font.horizontalCount, glyph);
}

FzenTtMetrics fzenTtVMetrics(const FzenTtFont& font, std::uint32_t glyph) {
    if (!font.tables[fzenTtVhea])
        return {0, 0};
    return readMetrics(font.tables.need(fzenTtVmtx), font.tables[fzenTtVhea].u16(34), glyph);
}

std::uint16_t fzenTtGlyphMake(FzenContext& context, FzenFont& object, FzenGlyph& glyph) {
    FzenTtFont& font = *object.truetype;
    if (font.isStrokeFont)
        return fzenTtErrorStrokeFont;
    const std::uint32_t index = object.glyphIndex;
    fzenTtGlyphLoad(font, context.selected, index);

    const FzenTtZone& zone = font.zones[1];
    const FzenTtMetrics metrics = fzenTtHMetrics(font, index);
    fzenTtGlyphStats(zone, glyph);
    fzenTtGlyphMetrics(context, font, metrics, glyph);
    const FzenTtVector origin = zone.current(zone.pointCount - 2);
    glyph.originX = origin.x;
    glyph.originY = origin.y;
    glyph.escapement = metrics.advance;
    glyph.unitsPerEmX = glyph.unitsPerEmY = font.unitsPerEm;
    return fzenOk;
}

std::uint16_t fzenTtGlyphOutline(FzenContext& context, FzenFont& object,
                                 const FzenOutlineSink& sink, std::int32_t xOffset,
                                 std::int32_t yOffset) {
    const FzenTtFont& font = *object.truetype;
    const FzenTtZone& zone = font.zones[1];
    std::uint16_t error = sink.beginGlyph(context, sink.pass);
    std::int32_t first = 0;
    for (std::int32_t contour = 0; contour < zone.contourCount && !error; ++contour) {
        const std::int32_t last = zone.contourEnds[contour];
        if (last > first) {
            error = sink.beginContour(context, sink.pass, font.contourTurned[contour]);
            if (!error)
                error = drawContour(context, sink, zone, first, last, {xOffset, yOffset});
            if (!error)
                error = sink.endContour(context, sink.pass);
        }
        first = last + 1;
    }
    return error ? error : sink.endGlyph(context, sink.pass);
}
