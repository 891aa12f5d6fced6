/*
 * Feeds small PPD texts to cfgPPD and checks what comes out: job control strings, refusals,
 * settings, resolutions, printable areas and the commands of each section. The Ppd class puts a
 * text into a test folder, loads it and opens up some inherited members. The helper group writes a
 * feature into such a text, and block writes the commands expected for one of its options, so the
 * two must agree on the bracketed code. Cases that need a ticket build it from print schema
 * fragments through their fixture.
 */
#include "descriptions/ppd/ppd.h"

#include "descriptions/test_description.h"

namespace {

class Ppd : public cfgPPD {
  public:
    // The default folder is a temporary that lasts only for the construction, so the file has to
    // be read completely in here. Cases with includes pass a folder of their own.
    explicit Ppd(const std::string& text, const TestFolder& folder = {})
        : cfgPPD(fileIn(folder, "printer.ppd", text)) {}
    using cfgPPD::formTrays_;
    using cfgPPD::settings;

    // "(none)" when the file has none.
    std::string jcl(uint32_t kind = 0) {
        // The text starts out filled, so a bare "(none)" also proves that jclString empties it
        // when it finds nothing.
        cmnStringA text = "stale";
        const bool found = jclString(kind, text);
        return std::string(text.view()) + (found ? "" : "(none)");
    }

    // Counts the calls that reach describedArea, which shows whether an area was kept or worked
    // out again. It is mutable because the override is const.
    mutable int areasWorkedOut = 0;

  private:
    cmnRect describedArea(const cfgSheet& sheet, ptTicket* ticket) const override {
        ++areasWorkedOut;
        return cfgPPD::describedArea(sheet, ticket);
    }
};

// A feature whose options have their names in brackets for code.
std::string group(const std::string& name, const std::string& order, const std::string& standard,
                  std::initializer_list<std::string> options) {
    std::string text = "*OpenUI *" + name + "/Shown name: PickOne\n*OrderDependency: " + order +
                       " *" + name + "\n";
    // An empty standard leaves the default line out, which is not the same as naming an option
    // that does not exist.
    if (!standard.empty())
        text += "*Default" + name + ": " + standard + "\n";
    // The option Fast gets the code "[Fast]", which the short form of block expects.
    for (const std::string& option : options)
        text += "*" + name + " " + option + "/Shown: \"[" + option + "]\"\n";
    return text + "*CloseUI: *" + name + "\n";
}

std::string block(const std::string& name, const std::string& option, const std::string& code) {
    return "featurebegin{\n%%BeginFeature: *" + name + " " + option + "\n" + code +
           "\n%%EndFeature\n}featurecleanup\n";
}
std::string block(const std::string& name, const std::string& option) {
    return block(name, option, "[" + option + "]");
}

// A4 and A4.Full have the same dimension but different areas. A search by size stops at A4, which
// comes first, so A4.Full can be reached only by its name.
const std::string papers = R"(
*DefaultImageableArea: Letter
*ImageableArea Letter/US Letter: "18 36 594 783"
*ImageableArea A4: "9 27 586.5 839"
*ImageableArea A4.Full/A4 to the edge: "0 0 595 842"
*PaperDimension Letter/US Letter: "612 792"
*PaperDimension A4: "595 842"
*PaperDimension A4.Full: "595 842"
)";
// 210 x 297 mm in 1/96 inch. The 595 x 842 points of the file are 793.33 x 1122.67, so a match by
// size needs the tolerance.
constexpr cmnVec2 a4{793.7f, 1122.52f};

// 200 x 300 mm, with offsets of an inch and half an inch.
const std::string customTicket =
    Init("psk:W", V(200000)) + Init("psk:H", V(300000)) + Init("psk:X", V(25400)) +
    Init("psk:Y", V(12700)) +
    F("psk:PageMediaSize",
      O("psk:PSCustomMediaSize", S("psk:PSWidth", Ref("psk:W")) + S("psk:PSHeight", Ref("psk:H")) +
                                     S("psk:PSWidthOffset", Ref("psk:X")) +
                                     S("psk:PSHeightOffset", Ref("psk:Y"))));

}  // namespace

TEST_CASE("PPD: values arrive as the file means them") {
    // Blanks and line ends between hexadecimal digits are skipped, so 41 and 42 arrive as AB. Of
    // two definitions the first stays. A keyword of 41 letters is dropped together with its open
    // quote, while one of 40 letters is read and its quote swallows the next line. The line with
    // 241 letters has 254 characters in all, the most that is allowed. The symbol is used before
    // it is defined, and its "<a>" is not taken for hexadecimal.
    const std::pair<std::string, std::string> cases[] = {
        {"*JCLBegin: \"a<41 4\n2>b\nc\"\n*End", "aABb\nc"},
        {"*JCLBegin:\"a\r\n*b\" rest\r\n*End \r\n", "a\r\n*b"},
        {"*JCLBegin: \"\"", ""},
        {"*JCLBegin: plain\n", "(none)"},
        {"*JCLBegin: \"first\"\n*JCLBegin: \"second\"\n", "first"},
        {"  *% \"<\n*Empty:\n*Empty: \r\ntext\n*?Query: \"<< >>\"\n*JCLBegin: \"a\"", "a"},
        {"*" + std::string(41, 'K') + ": \"<\n*JCLBegin: \"a\"", "a"},
        {"*" + std::string(40, 'K') + ": \"\n*JCLBegin: \"\n", "(none)"},
        {"*JCLBegin: \"" + std::string(241, 'x') + "\"\n", std::string(241, 'x')},
        {"*JCLBegin: ^S\n*SymbolLength ^S: 4\n*SymbolValue ^S: \"<a>\n\"\n*End\n*SymbolEnd: ^S",
         "<a>\n"},
    };
    for (const auto& [text, begin] : cases) {
        CAPTURE(text);
        CHECK(Ppd(text).jcl() == begin);
    }
    Ppd ppd("*JCLBegin: \"0\"\n*JCLToPSInterpreter: \"1\"\n");
    // Neither kind 2 nor kind 3 has a text here, yet "(none)" appears once: one of the two is
    // answered with true and an empty text.
    CHECK(ppd.jcl(1) + ppd.jcl(2) + ppd.jcl(3) == "1(none)");
}

TEST_CASE("PPD: a malformed file is refused with its line and the rule") {
    // The empty first line makes the long one number 2. That line has 5 characters, 249 letters
    // and a quote, 255 in all and one too many. The file that includes its own name, printer.ppd,
    // runs into the limit on nesting.
    const std::pair<std::string, std::string> cases[] = {
        {"\n*A: \"" + std::string(249, 'x') + "\"\n", "[2]: Line longer than 254"},
        {"text *A: b", "Asterisk in a line"},
        {"*A/b: c", "Invalid character in keyword"},
        {"*A b c: d", "Invalid character in option"},
        {"*A b/c", "Option without a colon"},
        {"*DefaultA: \"b\"", "Default that is no plain string"},
        {"*A: ^b c", "Blank behind a symbol"},
        {"*A: \"<414>\"", "Invalid hexadecimal"},
        {"*JCLA b: \"<4G>\"", "Invalid hexadecimal"},
        {"*A: \"<41", "Invalid hexadecimal"},
        {"*SymbolLength ^S: 1\n*A: b", "out of order"},
        {"*SymbolValue ^S: \"\"", "out of order"},
        {"*OpenUI *A: PickOne\n*A b: c", "Value of the wrong type"},
        {"*Include: other.ppd", "Include without a quoted file name"},
        {"*Include: \"other.ppd\"", "Included file not found"},
        {"*Include: \"/dev/zero\"", "Included file not found"},
        {"*Include: \"printer.ppd\"", "Includes nested too deeply"},
    };
    // Each text is loaded twice, once to check the words that the constructor puts in front and
    // once for the rule behind them.
    for (const auto& refused : cases) {
        checkRefused([&] { Ppd ppd(refused.first); },
                     "cfgPPD::cfgPPD: Failed parsing PPD file; nm");
        checkRefused([&] { Ppd ppd(refused.first); }, refused.second);
    }
    // An undefined symbol is noticed after parsing, so its message lacks the words about failed
    // parsing. A missing main file does get them.
    checkRefused([] { Ppd ppd("*JCLEnd: ^S"); }, "Symbols left undefined in PPD file; nm: ");
    checkRefused([] { cfgPPD ppd(u"/nowhere.ppd"); }, "Failed parsing PPD file; nm: /nowhere.ppd");
}

TEST_CASE("PPD: includes are found in any letter case and through links, and are bounded") {
    const TestFolder folder;
    folder.write("target", "*JCLBegin: \"included\"\n*JCLEnd: \"included\"");
    std::filesystem::create_symlink("target", folder.path / "Common.PPD");
    // The name differs from the link's in letter case. JCLEnd keeps the value given before the
    // include, and the statement after the include is still read.
    Ppd ppd("*JCLEnd: \"own\"\n*Include: \"common.ppd\"\n*JCLToPSInterpreter: \"after\"", folder);
    CHECK(ppd.jcl(0) + " " + ppd.jcl(1) + " " + ppd.jcl(2) == "included after own");

    const std::string include = "*Include: \"target\"\n";
    // 1024 includes of a small file are the most that load; one more is refused.
    CHECK(failureOf([&] { Ppd many(repeated(include, 1024), folder); }) == "");
    checkRefused([&] { Ppd many(repeated(include, 1025), folder); }, "Too many includes");
    // 127 blanks and a line feed make 128 bytes, and 8192 such lines a megabyte. Seventeen
    // includes are far below the limit on their number, so only the amount of text can be what
    // refuses them.
    folder.write("target", repeated(std::string(127, ' ') + "\n", 8192));  // a megabyte
    checkRefused([&] { Ppd large(repeated(include, 17), folder); }, "Too much included");
}

TEST_CASE("PPD: the filter's own keywords change the settings that such printers start from") {
    // An empty file gives the values to start from, so the comparison below also catches a setting
    // that changes unasked.
    cfgSettings expected = Ppd("").settings();
    CHECK((expected.nUpEnabled && expected.bindingShiftEnabled && expected.rhaMaxPathTilesEnabled));
    CHECK_FALSE((expected.jobCopyCountEnabled || expected.printTicketFilterEnabled));
    expected.colorDevice = expected.errorPagesEnabled = true;
    expected.nUpMismatchRotateEnabled = false;
    expected.rhaMaxPathTiles = 40;
    expected.nUpMismatchRotateAngle = -90;
    expected.thinStrokeMinimum = 0.25f;
    // Blanks behind a value do no harm. "Maybe" and the quoted "True" are no usable values here
    // and leave their settings as they were.
    CHECK(Ppd("*ColorDevice: True \r\n*PrintPSErrors: True\n*LDNUpMismatchRotateEnable: False\n"
              "*LDMaxPathTiles: 40\n*LDNUpMismatchRotateAngle: -90\n*LDThinStrokeMinimum: .25\n"
              "*LDObeyDiscardsEnable: Maybe\n*LDWmZoomEnable: \"True\"\n")
              .settings() == expected);

    const Ppd fonts("*Font Sans: Standard \"(1.0)\" Standard ROM\n*Font Signs: Special \"(1)\"\n");
    cfgDevFont wanted;
    wanted.fontName = u"Sans";
    wanted.characterSet = u"adobe-standard-encoding";
    // Only the font with the standard encoding is counted; the Special one is dropped.
    CHECK(fonts.deviceFontCount() == 1);
    CHECK(fonts.deviceFontFind(&wanted));
}

TEST_CASE_FIXTURE(TicketTest, "PPD: the resolution is the ticket's, else the file's default") {
    const auto options = [](const std::string& standard) {
        return group("Resolution", "10 AnySetup", standard, {"300dpi", "Draft", "1200x600dpi"});
    };
    const std::string outside = "*DefaultResolution: 300dpi\n";
    // A default outside the group counts whether it comes before or after it, but the group's own
    // goes first. Without a default, or with the unknown name, the last option decides,
    // 1200x600dpi. Draft is a real option that tells no resolution, so the general 600x600 is the
    // answer.
    const std::pair<std::string, std::string> cases[] = {
        {"", "600x600"},
        {outside, "300x300"},
        {outside + options(""), "300x300"},
        {options("") + outside, "300x300"},
        {outside + options("1200x600dpi"), "1200x600"},
        {options(""), "1200x600"},
        {options("Unknown"), "1200x600"},
        {options("Draft"), "600x600"},
        {outside + group("JCLResolution", "1 JCLSetup", "150dpi", {"150dpi", "75dpi"}), "150x150"},
    };
    for (const auto& [text, resolution] : cases) {
        CAPTURE(text);
        Ppd ppd(text);
        CHECK(resolutionOf(ppd) == resolution);
    }
    Ppd ppd(options("300dpi"));
    CHECK(resolutionOf(ppd, &add(resolutionEntry("ns0000:_1200x600dpi"))) == "1200x600");
    // The feature has no option for 75dpi, so the ticket's choice is passed over and the default
    // holds.
    CHECK(resolutionOf(ppd, &add(resolutionEntry("ns0000:_75dpi"))) == "300x300");
}

TEST_CASE_FIXTURE(TicketTest, "PPD: the printable area, by name, by size, by the default") {
    Ppd ppd(papers);
    // From "9 27 586.5 839" on a height of 842 points: left 9, top 842 - 839 = 3, right 586.5 and
    // bottom 842 - 27 = 815, each times 4/3.
    const cmnRect a4Area{12, 4, 782, 815 * 4 / 3.0f};
    checkPrintable(ppd, {816, 1056}, {24, 12, 792, 1008});
    checkPrintable(ppd, a4, a4Area);
    checkPrintable(ppd, a4, a4Area, &add(F("psk:PageMediaSize", O("psk:ISOA4"))));
    // The sheet has the size of A4 as well, so the full area shows that the ticket's name goes
    // before the size.
    checkPrintable(ppd, a4, {0, 0, 793.33f, 1122.67f},
                   &add(mediaEntry("ns0000:A4.Full", 210000, 297000)));
    // No paper has this size, so the margins of the default, Letter, are applied: 24 left, 12 top,
    // 24 right and 48 bottom.
    checkPrintable(ppd, {2000, 3000}, {24, 12, 1976, 2952});
    checkPrintable(ppd, {816, 1056}, {0, 0, 816, 1056}, nullptr, cfgAreaOverspray);

    // One name has two sizes. The area's corner at 586.5 x 839 lies nearest to 595 x 842, so the
    // area belongs to that size, although it is listed second.
    Ppd twoSizes(
        "*DefaultImageableArea: A4\n*ImageableArea A4: \"9 27 586.5 839\"\n"
        "*PaperDimension A4: \"842 1190\"\n*PaperDimension A4: \"595 842\"\n");
    checkPrintable(twoSizes, a4, a4Area);
    checkPrintable(twoSizes, a4, a4Area, &add(F("psk:PageMediaSize", O("psk:ISOA4"))));
    // Here only the margins carry over. On the right 595 - 586.5 = 8.5 points are 34/3 units, and
    // at the bottom 27 points are 36.
    for (const cmnVec2& other : {cmnVec2{816, 1056}, cmnVec2{842 * 4 / 3.0f, 1190 * 4 / 3.0f}})
        checkPrintable(twoSizes, other, {12, 4, other.x - 34 / 3.0f, other.y - 36});

    // 1e999 is not finite, so the whole area is dropped. What remains are the default offsets, or
    // the offsets of a custom size when the ticket has them.
    Ppd bare(
        "*LDDefaultPaperOffsetsLeft: 1\n*LDDefaultPaperOffsetsBottom: 4\n"
        "*DefaultImageableArea: A\n*ImageableArea A: \"1 2 1e999 4\"\n");
    checkPrintable(bare, {100, 200}, {1, 0, 100, 196});
    checkPrintable(bare, {755.9f, 1133.86f}, {96, 48, 659.9f, 1085.86f}, &add(customTicket));
}

TEST_CASE_FIXTURE(TicketTest, "PPD: an area is worked out once, and anew when the ticket changes") {
    Ppd ppd(papers);
    ptTicket& ticket = add(mediaEntry("ns0000:A4.Full", 210000, 297000));
    // The two sheets take turns, so a store for just the last area would be worked out anew each
    // time. Two calls after three rounds mean that both areas were kept.
    for (int stage = 0; stage < 3; ++stage) {
        checkPrintable(ppd, a4, {0, 0, 793.33f, 1122.67f}, &ticket);
        checkPrintable(ppd, {816, 1056}, {24, 12, 792, 1008});
    }
    CHECK(ppd.areasWorkedOut == 2);
    // With the ticket's size gone, the name A4.Full no longer applies and the sheet's size finds
    // A4, with its margins.
    REQUIRE(ticket.pageMediaSizeSet(nullptr));
    checkPrintable(ppd, a4, {12, 4, 782, 1086.67f}, &ticket);
}

TEST_CASE_FIXTURE(TicketTest, "PPD: each section has the code of its features, in their order") {
    Ppd ppd(
        "*MSPrintSchemaPrivateNamespaceURI: \"http://printer.example/words\"\n"
        "*MSPrintSchemaKeywordMap: PageOutputQuality *Quality\n"
        "*MSPrintSchemaKeywordMap: Draft Quality Fast\n*CloseUI: *Nothing\n" +
        group("Duplex", "20 AnySetup", "None", {"None", "DuplexTumble"}) +
        group("Quality", "10 PageSetup", "Best", {"Fast", "Best"}) +
        group("Quality", "1 PageSetup", "", {"Second"}) +
        group("Toner", "5.5 AnySetup", "", {"50", "100"}) +
        group("Password", "1 ExitServer", "", {"A"}) + group("Hollow", "1 Prolog", "", {}) +
        group("Lost", "2 Prolog", "Gone", {"A"}) +
        group("Booklet", "1 DocumentSetup", "False", {"True", "False"}) +
        "*JCLOpenUI JCLHold: Boolean\n*OrderDependency: 1 JCLSetup *JCLHold\n"
        "*JCLHold On: \"HOLD<0A>\"\n*JCLHold On: \"again\"\n" +  // closed by the next one
        group("JCLBin", "2 JCLSetup", "", {"Top"}));
    // A feature without options, and one whose default is not among its options, still get a
    // block, but with no code in it.
    CHECK(commandsOf(ppd, 0) ==
          block("Hollow", "[No Default Option]", "") + block("Lost", "Gone", ""));
    // Job control code comes without the feature wrapping. <0A> has become a line feed, and the
    // second "On" has not replaced the first.
    CHECK(commandsOf(ppd, 1) == "HOLD\n[Top]");
    CHECK(commandsOf(ppd, 2) + commandsOf(ppd, 4) == "");
    // The orders 5.5, 10 and 20 decide, not the places in the file. Toner names no default and
    // takes its last option. The second Quality group, with order 1, neither moves the feature nor
    // changes its choice.
    CHECK(commandsOf(ppd, 3) ==
          block("Toner", "100") + block("Quality", "Best") + block("Duplex", "None"));

    // Quality is reached through the file's keyword map, where Draft stands for Fast. Toner has no
    // map, so it is named by its level in the printer's own namespace.
    ptTicket& ticket =
        add(F("psk:JobDuplexAllDocumentsContiguously", O("psk:TwoSidedShortEdge")) +
            F("psk:PageOutputQuality", O("psk:Draft")) + F("ns0000:PageToner", O("ns0000:_50")) +
            F("psk:DocumentBinding", O("psk:Booklet")));
    CHECK(commandsOf(ppd, 2, &ticket) == block("Booklet", "True"));
    CHECK(commandsOf(ppd, 3, &ticket) ==
          block("Toner", "50") + block("Quality", "Fast") + block("Duplex", "DuplexTumble"));
}

TEST_CASE_FIXTURE(TicketTest, "PPD: paper is selected by its size, or by a tray and a region") {
    Ppd ppd(papers + group("InputSlot", "1 AnySetup", "Upper", {"Upper", "Lower", "Manual"}) +
            group("PageSize", "2 AnySetup", "Letter", {"Letter", "A4"}) +
            group("PageRegion", "3 AnySetup", "Letter", {"Letter", "A4"}) + R"(
*RequiresPageRegion All: False
*RequiresPageRegion Manual: True
*CustomPageSize True: "custom"
*ParamCustomPageSize Height: 2 points 0 1296
*ParamCustomPageSize Width: 1 points 0 1296
*ParamCustomPageSize WidthOffset: 3 points 0 50
*ParamCustomPageSize HeightOffset: 4 points 0 50
*ParamCustomPageSize Orientation: 5 int 1 1
)");
    // Ties A4 to the lower tray, which the second case below must pick when the ticket leaves the
    // tray to the printer.
    ppd.formTrays_.add(u"PrintSchema:ISOA4", u"Lower");
    const std::string upper = block("InputSlot", "Upper"),
                      isoA4 = F("psk:PageMediaSize", O("psk:ISOA4"));
    // A tray chosen in the ticket is sent without a paper size, except for Manual, which requires
    // the page region. In the custom case 200 x 300 mm are 567 x 850 points. The values follow the
    // parameters' orders, not their lines. The width offset of 72 points is held to its maximum of
    // 50, and the height offset is 36.
    const std::pair<std::string, std::string> cases[] = {
        {"", upper + block("PageSize", "Letter")},
        {isoA4 + F("psk:JobInputBin", O("psk:AutoSelect")),
         block("InputSlot", "Lower") + block("PageSize", "A4")},
        {isoA4 + F("psk:PageInputBin", O("ns0000:Upper")), upper},
        {isoA4 + F("psk:JobInputBin", O("psk:Manual")),
         block("InputSlot", "Manual") + block("PageRegion", "A4")},
        {customTicket, upper + block("CustomPageSize", "Custom", "567 850 50 36 1 custom")},
    };
    for (const auto& [entries, commands] : cases)
        CHECK(commandsOf(ppd, 3, &add(entries)) == commands);
    // 1123 x 794 is A4 lying on its side, and it must still be recognized as A4 when there is no
    // ticket.
    ppd.setEvaluationContext(1, 1123, 794);
    CHECK(commandsOf(ppd, 3) == upper + block("PageSize", "A4"));
}
