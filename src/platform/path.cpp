/*
 * Recodes text between UTF-16 and UTF-8 and forms native paths. Both directions share one loop
 * that decodes a character and encodes it anew. A path loses its drive letter before that step and
 * its backslashes after it.
 */
#include "platform/path.h"

#include "platform/utf.h"

namespace {

template <class To, class From>
std::basic_string<To> recode(std::basic_string_view<From> text) {
    std::basic_string<To> out;
    out.reserve(text.size());
    // Only the decoder moves `at`, so it must take at least one unit a turn or the loop would not
    // end.
    for (const From *at = text.data(), *const end = at + text.size(); at != end;)
        platformEncodeCharacter<To>(platformDecodeCharacter(at, end),
                                    [&](To unit) { out += unit; });
    return out;
}

}  // namespace

std::string platformNativePath(std::u16string_view path) {
    const bool hasDrive = path.size() >= 2 && path[1] == u':' &&
                          ((path[0] | 0x20) >= u'a' && (path[0] | 0x20) <= u'z');
    if (hasDrive)
        path.remove_prefix(2);
    // The system's calls end a name at a NUL, so "a\0b" would open the file "a".
    if (path.find(u'\0') != std::u16string_view::npos)
        return {};
    std::string native = platformNarrow(path);
    // Single bytes suffice: in UTF-8 the units of longer characters are all 0x80 or above, never a
    // backslash.
    for (char& unit : native) {
        if (unit == '\\')
            unit = '/';
    }
    return native;
}

std::u16string platformWide(std::string_view text) {
    return recode<char16_t>(text);
}

std::string platformNarrow(std::u16string_view text) {
    return recode<char>(text);
}
