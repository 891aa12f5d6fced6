/*
 * Sets or moves whole pixels of 1, 2, 3, 4 or 6 bytes in a rectangle, with or without a mask.
 * Templates over the pixel size hold the code, and constant function pointers at the end publish
 * one instance for each depth. Masked copies pass through eachRun to copyRun; fills through a bit
 * mask end in fillMaskedOffset, which picks a row painter to suit the processor; fillRuns reads
 * runs that are already made. Destination addresses count from the plane's pixel (0, 0), while
 * sources and masks count from the rectangle's corner or from an offset.
 */
#include "bitmap/kernels/byte_planes.h"

#include <algorithm>
#include <array>

#include "bitmap/kernels/masked_row.h"

// A copy takes its mask as runs of selected pixels: bulk moves where the mask is full, nothing at
// all where it is clear. A fill does the same with long runs, but paints where runs are short all
// pixels of 64 mask bits at once (masked_row.h): a page can be covered with short runs.

namespace {

// Steps in bytes over untyped rows. Offsets are 64 bits wide, so callers widen x0 before they
// multiply it by the pixel size.
const uint8_t* at(const void* data, int64_t offset) {
    return static_cast<const uint8_t*>(data) + offset;
}

uint8_t* at(void* data, int64_t offset) {
    return static_cast<uint8_t*>(data) + offset;
}

// Three ways by length: one memcpy from 64 pixels on, blocks of eight pixels from 8 on, and single
// pixels below that. The fixed sizes in the last two let the compiler replace the memcpy calls
// with plain moves.
template <int kBytes>
void copyRun(uint8_t* dest, const uint8_t* source, int64_t count) {
    constexpr int64_t kEight = 8 * kBytes;
    const int64_t bytes = count * kBytes;
    if (count >= 64) {
        std::memcpy(dest, source, static_cast<size_t>(bytes));
        return;
    }
    if (count >= 8) {
        // The last eight pixels end with the run, and may repeat some.
        for (int64_t done = 0; done < bytes; done += kEight) {
            // Twenty pixels of 3 bytes are 60 bytes in blocks of 24: the blocks start at 0, 24 and
            // min(48, 60 - 24) = 36, so bytes 36 to 47 are written twice with the same values.
            // This needs at least eight pixels, or the start would be negative.
            const int64_t next = std::min(done, bytes - kEight);
            std::memcpy(dest + next, source + next, kEight);
        }
        return;
    }
    for (; count > 0; --count, dest += kBytes, source += kBytes)
        std::memcpy(dest, source, kBytes);
}

template <int kBytes>
void copy(const void* source, int64_t sourceStride, void* data, int64_t stride,
          const pntRect_t& rect) {
    // An empty or inverted width has to stop here: the cast to size_t would turn a negative one
    // into a huge byte count.
    if (rect.x0 >= rect.x1)
        return;
    const size_t bytes = static_cast<size_t>(int64_t{rect.x1} - rect.x0) * kBytes;
    for (int64_t y = rect.y0; y < rect.y1; ++y) {
        std::memcpy(at(data, y * stride + int64_t{rect.x0} * kBytes),
                    at(source, (y - rect.y0) * sourceStride), bytes);
    }
}

template <int kBytes>
void fill(void* data, int64_t stride, const pntRect_t& rect, const void* value) {
    const Pattern<kBytes> colour(value);
    for (int64_t y = rect.y0; y < rect.y1; ++y) {
        colour.fill(at(data, y * stride + int64_t{rect.x0} * kBytes), int64_t{rect.x1} - rect.x0);
    }
}

// Calls paint(dest, row, first, count) for each selected run of the columns `x0` to rect.x1 - 1:
// `row` counts from rect.y0, `first` from x0. Mask pixel (maskX, maskY) lies over (x0, rect.y0).
template <int kBytes, class Paint>
void eachRun(const void* mask, int64_t maskStride, int64_t maskX, int64_t maskY, void* data,
             int64_t stride, int64_t x0, const pntRect_t& rect, Paint paint) {
    for (int64_t y = rect.y0; y < rect.y1; ++y) {
        const int64_t row = y - rect.y0;
        uint8_t* dest = at(data, y * stride + x0 * kBytes);
        // Runs are half open and count from x0, not from the start of the mask row, so `begin`
        // serves directly as the step into the destination.
        forEachRun(at(mask, (maskY + row) * maskStride), maskX, rect.x1 - x0,
                   [&](int64_t begin, int64_t end) {
                       paint(dest + begin * kBytes, row, begin, end - begin);
                   });
    }
}

template <int kBytes>
void copyMasked(const void* mask, int64_t maskStride, const void* source, int64_t sourceStride,
                void* data, int64_t stride, const pntRect_t& rect) {
    // The mask starts at the multiple of 32 at or before x0, so x0 = 37 begins at mask pixel 5.
    // The run positions still count from x0, which is also where the source starts.
    eachRun<kBytes>(mask, maskStride, rect.x0 & 31, 0, data, stride, rect.x0, rect,
                    [&](uint8_t* dest, int64_t row, int64_t first, int64_t count) {
                        copyRun<kBytes>(dest, at(source, row * sourceStride + first * kBytes),
                                        count);
                    });
}

template <int kBytes>
void copyMaskedOffset(const void* mask, int64_t maskStride, const void* source,
                      int64_t sourceStride, void* data, int64_t stride, const pntRect_t& rect,
                      const pntOffset_t& offset) {
    // The source pixel that lands on (x0, y0). Run positions count from there, so the offset must
    // not be added again in the callback.
    const uint8_t* first = at(source, offset.y * sourceStride + int64_t{offset.x} * kBytes);
    eachRun<kBytes>(mask, maskStride, offset.x, offset.y, data, stride, rect.x0, rect,
                    [&](uint8_t* dest, int64_t row, int64_t column, int64_t count) {
                        copyRun<kBytes>(dest, first + row * sourceStride + column * kBytes, count);
                    });
}

// Entry n holds ones in the bytes of those of 8 pixels that the bits of n select.
template <int kBytes>
constexpr auto kSelected = [] {
    std::array<std::array<uint64_t, kBytes>, 256> table{};
    for (uint32_t bits = 0; bits < 256; ++bits) {
        for (int byte = 0; byte < 8 * kBytes; ++byte) {
            if (bits << byte / kBytes & 128)
                table[bits][byte / 8] |= uint64_t{255} << byte % 8 * 8;
        }
    }
    return table;
}();

template <int kBytes>
void fillMaskedRowPlain(uint8_t* dest, int64_t width, const BitRow& mask, int64_t first,
                        const Pattern<kBytes>& colour) {
    // Each call covers 64 pixels, taken from the top mask byte down; each byte stands for eight
    // pixels, or kBytes words. The words are read, merged and written back whole, so pixels that
    // are not selected are rewritten with their old value. Step i of the colour block always meets
    // word i of its eight pixels, which keeps the bytes of 3- and 6-byte pixels in phase.
    fillMaskedRow(dest, width, mask, first, colour, [&](uint8_t* at, uint64_t bits) {
        for (int shift = 56; shift >= 0; shift -= 8) {
            const auto& selected = kSelected<kBytes>[bits >> shift & 255];
            for (int i = 0; i < kBytes; ++i, at += 8) {
                uint64_t old, value;
                std::memcpy(&old, at, 8);
                std::memcpy(&value, colour.block() + 8 * i, 8);
                value = (old & ~selected[i]) | (value & selected[i]);
                std::memcpy(at, &value, 8);
            }
        }
    });
}

template <int kBytes, bool kPlain = false>
void fillMaskedOffset(const void* mask, int64_t maskStride, void* data, int64_t stride,
                      const pntRect_t& rect, const void* value, const pntOffset_t& offset) {
    // The portable painter is the default. The vector one replaces it only on x86-64, when the
    // running processor has AVX2 and the instance is not the plain one.
    auto* fillRow = fillMaskedRowPlain<kBytes>;
#if defined(__x86_64__)
    if (!kPlain && __builtin_cpu_supports("avx2"))
        fillRow = fillMaskedRowAvx2<kBytes>;
#endif
    const Pattern<kBytes> colour(value);
    const int64_t width = int64_t{rect.x1} - rect.x0;
    for (int64_t y = rect.y0; y < rect.y1; ++y) {
        // The mask row is described from its pixel 0 on, so its length has to include the offset:
        // offset.x = 10 and a width of 100 make 110 pixels.
        const BitRow row(at(mask, (offset.y + y - rect.y0) * maskStride), offset.x + width);
        fillRow(at(data, y * stride + int64_t{rect.x0} * kBytes), width, row, offset.x, colour);
    }
}

template <int kBytes>
void fillMasked(const void* mask, int64_t maskStride, void* data, int64_t stride,
                const pntRect_t& rect, const void* value) {
    // Moves the left edge back to where the mask begins, so that mask pixel 0 lies over the new x0
    // and the offset is 0. With x0 = 37 painting starts at column 32, and a set bit among mask
    // pixels 0 to 4 would colour columns 32 to 36.
    const pntRect_t fromBoundary{rect.x0 & ~31, rect.y0, rect.x1, rect.y1};
    fillMaskedOffset<kBytes>(mask, maskStride, data, stride, fromBoundary, value, {0, 0});
}

template <int kBytes>
void fillRuns(const pntRunPlane_t& mask, void* data, int64_t stride, const pntRect_t& rect,
              const void* value) {
    const Pattern<kBytes> colour(value);
    const int64_t width = int64_t{rect.x1} - rect.x0;
    for (int64_t y = rect.y0; y < rect.y1; ++y) {
        uint8_t* dest = at(data, y * stride + int64_t{rect.x0} * kBytes);
        const int64_t row = mask.y + (y - rect.y0);
        // rows[n] is the index in `runs` where row n ends, and so where row n + 1 begins; row 0
        // has no entry before it and starts at 0.
        const uint16_t* run = mask.runs + (row > 0 ? mask.rows[row - 1] : 0);
        // A last position without a partner closes the row.
        for (const uint16_t* end = mask.runs + mask.rows[row]; run + 1 < end; run += 2) {
            // Moves the run into the rectangle's columns and clips it there: with mask.x = 10 and
            // a width of 100, the run 4 to 25 becomes 0 to 15. Runs wholly outside end up with
            // first >= last and are dropped.
            const int64_t first = std::max<int64_t>(run[0] - mask.x, 0);
            const int64_t last = std::min<int64_t>(run[1] - mask.x, width);
            if (first < last)
                colour.fill(dest + first * kBytes, last - first);
        }
    }
}

}  // namespace

// The names give bits and the template arguments bytes. The pointers are const, so they have
// external linkage only through the extern declarations in the header, which must stay included.
pntPlaneCopy pntPlaneCopy8 = copy<1>;
pntPlaneCopy pntPlaneCopy16 = copy<2>;
pntPlaneCopy pntPlaneCopy24 = copy<3>;
pntPlaneCopy pntPlaneCopy32 = copy<4>;
pntPlaneCopy pntPlaneCopy48 = copy<6>;

pntPlaneFill pntPlaneFill8 = fill<1>;
pntPlaneFill pntPlaneFill16 = fill<2>;
pntPlaneFill pntPlaneFill24 = fill<3>;
pntPlaneFill pntPlaneFill32 = fill<4>;
pntPlaneFill pntPlaneFill48 = fill<6>;

pntPlaneCopyMasked pntPlaneCopyMasked8 = copyMasked<1>;
pntPlaneCopyMasked pntPlaneCopyMasked16 = copyMasked<2>;
pntPlaneCopyMasked pntPlaneCopyMasked24 = copyMasked<3>;
pntPlaneCopyMasked pntPlaneCopyMasked32 = copyMasked<4>;
pntPlaneCopyMasked pntPlaneCopyMasked48 = copyMasked<6>;

pntPlaneFillMasked pntPlaneFillMasked8 = fillMasked<1>;
pntPlaneFillMasked pntPlaneFillMasked16 = fillMasked<2>;
pntPlaneFillMasked pntPlaneFillMasked24 = fillMasked<3>;
pntPlaneFillMasked pntPlaneFillMasked32 = fillMasked<4>;
pntPlaneFillMasked pntPlaneFillMasked48 = fillMasked<6>;

pntPlaneCopyMaskedOffset pntPlaneCopyMaskedOffset8 = copyMaskedOffset<1>;
pntPlaneCopyMaskedOffset pntPlaneCopyMaskedOffset16 = copyMaskedOffset<2>;
pntPlaneCopyMaskedOffset pntPlaneCopyMaskedOffset24 = copyMaskedOffset<3>;
pntPlaneCopyMaskedOffset pntPlaneCopyMaskedOffset32 = copyMaskedOffset<4>;
pntPlaneCopyMaskedOffset pntPlaneCopyMaskedOffset48 = copyMaskedOffset<6>;

pntPlaneFillMaskedOffset pntPlaneFillMaskedOffset8 = fillMaskedOffset<1>;
pntPlaneFillMaskedOffset pntPlaneFillMaskedOffset16 = fillMaskedOffset<2>;
pntPlaneFillMaskedOffset pntPlaneFillMaskedOffset24 = fillMaskedOffset<3>;
pntPlaneFillMaskedOffset pntPlaneFillMaskedOffset32 = fillMaskedOffset<4>;
pntPlaneFillMaskedOffset pntPlaneFillMaskedOffset48 = fillMaskedOffset<6>;

// These leave out the processor check and use the portable painter on any machine.
pntPlaneFillMaskedOffset pntPlaneFillMaskedPlain8 = fillMaskedOffset<1, true>;
pntPlaneFillMaskedOffset pntPlaneFillMaskedPlain16 = fillMaskedOffset<2, true>;
pntPlaneFillMaskedOffset pntPlaneFillMaskedPlain24 = fillMaskedOffset<3, true>;
pntPlaneFillMaskedOffset pntPlaneFillMaskedPlain32 = fillMaskedOffset<4, true>;
pntPlaneFillMaskedOffset pntPlaneFillMaskedPlain48 = fillMaskedOffset<6, true>;

pntPlaneFillRuns pntPlaneFillRuns8 = fillRuns<1>;
pntPlaneFillRuns pntPlaneFillRuns16 = fillRuns<2>;
pntPlaneFillRuns pntPlaneFillRuns24 = fillRuns<3>;
pntPlaneFillRuns pntPlaneFillRuns32 = fillRuns<4>;
pntPlaneFillRuns pntPlaneFillRuns48 = fillRuns<6>;
