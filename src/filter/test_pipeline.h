/*
 * Surrounds the print filter with simulated pipeline objects, so that a test can run it from start
 * to end in one process. TestPipeline prepares the printer and the property bag; its run makes the
 * filter through the module's entry point, initialises it and starts it. The filter takes its
 * input from TestReader and writes to TestWriter, both handed out by TestCommunicator. The counts
 * and data that these objects keep are then checked, by run itself or by the test.
 */
#pragma once

#include <doctest/doctest.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "descriptions/test_printer.h"
#include "filter/module_entry.h"
#include "foundation/test_text.h"
#include "platform/file.h"

// A print pipeline with a filter in it, for tests.

// Objects of the pipeline. They live on the stack; references are only counted.
template <class... Interfaces>
class TestObject : public Interfaces... {
  public:
    // Starts at zero, and nothing is destroyed when it comes back to zero, so run can read it
    // after the filter is gone.
    int references = 0;
    // Tries each listed interface and casts to the one whose id matches, which gives the address
    // of that base. A match adds one reference; an id that is not listed gets null and
    // E_NOINTERFACE.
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
struct TestReader : TestObject<IPrintReadStream> {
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
        // Every third call brings nothing, even before the end. If enough is asked for, 2500 bytes
        // arrive as 1000, 1000, 0 and 500, the last with isEnd set, so a caller must go by isEnd
        // and not by an empty read.
        const size_t piece = ++calls % 3 == 0 ? 0 : 1000;
        *read = ULONG(std::min({size_t{count}, piece, data.size() - position}));
        std::copy_n(data.data() + position, *read, static_cast<char*>(buffer));
        position += *read;
        *isEnd = position == data.size();
        return S_OK;
    }
};

// Takes a few bytes at a time, up to a limit.
struct TestWriter : TestObject<IPrintWriteStream, IPrintWriteStreamFlush> {
    std::string data;
    size_t room = SIZE_MAX;
    int closed = 0;

    HRESULT WriteBytes(const void* buffer, ULONG count, ULONG* written) override {
        *written = ULONG(std::min({size_t{count}, size_t{7}, room - data.size()}));
        data.append(static_cast<const char*>(buffer), *written);
        // A short write is a success; only a write that could take nothing of what it was given
        // fails. With a room of 10, large writes take 7 bytes, then 3, and the next one fails.
        return *written || !count ? S_OK : E_FAIL;
    }
    void Close() override { ++closed; }
    HRESULT FlushData() override { return S_OK; }
    // The two interfaces have a base each.
    HRESULT QueryInterface(const GUID& id, void** object) override {
        return TestObject::QueryInterface(id, object);
    }
};

struct TestCommunicator : TestObject<IInterFilterCommunicator> {
    TestReader reader;
    TestWriter writer;
    HRESULT RequestReader(void** object) override {
        reader.AddRef();
        *object = static_cast<IUnknown*>(&reader);
        return S_OK;
    }
    HRESULT RequestWriter(void** object) override {
        // Both interfaces bring an IUnknown of their own, so the cast goes by way of one of them
        // to be unambiguous.
        writer.AddRef();
        *object = static_cast<IUnknown*>(static_cast<IPrintWriteStream*>(&writer));
        return S_OK;
    }
};

struct TestProperties : TestObject<IPrintPipelinePropertyBag> {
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

struct TestControl : TestObject<IPrintPipelineManagerControl> {
    // Stays S_OK unless the filter asks for a shutdown. As run compares it with the result of
    // StartOperation, a failed operation must have asked with the same code.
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

struct TestLoggingPrinter : TestPrinter {
    std::vector<std::string> events;
    void logged(uint32_t, uint32_t, std::u16string_view text) override {
        events.push_back(platformNarrow(text));
    }
};

inline std::u16string testTemporary(const char* name) {
    std::u16string folder;
    REQUIRE(platformTemporaryFolder(folder) == ERROR_SUCCESS);
    return folder + platformWide(name);
}

inline std::string testContentOf(std::u16string_view path) {
    std::ifstream file(platformNativePath(path));
    return {std::istreambuf_iterator<char>(file), {}};
}

inline platformPointer<IPrintPipelineFilter> testMakeFilter() {
    void* object = nullptr;
    REQUIRE(DllGetClassObject(platformFilterClass, IPrintPipelineFilter::id, &object) == S_OK);
    return platformPointer(static_cast<IPrintPipelineFilter*>(object));
}

// A filter in its pipeline, with a printer that takes any data or only documents.
struct TestPipeline {
    explicit TestPipeline(bool passesThrough = true) {
        if (passesThrough) {
            const std::u16string path = testTemporary("pass_cfg.xml");
            // The stream is a temporary: it closes the file at the end of the statement, before
            // the filter can read it.
            std::ofstream(platformNativePath(path))
                << "<DeviceCapabilities><PrintCapabilities><Header><VendorExtension>"
                   "<XpsFilterConfiguration><General><Options><NonXpsPassthrough Enable='true'/>"
                   "</Options></General></XpsFilterConfiguration></VendorExtension></Header>"
                   "</PrintCapabilities></DeviceCapabilities>";
            printer.files.dependent = {path};
        }
        // The handle is the address of the member printer, so the pipeline must not be copied or
        // moved after this.
        properties.numbers = {{u"PrinterHandle", reinterpret_cast<uintptr_t>(&printer)},
                              {u"ProgressReport", 0},
                              {u"PrintJobId", 7},
                              {u"UserSecurityToken", 0},
                              {u"PrinterName", 0}};
    }

    HRESULT run(bool cancelled = false) {
        {
            // The filter goes away at the end of this block, or the references would still be
            // counted below. The calls of Close and FilterFinished add up over the pipeline's
            // life, so run fits once for each object.
            const auto filter = testMakeFilter();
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

    TestLoggingPrinter printer;
    TestCommunicator communicator;
    TestProperties properties;
    TestControl control;
    HRESULT result = E_FAIL;
};
