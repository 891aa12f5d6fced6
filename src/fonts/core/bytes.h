#pragma once

#include <cstdint>

#include "fonts/core/failure.h"

// Values in font data, big-endian unless said otherwise. The caller has checked that the bytes are
// there.

constexpr std::uint16_t fzenBig16(const std::uint8_t* bytes) {
    return static_cast<std::uint16_t>(bytes[0] << 8 | bytes[1]);
}

constexpr std::int16_t fzenBigSigned16(const std::uint8_t* bytes) {
    return static_cast<std::int16_t>(fzenBig16(bytes));
}

constexpr std::uint32_t fzenBig32(const std::uint8_t* bytes) {
    return std::uint32_t{fzenBig16(bytes)} << 16 | fzenBig16(bytes + 2);
}

constexpr std::uint16_t fzenLittle16(const std::uint8_t* bytes) {
    return static_cast<std::uint16_t>(bytes[1] << 8 | bytes[0]);
}

constexpr std::uint32_t fzenLittle32(const std::uint8_t* bytes) {
    return std::uint32_t{fzenLittle16(bytes + 2)} << 16 | fzenLittle16(bytes);
}

// A stretch of font data. Reads outside it throw the technology's error `outside`.
template <std::uint16_t outside>
struct FzenBytes {
    const std::uint8_t* data;
    std::uint64_t size;

    explicit operator bool() const { return data; }

    bool has(std::uint64_t offset, std::uint64_t length) const {
        return offset <= size && length <= size - offset;
    }
    const std::uint8_t* at(std::uint64_t offset, std::uint64_t length) const {
        if (!has(offset, length))
            throw FzenFailure{outside};
        return data + offset;
    }
    std::uint8_t u8(std::uint64_t offset) const { return *at(offset, 1); }
    std::uint16_t u16(std::uint64_t offset) const { return fzenBig16(at(offset, 2)); }
    std::int16_t s16(std::uint64_t offset) const { return fzenBigSigned16(at(offset, 2)); }
    std::uint32_t u32(std::uint64_t offset) const { return fzenBig32(at(offset, 4)); }
    std::uint16_t little16(std::uint64_t offset) const { return fzenLittle16(at(offset, 2)); }
    std::uint32_t little32(std::uint64_t offset) const { return fzenLittle32(at(offset, 4)); }

    // The `count` bits, 0..32, from bit `position` on; the most significant bit of a byte is its
    // first.
    std::uint32_t bits(std::uint64_t position, unsigned count) const {
        const unsigned length = static_cast<unsigned>(position % 8 + count + 7) / 8;
        const std::uint8_t* const bytes = at(position / 8, length);
        std::uint64_t value = 0;
        for (unsigned i = 0; i < length; ++i)
            value = value << 8 | bytes[i];
        value >>= 8 * length - position % 8 - count;
        return static_cast<std::uint32_t>(value & ((std::uint64_t{1} << count) - 1));
    }

    FzenBytes part(std::uint64_t offset, std::uint64_t length) const {
        return {at(offset, length), length};
    }
    FzenBytes from(std::uint64_t offset) const { return {at(offset, 0), size - offset}; }
    // A part that ends early where the data does.
    FzenBytes upTo(std::uint64_t offset, std::uint64_t length) const {
        const FzenBytes rest = from(offset);
        return {rest.data, length < rest.size ? length : rest.size};
    }
};

// Reads on from a place in font data.
template <std::uint16_t outside>
struct FzenCursor {
    FzenBytes<outside> bytes;
    std::uint64_t offset = 0;

    FzenBytes<outside> take(std::uint64_t length) {
        const FzenBytes<outside> taken = bytes.part(offset, length);
        offset += length;
        return taken;
    }
    std::uint8_t u8() { return *take(1).data; }
    std::uint16_t u16() { return fzenBig16(take(2).data); }
    std::int16_t s16() { return fzenBigSigned16(take(2).data); }
    std::uint32_t u32() { return fzenBig32(take(4).data); }
    std::uint16_t little16() { return fzenLittle16(take(2).data); }
};

// The same for fields of 0..32 bits; the most significant bit of a byte is its first.
template <std::uint16_t outside>
struct FzenBitCursor {
    FzenBytes<outside> bytes;
    std::uint64_t position = 0;

    std::uint32_t take(unsigned count) {
        const std::uint32_t value = bytes.bits(position, count);
        position += count;
        return value;
    }
    std::uint64_t bytesUsed() const { return (position + 7) / 8; }
};

// The place of `key` among `count` ascending keys, which `keyAt` reads; -1 when it is not there.
template <class KeyAt>
std::int32_t fzenSearch(std::uint32_t count, std::uint32_t key, KeyAt keyAt) {
    for (std::uint32_t low = 0, high = count; low < high;) {
        const std::uint32_t middle = low + (high - low) / 2;
        const std::uint32_t found = keyAt(middle);
        if (found == key)
            return static_cast<std::int32_t>(middle);
        if (found < key)
            low = middle + 1;
        else
            high = middle;
    }
    return -1;
}
