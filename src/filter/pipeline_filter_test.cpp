#include "filter/pipeline_filter.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <fstream>
#include <string>

#include "config/readers/test_printer.h"
#include "filter/module_entry.h"
#include "filter/pipeline_streams.h"
#include "foundation/test_text.h"
#include "platform/file.h"
#include "platform/system.h"

namespace {

// Objects of the pipeline. They live on the stack; references are only counted.
template <class... Interfaces>
class Object : public Interfaces... {
  public:
    int references = 0;
    HRESULT QueryInterface(const GUID& id, void** object) override {
        *object = nullptr;
        ((id == Interfaces::id ? void(*object = static_cast<Interfaces*>(this)) : void()), ...);
        references += *object != nullptr;
        return *object ? S_OK : E_NOINTERFACE;
    }
    ULONG AddRef() override { return ULONG(++references); }
    ULONG Release() override { return ULONG(--references); }
};

// Brings data in small pieces, now and then none at all.
struct Reader : Object<IPrintReadStream> {
    std::string data;
    size_t position = 0;
    int calls = 0;
    int seeks = 0;

    HRESULT Seek(int64_t offset, uint32_t, uint64_t*) override {
        ++seeks;
        position = size_t(offset);
        return S_OK;
    }
    HRESULT ReadBytes(void* buffer, ULONG count, ULONG* read, BOOL* isEnd) override {
        const size_t piece = ++calls % 3 == 0 ? 0 : 1000;
        *read = ULONG(std::min({size_t{count}, piece, data.size() - position}));
        std::copy_n(data.data() + position, *read, static_cast<char*>(buffer));
        position += *read;
        *isEnd = position == data.size();
        return S_OK;
    }
};

// Takes a few bytes at a time, up to a limit.
struct Writer : Object<IPrintWriteStream, IPrintWriteStreamFlush> {
    std::string data;
    size_t room = SIZE_MAX;
    int closed = 0;

    HRESULT WriteBytes(const void* buffer, ULONG count, ULONG* written) override {
        *written = ULONG(std::min({size_t{count}, size_t{7}, room - data.size()}));
        data.append(static_cast<const char*>(buffer), *written);
        return *written || !count ? S_OK : E_FAIL;
    }
    void Close() override { ++closed; }
    HRESULT FlushData() override { return S_OK; }
    // The two interfaces have a base each.
    HRESULT QueryInterface(const GUID& id, void** object) override {
        return Object::QueryInterface(id, object);
    }
};

struct Communicator : Object<IInterFilterCommunicator> {
    Reader reader;
    Writer writer;
    HRESULT RequestReader(void** object) override {
        reader.AddRef();
        *object = static_cast<IUnknown*>(&reader);
        return S_OK;
    }
    HRESULT RequestWriter(void** object) override {
        writer.AddRef();
        *object = static_cast<IUnknown*>(static_cast<IPrintWriteStream*>(&writer));
        return S_OK;
    }
};

struct Properties : Object<IPrintPipelinePropertyBag> {
    std::map<std::u16string, uint64_t> numbers;
    HRESULT AddProperty(const char16_t*, const VARIANT*) override { return E_NOTIMPL; }
    BOOL DeleteProperty(const char16_t*) override { return false; }
    HRESULT GetProperty(const char16_t* name, VARIANT* value) override {
        const auto found = numbers.find(name);
        if (found == numbers.end())
            return E_INVALIDARG;
        value->vt = VT_I8;
        value->ullVal = found->second;
        return S_OK;
    }
};

struct Control : Object<IPrintPipelineManagerControl> {
    HRESULT shutdown = S_OK;
    int finished = 0;
    HRESULT RequestShutdown(HRESULT reason, IUnknown*) override {
        shutdown = reason;
        return S_OK;
    }
    HRESULT FilterFinished() override {
        ++finished;
        return S_OK;
    }
};

struct LoggingPrinter : TestPrinter {
    std::vector<std::string> events;
    void logged(uint32_t, uint32_t, std::u16string_view text) override {
        events.push_back(platformNarrow(text));
    }
};

std::u16string temporary(const char* name) {
    std::u16string folder;
    REQUIRE(platformTemporaryFolder(folder) == ERROR_SUCCESS);
    return folder + platformWide(name);
}

std::string contentOf(std::u16string_view path) {
    std::ifstream file(platformNativePath(path));
    return {std::istreambuf_iterator<char>(file), {}};
}

platformPointer<IPrintPipelineFilter> makeFilter() {
    void* object = nullptr;
    REQUIRE(DllGetClassObject(platformFilterClass, IPrintPipelineFilter::id, &object) == S_OK);
    return platformPointer(static_cast<IPrintPipelineFilter*>(object));
}

// A filter in its pipeline, with a printer that takes any data or only documents.
struct Pipeline {
    explicit Pipeline(bool passesThrough = true) {
        if (passesThrough) {
            const std::u16string path = temporary("pass_cfg.xml");
            std::ofstream(platformNativePath(path))
                << "<DeviceCapabilities><PrintCapabilities><Header><VendorExtension>"
                   "<XpsFilterConfiguration><General><Options><NonXpsPassthrough Enable='true'/>"
                   "</Options></General></XpsFilterConfiguration></VendorExtension></Header>"
                   "</PrintCapabilities></DeviceCapabilities>";
            printer.files.dependent = {path};
        }
        properties.numbers = {{u"PrinterHandle", reinterpret_cast<uintptr_t>(&printer)},
                              {u"ProgressReport", 0},
                              {u"PrintJobId", 7},
                              {u"UserSecurityToken", 0},
                              {u"PrinterName", 0}};
    }

    HRESULT run(bool cancelled = false) {
        {
            const auto filter = makeFilter();
            REQUIRE(filter->InitializeFilter(&communicator, &properties, &control) == S_OK);
            if (cancelled)
                filter->ShutdownOperation();
            result = filter->StartOperation();
        }
        CHECK(communicator.reader.references == 0);
        CHECK(communicator.writer.references == 0);
        CHECK(communicator.writer.closed == 1);
        CHECK(control.finished == 1);
        CHECK(control.shutdown == result);
        CHECK(DllCanUnloadNow() == S_OK);
        return result;
    }

    LoggingPrinter printer;
    Communicator communicator;
    Properties properties;
    Control control;
    HRESULT result = E_FAIL;
};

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
        const auto filter = makeFilter();
        CHECK(DllCanUnloadNow() == S_FALSE);
        CHECK(filter->StartOperation() == E_FAIL);  // nobody has initialized it
    }
    CHECK(DllCanUnloadNow() == S_OK);
}

TEST_CASE("data that is no document passes through where the printer takes it") {
    for (const std::string& data : {kText, std::string("PK"), std::string()}) {
        CAPTURE(data.size());
        Pipeline passing;
        passing.communicator.reader.data = data;
        CHECK(passing.run() == S_OK);
        CHECK(passing.communicator.writer.data == data);
        CHECK(passing.printer.events.empty());

        Pipeline refusing(false);
        refusing.communicator.reader.data = data;
        CHECK(refusing.run() == E_FAIL);
        CHECK(refusing.printer.events == std::vector<std::string>{"The data is no XPS document"});
    }
    // The last byte isn't taken.
    Pipeline full;
    full.communicator.reader.data = kText;
    full.communicator.writer.room = kText.size() - 1;
    CHECK(full.run() == E_FAIL);
    CHECK(full.printer.events.size() == 1);

    Pipeline cancelled;
    cancelled.communicator.reader.data = kText;
    CHECK(cancelled.run(true) == S_OK);
    CHECK(cancelled.communicator.writer.data.empty());
    CHECK(cancelled.printer.events.empty());
}

TEST_CASE("the job's data is copied to a file that the printer names") {
    Pipeline pipeline;
    pipeline.communicator.reader.data = kText;
    const std::u16string path = temporary("capture");
    pipeline.printer.data[u"DebugCapture"] = TestPrinter::bytes(path + u"%d");
    CHECK(pipeline.run() == S_OK);
    CHECK(pipeline.communicator.writer.data == kText);
    CHECK(contentOf(path + u"7") == kText);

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

TEST_CASE("the pipeline's input can be positioned") {
    Reader reader;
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
