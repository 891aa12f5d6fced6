#pragma once

#include <cstdint>
#include <cstring>

// Sets the pixels from `from` to before `to` of a one-bit row; from < to.
inline void fzenInkSpan(std::uint8_t* row, std::int32_t from, std::int32_t to) {
    std::uint8_t* const first = row + (from >> 3);
    std::uint8_t* const last = row + ((to - 1) >> 3);
    const auto head = static_cast<std::uint8_t>(0xFF >> (from & 7));
    const auto tail = static_cast<std::uint8_t>(0xFF << (7 - ((to - 1) & 7)));
    if (first == last) {
        *first |= head & tail;
        return;
    }
    *first |= head;
    std::memset(first + 1, 0xFF, last - first - 1);
    *last |= tail;
}
