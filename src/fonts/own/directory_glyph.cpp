#include "fonts/own/directory_glyph.h"

#include <numeric>

// Both forms store a contour as its corner points, with 14-bit coordinates and four flags each,
// followed by a pair of signed bytes for each curve: how far its middle lies from that of its
// chord.
//
// The compact form (bit 15 of the first word clear) has offsets to a metrics block, the hints and a
// list of contours, and a word for each coordinate, with the flags in the top bits.
// The compressed form has a header of 12 bytes with the sizes of its hints, the hints, and contours
// whose points after the first are coded in 5, 6, 7 or 9 nibbles.

namespace {

constexpr std::uint16_t absent = 0xFFFF;
constexpr FzenPoint packedReference{2980, 5380};
constexpr unsigned mostPackedContours = 64;

FzenOwnPoint pointOfWords(std::uint16_t x, std::uint16_t y) {
    return {{x & 0x3FFF, y & 0x3FFF}, static_cast<std::uint8_t>((y >> 14) * 4 + (x >> 14))};
}

// Adds contours to a glyph, within its room.
class Builder {
  public:
    Builder(FzenOwnGlyph& glyph, std::uint8_t quality) : glyph_(glyph), middles_(quality > 1) {}

    // The corners of a new contour, for the caller to fill.
    std::span<FzenOwnPoint> begin(unsigned count, bool flag) {
        if (count == 0)
            throw FzenFailure{fzenOwnErrorData};
        charge(4 + (count + count % 2) + 4 * count);
        FzenOwnContour& contour = glyph_.contours[glyph_.contourCount++];
        contour = {glyph_.pointCount, static_cast<std::uint16_t>(count), flag};
        glyph_.pointCount += count;
        return glyph_.pointsOf(contour);
    }

    unsigned curveCount() {
        unsigned count = 0;
        for (const FzenOwnPoint& point : glyph_.pointsOf(current()))
            count += !(point.flags & FzenOwnPoint::straightAfter);
        return count;
    }

    // Moves the corners apart, from the last one on, and puts the middles between them.
    void addMiddles(const FzenOwnBytes& xs, const FzenOwnBytes& ys) {
        if (!middles_)
            return;
        unsigned curves = curveCount();
        charge(4 * curves);
        FzenOwnContour& contour = current();
        FzenOwnPoint* const points = glyph_.points + contour.first;
        const unsigned corners = contour.count;
        contour.count += curves;
        glyph_.pointCount += curves;
        FzenOwnPoint next = points[0];
        for (unsigned i = corners; i-- > 0;) {
            const FzenOwnPoint corner = points[i];
            if (!(corner.flags & FzenOwnPoint::straightAfter)) {
                --curves;
                points[i + curves + 1] = {
                    {((corner.x + next.x) >> 1) + static_cast<std::int8_t>(xs.u8(curves)),
                     ((corner.y + next.y) >> 1) + static_cast<std::int8_t>(ys.u8(curves))},
                    0};
            }
            points[i + curves] = next = corner;
        }
    }

  private:
    FzenOwnContour& current() { return glyph_.contours[glyph_.contourCount - 1]; }

    void charge(unsigned bytes) {
        used_ += bytes;
        if (used_ > FzenOwnGlyph::room)
            throw FzenFailure{fzenOwnErrorRoom};
    }

    FzenOwnGlyph& glyph_;
    bool middles_;
    unsigned used_ = 0;
};

void readTrees(FzenOwnCursor& cursor, unsigned count, FzenOwnHintGroup& group) {
    group.points = cursor.take(count);
    group.flags = cursor.take(count);
}

void readPairs(FzenOwnCursor& cursor, unsigned count, FzenOwnHintGroup& group) {
    group.froms = cursor.take(count);
    group.tos = cursor.take(count);
    group.counts = cursor.take(count);
}

// ----- The compact form -----------------------------------------------------------------------

void fzenFmt0000HintHeader(FzenOwnCursor& cursor, FzenOwnHintGroup& group) {
    cursor.take(1);
    group.stem = cursor.u8();
    readTrees(cursor, cursor.u8(), group);
    readPairs(cursor, cursor.u8(), group);
    group.listed = cursor.take(cursor.u8());
    cursor.offset += cursor.offset % 2;
}

// `list`: the count of contours, flags, and for each contour where it lies and its flag.
void fzenFmt0000CompactDecode(const FzenOwnBytes& data, const FzenOwnBytes& list,
                              Builder& builder) {
    for (unsigned i = 0; i < list.little16(0); ++i) {
        FzenOwnCursor cursor{data, list.little16(4 + 4 * i)};
        const unsigned count = cursor.little16();
        const unsigned curves = cursor.little16() & 0x7FFF;
        const std::span<FzenOwnPoint> corners = builder.begin(count, list.u8(7 + 4 * i) == 1);
        const FzenOwnBytes xs = cursor.take(2 * count);
        const FzenOwnBytes ys = cursor.take(2 * count);
        for (unsigned k = 0; k < count; ++k)
            corners[k] = pointOfWords(xs.little16(2 * k), ys.little16(2 * k));
        const FzenOwnBytes xBends = cursor.take(curves);
        builder.addMiddles(xBends, cursor.take(curves));
    }
}

bool loadCompact(const FzenOwnBytes& data, Builder& builder, FzenOwnGlyph& glyph) {
    constexpr unsigned knownLevel = 3;
    if (data.little16(6) != absent) {
        const FzenOwnBytes list = data.from(data.little16(6));
        if ((list.little16(2) >> 1 & 3) + 1 != knownLevel)
            return false;
        fzenFmt0000CompactDecode(data, list, builder);
    }
    const FzenOwnBytes metrics = data.part(data.little16(2), 16);
    glyph.reference = {metrics.little16(8), metrics.little16(10)};
    glyph.hasHints = data.little16(4) != absent;
    if (glyph.hasHints) {
        FzenOwnCursor cursor{data, data.little16(4)};
        fzenFmt0000HintHeader(cursor, glyph.yHints);
        cursor.take(2 * cursor.little16());  // a table of words
        fzenFmt0000HintHeader(cursor, glyph.xHints);
    }
    return true;
}

// ----- The compressed form --------------------------------------------------------------------

void fzenFmt0000HintGroup(FzenOwnCursor& cursor, unsigned points, unsigned pairs,
                          FzenOwnHintGroup& group) {
    readTrees(cursor, points, group);
    readPairs(cursor, pairs, group);
    group.listed = cursor.take(std::accumulate(group.counts.data, group.counts.data + pairs, 0u));
}

FzenOwnPoint readPoint(FzenBitCursor<fzenOwnErrorData>& bits, FzenOwnPoint point) {
    const auto step = [&bits](unsigned width) {
        return static_cast<std::int32_t>(bits.take(width) << (32 - width)) >> (32 - width);
    };
    enum Form { onlyX, onlyY, longStep, absolute, shortStep };
    const unsigned lead = bits.take(4);
    point.flags = lead & 14;
    const unsigned form = lead & 1 ? bits.take(2) : unsigned{shortStep};
    if (form == shortStep || form == longStep) {
        const unsigned width = form == longStep ? 11 : 10;
        point.x = static_cast<std::uint16_t>(point.x + step(width));
        point.y = static_cast<std::uint16_t>(point.y + step(width));
        return point;
    }
    if (form != onlyY)
        point.x = bits.take(14);
    if (form == absolute)
        bits.take(2);
    if (form != onlyX)
        point.y = bits.take(14);
    return point;
}

// False after the last contour.
bool readPackedContour(FzenOwnCursor& cursor, Builder& builder) {
    const std::uint16_t head = cursor.little16();
    const std::span<FzenOwnPoint> corners = builder.begin(head & 0x3FF, head & 0x4000);
    const FzenOwnBytes first = cursor.take(4);
    corners[0] = pointOfWords(first.little16(0), first.little16(2));
    corners[0].flags &= ~FzenOwnPoint::straightAfter;
    FzenBitCursor<fzenOwnErrorData> bits{cursor.bytes.from(cursor.offset)};
    for (std::size_t i = 1; i < corners.size(); ++i)
        corners[i] = readPoint(bits, corners[i - 1]);
    cursor.take(bits.bytesUsed());
    for (std::size_t i = 0; i < corners.size(); ++i)
        if (corners[(i + 1) % corners.size()].flags & FzenOwnPoint::straightBefore)
            corners[i].flags |= FzenOwnPoint::straightAfter;
    const unsigned curves = builder.curveCount();
    const FzenOwnBytes xBends = cursor.take(curves);
    builder.addMiddles(xBends, cursor.take(curves));
    return !(head & 0x8000);
}

void fzenFmt0000PackedDecode(const FzenOwnBytes& data, Builder& builder, FzenOwnGlyph& glyph) {
    constexpr std::uint32_t noContours = 128;  // as the four bytes of counts
    glyph.reference = packedReference;
    if (data.u32(4) == noContours)
        return;
    FzenOwnCursor cursor{data, 12};
    fzenFmt0000HintGroup(cursor, data.u8(4), data.u8(5), glyph.yHints);
    fzenFmt0000HintGroup(cursor, data.u8(7), data.u8(8), glyph.xHints);
    glyph.hasHints = cursor.offset > 12;
    glyph.yHints.stem = cursor.u8();
    glyph.xHints.stem = cursor.u8();
    while (readPackedContour(cursor, builder))
        if (glyph.contourCount == mostPackedContours)
            throw FzenFailure{fzenOwnErrorContours};
}

}  // namespace

bool fzenFmt0000GlyphLoad(const FzenOwnBytes& data, std::uint8_t quality, FzenOwnGlyph& glyph) {
    glyph.pointCount = glyph.contourCount = 0;
    glyph.hasHints = false;
    Builder builder(glyph, quality);
    if (!(data.little16(0) & 0x8000))
        return loadCompact(data, builder, glyph);
    fzenFmt0000PackedDecode(data, builder, glyph);
    return true;
}
