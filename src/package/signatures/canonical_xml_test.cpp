/*
 * Compares canonical XML with what xmllint writes for the same documents, in the inclusive and the
 * exclusive form, and checks which event refuses a document that is not well-formed. Both tests go
 * through canonical(), which answers a refusal with a prefix and the logged events, so that one
 * string serves for either outcome. The comparison needs xmllint on the machine.
 */
#include "package/signatures/canonical_xml.h"

#include <doctest/doctest.h>

#include "package/test_archives.h"

namespace {

// The canonical form, or the events of a refusal.
std::string canonical(const std::string& document, dsCanonicalForm form) {
    TestLog log;
    // One table for reader and transform, which compares namespaces by pointer before it compares
    // their URIs.
    xmlNamespaceTbl table;
    const auto output = cmnMake<cmnStreamMemGrow>();
    dsTransformC14n transform(*output, table, form);
    xmlReader reader(u"/p", cmnMake<cmnStreamMem>(std::string_view(document)).get(), table,
                     xmlExact);
    return reader.parse(transform) == xmlParseDone ? std::string(output->text())
                                                   : "refused: " + log.text();
}

std::string repeated(const std::string& text, int times) {
    std::string all;
    while (times--)
        all += text;
    return all;
}

}  // namespace

TEST_CASE("canonical XML is that of xmllint") {
    using namespace std::string_literals;
    // The third document is UTF-16 with a surrogate pair and has zero bytes inside; without the s
    // suffix the string would end at the first of them.
    const std::string documents[] = {
        // Around the root.
        "<?xml version='1.0' encoding='utf-8'?>\r\n<?one   a  b ?>\n<!-- c -->\n<r  "
        "/>\n<!--d--><?two?> \n",
        "\xEF\xBB\xBF<r>a<!-- <&> -->b<?pi x='1'?>\r\n c\r<e ></e ></r>",
        "\xFF\xFE<\0r\0>\0\xE9\0\x3D\xD8\x00\xDE<\0/\0r\0>\0"s,
        // Characters.
        "<r a='\"&apos;&lt;>&amp;' b=' x\ty\r\nz ' "
        "c='&#9;&#10;&#13;&#x20;'>\"'&lt;>&amp;\t&#13;&#x1F600;\xC3\xA9</r>",
        "<r>a<![CDATA[<b c='&amp;'>\r\n]] ]>]]]><![CDATA[]]><![CDATA[" + repeated("]]x", 9000) +
            "]]></r>",
        // Attributes go by the URI of their namespace, declarations by prefix.
        "<r xmlns:z='http://a' xmlns:a='http://z' a:b='1' z:c='2' z:a='3' y='4' B='5' "
        "xml:lang='en' "
        "xmlns='http://x'/>",
        // Declarations that change nothing, and those that do.
        "<r xmlns=''><a xmlns='u:1' xmlns:p='u:1'><p:b xmlns='u:1' xmlns:p='u:1' xmlns:q='u:1'>"
        "<c xmlns=''><d xmlns=''/><q:e xmlns:q='u:2' p:x='1' q:x='2'/><q:f/></c></p:b></a></r>",
        "<p:r xmlns:p='u:1' xmlns:unused='u:3' xmlns='u:2' "
        "xmlns:xml='http://www.w3.org/XML/1998/namespace'><a xml:space='preserve'/><a/></p:r>",
        // Longer than any buffer.
        "<r>" + repeated("<a  b='&#9;\t'>text\r\n</a>", 3000) + "</r>" + repeated(" ", 20000) +
            "<!---->",
    };
    TestFolder folder;
    for (const std::string& document : documents) {
        CAPTURE(document.substr(0, 200));
        folder.write("in.xml", document);
        // REQUIRE, not CHECK: a missing or failing xmllint must end the test rather than leave
        // incomplete files to compare with.
        REQUIRE(
            folder.run("xmllint --c14n in.xml > plain && xmllint --exc-c14n in.xml > exclusive"));
        CHECK(canonical(document, {.withComments = true}) == folder.read("plain"));
        CHECK(canonical(document, {.withComments = true, .exclusive = true}) ==
              folder.read("exclusive"));
    }
    // The files above keep their comments, so the form without them is checked by hand. Both outer
    // comments vanish together with their line feeds, while the instruction before the root keeps
    // its own.
    CHECK(canonical("<!--a--><?p?><r>b<!--c--></r><!--d-->", {}) == "<?p?>\n<r>b</r>");
}

TEST_CASE("what is not well-formed has no canonical form") {
    // In the second case both prefixes stand for the same URI, yet the end tag must repeat the
    // prefix of the start tag.
    const std::pair<const char*, const char*> cases[] = {
        {"<a><b></a></b>", "Expecting close for b element but encountered a"},
        {"<p:a xmlns:p='u' xmlns:q='u'></q:a>", "Expecting close for p:a"},
        {"<a>&unknown;</a>", "Unrecognized entity reference"},
        {"text<a/>", "Text outside the root"},
        {"<a/>text", "Text outside the root"},
        {"<a><![CDATA[b]]</a>", "Unexpected EOF"},
        {"<a><![INCLUDE[b]]></a>", "Malformed CDATA section"},
        {"<![CDATA[b]]><a/>", "Comment parse error"},
        {"<a/><a/>", "Element behind the root"},
        {"<a/><!-- ", "Unexpected EOF"},
        {"<a/><", "Unexpected EOF"},
        {"<a> ", "Unexpected EOF"},
    };
    for (const auto& [document, event] : cases) {
        CAPTURE(document);
        CHECK(canonical(document, {}).find(event) != std::string::npos);
    }
}
