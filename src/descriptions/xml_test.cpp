/*
 * Writes small XML documents to temporary files, lets the configuration class read them and checks
 * what it answers or throws. The helpers build a document from the inside out: a setting is
 * wrapped in its group, the group in the header's vendor extension, and that in the capabilities
 * document. The broadest case draws its elements from config/settings.def, so that one table
 * yields both the XML and the values expected from it. The other cases take fragments by hand, for
 * bad input, memory schemes, media, fonts and data stored with the printer.
 */
#include "descriptions/xml.h"

#include <doctest/doctest.h>

#include <map>
#include <string>

#include "descriptions/test_printer.h"
#include "foundation/file_streams.h"
#include "foundation/test_text.h"
#include "platform/file.h"
#include "platform/system.h"

namespace {

// A configuration read from the given text.
class Read : public cfgUPDF2 {
  public:
    // The temporary File lives until the base constructor returns, so it exists for the whole of
    // the reading. Nothing here keeps it afterwards.
    explicit Read(std::string_view text, const cfgCreationBlock_t& creation = {})
        : cfgUPDF2(File(text).path(), creation) {}
    using cfgUPDF2::physicalMemory;
    using cfgUPDF2::settings;

  private:
    struct File : cmnFileTempStream {
        explicit File(std::string_view text) {
            uint32_t put = 0;
            // REQUIRE ends the test case when the write fails, so that no later check judges a
            // file that was not written.
            REQUIRE(write(text.data(), uint32_t(text.size()), &put));
        }
        std::u16string_view path() const { return name(); }
    };
};

std::string capabilities(const std::string& content) {
    return "<psf:DeviceCapabilities xmlns:psf='urn:x'><PrintCapabilities>" + content +
           "</PrintCapabilities></psf:DeviceCapabilities>";
}
// Settings are found at this depth only in the header; capabilities() alone gives a document that
// sets nothing.
std::string configuration(const std::string& sections) {
    return capabilities("<Header><VendorExtension><XpsFilterConfiguration>" + sections +
                        "</XpsFilterConfiguration></VendorExtension></Header>");
}
std::string inElements(std::string path, std::string content) {
    // Works from the last name outwards: "General/Options" first puts Options around the content,
    // then cuts the path to "General" and puts that around the result. An empty path returns the
    // content unchanged. `slash` is set in the body before the loop's step reads it.
    for (size_t slash; !path.empty(); path.resize(slash == path.npos ? 0 : slash)) {
        slash = path.rfind('/');
        const std::string name = path.substr(slash == path.npos ? 0 : slash + 1);
        content = "<" + name + ">" + content + "</" + name + ">";
    }
    return content;
}
// "General/Options", "<CollectInsets .../>"
Read readSetting(const std::string& group, const std::string& element) {
    return Read(configuration(inElements(group, element)));
}

// Other values than the defaults, each a different one, and what the file says for them.
struct Samples {
    // Counted up before each use, so the first number is 101. Differing numbers reveal a value
    // that ends up in the wrong member.
    uint32_t number = 100;

    std::string other(bool& value, std::string_view) {
        value = !value;
        return value ? "true" : "false";
    }
    std::string other(uint32_t& value, std::string_view rule) {
        // A rule that begins with "=" lists names separated by "|", and the setting holds the
        // index of the name. "=A|B|C" gives the text "B" and the value 1. The list needs at least
        // two names.
        if (rule.substr(0, 1) == "=") {
            value = 1;
            rule.remove_prefix(rule.find('|') + 1);
            return std::string(rule.substr(0, rule.find('|')));
        }
        // With "*1024" the file's number is multiplied when read: the text "101" stands for
        // 103424. The count must go up here, before the next line turns it into text.
        value = ++number * (rule == "*1024" ? 1024 : 1);
        return std::to_string(number);
    }
    std::string other(int32_t& value, std::string_view) {
        value = -int32_t(++number);
        return std::to_string(value);
    }
    std::string other(float& value, std::string_view) {
        // Halves are exact in binary, so the later comparison for equality needs no tolerance.
        value = float(++number) + 0.5f;
        return std::to_string(number) + ".5";
    }
    std::string other(cfgImageTargets& value, std::string_view) {
        value[0] = cfgPng;
        // The stored value is also the index into `names`, so their order must follow the numbers
        // of the targets. A count of 102 gives 102 % 4 = 2 and the text "PNG, p".
        value[1] = uint8_t(++number % 4);
        const char* const names[] = {"wdp", "Tiff", "p", "JPEG"};
        return "PNG, " + std::string(names[value[1]]);
    }
    std::string other(cmnString& value, std::string_view) {
        value = cmnString(u"C:\\fonts");
        return "C:\\fonts";
    }
};

struct Element {
    std::string attributes;
    cfgSettings expected;  // when the file has only this element
};

// Every element that the table of settings names, with all its attributes.
std::map<std::string, Element> allElements(const cfgSettings& defaults) {
    std::map<std::string, Element> elements;
    Samples samples;
    cfgSettings all = defaults;
    // A place reads "path[attribute]rule". "A/B[Max]*1024" has its brackets at 3 and 7, which
    // gives the path "A/B", the attribute "Max" and the rule "*1024". Without brackets the whole
    // place is the path and the attribute is "Enable".
    const auto add = [&](std::string_view place, auto member) {
        // A setting with an empty place has no element in the file.
        if (place.empty())
            return;
        const size_t open = std::min(place.find('['), place.size());
        const size_t close = place.find(']');
        const bool plain = open == place.size();
        // Several settings can share an element. The first one creates it with the defaults as its
        // expectation; later ones find it and add their attribute and value.
        Element& element =
            elements.try_emplace(std::string(place.substr(0, open)), Element{"", defaults})
                .first->second;
        // Changes the expected member in place and returns the matching text; the member's type
        // selects the overload.
        const std::string text =
            samples.other(element.expected.*member, plain ? "" : place.substr(close + 1));
        element.attributes +=
            " " + (plain ? "Enable" : std::string(place.substr(open + 1, close - open - 1))) +
            "='" + text + "'";
    };
// The included table expands to one call of `add` for each entry, which is why it is included
// inside the function. FLAG goes through SETTING, so both kinds end there.
#define SETTING(type, operation, value, place) add(place, &cfgSettings::operation);
#define FLAG(operation, value, place) SETTING(bool, operation, value, place)
#include "config/settings.def"
    // A scheme applies only when its Physical, in KiB, isn't above the machine's memory; 1 fits
    // everywhere. No entry of the table supplies it, and at() throws if the table no longer names
    // the element.
    elements.at("General/Memory/Scheme").attributes += " Physical='1'";
    return elements;
}

}  // namespace

TEST_CASE("Each element of the file changes its own values and no others") {
    cfgSettings defaults = Read(capabilities("")).settings();
    CHECK_FALSE(defaults.noXmlConfiguration);
    // The process flag depends on the section that the file has, so it belongs to every
    // expectation. A section that isn't listed here makes at() throw.
    const std::map<std::string, uint32_t> components = {
        {"General", 1}, {"Rov", 1}, {"Rut", 0}, {"Rha", 2}, {"Rek", 3}};
    size_t read = 0;
    for (auto& [path, element] : allElements(defaults)) {
        const size_t slash = path.rfind('/');
        element.expected.xpsProcessFlag = components.at(path.substr(0, path.find('/')));
        const Read configuration = readSetting(
            path.substr(0, slash), "<" + path.substr(slash + 1) + element.attributes + "/>");
        // Compares the whole record, so a value changed by mistake elsewhere fails too.
        CHECK_MESSAGE(configuration.settings() == element.expected, path);
        ++read;
    }
    // Guards against a table that yields few or no elements, with which the loop would pass
    // without testing much.
    CHECK(read >= 82);
}

TEST_CASE("Only 'true' sets a flag") {
    for (const char* const value : {"", "Enable=''", "Enable='True'", "Enable='1'"})
        CHECK_FALSE(readSetting("General/Options", "<ObeyDiscards " + std::string(value) + "/>")
                        .obeyDiscardsEnabled());
}

TEST_CASE("Numbers take the C prefixes; a setting that can't be understood fails the file") {
    CHECK(readSetting("General/Optimizations", "<FlattenCurves Granularity='0x10'/>")
              .flattenGranularity(2) == 16);
    // In turn: characters after the number, a word where 'true' isn't accepted, an unknown name,
    // two options that exclude each other, 2^32 as one more than 32 bits hold, and a scheme
    // without its other attributes. The map keeps one entry for each group, so a second one for
    // the same group would be dropped silently.
    for (const auto& [group, element] : std::map<std::string, std::string>{
             {"General/Optimizations", "<FlattenCurves Granularity='16px'/>"},
             {"General/Options", "<NUpMismatchRotate Enable='true'/>"},
             {"General/Rendering", "<Blend ColorSpace='Lab'/>"},
             {"Rut/Options", "<ArchiveCompression Markup='true' Images='true'/>"},
             {"Rut/Optimizations", "<ScanlineCollection ScanThreshold='4294967296'/>"},
             {"General/Memory", "<Scheme Physical='1' Pool='5'/>"}})
        CHECK_THROWS_AS_MESSAGE(readSetting(group, element), cmnException, element);
}

TEST_CASE("A file that can't be used is named in the failure") {
    const auto failure = [](auto&& make) {
        try {
            make();
        } catch (const cmnException& exception) {
            return std::string(exception.what());
        }
        // An empty text means that nothing was thrown, which fails the comparisons below.
        return std::string();
    };
    CHECK(failure([] { cfgUPDF2(u"C:\\none\\CFG.XML", {}); }) ==
          "cmnFileStream::cmnFileStream: Open failed; nm: C:\\none\\CFG.XML");
    for (const char* const text : {"", "no XML", "<Other/>", "<DeviceCapabilities><a></"}) {
        // The braces matter: Read(text) as a statement would declare a variable called `text`.
        const std::string message = failure([&] { Read{text}; });
        CHECK_MESSAGE(message.starts_with("cfgUPDF2::cfgUPDF2: Failed parsing config file; nm: "),
                      text);
        CHECK(message.find(".tmp") != message.npos);
    }
    CHECK(cfgUPDF2(u"", {}).noXmlConfiguration());
}

TEST_CASE("The memory scheme of the largest machine that isn't larger than this one") {
    // Everything but the pool is the same in all schemes, so the pool size tells which one was
    // chosen.
    const auto scheme = [](uint64_t physical, int pool) {
        return "<Scheme Physical='" + std::to_string(physical) + "' Pool='" + std::to_string(pool) +
               "' Band='1' ColorNodes='1' TextureNodes='1' TexturePool='1' Input='1' Output='1'/>";
    };
    const uint64_t memory = std::min<uint64_t>(platformMemorySize() >> 10, UINT32_MAX);
    // Pool 2 wins, 2 * 1024 = 2048 bytes: of two equal machines the later counts, a smaller one
    // after them doesn't replace it, and one larger than this machine is passed over.
    CHECK(readSetting("General/Memory", scheme(memory / 2, 1) + scheme(memory / 2, 2) +
                                            scheme(memory / 3, 3) + scheme(memory + 1, 4))
              .memoryPoolSize() == 2048);
    // 4 GiB and more are the largest pool there is.
    CHECK(readSetting("General/Memory", scheme(1, 4194304)).memoryPoolSize() == UINT32_MAX);
}

TEST_CASE("Standard features: media sizes, resolution, colour") {
    const auto features = [](const std::string& content) {
        return Read(capabilities("<Features>" + content + "</Features>"));
    };
    const auto left = [&](const char* id, const char* margins, cmnVec2 size) {
        Read configuration = features(
            "<MediaSize><Other><MediaSizeRecord/></Other>"
            "<MediaSizeRecord ClassifyingID='" +
            std::string(id) + "' HardwareMargins='" + margins + "'/></MediaSize>");
        cmnRect area;
        configuration.printableArea(size, 0, &area, nullptr, false, 0);
        return area.x0;
    };
    // Sizes are in 1/96 inch: 210 mm is 210 * 96 / 25.4 = 793.7, and 8.5 inches are 816.
    constexpr cmnVec2 a4{793.7f, 1122.5f}, letter{816, 1056};
    CHECK(left("psk_ISOA4_210x297mm", "hm-4.2-5-6-7mm", a4) == doctest::Approx(42 * 96 / 254.0));
    CHECK(left("NA_Letter_8.5x11in", "hm-0.25-0-0-0in", letter) == doctest::Approx(24));
    // Three margins, a size in cm and a name without a size: each record is passed over without an
    // exception, and the left margin stays 0.
    CHECK(left("psk_ISOA4_210x297mm", "hm-4.2-5-6mm", a4) == 0);
    CHECK(left("psk_ISOA4_210x297cm", "hm-4.2-5-6-7mm", a4) == 0);
    CHECK(left("ISOA4", "hm-4.2-5-6-7mm", a4) == 0);

    // The default names the second record, so an answer of 300 would mean that the first was
    // taken.
    const auto resolution = [&](const std::string& id) {
        const Read configuration = features(
            "<PrinterResolution DefaultSetting='b'>"
            "<PrinterResolutionRecord ID='a' ClassifyingID='Resolution_300x300'/>"
            "<PrinterResolutionRecord ID='b' ClassifyingID='" +
            id + "'/></PrinterResolution>");
        return std::pair(configuration.resolutionX(), configuration.resolutionY());
    };
    CHECK(resolution("Resolution_1200x400") == std::pair(1200u, 400u));
    CHECK(resolution("Resolution_1200") == std::pair(1200u, 1200u));
    // Without a number in the name the resolution is 600, not that of the other record.
    CHECK(resolution("Resolution_any") == std::pair(600u, 600u));

    // Two colours must stand in the same record to make a colour device; one in each of two
    // records doesn't.
    CHECK_FALSE(features("<Color><ColorRecord><RGBColor/></ColorRecord>"
                         "<ColorRecord><RGBColor/></ColorRecord></Color>")
                    .colorDevice());
    CHECK(
        features("<Color><ColorRecord><RGBColor/><RGBColor/></ColorRecord></Color>").colorDevice());
}

TEST_CASE("Device fonts, substitutions and metrics") {
    // The fonts belong to the vendor extension beside the header, not to the one inside it.
    // `section` names an element for the latter; when empty, the header is left out.
    const auto fonts = [](const std::string& content, const std::string& section = "") {
        const std::string header = section.empty()
                                       ? ""
                                       : "<Header><VendorExtension><KelPdlConfig><" + section +
                                             "/></KelPdlConfig></VendorExtension></Header>";
        return capabilities(header + "<VendorExtension><DeviceFonts>" + content +
                            "</DeviceFonts></VendorExtension>");
    };
    const Read substitutions(
        fonts("<FontSubstitutions><Other><FontSubstitution/></Other>"
              "<FontSubstitution SystemFontName='Arial'/>"
              "<FontSubstitution SystemFontName='Arial' DeviceFontName='A1'/>"
              "</FontSubstitutions>"));
    // Only the entry with both names counts.
    CHECK(substitutions.fontSubstitutionCount() == 1);
    CHECK(substitutions.fontSubstitute(u"Arial") == u"A1");

    const std::string font =
        "<DeviceFontList><DeviceFont DeviceID='1' FaceName='Gothic' OSCharacterSet='ANSI' "
        "StyleBold='TRUE' StyleItalic='no'/></DeviceFontList>";
    const Read listed(fonts(font));
    cfgDevFont wanted;
    wanted.faceName = cmnString(u"Gothic");
    wanted.characterSet = cmnString(u"ANSI");
    wanted.bold = true;
    // The listed font has no symbol set, and asking for 9 still finds it.
    wanted.symbolSet = 9;
    CHECK(listed.deviceFontFind(&wanted));
    CHECK(Read(fonts(font, "Rek")).deviceFontCount() == 0);  // needs a symbol set there

    // Groups of four characters, with white space anywhere between them.
    const Read metrics(
        fonts("<DeviceFontMetrics><DeviceFontMetric OperatingSystem='OTHER'>AAAA"
              "</DeviceFontMetric><DeviceFontMetric OperatingSystem='WINDOWS-NT-4'>\n"
              "  SGVs\n  b<x/>G8g d29y<y/>\n  bGQ=\n</DeviceFontMetric>"
              "</DeviceFontMetrics>"));
    platformFileContent file;
    REQUIRE(file.open(metrics.deviceFontMetricsFile()) == ERROR_SUCCESS);
    // Three full groups give 9 bytes and the padded one 2, together the 11 of the text. Metrics
    // for the other operating system would add to them.
    CHECK(std::string(reinterpret_cast<const char*>(file.data()), file.size()) == "Hello world");
}

TEST_CASE("What is stored with the printer refines the file") {
    TestPrinter printer;
    // A little-endian 2, counted in MiB; it takes precedence over the 5 in the file.
    printer.data[u"Memory"] = {2, 0, 0, 0};
    // The length is given because the text contains NULs: name, substitute, each with its NUL, and
    // one more to close the list make 10 characters.
    printer.data[u"FontSubs"] = TestPrinter::bytes({u"Arial\0A1\0\0", 10});
    const Read read(configuration("<Rut><Options><ResourceMemoryLimit Max='5'/></Options></Rut>"),
                    printer.creation());
    CHECK(read.rutResourceMemoryLimit() == 2 << 20);
    CHECK(read.fontSubstitute(u"Arial") == u"A1");
    CHECK(read.creationString() == std::u16string_view(u"Test printer"));
}
