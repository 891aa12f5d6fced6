/*
 * Checks how parts are named, found, purged and written. The first case needs no package, since it
 * resolves URIs with the static function alone. The others build a small package in memory, whose
 * table owns the managed parts made with new, so the tests do not delete them. The last case goes
 * full circle: it writes into a second archive, finishes that, and reads the bytes back.
 */
#include "package/part.h"

#include <doctest/doctest.h>

#include "foundation/test_text.h"
#include "package/relationship_types.h"
#include "package/test_package.h"

// The last segment of the base is dropped before the reference is added, and ".." stops at the
// root. Empty segments and those of dots alone vanish; a trailing dot goes from inner segments but
// stays on the last. Encoded dots count as dots, so "/a/b/%2E%2e/../%2E/%31%2epng" climbs from b
// to a to the root and leaves "/%31.png". Decoding happens once: "%252e" stays as it is.
TEST_CASE("references resolve to part names") {
    const struct {
        const char16_t* base;
        const char16_t* uri;
        const char16_t* name;
    } cases[] = {
        {u"/Documents/1/Pages/1.fpage", u"../Resources/Font.odttf",
         u"/Documents/1/Resources/Font.odttf"},
        {u"/a.fpage", u"../../Resources/Font.odttf", u"/Resources/Font.odttf"},
        {u"/Documents/1/FixedDocument.fdoc", u"Pages\\1.fpage", u"/Documents/1/Pages/1.fpage"},
        {u"/x/y", u"/a./b", u"/a/b"},
        {u"/x/y", u"/a/b.", u"/a/b."},
        {u"/x/y", u"/a//./.../b", u"/a/b"},
        {u"/x/y", u"/a/../../b", u"/b"},
        {u"/x/y", u"/Documents/1/Pages/1.fpage", u"/Documents/1/Pages/1.fpage"},
        {u"/x/y", u"a%20b", u"/x/a%20b"},
        {u"/x/y", u"%C3%A9", u"/x/%C3%A9"},
        {u"/x/y", u"/a/b/%2E%2e/../%2E/%31%2epng", u"/%31.png"},
        {u"/x/y", u"%252e/a", u"/x/%252e/a"},
        {u"/x/y", u"[1]%zz", u"/x/%5B1%5D%25zz"},
        {u"no-slash", u"b", u"/b"},
    };
    for (const auto& [base, uri, name] : cases)
        CHECK(opcPart::resolvePartUri(base, uri) == name);

    // An encoded letter is refused, though the encoded digit "%31" passes above. C3 begins a
    // two-byte UTF-8 sequence, so an encoded continuation byte must follow: "x" is not encoded,
    // and 41 is no continuation byte. The raw "é" fails where "%C3%A9" is accepted.
    const std::pair<const char16_t*, const char*> refused[] = {
        {u"", "Part URI cannot be empty"},
        {u"a%41", "Invalid character percent encoded; char: 0x0041"},
        {u"a%2Fb", "Invalid character percent encoded; char: 0x002F"},
        {u"%C3x", "Expecting multi-byte percent encoded character; got: 0x0078"},
        {u"%C3%41", "Invalid multibyte char; char: 0x0041"},
        {u"a b", "Invalid segment character; char: 0x20"},
        {u"/a?b", "Invalid segment character; char: 0x3F"},
        {u"/caf\u00e9", "Invalid segment character; char: 0xE9"},
    };
    for (const auto& [uri, message] : refused)
        CHECK_THROWS_WITH_AS(opcPart::resolvePartUri(u"/x", uri),
                             (std::string("opcPart::resolvePartUri: ") + message).c_str(),
                             cmnException);
}

TEST_CASE("managed parts are found by the name that their data has") {
    TestPackage test({{"Resources/Font.odttf", "0123456789"}, {"a.png", "png"}});
    opcPartTable& table = test.table;
    opcPackage* package = &test.package;
    opcPartManaged* font = table.partGet(u"/Resources/Font.odttf", opcKindFont, package);
    REQUIRE(font);
    CHECK(table.partGet(u"/RESOURCES/font.ODTTF", opcKindFont, package) == font);
    CHECK(!table.partGet(u"/Resources/Font.odttf", opcKindPng, package));

    // The archive still holds the data under the first name, so the table must go on finding the
    // part by that one, and the size and content below are read through it.
    font->setName(u"/new.odttf");
    CHECK(table.find(u"/resources/font.odttf") == font);
    CHECK(!table.find(u"/new.odttf"));
    CHECK(font->getSize() == 10);
    // Zeroed and longer than the ten bytes of data, so that the text ends in a null after the
    // short read.
    char head[20] = {};
    CHECK(font->readHead(20, head));
    CHECK(std::string(head) == "0123456789");
    // Not entered in the table, so it may live on the stack and go with the scope.
    const opcPartManaged copy(*font, false);
    CHECK(copy.name() == std::u16string_view(u"@nul"));
    CHECK(table.find(u"/Resources/Font.odttf") == font);
    CHECK(test.log.text() == "");
}

namespace {

// A part whose end has an effect on others: as a ticket, it deletes a part of the table.
struct Chained : opcPartManaged {
    Chained(const char16_t* name, uint32_t kind, opcPackage* package, std::u16string& order)
        : opcPartManaged(name, kind, package), order(order) {}
    // Runs before the base class takes this part out of the table, so the victim is removed while
    // its killer still has a slot in the list.
    ~Chained() override {
        order += name()[1];
        delete victim;
    }
    std::u16string& order;
    opcPartManaged* victim = nullptr;
};

}  // namespace

TEST_CASE("purging deletes tickets first, and survives parts that take others along") {
    TestPackage test({{"a", ""}, {"b", ""}});
    const auto other = std::make_unique<opcPackage>(test.archive, nullptr, test.table,
                                                    test.namespaces, nullptr, nullptr);
    std::u16string order;
    // The list holds 3, 1, 4, 2, 5. Deleting 1 at index 1 takes 2 along, and 5 moves up into the
    // slot of 1. As 5 belongs to the other package, it is passed over and is the one part left in
    // the end.
    new Chained(u"/3", opcKindFont, &test.package, order);
    auto* ticket = new Chained(u"/1", opcKindTicket, &test.package, order);
    auto* image = new Chained(u"/4", opcKindPng, &test.package, order);
    ticket->victim = new Chained(u"/2", opcKindTicket, &test.package, order);
    image->relate(ticket);
    image->relate(ticket);
    CHECK(ticket->references() == 1);
    image->addRef();
    // The image is still referenced here, so its memory is due to go with the last release.
    image->discard();
    new Chained(u"/5", opcKindTicket, other.get(), order);
    test.table.purgePackage(&test.package);
    CHECK(order.substr(0, 2) == u"12");
    CHECK(order.size() == 4);
    CHECK(test.table.count() == 1);
}

TEST_CASE("relationships are written") {
    TestPackage test({{"a.png", "png"}, {"b", ""}});
    const auto out = cmnMake<cmnStreamMemGrow>();
    opcArchiveZip archive(out.get(), opcOpenWrite, {});
    opcPackage target(archive, nullptr, test.table, test.namespaces, nullptr, nullptr);
    opcPart page(u"/Pages/1.fpage", opcKindFixedPage, &test.package);
    opcPartManaged* image = test.table.partGet(u"/a.png", opcKindPng, &test.package);
    // Related first but unwritable, so it gets no entry, and the image's relationship has the Id
    // "R1" in the output.
    auto* hidden = new opcPartManaged(u"/hidden", opcKindPng, &test.package);
    hidden->set(opcPartUnwritable);
    page.relate(hidden);
    page.relate(image);
    // The new name has an ampersand to show that the XML escapes it while the archive's member
    // name does not. The data still comes from "/a.png".
    image->setName(u"/b&c.png");
    CHECK(page.relationshipsWrite(target));
    CHECK(image->write(target));
    CHECK(target.contentTypes.addDefaults());
    CHECK(target.contentTypes.addOverride(opcKindUnknown, u"/x"));
    // Names that differ only in case are the same part, which cannot have two content types.
    CHECK(!target.contentTypes.addOverride(opcKindFont, u"/X"));
    CHECK(target.contentTypes.write(target));
    // Nothing can relate to a page.
    opcPart document(u"/1.fdoc", opcKindFixedDocument, &test.package);
    document.relate(&page);
    // The page has no relationship type, which fails this call; the archive can still be finished.
    CHECK(!document.relationshipsWrite(target));
    CHECK(archive.finish());

    const auto in = cmnMake<cmnStreamMem>(out->text());
    opcArchiveZip written(in.get(), opcOpenRead, {});
    CHECK(readWhole(*written.partOpen(u"/Pages/_rels/1.fpage.rels")) ==
          "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
          "<Relationships xmlns=\"http://schemas.openxmlformats.org/package/2006/relationships\">"
          "<Relationship Target=\"/b&amp;c.png\" Id=\"R1\" "
          "Type=\"http://schemas.microsoft.com/xps/2005/06/required-resource\" />"
          "</Relationships>");
    CHECK(readWhole(*written.partOpen(u"/b&c.png")) == "png");
    opcPackage back(written, nullptr, test.table, test.namespaces, nullptr, nullptr);
    uint32_t kind = 0;
    // The page itself was never written, so its type comes from the default for its extension,
    // whatever the case.
    CHECK(back.contentTypes.find(u"/Pages/1.FPAGE", kind));
    CHECK(kind == opcKindFixedPage);
    CHECK(back.contentTypes.find(u"/x", kind));
    CHECK(kind == opcKindUnknown);
}
