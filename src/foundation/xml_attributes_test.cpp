/*
 * Sends small documents through a real xmlReader and checks what a schema makes of their
 * attributes: the converted record, the mask of rows and the text of the event. The reader calls
 * Checker::beginElement, and the schema has to run there, because the list borrows its texts
 * during the callback. Checker keeps the outcome for the test to compare after parse has returned.
 * A second test checks which texts a copied list owns.
 */
#include "foundation/xml_attributes.h"

#include "foundation/parse.h"
#include "foundation/test_xml.h"

namespace {

struct Relation {
    std::string type;
    std::string target;
    int32_t id = 0;
};

void convertText(const xmlReader&, std::u16string_view value, std::string& out, void*) {
    out = platformNarrow(value);
}
void convertNumber(const xmlReader&, std::u16string_view value, int32_t& out, void*) {
    // This exception has no event of its own; the schema adds "Attribute parse failed", which the
    // last case expects.
    if (!parseWhole(value, out))
        throw std::invalid_argument("number");
}

// The positions give the bits: Type 1, Target 2, Id 4, Note 8, lang 16.
constexpr xmlAttributeRow rows[] = {
    xmlRow<&Relation::type, convertText>(u"Type", xmlNsNone, xmlRequired),
    xmlRow<&Relation::target, convertText>(u"Target", xmlNsNone, xmlRequired),
    xmlRow<&Relation::id, convertNumber>(u"Id", xmlNsNone, xmlRequired),
    xmlRow(u"Note", xmlNsNone, xmlIgnored),
    xmlRow(u"lang", xmlNsXml),
};
constexpr xmlAttributesDef_t definition(rows);

// Checks the attributes of the document's only element.
struct Checker : XmlTrace {
    Relation relation;
    uint32_t seen = 0;
    bool result = false;

    uint32_t beginElement(const xmlName_t&, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override {
        result = definition.parse(*reader_, attributes, &relation, &seen);
        // Goes on even when the schema refuses the list, so that the reader reaches xmlParseDone
        // in each case.
        return xmlContinue;
    }
};

}  // namespace

TEST_CASE("A schema checks and converts attributes") {
    struct {
        const char* attributes;
        // 0x17 is Type, Target, Id and lang; Note is ignored and sets no bit. In the second case 5
        // stands for the missing Type and Id.
        uint32_t seen;
        const char* event;  // null: it is accepted
    } const cases[] = {
        {"Id='7' Type='t' Note='1' Target='&lt;' Note='2' xml:lang='en'", 0x17, nullptr},
        {"Target='x'", 5, "doc[1]: Required attribute missing; nm: Type"},
        {"Target='x' Bad='1'", 2, "doc[1]: Unexpected attribute; nm: Bad, ns: <nul>"},
        {"xmlns:p='u' p:Type='t'", 0, "doc[1]: Unexpected attribute; nm: Type, ns: u"},
        {"Type='1' Type='2'", 1, "doc[1]: Duplicate attribute; nm: Type"},
        {"Type='1' Id='x'", 1, "doc[1]: Attribute parse failed; nm: Id"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.attributes);
        cmnErrorLog log;
        log.activate();
        xmlNamespaceTbl table;
        Checker checker;
        const std::string document = std::string("<r ") + c.attributes + "/>";
        const cmnRef<cmnStream> source = cmnMake<cmnStreamMem>(document);
        xmlReader reader(u"doc", source.get(), table);
        REQUIRE(reader.parse(checker) == xmlParseDone);
        CHECK(checker.result == !c.event);
        CHECK(checker.seen == c.seen);
        REQUIRE(log.count() == (c.event ? 1 : 0));
        if (c.event) {
            CHECK(std::string(log[0].text.get()) == c.event);
        } else {
            CHECK(checker.relation.target == "<");
            CHECK(checker.relation.id == 7);
        }
    }
}

TEST_CASE("A copied list owns its texts") {
    xmlNamespaceTbl table;
    std::u16string name = u"name";
    std::u16string value = u"value";
    xmlAttributes list(1);
    list.add(name, nullptr, value);
    list.add(name, table.byId(xmlNsXml), value, true);
    const xmlAttributes copy(list);
    // The new texts are as long as the old ones, so the strings keep their buffers and the views
    // in list show the new characters.
    name = u"gone";
    value = u"gone!";

    CHECK(copy.count() == 2);
    CHECK(copy.find(u"name")->value == u"value");
    CHECK(copy.find(u"name", xmlNsXml) == copy.begin() + 1);
    CHECK(copy.find(u"name", xmlNsXps) == nullptr);
    CHECK(list[0].value == u"gone!");
    CHECK(list[1].value == u"value");
}
