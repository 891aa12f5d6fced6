/*
 * Builds small documents as strings, reads them with CmmWcsParse or loads them as profiles, and
 * compares the results with numbers worked out by hand. The helpers wrap fragments in just enough
 * elements for a document to be accepted, so that a test spells out only what it is about. Text
 * goes by way of bytes into a CmmWcsModel, whose variant is opened by kind, or into a CmmProfile,
 * whose tags are compared as written bytes.
 */
#include "color/wcs/test_documents.h"

namespace {

using Values = std::vector<float>;

CmmWcsModel modelOf(const std::string& document) {
    CmmWcsModel model;
    REQUIRE(CmmWcsParse(model, bytesOf(document)) == CMM_OK);
    return model;
}

CmmWcsDevice deviceOf(const std::string& document) {
    return std::get<CmmWcsDevice>(modelOf(document).body);
}

std::string sample(const std::string& device, const std::string& xyz) {
    return element("cdm:Sample", "<cdm:" + device + "/><cdm:CIEXYZ " + xyz + "/>");
}

std::string press(const std::string& samples, const std::string& pluginData = "") {
    return deviceModel(
        "CMYKPrinterDevice", element("cdm:ColorCube", samples),
        element("cdm:PlugInDevice", element("kel:KELPlugInData", pluginData), kOurPlugin));
}

// The elements stay open at the end, which the reader is expected to accept. The count is text, so
// that 0 and 16 can be tried too.
std::string inks(const std::string& count, const std::string& samples) {
    return "<cdm:ColorDeviceModel><cdm:NCLRPrinterDevice><cdm:Colorants Count='" + count +
           "'/><cdm:MeasurementData><cdm:ColorCube>" + samples;
}

CmmProfilePtr profileOf(const std::string& document) {
    CmmProfilePtr profile;
    REQUIRE(CmmProfileLoadMemory(profile, {bytesOf(document), {}}) == 0);
    return profile;
}

std::vector<uint8_t> tagOf(const CmmProfile& profile, const char (&signature)[5]) {
    std::vector<uint8_t> data;
    if (const CmmTagEntry* tag = CmmProfileTagFind(profile, CmmSignature(signature)))
        REQUIRE(CmmProfileTagRead(profile, *tag, data) == CMM_OK);
    return data;
}

}  // namespace

TEST_CASE("samples come to the engine's scales, and only into their own columns") {
    // 50 % of an ink is 50 * 2.55 = 127.5, and XYZ is scaled by 1.275. What is not a number, is
    // absent or leaves float's range when scaled (3e38) counts as 0. The empty sample still takes
    // a row of zeros in both tables.
    CmmWcsDevice device = deviceOf(
        press(sample("CMYK K='100' C=' 50' M='nan'", "X='100' Y='50' Z='3e38'") + "<cdm:Sample/>"));
    CHECK(device.kind == CmmDeviceKind::Printer4);
    CHECK(device.subtractive);
    CHECK(device.samples.devices == Values{127.5f, 0, 0, 255, 0, 0, 0, 0});
    CHECK(device.samples.colors == Values{127.5f, 63.75f, 0, 0, 0, 0});
    CHECK(device.totalInk == 1020);

    // RGB is on the scale to 255 already, so 128 stays. C3 is the third column; K, W and C0 have
    // none here and are dropped.
    device = deviceOf(deviceModel(
        "ScannerDevice",
        element("cdm:ColorSamples", sample("RGB R='128' K='9' W='9' C3='7' C0='9'", ""))));
    CHECK(device.samples.devices == Values{128, 0, 7});

    const CmmWcsModel twelve = modelOf(inks("12", sample("NCLR C12='100' C13='100'", "")));
    CHECK(twelve.header.colorSpace == CmmSignature("<CLR"));
    CHECK(std::get<CmmWcsDevice>(twelve.body).samples.devices ==
          Values{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255});

    device = deviceOf(deviceModel("LCDDevice",
                                  "<cdm:GammaOffsetGain Gamma='2' Offset='1' Gain='4'/>" +
                                      element("cdm:GrayRamp", sample("RGB G='5'", "Y='200'")) +
                                      "<cdm:Other/><cdm:BluePrimary Z='200'/><cdm:Gamma/>",
                                  "<cdm:MeasurementConditions><cdm:WhitePointName>D65"
                                  "</cdm:WhitePointName></cdm:MeasurementConditions>"));
    // A row that begins with -1 holds a curve, not a colour: here gamma 2 and offset 1, with the
    // gain 4 first among its colours. The empty Gamma element gives gamma 1, offset 0 and gain 1.
    // A primary implies its device values, so blue is 0, 0, 255.
    CHECK(device.samples.devices == Values{-1, 2, 1, 0, 5, 0, 0, 0, 255, -1, 1, 0});
    CHECK(device.samples.colors == Values{4, 1, -0.25f, 0, 255, 0, 0, 0, 255, 1, 1, 0});
    CHECK(device.mediaWhite[2] == 138.77737f);
}

TEST_CASE("a printer's plug-in data") {
    const auto point = [](int x, int y) {
        return "<kel:CurvePoint X='" + std::to_string(x) + "' Y='" + std::to_string(y) + "'/>";
    };
    const std::string bent =
        element("kel:Curve", point(0, 0) + point(100, 50) + point(255, 200) + point(0, 0));
    const std::string data =
        element("kel:TotalInk", "300") +
        element("kel:BlackReplacement", element("kel:CAttenuation", point(0, 1) + point(1, 3)),
                "Method='UCR' StartBlack='20' MaximumBlack='80' InkCoverage='320' Length='-4'") +
        element("kel:Linearization",
                element("kel:MLinearization", bent) + element("kel:C3Linearization", bent) +
                    element("kel:C4Linearization", bent),
                "Length='3'");
    const CmmWcsDevice device = deviceOf(press("", data));
    CHECK(device.blackMethod == CmmBlackMethod::Ucr);
    // 300 % of ink is 300 * 2.55 = 765. The coverage of 320 % would be 816 and is held to that
    // total.
    CHECK(Values{device.totalInk, device.inkCoverage, device.startBlack, device.maximumBlack} ==
          Values{765, 765, 51, 204});
    Values color = {100, 100, 255, 255};
    // The first channel has no curve and keeps its 100; the second goes through the point (100,
    // 50). The third stays at 255 although the data hold a C3Linearization, which would have made
    // it 200.
    device.linearization->eval(0, color, color);
    CHECK(largestGap(color, {100, 50, 255, 200}) < 0.01);
    // Halfway between the points (0, 1) and (1, 3) lies 2. The value without a curve becomes 0
    // here, where the linearization would keep it.
    color = {0.5f, 0.5f};
    device.blackReplacement->eval(0, color, color);
    CHECK(largestGap(color, {0, 2}) < 0.01);

    // One changed digit behind the brace makes the GUID a foreign one. The data are then passed
    // over, and the limit is four full inks again, 4 * 255.
    std::string foreign = press("", data);
    foreign[foreign.find(CMM_PLUGIN_GUID) + 1] = '0';
    CHECK(deviceOf(foreign).totalInk == 1020);
}

TEST_CASE("viewing conditions") {
    const auto conditions = [](const std::string& content) {
        const auto c = std::get<CmmCamConditions>(
            modelOf("<cam:ColorAppearanceModel><cam:ViewingConditions>" + content).body);
        return Values{c.white[0], c.adaptingLuminance, c.surround, c.adaptation, c.background};
    };
    CHECK(conditions("<cam:WhitePoint X='100'/><cam:Background Y='20'/>" +
                     element("cam:Surround", "Dim") + element("cam:DegreeOfAdaptation", "1") +
                     element("cam:LuminanceOfAdaptingField", "16")) ==
          Values{127.5f, 16, 0.1f, 1, 20});
    // Each value falls back here: the white to D50, with X = 96.42 * 1.275 = 122.9355, the
    // luminance of 0 to 63.66 and the unknown surround to 1. A background counts by its Y, so X
    // alone leaves it at -1.
    CHECK(conditions("<cam:Background X='20'/><cam:DegreeOfAdaptation/>" +
                     element("cam:Surround", "Odd") +
                     element("cam:LuminanceOfAdaptingField", "0")) ==
          Values{122.9355f, 63.66f, 1, -1, -1});
}

TEST_CASE("documents that lack too much, or have too much") {
    // Empty samples count towards the limit as well, and a Length that is too large is refused
    // even without a single point.
    const struct {
        std::string document;
        CmmStatus status;
    } kCases[] = {
        {"<ColorDeviceModel/>", CMM_NOT_A_PROFILE},
        {"<cdm:ColorDeviceModel><\t", CMM_NOT_A_PROFILE},
        {"<cdm:ColorDeviceModel><cdm:LCDDevice/>", CMM_NOT_A_PROFILE},
        {deviceModel("CameraDevice", "<cdm:ColorCube/>"), CMM_NOT_A_PROFILE},
        {inks("0", ""), CMM_NOT_A_PROFILE},
        {inks("16", ""), CMM_NOT_A_PROFILE},
        {press(repeated("<cdm:Sample/>", 4096)), CMM_OK},
        {press(repeated("<cdm:Sample/>", 4097)), CMM_INVALID},
        {press("", "<kel:Linearization Length='4097'/>"), CMM_INVALID},
    };
    for (const auto& c : kCases) {
        // The index is a distance between addresses, so c has to be a reference into the array and
        // not a copy.
        CAPTURE(&c - kCases);
        CmmWcsModel model;
        CHECK(CmmWcsParse(model, bytesOf(c.document)) == c.status);
    }
}

TEST_CASE("a document becomes a profile that holds it") {
    const std::string label = element("cdm:Description", element("wcs:Text", "Screen")) +
                              element("cdm:Author", element("wcs:Text", "Nobody"));
    const std::string document = "\xFF\xFE" + widened(virtualSrgb(label));
    const CmmProfilePtr display = profileOf(document);
    CHECK(display->header.deviceClass == CmmSignature("mntr"));
    CHECK(display->header.size == display->size());
    CHECK(tagOf(*display, "MS00") == CmmTagTypeWrite(CmmWcsTag{{bytesOf(document)}}));
    CHECK(tagOf(*display, "desc") == CmmTagTypeWrite(CmmDescriptionTag{"Screen"}));
    CHECK(tagOf(*display, "cprt") == CmmTagTypeWrite(CmmTextTag{"Nobody"}));
    // Y stands behind 8 bytes of type header and 4 of X; 65536 is 1.0.
    CHECK(CmmBigEndian32(&tagOf(*display, "wtpt")[12]) == 65536);

    // The gamma row is no colour, although it is the darkest.
    std::string flare = virtualSrgb();
    // A Y of 1 in 100 is 655.36 as a fixed number, cut to 655. Taken for a colour, the gamma row's
    // 1 would beat black's 1.275 and give 514.
    flare.replace(flare.find("Y='0'"), 5, "Y='1'");
    CHECK(CmmBigEndian32(&tagOf(*profileOf(flare), "bkpt")[12]) == 655);

    // The lightest sample has black ink in it and must not become the white point. That is the one
    // without ink, 0.5 or 32768.
    const CmmProfilePtr printer =
        profileOf(press(sample("CMYK", "Y='50'") + sample("CMYK K='100'", "Y='75'") +
                        sample("CMYK C='100' M='100' Y='100' K='100'", "Y='25'")));
    CHECK(tagOf(*printer, "wtpt") == CmmTagTypeWrite(CmmXyzTag{{0, 32768, 0}}));
    CHECK(tagOf(*printer, "bkpt") == CmmTagTypeWrite(CmmXyzTag{{0, 16384, 0}}));
    CHECK(tagOf(*printer, "desc").empty());

    const std::pair<std::string, size_t> kSlots[] = {
        {element("cam:ColorAppearanceModel", ""), CMM_SLOT_APPEARANCE},
        {gamutMapModel(""), CMM_SLOT_PERCEPTUAL},
        {gamutMapModel("", "HPMinCD_Relative"), CMM_SLOT_COLORIMETRIC},
        {gamutMapModel("", "HueMap"), CMM_SLOT_SATURATION}};
    for (const auto& [text, slot] : kSlots) {
        const CmmProfilePtr profile = profileOf(text);
        CHECK(profile->header.deviceClass == 0);
        // Behind the type header each slot has an offset and a size of 4 bytes each, so the size
        // for slot n is at 8 + 8 * n + 4.
        CHECK(CmmBigEndian32(&tagOf(*profile, "MS00")[12 + 8 * slot]) == text.size());
    }
}
