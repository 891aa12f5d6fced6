#include "descriptions/common.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <memory>

#include "config/paper_sizes.h"
#include "config/printer_data.h"
#include "descriptions/test_printer.h"
#include "foundation/test_text.h"
#include "platform/file.h"
#include "platform/pipeline.h"
#include "platform/system.h"
#include "ticket/test_ticket.h"

namespace {

// Opens what readers use.
class Common : public cfgCommon {
  public:
    using cfgCommon::adopt;
    using cfgCommon::cfgCommon;
    using cfgCommon::devFontsLoad;
    using cfgCommon::deviceFonts_;
    using cfgCommon::fontSubstitutions_;
    using cfgCommon::infoLoad;
    using cfgCommon::margins_;
    using cfgCommon::paperOfsLoad;
    using cfgCommon::settings;
};

void checkArea(cfgBase& configuration, cmnVec2 size, const cmnRect& expected, int32_t kind = 0,
               uint32_t orientation = 0) {
    cmnRect area{-1, -1, -1, -1};
    configuration.printableArea(size, orientation, &area, nullptr, true, kind);
    CHECK(area.x0 == doctest::Approx(expected.x0));
    CHECK(area.y0 == doctest::Approx(expected.y0));
    CHECK(area.x1 == doctest::Approx(expected.x1));
    CHECK(area.y1 == doctest::Approx(expected.y1));
}

constexpr float tenth = 96.0f / 254;  // of a millimetre, in 1/96 inch
constexpr cmnVec2 a4{2100 * tenth, 2970 * tenth};

// A record of the stored margins: 300 units per inch.
std::vector<uint8_t> marginRecord(uint8_t tag, uint32_t paper, int16_t margin,
                                  int16_t units = 300) {
    std::vector<uint8_t> record(54);
    record[0] = tag;
    if (paper)
        record[2 + paper / 8] = uint8_t(0x80 >> paper % 8);
    record[44] = uint8_t(units);
    record[45] = uint8_t(units >> 8);
    for (int i = 0; i < 4; ++i) {
        record[46 + 2 * i] = uint8_t(margin + i);
        record[47 + 2 * i] = uint8_t((margin + i) >> 8);
    }
    return record;
}
std::vector<uint8_t> operator+(std::vector<uint8_t> a, const std::vector<uint8_t>& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

}  // namespace

TEST_CASE("Without a description every value has its default, the pool follows the machine") {
    const Common configuration;
    cfgSettings expected;
    expected.memoryPoolSize = cfgDefaultMemoryPool(uint32_t(platformMemorySize() >> 10));
    CHECK(configuration.settings() == expected);
    CHECK(configuration.fontSubstitute(u"Gothic").empty());
    CHECK(cfgDefaultMemoryPool(4u << 20) == 200000 * 1024);
    CHECK(cfgDefaultMemoryPool(1u << 20) == 104857 * 1024);
}

TEST_CASE("The metrics file lives as long as its configuration") {
    auto configuration = std::make_unique<cfgCommon>(cfgCreationBlock_t{});
    const std::u16string path(configuration->deviceFontMetricsFile());
    CHECK(path.find(u"kelFntMets") != path.npos);
    CHECK(platformFileExists(path));
    configuration.reset();
    CHECK_FALSE(platformFileExists(path));
}

TEST_CASE("Printable area: the description's records, else the default offsets") {
    Common configuration;
    checkArea(configuration, a4, {0, 0, a4.x, a4.y});
    cfgSettings settings = configuration.settings();
    settings.defaultPaperOffsetLeft = 1;
    settings.defaultPaperOffsetTop = 2;
    settings.defaultPaperOffsetRight = 3;
    settings.defaultPaperOffsetBottom = 4;
    configuration.adopt(settings);
    configuration.margins_.add({1480, 2100, 10, 10, 10, 10});
    configuration.margins_.add({2105, 2970, 11, 11, 11, 11});
    configuration.margins_.add({2104, 2974, 20, 30, 40, 50});
    checkArea(configuration, a4, {20 * tenth, 30 * tenth, a4.x - 40 * tenth, a4.y - 50 * tenth});
    checkArea(configuration, {500, 700}, {1, 2, 497, 696});
    checkArea(configuration, a4, {0, 0, a4.x, a4.y}, cfgAreaBorderless);
    checkArea(configuration, {816, 1056}, {2, 816 - 813, 1052, 816 - 1}, 0, 3);
    checkArea(configuration, a4, {-1, -1, -1, -1}, 4);
}

TEST_CASE("Printable area: the margins stored with the printer") {
    TestPrinter printer;
    const auto leftMargin = [&](cmnVec2 size) {
        Common configuration(printer.creation());
        configuration.paperOfsLoad();
        cmnRect area;
        configuration.printableArea(size, 0, &area, nullptr, false, 0);
        return area.x0;
    };
    constexpr cmnVec2 a5{1480 * tenth, 2100 * tenth}, letter{816, 1056}, odd{300, 300};

    printer.data[u"Margin"] =
        marginRecord(7, 9, 75) + marginRecord(7, 1, 150) + marginRecord(0, 0, 300);
    CHECK(leftMargin(a4) == 24);
    CHECK(leftMargin(letter) == 48);
    CHECK(leftMargin(a5) == 96);  // the last record serves the rest
    CHECK(leftMargin(odd) == 0);

    // Without an end record the list ends with its last whole one.
    printer.data[u"Margin"] = marginRecord(7, 9, 75) + std::vector<uint8_t>(53, 0xFF);
    CHECK(leftMargin(a4) == 24);
    CHECK(leftMargin(a5) == 0);
    printer.data[u"Margin"] = marginRecord(7, 9, 75, 0);
    CHECK(leftMargin(a4) == 0);
}

TEST_CASE("Values stored with the printer") {
    TestPrinter printer;
    Common configuration(printer.creation());
    cfgSettings settings;

    configuration.infoLoad(settings);
    CHECK(settings.rutResourceMemoryLimit == 0);
    printer.data[u"Memory"] = {3, 0, 0, 0};
    configuration.infoLoad(settings);
    CHECK(settings.rutResourceMemoryLimit == 3 << 20);
    printer.data[u"Memory"] = {0, 16, 0, 0};  // 4 GiB
    configuration.infoLoad(settings);
    CHECK(settings.rutResourceMemoryLimit == UINT32_MAX);

    // Whole pairs only: the last one has no end.
    printer.data[u"FontSubs"] = TestPrinter::bytes({u"Arial\0A1\0Courier\0C1\0Times\0T1", 28});
    configuration.fontSubstitutions_.add(u"Courier", u"C2");
    configuration.devFontsLoad();
    CHECK(configuration.fontSubstitute(u"Arial") == u"A1");
    CHECK(configuration.fontSubstitute(u"Courier") == u"C2");  // the description goes first
    CHECK(configuration.fontSubstitute(u"Times").empty());
    CHECK(configuration.fontSubstitute(u"arial").empty());
    CHECK(configuration.fontSubstitutionCount() == 2);
}

TEST_CASE("A user's own value comes before the printer's") {
    TestPrinter printer;
    printer.data[u"Size"] = {1};
    printer.userData[u"Keys/Size"] = {2};
    printer.userData[u"Keys/Other"] = {3, 4};
    const auto read = [&](std::u16string_view name) {
        uint8_t value = 0;
        uint32_t needed = 0;
        const platformError error = cmnPrinterDataGet(&printer, nullptr, name, &value, 1, needed);
        return error == ERROR_SUCCESS ? value : -int(error);
    };
    CHECK(read(u"Size") == 1);
    printer.data[u"QDX"] = TestPrinter::bytes({u"Keys\0", 5});
    CHECK(read(u"Size") == 2);
    printer.data[u"Other"] = {5};
    CHECK(read(u"Other") == -int(ERROR_MORE_DATA));  // there, but too long: not looked up again
    printer.userData.clear();
    CHECK(read(u"Size") == 1);
    CHECK(read(u"None") == -int(ERROR_FILE_NOT_FOUND));
}

TEST_CASE("Device fonts are found by the middle of their face name, the latest first") {
    Common configuration;
    cfgDevFont font;
    font.faceName = cmnString(u"Gothic");
    font.deviceId = cmnString(u"1");
    configuration.deviceFonts_.add(font);
    font.deviceId = cmnString(u"2");
    font.bold = true;
    configuration.deviceFonts_.add(font);
    CHECK(configuration.deviceFontCount() == 2);

    cfgDevFont wanted;
    wanted.faceName = cmnString(u"Gothic");
    REQUIRE(configuration.deviceFontFind(&wanted));
    CHECK(configuration.deviceFontFind(&wanted)->deviceId == u"1");
    wanted.flags = 63;
    wanted.faceName = cmnString(u"h");
    REQUIRE(configuration.deviceFontFind(&wanted));
    CHECK(configuration.deviceFontFind(&wanted)->deviceId == u"2");
    wanted.faceName = cmnString(u"x");
    CHECK_FALSE(configuration.deviceFontFind(&wanted));
    CHECK_FALSE(configuration.deviceFontFind(nullptr));
}

namespace {
// A pipeline whose queue has the given table of trays.
class Queue : public IPrintPipelinePropertyBag, public IPrinterPropertyBag {
  public:
    const char16_t* trays = nullptr;
    VARTYPE type = VT_DISPATCH;
    int references = 1;

    HRESULT QueryInterface(const GUID& wanted, void** object) override {
        if (wanted != IPrinterPropertyBag::id)
            return E_NOINTERFACE;
        *object = static_cast<IPrinterPropertyBag*>(this);
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return ULONG(++references); }
    ULONG Release() override { return ULONG(--references); }
    HRESULT AddProperty(const char16_t*, const VARIANT*) override { return E_NOTIMPL; }
    BOOL DeleteProperty(const char16_t*) override { return 0; }
    HRESULT GetProperty(const char16_t* name, VARIANT* value) override {
        if (name != std::u16string_view(u"QueuePropertyBag"))
            return E_FAIL;
        value->vt = type;
        if (type == VT_DISPATCH) {
            value->pdispVal = static_cast<IPrintPipelinePropertyBag*>(this);
            AddRef();
        }
        return S_OK;
    }
    HRESULT GetString(const char16_t* name, VARIANT* value) override {
        return trays && name == std::u16string_view(u"FormTrayTable")
                   ? VariantSetText(*value, trays)
                   : E_FAIL;
    }
};

class OwnWords : public cfgCommon {
  public:
    using cfgCommon::cfgCommon;
    const char* printSchemaPrivateNamespaceUri() const override { return "urn:own"; }
};
}  // namespace

TEST_CASE("The queue's trays, by the name of the media size") {
    Queue queue;
    cfgCreationBlock_t creation;
    creation.properties = &queue;
    xmlNamespaceTbl namespaces;
    const xmlNamespace* const keywords = namespaces.byId(xmlNsKeywords);
    const xmlNamespace* const own = namespaces.add(u"urn:own");
    {
        queue.trays =
            u"Tray:Upper,PrintSchema:ISOA4,Lower,Legal,A:B:C,Letter,Tray:Big,Config:Large,Tray:"
            u"Last";
        const OwnWords configuration(creation);
        CHECK(configuration.formToTrayFind({u"ISOA4", keywords}) == u"Upper");
        CHECK(configuration.formToTrayFind({u"ISOA4", own}).empty());
        CHECK(configuration.formToTrayFind({u"Large", own}) == u"Big");
        CHECK(configuration.formToTrayFind({u"Letter", keywords}) == u"B:C");
        CHECK(configuration.formToTrayFind({u"Legal", keywords}).empty());
    }
    {
        TicketTest tickets;
        const cfgCommon configuration(creation);
        CHECK(configuration.formToTrayFind(&tickets.add(F("psk:PageMediaSize", O("psk:ISOA4")))) ==
              u"Upper");
        CHECK(configuration.formToTrayFind(&tickets.add("")).empty());
        CHECK(configuration.formToTrayFind(nullptr).empty());
    }
    queue.trays = nullptr;
    CHECK(cfgCommon(creation).formToTrayFind({u"ISOA4", keywords}).empty());
    queue.type = VT_I4;
    CHECK(cfgCommon(creation).formToTrayFind({u"ISOA4", keywords}).empty());
    CHECK(queue.references == 1);
}

TEST_CASE("Colour mode of a ticket") {
    TicketTest tickets;
    Common configuration;
    const auto mode = [&](const char* option) {
        uint8_t chosen = 9;
        const uint32_t answer = configuration.colorMode(
            &tickets.add(option ? F("psk:PageOutputColor", O(option)) : ""), &chosen);
        CHECK(chosen == 0);
        return answer;
    };
    CHECK(mode("psk:Monochrome") == 0);
    CHECK(mode("psk:Grayscale") == 1);
    CHECK(mode("psk:Color") == 2);
    CHECK(mode(nullptr) == 2);
    CHECK(configuration.colorMode(nullptr, nullptr) == 2);
}

TEST_CASE("Standard papers") {
    const auto has = [](std::u16string_view name, uint32_t width, uint32_t height) {
        return std::any_of(std::begin(ptStandardMediaSizes), std::end(ptStandardMediaSizes),
                           [&](const cfgPaperSize& paper) {
                               return paper.name == name && paper.width == width &&
                                      paper.height == height;
                           });
    };
    CHECK(has(u"ISOA3", 2970, 4200));
    CHECK(has(u"ISOA4", 2100, 2970));
    CHECK(has(u"ISOA5", 1480, 2100));
    CHECK(has(u"ISOA6", 1050, 1480));
    CHECK(has(u"NorthAmericaLetter", 2159, 2794));
    CHECK(has(u"NorthAmericaLegal", 2159, 3556));
}
