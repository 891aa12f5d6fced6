/*
 * Draws into a plane by cutting the request to what can be drawn, turning a uniform plane into
 * pixels where needed, and handing the rest to a kernel. Fills and copies cut with areaOf(), which
 * also moves the offsets into source and mask; raster operations cut with cutToSource() and first
 * look for a simpler operation that gives the same result. prepare() must run after the cut, as it
 * needs the final rectangle, and before the kernel, as it may fetch memory. Packed depths share
 * one masked blit, while whole-byte depths pick from a table with a loop as fallback. The count of
 * writes is changed last.
 */
#include <algorithm>
#include <cstring>
#include <vector>

#include "bitmap/kernels/byte_planes.h"
#include "bitmap/kernels/packed_planes.h"
#include "bitmap/kernels/run_blit.h"
#include "bitmap/kernels/stretch_blit.h"
#include "bitmap/plane.h"
#include "foundation/failure.h"

// Fills, copies and raster operations of planes: the choice of a pixel kernel by depth, source and
// mask, after a rectangle has been cut to what all of them cover.

namespace {

// A rectangle cut to its plane and its mask, with the distance that its corner moved.
struct Area {
    cmnRectInt rect;
    // Callers add this to a tile's phase, or take it as the first source pixel, so that the
    // picture stays in place when the corner is cut off.
    pntPoint_t moved;
    pntCover_t cover;  // a mask with pixels, or none

    bool isEmpty() const { return cmnRectIsEmpty(rect); }
};

Area areaOf(const pntPlane_t& plane, const cmnRectInt& wanted, pntCover_t cover) {
    Area area{cmnRectIntersectTo(wanted, {0, 0, plane.width, plane.height}), {}, cover};
    cmnRectInt& rect = area.rect;
    if (const pntPlane_t* mask = cover.mask) {
        // The mask's own corner in the plane's pixels, in 64 bits as the difference may not fit in
        // 32. For a rectangle from x = -3 to 10, a plane 8 wide and a mask 12 wide with cover.x =
        // 2, `left` is -5. The result goes from 0 to 7, `moved.x` is 3 and cover.x becomes 5, the
        // mask's column at x = 0.
        const int64_t left = int64_t{wanted.x0} - cover.x, top = int64_t{wanted.y0} - cover.y;
        rect.x0 = static_cast<int32_t>(std::max<int64_t>(rect.x0, left));
        rect.y0 = static_cast<int32_t>(std::max<int64_t>(rect.y0, top));
        rect.x1 = static_cast<int32_t>(std::min<int64_t>(rect.x1, left + mask->width));
        rect.y1 = static_cast<int32_t>(std::min<int64_t>(rect.y1, top + mask->height));
        // In a mask white covers nothing and black covers all. A black mask is dropped after its
        // extent has cut the rectangle, so its memory is not needed but its size still counts.
        if (mask->isWhite())
            rect = {};
        if (mask->isBlack())
            area.cover.mask = nullptr;
    }
    if (area.isEmpty())
        return {};
    area.moved = {rect.x0 - wanted.x0, rect.y0 - wanted.y0};
    area.cover.x += area.moved.x;
    area.cover.y += area.moved.y;
    return area;
}

pntRect_t kernelRect(const cmnRectInt& r) {
    return {r.x0, r.y0, r.x1, r.y1};
}

pntSurface_t surfaceOf(const pntPlane_t& plane, const pntPlaneFormat_t& format) {
    return {plane.data,
            static_cast<int64_t>(plane.stride),
            0,
            0,
            plane.width,
            plane.height,
            format.storedBits(),
            nullptr};
}

// The mask's rows from the rectangle's first one on, and the rectangle's size.
pntSurface_t maskSurface(const pntCover_t& cover, const cmnRectInt& rect) {
    // cover.y is worked into the pointer, but cover.x is not, since it need not fall on a byte;
    // callers pass it to the kernel or add it themselves. Without a mask `data` stays null while
    // the size is still set, because it is the size of the blit. A mask of runs has no rows of
    // bits and must not come here.
    pntSurface_t mask{};
    if (cover.mask) {
        mask.stride = static_cast<int64_t>(cover.mask->stride);
        mask.data = cover.mask->data + cover.y * mask.stride;
    }
    mask.width = rect.x1 - rect.x0;
    mask.height = rect.y1 - rect.y0;
    return mask;
}

// The part of a plane of runs that begins at a pixel and is as large as the rectangle.
pntRunPlane_t runsOf(const pntPlane_t& plane, pntPoint_t first, const cmnRectInt& rect) {
    // The positions follow straight after one row end for each row of the plane, so the plane's
    // full height is needed to find them, not the rectangle's.
    const auto* rowEnds = reinterpret_cast<const uint32_t*>(plane.data);
    return {reinterpret_cast<const uint16_t*>(rowEnds + plane.height),
            rowEnds,
            first.x,
            first.y,
            rect.x1 - rect.x0,
            rect.y1 - rect.y0};
}

int32_t modulo(int64_t value, int32_t size) {
    // The remainder takes the sign of `value`: -3 % 8 is -3, which becomes 5. `size` must be above
    // 0.
    const int64_t rest = value % size;
    return static_cast<int32_t>(rest < 0 ? rest + size : rest);
}

// ------------------------------------------------------------------------------- packed planes

// The last word of a tile's row must go on with the row's beginning, which its maker may not have
// seen to: these rows do.
class FilledTile {
  public:
    // `rowBits` must not be a multiple of 32: with no bits in use, the last word would be cleared
    // instead of completed. Each row of the tile must have 4 * words_ readable bytes.
    FilledTile(const pntPlane_t& tile, uint32_t rowBits, int32_t firstRow, int32_t rows)
        : words_((rowBits + 31) / 32), data_(words_ * static_cast<size_t>(tile.height)) {
        // Copies just the rows that the blit will reach, beginning at `firstRow` and wrapping
        // round, each at its own index. The others stay zero, so these rows serve for this one
        // rectangle and phase.
        for (int32_t i = 0; i < std::min(rows, tile.height); ++i) {
            const int32_t y = (firstRow + i) % tile.height;
            uint32_t* row = &data_[words_ * static_cast<size_t>(y)];
            std::memcpy(row, tile.data + y * static_cast<int64_t>(tile.stride), 4 * words_);
            uint32_t& last = row[words_ - 1];
            const uint32_t used = rowBits % 32;
            // Clears what lies behind the used bits, as it would otherwise be mixed into the bits
            // that are put there next.
            last &= ~(~uint32_t{0} >> used);
            // A row of 40 bits uses 8 of its second word, and the first 24 bits of the row fill
            // the other 24. A row of 5 bits is its own beginning, so it is doubled in place: 5
            // bits become 10, then 20, then all 32.
            if (words_ > 1)
                last |= row[0] >> used;
            else
                for (uint32_t filled = used; filled < 32; filled *= 2)
                    last |= last >> filled;
        }
    }
    const uint32_t* data() const { return data_.data(); }
    size_t stride() const { return 4 * words_; }

  private:
    size_t words_;
    std::vector<uint32_t> data_;
};

void tilePacked(const pntSurface_t& plane, const pntPlane_t& tile, const cmnRectInt& rect,
                pntPoint_t phase, const pntCover_t& cover) {
    if (!tile.data || tile.width <= 0 || tile.height <= 0)
        return;
    const int32_t firstRow = modulo(phase.y, tile.height);
    // The phase is brought into the tile's range here, because the kernel takes it unsigned and
    // callers may pass a negative one.
    const auto run = [&](const void* rows, uint64_t stride, int32_t width) {
        pntSurface_t source{};
        source.data = const_cast<void*>(rows);
        source.stride = static_cast<int64_t>(stride);
        pntPackedBltMasked(
            plane, maskSurface(cover, rect), source, static_cast<uint32_t>(modulo(phase.x, width)),
            static_cast<uint32_t>(firstRow), true, static_cast<uint32_t>(width),
            static_cast<uint32_t>(tile.height), false, static_cast<uint32_t>(rect.x0),
            static_cast<uint32_t>(rect.y0), static_cast<uint32_t>(cover.x));
    };
    const auto rowBits = static_cast<uint32_t>(tile.width) * plane.bpp;
    // Rows that end on a whole word have no gap to fill, so the tile's own memory is used and
    // nothing is allocated.
    if (rowBits % 32 == 0) {
        run(tile.data, tile.stride, tile.width);
        return;
    }
    // Must live until run() returns, as the source surface merely points at its rows.
    const FilledTile filled(tile, rowBits, firstRow, rect.y1 - rect.y0);
    run(filled.data(), filled.stride(), tile.width);
}

// `pixels` is a byte full of them.
void paintPacked(const pntSurface_t& plane, const cmnRectInt& rect, uint8_t pixels,
                 const pntCover_t& cover) {
    static const pntPackedRect kSet[] = {pntPackedRectSet1, pntPackedRectSet2, pntPackedRectSet3,
                                         pntPackedRectSet4};
    static const pntPackedRect kClear[] = {pntPackedRectClear1, pntPackedRectClear2,
                                           pntPackedRectClear3, pntPackedRectClear4};
    if (plane.bpp == 0)
        return;
    // The tables below are indexed by depth less one, so a depth above 4 has to leave here before
    // it reaches them.
    if (plane.bpp > std::size(kSet)) {
        cmnErrorLog::Add(cmnAboutImages, cmnNotSupported, cmnRecordAndThrow,
                         "pntBitmap::Plane_t::fillSolid", "Unsupported bit depth: %i.", plane.bpp);
    }
    // Bytes of all zeros or all ones need no pattern, so without a mask a plain clear or set of
    // the rectangle does. Any other value, or a mask, takes the general blit.
    if (!cover.mask && (pixels == 0 || pixels == 0xFF)) {
        const auto kernel = (pixels ? kSet : kClear)[plane.bpp - 1];
        kernel(plane.data, plane.stride, kernelRect(rect));
    } else {
        // The source has no memory: its colour travels in `stride`, repeated over four bytes, so
        // that 0xA0 becomes 0xA0A0A0A0.
        pntSurface_t constant{};
        constant.stride = pixels * 0x01010101u;
        pntPackedBltMasked(plane, maskSurface(cover, rect), constant, 0, 0, false, 0, 0, false,
                           static_cast<uint32_t>(rect.x0), static_cast<uint32_t>(rect.y0),
                           static_cast<uint32_t>(cover.x));
    }
}

void copyPacked(const pntSurface_t& plane, const pntSurface_t& source, const cmnRectInt& rect,
                pntPoint_t from, const pntCover_t& cover) {
    // The same kernel as for tiles, but with no repeat and no tile size. The caller must have cut
    // the rectangle to the source, as nothing here limits the reading.
    pntPackedBltMasked(plane, maskSurface(cover, rect), source, static_cast<uint32_t>(from.x),
                       static_cast<uint32_t>(from.y), false, 0, 0, false,
                       static_cast<uint32_t>(rect.x0), static_cast<uint32_t>(rect.y0),
                       static_cast<uint32_t>(cover.x));
}

// --------------------------------------------------------------------------------- byte planes

struct ByteKernels {
    // The key of the table: bits for a whole pixel, all channels together.
    uint32_t bits;
    pntPlaneFill fill;
    pntPlaneFillMaskedOffset fillMasked;
    pntPlaneCopy copy;
    pntPlaneCopyMaskedOffset copyMasked;
    pntPlaneFillRuns fillRuns;
};

// Null for sizes that are not in the table, such as 64 bits. rectFill() and copyBytes() then go
// pixel by pixel, and fillsRuns() answers false, so a size added here also begins to accept masks
// of runs.
const ByteKernels* byteKernels(uint32_t bits) {
    static const ByteKernels kKernels[] = {
        {8, pntPlaneFill8, pntPlaneFillMaskedOffset8, pntPlaneCopy8, pntPlaneCopyMaskedOffset8,
         pntPlaneFillRuns8},
        {16, pntPlaneFill16, pntPlaneFillMaskedOffset16, pntPlaneCopy16, pntPlaneCopyMaskedOffset16,
         pntPlaneFillRuns16},
        {24, pntPlaneFill24, pntPlaneFillMaskedOffset24, pntPlaneCopy24, pntPlaneCopyMaskedOffset24,
         pntPlaneFillRuns24},
        {32, pntPlaneFill32, pntPlaneFillMaskedOffset32, pntPlaneCopy32, pntPlaneCopyMaskedOffset32,
         pntPlaneFillRuns32},
        {48, pntPlaneFill48, pntPlaneFillMaskedOffset48, pntPlaneCopy48, pntPlaneCopyMaskedOffset48,
         pntPlaneFillRuns48},
    };
    const auto* kernels = std::find_if(std::begin(kKernels), std::end(kKernels),
                                       [bits](const ByteKernels& k) { return k.bits == bits; });
    return kernels == std::end(kKernels) ? nullptr : kernels;
}

// Pixels of other sizes, such as images with many channels have, one by one.
template <class PixelAt>
void eachPixel(const pntSurface_t& plane, const cmnRectInt& rect, const pntCover_t& cover,
               const PixelAt& pixelAt) {
    const size_t bytes = plane.bpp / 8;
    const pntSurface_t mask = maskSurface(cover, rect);
    for (int32_t y = 0; y < mask.height; ++y) {
        uint8_t* row = static_cast<uint8_t*>(plane.data) + (rect.y0 + y) * plane.stride;
        const uint8_t* bits = static_cast<const uint8_t*>(mask.data) + y * mask.stride;
        for (int32_t x = 0; x < mask.width; ++x) {
            const int32_t at = cover.x + x;
            // The first pixel is in the top bit: column 10 is bit 5 of byte 1. Without a mask
            // `bits` is not read, since the test for null comes first.
            if (!mask.data || (bits[at >> 3] >> (7 - (at & 7)) & 1))
                std::memcpy(row + (rect.x0 + x) * bytes, pixelAt(x, y), bytes);
        }
    }
}

void rectFill(const pntSurface_t& plane, const cmnRectInt& rect, const uint8_t* value,
              const pntCover_t& cover) {
    const ByteKernels* kernels = byteKernels(plane.bpp);
    // This comes before the test for runs, and eachPixel() would read runs as bits. A caller with
    // such a mask must therefore have asked fillsRuns() first.
    if (!kernels) {
        eachPixel(plane, rect, cover, [value](int32_t, int32_t) { return value; });
    } else if (cover.mask && cover.mask->flags & pntPlaneRuns) {
        kernels->fillRuns(runsOf(*cover.mask, {cover.x, cover.y}, rect), plane.data, plane.stride,
                          kernelRect(rect), value);
    } else if (cover.mask) {
        // This kernel gets the whole mask and both offsets, not rows already advanced by
        // maskSurface(); using both would count cover.y twice.
        kernels->fillMasked(cover.mask->data, static_cast<int64_t>(cover.mask->stride), plane.data,
                            plane.stride, kernelRect(rect), value, {cover.x, cover.y});
    } else {
        kernels->fill(plane.data, plane.stride, kernelRect(rect), value);
    }
}

void copyBytes(const pntSurface_t& plane, const pntSurface_t& source, const cmnRectInt& rect,
               pntPoint_t from, const pntCover_t& cover) {
    const int64_t bytes = plane.bpp / 8;
    // The source pixel that lands on the rectangle's corner; the unmasked copy begins right here.
    const uint8_t* first =
        static_cast<const uint8_t*>(source.data) + from.y * source.stride + from.x * bytes;
    const ByteKernels* kernels = byteKernels(plane.bpp);
    if (!kernels) {
        eachPixel(plane, rect, cover,
                  [&](int32_t x, int32_t y) { return first + y * source.stride + x * bytes; });
    } else if (cover.mask) {
        // The kernel counts the source's pixels as the mask's.
        const uint8_t* origin = first - cover.y * source.stride - cover.x * bytes;
        // With from.x = 5 and cover.x = 3 `origin` is at column 2, so the kernel's column 3 reads
        // the source's column 5. Both offsets must be the ones that areaOf() moved, or picture and
        // mask drift apart.
        kernels->copyMasked(cover.mask->data, static_cast<int64_t>(cover.mask->stride), origin,
                            source.stride, plane.data, plane.stride, kernelRect(rect),
                            {cover.x, cover.y});
    } else {
        kernels->copy(first, source.stride, plane.data, plane.stride, kernelRect(rect));
    }
}

// --------------------------------------------------------------------------- raster operations

// What a pixel of all zeros or of all ones does in a raster operation. The others are `Mixed`.
enum class Bits { Zeros, Ones, Mixed };

// The content of a plane in one colour.
Bits bitsOf(const pntPlane_t& plane, const pntPlaneFormat_t& format) {
    // Looks at flags, never at pixels: a plane in memory is Mixed even if all its bytes are 0.
    // That costs a shortcut but not a wrong result.
    if (!plane.isUniform())
        return Bits::Mixed;
    const uint8_t* value = plane.pixelSource(format);
    // A packed pixel is less than a byte, but pixelSource() gives a byte full of them, so one byte
    // is compared at least.
    const uint8_t* end = value + std::max(format.storedBits() / 8, 1u);
    if (std::all_of(value, end, [](uint8_t byte) { return byte == 0; }))
        return Bits::Zeros;
    return std::all_of(value, end, [](uint8_t byte) { return byte == 0xFF; }) ? Bits::Ones
                                                                              : Bits::Mixed;
}

// What comes out of an operation when one side is of one colour.
enum class Outcome { Old, Source, NotSource, Zeros, Ones, NotOld, Computed };

// The source must be Zeros or Ones, as anything else would count as Zeros. Each answer is the
// operation worked out for one bit: destination AND NOT 1 is 0, so ones give Zeros, and
// destination AND NOT 0 leaves the destination, so zeros give Old. An operation without a case is
// treated as a copy.
Outcome fromSource(Bits source, uint32_t rop) {
    const bool ones = source == Bits::Ones;
    switch (rop) {
        case pntRopAnd:
            return ones ? Outcome::Old : Outcome::Zeros;
        case pntRopAndNot:
            return ones ? Outcome::Zeros : Outcome::Old;
        case pntRopOr:
            return ones ? Outcome::Ones : Outcome::Old;
        case pntRopXor:
            return ones ? Outcome::NotOld : Outcome::Old;
        case pntRopInvert:
            return ones ? Outcome::Zeros : Outcome::Ones;
        default:
            return ones ? Outcome::Ones : Outcome::Zeros;
    }
}

// The same with the destination known: 1 AND NOT source is NOT source, and 0 AND NOT source stays
// 0, which is Old. Copy and invert do not depend on the destination and so come out as Computed.
Outcome fromDestination(Bits destination, uint32_t rop) {
    const bool ones = destination == Bits::Ones;
    switch (rop) {
        case pntRopAnd:
            return ones ? Outcome::Source : Outcome::Old;
        case pntRopAndNot:
            return ones ? Outcome::NotSource : Outcome::Old;
        case pntRopOr:
            return ones ? Outcome::Old : Outcome::Source;
        case pntRopXor:
            return ones ? Outcome::NotSource : Outcome::Source;
        default:
            return Outcome::Computed;
    }
}

// A source plane of one colour, as a single pixel that is stretched.
pntSurface_t onePixel(const pntPlane_t& plane, const pntPlaneFormat_t& format) {
    // Points into the format, the plane or a constant, so the surface must not outlive them.
    return {const_cast<uint8_t*>(plane.pixelSource(format)),
            4,
            0,
            0,
            1,
            1,
            format.storedBits(),
            nullptr};
}

// In 64 bits, since the width of a rectangle with far corners may not fit in 32.
bool sameSize(const cmnRectInt& a, const cmnRectInt& b) {
    return int64_t{a.x1} - a.x0 == int64_t{b.x1} - b.x0 &&
           int64_t{a.y1} - a.y0 == int64_t{b.y1} - b.y0;
}

// Keeps the blit within the source: a copy by leaving out what has no source, a stretched one by
// showing the part that there is.
void cutToSource(const pntPlane_t& source, const cmnRectInt& rect, cmnRectInt& from,
                 cmnRectInt& clip) {
    // A stretched blit has `from` narrowed while `rect` stays, so the remaining part is spread
    // over the whole rectangle. Only when nothing remains is `clip` emptied.
    if (!sameSize(from, rect)) {
        cmnRectIntersect(&from, {0, 0, source.width, source.height});
        if (cmnRectIsEmpty(from))
            clip = {};
        return;
    }
    // Here `from` stays and `clip` shrinks. With `from` at x = -2, `rect` at x = 10 and a source 6
    // wide, dx is 12, so pixels 12 to 17 are drawn and the two to the left are kept.
    const int64_t dx = int64_t{rect.x0} - from.x0, dy = int64_t{rect.y0} - from.y0;
    clip.x0 = static_cast<int32_t>(std::max(int64_t{clip.x0}, dx));
    clip.y0 = static_cast<int32_t>(std::max(int64_t{clip.y0}, dy));
    clip.x1 = static_cast<int32_t>(std::min(int64_t{clip.x1}, dx + source.width));
    clip.y1 = static_cast<int32_t>(std::min(int64_t{clip.y1}, dy + source.height));
}

}  // namespace

// Neither looks at the flags nor counts a write, which is why prepare() and erase() can use it
// while the flags still tell the old colour. For a packed format just the first byte of `value` is
// used; otherwise it must hold a whole pixel.
void pntPlane_t::paint(const pntPlaneFormat_t& format, const cmnRectInt& rect, const uint8_t* value,
                       const pntCover_t& cover) {
    if (!data || cmnRectIsEmpty(rect))
        return;
    const pntSurface_t plane = surfaceOf(*this, format);
    if (format.isPacked())
        paintPacked(plane, rect, value[0], cover);
    else
        rectFill(plane, rect, value, cover);
}

bool pntPlane_t::fillsRuns(const pntPlaneFormat_t& format) const {
    return isUniform() && byteKernels(format.storedBits());
}

void pntPlane_t::fillSolid(const pntPlaneFormat_t& format, const pntPlane_t& source,
                           const cmnRectInt& rect, pntPoint_t phase, const pntCover_t& cover) {
    // White is told either by the flag or, for a plane with pixels, by memory that was not written
    // since it was erased. White on top of that changes nothing, so no memory is fetched for it.
    const bool stillWhite = isWhite() || (writes == 0 && !isUniform() && data);
    if ((flags & (pntPlaneRuns | pntPlaneAbsent)) || (source.isWhite() && stillWhite))
        return;
    const Area area = areaOf(*this, rect, cover);
    if (area.isEmpty())
        return;
    // Tested after the cut, so a rectangle larger than the plane counts as whole, and so does one
    // under a black mask that reaches over the plane.
    const bool whole = !area.cover.mask && area.rect == cmnRectInt{0, 0, width, height};
    // Without memory the colour is kept as a flag and none is allocated. All 24 bytes of a solid
    // colour are passed on, as the default of 20 would cut off the rest.
    if (whole && source.isUniform() && !data) {
        if (source.isWhite())
            setWhite();
        else if (source.isBlack())
            setBlack();
        else
            setSolid(source.solid, sizeof source.solid);
        writes += !source.isWhite();
        return;
    }
    // Without a mask every pixel of the rectangle is overwritten, so the old colour is needed just
    // around it. A mask leaves some inside untouched, and the empty rectangle makes prepare()
    // write the old colour everywhere.
    prepare(format, area.cover.mask ? cmnRectInt{} : area.rect);
    // Tiles repeat in packed formats alone. In whole-byte formats pixelSource() returns a tile's
    // memory, so its first pixel is painted as one colour; it is null for a tile without memory,
    // and then nothing is painted.
    if (format.isPacked() && !source.isUniform()) {
        tilePacked(surfaceOf(*this, format), source, area.rect,
                   {phase.x + area.moved.x, phase.y + area.moved.y}, area.cover);
    } else if (const uint8_t* value = source.pixelSource(format)) {
        paint(format, area.rect, value, area.cover);
    }
    // White over the whole plane takes it back to the erased state, in which erase() and further
    // white fills have nothing to do.
    if (!source.isWhite())
        ++writes;
    else if (whole)
        writes = 0;
}

void pntPlane_t::copy(const pntPlaneFormat_t& format, const pntPlane_t& source,
                      const cmnRectInt& rect, const pntCover_t& cover) {
    // The source is read from its memory and its flags are not consulted, so one that is uniform
    // must have been settled before.
    if ((flags & (pntPlaneRuns | pntPlaneAbsent)) || !source.data)
        return;
    // The source's first pixel lies on the corner, so it can fall short at the right and the
    // bottom alone. Cutting here, before areaOf(), leaves the corner in place, and `area.moved` is
    // then the first source pixel to read.
    cmnRectInt covered = rect;  // by the source
    covered.x1 = static_cast<int32_t>(std::min<int64_t>(rect.x1, int64_t{rect.x0} + source.width));
    covered.y1 = static_cast<int32_t>(std::min<int64_t>(rect.y1, int64_t{rect.y0} + source.height));
    const Area area = areaOf(*this, covered, cover);
    if (area.isEmpty())
        return;
    prepare(format, area.cover.mask ? cmnRectInt{} : area.rect);
    const auto copyPixels = format.isPacked() ? copyPacked : copyBytes;
    copyPixels(surfaceOf(*this, format), surfaceOf(source, format), area.rect, area.moved,
               area.cover);
    ++writes;
}

void pntPlane_t::ropPlane(const pntPlaneFormat_t& format, const pntPlane_t& source,
                          const cmnRectInt& sourceRect, const cmnRectInt& rect, uint32_t rop) {
    if (flags & (pntPlaneRuns | pntPlaneAbsent) || cmnRectIsEmpty(rect) || source.isEmpty())
        return;
    if (source.flags & pntPlaneTile) {
        fillSolid(format, source, rect, {sourceRect.x0, sourceRect.y0});
        return;
    }
    cmnRectInt from = sourceRect;
    // `clip` is what gets written, while `rect` keeps its full size, because the position and
    // scale of the source are measured from it.
    cmnRectInt clip = cmnRectIntersectTo(rect, {0, 0, width, height});
    // A uniform source is the same everywhere and may have no meaningful size, so it is not cut.
    if (!source.isUniform())
        cutToSource(source, rect, from, clip);
    if (cmnRectIsEmpty(clip))
        return;

    const Bits sourceBits = bitsOf(source, format);
    const Bits oldBits = bitsOf(*this, format);
    // The source is asked first, as its colour settles more operations. OR with a source of all
    // ones is a fill with ones, whatever the destination holds.
    Outcome outcome = sourceBits != Bits::Mixed ? fromSource(sourceBits, rop)
                      : oldBits != Bits::Mixed  ? fromDestination(oldBits, rop)
                                                : Outcome::Computed;
    // Inverting a destination of one colour gives the other one, so no pixel has to be read.
    if (outcome == Outcome::NotOld && oldBits != Bits::Mixed)
        outcome = oldBits == Bits::Ones ? Outcome::Zeros : Outcome::Ones;
    // Nothing would change, so the plane keeps its flags, fetches no memory and counts no write.
    if (outcome == Outcome::Old || (outcome == Outcome::Zeros && oldBits == Bits::Zeros) ||
        (outcome == Outcome::Ones && oldBits == Bits::Ones)) {
        return;
    }
    if (outcome == Outcome::Zeros || outcome == Outcome::Ones) {
        fillBits(format, clip, outcome == Outcome::Ones);
        return;
    }
    // An operation on a uniform destination may be a plain copy in effect: XOR onto all ones is
    // NOT source. Renaming it lets the next step treat the old pixels as overwritten.
    if (outcome == Outcome::Source)
        rop = pntRopCopy;
    if (outcome == Outcome::NotSource)
        rop = pntRopInvert;

    // AND, OR and XOR read the old pixels, so a uniform plane needs its colour inside `clip` too;
    // copy and invert need it just around.
    const bool overwrites = rop == pntRopCopy || rop == pntRopInvert;
    prepare(format, overwrites ? clip : cmnRectInt{});
    ropBlt(format, source, from, rect, clip, rop);
    ++writes;
}

// All zeros or all ones. A whole plane only changes its flags, where these can tell it.
void pntPlane_t::fillBits(const pntPlaneFormat_t& format, const cmnRectInt& rect, bool ones) {
    pntPlane_t colour;
    const Bits wanted = ones ? Bits::Ones : Bits::Zeros;
    // Which of white and black is all ones depends on the format, so each is tried in turn. If
    // neither fits, a solid colour of 24 equal bytes does for any pixel size.
    colour.setWhite();
    if (bitsOf(colour, format) != wanted)
        colour.setBlack();
    if (bitsOf(colour, format) != wanted) {
        uint8_t value[sizeof solid];
        std::fill(std::begin(value), std::end(value), static_cast<uint8_t>(ones ? 0xFF : 0));
        colour.setSolid(value, sizeof value);
    }
    // Done even when the plane has memory, which then holds old pixels until prepare() writes the
    // colour. A solid colour, or part of a plane, is left to fillSolid().
    if (rect == cmnRectInt{0, 0, width, height} && !colour.isSolid()) {
        // The memory is no longer what an erased plane's is.
        setUniform(colour.flags & (pntPlaneWhite | pntPlaneBlack));
        writes = std::max(writes, 1u);
        return;
    }
    fillSolid(format, colour, rect, {});
}

// Expects memory that prepare() has made ready, and leaves flags and the count to the caller.
void pntPlane_t::ropBlt(const pntPlaneFormat_t& format, const pntPlane_t& source,
                        const cmnRectInt& sourceRect, const cmnRectInt& rect,
                        const cmnRectInt& clip, uint32_t rop) {
    const pntSurface_t destination = surfaceOf(*this, format);
    // The source pixel for the clip's corner when nothing is stretched: with the source from x =
    // 4, `rect` from 10 and `clip` from 13 it is 7. The stretching blit below does not use it.
    const pntPoint_t first{sourceRect.x0 + (clip.x0 - rect.x0),
                           sourceRect.y0 + (clip.y0 - rect.y0)};
    if (source.flags & pntPlaneRuns && !source.isUniform()) {
        // Ones are painted first and the runs then taken out: a covered pixel becomes 1 AND NOT 1
        // = 0 and an uncovered one stays 1, which is NOT source.
        if (rop == pntRopInvert) {
            // All ones, less the runs.
            const uint8_t ones = 0xFF;
            paint(format, clip, &ones);
            rop = pntRopAndNot;
        }
        pntRopBltRle1(destination, runsOf(source, first, clip), kernelRect(clip), kernelRect(clip),
                      rop);
        return;
    }
    // Equal sizes need no scaling, so the copy kernels of copy() serve here, without a mask. A
    // uniform source is excluded, as its memory may be absent or out of date.
    if (rop == pntRopCopy && !source.isUniform() && sameSize(sourceRect, rect)) {
        const auto copyPixels = format.isPacked() ? copyPacked : copyBytes;
        copyPixels(destination, surfaceOf(source, format), clip, first, {});
        return;
    }
    pntSurface_t pixels = source.isUniform() ? onePixel(source, format) : surfaceOf(source, format);
    // The surface keeps the pointer to the whole plane, and these fields select the part to
    // stretch. A single pixel already has its rectangle of 1 x 1.
    if (!source.isUniform()) {
        pixels.x = sourceRect.x0;
        pixels.y = sourceRect.y0;
        pixels.width = sourceRect.x1 - sourceRect.x0;
        pixels.height = sourceRect.y1 - sourceRect.y0;
    }
    // `rect` sets the scale and `clip` limits what is written, so cutting the clip does not shift
    // or squeeze the picture.
    pntRopStretchBlt(destination, pixels, kernelRect(rect), kernelRect(clip), rop);
}
