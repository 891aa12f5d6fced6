// Every setting read and written back, and what its markup may not be.
#include <cmath>

#include "config/test_configuration.h"
#include "foundation/test_text.h"
#include "ticket/settings/binding.h"
#include "ticket/settings/color.h"
#include "ticket/settings/covers.h"
#include "ticket/settings/device_data.h"
#include "ticket/settings/duplex.h"
#include "ticket/settings/exceptions.h"
#include "ticket/settings/interleaves.h"
#include "ticket/settings/media.h"
#include "ticket/settings/nup.h"
#include "ticket/settings/page_image.h"
#include "ticket/settings/page_ranges.h"
#include "ticket/settings/scaling.h"
#include "ticket/test_ticket.h"

namespace {

// Parameters that all tickets here have, and an entry that keeps them.
const std::string toInt = Ref("psk:Int"), toText = Ref("psk:Text");
// Two parameters and one feature that refers to both, so a ticket starts with three entries, and
// the tests below count on that number. Int is 25400 micrometres, which is one inch. Text is a
// string that also works as a page list, for the pages 2 and 5.
const std::string parameters =
    Init("psk:Int", V(25400)) + Init("psk:Text", V("2,5")) +
    F("ns0000:Keep", O("ns0000:Both", S("ns0000:Int", toInt) + S("ns0000:Text", toText)));

const std::string type = F("kel:MediaType", O("psk:Plain")), bin = F("kel:InputBin", O("psk:Auto"));
// Page scaling writes this alignment when the ticket that was read names none, so it stands in
// expected output as well as in input.
const std::string topLeft = F("psk:ScaleOffsetAlignment", O("psk:TopLeft"));
// An exception needs more than this usage: alone, or for a blank sheet with just a media type, it
// is among the malformed entries below.
const std::string odd = F("kel:ExceptionUsage", O("kel:OddPages"));

std::string extent(const std::string& width, const std::string& height) {
    return S("psk:MediaSizeWidth", width) + S("psk:MediaSizeHeight", height);
}

// One entry and what the writer must make of it. An empty `out` means that the entry has to come
// back letter for letter.
struct Case {
    std::string in;
    std::string out = {};  // empty: as it came
};

}  // namespace

// The rows with an `out` show what reading normalises. Missing sides of a known size are filled
// in: ISOA4 with a width of 200000 gets the height 297000. What the option has no use for is
// dropped, as the gutter of None. A missing part gets its default, as the direction RightBottom
// for two pages on a sheet. Numbered pieces of data are counted from 0 again, so OCMData5 and
// OCMData9 become OCMData0 and OCMData1.
TEST_CASE("settings are written back with the same meaning") {
    // Rows with toInt or toText also check that the reference to the parameter is written back,
    // and not the value behind it. A value of the wrong type is not an error everywhere: the
    // number 3 as a SelectionString is dropped, and a DuplexMode given as a string instead of a
    // QName becomes Automatic.
    const Case cases[] = {
        {F("psk:DocumentBinding",
           O("psk:BindLeft", S("psk:BindingGutter", toInt) + S("kel:SignaturePages", toInt)))},
        {F("psk:JobBindAllDocuments", O("kel:JapaneseBooklet"))},
        {F("psk:DocumentBinding", O("psk:None", S("psk:BindingGutter", toInt))),
         F("psk:DocumentBinding", O("psk:None"))},
        {F("psk:DocumentCollate", O("psk:Collated"))},
        {F("psk:JobCollateAllDocuments", O("psk:Uncollated"))},
        {F("psk:JobPageOrder", O("psk:Reverse"))},
        {F("psk:PageDeviceFontSubstitution", O("psk:On"))},
        {F("psk:PageForceFrontSide", O("psk:ForceFrontSide"))},
        {F("psk:PageOrientation", O("psk:ReverseLandscape"))},

        {F("psk:PageMediaSize", O("psk:ISOA4")),
         F("psk:PageMediaSize", O("psk:ISOA4", extent(V(210000), V(297000))))},
        {F("psk:PageMediaSize", O("psk:ISOA4", S("psk:MediaSizeWidth", V(200000)))),
         F("psk:PageMediaSize", O("psk:ISOA4", extent(V(200000), V(297000))))},
        {F("psk:PageMediaSize", O("ns0000:Banner", extent(toInt, V(7))))},
        {F("psk:PageMediaSize",
           O("psk:PSCustomMediaSize",
             S("psk:PSWidth", toInt) + S("psk:PSHeight", toInt) + S("psk:PSHeightOffset", toInt)))},
        {F("psk:PageMediaType", O("ns0000:Glossy", P("kel:SelectionString", V("Photo"))))},
        {F("psk:PageMediaType", O("psk:Plain", P("kel:SelectionString", V(3)))),
         F("psk:PageMediaType", O("psk:Plain"))},
        {F("psk:PageInputBin", O("ns0000:Tray9", P("kel:SelectionIndex", V(9))))},
        {F("psk:DocumentInputBin", O("psk:AutoSelect"))},
        {F("psk:JobOutputBin", O("ns0000:Stacker"))},

        {F("kel:DocumentCoverFront", O("kel:PrintBoth") + type + bin)},
        {F("kel:DocumentCoverBack",
           O("kel:BlankCover") + type + bin + F("kel:MediaSize", O("kel:UsePageMediaSize")))},
        {F("kel:DocumentCoverBack", O("kel:NoCover") + type),
         F("kel:DocumentCoverBack", O("kel:NoCover"))},
        {F("kel:DocumentInterleaves", O("kel:BlankInterleaves") + type + bin)},
        {F("psk:DocumentNUp",
           O("", S("psk:PagesPerSheet", V(4))) + F("psk:PresentationDirection", O("psk:TopLeft")) +
               F("kel:NUpBorders",
                 O("kel:Corner", S("kel:BorderWidth", toInt) + S("kel:BorderLength", toInt))))},
        {F("psk:DocumentNUp",
           O("", S("psk:PagesPerSheet", V(2))) + F("kel:NUpBorders", O("kel:Off"))),
         F("psk:DocumentNUp", O("", S("psk:PagesPerSheet", V(2))) +
                                  F("psk:PresentationDirection", O("psk:RightBottom")))},
        {F("psk:PagePoster", O("", S("psk:SheetsPerPage", V(4))))},

        {F("kel:DocumentPSControlD", O("psk:After")), F("kel:DocumentPSControlD", O("kel:After"))},
        {F("kel:DocumentPSErrorPage", O("kel:PrintErrorPage"))},
        {F("kel:DocumentPSFormat", O("kel:EncapsulatedPostScript"))},

        {F("psk:PageScaling",
           O("psk:Custom", S("psk:OffsetWidth", toInt) + S("psk:ScaleWidth", toInt) +
                               S("psk:ScaleHeight", toInt)) +
               F("psk:ScaleOffsetAlignment", O("psk:Center")))},
        {F("psk:PageScaling", O("psk:CustomSquare", S("psk:Scale", toInt)) + topLeft)},
        {F("psk:PageScaling",
           O("kel:FitApplicationImageableSizeToPageImageableSize", S("psk:ScaleWidth", toInt))),
         F("psk:PageScaling", O("kel:FitApplicationImageableSizeToPageImageableSize") + topLeft)},

        {P("kel:PageOCMData", P("kel:DataType", V("BinaryBase64")) + P("kel:OCMData5", V("QUJD")) +
                                  P("kel:OCMData9", V(""))),
         P("kel:PageOCMData", P("kel:DataType", V("BinaryBase64")) + P("kel:OCMData0", V("QUJD")) +
                                  P("kel:OCMData1", V("")))},
        {P("kel:DocumentStartPJL", P("kel:DataType", V("String")) + P("kel:PJLData0", V("@PJL")))},
        {P("kel:DocumentTextColorCorrectionCommands", V("direct")),
         P("kel:DocumentTextColorCorrectionCommands",
           P("kel:DataType", V("BinaryBase64")) + P("kel:ColorCmdData0", V("direct")))},

        {F("psk:DocumentDuplex",
           O("psk:TwoSidedLongEdge", S("psk:DuplexMode", V("QName", "psk:Manual"))))},
        {F("psk:JobDuplexAllDocumentsContiguously",
           O("psk:TwoSidedShortEdge", S("psk:DuplexMode", V("Manual")))),
         F("psk:JobDuplexAllDocumentsContiguously",
           O("psk:TwoSidedShortEdge", S("psk:DuplexMode", V("QName", "psk:Automatic"))))},

        {F("kel:DocumentPageRanges", O("kel:EvenPages", S("kel:Pages", V(" 7, 1 - 3 "))) +
                                         F("kel:Stage", O("kel:PrinterImpression"))),
         F("kel:DocumentPageRanges", O("kel:EvenPages", S("kel:Pages", V("7,1-3"))) +
                                         F("kel:Stage", O("kel:PrinterImpression")))},
        {F("kel:DocumentPageRanges", O("kel:NotSpecifiedPages", S("kel:Pages", toText)) +
                                         F("kel:Stage", O("kel:ApplicationPage")))},

        {F("psk:PageOutputColor", O("psk:Grayscale", S("psk:DeviceBitsPerPixel", V(8)) +
                                                         S("psk:DriverBitsPerPixel", V(16))))},
        {F("kel:PageBlackText", O("kel:BlackText"))},
        {F("psk:PageSourceColorProfile",
           O("psk:RGB", S("psk:SourceColorProfileEmbedded", toText)) +
               O("psk:CMYK", S("psk:SourceColorProfileEmbedded", toText)))},
        {F("psk:PageSourceColorProfile", "")},
        {F("psk:PageDestinationColorProfile",
           O("psk:Application", S("psk:DestinationColorProfileEmbedded", toText)))},
        {F("psk:PageBlendColorSpace", O("psk:scRGB", S("psk:URI", toText))),
         F("psk:PageBlendColorSpace", O("psk:scRGB"))},

        {F("psk:PageBorderless", O("kel:BorderlessOverspray"))},
        {F("psk:PageMirrorImage", O("psk:MirrorImageHeight"))},
        {F("psk:PageNegativeImage", O("psk:Negative"))},
        {F("kel:PageRotate180", O("kel:Rotate180"))},
        {F("kel:DocumentMargins", O("kel:ScaleToAlternate"))},
        {F("psk:PageResolution",
           O("ns0000:Fine", S("psk:ResolutionX", V(600)) + S("psk:ResolutionY", V(1200)))),
         F("psk:PageResolution",
           O("", S("psk:ResolutionX", V(600)) + S("psk:ResolutionY", V(1200))))},

        {F("psk:JobDigitalSignatureProcessing", O("psk:PrintOnlyValidSignatures"))},
        {P("kel:JobQdxPrinterAddress", V("10.0.0.1"))},

        {F("kel:DocumentMediaException12",
           F("kel:ExceptionUsage", O("kel:SpecifiedPages", S("kel:Pages", toText))) + type)},
        {F("kel:DocumentBlankSheetException3", O("kel:AfterExceptionPages") + odd + type + bin)},
    };
    for (const Case& row : cases) {
        INFO(row.in);
        // A new package for each row, so that no ticket or namespace of one row can change the
        // result of the next.
        TicketTest test;
        const ptTicket& ticket = test.add(parameters + row.in);
        CHECK(test.loaded);
        // Without this check a row could pass for the wrong reason, because an entry that no
        // setting takes is also written back unchanged. Then the tree would have a fourth child.
        CHECK(ticket.tree().children().size() == 3);  // the entry became a setting
        // Settings are written after the entries that stayed in the tree, hence `parameters` comes
        // first.
        CHECK(TicketTest::written(ticket) == parameters + (row.out.empty() ? row.in : row.out));
        // A copy says the same; so does what was written, read again.
        const auto copy = cmnRef<ptTicket>::share(new ptTicket(ticket, false));
        // What the copy writes must be stable: read and written once more it may not change. This
        // finds output that the reader refuses or would normalise a second time.
        const std::string written = TicketTest::written(*copy);
        CHECK(TicketTest::written(test.add(written)) == written);
    }
}

// An entry can be unknown without being wrong, and then the ticket still loads. For the page
// order, kel:Reverse is left alone here, while psk:Backwards fails the ticket in the next test.
TEST_CASE("entries that no setting takes stay as they came") {
    // A name is an exception only with a plain number or nothing after it:
    // DocumentMediaException12 is read as one above, but 1a and -1 are not numbers, so these
    // entries are kept whatever they hold.
    const std::string cases[] = {
        F("psk:JobPageOrder", O("kel:Reverse")),
        F("psk:PageBorderless", O("ns0000:Some")),
        F("psk:DocumentBinding", O("ns0000:Staple", S("psk:BindingGutter", toInt))),
        F("psk:PagePoster", O("", S("psk:Other", V(4)))),
        F("kel:DocumentInterleaves", O("kel:Other")),
        F("psk:DocumentDuplex",
          O("psk:TwoSidedLongEdge", S("psk:DuplexMode", V("QName", "ns0000:Manual")))),
        F("psk:DocumentNUp",
          O("", S("psk:PagesPerSheet", V(2))) + F("psk:PresentationDirection", O("ns0000:Spiral"))),
        F("kel:DocumentMediaException1", F("kel:ExceptionUsage", O("psk:OddPages")) + type),
        F("kel:DocumentMediaException1a", "junk"),
        F("kel:DocumentMediaException-1", "junk"),
        F("kel:PageMediaSize", O("psk:ISOA4")),
        F("psk:JobCopiesAllDocuments", O("psk:Three")),
        F("psk:PageWatermark", O("psk:Text", S("psk:TextAngle", toInt))),
        P("ns0000:Anything", P("ns0000:Inner", V("decimal", "1.500000")) + V("QName", "psk:Word")),
    };
    for (const std::string& entry : cases) {
        INFO(entry);
        TicketTest test;
        // An entry with junk is loaded as an empty element: the text is cut at the end of its
        // start tag and closed there. That is also how the writer puts an element without content,
        // so that the comparison below can be exact.
        const std::string plain =
            entry.find("junk") == entry.npos ? entry : entry.substr(0, entry.find('>')) + " />";
        const ptTicket& ticket = test.add(parameters + plain);
        CHECK(test.loaded);
        CHECK(TicketTest::written(ticket) == parameters + plain);
        // The three entries of `parameters` and this one, which is still a node of the tree
        // because no setting has taken it.
        CHECK(ticket.tree().children().size() == 4);
    }
}

// One bad entry is enough to lose the whole ticket, even though the parameters beside it are good.
TEST_CASE("malformed entries fail the ticket, with an event") {
    // Many rows are close to a valid one above. A gutter must refer to a parameter that is an
    // integer, so both a text parameter and the direct value 3 fail. Custom scaling lacks its
    // ScaleHeight, a resolution its second number, and SpecifiedPages its list. UsePageMediaSize
    // is an option for the sheet of a cover and not for the page itself.
    const std::string cases[] = {
        F("psk:JobPageOrder", ""),
        F("psk:JobPageOrder", O("psk:Backwards")),
        F("psk:DocumentBinding", O("kel:Booklet")),
        F("psk:DocumentBinding", O("psk:Booklet", S("psk:BindingGutter", toText))),
        F("psk:DocumentBinding", O("psk:Booklet", S("psk:BindingGutter", V(3)))),
        Init("psk:PageCopies", V("3")),
        Init("kel:DocumentPSBrightness", V("decimal", "1.5")),
        F("psk:PageMediaSize", O("ns0000:Banner", S("psk:MediaSizeWidth", V(7)))),
        F("psk:PageMediaSize", O("kel:UsePageMediaSize")),
        F("kel:DocumentCoverFront", O("kel:PrintFront") + bin),
        F("kel:DocumentCoverFront", O("psk:PrintFront") + bin + type),
        F("psk:DocumentNUp", O("", S("psk:PagesPerSheet", toInt))),
        F("psk:DocumentNUp", O("", S("psk:PagesPerSheet", V(2))) +
                                 F("kel:NUpBorders", O("kel:Corner", S("kel:BorderWidth", toInt)))),
        F("psk:PageScaling", O("psk:Custom", S("psk:ScaleWidth", toInt))),
        P("kel:PageOCMData", P("kel:OCMData0", V("A")) + P("kel:DataType", V("String"))),
        P("kel:PageOCMData", P("kel:DataType", V("String")) + P("kel:DataType", V("String"))),
        F("kel:DocumentPageRanges", O("kel:SpecifiedPages")),
        Init("psk:DocumentPageRanges", V("1-3,")),
        F("psk:PageDeviceColorSpaceUsage", O("psk:MatchToDefault")),
        F("psk:PageBlendColorSpace", O("psk:ICCProfile")),
        F("psk:PageBorderless", O("psk:BorderlessOverspray")),
        F("psk:PageResolution", O("", S("psk:ResolutionX", V(600)))),
        P("kel:JobQdxPrinterAddress", V(1)),
        F("kel:DocumentMediaException", odd),
        F("kel:DocumentBlankSheetException", odd + type),
        F("kel:DocumentMediaException",
          F("kel:ExceptionUsage", O("kel:SpecifiedPages", S("kel:Pages", toInt))) + type),
    };
    for (const std::string& entry : cases) {
        INFO(entry);
        TicketTest test;
        test.add(parameters + entry);
        CHECK_FALSE(test.loaded);
        // Loading could also fail for another reason, such as markup that does not parse. The
        // event in the log shows that an entry was the cause.
        CHECK(test.package.log.text().find("Malformed print ticket entry") != std::string::npos);
    }
}

// Checks the selection together with the list: the list narrows OddPages and EvenPages, and
// NotSpecifiedPages turns it around.
TEST_CASE("page ranges") {
    struct Row {
        const char* selection;
        const char* ranges;
        // The selected pages as digits in ascending order, so "1237" stands for the pages 1, 2, 3
        // and 7.
        const char* pages;  // of 1 to 9
    };
    // Odd pages need no list and then are not limited. A range that runs backwards, 3-1, holds no
    // page, so its opposite selects all nine. Numbers follow the prefixes of C: 010 is octal and
    // gives 8, 0x9 is hexadecimal. Ranges may overlap and come in any order, and a 0 is accepted
    // but matches none of the pages tried.
    const Row rows[] = {
        {"SpecifiedPages", "1-3, 7", "1237"},
        {"OddPages", "", "13579"},
        {"EvenPages", "1-4", "24"},
        {"NotSpecifiedPages", "2-3", "1456789"},
        {"SpecifiedPages", "3-1", ""},
        {"NotSpecifiedPages", "3-1", "123456789"},
        {"SpecifiedPages", "010", "8"},
        {"SpecifiedPages", "0x9", "9"},
        {"SpecifiedPages", "6,2-4,3-8,0", "2345678"},
    };
    for (const Row& row : rows) {
        INFO(row.selection << " " << row.ranges);
        TicketTest test;
        // For an empty list the property is left out altogether, which differs from a property
        // with an empty string.
        const std::string pages = *row.ranges ? S("kel:Pages", V(row.ranges)) : "";
        const ptTicket& ticket =
            test.add(F("kel:DocumentPageRanges", O(std::string("kel:") + row.selection, pages)));
        // REQUIRE and not CHECK, because the loop below dereferences the setting, and after a
        // failed load there may be none.
        REQUIRE(test.loaded);
        std::string selected;
        // Nine is the last page that a single digit can stand for.
        for (uint32_t page = 1; page <= 9; ++page)
            if (ticket.get<ptDocumentPageRanges>()->pageTest(page))
                selected += static_cast<char>('0' + page);
        CHECK(selected == row.pages);
    }
    // Gives the text of the exception, or an empty string when the list is accepted, which then
    // differs from each message expected below.
    auto message = [](const char16_t* text) -> std::string {
        try {
            ptPageRanges::parseRanges(text);
            return "";
        } catch (const cmnException& e) {
            return e.message();
        }
    };
    // The message ends with the rest of the list from the place where the parser stopped. Here a
    // comma promises another number, but only a blank follows, which is skipped, so nothing is
    // left to show.
    CHECK(message(u"1-3, ") == "Invalid page number; src: ");
    CHECK(message(u"1;3") == "Invalid character encountered; src: ;3");
    // The blank after the dash is skipped before the number is read, so the rest begins at x.
    CHECK(message(u"2- x") == "Invalid ending page number; src: x");
    // The largest 32-bit number is refused as a page.
    CHECK(message(u"4294967295") == "Invalid page number; src: 4294967295");
}

// Exceptions have a parser of their own, with other rules than the page ranges above.
TEST_CASE("pages of exceptions") {
    using Pages = ptDocumentException::Pages;
    // Blanks separate numbers as well as commas do, and the second 5 adds nothing.
    CHECK(ptDocumentException::parsePages(u" 5, 2 9,5") == Pages{2, 5, 9});
    // There are no ranges here. The dash is read as the sign of a second number, and -3 wraps
    // around to 4294967293, which is 2 to the power of 32 less 3.
    CHECK(ptDocumentException::parsePages(u"1-3") == Pages{1, 4294967293});
    // Two commas in a row leave a number out, and that is an error, not an empty place to skip.
    CHECK_THROWS_AS(ptDocumentException::parsePages(u"1,,2"), ptException);

    TicketTest test;
    const ptTicket& ticket = test.add(
        parameters +
        F("kel:DocumentMediaException",
          F("kel:ExceptionUsage", O("kel:NotSpecifiedPages", S("kel:Pages", toText))) + type));
    // Must hold before the first element is taken below. The cast there relies on the entry being
    // a media exception, as its name in the ticket says.
    REQUIRE(ticket.exceptions().size() == 1);
    const auto& entry = static_cast<const ptMediaException&>(*ticket.exceptions()[0]);
    // The list is "2,5" and the selection is the pages not in it, so page 1 belongs to the
    // exception and page 5 does not.
    CHECK(entry.pageTest(1));
    CHECK_FALSE(entry.pageTest(5));
}

// The list is stored once, as a parameter of 200000 characters, but 200 exceptions refer to it.
// Read out for each of them, it would come to 20 million page numbers, so loading has to refuse
// the ticket.
TEST_CASE("a small ticket cannot unfold into a huge one") {
    std::string list;
    for (int i = 0; i < 100000; ++i)
        list += "7,";
    std::string entries = Init("psk:Long", V(list));
    // The number at the end gives each exception a name of its own.
    for (int i = 0; i < 200; ++i)
        entries +=
            F("kel:DocumentMediaException" + std::to_string(i),
              F("kel:ExceptionUsage", O("kel:SpecifiedPages", S("kel:Pages", Ref("psk:Long")))) +
                  type);
    TicketTest test;
    test.add(entries);
    CHECK_FALSE(test.loaded);
}

// The gutter of 25400 micrometres is 96 units. The sheet is given upright; for a landscape page
// the area is expected in the turned page's own coordinates, 1000 wide and 800 high.
TEST_CASE("the gutter moves the bound edge of a side") {
    // An inch on a sheet of 800 x 1000 with margins of 1, 2, 3 and 4.
    struct Row {
        const char* option;
        uint32_t orientation;
        bool back;
        // What the gutter adds to x0, y0, x1 and y1. Moving the left or top edge inwards is +96,
        // the right or bottom edge -96.
        cmnRect moved;
    };
    // The back of a sheet is bound at the opposite edge: BindLeft moves the left edge of a front
    // and the right edge of a back. EdgeStitchLeft counts as an edge binding too, but its gutter
    // moves nothing.
    const Row rows[] = {
        {"BindLeft", 0, false, {96, 0, 0, 0}},   {"BindLeft", 2, true, {0, 0, -96, 0}},
        {"BindLeft", 1, false, {96, 0, 0, 0}},   {"BindLeft", 3, true, {0, 0, -96, 0}},
        {"BindRight", 0, false, {0, 0, -96, 0}}, {"BindRight", 1, false, {0, 0, -96, 0}},
        {"BindTop", 0, true, {0, 0, 0, -96}},    {"BindTop", 1, false, {0, 96, 0, 0}},
        {"BindBottom", 0, true, {0, 96, 0, 0}},  {"BindBottom", 1, true, {0, 96, 0, 0}},
        {"EdgeStitchLeft", 0, false, {}},
    };
    TestConfiguration configuration;
    // Left, top, right and bottom of the upright sheet, all different so that a mix-up shows.
    configuration.margins = {1, 2, 3, 4};
    for (const Row& row : rows) {
        INFO(row.option << " " << row.orientation << " " << row.back);
        TicketTest test;
        ptTicket& ticket =
            test.add(parameters + F("psk:DocumentBinding", O(std::string("psk:") + row.option,
                                                             S("psk:BindingGutter", toInt))));
        const ptBinding* binding = ptBinding::of(ticket);
        REQUIRE(binding);
        CHECK(binding->isEdgeBinding());
        auto area = [&](bool borderless) {
            // Rounded, since the conversion from micrometres may leave a small fraction and the
            // comparison below is for equality.
            const cmnRect exact = binding->applyGutter(configuration, &ticket, {800, 1000},
                                                       row.orientation, row.back, borderless);
            return cmnRect{std::round(exact.x0), std::round(exact.y0), std::round(exact.x1),
                           std::round(exact.y1)};
        };
        auto moved = [&row](const cmnRect& r) {
            return cmnRect{r.x0 + row.moved.x0, r.y0 + row.moved.y0, r.x1 + row.moved.x1,
                           r.y1 + row.moved.y1};
        };
        // Orientations 1 and 3 are the landscapes.
        const bool wide = row.orientation % 2 == 1;
        // Upright, the area without gutter is 1, 2, 800 - 3 and 1000 - 4. On a landscape page the
        // margins turn with it: the sheet's top margin 2 is now at the left, 3 at the top, 4 at
        // the right (1000 - 4) and 1 at the bottom (800 - 1). BindLeft on an upright front then
        // gives 97, 2, 797, 996.
        CHECK(area(false) == moved(wide ? cmnRect{2, 3, 996, 799} : cmnRect{1, 2, 797, 996}));
        // A borderless page ignores the margins but not the gutter: the same BindLeft gives 96, 0,
        // 800, 1000.
        CHECK(area(true) == moved(wide ? cmnRect{0, 0, 1000, 800} : cmnRect{0, 0, 800, 1000}));
    }
}
