/*
 * Checks where a device module comes from and that it can be started and ended, with the recorder
 * module as the one to load. The first case drives a provider by hand; the others pass
 * configurations to ProviderLocate and look at the provider it returns or the message it throws.
 * The sources are a driver's files, the printer's data, its user's data, a name in the creation
 * block and an object from the pipeline. Within a case each check builds on the state left by the
 * ones before, so their order matters.
 */
#include "filter/device_module.h"

#include <doctest/doctest.h>

#include "config/test_configuration.h"
#include "descriptions/test_printer.h"
#include "foundation/failure.h"
#include "platform/pipeline.h"

namespace {

const std::u16string kRecorder = platformWide(RECORDER);

// Turns the outcome into text: the message of a cmnException, or an empty text when nothing was
// thrown, even if no provider was found. Other exceptions pass through and fail the test.
std::string failureOf(const cfgCreationBlock_t& creation) {
    try {
        ProviderLocate(TestConfiguration({}, creation));
        return "";
    } catch (const cmnException& failure) {
        return failure.message();
    }
}

// A pipeline that offers one object.
struct Offer : IPrintPipelinePropertyBag {
    // Borrowed: the test keeps the object alive. Null makes GetProperty fail.
    IUnknown* object = nullptr;
    HRESULT QueryInterface(const GUID&, void**) override { return E_NOINTERFACE; }
    ULONG AddRef() override { return 1; }
    ULONG Release() override { return 1; }
    HRESULT AddProperty(const char16_t*, const VARIANT*) override { return E_NOTIMPL; }
    BOOL DeleteProperty(const char16_t*) override { return false; }
    HRESULT GetProperty(const char16_t* name, VARIANT* value) override {
        CHECK(std::u16string(name) == u"Lumidrax_Provider");
        if (!object)
            return E_INVALIDARG;
        // The VARIANT carries a reference of its own, which the receiver releases, as COM asks of
        // returned interfaces.
        object->AddRef();
        value->vt = VT_UNKNOWN;
        value->punkVal = object;
        return S_OK;
    }
};

struct OwnProvider : imoProvider {
    HRESULT QueryInterface(const GUID& id, void** object) override {
        // The base class gets each other id; this one has to be answered here for the offer to be
        // accepted.
        if (id != imoProvider::id)
            return imoProvider::QueryInterface(id, object);
        AddRef();
        *object = static_cast<imoProvider*>(this);
        return S_OK;
    }
};

}  // namespace

TEST_CASE("a device module is loaded, started and freed") {
    const platformPointer<imoProvider> provider(new rovProvider(kRecorder));
    // Begins empty, so the check of band shows that Initialize filled the table.
    ImoFunctionTable functions{};
    void* module = nullptr;
    REQUIRE(provider->Initialize("files=none", nullptr, &functions, &module) == IMO_ERR_SUCCESS);
    CHECK(bool(functions.band));
    CHECK(provider->Deinitialize(module) == IMO_ERR_SUCCESS);
}

TEST_CASE("where the printer's device module comes from") {
    TestPrinter printer;
    const auto hasModule = [&] {
        return static_cast<bool>(ProviderLocate(TestConfiguration({}, printer.creation())));
    };
    CHECK(!hasModule());
    CHECK(!ProviderLocate(TestConfiguration()));
    printer.files.dependent = {u"/driver/help.txt", kRecorder};  // named like a module
    CHECK(hasModule());

    // The printer's own data names any file, its user's data one of the driver's.
    printer.data[u"Ocm"] = TestPrinter::bytes(u"/nowhere/a.so");
    // The driver's files still list the recorder, so the failure shows that the printer's own data
    // goes before them.
    CHECK(failureOf(printer.creation()).starts_with("Could not load library /nowhere/a.so"));
    printer.data[u"QDX"] = TestPrinter::bytes(u"key");
    // The user's entry is looked up under the value of QDX: key, a slash, then Ocm. It goes before
    // the printer's Ocm, which would still fail to load.
    printer.userData[u"key/Ocm"] = TestPrinter::bytes(u"RECORDER_O.dll");
    CHECK(hasModule());
    printer.data.erase(u"Ocm");
    // This path isn't among the driver's files, and the answer is still a module, not a failure to
    // load.
    printer.userData[u"key/Ocm"] = TestPrinter::bytes(u"/home/user/evil.so");
    CHECK(hasModule());

    cfgCreationBlock_t named = printer.creation();
    // A real library without the entry points: loading works and the lookup of the first symbol
    // fails.
    named.deviceModule = u"/lib/x86_64-linux-gnu/libc.so.6";
    CHECK(failureOf(named).starts_with("Could not locate entry ImoDeinitialize in /lib"));
    CHECK(failureOf(named).ends_with("undefined symbol: ImoDeinitialize"));
    // This file exists but is no library, so the message carries the loader's own words after
    // "Addl info".
    named.deviceModule = u"" SOURCE_DIR "/README.md";
    CHECK(failureOf(named).find("; Addl info: " SOURCE_DIR "/README.md: ") != std::string::npos);
}

TEST_CASE("the pipeline may offer a device module") {
    TestPrinter printer;
    printer.files.dependent = {kRecorder};
    Offer offer;
    OwnProvider own;
    offer.object = &own;
    cfgCreationBlock_t creation = printer.creation();
    creation.properties = &offer;
    CHECK(ProviderLocate(TestConfiguration({}, creation)).get() == &own);
    // AddRef answers the new count; 2 means that the provider returned above was released with its
    // temporary.
    CHECK(own.AddRef() == 2);  // nothing else refers to it

    imoProvider other;  // answers no interface
    offer.object = &other;
    CHECK(failureOf(creation).starts_with("Failed to query OCM interface"));
    // The name in the creation block goes before the pipeline's offer, which would still fail.
    creation.deviceModule = kRecorder.c_str();
    CHECK(failureOf(creation) == "");
}
