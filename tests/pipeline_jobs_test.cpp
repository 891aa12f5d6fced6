// Documents on their way through the print pipeline to the recording device, whose printer data
// are the lines of its events.

#include <doctest/doctest.h>

#include "filter/test_pipeline.h"
#include "package/relationship_types.h"
#include "platform/system.h"
#include "xps/test_document.h"

namespace {

// Sends a small document through the print pipeline with the recorder as the device's module, and
// compares what arrives at the writer. The constructor prepares printer and package, so a test
// only has to set the writer's room, if it wants less, and call run.
struct DevicePipeline : TestPipeline {
    DevicePipeline() {
        printer.data[u"Ocm"] = TestPrinter::bytes(platformWide(RECORDER));
        TestDocument document({3});
        for (const char* page : {"1/1.fpage", "1/3.fpage"}) {
            document.parts[page] =
                pageXml("<Path Fill='#336699' Data='M 1,1 H 9 V 9 H 1 Z'/>", 16, 16);
        }
        communicator.reader.data = makeArchive(document.parts);
    }
    const std::string& data() const { return communicator.writer.data; }
};

}  // namespace

TEST_CASE("all printer data reaches the pipeline, or the job has failed") {
    DevicePipeline good;
    REQUIRE(good.run() == S_OK);
    CHECK(good.printer.events.empty());
    const std::string data = good.data();
    CHECK(data.starts_with("jobBegin"));
    CHECK(data.find("jobEnd") != data.npos);

    // One byte too few, a stop early on, and no room at all: each time the run must fail and log
    // something, and the writer must hold exactly the beginning of the full data that fits.
    for (const size_t room : {data.size() - 1, size_t{20}, size_t{0}}) {
        CAPTURE(room);
        DevicePipeline full;
        full.communicator.writer.room = room;
        CHECK(full.run() == E_FAIL);
        CHECK(!full.printer.events.empty());
        CHECK(full.data() == data.substr(0, room));
    }

    DevicePipeline cancelled;
    CHECK(cancelled.run(true) == S_OK);
    CHECK(cancelled.printer.events.empty());
}
