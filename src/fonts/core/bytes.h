#pragma once

#include <cstdint>

#include "fonts/core/failure.h"

// Big-endian values in font data. The caller has checked that the bytes are there.

constexpr std::uint16_t fzenBig16(const std::uint8_t* bytes) {
    return static_cast<std::uint16_t>(bytes[0] << 8 | bytes[1]);
}

constexpr std::int16_t fzenBigSigned16(const std::uint8_t* bytes) {
    return static_cast<std::int16_t>(fzenBig16(bytes));
}

constexpr std::uint32_t fzenBig32(const std::uint8_t* bytes) {
    return std::uint32_t{fzenBig16(bytes)} << 16 | fzenBig16(bytes + 2);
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
};
