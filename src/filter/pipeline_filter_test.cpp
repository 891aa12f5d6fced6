#include "filter/pipeline_filter.h"

#include <doctest/doctest.h>

#include <string>

#include "filter/pipeline_streams.h"
#include "filter/test_pipeline.h"

namespace {

const std::string kText(5000, 'x');

}  // namespace

TEST_CASE("the module hands out one class of objects") {
    void* object = nullptr;
    CHECK(DllGetClassObject(IID_IUnknown, IPrintPipelineFilter::id, &object) ==
          CLASS_E_CLASSNOTAVAILABLE);
    CHECK(DllGetClassObject(platformFilterClass, IPrintReadStream::id, &object) == E_NOINTERFACE);
    CHECK(!object);
    CHECK(DllCanUnloadNow() == S_OK);
    {
        const auto filter = testMakeFilter();
        CHECK(DllCanUnloadNow() == S_FALSE);
        CHECK(filter->StartOperation() == E_FAIL);  // nobody has initialized it
    }
    CHECK(DllCanUnloadNow() == S_OK);
}

TEST_CASE("data that is no document passes through where the printer takes it") {
    for (const std::string& data : {kText, std::string("PK"), std::string()}) {
        CAPTURE(data.size());
        TestPipeline passing;
        passing.communicator.reader.data = data;
        CHECK(passing.run() == S_OK);
        CHECK(passing.communicator.writer.data == data);
        CHECK(passing.printer.events.empty());

        TestPipeline refusing(false);
        refusing.communicator.reader.data = data;
        CHECK(refusing.run() == E_FAIL);
        CHECK(refusing.printer.events == std::vector<std::string>{"The data is no XPS document"});
    }
    // The last byte isn't taken.
    TestPipeline full;
    full.communicator.reader.data = kText;
    full.communicator.writer.room = kText.size() - 1;
    CHECK(full.run() == E_FAIL);
    CHECK(full.printer.events.size() == 1);

    TestPipeline cancelled;
    cancelled.communicator.reader.data = kText;
    CHECK(cancelled.run(true) == S_OK);
    CHECK(cancelled.communicator.writer.data.empty());
    CHECK(cancelled.printer.events.empty());
}

TEST_CASE("the job's data is copied to a file that the printer names") {
    TestPipeline pipeline;
    pipeline.communicator.reader.data = kText;
    const std::u16string path = testTemporary("capture");
    pipeline.printer.data[u"DebugCapture"] = TestPrinter::bytes(path + u"%d");
    CHECK(pipeline.run() == S_OK);
    CHECK(pipeline.communicator.writer.data == kText);
    CHECK(testContentOf(path + u"7") == kText);

    const std::pair<const char16_t*, const char16_t*> cases[] = {
        {u"c:\\a", u"c:\\a"}, {u"a%d", u"a7"}, {u"%u-%i.xps", u"12-7.xps"},
        {u"%s%n", u""},       {u"a%", u""},    {u"%d%d%d", u""},
        {u"%5d", u""},        {u"", u""}};
    for (const auto& [value, expected] : cases) {
        CAPTURE(platformNarrow(value));
        CHECK(xpsCapturePath(value, 12, 7) == expected);
    }
    CHECK(xpsCapturePath(std::u16string(259, u'x') + u"%d", 12, 7).empty());
}

TEST_CASE("a writer that once took nothing gets nothing more") {
    struct : TestWriter {
        bool isFull = true;
        HRESULT WriteBytes(const void* buffer, ULONG count, ULONG* written) override {
            *written = 0;
            return std::exchange(isFull, false) ? S_OK
                                                : TestWriter::WriteBytes(buffer, count, written);
        }
    } writer;
    xpsFilterWriteStream stream(writer, nullptr);
    CHECK(!stream.writeAll("lost", 4));
    CHECK(!stream.writeAll("rest", 4));
    CHECK(!stream.flush());
    CHECK(writer.data.empty());
}

TEST_CASE("the pipeline's input can be positioned") {
    TestReader reader;
    for (int i = 0; i < 9000; ++i)
        reader.data += char(i % 251);
    cmnProgress progress;
    xpsFilterReadStream stream(reader, progress);
    char buffer[200];
    const auto at = [&](int64_t offset, uint32_t origin) {
        const int64_t position = stream.seek(offset, origin);
        uint32_t got = 0;
        REQUIRE(stream.read(buffer, 1, &got));
        CHECK((position == 9000 ? got == 0 : buffer[0] == char(position % 251)));
        return position;
    };
    REQUIRE(stream.readAll(buffer, 100));
    CHECK(at(-60, cmnFromCurrent) == 40);
    CHECK(reader.position == 41);  // nothing was read anew
    CHECK(at(5000, cmnFromBegin) == 5000);
    CHECK(at(0, cmnFromEnd) == 9000);
    CHECK(at(-1, cmnFromEnd) == 8999);
    CHECK(stream.seek(9001, cmnFromBegin) == -1);
    CHECK(stream.seek(-1, cmnFromBegin) == -1);
    CHECK(at(3, cmnFromBegin) == 3);

    progress.cancel();
    uint32_t got = 1;
    CHECK(!stream.read(buffer, 1, &got));
    CHECK(got == 0);
    CHECK(stream.seek(0, cmnFromBegin) == -1);
    CHECK(stream.error() == cmnErrorAborted);
}
