#include "platform/com.h"

#include <doctest/doctest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <string_view>

#include "platform/module.h"
#include "platform/resources.h"
#include "platform/spooler.h"

namespace {

class Counted : public IUnknown {
  public:
    // Starts with the one reference that the test hands to its first variant. Release() doesn't
    // delete, so the object can live on the stack and be looked at after the count has reached 0.
    ULONG references = 1;
    HRESULT QueryInterface(const GUID&, void**) override { return E_NOINTERFACE; }
    ULONG AddRef() override { return ++references; }
    ULONG Release() override { return --references; }
};

class Printer : public platformPrinter {
  public:
    bool dataValue(std::u16string_view name, std::vector<uint8_t>& value) override {
        // Filled even for names that it then denies, so a caller that ignored the answer would
        // report a size of 3 for "Margin" instead of 0.
        value = {1, 2, 3};
        return name == u"Memory";
    }
    bool userValue(std::u16string_view, std::u16string_view, std::vector<uint8_t>&) override {
        return false;
    }
    bool driverFiles(platformDriverFiles&) override { return false; }
    std::u16string bitmapFolder() override { return {}; }
    void logged(uint32_t, uint32_t, std::u16string_view) override {}
};

}  // namespace

TEST_CASE("Variants own their texts and references") {
    Counted object;
    VARIANT a, b;
    a.vt = VT_UNKNOWN;
    a.punkVal = &object;
    // The count goes from 1 to 2 here, back to 1 when a text replaces the reference in b, and to 0
    // when that text is copied over the one in a.
    CHECK(VariantCopy(b, a) == S_OK);
    CHECK(object.references == 2);
    CHECK(VariantSetText(b, u"Printer") == S_OK);
    CHECK(object.references == 1);
    CHECK(VariantCopy(a, b) == S_OK);
    CHECK(object.references == 0);
    VariantClear(b);
    CHECK(b.vt == VT_EMPTY);
    REQUIRE(a.vt == VT_BSTR);
    // Still readable after b was cleared, so a has a text of its own.
    CHECK((std::u16string_view(a.bstrVal) == u"Printer"));
    VariantClear(a);
}

TEST_CASE("Stored values tell their size before they are read") {
    Printer printer;
    uint8_t buffer[4] = {};
    // A value that no call below should give, so one that doesn't set it is noticed.
    uint32_t needed = 9;
    CHECK(platformPrinterData(&printer, u"Memory", nullptr, 0, needed) == ERROR_MORE_DATA);
    CHECK(needed == 3);
    CHECK(platformPrinterData(&printer, u"Memory", buffer, 2, needed) == ERROR_MORE_DATA);
    // A buffer of 2 bytes is too small for 3, and nothing is written to it, not even the part that
    // would fit.
    CHECK(buffer[0] == 0);
    CHECK(platformPrinterData(&printer, u"Memory", buffer, 4, needed) == ERROR_SUCCESS);
    CHECK(buffer[2] == 3);
    CHECK(platformPrinterData(&printer, u"Margin", buffer, 4, needed) == ERROR_FILE_NOT_FOUND);
    CHECK(needed == 0);
    CHECK(platformPrinterData(nullptr, u"Memory", buffer, 4, needed) == ERROR_FILE_NOT_FOUND);
    CHECK(platformUserData(&printer, u"Key", u"Memory", buffer, 4, needed) == ERROR_FILE_NOT_FOUND);

    platformMachineDataSet(u"SOFTWARE\\Test", u"Dir", "abcd", 4);
    // Key and name are found whatever their case.
    CHECK(platformMachineData(u"software\\test", u"DIR", buffer, 4, needed) == ERROR_SUCCESS);
    CHECK(buffer[3] == 'd');
    // Null data removes the value, which also keeps it out of the way of other tests.
    platformMachineDataSet(u"SOFTWARE\\Test", u"Dir", nullptr, 0);
    CHECK(platformMachineData(u"SOFTWARE\\Test", u"Dir", buffer, 4, needed) ==
          ERROR_FILE_NOT_FOUND);
}

TEST_CASE("Absent modules and resources are failures") {
    platformModule module;
    // A name that the system's own search would find.
    CHECK(module.load(u"libc.so.6") == ERROR_MOD_NOT_FOUND);
    CHECK_FALSE(module.isLoaded());
    // A module that isn't loaded gives a null function for any name.
    CHECK_FALSE(bool(module.entry<void (*)()>("ImoInitialize")));
    std::span<const uint8_t> data;
    CHECK(ImxResourceLoad(u"Profiles", u"none.icc", data) == ERROR_RESOURCE_NAME_NOT_FOUND);
}

TEST_CASE("Every file below resources/ is built in") {
    namespace fs = std::filesystem;
    // Counts the files that differ, so that there is one check at the end instead of one for each
    // file.
    int wrong = 0;
    for (const auto& entry : fs::recursive_directory_iterator(SOURCE_DIR "/resources")) {
        if (!entry.is_regular_file())
            continue;
        std::ifstream file(entry.path(), std::ios::binary);
        const std::string bytes{std::istreambuf_iterator<char>(file), {}};
        std::span<const uint8_t> data;
        // A resource is found by the folder directly above the file and the file's own name;
        // folders further up play no part.
        const platformError error =
            ImxResourceLoad(entry.path().parent_path().filename().u16string(),
                            entry.path().filename().u16string(), data);
        // The order protects the comparison: memcmp runs only when loading succeeded and both
        // sizes agree, so it can't read past the built-in data.
        wrong += error != ERROR_SUCCESS || data.size() != bytes.size() ||
                 memcmp(data.data(), bytes.data(), bytes.size()) != 0;
    }
    CHECK(wrong == 0);
}
