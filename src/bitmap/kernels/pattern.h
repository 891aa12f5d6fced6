#pragma once

#include <cstdint>
#include <cstring>

// A few bytes over and over: the pixels of one colour, or rows of a small tile. kBytes divides 48.
template <int kBytes>
class Pattern {
  public:
    explicit Pattern(const void* value) {
        for (int i = 0; i < kBlock; i += kBytes)
            std::memcpy(block_ + i, value, kBytes);
    }

    // The first 48 bytes.
    const uint8_t* block() const { return block_; }

    // Writes it `count` times.
    void fill(uint8_t* dest, int64_t count) const {
        const int64_t bytes = count * kBytes;
        if (bytes < 4) {
            for (; count > 0; --count, dest += kBytes)
                std::memcpy(dest, block_, kBytes);
        } else if (bytes < 8) {
            putEnds<4>(dest, bytes);
        } else if (bytes < 16) {
            putEnds<8>(dest, bytes);
        } else if (bytes <= 32) {
            putEnds<16>(dest, bytes);
        } else if (bytes <= 64) {
            putEnds<32>(dest, bytes);
        } else {
            uint8_t* const last = dest + bytes - kBlock;
            for (; dest < last; dest += kBlock)
                std::memcpy(dest, block_, kBlock);
            std::memcpy(last, block_, kBlock);
        }
    }

  private:
    static constexpr int kBlock = 48;

    // The first and the last kSize bytes, which may overlap.
    template <int kSize>
    void putEnds(uint8_t* dest, int64_t bytes) const {
        std::memcpy(dest, block_, kSize);
        std::memcpy(dest + bytes - kSize, block_ + (kBlock - kSize) % kBytes, kSize);
    }

    uint8_t block_[kBlock];
};
