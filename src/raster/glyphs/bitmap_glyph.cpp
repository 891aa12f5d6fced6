#include "raster/glyphs/bitmap_glyph.h"

#include <algorithm>
#include <cstring>

#include "bitmap/bitmap.h"
#include "foundation/numbers.h"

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

cmnRectInt pntBitmapGlyph::placeAt(const cmnMatrix& matrix, cmnVec2 position) const {
    const cmnVec2 origin = matrix.transformPoint(position);
    const int32_t x = cmnRoundToPixel(origin.x + left);
    const int32_t y = cmnRoundToPixel(origin.y + top);
    // A place at the end of the number range holds no pixel of any page.
    return {x, y, cmnSaturate<int32_t>(int64_t{x} + width),
            cmnSaturate<int32_t>(int64_t{y} + height)};
}

cmnRect pntBitmapGlyph::bounds(const cmnMatrix& matrix, cmnVec2 position) {
    const cmnRectInt place = placeAt(matrix, position);
    return {static_cast<float>(place.x0), static_cast<float>(place.y0),
            static_cast<float>(place.x1), static_cast<float>(place.y1)};
}

bool pntBitmapGlyph::render(pntBitmap& mask, const cmnRectInt& rect, ScanContext&,
                            const cmnMatrix& matrix, cmnVec2 position) {
    const cmnRectInt place = placeAt(matrix, position);
    const cmnRectInt visible = cmnRectIntersectTo(cmnRectIntersectTo(rect, place), mask.rect());
    if (cmnRectIsEmpty(visible))
        return true;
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
    return true;
}
