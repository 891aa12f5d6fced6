/*
 * Checks the writer's output in two ways: against exact bytes, and by reading it back with the
 * project's own reader and with xmllint. Rewriter joins reader and writer by passing each callback
 * on, and FullStream makes the target refuse data. Tests that look at the target's text close the
 * writer first, since only then has everything arrived.
 */
#include "foundation/xml_writer.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "foundation/test_xml.h"

namespace {

// Writes down what it is fed with.
struct Rewriter : xmlConsumer {
    xmlWriter& writer;

    explicit Rewriter(xmlWriter& target) : writer(target) {}
    // The namespace pointers can be passed on as they are because reader and writer share one
    // table. The declarations go along so that a namespace used only further down is still
    // declared here. The writer's true becomes 1, with which the parse goes on.
    uint32_t beginElement(const xmlName_t& name, xmlDeclarations declarations,
                          const xmlAttributes& attributes, void*) override {
        return writer.beginElement(name.text, name.ns, &attributes, declarations);
    }
    uint32_t elementData(std::u16string_view text, void*) override {
        return writer.elementData(text);
    }
    uint32_t endElement(const xmlName_t& name, void*) override {
        return writer.endElement(name.text, name.ns);
    }
};

// Refuses everything beyond its first bytes.
class FullStream : public cmnStreamMemGrow {
  public:
    explicit FullStream(uint32_t room) : room_(room) {}
    // Takes a write whole or not at all. With a room of 0 even the first byte is refused.
    bool write(const void* buffer, uint32_t n, uint32_t* put) override {
        if (size() + n <= room_)
            return cmnStreamMemGrow::write(buffer, n, put);
        *put = 0;
        return fail(cmnErrorIo);
    }

  private:
    uint32_t room_;
};

}  // namespace

TEST_CASE("Written documents, plain and formatted") {
    xmlNamespaceTbl table;
    const xmlNamespace* const xps = table.byId(xmlNsXps);
    const xmlNamespace* const other = table.add(u"urn:a&b\"c");
    // Both runs share the table, so the added namespace gets the prefix ns0000 in each. The byte
    // order mark is asked for only in the plain run, which covers the document with and without
    // it.
    const auto write = [&](bool formatted) {
        const cmnRef<cmnStreamMemGrow> target = cmnMake<cmnStreamMemGrow>();
        xmlWriter writer(target.get(), table, formatted, !formatted);
        writer.setDefaultNamespace(xps);
        xmlAttributes attributes;
        attributes.add(u"v", nullptr, u"<&\">'\u20AC");
        attributes.add(u"w", other, u"1");
        // Unlike &&, the &= below still makes each call after one has failed.
        bool good = writer.declaration();
        good &= writer.beginElement(u"Root", xps);
        good &= writer.beginElement(u"E", xps, &attributes);
        good &= writer.endElement(u"E", xps);
        // The declaration made for E ended with E, so this sibling has to declare the namespace
        // again.
        good &= writer.beginElement(u"T", other);
        good &= writer.elementData(u"a<b");
        good &= writer.endElement(u"T", other);
        good &= writer.comment(u"c");
        good &= writer.endElement(u"Root", xps);
        CHECK(good);
        CHECK(writer.close());
        return std::string(target->text());
    };
    CHECK(write(false) ==
          "\xEF\xBB\xBF<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
          "<Root xmlns=\"http://schemas.microsoft.com/xps/2005/06\">"
          "<E xmlns:ns0000=\"urn:a&amp;b&quot;c\" v=\"&lt;&amp;&quot;&gt;&apos;\u20AC\" "
          "ns0000:w=\"1\" />"
          "<ns0000:T xmlns:ns0000=\"urn:a&amp;b&quot;c\">a&lt;b</ns0000:T>"
          "<!-- c -->\n</Root>");
    // The element T stays on one line even here, since line feeds or tabs inside it would change
    // its text.
    CHECK(write(true) ==
          "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
          "<Root xmlns=\"http://schemas.microsoft.com/xps/2005/06\">\n"
          "\t<E xmlns:ns0000=\"urn:a&amp;b&quot;c\" v=\"&lt;&amp;&quot;&gt;&apos;\u20AC\" "
          "ns0000:w=\"1\" />\n"
          "\t<ns0000:T xmlns:ns0000=\"urn:a&amp;b&quot;c\">a&lt;b</ns0000:T>\n"
          "\t<!-- c -->\n</Root>\n");
}

TEST_CASE("Half a character does not keep a document from being written") {
    xmlNamespaceTbl table;
    const cmnRef<cmnStreamMemGrow> target = cmnMake<cmnStreamMemGrow>();
    xmlWriter writer(target.get(), table);
    bool good = writer.beginElement(u"a", nullptr);
    // Two units: "x" and the first half of a surrogate pair. The writer puts U+FFFD in place of
    // the half, which is EF BF BD in UTF-8, and the end tag still follows.
    good &= writer.elementData({u"x\xD83D", 2});
    good &= writer.endElement(u"a", nullptr);
    CHECK((good && writer.close()));
    CHECK(target->text() == "<a>x\xEF\xBF\xBD</a>");
}

TEST_CASE("Two namespaces that share a prefix get two") {
    xmlNamespaceTbl table;
    const cmnRef<cmnStreamMemGrow> target = cmnMake<cmnStreamMemGrow>();
    xmlWriter writer(target.get(), table);
    const xmlNamespace* const ticket = table.byId(xmlNsPrivateTicket);
    const xmlNamespace* const xps = table.byId(xmlNsPrivateXps);
    // The elements are nested because the first prefix must still be in scope when the second
    // namespace asks for the same one.
    writer.beginElement(u"a", ticket);
    writer.beginElement(u"b", xps);
    writer.endElement(u"b", xps);
    writer.endElement(u"a", ticket);
    REQUIRE(writer.close());
    CHECK(xmlParseText(target->text()).text ==
          "<a{" XML_PRIVATE_HOST "/ptpc/2006/1}><b{" XML_PRIVATE_HOST
          "/xps/2006/1}></b{" XML_PRIVATE_HOST "/xps/2006/1}></a{" XML_PRIVATE_HOST
          "/ptpc/2006/1}>");
    CHECK(target->text().find("xmlns:ns0012=") != std::string::npos);
}

TEST_CASE("What was read and written back says the same, to other readers too") {
    // The documents take back a default namespace, bind one prefix anew further down, give one
    // namespace two prefixes, and use namespaces from the public XPS schemas.
    const std::string documents[] = {
        "<a xmlns='x?b&amp;c' x='1'><b xmlns='' y='&amp;&lt;'>t &gt; &#x1F600;</b></a>",
        "<p:a xmlns:p='u' xmlns:q='u' q:x='1'><p:b xmlns:p='w'><q:c p:y='2'/></p:b><q:d/></p:a>",
        "<a xmlns='http://schemas.microsoft.com/xps/2005/06' "
        "xmlns:x='http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key'>"
        "<b x:Key='k'/> <c>\xE2\x82\xAC</c></a>",
    };
    for (const std::string& document : documents) {
        CAPTURE(document);
        for (const bool formatted : {false, true}) {
            xmlNamespaceTbl table;
            const cmnRef<cmnStream> source = cmnMake<cmnStreamMem>(document);
            const cmnRef<cmnStreamMemGrow> target = cmnMake<cmnStreamMemGrow>();
            xmlReader reader(u"doc", source.get(), table);
            xmlWriter writer(target.get(), table, formatted);
            Rewriter rewriter(writer);
            REQUIRE(reader.parse(rewriter) == xmlParseDone);
            REQUIRE(writer.close());
            // Formatted output is left out here: its tabs and line feeds come back as additional
            // text.
            if (!formatted) {
                CHECK(xmlParseText(target->text()).text == xmlParseText(document).text);
            }

            const std::filesystem::path file =
                std::filesystem::temp_directory_path() /
                ("xml_writer_test_" + std::to_string(reinterpret_cast<uintptr_t>(&table)) + ".xml");
            // The stream is a temporary, so the file is written and closed at the end of this
            // statement, before xmllint opens it.
            std::ofstream(file, std::ios::binary) << target->text();
            // Demands silence and not just a good exit code, so that warnings fail the check as
            // well.
            const std::string silent = "test -z \"$(xmllint --noout " + file.string() + " 2>&1)\"";
            CHECK(std::system(silent.c_str()) == 0);
            // Reached after a failed CHECK too, so no file stays behind.
            std::filesystem::remove(file);
        }
    }
}

TEST_CASE("A full target fails the writer at the latest when it closes") {
    // The document has 6007 bytes: 3 for the start tag, 6000 of text and 4 for the end tag. A room
    // of 0 takes nothing and one of 5000 only a part. Buffering may delay the refusal, so the
    // answers of all calls are joined, and close is the last that can report it.
    for (const uint32_t room : {0u, 5000u}) {
        xmlNamespaceTbl table;
        const cmnRef<FullStream> target = cmnMake<FullStream>(room);
        xmlWriter writer(target.get(), table);
        bool good = writer.beginElement(u"a", nullptr);
        good &= writer.elementData(std::u16string(6000, u'x'));
        good &= writer.endElement(u"a", nullptr);
        good &= writer.close();
        CHECK_FALSE(good);
    }
}
