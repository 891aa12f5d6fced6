/*
 * Builds small printer descriptions as text, loads them through the real constructor and checks
 * the answers: settings, selected options, commands, resolution, colour mode, printable areas and
 * device fonts. The helpers at the top compose entries of the file, and a second group composes
 * resource libraries byte by byte, so that no binary files are needed. Options made by the helper
 * send their own name, which lets a test read from the commands of a section which options were
 * selected. The page set by setEvaluationContext stays in the object until the next call, so a
 * test that depends on it sets it first.
 */
#include "descriptions/gpd/gpd.h"

#include <map>

#include "descriptions/gpd/command.h"
#include "descriptions/test_description.h"

namespace {

// Lengths are in 1/960 inch across and 1/192 inch down.
class Gpd : public cfgGPD {
  public:
    // The units stand in front of the text, so a test may replace them with a *MasterUnits of its
    // own, as the later attribute wins. A test that wants none must build a cfgGPD directly.
    explicit Gpd(const std::string& text, const TestFolder& folder = {},
                 const cfgCreationBlock_t& creation = {})
        : cfgGPD(fileIn(folder, "printer.gpd", "*MasterUnits: PAIR(960, 192)\n" + text), creation) {
    }
    using cfgGPD::formTrays_;
    using cfgGPD::settings;
};

std::string command(const std::string& name, const std::string& order, const std::string& text) {
    return "*Command: " + name + " {\n*Order: " + order + "\n*Cmd: " + text + "\n}\n";
}

// An option that sends its name.
std::string option(const std::string& name, const std::string& more = "",
                   const std::string& order = "JOB_SETUP.1") {
    // The semicolon separates the names when several options send theirs in one section, as in
    // "PORTRAIT;LETTER;".
    return "*Option: " + name + " {\n" + more + "\n" +
           command("CmdSelect", order, "\"" + name + ";\"") + "}\n";
}

std::string feature(const std::string& name, const std::string& content) {
    return "*Feature: " + name + " {\n" + content + "}\n";
}

// Goes into the files whose tickets ask for features or options by private names, written with the
// prefix ns0000.
const std::string ownWords = "*PrintSchemaPrivateNamespaceURI: \"http://printer.example/words\"\n";

// Lowest byte first: le(1033) gives 09 04 00 00. A size above four adds zero bytes, so le(0, 16)
// serves as plain filling.
std::string le(uint32_t value, size_t size = 4) {
    std::string bytes;
    for (; size--; value >>= 8)
        bytes += char(value);
    return bytes;
}
// Fills with zero bytes, but would also cut a longer string. Callers give a size that is no
// smaller than what they have.
std::string padded(std::string bytes, size_t size) {
    bytes.resize(size);
    return bytes;
}

// Bold, of the usual character set.
std::string ifi(const std::string& face) {
    // Byte 16 holds the offset of the face name, 56, which is where the fixed part ends. The name
    // follows with two bytes to a character and a zero character at its end.
    std::string record = padded(padded(le(0, 16) + le(56), 52) + le(0x20), 56);
    for (const char c : face)
        record += le(c, 2);
    return record + le(0, 2);
}

// The header of 24 bytes holds two offsets: at byte 16 that of the driver's part, at byte 20 that
// of the font's. The driver's part has the length of the select text at byte 24, its offset 32 at
// byte 28, and then the text. With "short" it is 32 + 5 = 37 bytes long, so the font's part begins
// at 24 + 37 = 61.
std::string ufm(const std::string& face, const std::string& select) {
    const std::string driver = le(0, 24) + le(uint32_t(select.size())) + le(32) + select;
    return le(0, 16) + le(24) + le(uint32_t(24 + driver.size())) + driver + ifi(face);
}

// A library with one section, of resources by type and number.
std::string library(const std::map<uint32_t, std::map<uint32_t, std::string>>& resources,
                    bool is64 = false) {
    constexpr uint32_t address = 0x1000, isDirectory = 0x80000000;
    // The top directory must lie at offset 0, but its entries are known last. The 64 bytes hold 16
    // of header and six entries of 8, so more than six types would overwrite what follows.
    std::string section(64, '\0');  // room for the top directory
    // Gives the offset at which the bytes begin, counted from the start of the section.
    const auto append = [&](const std::string& bytes) {
        section += bytes;
        return uint32_t(section.size() - bytes.size());
    };
    // The last two bytes of the header count the entries that go by number, and an entry takes 8
    // bytes. The count of named entries before it stays zero.
    const auto directory = [](const std::string& entries) {
        return le(0, 14) + le(uint32_t(entries.size() / 8), 2) + entries;
    };
    std::string types;
    // The directories nest as type, number, language, and are written from the inside out because
    // an outer entry needs the offset of the inner one. The maps give types and numbers in
    // ascending order, as the format wants them.
    for (const auto& [type, numbered] : resources) {
        std::string numbers;
        for (const auto& [number, bytes] : numbered) {
            // The inner append runs first, so the resource lies before the entry that describes
            // it. That entry holds an address in memory, hence the added base, whereas directory
            // entries hold offsets within the section.
            const uint32_t data = append(le(address + append(bytes)) + le(uint32_t(bytes.size())));
            // The high bit marks an offset that leads to another directory. The language entry
            // goes without it, since it leads to the data.
            numbers += le(number) + le(isDirectory | append(directory(le(1033) + le(data))));
        }
        types += le(type) + le(isDirectory | append(directory(numbers)));
    }
    // Replaces exactly as many bytes as it writes, so the offsets handed out before stay right.
    // Two types take 16 + 2 * 8 = 32 bytes.
    section.replace(0, 16 + types.size(), directory(types));
    // The entry for resources is the third of the data directories. These begin at byte 96 of the
    // 32-bit header and at byte 112 of the 64-bit one, so it lies at 112 or 128.
    const std::string optional =
        padded(le(is64 ? 0x20B : 0x10B), is64 ? 128 : 112) + le(address, 8);
    // Byte 60 tells that the PE header is at 64. After the signature and the file header, 24 bytes
    // together, come the optional header and one section header, which maps the address 0x1000 to
    // byte 512 of the file. The padding to 512 makes that true.
    return padded(padded("MZ", 60) + le(64) + padded("PE", 6) + padded(le(1), 14) +
                      le(uint32_t(optional.size())) + optional + padded(".rsrc", 12) + le(address) +
                      le(uint32_t(section.size())) + le(512),
                  512) +
           section;
}

}  // namespace

TEST_CASE("GPD: what is refused, and what is passed over") {
    const auto nested = [](const std::string& open, size_t depth) {
        // Closes as many braces as were opened: the switch text opens two for a level, the unknown
        // block one.
        return repeated(open, depth) + repeated("}", depth * std::ranges::count(open, '{'));
    };
    const std::string switches = "*Switch: A { *Case: B {\n";
    // Each text breaks one rule: an attribute in another feature's option or outside its block, an
    // entry in the wrong place, an unquoted string, an order without number or with an unknown
    // section, a parameter with 65 parentheses, nesting of 65 levels, or lists with 80,000 numbers
    // between them.
    for (const std::string& text :
         {feature("InputBin", option("A", "*DPI: PAIR(1, 1)")), std::string("*NUpEnable: TRUE"),
          std::string("*Option: A"), std::string("*Name: plain"),
          command("CmdStartJob", "JOB_SETUP", "\"\""), command("CmdStartJob", "SOON.1", "\"\""),
          command("CmdStartJob", "JOB_SETUP.1", "plain"),
          command("CmdStartJob", "JOB_SETUP.1", "%d{" + repeated("(", 65) + "}"),
          nested(switches, 65), nested("*Unknown: A {\n", 65),
          repeated("*DeviceFonts: LIST(" + repeated("1,", 40000) + ")\n", 2)}) {
        CAPTURE(text.substr(0, 100));
        checkRefused([&] { Gpd gpd(text); }, "cfgGPD::cfgGPD: Failed parsing config file; nm: ");
        checkRefused([&] { Gpd gpd(text); }, "]: Entry not accepted; nm: *");
    }
    // This line comes after the one that the fixture adds and replaces it.
    checkRefused([] { Gpd gpd("*MasterUnits: PAIR(600, 0)"); }, "Y component must be a positive");
    checkRefused([] { cfgGPD gpd(fileIn({}, "a.gpd", "")); }, "*MasterUnits undefined");
    checkRefused([] { cfgGPD gpd(u"/nowhere.gpd"); }, "Failed to locate file; nm: /nowhere.gpd");

    // Errors inside an unknown block don't count, nor does a bad order in CmdCR, though the same
    // would be refused in CmdStartJob. CmdSelect outside an option is accepted but sends nothing.
    // The 64 levels of switches are the deepest that still load.
    Gpd gpd("*Unknown: A { *NUpEnable: 7 }\n" + command("CmdCR", "none", "none") +
            command("CmdSelect", "JOB_SETUP.1", "\"a\"") + nested(switches, 64));
    CHECK(commandsOf(gpd, gpdJobSetup) == "(none)");
}

TEST_CASE("GPD: the filter's own block changes the settings; what is set later stays") {
    // Starts from the settings of an empty description, so the comparison below also shows that
    // nothing but the listed members has changed.
    cfgSettings expected = Gpd("").settings();
    CHECK((expected.jobCopyCountEnabled && expected.linearGradientGranularity == 5));
    expected.nUpEnabled = false;
    expected.mirrorImageEnabled = expected.wmZoomEnabled = true;
    // 480 units are 480 / 960 * 96 = 48 across, and 480 / 192 * 96 = 240 down.
    expected.defaultPaperOffsetLeft = 48;
    expected.defaultPaperOffsetBottom = 240;
    expected.nUpMismatchRotateAngle = -90;
    // The index of Bicubic, found without regard to case. The downscale method stays as it was,
    // because "Other" is no known name.
    expected.imageTransformUpscale = 2;
    Gpd gpd(R"(*Ifdef: WINNT_60
        *XpsFilterConfiguration: { *General: {
            *Features: { *NUpEnable: FALSE
                         *MirrorImageEnable: true }
            *Options: { *WmZoomEnable: TRUE
                        *DefaultPaperOffsetsLeft: 480
                        *DefaultPaperOffsetsBottom: 480
                        *NUpMismatchRotateAngle: -90 }
            *Rendering: { *ImageTransformUpscale: "BICUBIC"
                          *ImageTransformDownscale: "Other" } } }
        *Endif:
        *TTFS: One { *TTFontName: "Sans"
                     *DevFontName: "Old" }
        *TTFS: Two { *DevFontName: "New"
                     *TTFontName: "Sans" }
        *TTFS: Half { *TTFontName: "Serif" })");
    CHECK(gpd.settings() == expected);
    // The second entry for Sans replaces the first, whatever the order of its two names. The entry
    // for Serif lacks a device font and isn't counted.
    CHECK((gpd.fontSubstitute(u"Sans") == u"New" && gpd.fontSubstitutionCount() == 1));
    gpd.setNUpEnabled(true);
    // Asking for an area evaluates the description again, which must not bring back the file's
    // FALSE. The bottom edge is 700 - 240 = 460.
    checkPrintable(gpd, {500, 700}, {48, 0, 500, 460});
    CHECK(gpd.nUpEnabled());
}

TEST_CASE_FIXTURE(TicketTest, "GPD: options are selected by ticket, page and default") {
    // The order in the file matters: where *DefaultOption is missing, or names an option that
    // isn't there like Gone, the first option is the default.
    Gpd gpd(ownWords + feature("Orientation", option("PORTRAIT") + option("LANDSCAPE_CC270")) +
            feature("PaperSize", "*DefaultOption: LETTER\n" + option("A4") + option("LETTER") +
                                     option("A4_ROTATED") + option("CUSTOMSIZE") +
                                     option("Card", "*PageDimensions: PAIR(3000, 800)")) +
            feature("InputBin", "*DefaultOption: Gone\n" + option("MANUAL") + option("Lower")) +
            feature("Stapler", option("Off") + option("2Left")) +
            feature("Tone", option("Dark", "", "PAGE.1") + option("Light", "", "PAGE.1")) +
            feature("Speed", "*PrintSchemaKeywordMap: \"PageOutputQuality\"\n" + option("Slow") +
                                 option("Fast", "*PrintSchemaKeywordMap: \"Draft\"")));
    // The form is tied to the Lower tray, which is then selected for A4 unless the ticket asks for
    // an input bin itself.
    gpd.formTrays_.add(u"PrintSchema:ISOA4", u"Lower");
    const std::string isoA4 = F("psk:PageMediaSize", O("psk:ISOA4"));
    // Without a page the defaults hold. Otherwise the page's size picks the paper: Card is 3000 /
    // 960 * 96 = 300 by 800 / 192 * 96 = 400, so a page of 401 by 299 fits it turned and within a
    // tolerance, while 500 by 500 fits none and gives CUSTOMSIZE. The ticket outranks the page in
    // the sixth case. In the last one the stapler's option has the wrong namespace, so Off
    // remains.
    const struct {
        std::string entries;
        int32_t width, height;
        std::string selected;
    } cases[] = {
        {"", 0, 0, "PORTRAIT;LETTER;MANUAL;Off;Slow;"},
        {"", 794, 1123, "PORTRAIT;A4;MANUAL;Off;Slow;"},
        {"", 1123, 794, "LANDSCAPE_CC270;A4_ROTATED;MANUAL;Off;Slow;"},
        {"", 401, 299, "LANDSCAPE_CC270;Card;MANUAL;Off;Slow;"},
        {"", 500, 500, "LANDSCAPE_CC270;CUSTOMSIZE;MANUAL;Off;Slow;"},
        {isoA4 + F("psk:PageOrientation", O("psk:Portrait")) +
             F("ns0000:JobStapler", O("ns0000:_2Left")) +
             F("psk:PageOutputQuality", O("psk:Draft")),
         500, 500, "PORTRAIT;A4;Lower;2Left;Fast;"},
        {isoA4 + F("psk:JobInputBin", O("psk:Manual")) + F("ns0000:JobStapler", O("psk:_2Left")), 0,
         0, "PORTRAIT;A4;MANUAL;Off;Slow;"},
    };
    for (const auto& [entries, width, height, selected] : cases) {
        gpd.setEvaluationContext(1, width, height);
        CHECK(commandsOf(gpd, gpdJobSetup, &add(entries)) == selected);
    }
    // An order of PAGE.1 belongs to the page finish section, which is why Tone is missing from the
    // job setup texts above.
    CHECK(commandsOf(gpd, gpdPageFinish, &add(F("ns0000:PageTone", O("ns0000:Light")))) ==
          "Light;");
}

TEST_CASE_FIXTURE(TicketTest,
                  "GPD: switches choose, the last attribute wins, commands are sorted") {
    // The second CmdStartPage replaces the first along with its order, 9 by 2. The switch in
    // Resolution depends on JobMode, which is declared only later in the file. No feature is
    // called Absent, so that switch falls to its first case.
    Gpd gpd(
        ownWords + command("CmdStartPage", "PAGE_SETUP.9", "\"replaced\"") +
        command("CmdStartPage", "PAGE_SETUP.2", "%d{PageNumber}\",\"%d{PhysPaperWidth}") +
        command("CmdCopies", "PAGE_SETUP.2", "%d{GraphicsYRes}\",\"") +
        command("CmdEndJob", "JOB_FINISH.1", "\"a\"%q{1}") +
        "*Command: CmdEndDoc { *Order: DOC_FINISH.1 }\n*Command: CmdStartDoc { *Cmd: \"a\" }\n" +
        feature("Resolution", option("Normal", R"(*TextDPI: PAIR(300, 300)
                *switch: JobMode {
                    *case: Fine { *TextDPI: PAIR(1200, 600) }
                    *default { *TextDPI: PAIR(150, 150) }
                    *case: Plain { } })",
                                     "PAGE_SETUP.1")) +
        "*Switch: Absent { *Case: First {\n" + command("CmdEndPage", "PAGE_FINISH.1", "\"1\"") +
        "} *Case: Second { } }\n" +
        feature("JobMode", option("Plain") + option("Fine") + option("Draft")));
    // Plain is the default of JobMode, and its empty case counts as a match: the 300 by 300 from
    // before the switch stays. Draft has no case and takes *default.
    CHECK(resolutionOf(gpd) == "300x300");
    CHECK(resolutionOf(gpd, &add(F("ns0000:JobMode", O("ns0000:Draft")))) == "150x150");
    ptTicket& fine = add(F("ns0000:JobMode", O("ns0000:Fine")));
    CHECK(resolutionOf(gpd, &fine) == "1200x600");
    gpd.setEvaluationContext(3, 816, 1056);
    // Normal has order 1 and comes first. The other two commands share order 2, and CmdCopies is
    // expected before CmdStartPage. A width of 816 gives 816 / 96 * 960 = 8160 units.
    CHECK(commandsOf(gpd, gpdPageSetup, &fine) == "Normal;600,3,8160");
    CHECK(commandsOf(gpd, gpdPageFinish) == "1");
    // The parameter %q is malformed, so its command adds nothing, yet the section isn't reported
    // as having none.
    CHECK(commandsOf(gpd, gpdJobFinish) == "");
    // A command without text or without an order doesn't count as one.
    CHECK(commandsOf(gpd, gpdDocFinish) + commandsOf(gpd, gpdNoSection) == "(none)(none)");
}

TEST_CASE_FIXTURE(TicketTest, "GPD: the colour mode is that of the selected option") {
    // Neither description has an option for each wish: Grayscale finds nothing in the first and
    // falls back to its default, Full, which gives 2.
    Gpd gpd(feature("ColorMode", option("Full", "*DevBPP: 24") + option("Line", "*DevBPP: 1")));
    Gpd gray(feature("ColorMode", option("Full") + option("Gray", "*Color?: FALSE\n*DevBPP: 8")));
    Gpd silent("");
    const struct {
        Gpd& gpd;
        std::string wish;
        uint32_t mode;
        uint8_t chosen;
    } cases[] = {{gpd, "Color", 2, 1},      {gpd, "Monochrome", 0, 1}, {gpd, "Grayscale", 2, 1},
                 {gray, "Grayscale", 1, 1}, {gray, "Color", 2, 1},     {silent, "Grayscale", 1, 0}};
    for (const auto& each : cases) {
        each.gpd.setEvaluationContext(1, 816, 1056);
        // Starts at a value that is no valid answer, so the check fails if colorMode leaves it
        // unwritten.
        uint8_t chosen = 9;
        ptTicket& ticket = add(F("psk:PageOutputColor", O("psk:" + each.wish)));
        CHECK(each.gpd.colorMode(&ticket, &chosen) == each.mode);
        CHECK(chosen == each.chosen);
    }
}

TEST_CASE("GPD: the printable area is that of the sheet asked for, whatever page came last") {
    // No feature Orientation is declared here, yet the switch on it must still follow the sheet
    // that is asked for.
    const std::string letter = option("LETTER", R"(*PrintSchemaKeywordMap: "NorthAmericaLetter"
        *PrintableArea: PAIR(8000, 2000)
        *Switch: Orientation { *Case: PORTRAIT { *PrintableOrigin: PAIR(100, 40) }
                               *Case: LANDSCAPE_CC90 { *PrintableOrigin: PAIR(60, 20) } }
        *OversprayPrintableOrigin: PAIR(-20, -4)
        *OversprayPrintableArea: PAIR(8200, 2120))");
    Gpd gpd(feature("PaperSize", letter + option("CUSTOMSIZE", R"(*PrintableArea: PAIR(1, 1)
        *PrintableOrigin: PAIR(1, 1)
        *AlternatePrintableOrigin: PAIR(10, 4)
        *AlternatePrintableArea: PAIR(10, 4)
        *MinLeftMargin: 50
        *TopMargin: 2
        *BottomMargin: 60
        *CustPrintableOriginX: %d{30}
        *CustPrintableOriginY: %d{PhysPaperWidth mod 7 + 10}
        *CustPrintableSizeX: %d{PhysPaperWidth - 130}
        *CustPrintableSizeY: %d{PhysPaperLength - 20})")));
    // A page of another size and direction, which must not show in the results below.
    gpd.setEvaluationContext(1, 700, 500);
    checkPrintable(gpd, {816, 1056}, {10, 20, 810, 1020});
    checkPrintable(gpd, {816, 1056}, {10, 20, 810, 1020}, nullptr, cfgAreaAlternate);
    // The last argument selects the landscape case, whose origin (60, 20) gives 6 and 10. The area
    // isn't turned, as the paper still fits upright.
    checkPrintable(gpd, {816, 1056}, {6, 10, 806, 1010}, nullptr, cfgAreaMargins, 1);
    // Here the paper lies across, so the landscape area {6, 10, 806, 1010} is turned: left 10, top
    // 816 - 806 = 10, right 1010, bottom 816 - 6 = 810.
    checkPrintable(gpd, {1056, 816}, {10, 10, 1010, 810});
    checkPrintable(gpd, {816, 1056}, {-2, -2, 818, 1058}, nullptr, cfgAreaOverspray);
    // The sheet is 5000 by 1400 units. The top is 5000 mod 7 + 10 = 12 units, or 6. The height
    // would reach (12 + 1380) / 192 * 96 = 696, but the bottom margin of 60 units stops it at 700
    // - 30 = 670.
    checkPrintable(gpd, {500, 700}, {5, 6, 490, 670}, nullptr, cfgAreaMargins, 1);
    checkPrintable(gpd, {500, 700}, {1, 2, 2, 4}, nullptr, cfgAreaAlternate);
    checkPrintable(gpd, {500, 700}, {0, 0, 500, 700}, nullptr, cfgAreaOverspray);

    Gpd plain(feature("PaperSize", option("CUSTOMSIZE", "*MinLeftMargin: 50\n*BottomMargin: 60")));
    checkPrintable(plain, {500, 700}, {5, 0, 500, 670});
}

TEST_CASE("GPD: device fonts come from the driver's libraries") {
    const TestFolder folder, other;
    // The name differs in case from the one in the description and must be found all the same.
    // Number 2 exists under both types, and the one under 260 is expected to win, so Hidden
    // doesn't appear.
    other.write("Main.DLL", library({{258, {{1, ifi("Plain")}, {2, ifi("Hidden")}}},
                                     {260, {{2, ufm("Sans", "Sans          Bd 0x275")}}}}));
    other.write("more.dll", library({{260, {{7, ufm("Serif", "short")}}}}, true));
    // Small isn't selected, so its font 99, which no library has, must not be looked for.
    const std::string text =
        "*ResourceDLL: \"main.dll\"\n*DeviceFonts: LIST(1, 2)\n" +
        feature("RESDLL", "*Option: more { *Name: \"more.dll\" }\n") +
        feature("Memory", option("Large", "*DeviceFonts: LIST(RESDLL.more.7)") +
                              option("Small", "*DeviceFonts: LIST(99)"));
    CHECK(Gpd(text, folder).deviceFontCount() == 0);  // the libraries are not there

    // The first name has no folder, and the second names a file that doesn't exist; its folder is
    // what counts.
    std::u16string files = u"bare.dll;C:" + platformWide(other.path.string()) + u"/any.dll";
    std::ranges::replace(files, u'/', u'\\');
    const Gpd gpd(text, folder, {.resourceFiles = files.c_str()});
    const auto deviceId = [&](const char16_t* face, uint16_t symbolSet) {
        cfgDevFont wanted;
        wanted.faceName = face;
        wanted.characterSet = u"windows-1252";
        wanted.bold = true;
        wanted.symbolSet = symbolSet;
        const cfgDevFont* const found = gpd.deviceFontFind(&wanted);
        return found ? platformNarrow(found->deviceId) : "(none)";
    };
    CHECK(gpd.deviceFontCount() == 3);
    // Sans is tied to the symbol set 0x275, so a search with another one doesn't find it. The
    // select text of Serif is too short to hold an identifier, and the face name stands in.
    CHECK(deviceId(u"Plain", 1) + deviceId(u"Serif", 1) + deviceId(u"Sans", 1) ==
          "PlainSerif(none)");
    CHECK(deviceId(u"Sans", 0x275) == "Sans          Bd");
}

TEST_CASE("GPD: a damaged library fails the load, and is never read beyond its end") {
    const TestFolder folder;
    const auto load = [&](const std::string& bytes) {
        folder.write("main.dll", bytes);
        Gpd gpd("*ResourceDLL: \"main.dll\"\n*DeviceFonts: LIST(1)", folder);
    };
    // 629 is 0x275 in decimal, so both spellings of the symbol set are covered by the tests.
    const std::string font = ufm("Sans", "Sans          Bd 629");
    // The font's part lies last and ends with the zero after the name, so even a cut of one byte
    // leaves the metrics incomplete.
    for (size_t size = 1; size < font.size(); ++size)
        checkRefused(
            [&] {
                load(library({{260, {{1, font.substr(0, size)}}}}));
            },
            "Failed to locate font metrics in resource DLL; nm: main.dll, id: 1");
    checkRefused([&] { load("text"); }, "Failed to load library; nm: ");
    checkRefused(
        [&] {
            load(library({{260, {{1, ufm("Sans", "Sans          Bd")}}}}));
        },
        "Unable to parse symbol set");
    checkRefused([] { Gpd gpd("*DeviceFonts: LIST(1)"); }, "ResourceDLL not specified");
    checkRefused([] { Gpd gpd("*DeviceFonts: LIST(RESDLL.a.1)"); }, "from option name; nm: a");

    // Overwrites one byte at a time. Many such changes do no harm to the load, so no particular
    // outcome is expected; the loop only has to run to its end.
    const std::string whole = library({{260, {{1, font}}}});
    for (size_t at = 0; at < whole.size(); ++at)
        failureOf([&] { load(std::string(whole).replace(at, 1, "\xFF")); });
}
