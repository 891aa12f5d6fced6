/*
 * Sends small made-up documents through xpsPackage and compares what the consumer received,
 * written as a string, with the expected one. In it J( ) is the job and D( ) a document, 1.2 is
 * the second page of the first document, a lone - is a blank side, and x3 is a count left to the
 * device. Text behind "reset: " comes from the log of a job that failed. TestDocument takes the
 * number of pages of each document, and TestJob joins it with settings, tickets and a consumer
 * whose fields and callbacks a case sets before run().
 */
#include <doctest/doctest.h>

#include "ticket/settings/sheet.h"
#include "xps/test_document.h"

namespace {

// The number is not checked, so that cases can also ask for 0 or fewer copies.
std::string copies(const std::string& parameter, int n) {
    return Init("psk:" + parameter, V(n));
}
std::string collate(const std::string& feature) {
    return F("psk:" + feature, O("psk:Collated"));
}
const std::string duplex = F("psk:JobDuplexAllDocumentsContiguously", O("psk:TwoSidedLongEdge"));
// Works at either level: in a page's ticket it holds for that page, in the job's for all pages.
const std::string front = F("psk:PageForceFrontSide", O("psk:ForceFrontSide"));

// A row of the table for copies. The last field has a default, since few rows need a ticket for
// the document.
struct Case {
    std::vector<int> pages;
    std::string jobTicket;
    const char* system;  // what it does itself: d document, p page copies; J, D collation
    const char* device;  // s smart collation
    std::string expected;
    std::string documentTicket = "";
};

// An empty string has none of the letters, so "" switches everything off.
bool has(const char* letters, char letter) {
    return std::strchr(letters, letter);
}

// Builds document, settings and job anew for each row, so no row depends on another. The document
// ticket goes to the first document only.
std::string run(const Case& c) {
    TestDocument document(c.pages);
    document.setTicket("job.fdseq", c.jobTicket);
    document.setTicket("1.fdoc", c.documentTicket);
    cfgSettings settings;
    settings.docCopyCountEnabled = has(c.system, 'd');
    settings.pageCopyCountEnabled = has(c.system, 'p');
    settings.jobCollateEnabled = has(c.system, 'J');
    settings.docCollateEnabled = has(c.system, 'D');
    TestJob job(document, settings);
    job.consumer.smartCollate = has(c.device, 's');
    return job.run();
}

}  // namespace

// Each row gives the same wish for copies to a system and a device with different abilities. A
// copy made by the system shows up as repeated output, one left to the device as a count behind J,
// D or a page.
TEST_CASE("Copies and collation, made by the system or by the device") {
    // Collated and with "J", two job copies of documents 1 and 2 come as 1 2 1 2; without "J" the
    // device is told Jx2. Uncollated, the count moves down: to each document, with "d" to each
    // page, and with "dp" every page is sent twice.
    const std::string job2 = copies("JobCopiesAllDocuments", 2);
    // With smart collation a document that fits on one sheet is sent once and its page gets x3.
    // Two pages in duplex are still one sheet, but three pages need two, so that document is sent
    // three times, each time with a blank back at its end.
    const std::string document3 = copies("DocumentCopiesAllPages", 3);
    // In duplex the sheet is repeated and not the side: three pages with two copies give 1.1 1.2
    // 1.1 1.2 and then 1.3 with its blank back, twice.
    const std::string page2 = copies("PageCopies", 2);
    const std::string jobCollate = collate("JobCollateAllDocuments");
    const std::string documentCollate = collate("DocumentCollate");
    // Counts of different levels multiply: 2 job copies of 3 document copies give 1.1x6. A count
    // of 0 or -5 acts as 1, so 0 page copies with 2 document copies give x2. Two counts of
    // INT32_MAX stay at 2147483647 instead of overflowing.
    const Case cases[] = {
        {{2, 1}, "", "", "", "J(D(1.1 1.2 )D(2.1 ))"},
        // Job copies.
        {{2, 1}, job2 + jobCollate, "J", "", "J(D(1.1 1.2 )D(2.1 )D(1.1 1.2 )D(2.1 ))"},
        {{2, 1}, job2 + jobCollate, "", "", "Jx2(D(1.1 1.2 )D(2.1 ))"},
        {{2, 1}, job2, "", "", "J(Dx2(1.1 1.2 )Dx2(2.1 ))"},
        {{2, 1}, job2, "d", "", "J(D(1.1x2 1.2x2 )D(2.1x2 ))"},
        {{2, 1}, job2, "dp", "", "J(D(1.1 1.1 1.2 1.2 )D(2.1 2.1 ))"},
        // A single document repeats itself, a single sheet is repeated by the device.
        {{2}, job2 + jobCollate, "Jd", "s", "J(D(1.1 1.2 )D(1.1 1.2 ))"},
        {{1}, job2 + jobCollate, "Jd", "s", "J(D(1.1x2 ))"},
        {{1, 1}, job2 + jobCollate, "J", "s", "J(D(1.1 )D(2.1 )D(1.1 )D(2.1 ))"},
        // Document copies.
        {{2}, document3 + documentCollate, "D", "", "J(D(1.1 1.2 )D(1.1 1.2 )D(1.1 1.2 ))"},
        {{2}, document3 + documentCollate, "", "", "J(Dx3(1.1 1.2 ))"},
        {{2}, document3, "d", "", "J(D(1.1x3 1.2x3 ))"},
        {{1}, document3 + documentCollate, "D", "", "J(D(1.1 )D(1.1 )D(1.1 ))"},
        {{1}, document3 + documentCollate, "D", "s", "J(D(1.1x3 ))"},
        {{1}, document3 + documentCollate, "Dp", "s", "J(D(1.1 1.1 1.1 ))"},
        {{2}, duplex + document3 + documentCollate, "D", "s", "J(D(1.1x3 1.2x3 ))"},
        {{3},
         duplex + document3 + documentCollate,
         "D",
         "s",
         "J(D(1.1 1.2 1.3 - )D(1.1 1.2 1.3 - )D(1.1 1.2 1.3 - ))"},
        {{1}, job2 + document3, "d", "", "J(D(1.1x6 ))"},
        // Page copies, on sheets of one side and of two.
        {{2}, page2, "", "", "J(D(1.1x2 1.2x2 ))"},
        {{2}, page2, "p", "", "J(D(1.1 1.1 1.2 1.2 ))"},
        {{3}, duplex + page2, "p", "", "J(D(1.1 1.2 1.1 1.2 1.3 - 1.3 - ))"},
        {{1}, page2 + document3, "dp", "", "J(D(1.1 1.1 1.1 1.1 1.1 1.1 ))"},
        // A document's own ticket wins over the job's.
        {{1, 1}, document3, "", "", "J(D(1.1 )Dx3(2.1 ))", copies("DocumentCopiesAllPages", 1)},
        // Counts that make no sense, and huge ones.
        {{1},
         copies("PageCopies", 0) + copies("DocumentCopiesAllPages", 2),
         "d",
         "",
         "J(D(1.1x2 ))"},
        {{1},
         copies("DocumentCopiesAllPages", -5) + job2 + documentCollate,
         "D",
         "",
         "J(D(1.1 )D(1.1 ))"},
        {{1},
         copies("PageCopies", INT32_MAX) + copies("DocumentCopiesAllPages", INT32_MAX),
         "d",
         "",
         "J(D(1.1x2147483647 ))"},
    };
    for (const Case& c : cases) {
        // Names the row in a failure's message, as the loop alone would not show which one it was.
        CAPTURE(c.jobTicket);
        CAPTURE(c.system);
        CHECK(run(c) == c.expected);
    }
}

// doctest runs the case from the top for each subcase, so each starts with this fresh document of
// four pages. Those that need another one replace it, and must then set its tickets again.
TEST_CASE("Sides on sheets") {
    TestDocument document({4});
    document.setTicket("job.fdseq", duplex);
    // Only the third page asks for this bin, so it can share a sheet with neither the page before
    // it nor the one behind it.
    document.setTicket("1/3.fpage", F("psk:PageInputBin", O("psk:Manual")));

    SUBCASE("another bin needs another sheet") {
        // Pages 1 and 2 share a sheet. Page 3 and page 4 each get one of their own, with a blank
        // back.
        CHECK(TestJob(document).run() == "J(D(1.1 1.2 1.3 - 1.4 - ))");
    }
    SUBCASE("a page that must be a front") {
        document = TestDocument({3});
        document.setTicket("job.fdseq", duplex);
        // Page 2 would have been the back of page 1. Now a blank takes that side, and page 3
        // becomes the back of page 2.
        document.setTicket("1/2.fpage", front);
        CHECK(TestJob(document).run() == "J(D(1.1 - 1.2 1.3 ))");
        // All pages are fronts; the blank backs are not.
        document = TestDocument({2});
        // The setting now comes from the job's ticket. If the blank sides took it over as well,
        // they would need fronts and further blanks of their own.
        document.setTicket("job.fdseq", duplex + front);
        CHECK(TestJob(document).run() == "J(D(1.1 - 1.2 - ))");
    }
    SUBCASE("one page only") {
        document = TestDocument({1});
        document.setTicket("job.fdseq", duplex);
        TestJob job(document);
        // With this the lone page gets no blank back, although the ticket asks for duplex.
        job.consumer.singleSides = true;
        CHECK(job.run() == "J(D(1.1! ))");
    }
    SUBCASE("turned by hand") {
        document = TestDocument({4});
        document.setTicket("job.fdseq", duplex);
        // All fronts come first, then the backs behind the turn. Each letter reverses one of the
        // two piles: "f" turns 1.1 1.3 into 1.3 1.1, and "b" does the same to 1.2 1.4.
        const std::pair<const char*, std::string> cases[] = {
            {"", "J(D(1.1 1.3 turn 1.2 1.4 ))"},
            {"f", "J(D(1.3 1.1 turn 1.2 1.4 ))"},
            {"fb", "J(D(1.3 1.1 turn 1.4 1.2 ))"},
        };
        for (const auto& [reversed, expected] : cases) {
            // A new job for each row, while the document is the same for all.
            TestJob job(document);
            job.consumer.manualDuplex = true;
            job.consumer.reverseFronts = has(reversed, 'f');
            job.consumer.reverseBacks = has(reversed, 'b');
            CHECK(job.run() == expected);
        }
    }
    SUBCASE("ordered by the device") {
        TestJob job{TestDocument({3})};
        // The callback gets the sheets in a queue and may change their order in place. With three
        // of them, swapping the ends is a full reversal.
        job.consumer.order = [](xpsSheetQueue& sheets) {
            std::swap(sheets.front(), sheets.back());
            return true;
        };
        CHECK(job.run() == "J(D(1.3 1.2 1.1 ))");
    }
}

// The choice of pages has to survive the reread between two copies, so most rows print each
// document twice.
TEST_CASE("Order and choice of pages, also in later copies") {
    cfgSettings settings;
    settings.pageOrderEnabled = settings.pageRangesEnabled = settings.docCollateEnabled = true;
    // The same pages, chosen at a stage that differs. The ranges count within each document: of
    // the one with a single page, "1,3" leaves just that page.
    auto ranges = [](const std::string& stage) {
        return F("kel:DocumentPageRanges", O("kel:SpecifiedPages", S("kel:Pages", V("1,3"))) +
                                               F("kel:Stage", O("kel:" + stage)));
    };
    // Collated, and with docCollateEnabled on, so the system itself sends each document twice.
    const std::string twice = copies("DocumentCopiesAllPages", 2) + collate("DocumentCollate");
    // Reverse order turns both the documents and their pages. In the last row the choice is made
    // before the sides are laid out, so 1.3 becomes the back of 1.1 and no gap is left for page 2.
    const std::pair<std::string, std::string> cases[] = {
        {F("psk:JobPageOrder", O("psk:Reverse")), "J(D(2.1 )D(1.3 1.2 1.1 ))"},
        {ranges("ApplicationPage") + twice, "J(D(1.1 1.3 )D(1.1 1.3 )D(2.1 )D(2.1 ))"},
        {ranges("PrinterImpression") + twice, "J(D(1.1 1.3 )D(1.1 1.3 )D(2.1 )D(2.1 ))"},
        {ranges("PrinterImpression") + duplex, "J(D(1.1 1.3 )D(2.1 - ))"},
    };
    for (const auto& [ticket, expected] : cases) {
        TestDocument document({3, 1});
        document.setTicket("job.fdseq", ticket);
        CAPTURE(ticket);
        CHECK(TestJob(document, settings).run() == expected);
    }
}

TEST_CASE("Tickets beside the package") {
    TestDocument document({1});
    // The job's own count, which has to win over the user's 7 but lose to the debug ticket's 3.
    document.setTicket("job.fdseq", copies("PageCopies", 2));
    // The page copies clash with the job's, the document copies don't. The result must mix both
    // tickets: 5 from here and 2 from the job.
    const std::string user =
        ticketXml(copies("PageCopies", 7) + copies("DocumentCopiesAllPages", 5));
    const auto stream = cmnMake<cmnStreamMem>(std::string_view(user));
    cfgCreationBlock_t creation;
    // Only a bare pointer goes into the block, so `stream` must live until the job has run.
    creation.userTicket = stream.get();
    // The user's defaults fill in what the job leaves open.
    CHECK(TestJob(document, {}, creation).run() == "J(Dx5(1.1x2 ))");

    TestFolder folder;
    folder.write("debug.xml", ticketXml(copies("PageCopies", 3)));
    // Kept in a variable because the creation block stores just the pointer to its characters.
    const std::u16string path = platformWide((folder.path / "debug.xml").string());
    // Without the user's ticket, any count that differs from the job's must come from the debug
    // ticket.
    creation.userTicket = nullptr;
    creation.debugTicket = path.c_str();
    // The most specific ticket there is. That 1.1x3 is found all the same shows that the debug
    // ticket is also laid over the tickets of pages.
    document.setTicket("1/1.fpage", copies("PageCopies", 4));
    CHECK(TestJob(document, {}, creation).run().find("1.1x3") != std::string::npos);

    // The job still asks for 2 copies and the page for 4; with the flag neither counts.
    creation.debugTicket = nullptr;
    creation.flags = cfgIgnoreTickets;
    CHECK(TestJob(document, {}, creation).run() == "J(D(1.1 ))");
}

// An orientation that only the user's ticket names is a habit and not an order, so it gives way
// where it doesn't suit the form of the page. One named by the job, the document or the page holds
// as it is.
TEST_CASE("The user's usual orientation holds for pages of that form only") {
    // Null gives an empty string, that is, a ticket without this setting.
    const auto orientation = [](const char* option) {
        return option ? F("psk:PageOrientation", O(std::string("psk:") + option)) : "";
    };
    // Width, then height. The square page fits either orientation, so there the user's choice
    // stays.
    const int upright[] = {800, 1000}, wide[] = {1000, 800}, square[] = {800, 800};
    // The four tickets stand from the weakest to the strongest. On a wide page the user's Portrait
    // becomes ptLandscape, but ReverseLandscape already suits it and stays. When the job says
    // Portrait too, the page does become ptPortrait, even though both tickets agree.
    const struct {
        const int* page;
        const char *user, *job, *document, *own;
        uint32_t expected;
    } cases[] = {
        {wide, "Portrait", {}, {}, {}, ptLandscape},
        {wide, "ReversePortrait", {}, {}, {}, ptLandscape},
        {wide, "ReverseLandscape", {}, {}, {}, ptReverseLandscape},
        {upright, "Landscape", {}, {}, {}, ptPortrait},
        {upright, "ReversePortrait", {}, {}, {}, ptReversePortrait},
        {square, "Landscape", {}, {}, {}, ptLandscape},
        {wide, "Landscape", "Portrait", {}, {}, ptPortrait},
        {wide, "Portrait", "Portrait", {}, {}, ptPortrait},
        {wide, "Portrait", {}, "Portrait", {}, ptPortrait},
        {wide, "Portrait", {}, {}, "Portrait", ptPortrait},
        {upright, "Portrait", {}, {}, "Landscape", ptLandscape},
    };
    for (const auto& c : cases) {
        // The distance from the start of the array is the number of the row.
        CAPTURE(&c - cases);
        TestDocument document({1});
        document.parts["1/1.fpage"] = pageXml("", c.page[0], c.page[1]);
        document.setTicket("job.fdseq", orientation(c.job));
        document.setTicket("1.fdoc", orientation(c.document));
        document.setTicket("1/1.fpage", orientation(c.own));
        // The 7 copies have nothing to do with orientation. They show in the output that the
        // user's ticket was really read, even where its orientation is set aside.
        const std::string user = ticketXml(copies("PageCopies", 7) + orientation(c.user));
        const auto stream = cmnMake<cmnStreamMem>(std::string_view(user));
        TestJob job(document, {}, {.userTicket = stream.get()});
        uint32_t found = 9;
        // Asks the page with the very ticket that came with its side, after all merging and
        // layout.
        job.consumer.onSide = [&](const xpsPage& page, const ptTicket* ticket) {
            found = page.orientation(ticket);
        };
        CHECK(job.run() == "J(D(1.1x7 ))");
        CHECK(found == c.expected);
    }
}

// The first run is cut off behind one page but still closed properly, and then the whole job comes
// again from its first page.
TEST_CASE("A device that wants the job again") {
    TestDocument document({2, 1});
    TestJob job(document);
    int pages = 0;
    job.consumer.onPage = [&](xpsPage&) {
        // True for the very first page only. The count lives outside the callback, so the first
        // page of the second run is number 2 and doesn't ask again.
        job.consumer.redrive = ++pages == 1;
        return true;
    };
    CHECK(job.run() == "J(D(1.1 ))J(D(1.1 1.2 )D(2.1 ))");
}

TEST_CASE("A signature that fails keeps the job from beginning, or is reported behind it") {
    auto policy = [](const char* option) {
        return F("psk:JobDigitalSignatureProcessing", O(option));
    };
    cfgSettings settings;
    settings.digitalSignaturesEnabled = true;
    TestDocument document({1});
    document.setTicket("job.fdseq", policy("psk:PrintOnlyValidSignatures"));
    // A package without signatures passes, even when only valid ones are accepted.
    CHECK(TestJob(document, settings).run() == "J(D(1.1 ))");

    // An origin that leads to no signature is still no reason to refuse the job.
    document.parts["s.origin"] = "";
    document.relate("", opcRelSignatureOrigin, "/s.origin");
    CHECK(TestJob(document, settings).run() == "J(D(1.1 ))");
    // Now a signature is named, but the relation leads to a document part, whose content type is
    // the wrong one.
    document.relate("s.origin", opcRelSignature, "/1.fdoc");
    const std::string refused = TestJob(document, settings).run();
    // No J( stands before the reset: the check is made ahead of jobBegin(), so the device got
    // nothing.
    CHECK(refused.starts_with("reset: "));
    CHECK(refused.find("Invalid content type for DigitalSignature") != std::string::npos);

    // The same broken signature under another policy.
    TestDocument reported({1});
    reported.parts["s.origin"] = "";
    reported.relate("", opcRelSignatureOrigin, "/s.origin");
    reported.relate("s.origin", opcRelSignature, "/1.fdoc");
    reported.setTicket("job.fdseq", policy("psk:PrintInvalidSignaturesWithErrorReport"));
    TestJob job(reported, settings);
    // The job prints in full, and the single event comes from the check that follows jobEnd().
    CHECK(job.run() == "J(D(1.1 ))");
    CHECK(job.log.count() == 1);
}

// The parentheses stay open in these results: after a failure neither documentEnd() nor jobEnd()
// is called, just reset().
TEST_CASE("Jobs that end early") {
    TestDocument document({3});
    SUBCASE("cancelled") {
        TestJob job(document);
        // The callback cancels but accepts its page, so 1.1 is still printed. The job stops before
        // the next page goes into the layout.
        job.consumer.onPage = [&](xpsPage&) {
            job.progress.cancel();
            return true;
        };
        CHECK(job.run() == "J(D(1.1 reset: ");
    }
    SUBCASE("refused by the device") {
        TestJob job(document);
        // A refusal logs nothing by itself, so process() adds its general event.
        job.consumer.onPage = [](xpsPage& page) { return page.number() != 2; };
        CHECK(job.run() == "J(D(1.1 reset: Processing of package failed\n");
    }
    SUBCASE("a page that is not there") {
        // Page 1 is printed first, because a page's part is opened only when its turn comes. The
        // log then has an event of its own, and the general one is not added.
        document.parts.erase("1/2.fpage");
        CHECK(TestJob(document).run() ==
              "J(D(1.1 reset: Could not open page markup part; uri: /1/2.fpage\n");
    }
    SUBCASE("another format") {
        // The start part is there, but the relationship to it has the type of OpenXPS, so it isn't
        // found and the job fails before it begins.
        document.parts["_rels/.rels"] = relationshipsXml(relationship(
            u"http://schemas.openxps.org/oxps/v1.0/fixedrepresentation", "/job.fdseq", "R1"));
        CHECK(TestJob(document).run().starts_with("reset: /_rels/.rels: Failed to retrieve"));
    }
}

TEST_CASE("Built-in profiles") {
    TestJob job{TestDocument({1})};
    // Every space that has a row in the package's table. pntSpaceNone stands for the CMYK profile
    // there.
    for (const uint32_t space :
         {pntSpaceNone, pntSpaceSrgb, pntSpaceScrgb, pntSpaceSgray, pntSpaceScgray}) {
        xpsProfile* profile = job.package.builtInProfile(space);
        // Ends the case here on null, since the next lines use the pointer.
        REQUIRE(profile);
        CHECK(profile->colorSpace() == space);
        uint64_t size = 0;
        // The inner parentheses make one expression of it, because doctest can't take apart a
        // CHECK with && in it.
        CHECK((profile->querySize(size) && size > 128));
    }
    // A space without a built-in profile gives null and not some default.
    CHECK(!job.package.builtInProfile(pntSpaceDevice));
}
