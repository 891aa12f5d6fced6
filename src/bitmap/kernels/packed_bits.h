#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

// Rows of packed pixels and of 1-bit masks as strings of bits: bit 0 is the most significant bit
// of the first byte. All positions and counts below are in bits.

static_assert(std::endian::native == std::endian::little);

template <class Word>
Word loadBig(const uint8_t* at) {
    Word word;
    std::memcpy(&word, at, sizeof word);
    return sizeof word == 8 ? __builtin_bswap64(word) : __builtin_bswap32(word);
}

template <class Word>
void storeBig(uint8_t* at, Word word) {
    word = sizeof word == 8 ? __builtin_bswap64(word) : __builtin_bswap32(word);
    std::memcpy(at, &word, sizeof word);
}

// A row that is read in words at any position. No byte without a bit of the row is touched; bits
// outside the row read as 0.
class BitRow {
  public:
    BitRow(const void* data, int64_t bits)
        : data_(static_cast<const uint8_t*>(data)), bits_(bits) {}

    uint64_t read64(int64_t first) const {
        const int64_t byte = first >> 3;
        const int shift = static_cast<int>(first & 7);
        if (first >= 0 && first + 72 <= bits_) {
            const uint64_t word = loadBig<uint64_t>(data_ + byte) << shift;
            return shift ? word | data_[byte + 8] >> (8 - shift) : word;
        }
        return readEdge(first);
    }

    uint32_t read32(int64_t first) const {
        if (first >= 0 && first + 64 <= bits_) {
            return static_cast<uint32_t>(loadBig<uint64_t>(data_ + (first >> 3)) << (first & 7) >>
                                         32);
        }
        return static_cast<uint32_t>(readEdge(first) >> 32);
    }

    // A multiple of 32 bits from `first` on that are all set, or all clear: most of a thin line's
    // mask is clear, and most of a large area's is set.
    int64_t equalBits(int64_t first, bool set) const {
        if (first < 0)
            return 0;
        const uint64_t value = set ? ~uint64_t{0} : 0;
        const auto differs = [&](int64_t bit) {
            uint64_t word;
            std::memcpy(&word, data_ + (bit >> 3), sizeof word);
            return word ^ value;
        };
        const bool inBytes = (first & 7) == 0;
        int64_t at = first;
        while (at + 256 <= bits_ &&
               !(differs(at) | differs(at + 64) | differs(at + 128) | differs(at + 192))) {
            at += inBytes ? 256 : 224;
        }
        while (at + 64 <= bits_ && !differs(at))
            at += inBytes ? 64 : 32;
        return at - first;
    }

  private:
    // Near an end of the row.
    uint64_t readEdge(int64_t first) const {
        if (first >= bits_ || first <= -64)
            return 0;
        if (first < 0)
            return readEdge(0) >> -first;
        const int shift = static_cast<int>(first & 7);
        const uint8_t* at = data_ + (first >> 3);
        const int64_t bytes = ((bits_ + 7) >> 3) - (first >> 3);
        uint64_t word = bytes < 8 ? loadFew(at, static_cast<int>(bytes)) : loadBig<uint64_t>(at);
        word <<= shift;
        if (bytes > 8 && shift)
            word |= at[8] >> (8 - shift);
        const int64_t beyond = first + 64 - bits_;
        return beyond > 0 ? word & ~uint64_t{0} << beyond : word;
    }

    // One to seven bytes, the first in the top bits, by loads that overlap.
    static uint64_t loadFew(const uint8_t* at, int bytes) {
        const int last = 64 - 8 * bytes;
        if (bytes >= 4) {
            return uint64_t{loadBig<uint32_t>(at)} << 32 |
                   uint64_t{loadBig<uint32_t>(at + bytes - 4)} << last;
        }
        const int middle = bytes / 2;
        return uint64_t{at[0]} << 56 | uint64_t{at[middle]} << (56 - 8 * middle) |
               uint64_t{at[bytes - 1]} << last;
    }

    const uint8_t* data_;
    int64_t bits_;
};

// Sets or clears the bits from `first` up to, not including, `end`.
inline void fillBits(uint8_t* row, int64_t first, int64_t end, bool ones) {
    if (first >= end)
        return;
    uint8_t* head = row + (first >> 3);
    uint8_t* tail = row + (end >> 3);
    const auto fill = [ones](uint8_t* at, int mask) {
        *at = static_cast<uint8_t>(ones ? *at | mask : *at & ~mask);
    };
    const int headMask = 0xFF >> (first & 7);
    const int tailMask = ~(0xFF >> (end & 7));
    if (head == tail) {
        fill(head, headMask & tailMask);
        return;
    }
    fill(head, headMask);
    std::memset(head + 1, ones ? 0xFF : 0, static_cast<size_t>(tail - head - 1));
    if (end & 7)
        fill(tail, tailMask & 0xFF);
}

// Combines `count` bits of two rows that begin at the same place, `phase` < 8, of their first
// bytes. `combine(dest, source)` works on words of any width, bit by bit.
template <class Combine>
void combineBits(uint8_t* dest, const uint8_t* source, int phase, int64_t count, Combine combine) {
    if (count <= 0)
        return;
    const auto merge = [&](int64_t at, int mask) {
        const int mixed = combine(dest[at], source[at]);
        dest[at] = static_cast<uint8_t>((dest[at] & ~mask) | (mixed & mask));
    };
    const int64_t end = phase + count;
    const int64_t last = end >> 3;
    const int headMask = 0xFF >> phase;
    const int tailMask = 0xFF & ~(0xFF >> (end & 7));
    if (last == 0) {
        merge(0, headMask & tailMask);
        return;
    }
    int64_t at = 0;
    if (phase)
        merge(at++, headMask);
    for (; at + 8 <= last; at += 8) {
        uint64_t mine, other;
        std::memcpy(&mine, dest + at, 8);
        std::memcpy(&other, source + at, 8);
        mine = combine(mine, other);
        std::memcpy(dest + at, &mine, 8);
    }
    for (; at < last; ++at)
        merge(at, 0xFF);
    if (end & 7)
        merge(last, tailMask);
}

// Copies bits between rows at any two positions; the other bits of `dest` stay.
inline void copyBits(uint8_t* dest, int64_t to, const uint8_t* source, int64_t from,
                     int64_t count) {
    if (count <= 0)
        return;
    const int phase = static_cast<int>(to & 7);
    dest += to >> 3;
    source += from >> 3;
    from &= 7;
    // Eight bits of the source. Only bytes with wanted bits are read.
    const int64_t last = (from + count - 1) >> 3;
    const auto eight = [source, last](int64_t position) {
        const int64_t byte = position >> 3;
        const int high = byte < 0 ? 0 : source[byte];
        const int low = byte < last ? source[byte + 1] : 0;
        return (high << 8 | low) >> (8 - (position & 7)) & 0xFF;
    };
    const auto merge = [](uint8_t* at, int value, int mask) {
        *at = static_cast<uint8_t>((*at & ~mask) | (value & mask));
    };
    const int64_t end = phase + count;
    const int headMask = 0xFF >> phase;
    const int tailMask = 0xFF & ~(0xFF >> (end & 7));
    int64_t position = from - phase;  // of the source bit that lands on the top of `dest`
    if (end < 8) {
        merge(dest, eight(position), headMask & tailMask);
        return;
    }
    int64_t left = end >> 3;
    if (phase) {
        merge(dest, eight(position), headMask);
        ++dest, --left, position += 8;
    }
    if ((position & 7) == 0) {
        std::memcpy(dest, source + (position >> 3), static_cast<size_t>(left));
        dest += left, position += 8 * left;
    } else {
        const BitRow row(source, from + count);
        for (; left >= 8; left -= 8, dest += 8, position += 64)
            storeBig(dest, row.read64(position));
        for (; left > 0; --left, ++dest, position += 8)
            *dest = static_cast<uint8_t>(eight(position));
    }
    if (end & 7)
        merge(dest, eight(position), tailMask);
}

// Calls paint(begin, end) for every run of set bits among the `count` mask bits that begin at
// `offset`; positions count from there.
template <class Paint>
void forEachRun(const void* mask, int64_t offset, int64_t count, Paint paint) {
    const BitRow row(mask, offset + count);
    int64_t start = -1;  // of the run that is open
    for (int64_t base = 0; base < count; base += 64) {
        uint64_t bits = row.read64(offset + base);
        if (start >= 0) {
            const int end = std::countl_one(bits);
            if (end == 64)
                continue;
            paint(start, base + end);
            start = -1;
            bits &= ~uint64_t{0} >> end;
        } else if (!bits) {
            base += row.equalBits(offset + base + 64, false);
        }
        while (bits) {
            const int begin = std::countl_zero(bits);
            const int end = begin + std::countl_one(bits << begin);
            if (end == 64) {
                start = base + begin;
                break;
            }
            paint(base + begin, base + end);
            bits &= ~uint64_t{0} >> end;
        }
    }
    if (start >= 0)
        paint(start, count);
}
