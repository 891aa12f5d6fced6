#include "fonts/raster/stroke.h"

#include <algorithm>
#include <cstdlib>

#include "fonts/core/character.h"
#include "fonts/core/context.h"
#include "fonts/core/errors.h"
#include "fonts/core/fixed.h"
#include "fonts/raster/spans.h"

// A line puts the pen down wherever it passes the centre of a column and wherever it passes the
// centre of a row, so that it has no gaps however it slants. Curves are halved until they are as
// good as straight. Coordinates are 16.16 pixels from the bitmap's lower left corner.

namespace {

constexpr std::int32_t pixel = 0x10000;

struct Pen {
    FzenChar& character;
    std::int32_t size;
    std::int32_t shift;     // of the device units that arrive
    std::int32_t flatness;  // how far a curve may stray from the lines that stand for it
    FzenPoint point{};

    // A pen of even size has no middle pixel: it lies around the nearest pixel corner.
    FzenPoint placed(std::int32_t x, std::int32_t y) const {
        const std::int32_t half = size % 2 ? 0 : pixel / 2;
        return {fzenWrapAdd(x << (16 - shift), half), fzenWrapAdd(y << (16 - shift), half)};
    }
};

// The pixels whose centres lie within a range of coordinates.
struct Centres {
    std::int32_t first, last;

    explicit Centres(std::initializer_list<std::int32_t> values)
        : first((std::min(values) + pixel / 2 - 1) >> 16),
          last((std::max(values) - pixel / 2) >> 16) {}
    bool isEmpty() const { return first > last; }
};

bool shareCell(FzenPoint a, FzenPoint b) {
    return a.x >> 16 == b.x >> 16 && a.y >> 16 == b.y >> 16;
}

FzenPoint middle(FzenPoint a, FzenPoint b) {
    return {static_cast<std::int32_t>((std::int64_t{a.x} + b.x) >> 1),
            static_cast<std::int32_t>((std::int64_t{a.y} + b.y) >> 1)};
}

// At a pixel. A dot that does not fit the bitmap is left out whole.
void fzenStrokeDot(const Pen& pen, std::int32_t x, std::int32_t y) {
    FzenChar& character = pen.character;
    const std::int32_t left = x - pen.size / 2;
    const std::int32_t top = character.rows - 1 - y - (pen.size - 1) / 2;
    if (left < 0 || left + pen.size > character.width + 1 || top < 0 ||
        top + pen.size > character.rows)
        return;
    for (std::int32_t row = top; row < top + pen.size; ++row)
        fzenInkSpan(character.data() + std::size_t(row) * character.bytesPerRow, left,
                    left + pen.size);
}

// Calls `dot` with each pixel in which a line passes a centre in x.
template <class Dot>
void alongX(FzenPoint from, FzenPoint to, Dot dot) {
    if (from.x == to.x)
        return;
    if (from.x > to.x)
        std::swap(from, to);
    const std::int32_t slope = cmnFixDiv(to.y - from.y, to.x - from.x, 16);
    const Centres columns({from.x, to.x});
    for (std::int32_t x = columns.first; x <= columns.last; ++x)
        dot(x, fzenWrapAdd(from.y, cmnFixMul(x * pixel + pixel / 2 - from.x, slope, 16)) >> 16);
}

void fzenStrokeLine(const Pen& pen, FzenPoint from, FzenPoint to) {
    const bool isDot = from.x == to.x && from.y == to.y;
    if (!isDot && Centres({from.x, to.x}).isEmpty() && Centres({from.y, to.y}).isEmpty())
        return;
    if (shareCell(from, to))
        return fzenStrokeDot(pen, from.x >> 16, from.y >> 16);
    alongX(from, to, [&pen](std::int32_t x, std::int32_t y) { fzenStrokeDot(pen, x, y); });
    alongX({from.y, from.x}, {to.y, to.x},
           [&pen](std::int32_t y, std::int32_t x) { fzenStrokeDot(pen, x, y); });
}

void fzenStrokeQuad(const Pen& pen, FzenPoint from, FzenPoint control, FzenPoint to) {
    if (Centres({from.x, control.x, to.x}).isEmpty() &&
        Centres({from.y, control.y, to.y}).isEmpty())
        return;
    if (shareCell(from, control) && shareCell(from, to))
        return fzenStrokeDot(pen, from.x >> 16, from.y >> 16);
    const FzenPoint first = middle(from, control), second = middle(control, to);
    const FzenPoint centre = middle(first, second), chord = middle(from, to);
    const std::int32_t dx = std::abs(centre.x - chord.x), dy = std::abs(centre.y - chord.y);
    if (std::max(dx, dy) + std::min(dx, dy) / 3 <= pen.flatness) {
        fzenStrokeLine(pen, from, centre);
        fzenStrokeLine(pen, centre, to);
    } else {
        fzenStrokeQuad(pen, from, first, centre);
        fzenStrokeQuad(pen, centre, second, to);
    }
}

std::uint16_t moveTo(FzenContext&, void* pass, std::int32_t x, std::int32_t y) {
    Pen& pen = *static_cast<Pen*>(pass);
    pen.point = pen.placed(x, y);
    return fzenOk;
}

std::uint16_t lineTo(FzenContext&, void* pass, std::int32_t x, std::int32_t y) {
    Pen& pen = *static_cast<Pen*>(pass);
    fzenStrokeLine(pen, pen.point, pen.placed(x, y));
    pen.point = pen.placed(x, y);
    return fzenOk;
}

std::uint16_t quadTo(FzenContext&, void* pass, std::int32_t cx, std::int32_t cy, std::int32_t x,
                     std::int32_t y) {
    Pen& pen = *static_cast<Pen*>(pass);
    fzenStrokeQuad(pen, pen.point, pen.placed(cx, cy), pen.placed(x, y));
    pen.point = pen.placed(x, y);
    return fzenOk;
}

}  // namespace

std::uint16_t fzenStrokeRender(FzenContext& context, const FzenGlyphWork& work,
                               FzenChar& character) {
    const FzenGlyph& glyph = context.glyph;
    Pen pen{character, glyph.pen, context.size.shift, 256 * context.size.pixelsPerEm};
    // Stroke fonts have no cubic curves.
    const FzenOutlineSink sink{fzenIgnore, fzenIgnore, fzenIgnore, fzenIgnore, moveTo,
                               lineTo,     quadTo,     fzenIgnore, &pen};
    return fzenOutlineRun(context, work, sink, -glyph.box.xMin, -glyph.box.yMin);
}
