#pragma once

#include <cstddef>
#include <cstdint>

// Single characters of UTF-8 and UTF-16 text, read and written strictly: each unit that begins no
// valid character (stray, cut off and overlong bytes, lone surrogates) reads as one U+FFFD.

inline char32_t platformDecodeCharacter(const char*& at, const char* end) noexcept {
    const uint8_t lead = static_cast<uint8_t>(*at++);
    if (lead < 0x80)
        return lead;
    const int more = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : 1;
    if (lead < 0xC2 || lead > 0xF4 || end - at < more)
        return 0xFFFD;
    char32_t character = lead & (0x3F >> more);
    for (int i = 0; i < more; ++i) {
        if ((at[i] & 0xC0) != 0x80)
            return 0xFFFD;
        character = character << 6 | (at[i] & 0x3F);
    }
    constexpr char32_t lowest[] = {0, 0x80, 0x800, 0x10000};
    const bool surrogate = character >= 0xD800 && character < 0xE000;
    if (character < lowest[more] || character > 0x10FFFF || surrogate)
        return 0xFFFD;
    at += more;
    return character;
}

inline char32_t platformDecodeCharacter(const char16_t*& at, const char16_t* end) noexcept {
    const char32_t unit = *at++;
    if (unit < 0xD800 || unit >= 0xE000)
        return unit;
    if (unit >= 0xDC00 || at == end || *at < 0xDC00 || *at >= 0xE000)
        return 0xFFFD;
    return 0x10000 + ((unit & 0x3FF) << 10 | (*at++ & 0x3FF));
}

// Calls put(Unit) for each unit of the character.
template <class Unit, class Put>
void platformEncodeCharacter(char32_t character, Put&& put) {
    if constexpr (sizeof(Unit) == 2) {
        if (character < 0x10000)
            return put(static_cast<Unit>(character));
        put(static_cast<Unit>(0xD7C0 + (character >> 10)));
        put(static_cast<Unit>(0xDC00 | (character & 0x3FF)));
    } else {
        if (character < 0x80)
            return put(static_cast<Unit>(character));
        const int more = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
        constexpr int marks[] = {0, 0xC0, 0xE0, 0xF0};
        put(static_cast<Unit>(marks[more] | character >> (6 * more)));
        for (int i = more - 1; i >= 0; --i)
            put(static_cast<Unit>(0x80 | (character >> (6 * i) & 0x3F)));
    }
}

// The largest length up to `length` that does not cut a character in two.
inline size_t platformWholeCharacters(const char* text, size_t length) noexcept {
    for (size_t back = 1; back <= 4 && back <= length; ++back) {
        const uint8_t byte = static_cast<uint8_t>(text[length - back]);
        if (byte < 0x80)
            return length;
        if (byte < 0xC0)
            continue;
        const size_t needed = byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : 2;
        return needed > back ? length - back : length;
    }
    return length;
}
inline size_t platformWholeCharacters(const char16_t* text, size_t length) noexcept {
    return length && text[length - 1] >= 0xD800 && text[length - 1] < 0xDC00 ? length - 1 : length;
}
