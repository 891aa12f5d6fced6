#pragma once

#include <cstdint>
#include <cstring>

#include "bitmap/bitmap.h"

// Sets pixels of a coverage mask. Positions are in device pixels and lie inside the mask, which has
// been made ready by beginWrite().
class MaskRows {
  public:
    explicit MaskRows(pntBitmap& mask)
        : data_(mask.planes[0].data), stride_(mask.planes[0].stride), x_(mask.x), y_(mask.y) {}

    void setPixel(int32_t x, int32_t y) {
        rowAt(y)[offset(x) / 8] |= static_cast<uint8_t>(0x80 >> (offset(x) & 7));
    }
    // Columns x0 to x1 - 1; nothing when x0 is not below x1.
    void setRow(int32_t y, int32_t x0, int32_t x1) {
        if (x0 >= x1)
            return;
        uint8_t* row = rowAt(y);
        const uint32_t from = offset(x0), to = offset(x1) - 1;
        const uint8_t first = 0xFF >> (from & 7);
        const uint8_t last = static_cast<uint8_t>(0xFF << (7 - (to & 7)));
        if (from / 8 == to / 8) {
            row[from / 8] |= first & last;
            return;
        }
        row[from / 8] |= first;
        std::memset(row + from / 8 + 1, 0xFF, to / 8 - from / 8 - 1);
        row[to / 8] |= last;
    }

    // Rows y0 to y1 - 1.
    void setColumn(int32_t x, int32_t y0, int32_t y1) {
        if (y0 >= y1)
            return;
        const uint8_t bit = 0x80 >> (offset(x) & 7);
        uint8_t* at = rowAt(y0) + offset(x) / 8;
        for (int32_t y = y0; y < y1; ++y, at += stride_)
            *at |= bit;
    }

  private:
    uint32_t offset(int32_t x) const {
        return static_cast<uint32_t>(x) - static_cast<uint32_t>(x_);
    }
    uint8_t* rowAt(int32_t y) const {
        return data_ + stride_ * static_cast<uint64_t>(int64_t{y} - y_);
    }

    uint8_t* data_;
    uint64_t stride_;
    int32_t x_;
    int32_t y_;
};
