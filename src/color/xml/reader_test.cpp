/*
 * Feeds short texts to the reader and checks the status it returns or the tree it builds. A tree
 * is mostly compared through the writer's output, so a mismatch may come from either side. The
 * number conversions are checked on their own, without a document.
 */
#include "color/xml/test_text.h"

namespace {

std::string written(const CmmXmlElement& node) {
    CmmMemStream stream(1000);
    REQUIRE(CmmXmlElementWrite(node, stream) == CMM_OK);
    return {stream.bytes().begin(), stream.bytes().begin() + ptrdiff_t(stream.tell())};
}

CmmStatus statusOf(const std::string& text) {
    CmmXmlElement document;
    return CmmXmlParse(document, bytesOf(text));
}

}  // namespace

TEST_CASE("XML is read leniently, and written a tag a line") {
    const struct {
        std::string text, tree;
    } kCases[] = {
        {"junk<?xml version='1.0'?>\n<a:b x = \"1 &lt;'\" y='\"'/>",
         "<?xml version=\"1.0\"?>\n<a:b x=\"1 &lt;'\" y=\"\"\"/>\n"},
        {"<a> <b/> </a>", "<a>\n<b/>\n</a>\n"},
        {"<a > one </a ><b></b>", "<a> one </a>\n<b/>\n"},
        {"<a>one<b/>two</a>", "<a>\none<b/>\n</a>\n"},
        {"<a><b> </b>two</a>", "<a>\n<b/>\ntwo</a>\n"},
        {"<a><b>one</b>two</a>", "<a>\n<b>one</b>\n</a>\n"},
        {"<!--a-b <c>--><![CDATA[a]b]]]><c/>", "<!--a-b <c>-->\n<![CDATA[a]b]]]>\n<c/>\n"},
        {"<a x y=z />", "<a x y z/>\n"},
        {"<!DOCTYPE a 'x>' [<!ENTITY e '<b>'><!-- ' --><c>]><!E \"><d>\"><![IGNORE[<e>]]><a/>",
         "<a/>\n"},
        {"<?p x='1'><? <b><!-x<c>-><a/>", "<?p x=\"1\"?>\n<a/>\n"},
        {"<a><b x='1", "<a>\n<b x=\"1\"/>\n</a>\n"},
        {"<a></b><c/></d><e/>", "<a/>\n<c/>\n"},
        {"no markup", ""},
    };
    // Each tree is expected from plain bytes, then from 16-bit units in both orders, each behind
    // its byte-order mark.
    for (const auto& c : kCases) {
        CAPTURE(c.text);
        CHECK(written(parsed(c.text)) == c.tree);
        // For an empty tree, highFirst below would still hold one zero byte and match nothing.
        if (c.tree.empty())
            continue;
        // A zero in front and the last zero dropped turn 3C 00 61 00 into 00 3C 00 61. The writer
        // puts the high byte first, whichever order was read.
        const std::string highFirst = '\0' + widened(c.tree).substr(0, 2 * c.tree.size() - 1);
        CHECK(written(parsed("\xFF\xFE" + widened(c.text))) == highFirst);
        // The length 3 keeps the zero that a C string would end at. It shifts the units to high
        // byte first and leaves one odd byte at the end.
        CHECK(written(parsed(std::string("\xFE\xFF\0", 3) + widened(c.text))) == highFirst);
    }
    // U+4E3C is no '<'.
    CHECK(parsed(widened("<a>") + "<N" + widened("\t</a>")).children[0].children[0].text == "?\t");
}

TEST_CASE("XML that is malformed, too deep or too large is refused") {
    for (const char* text : {"<\ta/>", "<a><\t", "<a>text<\x80"})
        CHECK(statusOf(text) == CMM_BAD_TEXT);
    CHECK(statusOf(repeated("<a>", CMM_XML_MAX_DEPTH)) == CMM_OK);
    CHECK(statusOf(repeated("<a>", CMM_XML_MAX_DEPTH + 1)) == CMM_BAD_TEXT);
    // Attributes count as nodes as well: 1 << 20 of them and their element exceed the limit.
    CHECK(statusOf("</a><a" + repeated(" b", CMM_XML_MAX_NODES)) == CMM_BAD_TEXT);
}

TEST_CASE("numbers in XML may follow blanks, and are finite") {
    CHECK(CmmXmlFloat(" 83.5") == 83.5f);
    CHECK(CmmXmlFloat("\n+1e2x") == 100.0f);
    // Too small for a float, it becomes a negative zero, which equals 0.
    CHECK(CmmXmlFloat("-1e-60") == 0.0f);
    for (const char* text : {"", " ", "x1", "nan", "-inf", "1e39", "+-1"})
        CHECK(!CmmXmlFloat(text));
    CHECK(CmmXmlInt(" -12.7") == -12);
    // This is 2^32 + 3, which would become 3 if its upper bits were cut off.
    CHECK(CmmXmlInt("4294967299") == INT32_MAX);
    CHECK(!CmmXmlInt("x"));
}
