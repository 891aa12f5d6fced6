#include "foundation/trace_log.h"

#include <doctest/doctest.h>

#include <string>

#include "foundation/base64.h"
#include "platform/spooler.h"

TEST_CASE("A trace log names its file and keeps its thread's mask") {
    CHECK(ImxLogSetTrace(1) == 0);
    ImxLog* log = ImxLogCreate(nullptr, nullptr);
    REQUIRE(log);
    CHECK(std::string(log->path) == "C:\\Temp\\palLog.txt");
    CHECK(ImxLogSetTrace(5) == 0);
    CHECK(ImxLogSetTrace(6) == 5);
    ImxLogDestroy(log);
    CHECK(ImxLogCurrent() == nullptr);

    const char16_t folder[] = u"D:\\logs\\";
    platformMachineDataSet(u"SOFTWARE\\Lumidrax", u"OutputDir", folder, sizeof folder);
    log = ImxLogCreate("C:\\Temp", "xps.txt");
    platformMachineDataSet(u"SOFTWARE\\Lumidrax", u"OutputDir", nullptr, 0);
    REQUIRE(log);
    CHECK(std::string(log->path) == "D:\\logs\\xps.txt");
    ImxLogDestroy(log);
    CHECK(ImxLogCreate(std::string(300, 'x').c_str(), nullptr) == nullptr);
}

TEST_CASE("Base64 text is decoded") {
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"TWFu", "Man"},
        {u"TWFuTWE=", "ManMa"},
        {u"TQ==", "M"},
        {u"*WFu",
         "\x01"
         "an"},
        {u"TWFuTW", "Man"},
        {u"", ""},
        {u"=", ""},
        {u"a==", ""},
    };
    for (const auto& [text, wanted] : cases) {
        uint8_t out[8];
        const int32_t length = ImxBase64Decode(std::u16string_view(text), out);
        CHECK(std::string(out, out + length) == wanted);
    }
}
