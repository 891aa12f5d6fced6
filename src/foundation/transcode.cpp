// Both conversions take 16 bytes at a time as long as they are ASCII; the general step handles one
// character. The step is defined for malformed input, too, and always moves on or stops. Documents
// are read more leniently than other text (platform/utf.h): stray bytes are dropped, and a first
// byte takes those behind it unchecked.

#include "foundation/transcode.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/utf.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

namespace {

void storeUnit(uint8_t* out, uint32_t unit) {
    out[0] = static_cast<uint8_t>(unit);
    out[1] = static_cast<uint8_t>(unit >> 8);
}

uint32_t loadUnit(const uint8_t* in) {
    return in[0] | static_cast<uint32_t>(in[1]) << 8;
}

// Widen (narrow) the run of ASCII at `in`, as far as whole blocks of 16 characters fit; the last
// block may end with something else, of which only the ASCII in front counts.
void widenAscii(const uint8_t*& in, const uint8_t* inEnd, uint8_t*& out, const uint8_t* outEnd) {
#if defined(__SSE2__)
    const __m128i zero = _mm_setzero_si128();
    while (inEnd - in >= 16 && outEnd - out >= 32) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_unpacklo_epi8(bytes, zero));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 16), _mm_unpackhi_epi8(bytes, zero));
        const uint32_t others = static_cast<uint32_t>(_mm_movemask_epi8(bytes));
        const int ascii = others ? std::countr_zero(others) : 16;
        in += ascii;
        out += 2 * ascii;
        if (others)
            return;
    }
#else
    while (in < inEnd && outEnd - out >= 2 && *in < 0x80) {
        storeUnit(out, *in++);
        out += 2;
    }
#endif
}

void narrowAscii(const uint8_t*& in, const uint8_t* inEnd, uint8_t*& out, const uint8_t* outEnd) {
#if defined(__SSE2__)
    const __m128i beyond = _mm_set1_epi16(static_cast<short>(0xFF80));
    while (inEnd - in >= 32 && outEnd - out >= 16) {
        const __m128i low = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in));
        const __m128i high = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in + 16));
        const __m128i zero = _mm_setzero_si128();
        const __m128i isAscii = _mm_packs_epi16(_mm_cmpeq_epi16(_mm_and_si128(low, beyond), zero),
                                                _mm_cmpeq_epi16(_mm_and_si128(high, beyond), zero));
        const uint32_t others = ~static_cast<uint32_t>(_mm_movemask_epi8(isAscii)) & 0xFFFF;
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_packus_epi16(low, high));
        const int ascii = others ? std::countr_zero(others) : 16;
        in += 2 * ascii;
        out += ascii;
        if (others)
            return;
    }
#else
    while (inEnd - in >= 2 && out < outEnd && loadUnit(in) < 0x80) {
        *out++ = *in;
        in += 2;
    }
#endif
}

// One character from UTF-8; false when it is cut off or finds no room.
bool widenCharacter(const uint8_t*& in, const uint8_t* inEnd, uint8_t*& out,
                    const uint8_t* outEnd) {
    const uint32_t lead = *in;
    if (lead < 0x80) {
        storeUnit(out, lead);
        in += 1;
        out += 2;
        return true;
    }
    if (lead < 0xC0 || lead >= 0xF8) {
        in += 1;
        return true;
    }
    const int length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
    if (inEnd - in < length || (length == 4 && outEnd - out < 4))
        return false;
    uint32_t character = lead & (0x7F >> length);
    for (int i = 1; i < length; ++i)
        character = character << 6 | (in[i] & 0x3F);
    in += length;
    if (length == 4) {
        character -= 0x10000;
        storeUnit(out, 0xD800 | character >> 10);
        out += 2;
        character = 0xDC00 | (character & 0x3FF);
    }
    storeUnit(out, character);
    out += 2;
    return true;
}

// One character from UTF-16.
bool narrowCharacter(const uint8_t*& in, const uint8_t* inEnd, uint8_t*& out,
                     const uint8_t* outEnd) {
    const bool hasNext = inEnd - in >= 4;
    const char16_t units[] = {static_cast<char16_t>(loadUnit(in)),
                              static_cast<char16_t>(hasNext ? loadUnit(in + 2) : 0)};
    if (!hasNext && platformWholeCharacters(units, 1) == 0)
        return false;
    const char16_t* at = units;
    uint8_t* to = out;
    bool fits = true;
    platformEncodeCharacter<uint8_t>(platformDecodeCharacter(at, units + 2), [&](uint8_t byte) {
        if ((fits = to != outEnd))
            *to++ = byte;
    });
    if (fits) {
        in += 2 * (at - units);
        out = to;
    }
    return fits;
}

}  // namespace

void cmnUtf8ToUtf16(uint32_t* inBytes, const void* in, uint32_t* outBytes, void* out) noexcept {
    const uint8_t* from = static_cast<const uint8_t*>(in);
    const uint8_t* fromEnd = from + *inBytes;
    uint8_t* to = static_cast<uint8_t*>(out);
    const uint8_t* toEnd = to + *outBytes;
    do {
        widenAscii(from, fromEnd, to, toEnd);
    } while (from < fromEnd && toEnd - to >= 2 && widenCharacter(from, fromEnd, to, toEnd));
    *inBytes = static_cast<uint32_t>(from - static_cast<const uint8_t*>(in));
    *outBytes = static_cast<uint32_t>(to - static_cast<uint8_t*>(out));
}

void cmnUtf16ToUtf8(uint32_t* inBytes, const void* in, uint32_t* outBytes, void* out) noexcept {
    const uint8_t* from = static_cast<const uint8_t*>(in);
    const uint8_t* fromEnd = from + *inBytes;
    uint8_t* to = static_cast<uint8_t*>(out);
    const uint8_t* toEnd = to + *outBytes;
    do {
        narrowAscii(from, fromEnd, to, toEnd);
    } while (fromEnd - from >= 2 && to < toEnd && narrowCharacter(from, fromEnd, to, toEnd));
    *inBytes = static_cast<uint32_t>(from - static_cast<const uint8_t*>(in));
    *outBytes = static_cast<uint32_t>(to - static_cast<uint8_t*>(out));
}

bool cmnEncodingDetect(cmnStream* stream, uint32_t* encoding) {
    uint8_t b[3] = {};
    uint32_t got = 0;
    *encoding = cmnEncodingUtf8;
    if (!stream->peek(b, sizeof b, &got) || !got)
        return false;
    if (got < 2)
        return true;
    if (b[0] == 0xEF && b[1] == 0xBB) {
        if (b[2] == 0xBF)
            *encoding = cmnEncodingUtf8Marked;
    } else if (b[0] && ((b[0] == 0xFF && b[1] == 0xFE) || (!b[1] && b[2]))) {
        *encoding = cmnEncodingUtf16;
    }
    return true;
}

bool cmnTranscode::skipMark(std::string_view mark) {
    if (!allows(cmnRead) || !turnTo(Use::Reading))
        return false;
    if (buffer_.fill < mark.size() && !fillBuffer())
        return false;
    if (buffer_.fill >= mark.size() && !std::memcmp(buffer_.cursor, mark.data(), mark.size()))
        skip(static_cast<uint32_t>(mark.size()));
    return true;
}

bool cmnTranscodeUTF8::skipBom() {
    return skipMark("\xEF\xBB\xBF");
}
bool cmnTranscodeUTF16::skipBom() {
    return skipMark("\xFF\xFE");
}

int64_t cmnTranscodeUTF8::seek(int64_t offset, uint32_t origin) {
    const int64_t reached = cmnTranscode::seek(offset, origin);
    if (reached >= 0)
        pending_ = 0;
    return reached;
}

bool cmnTranscodeUTF8::peek(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    if (!allows(cmnRead) || !turnTo(Use::Reading))
        return false;
    if (buffer_.fill <= n / 2 && !fillBuffer())
        return false;
    uint8_t* out = static_cast<uint8_t*>(buffer);
    if (pending_ && n >= 2) {
        storeUnit(out, pending_);
        *got = 2;
    }
    uint32_t consumed = buffer_.fill;
    uint32_t produced = n - *got;
    cmnUtf8ToUtf16(&consumed, buffer_.cursor, &produced, out + *got);
    *got += produced;
    return true;
}

// Converts from the buffer, consuming what it takes; returns the bytes produced.
uint32_t cmnTranscodeUTF8::convert(uint8_t* out, uint32_t room) {
    uint32_t consumed = buffer_.fill;
    uint32_t produced = room;
    cmnUtf8ToUtf16(&consumed, buffer_.cursor, &produced, out);
    skip(consumed);
    if (produced || room < 2 || room >= 4 || !buffer_.fill)
        return produced;
    // A character that needs two units at the end of the room: the second one waits.
    uint8_t pair[4];
    consumed = buffer_.fill;
    produced = sizeof pair;
    cmnUtf8ToUtf16(&consumed, buffer_.cursor, &produced, pair);
    if (produced < sizeof pair)
        return 0;
    skip(consumed);
    std::memcpy(out, pair, 2);
    pending_ = static_cast<char16_t>(loadUnit(pair + 2));
    return 2;
}

bool cmnTranscodeUTF8::read(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    if (!allows(cmnRead) || !turnTo(Use::Reading))
        return false;
    uint8_t* out = static_cast<uint8_t*>(buffer);
    if (pending_ && n >= 2) {
        storeUnit(out, pending_);
        pending_ = 0;
        *got = 2;
    }
    while (n - *got >= 2) {
        const uint32_t produced = convert(out + *got, n - *got);
        *got += produced;
        if (produced)
            continue;
        // Nothing left but, at most, the beginning of a character.
        const uint32_t before = buffer_.fill;
        if (!fillBuffer())
            return false;
        if (buffer_.fill == before)
            break;
    }
    return true;
}

bool cmnTranscodeUTF8::write(const void* buffer, uint32_t n, uint32_t* put) {
    *put = 0;
    if (!allows(cmnWrite) || !turnTo(Use::Writing))
        return false;
    const uint8_t* in = static_cast<const uint8_t*>(buffer);
    while (n - *put >= 2) {
        uint32_t consumed = n - *put;
        uint32_t produced = freeSpace();
        cmnUtf16ToUtf8(&consumed, in + *put, &produced, buffer_.cursor + buffer_.fill);
        buffer_.fill += produced;
        position_ += produced;
        *put += consumed;
        if (n - *put < 2)
            break;
        // What is left either finds no room or is the first half of a character.
        const uint32_t unit = loadUnit(in + *put);
        if (n - *put < 4 && unit >= 0xD800 && unit < 0xDC00)
            break;
        if (!flushBuffer())
            return false;
    }
    return true;
}
