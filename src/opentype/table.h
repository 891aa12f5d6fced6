#pragma once

#include <algorithm>
#include <cstdint>

// A piece of a font file: big-endian numbers at byte offsets. What lies beyond its end reads as 0,
// so a lookup in a damaged table finds nothing; whoever must know the difference asks holds().
// Refers to the file's memory.
class otfTable {
  public:
    otfTable() = default;
    otfTable(const uint8_t* data, uint64_t size) : data_(data), size_(data ? size : 0) {}

    const uint8_t* data() const { return data_; }
    uint64_t size() const { return size_; }
    explicit operator bool() const { return size_ != 0; }

    bool holds(uint64_t offset, uint64_t length) const {
        return offset <= size_ && length <= size_ - offset;
    }
    // The rest from an offset on, at most `length` bytes of it.
    otfTable from(uint64_t offset, uint64_t length = UINT64_MAX) const {
        if (offset >= size_)
            return {};
        return {data_ + offset, std::min(length, size_ - offset)};
    }

    uint8_t u8(uint64_t offset) const { return holds(offset, 1) ? data_[offset] : 0; }
    uint16_t u16(uint64_t offset) const {
        return holds(offset, 2) ? static_cast<uint16_t>(data_[offset] << 8 | data_[offset + 1]) : 0;
    }
    int16_t i16(uint64_t offset) const { return static_cast<int16_t>(u16(offset)); }
    uint32_t u32(uint64_t offset) const {
        return holds(offset, 4) ? uint32_t{u16(offset)} << 16 | u16(offset + 2) : 0;
    }

  private:
    const uint8_t* data_ = nullptr;
    uint64_t size_ = 0;
};
