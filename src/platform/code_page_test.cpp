/*
 * Encodes one typical character per character set, then characters that have to give 0 and a plain
 * letter that keeps its ASCII code.
 */
#include "platform/code_page.h"

#include <doctest/doctest.h>

#include <initializer_list>

TEST_CASE("characters in older character sets") {
    struct Case {
        uint32_t number;
        char16_t character;
        uint32_t code;
    };
    for (const Case& one :
         {Case{932, u'あ', 0x82A0}, Case{936, u'中', 0xD6D0}, Case{949, u'가', 0xB0A1},
          Case{20949, u'가', 0xB0A1}, Case{950, u'中', 0xA4A4}, Case{10000, u'ä', 0x8A}}) {
        platformCodePage page(one.number);
        CAPTURE(one.number);
        CHECK(page.isKnown());
        CHECK(page.encode(one.character) == one.code);
        // The first half of a surrogate pair, cut short. The calls after it show that the
        // converter has forgotten it.
        CHECK(page.encode(0xD800) == 0);
        // A Thai letter, which none of these sets has.
        CHECK(page.encode(u'\u0E01') == 0);
        CHECK(page.encode(u'A') == 'A');
    }
    CHECK_FALSE(platformCodePage(1).isKnown());
}
