/*
 * Builds small packages in memory, changes their parts or the way they are stored, and checks what
 * a consumer receives from them. What has been printed is compared as a trace, next to the text of
 * the event log. The streaming tests write an archive with members in an order they choose and
 * read it through a stream that arrives bit by bit. The last test goes the other way: it moves
 * pages from one package into another that is being written, and prints the result.
 */
#include <doctest/doctest.h>

#include <random>

#include "xps/test_document.h"

TEST_CASE("Documents that break the rules are refused with an event") {
    // One edit of one part: from is replaced by to, and event is a fragment of what the job must
    // then report.
    struct Case {
        const char* part;
        std::string from, to;
        const char* event;
    };
    // The document has two lists of one page each. The first row differs from the listed name only
    // in case, so names must be compared without it. The second has no leading slash and is
    // reported as resolved, /1/1.fpage. The fourth lists a page of the other document, so
    // duplicates count across the package.
    const Case cases[] = {
        {"job.fdseq", "/2.fdoc", "/1.FDOC",
         "FixedDocument referenced multiple times; uri: /1.FDOC"},
        {"job.fdseq", "/2.fdoc", "1/1.fpage", "not a fixed document type; uri: /1/1.fpage"},
        {"job.fdseq", "DocumentReference", "Other", "nonzero number of fixed documents"},
        {"2.fdoc", "2/1.fpage", "1/1.fpage", "FixedPage referenced multiple times"},
        {"2.fdoc", "2/1.fpage", "1.fdoc", "not a fixed page type; uri: /1.fdoc"},
        {"2.fdoc", "2/1.fpage", "1.xyz", "Failed to resolve source part type; uri: /1.xyz"},
        {"2.fdoc", "PageContent", "Other", "nonzero number of fixed pages"},
        {"2.fdoc", "Source", "Quelle", "Could not find Source attribute in PageContent"},
        {"2.fdoc", "<PageContent", "<PageContent xml:space='preserve'", "[M2.75]"},
        {"2.fdoc", "xps/2005/06'", "xps/2005/07'", "Invalid fixed document namespace"},
        {"2.fdoc", "</FixedDocument>", "", "Unexpected EOF"},
    };
    for (const Case& c : cases) {
        TestDocument document({1, 1});
        std::string& text = document.parts[c.part];
        // Replaces every occurrence, so that start and end tags keep matching, as with
        // DocumentReference. The search starts at the front again each time; a replacement that
        // contains its own search text, as the one with xml:space, would be found forever, so the
        // loop stops after the first.
        for (size_t at; (at = text.find(c.from)) != text.npos;) {
            text.replace(at, c.from.size(), c.to);
            if (c.to.find(c.from) != c.to.npos)
                break;
        }
        const std::string result = TestJob(document).run();
        CAPTURE(result);
        CHECK(result.find("reset: ") != result.npos);
        CHECK(result.find(c.event) != result.npos);
    }
}

namespace {

// An archive with its members in the given order.
std::string archiveOf(const Contents& parts, const std::vector<std::string>& order) {
    // The order of the names is the order of the bytes, which is what the streaming tests vary. A
    // name that is not among the parts makes at() throw instead of leaving a member out.
    auto stream = cmnMake<cmnStreamMemGrow>();
    opcArchiveZip archive(stream.get(), opcOpenWrite, {});
    for (const std::string& name : order) {
        const std::string& content = parts.at(name);
        const auto member = archive.memberCreate(platformWide(name), false);
        REQUIRE(member->writeAll(content.data(), content.size()));
        REQUIRE(member->close());
    }
    // A ZIP archive ends with its directory, so the text is taken only after finish().
    REQUIRE(archive.finish());
    return std::string(stream->text());
}

}  // namespace

TEST_CASE("Pages are printed while the rest of the document is still to come") {
    TestDocument document({2});
    document.setTicket("1.fdoc", Init("psk:DocumentCopiesAllPages", V(2)));
    Contents& parts = document.parts;
    const std::string list = parts["1.fdoc"];
    // Cuts before the last page reference: the first piece lists page one, the last piece page
    // two. The uncut 1.fdoc stays in the map but isn't in the order below, so it is not written.
    const size_t split = list.rfind("<PageContent");
    parts["1.fdoc/[0].piece"] = list.substr(0, split);
    parts["1.fdoc/[1].last.piece"] = list.substr(split);
    // While an archive is still arriving, nobody can tell that a member is missing. Empty
    // relationship parts ahead of the pages settle the question early.
    parts["1/_rels/1.fpage.rels"] = parts["1/_rels/2.fpage.rels"] = relationshipsXml("");
    parts["_rels/job.fdseq.rels"] = relationshipsXml("");
    // Nothing refers to this part. It only puts 1048576 characters between the first page and the
    // rest of the list.
    parts["filler"] = std::string(1 << 20, 'x');
    const std::string bytes =
        archiveOf(parts, {"[Content_Types].xml", "_rels/.rels", "job.fdseq", "_rels/job.fdseq.rels",
                          "1.fdoc/[0].piece", "1.fdoc.pt", "_rels/1.fdoc.rels",
                          "1/_rels/1.fpage.rels", "1/1.fpage", "filler", "1.fdoc/[1].last.piece",
                          "1/_rels/2.fpage.rels", "1/2.fpage"});

    // Lends its factory, configuration, namespaces, log and consumer; its own one-page document is
    // not what gets printed.
    TestJob job{TestDocument({1})};
    const auto stream = cmnMake<ArrivingStream>(bytes);
    opcArchiveZip archive(stream.get(), opcOpenRead, {});
    opcPartTable table(job.factory);
    xpsPackage package(archive, job.configuration, table, job.namespaces, &job.log, nullptr);
    uint64_t atFirstPage = 0;
    job.consumer.onPage = [&](xpsPage&) {
        if (!atFirstPage)
            atFirstPage = stream->arrived();
        return true;
    };
    CHECK(package.process(job.consumer));
    CHECK(job.log.text() == "");
    // The two copies of the document stand at the D, and its pages come once.
    CHECK(job.consumer.trace == "J(Dx2(1.1 1.2 ))");
    // Holds only if the first page came out before the filler had gone by. Without any page the
    // value would stay 0 and pass too, but then the trace above differs.
    CHECK(atFirstPage < (1 << 20));
}

TEST_CASE("Neither the order of the members nor their pieces change what is printed") {
    TestDocument document({3, 2});
    document.setTicket("job.fdseq", Init("psk:PageCopies", V(3)));
    document.setTicket("1.fdoc", Init("psk:DocumentCopiesAllPages", V(2)));
    const std::string expected = TestJob(document).run();
    // Makes sure that both tickets show in the expectation; otherwise the rounds could agree on a
    // result without them.
    REQUIRE(expected.find("Dx2(1.1x3") != expected.npos);

    // The fixed seed repeats the same rounds in each run, and the captured round tells which one
    // failed.
    std::minstd_rand random(5);
    for (int round = 0; round < 60; ++round) {
        // Whole at first; later also with empty pieces, and cuts inside a byte order mark.
        Contents members;
        for (const auto& [name, text] : document.parts) {
            std::string rest = "\xEF\xBB\xBF" + text;
            const size_t cuts = round < 10 ? 0 : random() % 4;
            for (size_t i = 0; i < cuts; ++i) {
                // Odd rounds cut 0 to 2 bytes. With two cuts of 0 and 2, piece 0 is empty, piece 1
                // has EF BB, and the last piece starts with BF. Even rounds cut anywhere; the + 1
                // allows the whole rest to be taken and keeps the divisor from being 0.
                const size_t length = random() % (round % 2 ? 3 : rest.size() + 1);
                members[name + "/[" + std::to_string(i) + "].piece"] = rest.substr(0, length);
                rest.erase(0, length);
            }
            members[cuts ? name + "/[" + std::to_string(cuts) + "].last.piece" : name] = rest;
        }
        std::vector<std::string> order;
        for (const auto& member : members)
            order.push_back(member.first);
        // All members are mixed, so the content types may come last, and a last piece before the
        // first.
        std::shuffle(order.begin(), order.end(), random);

        TestJob job{TestDocument({1})};
        opcArchiveZip archive(cmnMake<ArrivingStream>(archiveOf(members, order)).get(), opcOpenRead,
                              {});
        opcPartTable table(job.factory);
        xpsPackage package(archive, job.configuration, table, job.namespaces, &job.log, nullptr);
        CAPTURE(round);
        package.process(job.consumer);
        CHECK(job.consumer.trace + job.log.text() == expected);
    }
}

TEST_CASE("Documents that are written can be printed") {
    TestDocument source({2});
    const std::string brush = "<SolidColorBrush x:Key='b' Color='#FF123456' />";
    source.parts["colours.dict"] =
        "<ResourceDictionary " + xpsNames + ">" + brush + "</ResourceDictionary>";
    source.relate("1/1.fpage", opcRelRequiredResource, "/colours.dict");
    source.setTicket("1/1.fpage", Init("psk:PageCopies", V(3)));
    source.parts["1/1.fpage"] = pageXml(
        "<FixedPage.Resources><ResourceDictionary Source='/colours.dict'/>"
        "</FixedPage.Resources><Path Data='M0,0 L9,0 9,9 Z' Fill='{StaticResource b}'/>");
    TestJob from(source);
    REQUIRE(from.package.digest());
    auto& sequence = static_cast<xpsDocumentSeq&>(*from.package.root.startPart());
    cmnRef<xpsDocument> document;
    cmnRef<xpsPage> pages[2];
    REQUIRE(sequence.documentQuery(document, false));
    for (cmnRef<xpsPage>& page : pages) {
        REQUIRE(document->pageQuery(page));
        REQUIRE((page->load() && page->xamlLoad()));
        // Renamed only after the markup has been loaded, since that refers to the dictionary by
        // its old name.
        for (opcPart* part : page->related())
            if (part)
                part->setName(part->makeName(0));
    }

    const auto stream = cmnMake<cmnStreamMemGrow>();
    {
        // The scope ends the package and its archive before the stream is read again.
        opcArchiveZip archive(stream.get(), opcOpenWrite, {});
        opcPartTable table(from.factory);
        xpsPackage package(archive, from.configuration, table, from.namespaces, &from.log, nullptr);
        auto* written = new xpsDocumentSeq(&package);
        package.root.setStartPart(opcPartOwner<opcPart>(written));
        written->setName(written->makeName(0));
        const auto list = cmnRef<xpsDocument>::share(new xpsDocument(&package));
        list->setName(list->makeName(0));
        CHECK(written->documentAdd(list));
        // The sequence is complete with its one document, while that document stays open for
        // pages.
        CHECK(written->complete());
        // Defaults go by file extension, so the content types can be written before the pages are
        // added.
        CHECK(package.contentTypes.addDefaults());
        CHECK(package.contentTypes.write(package));
        CHECK(package.root.relationshipsWrite(package));
        CHECK(written->write(package));
        // The second page joins a document that has been written.
        CHECK(list->pageAdd(pages[0]));
        CHECK(list->write(package));
        CHECK(pages[0]->write(package));
        // The document is not complete yet, so its list is continued in the output. Only
        // complete() ends it, which therefore comes before the archive is finished.
        CHECK(list->pageAdd(pages[1]));
        CHECK(pages[1]->write(package));
        CHECK(list->complete());
        CHECK(archive.finish());
    }
    CHECK(from.log.text() == "");

    TestJob again{TestDocument({1})};
    opcArchiveZip archive(cmnMake<cmnStreamMem>(stream->text()).get(), opcOpenRead, {});
    opcPartTable table(again.factory);
    xpsPackage package(archive, again.configuration, table, again.namespaces, &again.log, nullptr);
    std::string content;
    again.consumer.onPage = [&](xpsPage& page) {
        content += contentOf(page);
        return true;
    };
    CHECK(package.process(again.consumer));
    CHECK(again.log.text() == "");
    // The three copies have come along with the ticket of the first page; the second page has
    // none.
    CHECK(again.consumer.trace == "J(D(1.1x3 1.2 ))");
    // The brush is still a reference into the dictionary and has not been put in its place.
    CHECK(content.find("{StaticResource b}") != content.npos);
}
