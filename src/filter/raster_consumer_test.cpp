/*
 * Runs small made-up documents through rovConsumer and compares the events that reach the output
 * with an expected string. A page is one letter, which documentOf turns into markup; Run joins the
 * package, the colour manager and a recording output, and calling it processes the package with a
 * fresh consumer. EventOutput can also refuse one named event, so the same parts serve to check
 * the order of sides, refusals, a second delivery of the job and the printer's address.
 */
#include "filter/raster_consumer.h"

#include <doctest/doctest.h>

#include "package/relationship_types.h"
#include "raster/color_manager.h"
#include "raster/test_output.h"
#include "xps/test_document.h"

namespace {

const std::string kDuplex = F("psk:JobDuplexAllDocumentsContiguously", O("psk:TwoSidedLongEdge"));
const std::string kForceFront = F("psk:PageForceFrontSide", O("psk:ForceFrontSide"));

// Writes down the events: "?" a media query, "[" and "]" a sheet, "(" and ")" a side, "-" a blank
// side, "=" a blank sheet, "D" and "E" a document's begin and end.
struct EventOutput : TestOutputOf<rovJobOut> {
    std::string trace;
    std::string refused;  // the event that is answered with `reason`, each time
    uint32_t reason = pntOutUnspecified;
    bool manualDuplex = false;
    std::vector<uint32_t> jobFlags;
    std::vector<uint8_t> jobData;

    // The name goes into the trace before the answer, so a refused event is still seen there.
    bool event(const char* name) {
        trace += name;
        return refused == name ? fail(reason) : succeed();
    }
    bool jobBegin(ptTicket*, uint32_t, uint32_t flags) override {
        jobFlags.push_back(flags);
        return succeed();
    }
    bool jobDataWrite(const void* data, uint32_t size) override {
        const auto* const bytes = static_cast<const uint8_t*>(data);
        jobData.assign(bytes, bytes + size);
        return event("address ");
    }
    bool jobEnd() override {
        // Unlike the other events, the end of the job is refused only once: the name "J" is used
        // up here, so that the job can end when it comes again. It leaves no mark in the trace.
        const std::string before = std::exchange(refused, refused == "J" ? "" : refused);
        return before == "J" ? fail(reason) : succeed();
    }
    bool documentBegin(ptTicket*, bool, uint32_t) override { return event("D"); }
    bool documentEnd(ptTicket*) override { return event("E"); }
    bool queryMediaFormat(xpsPage&, ptTicket*) override {
        // Filled in before the event, as the placement of a page reads the media from the output.
        media.width = media.height = 100;
        media.printable = {0, 0, 100, 100};
        return event("?");
    }
    bool sheetBegin(xpsPage&, ptTicket*, uint32_t) override { return event("["); }
    bool sheetEnd() override { return event("]"); }
    bool blankSheet(xpsPage&, ptTicket*, uint32_t copies) override {
        return event("=") && (copies == 1 || event("x"));
    }
    bool sideBegin(xpsPage&, ptTicket*, bool, cmnRectInt&) override { return event("("); }
    bool sideEnd() override { return event(")"); }
    bool blankSide(xpsPage&, ptTicket*) override { return event("-"); }
    bool hasManualDuplex() override { return manualDuplex; }
};

// A letter for each page: "x" with content, "." blank, "o" with content outside of the sheet, "f"
// as "x", but on a front.
TestDocument documentOf(const std::string& pages, const std::string& ticket) {
    TestDocument document({int(pages.size())});
    document.setTicket("job.fdseq", ticket);
    for (size_t i = 0; i < pages.size(); ++i) {
        const std::string name = "1/" + std::to_string(i + 1) + ".fpage";
        const char* const place =
            pages[i] == 'o' ? "M 90,0 h 5 v 5 h -5 z" : "M 2,2 h 5 v 5 h -5 z";
        document.parts[name] = pageXml(
            pages[i] == '.' ? "" : std::string("<Path Fill='#FF0000' Data='") + place + "'/>", 16,
            16);
        if (pages[i] == 'f')
            document.setTicket(name, kForceFront);
    }
    return document;
}

struct Run {
    Run(const std::string& pages, const std::string& ticket, const cfgSettings& settings = {})
        : job(documentOf(pages, ticket), settings) {}
    bool operator()() {
        rovConsumer consumer(output, 3, colors, job.configuration, memory, job.progress);
        return job.package.process(consumer);
    }

    EventOutput output;
    TestJob job;
    pntMemMgr memory{1 << 24};
    // Declared last, because it is built from the three members above it.
    pntColorMgr colors{job.configuration, output, memory};
};

}  // namespace

TEST_CASE("sides come onto sheets") {
    const struct {
        const char* pages;
        bool twoSided;
        const char* events;
    } cases[] = {
        {"xx", false, "D?[()]?[()]E"},    {"x.x", false, "D?[()]?[-]?[()]E"},
        {"xo", false, "D?[()]?[-]E"},     {"xxx", true, "D?[()()]?[()-]E"},
        {"xfx", true, "D?[()-]?[()()]E"}, {"x.", true, "D?[()-]E"},
    };
    // Empty pages here are recognised only after the sheet has begun, so "x.x" gives a sheet with
    // a blank side, [-], and not a blank sheet, =. In "xfx" the second page is forced to a front:
    // the first sheet gets a blank back, and pages two and three share the next.
    for (const auto& [pages, twoSided, events] : cases) {
        CAPTURE(pages);
        CAPTURE(twoSided);
        Run run(pages, twoSided ? kDuplex : "");
        CHECK(run());
        CHECK(run.job.log.text() == "");
        CHECK(run.output.trace == events);
    }
    Run manual("xx", kDuplex);
    manual.output.manualDuplex = true;
    CHECK(manual());
    // When the stack is turned by hand, no drawn side may follow another directly on the same
    // sheet.
    CHECK(manual.output.trace.find("()(") == std::string::npos);
}

TEST_CASE("a refusal of the device ends the job with an event") {
    for (const char* event : {"D", "?", "[", "(", ")", "]", "-", "E"}) {
        CAPTURE(event);
        // Without a refusal these pages give D?[()-]E, so each of the listed events is met.
        Run run("x.", kDuplex);
        run.output.refused = event;
        CHECK(!run());
        CHECK(run.job.log.count() == 1);
    }
}

TEST_CASE("the device can have the job once more") {
    Run run("xxx", "");
    run.output.refused = "J";
    run.output.reason = pntOutRedrive;
    CHECK(run());
    // The whole document is sent twice, and only the second jobBegin carries the redrive flag.
    CHECK(run.output.trace == "D?[()]?[()]?[()]ED?[()]?[()]?[()]E");
    CHECK(run.output.jobFlags == std::vector<uint32_t>{0, IMO_JOBINFO_REDRIVE});
}

TEST_CASE("the printer's address goes first") {
    cfgSettings settings;
    settings.qdxEnabled = true;
    // The text has room for (596 - 12) / 2 = 292 units. One more is refused before the document
    // begins, which leaves trace and data empty.
    for (const size_t length : {292, 293}) {
        const std::string ticket =
            P("kel:JobQdxPrinterAddress", V("string", std::string(length, 'a')));
        Run run("x", ticket, settings);
        CHECK(run() == (length == 292));
        const std::vector<uint8_t>& data = run.output.jobData;
        if (length != 292) {
            CHECK(data.empty());
            CHECK(run.output.trace == "");
            continue;
        }
        REQUIRE(data.size() == 600);
        CHECK(std::vector<uint8_t>(data.begin(), data.begin() + 16) ==
              std::vector<uint8_t>{0x40, 4, 0x55, 4, 1, 0, 0, 0, 0x58, 2, 0, 0, 'a', 0, 'a', 0});
        // At full length the last letter stands directly before the closing mark.
        CHECK(std::vector<uint8_t>(data.end() - 6, data.end()) ==
              std::vector<uint8_t>{'a', 0, 0x40, 0x55, 0x40, 4});
    }
}
