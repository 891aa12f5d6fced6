#pragma once

#include <cstdint>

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
