#pragma once

#include <cstdint>
#include <string_view>

#include "foundation/file_streams.h"

// Decodes Base64 text (A-Z a-z 0-9 + /, "=" padding) and returns the number of bytes written; `out`
// has room for 3 * (length / 4) bytes. Nothing is reported: a character outside the alphabet, white
// space included, counts as "A"; what follows the last whole group is ignored.
int32_t ImxBase64Decode(const char16_t* text, uint32_t length, uint8_t* out) noexcept;
inline int32_t ImxBase64Decode(std::u16string_view text, uint8_t* out) noexcept {
    return ImxBase64Decode(text.data(), static_cast<uint32_t>(text.size()), out);
}

// The bytes of a text that may be broken into lines: white space counts for nothing. Throws when
// memory is short.
cmnRef<cmnStreamBlock> cmnBase64Stream(std::u16string_view text);
