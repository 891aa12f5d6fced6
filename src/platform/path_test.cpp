/*
 * Checks path and text conversion against literal bytes, so that an error made alike in both
 * directions cannot hide in a round trip.
 */
#include "platform/path.h"

#include <doctest/doctest.h>

TEST_CASE("Paths of both systems name files") {
    CHECK(platformNativePath(u"C:\\Temp\\job 1.bmp") == "/Temp/job 1.bmp");
    CHECK(platformNativePath(u"/home/käthe/a.xps") == "/home/k\xC3\xA4the/a.xps");
    CHECK(platformNativePath(u"plain.dll") == "plain.dll");
    // The explicit length keeps the NUL inside the view; from the bare literal it would end after
    // the a.
    CHECK(platformNativePath(std::u16string_view(u"a\0b", 3)).empty());
}

TEST_CASE("Text keeps its characters between UTF-8 and UTF-16") {
    // Characters of one, two, three and four UTF-8 bytes, then ASCII again; the fourth is a
    // surrogate pair in UTF-16.
    const std::u16string wide = u"a\u00E4\u20AC\U0001F5A8z";
    CHECK(platformNarrow(wide) == "a\xC3\xA4\xE2\x82\xAC\xF0\x9F\x96\xA8z");
    CHECK((platformWide(platformNarrow(wide)) == wide));
}

TEST_CASE("What is no text becomes the replacement character") {
    // In these cases each bad byte gives its own U+FFFD, and decoding goes on right behind it, as
    // the x after FF shows.
    const struct {
        std::string_view bytes;
        std::u16string_view text;
    } cases[] = {
        {"\xC3", u"\uFFFD"},                                // cut off
        {"\xC0\xAF", u"\uFFFD\uFFFD"},                      // a slash in two bytes
        {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD"},            // a surrogate
        {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"},  // above the last code point
        {"\xFFx", u"\uFFFDx"},
    };
    for (const auto& c : cases)
        CHECK((platformWide(c.bytes) == c.text));
    CHECK(platformNarrow(std::u16string_view(u"\xD800x", 2)) == "\xEF\xBF\xBDx");
}
