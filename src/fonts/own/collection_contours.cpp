#include "fonts/own/collection_contours.h"

#include "fonts/core/fixed.h"

// From each point to the next leads a line, one quadratic curve or two. A prefix code names the
// kind of the shape, an index one of the font's records for that kind, and the record's bytes place
// the control points in 255ths of the box between the two points. Between two marks, a run of
// several segments joins the two points; the ends of all but its last follow as two such fractions.

namespace {

constexpr int lineSymbol = 16, runSymbol = 17, slantSymbol = 18;

// A negative entry is a branch: bit 0 leads to the next entry, bit 1 that many further.
constexpr std::int8_t symbolTree[] = {-2, 16, -20, -2, 9,  -2, 17, -10, -2, 14, -2, 5,  -2,
                                      11, -2, 10,  2,  -2, 15, -2, 0,   1,  -2, 8,  -6, -2,
                                      13, -2, 6,   7,  -4, -2, 12, 18,  -2, 4,  3};

// Where a fraction comes from: a byte of the record, or what it leaves of 255; or it is fixed.
enum Fraction : std::uint8_t { r0, r1, r2, r3, none, rest0 = 8, rest1, rest2, all = rest0 + none };

struct Shape {
    int tableClass;  // -1: it has no record
    int curves;
    Fraction controls[4];  // x and y of each curve's
};

constexpr Shape shapes[] = {
    {3, 2, {r0, r1, r2, r3}},
    {-1, 1, {none, all}},
    {-1, 1, {all, none}},
    {5, 1, {r0, r1}},
    {4, 1, {none, r0}},
    {4, 1, {r0, none}},
    {4, 1, {rest0, all}},
    {4, 1, {all, rest0}},
    {0, 2, {none, r0, r1, all}},
    {0, 2, {r0, none, all, r1}},
    {1, 2, {none, r0, all, r1}},
    {1, 2, {r0, none, r1, all}},
    {2, 2, {none, r0, r1, r2}},
    {2, 2, {r0, none, r2, r1}},
    {2, 2, {rest2, rest1, rest0, all}},
    {2, 2, {rest1, rest2, all, rest0}},
    {-1, 0, {}},
};

struct Record {
    std::uint8_t bytes[none + 1];

    unsigned operator[](Fraction from) const {
        return from >= rest0 ? 255 - bytes[from - rest0] : bytes[from];
    }
};

std::int32_t bounded(std::int64_t value, std::int32_t limit) {
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, -limit, limit));
}

class Joiner {
  public:
    Joiner(const FzenCocBytes& segments, const FzenCocFont& font, std::int32_t slant,
           const FzenCocOrient& orient, FzenOwnOutline& outline)
        : bits_{{segments.data, segments.size}},
          font_(font),
          slant_(slant),
          orient_(orient),
          outline_(outline) {}

    void moveTo(FzenPoint point) { outline_.moveTo(onDevice(point), orient_.reflected); }

    void join(FzenPoint from, FzenPoint to) {
        FzenPoint at = from;
        int marks = 0;
        slanted_ = false;
        do {
            int symbol;
            while ((symbol = readSymbol()) > lineSymbol) {
                marks += symbol == runSymbol;
                slanted_ |= symbol == slantSymbol;
            }
            const Shape& shape = shapes[symbol];
            const Record record = fzenCocRecordRead(shape.tableClass);
            FzenPoint end = to;
            if (marks == 1) {
                const unsigned fractions = bits_.take(16);
                end = within(from, to, fractions >> 8, fractions & 255);
            }
            write(shape, record, at, end);
            at = end;
        } while (marks == 1);
    }

  private:
    int readSymbol() {
        int entry = 0;
        while (symbolTree[entry] < 0)
            entry += bits_.take(1) ? -symbolTree[entry] : 1;
        return symbolTree[entry];
    }

    Record fzenCocRecordRead(int tableClass) {
        Record record{};
        if (tableClass < 0)
            return record;
        const FzenCocClassTable& table = font_.classes[tableClass];
        const std::uint64_t offset = std::uint64_t{bits_.take(table.indexBits)} * table.recordSize;
        if (!table.records || !table.records.has(offset, table.recordSize))
            throw FzenFailure{fzenCocErrorGlyph};
        std::copy_n(table.records.data + offset, std::min<int>(table.recordSize, none),
                    record.bytes);
        return record;
    }

    // The box of a slanted segment leans with it.
    FzenPoint within(FzenPoint from, FzenPoint to, unsigned xFraction, unsigned yFraction) const {
        const auto part = [](unsigned fraction, std::int64_t distance) {
            return (fraction * distance + 127) / 255;
        };
        const auto lean = [this](std::int64_t height) {
            return slanted_ ? (height * slant_ + 16384) >> 15 : 0;
        };
        const std::int64_t dx = to.x - from.x, dy = to.y - from.y;
        const std::int64_t up = part(yFraction, dy);
        return {bounded(from.x + part(xFraction, dx - lean(dy)) + lean(up), 1 << 28),
                bounded(from.y + up, 1 << 28)};
    }

    void write(const Shape& shape, const Record& record, FzenPoint from, FzenPoint to) {
        const auto control = [&](int curve) {
            return within(from, to, record[shape.controls[2 * curve]],
                          record[shape.controls[2 * curve + 1]]);
        };
        if (shape.curves == 0) {
            outline_.lineTo(onDevice(to));
        } else if (shape.curves == 1) {
            outline_.quadTo(onDevice(control(0)), onDevice(to));
        } else {
            const FzenPoint first = control(0), second = control(1);
            outline_.quadTo(onDevice(first), onDevice({(first.x + second.x + 1) >> 1,
                                                       (first.y + second.y + 1) >> 1}));
            outline_.quadTo(onDevice(second), onDevice(to));
        }
    }

    FzenPoint onDevice(FzenPoint point) const {
        const FzenPoint turned = fzenCocMatrixApply(
            orient_.matrix, {point.x + orient_.offset.x, point.y + orient_.offset.y});
        return {turned.x * (1 << fzenExtraBits), turned.y * (1 << fzenExtraBits)};
    }

    FzenBitCursor<fzenCocErrorGlyph> bits_;
    const FzenCocFont& font_;
    std::int32_t slant_;
    const FzenCocOrient& orient_;
    FzenOwnOutline& outline_;
    bool slanted_ = false;
};

}  // namespace

FzenCocMatrix fzenCocOrientMatrix(unsigned orientation, FzenCocMatrix m) {
    fzenOrient(orientation, m.xx, m.xy, m.yx, m.yy);
    return m;
}

FzenPoint fzenCocMatrixApply(const FzenCocMatrix& m, FzenPoint point) {
    const auto sum = [point](std::int32_t ofX, std::int32_t ofY) {
        return bounded(std::int64_t{cmnFixMul(point.x, ofX, 16)} + cmnFixMul(point.y, ofY, 16),
                       FzenCocPoints::limit);
    };
    return {sum(m.xx, m.yx), sum(m.xy, m.yy)};
}

void fzenCocSegmentsDecode(const FzenCocPoints& points, const FzenCocBytes& segments,
                           const FzenCocFont& font, std::int32_t slant, const FzenCocOrient& orient,
                           FzenOwnOutline& outline) {
    Joiner joiner(segments, font, slant, orient, outline);
    const auto at = [&points](unsigned index) {
        return FzenPoint{points.x[index], points.y[index]};
    };
    for (unsigned contour = 0; contour < points.contourCount; ++contour) {
        const unsigned first = points.startOf(contour), last = points.contourEnds[contour];
        joiner.moveTo(at(first));
        for (unsigned i = first; i <= last; ++i)
            joiner.join(at(i), at(i == last ? first : i + 1));
    }
}
