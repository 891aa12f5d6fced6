#pragma once

#include <string>

#include "fonts/core/char_record.h"

// For tests: what a bitmap character looks like.

inline bool pixel(const FzenChar& character, int column, int row) {
    return character.data()[row * character.bytesPerRow + (column >> 3)] & 0x80 >> (column & 7);
}

// The ink as text: rows from top to bottom, `width` columns.
inline std::string picture(const FzenChar* character) {
    if (!character)
        return "none";
    std::string text;
    for (int row = 0; row < character->rows; ++row) {
        for (int column = 0; column < character->width; ++column)
            text += pixel(*character, column, row) ? '#' : '.';
        text += '/';
    }
    return text;
}
