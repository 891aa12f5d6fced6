/*
 * Opens small archives built in memory and checks what the package makes of their content types,
 * its own relationships and its signatures. packageOf() supplies the two XML parts and one image,
 * and a test varies the text that goes into either of them. Failing cases expect false from
 * digest() and look for a fragment of the message in the log. The last test puts the package
 * together by hand, so that it can count the bytes read from the archive.
 */
#include "package/package.h"

#include <doctest/doctest.h>

#include "foundation/test_text.h"
#include "package/relationship_types.h"
#include "package/test_package.h"

namespace {

// The signature test searches for the Id R0 to find where this element stands, so the two must
// change together.
const std::string start = relationship(opcRelFixedRepresentation, "/s.fdseq", "R0");

// Both arguments are the inner elements only; contentTypesXml() and relationshipsXml() put the
// document around them. The image gives relationships to "a.png" a target that exists, while
// "b.png" serves as a missing one.
Contents packageOf(const std::string& relationships, const std::string& types = usualTypes) {
    return {{"[Content_Types].xml", contentTypesXml(types)},
            {"_rels/.rels", relationshipsXml(relationships)},
            {"a.png", "png"}};
}

}  // namespace

TEST_CASE("content types: overrides before extensions, without regard to case") {
    // digest() isn't called here, so find() has to work on a package from which nothing was asked
    // before.
    TestPackage test(packageOf(
        "", usualTypes + "<Override PartName='/Pages/1.fpage' ContentType='image/tiff'/>"));
    opcContentTypes& types = test.package.contentTypes;
    uint32_t kind = 0;
    // The extension alone would give a fixed page. The override wins although its name is spelled
    // "/Pages/1.fpage".
    CHECK(types.find(u"/pages/1.FPAGE", kind));
    CHECK(kind == opcKindTiff);
    CHECK(types.find(u"/Pages/2.Fpage", kind));
    CHECK(kind == opcKindFixedPage);
    // True together with opcKindUnknown is an answer of its own, different from the false of the
    // names below.
    CHECK(types.find(u"/a.gif", kind));
    CHECK(kind == opcKindUnknown);
    // A name without a dot after its last slash has no extension: "/png" isn't taken for one, and
    // the dot in "/a.b/c" belongs to the folder.
    CHECK(!types.find(u"/png", kind));
    CHECK(!types.find(u"png", kind));
    CHECK(!types.find(u"/a.b/c", kind));
    CHECK(test.log.text() == "");
}

TEST_CASE("malformed content types fail the package") {
    const std::pair<const char*, const char*> cases[] = {
        {"<Default Extension='a' ContentType='text;charset=x'/>", "Malformed content type"},
        {"<Default Extension='a' ContentType='text/'/>", "Malformed content type"},
        {"<Default Extension='png' ContentType='image/png'/><Default Extension='PNG' "
         "ContentType='image/png'/>",
         "Content type default already exists for extension; ext: PNG"},
        {"<Default Extension='a' ContentType='a/b'><Default/></Default>",
         "Unexpected element at scope; nm: Default"},
        {"<Default ContentType='a/b'/>", "Required attribute missing; nm: Extension"},
        {"<Other/>", "Unexpected element; nm: Other"},
        {"<Override", "Failed to parse element name"},
    };
    // The relationships are good in each case, so the failure comes from the content types. The
    // second digest() must fail as well: a failed package doesn't recover by being asked again.
    for (const auto& [types, message] : cases) {
        TestPackage test(packageOf(start, types));
        CHECK(!test.package.digest());
        CHECK(!test.package.digest());
        CHECK_MESSAGE(test.log.text().find(message) != std::string::npos, test.log.text());
    }
    // Without a content types part there is nothing to start from. The log is compared as a whole
    // here, so an additional message would fail the test too.
    TestPackage empty({{"a", "b"}, {"c", "d"}});
    CHECK(!empty.package.digest());
    CHECK(empty.log.text() == "Could not open part; uri: /[Content_Types].xml\n");
}

TEST_CASE("package relationships lead to the parts of the package") {
    const std::string thumbnail = relationship(opcRelThumbnail, "a.png", "R1");
    const std::string discard = relationship(opcRelDiscardControl, "a.dc", "R2");
    const std::string origin = relationship(opcRelSignatureOrigin, "a.origin", "R3");
    // The start part stands between the other relationships, so the discard control is known by
    // the time digest() finds it.
    for (const bool arriving : {false, true}) {
        TestPackage test(packageOf(thumbnail + discard + start + origin), arriving);
        CHECK(test.package.digest());
        const opcRoot& root = test.package.root;
        REQUIRE(root.startPart());
        CHECK(root.startPart()->name() == std::u16string_view(u"/s.fdseq"));
        REQUIRE(root.discardControl());
        // The one reference is the root's own hold on the part.
        CHECK(root.discardControl()->references() == 1);
        // The origin follows the start part, and digest() need not read that far. Comparing with
        // the table accepts both outcomes: known to both, or null in both.
        CHECK(root.signatureOrigin() == test.table.find(u"/a.origin"));
        CHECK(test.log.text() == "");
    }

    // A package fails here for a missing or second start part, a bad target or a bad Id. In the
    // case with three Ids, "r1" and "R1" may stand side by side; only the exact repetition of "r1"
    // is refused, which the Id in the message confirms.
    const std::pair<std::string, const char*> cases[] = {
        {thumbnail, "Failed to retrieve a FixedDocument sequence relationship"},
        {start + relationship(opcRelFixedRepresentation, "/t.fdseq", "R1"),
         "Multiple fixed document sequences not allowed; uri: /t.fdseq"},
        {relationship(opcRelFixedRepresentation, "/1.fpage", "R1"), "[M2.14a]; uri: /1.fpage"},
        {relationship(opcRelThumbnail, "a.gif", "R1"), "[M2.37a]"},
        {relationship(opcRelThumbnail, "b.png", "R1"), "[M2.77b]; uri: /b.png"},
        {thumbnail + relationship(opcRelThumbnail, "a.png", "R2"), "[M2.36a]"},
        {relationship(u"x", "b.rels", "R1"), "[M1.25a]; uri: /b.rels"},
        {relationship(u"x", "b.none", "R1"), "Failed to resolve content type"},
        {relationship(u"x", "b c.png", "R1"), "Could not resolve part name"},
        {relationship(u"x", "a.png", "r:1"), "Malformed relationship Id; id: r:1"},
        {relationship(u"x", "a.png", "r1") + relationship(u"x", "a.png", "R1") +
             relationship(u"x", "a.png", "r1"),
         "Duplicate relationship Ids are not allowed; id: r1"},
        {"<Relationship Type='x' Target='a.png' Id='a' TargetMode='External'/>",
         "Relationship leads out of the package; mode: External, uri: a.png"},
        {"<Relationship Type='x' Target='a.png' Id='a'><Relationship/></Relationship>",
         "Unexpected element; nm: Relationship"},
        // A font is no signature origin, whatever the package says.
        {start + relationship(opcRelSignatureOrigin, "a.png", "R1"),
         "Cannot reference Digital Signature Origin part; uri: /a.png"},
    };
    for (const auto& [relationships, message] : cases) {
        TestPackage test(packageOf(relationships));
        CHECK(!test.package.digest());
        CHECK_MESSAGE(test.log.text().find(message) != std::string::npos, test.log.text());
    }
}

TEST_CASE("a signature origin counts wherever the package names it") {
    const std::string all =
        relationshipsXml(start + relationship(opcRelSignatureOrigin, "a.origin", "R3"));
    // Searching from R0 onwards skips the root element and the start relationship, so the split
    // falls right before the origin's element. The first piece then ends with a complete start
    // relationship.
    const size_t split = all.find("<Relationship", all.find("R0"));
    Contents contents = packageOf("");
    contents.erase("_rels/.rels");
    contents["_rels/.rels/[0].piece"] = all.substr(0, split);
    contents["z/_rels/.rels"] = "";
    // Between the pieces stands what the first pages need.
    TestPackage test(contents, true);
    CHECK(test.package.digest());
    // The start part is enough for digest() to succeed, while the origin is still unknown.
    CHECK(!test.package.root.signatureOrigin());
    // The rest never comes: what is unknown is not valid.
    CHECK(test.package.validateSignatures() == dsNotValidated);

    contents["_rels/.rels/[1].last.piece"] = all.substr(split);
    TestPackage whole(contents, true);
    CHECK(whole.package.digest());
    // With the last piece present, validateSignatures() reads on to the end and so finds the
    // origin that digest() could leave unread.
    CHECK(whole.package.validateSignatures() == dsValid);
    CHECK(whole.package.root.signatureOrigin());
    TestPackage plain(packageOf(start));
    CHECK(plain.package.digest());
    CHECK(plain.package.validateSignatures() == dsValid);
}

namespace {

// Counts what is read.
struct CountingStream : cmnStreamMem {
    using cmnStreamMem::cmnStreamMem;
    // The count is taken after every call, failed ones included, so got must not be null.
    bool read(void* buffer, uint32_t n, uint32_t* got) override {
        const bool good = cmnStreamMem::read(buffer, n, got);
        count += *got;
        return good;
    }
    uint64_t count = 0;
};

}  // namespace

TEST_CASE("a package of 2000 parts opens without reading their content") {
    Contents contents = packageOf(start);
    for (int i = 0; i < 2000; ++i)
        contents["Pages/" + std::to_string(i) + ".fpage"] = std::string(10000, 'x');
    // Order matters from here on: locals are destroyed in reverse, so the package goes first, then
    // the table, archive, stream and log that it was given.
    TestLog log;
    const std::string bytes = makeArchive(contents, false);
    const auto stream = cmnMake<CountingStream>(std::string_view(bytes));
    opcArchiveZip archive(stream.get(), opcOpenRead, {});
    TestFactory factory;
    opcPartTable table(factory);
    xmlNamespaceTbl namespaces;
    opcPackage package(archive, nullptr, table, namespaces, &log, nullptr);
    CHECK(package.digest());
    // The pages hold 2000 * 10000 = 20,000,000 bytes before packing. The limit leaves 150 bytes
    // for each part, room for directory entries but not for content.
    CHECK(stream->count < 300000);
}
