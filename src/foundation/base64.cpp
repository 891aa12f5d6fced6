/*
 * Turns Base64 text into bytes. Four letters of six bits each form one 24-bit number, from which
 * up to three bytes are cut, highest first. The stream function copies the text without its white
 * space into a fixed buffer and runs the same decoder over it round by round.
 */
#include "foundation/base64.h"

#include <cstddef>

#include "foundation/failure.h"
#include "foundation/file_streams.h"

namespace {

uint32_t valueOf(char16_t c) {
    c &= 0x7F;
    if (c >= 'A' && c <= 'Z')
        return c - 'A';
    if (c >= 'a' && c <= 'z')
        return c - 'a' + 26;
    if (c >= '0' && c <= '9')
        return c - '0' + 52;
    return c == '+' ? 62 : c == '/' ? 63 : 0;
}

uint32_t bitsOf(const char16_t* group) {
    return valueOf(group[0]) << 18 | valueOf(group[1]) << 12 | valueOf(group[2]) << 6 |
           valueOf(group[3]);
}

}  // namespace

int32_t ImxBase64Decode(const char16_t* text, uint32_t length, uint8_t* out) noexcept {
    uint8_t* const start = out;
    const uint32_t groups = length / 4;
    for (uint32_t i = 0; i < groups; ++i) {
        const bool padded = i + 1 == groups && text[length - 1] == '=';
        const char16_t* group = text + 4 * size_t{i};
        const uint32_t bits = bitsOf(group);
        // "TQ==" gives the bits 0x4D0000 and one byte, 0x4D; a single "=" leaves two bytes.
        const int bytes = !padded ? 3 : text[length - 2] == '=' ? 1 : 2;
        for (int b = 0; b < bytes; ++b)
            *out++ = static_cast<uint8_t>(bits >> (16 - 8 * b));
    }
    return static_cast<int32_t>(out - start);
}

cmnRef<cmnStreamBlock> cmnBase64Stream(std::u16string_view text) {
    constexpr uint32_t groups = 1024;  // decoded at a time
    char16_t letters[4 * groups];
    uint8_t bytes[3 * groups];
    const auto stream = cmnMake<cmnStreamMemGrow>();
    for (size_t at = 0; at < text.size();) {
        uint32_t count = 0;
        for (; count < std::size(letters) && at < text.size(); ++at)
            if (!cmnIsSpace(text[at]))
                letters[count++] = text[at];
        // A full buffer is 1024 whole groups, so no group is split between rounds. Only the last
        // round can have one to three letters over, and they are dropped.
        stream->writeAll(bytes, ImxBase64Decode(letters, count / 4 * 4, bytes));
    }
    stream->seek(0, cmnFromBegin);
    return stream;
}
