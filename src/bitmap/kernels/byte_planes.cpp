#include "bitmap/kernels/byte_planes.h"

#include <algorithm>

#include "bitmap/kernels/packed_bits.h"

// A mask is taken as runs of selected pixels, so that every kernel comes down to copying or filling
// a run: bulk moves where the mask is full, nothing at all where it is clear.

namespace {

const uint8_t* at(const void* data, int64_t offset) {
    return static_cast<const uint8_t*>(data) + offset;
}

uint8_t* at(void* data, int64_t offset) {
    return static_cast<uint8_t*>(data) + offset;
}

template <int kBytes>
void copyRun(uint8_t* dest, const uint8_t* source, int64_t count) {
    if (count >= 8) {
        std::memcpy(dest, source, static_cast<size_t>(count) * kBytes);
        return;
    }
    for (; count > 0; --count, dest += kBytes, source += kBytes)
        std::memcpy(dest, source, kBytes);
}

// One pixel value, repeated over a block that whole pixels of every size fill.
template <int kBytes>
class Colour {
  public:
    explicit Colour(const void* value) {
        for (int i = 0; i < kBlock; i += kBytes)
            std::memcpy(block_ + i, value, kBytes);
    }

    void fill(uint8_t* dest, int64_t count) const {
        constexpr int kPixels = kBlock / kBytes;
        if (count >= kPixels) {
            // The last block ends with the run and may overlap the one before.
            uint8_t* last = dest + (count - kPixels) * kBytes;
            for (; dest < last; dest += kBlock)
                std::memcpy(dest, block_, kBlock);
            std::memcpy(last, block_, kBlock);
            return;
        }
        for (; count >= 4; count -= 4, dest += 4 * kBytes)
            std::memcpy(dest, block_, 4 * kBytes);
        for (; count > 0; --count, dest += kBytes)
            std::memcpy(dest, block_, kBytes);
    }

  private:
    static constexpr int kBlock = 48;
    uint8_t block_[kBlock];
};

template <int kBytes>
void copy(const void* source, int64_t sourceStride, void* data, int64_t stride,
          const pntRect_t& rect) {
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
    const Colour<kBytes> colour(value);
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
        forEachRun(at(mask, (maskY + row) * maskStride), maskX, rect.x1 - x0,
                   [&](int64_t begin, int64_t end) {
                       paint(dest + begin * kBytes, row, begin, end - begin);
                   });
    }
}

template <int kBytes>
void copyMasked(const void* mask, int64_t maskStride, const void* source, int64_t sourceStride,
                void* data, int64_t stride, const pntRect_t& rect) {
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
    const uint8_t* first = at(source, offset.y * sourceStride + int64_t{offset.x} * kBytes);
    eachRun<kBytes>(mask, maskStride, offset.x, offset.y, data, stride, rect.x0, rect,
                    [&](uint8_t* dest, int64_t row, int64_t column, int64_t count) {
                        copyRun<kBytes>(dest, first + row * sourceStride + column * kBytes, count);
                    });
}

template <int kBytes>
void fillMasked(const void* mask, int64_t maskStride, void* data, int64_t stride,
                const pntRect_t& rect, const void* value) {
    const Colour<kBytes> colour(value);
    eachRun<kBytes>(
        mask, maskStride, 0, 0, data, stride, rect.x0 & ~31, rect,
        [&](uint8_t* dest, int64_t, int64_t, int64_t count) { colour.fill(dest, count); });
}

template <int kBytes>
void fillMaskedOffset(const void* mask, int64_t maskStride, void* data, int64_t stride,
                      const pntRect_t& rect, const void* value, const pntOffset_t& offset) {
    const Colour<kBytes> colour(value);
    eachRun<kBytes>(
        mask, maskStride, offset.x, offset.y, data, stride, rect.x0, rect,
        [&](uint8_t* dest, int64_t, int64_t, int64_t count) { colour.fill(dest, count); });
}

template <int kBytes>
void fillRuns(const pntRunPlane_t& mask, void* data, int64_t stride, const pntRect_t& rect,
              const void* value) {
    const Colour<kBytes> colour(value);
    const int64_t width = int64_t{rect.x1} - rect.x0;
    for (int64_t y = rect.y0; y < rect.y1; ++y) {
        uint8_t* dest = at(data, y * stride + int64_t{rect.x0} * kBytes);
        const int64_t row = mask.y + (y - rect.y0);
        const uint16_t* run = mask.runs + (row > 0 ? mask.rows[row - 1] : 0);
        // A last position without a partner closes the row.
        for (const uint16_t* end = mask.runs + mask.rows[row]; run + 1 < end; run += 2) {
            const int64_t first = std::max<int64_t>(run[0] - mask.x, 0);
            const int64_t last = std::min<int64_t>(run[1] - mask.x, width);
            if (first < last)
                colour.fill(dest + first * kBytes, last - first);
        }
    }
}

}  // namespace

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

pntPlaneFillRuns pntPlaneFillRuns8 = fillRuns<1>;
pntPlaneFillRuns pntPlaneFillRuns16 = fillRuns<2>;
pntPlaneFillRuns pntPlaneFillRuns24 = fillRuns<3>;
pntPlaneFillRuns pntPlaneFillRuns32 = fillRuns<4>;
pntPlaneFillRuns pntPlaneFillRuns48 = fillRuns<6>;
