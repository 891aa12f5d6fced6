// Whole jobs through a device module, the recording one, which writes down each call.

#include <doctest/doctest.h>

#include <fstream>
#include <map>
#include <set>
#include <sstream>

#include "descriptions/test_printer.h"
#include "filter/job.h"
#include "foundation/file_streams.h"
#include "foundation/progress.h"
#include "package/relationship_types.h"
#include "platform/file.h"
#include "platform/system.h"
#include "platform/thread.h"
#include "xps/test_document.h"

namespace {

const std::string kDuplex = F("psk:JobDuplexAllDocumentsContiguously", O("psk:TwoSidedLongEdge"));

// A letter for each page: "." blank, any other a shape that comes further down the page the later
// the letter is in the alphabet.
std::string documentOf(const std::string& pages, const std::string& ticket = "") {
    TestDocument document({int(pages.size())});
    document.setTicket("job.fdseq", ticket);
    for (size_t i = 0; i < pages.size(); ++i) {
        // The top is ten times the letter's place: a starts at 0, b at 10, c at 20, with shapes 9
        // high that do not touch the next letter's. pagesOf turns the top back into the letter. On
        // a page 96 high, i is the last letter that fits whole. For a dot the number is
        // meaningless, but then the shapes are not used.
        const std::string top = "," + std::to_string(10 * (pages[i] - 'a')) + " h 20 v 9 h -20 z'";
        const std::string shapes = "<Path Fill='#336699' Data='M 10" + top +
                                   "/><Canvas Opacity='0.5'>" + "<Path Fill='#FF0000' Data='M 20" +
                                   top + "/><Path Fill='#00FF00' Data='M 25" + top + "/></Canvas>";
        document.parts["1/" + std::to_string(i + 1) + ".fpage"] =
            pageXml(pages[i] == '.' ? "" : shapes, 96, 96);
    }
    return makeArchive(document.parts);
}

// Runs one document as often as a test likes. The settings stay between runs and may be changed
// there; the streams, the configuration and the progress are new for each run, and the results are
// those of the last one.
class Job : public TestPrinter {
  public:
    explicit Job(std::string document) : document_(std::move(document)) {
        REQUIRE(platformTemporaryFolder(folder_) == ERROR_SUCCESS);
        settings.bandMemorySize = 96 * 3 * 24;
    }
    void logged(uint32_t, uint32_t, std::u16string_view text) override {
        events += platformNarrow(text) + "\n";
    }

    // With settings of the recorder.
    bool run(const std::string& recorder = "") {
        // Otherwise a run that ends before the module writes anything would show the calls of the
        // run before. With no file to read, calls becomes empty.
        platformFileDelete(folder_ + u"calls.txt");
        events.clear();
        cancelled = false;
        // The recorder gets its options in place of a printer name, as one list divided by
        // semicolons. A later run starts from the same two options again, so nothing that a test
        // passes carries over.
        const std::u16string text = platformWide("files=none;out=" + platformNarrow(folder_) +
                                                 (recorder.empty() ? "" : ";") + recorder);
        const std::u16string module = platformWide(RECORDER);
        cfgCreationBlock_t block = creation();
        // The block holds bare pointers into these two strings, which therefore must live until
        // the job is done.
        block.printerName = text.c_str();
        block.deviceModule = module.c_str();
        TestConfiguration configuration(settings, block);
        const auto input = cmnMake<cmnStreamMem>(std::string_view(document_));
        const auto output = cmnMake<cmnStreamMemGrow>();
        cmnProgress progress;
        const bool good =
            XpsProcess(input.get(), output.get(), 1, &configuration, nullptr, &progress);
        // Taken over here because the progress ends with this function.
        cancelled = progress.cancelled();
        data = output->text();
        std::ifstream file(platformNarrow(folder_) + "calls.txt", std::ios::binary);
        calls.assign(std::istreambuf_iterator<char>(file), {});
        return good;
    }

    cfgSettings settings;
    std::string data;   // for the printer: the lines of the events
    std::string calls;  // all lines
    std::string events;
    bool cancelled = false;

  private:
    const std::string document_;
    std::u16string folder_;
};

// A newline at the end adds no empty line, and an empty text gives no lines.
std::vector<std::string> linesOf(const std::string& text) {
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);)
        lines.push_back(line);
    return lines;
}

std::string nameOf(const std::string& line) {
    // A line without a space is a name as a whole, for find then gives npos.
    return line.substr(0, line.find(' '));
}

// The names of the calls, each once where it is repeated.
std::string order(const std::string& text) {
    std::string names, last;
    for (const std::string& line : linesOf(text)) {
        const std::string name = nameOf(line);
        // Only neighbors are joined: band, band, sideEnd, band becomes "band sideEnd band". A call
        // that comes back after another one is therefore still seen.
        if (name != last)
            names += (names.empty() ? "" : " ") + name;
        last = name;
    }
    return names;
}

// The side rectangles, when sides are cut to their content: what page each side is.
std::string pagesOf(const std::string& text) {
    std::string pages;
    for (const std::string& line : linesOf(text)) {
        int top;
        // The left edge is skipped and the top is read: a top from 20 to 29 gives c. The prefixes
        // also match the calls that end in Ex. A sheet's end adds a space, so "ab c. " is two
        // sheets, the second with a blank back.
        if (line.starts_with("sideBegin") &&
            sscanf(line.c_str() + line.find("rect="), "rect=%*d,%d", &top) == 1)
            pages += char('a' + top / 10);
        else if (line.starts_with("blankSide"))
            pages += '.';
        else if (line.starts_with("blankSheet"))
            pages += '=';
        else if (line.starts_with("sheetEnd"))
            pages += ' ';
    }
    return pages;
}

}  // namespace

TEST_CASE("a device module is called in order") {
    Job job(documentOf("a.b"));
    REQUIRE(job.run());
    CHECK(job.events == "");
    CHECK(order(job.calls) ==
          "ImoInitializeEx query.OPTIONS query.CAPS jobBeginEx query.CAPS documentBeginEx "
          "query.CAPS query.OPTIONS query.BAND_SIZE_MAX query.OVERSTRIKE_PCT "
          "query.MEDIA_FORMAT sheetBeginEx query.BAND_SIZE_MAX sideBeginEx solidTextureEx "
          "imageTextureEx band sideEnd sheetEnd "
          "query.MEDIA_FORMAT sheetBeginEx query.BAND_SIZE_MAX blankSideEx sheetEnd "
          "query.MEDIA_FORMAT sheetBeginEx query.BAND_SIZE_MAX sideBeginEx imageTextureEx band "
          "sideEnd sheetEnd documentEndEx jobEnd ImoDeinitialize");

    // Three pages take two sheets: the blank page is the back of a, and a blank side fills the
    // back of b.
    const std::string twoSided =
        "sheetBegin sideBegin band sideEnd blankSide sheetEnd "
        "sheetBegin sideBegin band sideEnd blankSide sheetEnd documentEnd jobEnd";
    Job duplex(documentOf("a.b", kDuplex));
    // With the extended calls taken away, the plain ones must come in their place and in the same
    // order.
    REQUIRE(
        duplex.run("with=positional;without=jobBeginEx,documentBeginEx,documentEndEx,sheetBeginEx,"
                   "blankSheetEx,sideBeginEx,blankSideEx"));
    CHECK(order(duplex.data) == "jobBegin documentBegin " + twoSided);
    CHECK(duplex.data.find("duplex=2") != std::string::npos);

    // Blank sides are drawn for a module that knows none.
    REQUIRE(duplex.run("without=blankSideEx,blankSheetEx;with=bands"));
    // Each blank side of the two sheets now shows up as a side with a band of its own.
    CHECK(order(duplex.data) ==
          "jobBeginEx documentBeginEx sheetBeginEx sideBeginEx band sideEnd sideBeginEx band "
          "sideEnd sheetEnd sheetBeginEx sideBeginEx band sideEnd sideBeginEx band sideEnd "
          "sheetEnd documentEndEx jobEnd");
    CHECK(duplex.calls.ends_with("ImoDeinitialize\n"));  // no memory of bands is out

    // A module may offer nothing at all.
    REQUIRE(
        duplex.run("format=rgb24;without=query,band,jobEnd,sheetEnd,sideEnd,jobBeginEx,"
                   "documentBeginEx,documentEndEx,sheetBeginEx,sideBeginEx,blankSideEx,"
                   "blankSheetEx,solidTextureEx,imageTextureEx,convertColor,convertImage"));
    CHECK(duplex.events == "");
}

TEST_CASE("bands are the same with a thread of their own") {
    // With one processor the test ends here and compares nothing.
    if (platformProcessorCount() < 2)
        return;
    for (const char* recorder : {"", "with=bands,colors;format=cmyk32", "data=pixels"}) {
        CAPTURE(recorder);
        Job job(documentOf("a.bcz", kDuplex));
        REQUIRE(job.run(recorder));
        const std::string expected = job.data;
        // Two empty outputs would be equal as well, so the first must hold something worth
        // comparing.
        CHECK(expected.size() > 1000);
        // The job is the same but for this setting, which makes the first run the measure for the
        // second.
        job.settings.rovAsyncBandingEnabled = true;
        REQUIRE(job.run(recorder));
        CHECK(job.data == expected);
        CHECK(job.calls.ends_with("ImoDeinitialize\n"));
    }
}

// Each call fails in turn, at its first and at its last time.
TEST_CASE("a failure or cancel of any call ends the job") {
    // These failures have no consequences: what they are about has a usual answer, or is over.
    const std::set<std::string> harmless = {"query.OPTIONS:1",       "query.CAPS:2",
                                            "query.BAND_SIZE_MAX:4", "ImoDeinitialize:1",
                                            "profileRemove:1",       "profileRemove:5"};
    for (const bool async : {false, true}) {
        Job job(documentOf("a.b", kDuplex));
        job.settings.rovAsyncBandingEnabled = async;
        const std::string recorder = "with=bands,colors";
        // A run without failures tells which calls there are and how often each comes. The numbers
        // hold for the runs below because they use the same job and the same recorder options.
        REQUIRE(job.run(recorder));
        std::map<std::string, int> counts;
        for (const std::string& line : linesOf(job.calls))
            ++counts[nameOf(line)];
        CHECK(counts.size() > 20);
        for (const auto& [name, count] : counts) {
            // The set keeps a call that comes only once from being tried twice; for a count of 5
            // the times are 1 and 5.
            for (const int call : std::set<int>{1, count}) {
                const std::string place = name + ":" + std::to_string(call);
                CAPTURE(async);
                CAPTURE(place);
                const bool matters = !harmless.count(place);
                // A failure that matters must both fail the job and leave an event; a harmless one
                // must do neither.
                CHECK(job.run(recorder + ";fail=" + place) == !matters);
                CHECK(job.events.empty() == !matters);
                CHECK(job.events.find("Processing of package") == std::string::npos);
                CHECK(!job.cancelled);
                // Whatever fails, the module is still closed last. If closing is itself what
                // fails, its line ends with the result -1. A module that failed to initialize is
                // left out of this check.
                if (name != "ImoInitializeEx")
                    CHECK(job.calls.ends_with(name == "ImoDeinitialize" ? "-1\n"
                                                                        : "ImoDeinitialize\n"));
                // A query that fails may have a usual answer, but a cancel from it still has to
                // end the job, so queries go on to the second part even when they are harmless.
                if (!matters && !name.starts_with("query"))
                    continue;
                // The third field is the result that the call gives. With -12 the job counts as
                // cancelled, except at ImoInitializeEx, where it is a plain failure.
                CHECK(!job.run(recorder + ";fail=" + place + ":-12"));
                CHECK(job.cancelled == (name != "ImoInitializeEx"));
                CHECK(job.events.starts_with("The device has cancelled") == job.cancelled);
            }
        }
    }
    Job job(documentOf("a"));
    // The module's result of -8 is reported without its sign, as err: 8.
    CHECK(!job.run("fail=query.BAND_SIZE_MAX:1:-8"));
    CHECK(job.events.starts_with("Failed to query device; query: 2, err: 8\n"));
}

TEST_CASE("a device may want the job again") {
    for (const char* event : {"sheetEnd", "documentEndEx", "jobEnd"}) {
        CAPTURE(event);
        Job job(documentOf("ab"));
        // Here a result of -13 does not fail the job but has it sent again, which the second
        // jobBeginEx shows by its flags. Sides of the first attempt may stand in the data already,
        // so only the end of it is compared.
        REQUIRE(job.run("answer.CAPS=0x80;fail=" + std::string(event) + ":1:-13"));
        CHECK(job.events == "");
        CHECK(job.data.find("jobBeginEx flags=0x2") != std::string::npos);
        CHECK(pagesOf(job.data).ends_with("a b "));
    }
}

TEST_CASE("a device may rearrange the sides") {
    // The order names sides from 0. A side may come twice or be left out, b asks for a blank, and
    // an empty order changes nothing. On two-sided sheets a side keeps its face: in "0,2" both are
    // fronts, so each takes a sheet and gets a blank back. In "1,0" the back b comes first behind
    // a blank front, then a takes a new sheet.
    const struct {
        const char* pages;
        const char* order;
        bool twoSided;
        const char* printed;
    } cases[] = {
        {"abc", "2,1,0", false, "c b a "},   {"abc", "0,0,2", false, "a a c "},
        {"abc", "b,1", false, "=b "},        {"abc", "", true, "ab c. "},
        {"abcd", "2,3,0,1", true, "cd ab "}, {"abcd", "0,2", true, "a. c. "},
        {"abcd", "1,0", true, ".b a. "},
    };
    for (const auto& [pages, order, twoSided, printed] : cases) {
        CAPTURE(pages);
        CAPTURE(order);
        Job job(documentOf(pages, twoSided ? kDuplex : ""));
        CHECK(job.run("answer.CAPS=0x80;answer.OPTIONS=0x10;order=" + std::string(order)));
        CHECK(job.events == "");
        CHECK(pagesOf(job.data) == printed);
    }
    Job job(documentOf("ab"));
    // Two pages have the sides 0 and 1, so 7 must fail the job.
    CHECK(!job.run("answer.OPTIONS=0x10;order=0,7"));
    CHECK(job.events.find("a side that there is not") != std::string::npos);
}

TEST_CASE("two-sided jobs take as many sheets as they need") {
    // Forced to the front, b cannot be the back of a and takes a second sheet.
    const std::string front = F("psk:PageForceFrontSide", O("psk:ForceFrontSide"));
    const std::string twice =
        Init("psk:DocumentCopiesAllPages", V(2)) + F("psk:DocumentCollate", O("psk:Uncollated"));
    // This is 0x80 with bit 20 added. With that bit the backs that nothing is printed on are not
    // sent at all: two copies of a give "a a " instead of "a. a. ". A blank front is still sent,
    // as the last case shows.
    const std::string leavesBackOut = "answer.CAPS=0x100080";
    const struct {
        const char* pages;
        std::string ticket;
        std::string recorder;
        const char* printed;
    } cases[] = {
        {"ab", front, "answer.CAPS=0x80", "a. b. "},
        {"a", twice, "answer.CAPS=0x80", "a. a. "},
        {"a", twice, leavesBackOut, "a a "},
        {".", twice, leavesBackOut, ". . "},
    };
    for (const auto& [pages, ticket, recorder, printed] : cases) {
        CAPTURE(recorder);
        Job job(documentOf(pages, kDuplex + ticket));
        CHECK(job.run(recorder));
        CHECK(pagesOf(job.data) == printed);
    }
}

TEST_CASE("print tickets reach modules that want them") {
    Job job(documentOf("a", kDuplex));
    REQUIRE(job.run("answer.OPTIONS=0x80"));
    for (const std::string& line : linesOf(job.data)) {
        // Lines without the field are passed over; in the others what follows it must not begin
        // with 0.
        if (const size_t at = line.find("ticket="); at != std::string::npos) {
            CAPTURE(line);
            CHECK(!line.substr(at).starts_with("ticket=0"));
        }
    }
}

// The depth grows until it is refused, so that the deepest page that is taken is drawn.
TEST_CASE("nesting that the caller's stack cannot hold is refused") {
    const std::string shape = "<Path Fill='#80FF0000' Data='M 0,0 h 9 v 9 z'/>";
    const std::string brush =
        "<VisualBrush Opacity='0.99' TileMode='Tile' Viewbox='0,0,9,9' Viewport='0,0,8.9,9' "
        "ViewboxUnits='Absolute' ViewportUnits='Absolute'><VisualBrush.Visual>";
    // The stack is in bytes: 512 << 10 is 512 KiB and 2 << 20 is 2 MiB. The depth grows by step
    // and has to reach enough. With 20 and 4, the depths 4, 8, 12, 16 and 20 must all print; with
    // 995 and 995, the first try must already succeed.
    const struct {
        std::string begin, end;
        size_t stack;
        int enough, step;
    } cases[] = {
        {"<Canvas Opacity='0.999'>" + shape, "</Canvas>", 512 << 10, 20, 4},
        {"<Canvas Opacity='0.999'>" + shape, "</Canvas>", 2 << 20, 250, 50},
        {"<Canvas Opacity='0.999'>" + shape, "</Canvas>", 8 << 20, 995, 995},
        {"<Path Opacity='0.99' Fill='#00FF00' Data='M 0,0 h 9 v 9 z'><Path.OpacityMask>" + brush,
         "</VisualBrush.Visual></VisualBrush></Path.OpacityMask></Path>", 512 << 10, 4, 1},
    };
    for (const auto& c : cases) {
        CAPTURE(c.stack);
        std::string events;
        // Wraps the content from the inside out, once for each level, and tells whether the job
        // succeeds. The document is built on the test's own stack; only the run happens on the
        // thread with the small one.
        const auto prints = [&](int depth) {
            std::string content = shape;
            for (int i = 0; i < depth; ++i)
                content = c.begin + content + c.end;
            TestDocument document({1});
            document.parts["1/1.fpage"] = pageXml(content, 16, 16);
            Job job(makeArchive(document.parts));
            bool good = false;
            platformThread thread;
            REQUIRE(thread.start([&] { good = job.run(); }, c.stack));
            // Both the result and the events are written by the thread, so they may be read only
            // after this.
            thread.join();
            events = job.events;
            return good;
        };
        int depth = 0;
        // Stops at the first depth that is refused. So depth is the last one that printed, and
        // events are those of the refusal, which is what the check of the message below relies on.
        while (prints(depth + c.step))
            depth += c.step;
        CHECK(depth >= c.enough);
        CHECK(events.find("nested too deeply") != std::string::npos);
        // Far beyond the limit the answer must still be a refusal, not a crash. A depth of 20 is
        // followed by 995 and one of 995 by 1990.
        CHECK(!prints(std::max(995, 2 * depth)));
    }
}
