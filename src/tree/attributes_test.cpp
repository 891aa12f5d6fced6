/*
 * Checks the number scanner, the box parser and the matching of attributes against a table of
 * rows. The scanner is called on its own, while the other two run on the walker of a
 * xamlTestParse, whose recorded events are compared as text. Tables of cases pair an input with
 * its expected result, so a new case is usually one more line.
 */
#include "tree/attributes.h"

#include <doctest/doctest.h>

#include <cmath>

#include "tree/test_parsing.h"

TEST_CASE("numbers begin a text and end where they end") {
    struct {
        const char16_t* text;
        bool good;
        // Compared only when `good` is true. 1e39 is refused because it exceeds the range of a
        // float, while 1e-2000000000 shrinks to 0 and still takes its 13 units.
        float value;
        // Tells where the scan must stop: "5." takes 1 unit and leaves the point, "0x10" takes
        // only the first 0.
        size_t used;
    } const cases[] = {
        {u"1.5", true, 1.5f, 3},
        {u"-.25x", true, -0.25f, 4},
        {u"5.", true, 5.0f, 1},
        {u"0.0", true, 0.0f, 3},
        {u"1e3", true, 1000.0f, 3},
        {u"1e-2000000000", true, 0.0f, 13},
        {u"1e39", false, 0, 0},
        {u"12345678901", true, 12345678901.0f, 11},
        {u"", false, 0, 0},
        {u"inf", false, 0, 0},
        {u"0x10", true, 0.0f, 1},
        {u"+3", true, 3.0f, 2},
        {u"0.1234567899", true, 0.123456789f, 12},
    };
    for (const auto& c : cases) {
        CAPTURE(cmnStringA(c.text).c_str());
        float value = -1;
        size_t used = 0;
        CHECK(xamlParseFloat(c.text, value, used) == c.good);
        if (c.good) {
            CHECK(value == c.value);
            CHECK(used == c.used);
        }
    }
}

TEST_CASE("boxes are exact where decimals are") {
    xamlTestParse test;
    cmnRect box;
    const auto parse = [&](const char16_t* text) {
        xamlAttribute_t::ParseBox(test.walker, text, box);
        return box;
    };
    CHECK(parse(u"0,0,10.1,20.2") == cmnRect{0, 0, 10.1f, 20.2f});
    // The text gives width and height but the rectangle holds edges, so 0.1 and 0.2 make a right
    // edge of 0.3.
    CHECK(parse(u" 0.1 , 0,0.2, 1") == cmnRect{0.1f, 0, 0.3f, 1});
    CHECK(parse(u"1.5e3,0.0,1,1") == cmnRect{1500, 0, 1501, 1});
    CHECK(parse(u"1e-73,0,1,1") == cmnRect{0, 0, 1, 1});
    CHECK(parse(u"0.000000001,0,4000000000.12345678e8,1") == cmnRect{1e-9f, 0, 4e17f, 1});
    CHECK_THROWS_AS(parse(u"0,0,-1,1"), cmnException);
    CHECK_THROWS_AS(parse(u"0,0,1"), cmnException);
    // The accepted boxes record nothing, so the two refusals are events 0 and 1.
    CHECK(test.event(0) == "/page[1]: box width or height negative; val: 0,0,-1,1");
    CHECK(test.event(1) == "/page[1]: Invalid rectangle format; val: 0,0,1");
}

namespace {
struct Record {
    float size = 0;
    bool flag = false;
};
constexpr xmlAttributeRow rows[] = {
    xamlRow<&Record::size, xamlAttribute_t::ParseGEZero>(u"Size", xmlNsNone, xmlRequired),
    xamlRow<&Record::flag, xamlAttribute_t::ParseBoolean>(u"Flag"),
    xmlRow(u"Note", xmlNsNone, xmlIgnored),
};
// Keeps a pointer to `rows`, which therefore needs static storage. Size is row 0 and required, so
// the required mask is 1.
constexpr xamlAttributes_t schema(rows);
}  // namespace

TEST_CASE("attributes are matched against the element's schema") {
    struct {
        std::initializer_list<std::pair<const char16_t*, const char16_t*>> given;
        const char* event;  // of the schema, the last one recorded
    } const cases[] = {
        {{{u"Size", u" 2 "}, {u"Note", u"a"}, {u"Note", u"b"}, {u"Flag", u"true"}}, ""},
        {{{u"Flag", u"true"}}, "/page[1]: Required attribute missing; atr: Size"},
        {{{u"Size", u"1"}, {u"Size", u"1"}}, "/page[1]: Duplicate attribute; nm: Size"},
        {{{u"Width", u"1"}}, "/page[1]: Unexpected attribute; nm: Width"},
        {{{u"Size", u"-1"}}, "/page[1]: Attribute parse failed; nm: Size"},
        {{{u"Flag", u"true "}}, "/page[1]: Attribute parse failed; nm: Flag"},
    };
    for (const auto& c : cases) {
        // A new log for each case keeps earlier events out of the comparison.
        xamlTestParse test;
        xmlAttributes attributes;
        for (const auto& [name, value] : c.given)
            attributes.add(name, nullptr, value);
        Record record;
        const bool good = schema.parse(test.walker, attributes, &record);
        CHECK(good == (*c.event == 0));
        CHECK(test.event(test.log.count() - 1) == c.event);
        if (good)
            CHECK((record.size == 2 && record.flag));
    }
}
