#include "fonts/own/collection_program.h"

#include <bit>
#include <cstdlib>

// A program holds no coordinates. It places a few points against the font's zones (y) or starts at
// the origin (x), walks a tree in which each point lies at a distance from its parent, and fills in
// the remaining points of each contour between their neighbours. The program says what kind each
// distance is; the glyph's data, which differ from font to font, say how large, in 256ths of a
// unit.
//
// In a slanted font the distances of x are those of the upright glyph: each point also leans, by
// the slant times its height above the point that it was placed from.

namespace {

void require(bool wellFormed) {
    if (!wellFormed)
        throw FzenFailure{fzenCocErrorGlyph};
}

// Fields of up to 9 bits; the least significant bit of a byte is its first.
struct Bits {
    FzenCocBytes bytes;
    std::uint64_t position = 0;

    unsigned take(unsigned count) {
        const std::uint64_t byte = position / 8;
        const unsigned skipped = position % 8;
        position += count;
        require(position <= 8 * bytes.size);
        return (skipped + count > 8 ? bytes.little16(byte) : bytes.u8(byte)) >> skipped &
               ((1u << count) - 1);
    }
};

class Streams {
  public:
    explicit Streams(const FzenCocGlyph& glyph)
        : m_main{glyph.program.bytes}, m_data{glyph.data}, m_signs{glyph.program.signs} {
        m_packed = bit();
        m_indexBits = std::max<unsigned>(4, std::bit_width(glyph.program.pointCount)) + bit();
    }

    bool bit() { return m_main.take(1); }
    unsigned byte() { return m_main.take(8); }
    unsigned index() { return m_main.take(m_indexBits); }
    bool sign() {
        const bool own = bit();
        return m_signs.bytes ? m_signs.take(1) : own;
    }
    unsigned dataByte() { return m_data.take(8); }
    // Packed data hold only by how much a value exceeds the program's.
    unsigned codedByte() {
        if (!m_packed)
            return dataByte();
        const unsigned width = m_main.take(3);
        const unsigned own = width ? m_data.take(width + 1) : 0;
        return (own + (width == 7 ? 0 : byte())) & 255;
    }
    std::uint64_t dataUsed() const { return (m_data.position + 7) / 8; }

  private:
    Bits m_main, m_data, m_signs;
    bool m_packed;
    unsigned m_indexBits;
};

std::int64_t part(unsigned value, std::int64_t unit) {
    return (value * unit + 128) >> 8;
}

// 255 is the whole.
std::int64_t fraction(unsigned value, std::int64_t distance) {
    const std::int64_t size = part(value == 255 ? 256 : value, std::abs(distance));
    return distance < 0 ? -size : size;
}

// How a point hangs on its parent.
struct Link {
    bool direction;  // of the outline at the point; a stem lies between opposite ones
    bool opposite;
    bool rounded;
    bool negative;
};

// The units of one axis at this size, and the rules that keep its stems even.
class Units {
  public:
    Units(const FzenCocAxisScale& axis, const FzenCocAxisZones& zones, unsigned zoneClass,
          int hintLevel, std::int32_t whole)
        : stem(axis.toGrid(4 * zones.classStems.u16(2 * zoneClass))),
          height(axis.toGrid(zones.height)),
          otherStem(axis.toGrid(4 * zones.otherStem)),
          otherHeight(axis.toGrid(zones.otherHeight)),
          m_axis(axis),
          m_whole(axis.toGrid(whole)),
          m_hasRules(hintLevel < 2) {
        const std::int64_t fontStem = axis.toGrid(4 * zones.stem);
        if (hintLevel == 0 && std::abs(fontStem - stem) < 2 * axis.pixel())
            stem = fontStem;
    }

    std::int64_t heightDistance(unsigned value, std::int64_t unit) const {
        return value == 255 ? m_whole : part(value, unit);
    }

    // A stem near the standard one becomes that; thin ones that are not rounded get its error.
    std::int64_t stemDistance(unsigned value, std::int64_t unit, const Link& link) const {
        const std::int64_t distance = part(value, unit);
        if (!m_hasRules || !link.opposite)
            return distance;
        const std::int64_t pixel = m_axis.pixel();
        const auto valueOf = [this](std::int64_t scaled) { return (scaled + stem / 2) / stem; };
        const std::int64_t standard = (stem + 2) >> 2;
        const bool inward = link.negative == link.direction;
        if (link.rounded) {
            const bool near = stem == 0 || (value >= valueOf(64 * (stem - 2 * pixel)) &&
                                            value <= valueOf(64 * (stem + 2 * pixel)));
            return near && inward ? standard : distance;
        }
        if (stem != 0 && value > valueOf(128 * (stem + pixel)))
            return distance;
        const std::int64_t fitted = m_axis.grid(standard);
        const std::int64_t error = (fitted ? fitted : standard >= 0 ? pixel : -pixel) - standard;
        return inward ? distance + error : distance - error;
    }

    std::int64_t stem, height, otherStem, otherHeight;

  private:
    const FzenCocAxisScale& m_axis;
    std::int64_t m_whole;
    bool m_hasRules;
};

// Places the points on one axis.
class Placer {
  public:
    // With a slant, the points' y is placed already.
    Placer(const FzenCocGlyph& glyph, bool x, const FzenCocAxisScale& axis, int hintLevel,
           std::int32_t slant, Streams& streams, FzenCocPoints& points)
        : m_glyph(glyph),
          m_zones(glyph.font->zones),
          m_collection(*glyph.font->collection),
          m_x(x),
          m_axis(axis),
          m_units(axis, x ? m_zones.x : m_zones.y, glyph.program.zoneClass, hintLevel,
                  x ? glyph.ownAdvance : glyph.font->metrics.unitsPerEm),
          m_slant(slant),
          m_streams(streams),
          m_points(points),
          m_values(x ? points.x : points.y) {}

    void run() {
        std::fill_n(m_values, room(), FzenCocPoints::unset);
        const std::int64_t origin = (m_units.height + 2) >> 2;
        set(0, m_axis.grid(origin), 0);
        set(1, m_axis.grid(m_values[0] + (m_x ? m_axis.toGrid(m_glyph.ownAdvance) : 0)), 0);
        if (m_x)
            push(0, true);
        else
            placeInZones(m_values[0] - origin);
        while (m_depth > 0)
            placeChildren(m_stack[--m_depth]);
        for (unsigned contour = 0; contour < m_points.contourCount; ++contour)
            fill(m_points.startOf(contour), m_points.contourEnds[contour]);
    }

  private:
    static constexpr unsigned mostPoints = 255 + FzenCocPoints::spare;

    struct Parent {
        std::uint16_t point;
        bool direction;
    };

    unsigned room() const { return m_points.count + FzenCocPoints::spare; }
    bool isSet(unsigned point) const { return m_values[point] != FzenCocPoints::unset; }
    std::int64_t upright(unsigned point) const { return m_values[point] - m_lean[point]; }

    unsigned readPoint() {
        const unsigned point = m_streams.index();
        require(point < room());
        return point;
    }

    void push(unsigned point, bool direction) {
        require(m_depth < 4 * room());
        m_stack[m_depth++] = {static_cast<std::uint16_t>(point), direction};
    }

    void set(unsigned point, std::int64_t value, std::int64_t lean) {
        require(std::abs(value) < FzenCocPoints::limit && std::abs(lean) < FzenCocPoints::limit);
        m_values[point] = static_cast<std::int32_t>(value);
        m_lean[point] = static_cast<std::int32_t>(lean);
    }

    // How much further than `from` the point leans.
    std::int64_t leanFrom(unsigned from, unsigned point) const {
        const std::int32_t* y = m_points.y;
        if (m_slant == 0 || y[from] == FzenCocPoints::unset || y[point] == FzenCocPoints::unset)
            return 0;
        const std::int64_t product = std::int64_t{y[point] - y[from]} * m_slant;
        return product >= 0 ? (product + 16384) >> 15 : -((16384 - product) >> 15);
    }

    void setUpright(unsigned point, unsigned from, std::int64_t value) {
        const std::int64_t lean = m_lean[from] + leanFrom(from, point);
        set(point, value + lean, lean);
    }

    // A zone reaches from 32 to 224; what lies beyond is a whole number of pixels off it.
    std::int64_t heightInZone(unsigned zone, std::int64_t value, std::int64_t offset) const {
        const FzenCocBytes& tables = m_collection.zoneRefTables;
        require(zone < tables.u8(0));
        const auto edge = [&](unsigned entry) {
            return part(m_zones.references.u8(tables.u8(entry)), m_units.height) + offset;
        };
        const std::int64_t lower = edge(1 + zone), upper = edge(1 + tables.u8(0) + zone);
        const std::int64_t fittedLower = m_axis.grid(lower), fittedUpper = m_axis.grid(upper);
        const auto beyond = [&](std::int64_t steps) {
            return m_axis.grid((steps * (upper - lower) + 96) / 192);
        };
        if (value <= 32)
            return fittedLower - beyond(32 - value);
        if (value >= 224)
            return fittedUpper + beyond(value - 224);
        const std::int64_t span = fittedUpper - fittedLower;
        return m_axis.grid(fittedLower + (value * span + 96) / 192 - (span + 3) / 6);
    }

    void placeInZones(std::int64_t offset) {
        for (bool more = true; more;) {
            const unsigned point = readPoint();
            more = m_streams.bit();
            const bool isParent = m_streams.bit();
            const bool direction = m_streams.bit();
            const unsigned zone = m_streams.byte();
            set(point, heightInZone(zone, m_streams.codedByte(), offset), 0);
            if (isParent)
                push(point, direction);
        }
    }

    // A child that is placed already is drawn towards its parent.
    void placeChildren(Parent parent) {
        for (bool more = true; more;) {
            const unsigned point = readPoint();
            more = m_streams.bit();
            if (isSet(point))
                setUpright(point, parent.point,
                           upright(point) + fraction(m_streams.codedByte(),
                                                     upright(parent.point) - upright(point)));
            else
                placeChild(parent, point);
        }
    }

    void placeChild(Parent parent, unsigned point) {
        const bool isParent = m_streams.bit();
        Link link{};
        link.direction = m_streams.bit();
        link.opposite = link.direction != parent.direction;
        link.rounded = m_streams.bit();
        if (isParent)
            push(point, link.direction);
        if (m_streams.bit())
            return placeByEntry(parent.point, point, link);
        const bool isStem = !m_streams.bit();
        if (!isStem && !m_streams.bit())
            return setUpright(point, parent.point, upright(parent.point));

        link.negative = m_streams.sign();
        const unsigned value = m_streams.codedByte();
        const std::int64_t distance = isStem ? m_units.stemDistance(value, m_units.stem, link)
                                             : m_units.heightDistance(value, m_units.height);
        setUpright(point, parent.point,
                   upright(parent.point) + (link.negative ? -distance : distance));
        if (link.rounded)
            set(point, m_axis.grid(m_values[point]), m_lean[point]);
    }

    // The distance is one that all glyphs of the class share.
    void placeByEntry(unsigned parent, unsigned point, Link link) {
        enum Descriptor { isHeight = 32, isUpright = 64 };
        enum Flags { notOnePixel = 1, otherUnit = 2, mayVanish = 4 };
        const std::uint64_t classes = m_collection.zoneClassCount;
        const std::uint64_t yCount = m_collection.zoneYCount, xCount = m_collection.zoneXCount;
        std::uint64_t entry =
            m_streams.byte() +
            m_collection.zoneData.little16(2 * (m_glyph.program.zoneClass + (m_x ? classes : 0)));
        require(m_glyph.program.zoneClass < classes && entry < (m_x ? xCount : yCount));
        entry += m_x ? yCount : 0;
        const unsigned value = m_zones.entries[entry];
        const unsigned flags = m_zones.entries[yCount + xCount + entry];
        const unsigned descriptor = m_collection.zoneData.u8(4 * classes + entry);
        link.negative = m_streams.sign();
        const int sign = link.negative ? -1 : 1;

        std::int64_t distance =
            descriptor & isHeight
                ? m_units.heightDistance(value,
                                         flags & otherUnit ? m_units.otherHeight : m_units.height)
                : m_units.stemDistance(value, flags & otherUnit ? m_units.otherStem : m_units.stem,
                                       link);
        const std::int64_t lean = leanFrom(parent, point);
        if (descriptor & isUpright)
            distance += sign * lean;
        if (link.rounded) {
            const std::int64_t fitted = m_axis.grid(distance);
            if (flags & notOnePixel)
                distance = std::abs(fitted) == m_axis.pixel() ? 0 : fitted;
            else if (fitted == 0 && !(flags & mayVanish))
                distance = distance < 0 ? -m_axis.pixel() : m_axis.pixel();
            else
                distance = fitted;
        }
        set(point, m_values[parent] + sign * distance, m_lean[parent] + lean);
    }

    // Each remaining point is level with the one before it, or part of the way to the next that is
    // set.
    void fill(unsigned first, unsigned last) {
        unsigned before = last;
        for (; !isSet(before); --before)
            require(before > first);
        for (unsigned point = first; point <= last; before = point++) {
            if (isSet(point))
                continue;
            std::int64_t value = upright(before);
            if (m_streams.bit()) {
                unsigned next = point;
                while (!isSet(next))
                    next = next == last ? first : next + 1;
                value += fraction(m_streams.dataByte(), upright(next) - value);
            }
            setUpright(point, before, value);
        }
    }

    const FzenCocGlyph& m_glyph;
    const FzenCocZones& m_zones;
    const FzenCocCollection& m_collection;
    bool m_x;
    const FzenCocAxisScale& m_axis;
    Units m_units;
    std::int32_t m_slant;
    Streams& m_streams;
    FzenCocPoints& m_points;
    std::int32_t* m_values;
    std::int32_t m_lean[mostPoints];
    Parent m_stack[4 * mostPoints];
    unsigned m_depth = 0;
};

// 0 for the smallest sizes, 2 for the largest.
int hintLevelOf(const FzenCocMetrics& metrics, const FzenAxisScale& y) {
    const std::int32_t pixel = (y.mantissa + (1 << y.shift >> 1)) >> y.shift;
    return pixel < metrics.hintBounds[0] ? 2 : pixel < metrics.hintBounds[1] ? 1 : 0;
}

}  // namespace

std::uint64_t fzenCocGlyphDecode(const FzenCocGlyph& glyph, const FzenCocAxisScale& x,
                                 const FzenCocAxisScale& y, std::int32_t slant,
                                 FzenCocPoints& points) {
    Streams streams(glyph);
    points.count = glyph.program.pointCount;
    points.contourCount = glyph.program.contourCount;
    for (unsigned contour = 0; contour < points.contourCount; ++contour) {
        const unsigned end =
            contour + 1 == points.contourCount ? points.count - 1 : streams.index();
        require(end >= points.startOf(contour) && end < points.count);
        points.contourEnds[contour] = static_cast<std::uint8_t>(end);
    }
    const int hintLevel = hintLevelOf(glyph.font->metrics, y.scale);
    Placer(glyph, false, y, hintLevel, 0, streams, points).run();
    Placer(glyph, true, x, hintLevel, glyph.program.followsSlant ? slant : 0, streams, points)
        .run();
    return streams.dataUsed();
}
