#include "raster/glyphs/shape_glyph.h"

#include <algorithm>
#include <cstring>

#include "bitmap/bitmap.h"
#include "foundation/failure.h"
#include "geometry/flatten.h"
#include "geometry/geometry.h"
#include "geometry/scan_context.h"

bool pntShapeGlyph::render(pntBitmap& mask, const cmnRectInt& rect, ScanContext& context,
                           const cmnMatrix& matrix, cmnVec2 position) {
    shape_.clear();
    if (!writeGeom(matrix.transformPoint(position), shape_))
        return false;
    const bool curved =
        std::any_of(shape_.segments.begin(), shape_.segments.end(),
                    [](const xamlSegment_t& s) { return s.kind != xamlSegmentLine; });
    xamlGeometry geometry(std::move(shape_), xamlNonZero);
    if (curved) {
        FlattenContext flatten;
        flatten.xRes = context.xRes;
        flatten.yRes = context.yRes;
        geometry.generatePath(flatten, nullptr, {});
    }
    geometry.fillMask(rect, context, mask, false);
    shape_ = std::move(geometry.shape);
    return true;
}

void pntContourWriter::begin(cmnVec2 start) {
    shape_.figures.push_back(
        {xamlFigureClosed | xamlFigureFilled, static_cast<uint32_t>(shape_.segments.size()), 0});
    shape_.points.push_back(cmnVec2Add(start, offset_));
}

// Makes the last segment of the contour one of that kind.
void pntContourWriter::extend(xamlSegmentKind kind) {
    if (shape_.points.size() >= xamlShape::pointsMax)
        throw std::bad_alloc();
    xamlFigure_t& figure = shape_.figures.back();
    if (figure.segmentCount && shape_.segments.back().kind == kind)
        return;
    xamlSegment_t segment;
    segment.kind = kind;
    segment.firstPoint = static_cast<uint32_t>(shape_.points.size()) - 1;
    shape_.segments.push_back(segment);
    ++figure.segmentCount;
}

namespace {

// 32 bits of a row from any position on, the first one in the top bit; outside of the row's
// `words` they are 0.
uint32_t bitsAt(const uint8_t* row, int64_t words, int64_t position) {
    const int64_t word = position >> 5;
    const auto load = [&](int64_t i) {
        uint32_t value = 0;
        if (i >= 0 && i < words)
            std::memcpy(&value, row + i * 4, 4);
        return uint64_t{__builtin_bswap32(value)};
    };
    return static_cast<uint32_t>((load(word) << 32 | load(word + 1)) << (position & 31) >> 32);
}

// The bits from `first` up to `end` of the 32 that begin at `position`.
uint32_t bitsWithin(int64_t position, int64_t first, int64_t end) {
    const int64_t skipped = std::max<int64_t>(first - position, 0);
    const int64_t kept = std::min<int64_t>(end - position, 32);
    return static_cast<uint32_t>((uint64_t{0xFFFFFFFF} >> skipped) &
                                 ~(uint64_t{0xFFFFFFFF} >> kept));
}

}  // namespace

void pntAddGlyphBits(pntBitmap& mask, const cmnRectInt& rect, const cmnRectInt& place,
                     const uint8_t* bits, uint32_t bytesPerRow) {
    const cmnRectInt visible = cmnRectIntersectTo(cmnRectIntersectTo(rect, place), mask.rect());
    if (cmnRectIsEmpty(visible))
        return;
    mask.beginWrite();
    const pntPlane_t& plane = mask.planes[0];
    const int64_t first = int64_t{visible.x0} - mask.x;  // in the mask's row
    const int64_t end = int64_t{visible.x1} - mask.x;
    const int64_t shift = int64_t{mask.x} - place.x0;  // from there to the glyph's row
    for (int64_t y = visible.y0; y < visible.y1; ++y) {
        uint8_t* to = plane.data + (y - mask.y) * static_cast<int64_t>(plane.stride);
        const uint8_t* from = bits + (y - place.y0) * bytesPerRow;
        for (int64_t position = first & ~31; position < end; position += 32) {
            const uint32_t ink =
                bitsAt(from, bytesPerRow / 4, position + shift) & bitsWithin(position, first, end);
            uint32_t word;
            std::memcpy(&word, to + position / 8, 4);
            word |= __builtin_bswap32(ink);
            std::memcpy(to + position / 8, &word, 4);
        }
    }
}

void pntOutlineMemoryEvent(const char* location) {
    cmnErrorLog::Add(cmnAboutGlyphs, cmnNoMemory, cmnRecord, location,
                     "Out of memory growing point buffer");
}
