#include "platform/path.h"

#include <cstdint>

namespace {

constexpr char32_t kReplacement = 0xFFFD;

// One code point from UTF-8, the position moved behind it. A byte that begins no valid sequence
// counts alone.
char32_t decode(std::string_view text, size_t& at) {
    const uint8_t lead = uint8_t(text[at++]);
    if (lead < 0x80)
        return lead;
    const int extra = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : 1;
    if (lead < 0xC2 || lead > 0xF4 || at + extra > text.size())
        return kReplacement;
    char32_t point = lead & (0x3F >> extra);
    for (int i = 0; i < extra; ++i) {
        const uint8_t next = uint8_t(text[at + i]);
        if ((next & 0xC0) != 0x80)
            return kReplacement;
        point = point << 6 | (next & 0x3F);
    }
    constexpr char32_t smallest[] = {0, 0x80, 0x800, 0x10000};
    if (point < smallest[extra] || point > 0x10FFFF || (point >= 0xD800 && point < 0xE000))
        return kReplacement;
    at += extra;
    return point;
}

}  // namespace

std::string platformNativePath(std::u16string_view path) {
    const bool hasDrive = path.size() >= 2 && path[1] == u':' &&
                          ((path[0] | 0x20) >= u'a' && (path[0] | 0x20) <= u'z');
    if (hasDrive)
        path.remove_prefix(2);
    if (path.find(u'\0') != std::u16string_view::npos)
        return {};
    std::string native = platformNarrow(path);
    for (char& unit : native) {
        if (unit == '\\')
            unit = '/';
    }
    return native;
}

std::u16string platformWide(std::string_view text) {
    std::u16string wide;
    wide.reserve(text.size());
    for (size_t at = 0; at < text.size();) {
        const char32_t point = decode(text, at);
        if (point < 0x10000) {
            wide += char16_t(point);
        } else {
            wide += char16_t(0xD7C0 + (point >> 10));
            wide += char16_t(0xDC00 | (point & 0x3FF));
        }
    }
    return wide;
}

std::string platformNarrow(std::u16string_view text) {
    std::string narrow;
    narrow.reserve(text.size());
    for (size_t at = 0; at < text.size(); ++at) {
        char32_t point = text[at];
        if (point >= 0xD800 && point < 0xE000) {
            const bool isPair =
                point < 0xDC00 && at + 1 < text.size() && (text[at + 1] & 0xFC00) == 0xDC00;
            point =
                isPair ? 0x10000 + ((point & 0x3FF) << 10) + (text[++at] & 0x3FF) : kReplacement;
        }
        if (point < 0x80) {
            narrow += char(point);
            continue;
        }
        const int extra = point < 0x800 ? 1 : point < 0x10000 ? 2 : 3;
        constexpr uint8_t leads[] = {0, 0xC0, 0xE0, 0xF0};
        narrow += char(leads[extra] | point >> 6 * extra);
        for (int i = extra - 1; i >= 0; --i)
            narrow += char(0x80 | (point >> 6 * i & 0x3F));
    }
    return narrow;
}
