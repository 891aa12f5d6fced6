#include "raster/glyphs/bitmap_glyph.h"

#include <algorithm>
#include <cstring>

#include "bitmap/bitmap.h"
#include "bitmap/kernels/packed_bits.h"
#include "foundation/numbers.h"

namespace {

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
    // All rows as one: what is read of the neighbours isn't visible.
    const int64_t rowBits = int64_t{bytesPerRow} * 8;
    const BitRow glyph(bits, rowBits * height);
    for (int64_t y = visible.y0; y < visible.y1; ++y) {
        uint8_t* to = plane.data + (y - mask.y) * static_cast<int64_t>(plane.stride);
        const int64_t row = (y - place.y0) * rowBits + shift;
        for (int64_t position = first & ~31; position < end; position += 32) {
            const uint32_t ink = glyph.read32(row + position) & bitsWithin(position, first, end);
            uint32_t word;
            std::memcpy(&word, to + position / 8, 4);
            word |= __builtin_bswap32(ink);
            std::memcpy(to + position / 8, &word, 4);
        }
    }
    return true;
}
