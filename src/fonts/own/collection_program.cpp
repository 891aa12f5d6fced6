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
        : main_{glyph.program.bytes}, data_{glyph.data}, signs_{glyph.program.signs} {
        packed_ = bit();
        indexBits_ = std::max<unsigned>(4, std::bit_width(glyph.program.pointCount)) + bit();
    }

    bool bit() { return main_.take(1); }
    unsigned byte() { return main_.take(8); }
    unsigned index() { return main_.take(indexBits_); }
    bool sign() {
        const bool own = bit();
        return signs_.bytes ? signs_.take(1) : own;
    }
    unsigned dataByte() { return data_.take(8); }
    // Packed data hold only by how much a value exceeds the program's.
    unsigned codedByte() {
        if (!packed_)
            return dataByte();
        const unsigned width = main_.take(3);
        const unsigned own = width ? data_.take(width + 1) : 0;
        return (own + (width == 7 ? 0 : byte())) & 255;
    }
    std::uint64_t dataUsed() const { return (data_.position + 7) / 8; }

  private:
    Bits main_, data_, signs_;
    bool packed_;
    unsigned indexBits_;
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
          axis_(axis),
          whole_(axis.toGrid(whole)),
          hasRules_(hintLevel < 2) {
        const std::int64_t fontStem = axis.toGrid(4 * zones.stem);
        if (hintLevel == 0 && std::abs(fontStem - stem) < 2 * axis.pixel())
            stem = fontStem;
    }

    std::int64_t heightDistance(unsigned value, std::int64_t unit) const {
        return value == 255 ? whole_ : part(value, unit);
    }

    // A stem near the standard one becomes that; thin ones that are not rounded get its error.
    std::int64_t stemDistance(unsigned value, std::int64_t unit, const Link& link) const {
        const std::int64_t distance = part(value, unit);
        if (!hasRules_ || !link.opposite)
            return distance;
        const std::int64_t pixel = axis_.pixel();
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
        const std::int64_t fitted = axis_.grid(standard);
        const std::int64_t error = (fitted ? fitted : standard >= 0 ? pixel : -pixel) - standard;
        return inward ? distance + error : distance - error;
    }

    std::int64_t stem, height, otherStem, otherHeight;

  private:
    const FzenCocAxisScale& axis_;
    std::int64_t whole_;
    bool hasRules_;
};

// Places the points on one axis.
class Placer {
  public:
    // With a slant, the points' y is placed already.
    Placer(const FzenCocGlyph& glyph, bool x, const FzenCocAxisScale& axis, int hintLevel,
           std::int32_t slant, Streams& streams, FzenCocPoints& points)
        : glyph_(glyph),
          zones_(glyph.font->zones),
          collection_(*glyph.font->collection),
          x_(x),
          axis_(axis),
          units_(axis, x ? zones_.x : zones_.y, glyph.program.zoneClass, hintLevel,
                 x ? glyph.ownAdvance : glyph.font->metrics.unitsPerEm),
          slant_(slant),
          streams_(streams),
          points_(points),
          values_(x ? points.x : points.y) {}

    void run() {
        std::fill_n(values_, room(), FzenCocPoints::unset);
        const std::int64_t origin = (units_.height + 2) >> 2;
        set(0, axis_.grid(origin), 0);
        set(1, axis_.grid(values_[0] + (x_ ? axis_.toGrid(glyph_.ownAdvance) : 0)), 0);
        if (x_)
            push(0, true);
        else
            placeInZones(values_[0] - origin);
        while (depth_ > 0)
            placeChildren(stack_[--depth_]);
        for (unsigned contour = 0; contour < points_.contourCount; ++contour)
            fill(points_.startOf(contour), points_.contourEnds[contour]);
    }

  private:
    static constexpr unsigned mostPoints = 255 + FzenCocPoints::spare;

    struct Parent {
        std::uint16_t point;
        bool direction;
    };

    unsigned room() const { return points_.count + FzenCocPoints::spare; }
    bool isSet(unsigned point) const { return values_[point] != FzenCocPoints::unset; }
    std::int64_t upright(unsigned point) const { return values_[point] - lean_[point]; }

    unsigned readPoint() {
        const unsigned point = streams_.index();
        require(point < room());
        return point;
    }

    void push(unsigned point, bool direction) {
        require(depth_ < 4 * room());
        stack_[depth_++] = {static_cast<std::uint16_t>(point), direction};
    }

    void set(unsigned point, std::int64_t value, std::int64_t lean) {
        require(std::abs(value) < FzenCocPoints::limit && std::abs(lean) < FzenCocPoints::limit);
        values_[point] = static_cast<std::int32_t>(value);
        lean_[point] = static_cast<std::int32_t>(lean);
    }

    // How much further than `from` the point leans.
    std::int64_t leanFrom(unsigned from, unsigned point) const {
        const std::int32_t* y = points_.y;
        if (slant_ == 0 || y[from] == FzenCocPoints::unset || y[point] == FzenCocPoints::unset)
            return 0;
        const std::int64_t product = std::int64_t{y[point] - y[from]} * slant_;
        return product >= 0 ? (product + 16384) >> 15 : -((16384 - product) >> 15);
    }

    void setUpright(unsigned point, unsigned from, std::int64_t value) {
        const std::int64_t lean = lean_[from] + leanFrom(from, point);
        set(point, value + lean, lean);
    }

    // A zone reaches from 32 to 224; what lies beyond is a whole number of pixels off it.
    std::int64_t heightInZone(unsigned zone, std::int64_t value, std::int64_t offset) const {
        const FzenCocBytes& tables = collection_.zoneRefTables;
        require(zone < tables.u8(0));
        const auto edge = [&](unsigned entry) {
            return part(zones_.references.u8(tables.u8(entry)), units_.height) + offset;
        };
        const std::int64_t lower = edge(1 + zone), upper = edge(1 + tables.u8(0) + zone);
        const std::int64_t fittedLower = axis_.grid(lower), fittedUpper = axis_.grid(upper);
        const auto beyond = [&](std::int64_t steps) {
            return axis_.grid((steps * (upper - lower) + 96) / 192);
        };
        if (value <= 32)
            return fittedLower - beyond(32 - value);
        if (value >= 224)
            return fittedUpper + beyond(value - 224);
        const std::int64_t span = fittedUpper - fittedLower;
        return axis_.grid(fittedLower + (value * span + 96) / 192 - (span + 3) / 6);
    }

    void placeInZones(std::int64_t offset) {
        for (bool more = true; more;) {
            const unsigned point = readPoint();
            more = streams_.bit();
            const bool isParent = streams_.bit();
            const bool direction = streams_.bit();
            const unsigned zone = streams_.byte();
            set(point, heightInZone(zone, streams_.codedByte(), offset), 0);
            if (isParent)
                push(point, direction);
        }
    }

    // A child that is placed already is drawn towards its parent.
    void placeChildren(Parent parent) {
        for (bool more = true; more;) {
            const unsigned point = readPoint();
            more = streams_.bit();
            if (isSet(point))
                setUpright(point, parent.point,
                           upright(point) + fraction(streams_.codedByte(),
                                                     upright(parent.point) - upright(point)));
            else
                placeChild(parent, point);
        }
    }

    void placeChild(Parent parent, unsigned point) {
        const bool isParent = streams_.bit();
        Link link{};
        link.direction = streams_.bit();
        link.opposite = link.direction != parent.direction;
        link.rounded = streams_.bit();
        if (isParent)
            push(point, link.direction);
        if (streams_.bit())
            return placeByEntry(parent.point, point, link);
        const bool isStem = !streams_.bit();
        if (!isStem && !streams_.bit())
            return setUpright(point, parent.point, upright(parent.point));

        link.negative = streams_.sign();
        const unsigned value = streams_.codedByte();
        const std::int64_t distance = isStem ? units_.stemDistance(value, units_.stem, link)
                                             : units_.heightDistance(value, units_.height);
        setUpright(point, parent.point,
                   upright(parent.point) + (link.negative ? -distance : distance));
        if (link.rounded)
            set(point, axis_.grid(values_[point]), lean_[point]);
    }

    // The distance is one that all glyphs of the class share.
    void placeByEntry(unsigned parent, unsigned point, Link link) {
        enum Descriptor { isHeight = 32, isUpright = 64 };
        enum Flags { notOnePixel = 1, otherUnit = 2, mayVanish = 4 };
        const std::uint64_t classes = collection_.zoneClassCount;
        const std::uint64_t yCount = collection_.zoneYCount, xCount = collection_.zoneXCount;
        std::uint64_t entry =
            streams_.byte() +
            collection_.zoneData.little16(2 * (glyph_.program.zoneClass + (x_ ? classes : 0)));
        require(glyph_.program.zoneClass < classes && entry < (x_ ? xCount : yCount));
        entry += x_ ? yCount : 0;
        const unsigned value = zones_.entries[entry];
        const unsigned flags = zones_.entries[yCount + xCount + entry];
        const unsigned descriptor = collection_.zoneData.u8(4 * classes + entry);
        link.negative = streams_.sign();
        const int sign = link.negative ? -1 : 1;

        std::int64_t distance =
            descriptor & isHeight
                ? units_.heightDistance(value,
                                        flags & otherUnit ? units_.otherHeight : units_.height)
                : units_.stemDistance(value, flags & otherUnit ? units_.otherStem : units_.stem,
                                      link);
        const std::int64_t lean = leanFrom(parent, point);
        if (descriptor & isUpright)
            distance += sign * lean;
        if (link.rounded) {
            const std::int64_t fitted = axis_.grid(distance);
            if (flags & notOnePixel)
                distance = std::abs(fitted) == axis_.pixel() ? 0 : fitted;
            else if (fitted == 0 && !(flags & mayVanish))
                distance = distance < 0 ? -axis_.pixel() : axis_.pixel();
            else
                distance = fitted;
        }
        set(point, values_[parent] + sign * distance, lean_[parent] + lean);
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
            if (streams_.bit()) {
                unsigned next = point;
                while (!isSet(next))
                    next = next == last ? first : next + 1;
                value += fraction(streams_.dataByte(), upright(next) - value);
            }
            setUpright(point, before, value);
        }
    }

    const FzenCocGlyph& glyph_;
    const FzenCocZones& zones_;
    const FzenCocCollection& collection_;
    bool x_;
    const FzenCocAxisScale& axis_;
    Units units_;
    std::int32_t slant_;
    Streams& streams_;
    FzenCocPoints& points_;
    std::int32_t* values_;
    std::int32_t lean_[mostPoints];
    Parent stack_[4 * mostPoints];
    unsigned depth_ = 0;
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
