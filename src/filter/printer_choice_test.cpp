#include "filter/printer_choice.h"

#include <doctest/doctest.h>

#include <fstream>

#include "descriptions/test_printer.h"
#include "foundation/failure.h"
#include "foundation/test_text.h"
#include "platform/file.h"

namespace {

// A configuration file in the folder for temporary files.
std::u16string writeFile(const char* name, int resolution) {
    std::u16string path;
    REQUIRE(platformTemporaryFolder(path) == ERROR_SUCCESS);
    path += platformWide(name);
    const std::string dpi = std::to_string(resolution);
    std::ofstream(platformNativePath(path))
        << "<DeviceCapabilities><PrintCapabilities><Features>"
           "<PrinterResolution DefaultSetting='a'><PrinterResolutionRecord ID='a' "
           "ClassifyingID='Resolution_" +
               dpi + "x" + dpi +
               "'/></PrinterResolution>"
               "</Features></PrintCapabilities></DeviceCapabilities>";
    return path;
}

}  // namespace

TEST_CASE("the configuration comes from the first source that names one") {
    const std::u16string named = writeFile("Named.xml", 100),
                         other = writeFile("some_cfg.XML", 200), path = writeFile("path.xml", 300);
    TestPrinter printer;
    printer.files.dependent = {u"/driver/readme.txt", named, other};
    const auto resolution = [&](std::u16string_view merged = {}) {
        return cfgChoose(printer.creation(), merged)->resolutionX();
    };
    CHECK(resolution() == 200);                                     // by its name alone
    printer.data[u"cfgConfig"] = TestPrinter::bytes(u"nAMED.XML");  // without a closing NUL
    CHECK(resolution() == 100);
    printer.data[u"cfgConfig"] = TestPrinter::bytes(u"unknown.xml");
    CHECK(resolution() == 200);
    printer.data[u"cfgConfig"] = TestPrinter::bytes(path);
    CHECK(resolution() == 300);
    printer.data[u"QDX"] = TestPrinter::bytes(u"key");
    printer.userData[u"key/cfgConfig"] = TestPrinter::bytes(u"named.xml");
    CHECK(resolution() == 100);  // the user's own
    printer.userData[u"key/cfgConfig"] = TestPrinter::bytes(std::u16string(300, u'x'));
    CHECK(resolution() == 200);  // does not fit

    printer = {};
    CHECK(resolution() == 600);
    CHECK(resolution(u"/driver/printer.gpd.dat") == 600);
    CHECK(cfgChoose({}, u"")->resolutionX() == 600);
    printer.data[u"cfgConfig"] = TestPrinter::bytes(u"/nowhere/config.xml");
    CHECK_THROWS_AS(resolution(), cmnException);
}

TEST_CASE("driver files are found by name and by a part of their path") {
    const std::u16string longPath = u"C:\\" + std::u16string(260, u'x') + u"\\module.dll";
    TestPrinter printer;
    printer.files = {{longPath, u"C:\\driver\\Module.DLL", u"/driver/videO.dll"},
                     u"C:\\driver\\data.gpd"};
    const struct {
        std::u16string_view name;
        cmnFileTest test;
        std::u16string_view found;
    } cases[] = {{u"module.dll", cmnFileNameEquals, u"C:\\driver\\Module.DLL"},
                 {u"dule.dll", cmnFileNameEquals, u""},
                 {u"VIDEO.DLL", cmnFileNameEquals, u"/driver/videO.dll"},
                 {u"O.DLL", cmnFilePathContains, u"/driver/videO.dll"},
                 {u"data.gpd", cmnFileNameEquals, u"C:\\driver\\data.gpd"}};
    for (const auto& [name, test, found] : cases) {
        CAPTURE(platformNarrow(name));
        CHECK(cmnDriverFileFind(&printer, name, test) == found);
    }
    CHECK(cmnDriverFileFind(nullptr, u"x", cmnFileNameEquals).empty());
    CHECK(cmnDriverDataFileGet(&printer) == u"C:\\driver\\data.gpd");
}
