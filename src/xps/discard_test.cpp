/*
 * Checks the discard control from both sides. For reading, a small document with a list of
 * discards is run as a whole job, and the tests look at whether the dictionary is in memory at
 * each delivered page, or at the event that a faulty list causes. For writing, a list is filled
 * page by page into an archive in memory and read back as text.
 */
#include "xps/discard.h"

#include <doctest/doctest.h>

#include "xps/test_document.h"

namespace {

const std::string listBegin =
    "<DiscardControl xmlns='http://schemas.microsoft.com/xps/2005/06/discard-control'>";

std::string entry(const std::string& page, const std::string& target) {
    return "<Discard SentinelPage='" + page + "' Target='" + target + "'/>";
}

// Four pages, of which the first uses a dictionary; the list comes in the given pieces.
TestDocument documentWith(const std::vector<std::string>& pieces) {
    TestDocument document({4});
    document.relate("", opcRelDiscardControl, "/list.dc");
    for (size_t i = 0; i < pieces.size(); ++i) {
        const bool last = i + 1 == pieces.size();
        // Two pieces become list.dc/[0].piece and list.dc/[1].last.piece. The root opens in the
        // first and closes in the last, so a single piece holds both tags. Without pieces the
        // relationship names a part that doesn't exist.
        document.parts["list.dc/[" + std::to_string(i) + (last ? "].last.piece" : "].piece")] =
            (i ? "" : listBegin) + pieces[i] + (last ? "</DiscardControl>" : "");
    }
    document.parts["a.dict"] = "<ResourceDictionary " + xpsNames + "/>";
    document.relate("1/1.fpage", opcRelRequiredResource, "/a.dict");
    return document;
}

// For each page that is delivered: whether the dictionary is in memory.
std::string held(const TestDocument& document, const cfgSettings& settings = {}) {
    TestJob job(document, settings, {}, true);
    std::string found;
    job.consumer.onPage = [&](xpsPage&) {
        found += job.table.find(u"/a.dict")->has(opcPartLoaded) ? 'x' : '-';
        return true;
    };
    job.run();
    // The log is appended, so an unexpected event fails the comparison as well.
    return found + job.log.text();
}

}  // namespace

TEST_CASE("Parts go when their sentinel comes in the last copy") {
    TestDocument document =
        documentWith({entry("/1/3.FPAGE", "A.dict") + entry("1/2.fpage", "no")});
    // The dictionary is there for pages 1 and 2 and gone when page 3, its sentinel, is delivered.
    // Both names differ from the real ones in case, and the target "no" is ignored as unknown.
    CHECK(held(document) == "xx--");

    // With tickets to be found early, the second piece is met only behind the page that it names.
    TestDocument late = documentWith({"", entry("/1/1.fpage", "/a.dict")});
    for (const char* part : {"job.fdseq", "1.fdoc"})
        late.setTicket(part, " ");
    // Page 1 reads the first piece, which names nothing. Page 2 reads the second, whose entry is
    // late by then, and the dictionary goes at once.
    CHECK(held(late) == "x---");

    cfgSettings settings;
    settings.obeyDiscardsEnabled = false;
    CHECK(held(document, settings) == "xxxx");
    settings.obeyDiscardsEnabled = settings.jobCollateEnabled = settings.docCollateEnabled = true;
    for (const std::string level : {"psk:Job", "psk:Document"}) {
        const bool job = level == "psk:Job";
        TestDocument twice = document;
        twice.setTicket("job.fdseq",
                        F(level + (job ? "CollateAllDocuments" : "Collate"), O("psk:Collated")) +
                            Init(level + (job ? "CopiesAllDocuments" : "CopiesAllPages"), V(2)));
        // Two collated copies deliver eight pages. Page 3 of the first copy leaves the dictionary
        // alone, since the second still needs it; it goes with the seventh page.
        CHECK(held(twice, settings) == "xxxxxx--");
    }
}

TEST_CASE("Faulty lists of discards fail the job") {
    const std::pair<std::vector<std::string>, const char*> cases[] = {
        {{}, "Failed to locate DiscardControl part"},
        {{"<Discard Target='/a'/>"}, "Could not find SentinelPage attribute"},
        {{entry("/a", "")}, "Could not resolve Target part name"},
        {{entry("/a", "/LIST.dc")}, "[M10.6]"},
    };
    for (const auto& [pieces, message] : cases) {
        const std::string result = TestJob(documentWith(pieces)).run();
        CAPTURE(result);
        CHECK(result.starts_with("J(D(reset: "));
        CHECK(result.find(message) != std::string::npos);
    }
}

TEST_CASE("A list of discards is written page by page") {
    TestJob job(documentWith({""}));
    const auto file = cmnMake<cmnStreamMemGrow>();
    opcArchiveZip archive(file.get(), opcOpenWrite, {});
    opcPackage output(archive, nullptr, job.table, job.namespaces, nullptr, nullptr);
    xpsDiscard& list = *new xpsDiscard(u"/list.dc", &output);
    for (const char16_t* page : {u"/1", u"/2"}) {
        // Each write lets go of the related parts, so the dictionary has to be related anew for
        // the second page.
        list.relate(job.table.partGet(u"/a.dict", opcKindDictionary, &job.package));
        list.setSentinel(xpsPage(page, &output));
        REQUIRE(list.write(output));
    }
    // The list was not loaded, so both writes left it open; complete adds the closing tag.
    REQUIRE((list.complete() && archive.finish()));
    opcArchiveZip written(file.get(), opcOpenRead, {});
    CHECK(readWhole(*written.partOpen(u"/list.dc"))
              .ends_with("<Discard SentinelPage=\"/1\" Target=\"/a.dict\" />"
                         "<Discard SentinelPage=\"/2\" Target=\"/a.dict\" /></DiscardControl>"));
}
