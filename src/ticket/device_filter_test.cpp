/*
 * Checks the filtered copy that ptTicket::filter makes for the device. Tickets are built as text
 * from small helpers, filtered, written again and compared with the expected text. The first case
 * switches on one duty of the system at a time, the second goes through the kinds of copies, and
 * the third covers font substitution. Along the way they check that the source ticket stays as it
 * was and that the copy is remembered.
 */
#include "config/test_configuration.h"
#include "foundation/test_text.h"
#include "ticket/settings/sheet.h"
#include "ticket/test_ticket.h"

TEST_CASE("the device's copy lacks exactly what the system does itself") {
    // The same parameter before and after. A gutter or offset that is switched off keeps its
    // reference and has its value set to 0, so rows with `ref` expect `zero` instead of `value`.
    const std::string value = Init("psk:V", V(9)), zero = Init("psk:V", V(0));
    const std::string ref = Ref("psk:V");
    const std::string media = F("kel:MediaType", O("psk:Plain")) + F("kel:InputBin", O("psk:Auto"));
    const std::string direction = F("psk:PresentationDirection", O("psk:RightBottom"));
    const std::string topLeft = F("psk:ScaleOffsetAlignment", O("psk:TopLeft"));
    // With `gutter`, the option refers to the parameter psk:V; without it, the option is empty.
    auto binding = [&](const char* feature, const char* option, bool gutter) {
        return F(feature, O(option, gutter ? S("psk:BindingGutter", ref) : ""));
    };
    // The option has no name; the number of pages is all that sets the tickets before and after
    // apart.
    auto nUp = [&](int pages) {
        return F("psk:DocumentNUp", O("", S("psk:PagesPerSheet", V(pages))) + direction);
    };
    // `flag` is the one setting of the configuration that turns `ticket` into `device`.
    struct Row {
        bool cfgSettings::*flag;
        std::string ticket, device;
    };
    // In the first row the job's BindLeft must survive, because the booklet concerns the
    // document's binding. In the second, the stitching stays with a gutter of 0 while BindLeft
    // becomes None. An empty `device` means that the entries go altogether.
    const Row rows[] = {
        {&cfgSettings::bookletEnabled,
         value + binding("psk:DocumentBinding", "psk:Booklet", true) +
             binding("psk:JobBindAllDocuments", "psk:BindLeft", false),
         zero + binding("psk:DocumentBinding", "psk:None", false) +
             binding("psk:JobBindAllDocuments", "psk:BindLeft", false)},
        {&cfgSettings::bindingShiftEnabled,
         value + binding("psk:DocumentBinding", "psk:EdgeStitchTop", true) +
             binding("psk:JobBindAllDocuments", "psk:BindLeft", true),
         zero + binding("psk:DocumentBinding", "psk:EdgeStitchTop", true) +
             binding("psk:JobBindAllDocuments", "psk:None", false)},
        {&cfgSettings::pageRangesEnabled,
         F("kel:DocumentPageRanges", O("kel:OddPages", S("kel:Pages", V("1-3"))) +
                                         F("kel:Stage", O("kel:PrinterImpression"))),
         F("kel:DocumentPageRanges",
           O("kel:SpecifiedPages") + F("kel:Stage", O("kel:ApplicationPage")))},
        {&cfgSettings::kelCoversEnabled,
         F("kel:DocumentCoverBack", O("kel:PrintBoth") + media) +
             F("kel:DocumentCoverFront", O("kel:PrintBoth") + media),
         ""},
        {&cfgSettings::interleavesEnabled,
         F("kel:DocumentInterleaves", O("kel:BlankInterleaves") + media),
         F("kel:DocumentInterleaves", O("kel:NoInterleaves"))},
        {&cfgSettings::nUpEnabled, nUp(4), nUp(1)},
        {&cfgSettings::pageOrderEnabled, F("psk:JobPageOrder", O("psk:Reverse")),
         F("psk:JobPageOrder", O("psk:Standard"))},
        {&cfgSettings::posterEnabled, F("psk:PagePoster", O("", S("psk:SheetsPerPage", V(4)))),
         F("psk:PagePoster", O("", S("psk:SheetsPerPage", V(1))))},
        {&cfgSettings::scalingEnabled,
         value + F("psk:PageScaling",
                   O("psk:Custom", S("psk:OffsetWidth", ref) + S("psk:ScaleWidth", ref) +
                                       S("psk:ScaleHeight", ref)) +
                       topLeft),
         zero + F("psk:PageScaling", O("psk:None", S("psk:OffsetWidth", ref)) + topLeft)},
        {&cfgSettings::mirrorImageEnabled, F("psk:PageMirrorImage", O("psk:MirrorImageWidth")),
         F("psk:PageMirrorImage", O("psk:None"))},
        {&cfgSettings::exceptionsEnabled,
         F("kel:DocumentMediaException1", F("kel:ExceptionUsage", O("kel:OddPages")) + media), ""},
        {&cfgSettings::rutNoOrientEnabled, F("psk:PageOrientation", O("psk:Landscape")),
         F("psk:PageOrientation", O("psk:Portrait"))},
    };
    for (const Row& row : rows) {
        INFO(row.ticket);
        cfgSettings nothing;
        // Clears the flags of all rows, whatever their defaults, so that a change in the output
        // can come from no other row's flag.
        for (const Row& other : rows)
            nothing.*other.flag = false;
        cfgSettings one = nothing;
        one.*row.flag = true;
        cfgSettings off = one;
        // The row's flag stays on here, which shows that the main switch alone keeps the ticket
        // whole.
        off.printTicketFilterEnabled = false;

        TicketTest test;
        // A new ticket for each configuration, since a ticket would answer the second call with
        // the copy from the first.
        for (const cfgSettings& settings : {one, nothing, off}) {
            ptTicket& ticket = test.add(row.ticket);
            const auto device = ticket.filter(TestConfiguration(settings), {});
            REQUIRE(device);
            // Holds for the first of the three configurations; the other two must give back the
            // ticket's own text.
            const bool filtered = settings == one;
            CHECK(TicketTest::written(*device) == (filtered ? row.device : row.ticket));
            // The filter works on a copy, so the source must still write what was read.
            CHECK(TicketTest::written(ticket) == row.ticket);
            // The same object comes back although the configuration differs: the copy is
            // remembered by the copies asked for, not by the configuration.
            CHECK(ticket.filter(TestConfiguration(nothing), {}) == device);
        }
    }
}

// `written` makes both the source and the expectation: whoever makes the copies himself leaves the
// device 1 and Uncollated, otherwise 3 and Collated remain.
TEST_CASE("the device's copy asks for the copies that the device makes") {
    auto written = [](const ptOwnCopies& own) {
        return Init("psk:DocumentCopiesAllPages", V(own.documents ? 1 : 3)) +
               Init("psk:JobCopiesAllDocuments", V(own.jobs ? 1 : 3)) +
               Init("psk:PageCopies", V(own.sheets ? 1 : 3)) +
               F("psk:DocumentCollate", O(own.documents ? "psk:Uncollated" : "psk:Collated")) +
               F("psk:JobCollateAllDocuments", O(own.jobs ? "psk:Uncollated" : "psk:Collated"));
    };
    TicketTest test;
    ptTicket& ticket = test.add(written({}));
    const TestConfiguration configuration;
    // All runs use one ticket, and a new `own` must replace the remembered copy. The last run
    // expects all the 3s back, which fails if a copy were made from the one before it instead of
    // from the source.
    for (const ptOwnCopies& own : {ptOwnCopies{true, false, false}, ptOwnCopies{false, true, false},
                                   ptOwnCopies{false, false, true}, ptOwnCopies{}}) {
        const auto device = ticket.filter(configuration, own);
        CHECK(TicketTest::written(*device) == written(own));
        // Asking again with the same `own` must not make another copy.
        CHECK(ticket.filter(configuration, own) == device);
    }
}

TEST_CASE("device fonts are substituted once") {
    // Substitution is switched by a count and not by a bool, so it has no row in the table above
    // and overrides the function instead.
    struct Substituting : TestConfiguration {
        uint32_t fontSubstitutionCount() const override { return 1; }
    };
    TicketTest test;
    const auto device =
        test.add(F("psk:PageDeviceFontSubstitution", O("psk:On"))).filter(Substituting(), {});
    CHECK(device->get<ptPageDeviceFontSub>()->code() == ptSubstitutionOff);
}
