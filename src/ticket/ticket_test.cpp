/*
 * Takes tickets through reading, asking, changing, merging, filtering and writing, and compares
 * what comes out with markup or values. Most cases build XML from short helpers and give it to a
 * TicketTest, whose loaded flag tells how the last ticket fared; others make a ticket over a
 * package or a stream to control its name, level or source. Expected markup has the tree first,
 * with its parameters, and the settings after it, in the order of their slots. The last case draws
 * random tickets and demands that reading and writing the output again changes nothing.
 */
#include "ticket/ticket.h"

#include <random>

#include "config/test_configuration.h"
#include "foundation/meter.h"
#include "foundation/progress.h"
#include "foundation/test_text.h"
#include "ticket/settings/binding.h"
#include "ticket/settings/color.h"
#include "ticket/settings/duplex.h"
#include "ticket/settings/media.h"
#include "ticket/settings/page_image.h"
#include "ticket/settings/sheet.h"
#include "ticket/test_ticket.h"

TEST_CASE("what is no ticket does not load, and says so") {
    const std::string framework =
        "'http://schemas.microsoft.com/windows/2003/08/printing/printschemaframework'";
    // Puts features inside each other to the given depth. The two rows that use it stand on either
    // side of the limit: 256 load, 257 don't. Functions such as resolve recurse as deep as the
    // tree goes, so they rely on that limit.
    auto nested = [](int depth) {
        std::string xml;
        for (int i = 0; i < depth; ++i)
            xml += "<psf:Feature name='psk:X'>";
        for (int i = 0; i < depth; ++i)
            xml += "</psf:Feature>";
        return ticketXml(xml);
    };
    struct Row {
        std::string xml;
        bool good;
    };
    // The reference to psk:missing and the OptionName with a plain string are well-formed and fail
    // in resolve, the one for want of a parameter, the other for want of a QName. The option with
    // neither name nor property stays unnamed, which is allowed.
    const Row rows[] = {
        {ticketXml(""), true},
        {"", false},
        {"<PrintTicket version='1'/>", false},
        {"<PrintTicket xmlns=" + framework + "/>", false},
        {"<Feature name='x' version='1' xmlns=" + framework + "/>", false},
        {ticketXml("<other/>"), false},
        {ticketXml("<psf:Feature/>"), false},
        {ticketXml("<psf:Feature name='nowhere:x'/>"), false},
        {ticketXml("<psf:Option name='psk:x'/>"), false},
        {ticketXml(F("psk:x", V("a"))), false},
        {ticketXml(F("psk:x", O(""))), true},
        {ticketXml("<psf:Feature name='psk:x'></psf:Option>"), false},
        {ticketXml(Init("psk:x", V("float", "1"))), false},
        {ticketXml(Init("psk:x", V("integer", "12abc"))), false},
        {ticketXml(Init("psk:x", V("integer", "- 5"))), false},
        {ticketXml(F("psk:x", O("psk:y", S("psk:z", Ref("psk:missing"))))), false},
        {ticketXml(F("psk:x", O("", S("psk:OptionName", V("text"))))), false},
        {ticketXml("<psf:Feature name='psk:x'>"), false},
        {nested(256), true},
        {nested(257), false},
    };
    for (const Row& row : rows) {
        INFO(row.xml.substr(0, 1000));
        // Each row has a ticket and a log of its own, so a message can't come from the row before.
        // A failure has to be logged, and a success must leave the log empty.
        TicketTest test;
        test.addXml(row.xml);
        CHECK(test.loaded == row.good);
        CHECK(test.package.log.empty() == row.good);
    }
}

TEST_CASE("values") {
    struct Row {
        const char* type;
        const char* text;
        const char* written;  // null: malformed
    };
    // Integers are read as in C: 0x starts a hexadecimal and 0 an octal number, so 010 is 8. Text
    // may follow after a blank, empty text gives 0, and 2147483648, one past the largest int32_t,
    // is refused. Strings lose the white space around them; a blank from a character reference
    // inside stays, while a comment leaves no trace.
    const Row rows[] = {{"integer", " 12 ", "12"},
                        {"integer", "-0x10", "-16"},
                        {"integer", "010", "8"},
                        {"integer", "12 more", "12"},
                        {"integer", "", "0"},
                        {"integer", "-2147483648", "-2147483648"},
                        {"integer", "2147483648", 0},
                        {"integer", "99999999999999999999999999", 0},
                        {"integer", "0x", 0},
                        {"decimal", " 1.25 ", "1.250000"},
                        {"decimal", "1e60", 0},
                        {"decimal", "1.2.3", 0},
                        {"string", "\t a b \n", "a b"},
                        {"string", "a&lt;&#x20;<!-- c -->b", "a&lt; b"},
                        {"QName", "psk:Word", "psk:Word"}};
    for (const Row& row : rows) {
        INFO(row.type << " " << row.text);
        TicketTest test;
        const ptTicket& ticket = test.add(Init("psk:x", V(row.type, row.text)));
        CHECK(test.loaded == (row.written != nullptr));
        if (row.written)
            CHECK(TicketTest::written(ticket) == Init("psk:x", V(row.type, row.written)));
    }
}

TEST_CASE("a ticket is read once, and a failure is remembered") {
    TicketTest test;
    // The empty tail marks the sound round. In the other, the cut takes the added < and the four
    // characters before it, so the document ends too soon.
    for (const char* tail : {"", "<"}) {
        const std::string xml = ticketXml(Init("psk:PageCopies", V(3))) + tail;
        const std::string broken = *tail ? xml.substr(0, xml.size() - 5) : xml;
        const auto stream = cmnMake<cmnStreamMem>(std::string_view(broken));
        auto* ticket = new ptTicketLocal(u"@pt.test", stream.get(), &test.package.package);
        ticket->usedAt(ptScopeJob);
        CHECK(ticket->load() == !*tail);
        // The stream is put back to its start, so that a second reading would show in its
        // position, which has to be still 0 after the second load.
        stream->seek(0, cmnFromBegin);
        CHECK(ticket->load() == !*tail);
        CHECK(stream->tell() == 0);
    }
}

TEST_CASE("a cancel ends the reading and the copying of tickets") {
    cmnProgress progress;
    const cmnMeter meter(progress);
    TicketTest test;
    const std::string entries = F("ns0000:Toner", O("ns0000:Thick"));
    ptTicket &higher = test.add(entries), &lower = test.add(entries);
    CHECK(higher.merge(lower));
    progress.cancel();
    // The first merge succeeded, so this refusal comes from the cancel. The pair is turned round
    // because higher may still have the first merge at hand, whereas this one has yet to be made.
    CHECK(!lower.merge(higher));
    CHECK_THROWS_AS(test.add(entries), cmnException);
}

TEST_CASE("a part of the package, at each level, whichever comes first") {
    const std::string entries =
        Init("psk:JobCopiesAllDocuments", V(2)) + F("psk:DocumentDuplex", O("psk:OneSided")) +
        P("psk:JobName", V("name")) + F("psk:PageMediaSize", O("psk:ISOA4"));
    TestPackage package({{"job.tkt", ticketXml(entries)}});
    // By scope: a job keeps all four entries, a document loses the copies and the name of the job,
    // and a page also loses the duplex. The last number is for a ticket whose level was never set;
    // it keeps as much as a page.
    const size_t left[] = {4, 2, 1, 1};
    const auto check = [&left](ptTicket& ticket, uint32_t scope) {
        REQUIRE(ticket.load());
        size_t count = ticket.tree().children().size();
        // An entry is either in the tree or in a slot, except for the job's copies: their
        // parameter stays in the tree beside the setting and is counted there. For the job that
        // makes 2 nodes and 2 slots.
        for (uint32_t id = 0; id < ptIdCount; ++id)
            count += ticket.slot(id) && id != ptIdJobCopiesAllDocuments;
        CHECK(count == left[scope]);
        CHECK((ticket.jobNameGet() != nullptr) == (scope == ptScopeJob));
    };
    check(*new ptTicket(u"/job.tkt", &package.package), ptScopeUnknown);
    auto* const part = new ptTicket(u"/job.tkt", &package.package);
    // The page comes first, so the part itself takes that level, and the job and the document get
    // tickets of their own. These bear the same name, yet the table has to go on giving the first.
    for (const uint32_t scope : {ptScopePage, ptScopeJob, ptScopeDocument}) {
        check(part->usedAt(scope), scope);
        CHECK(&part->usedAt(scope) == &part->usedAt(scope));
        CHECK(package.table.find(u"/job.tkt") == part);
    }
    CHECK_FALSE((new ptTicket(u"/none.tkt", &package.package))->load());
    CHECK_FALSE(package.log.empty());
}

TEST_CASE("names keep their namespaces, wherever those were declared") {
    const std::string framework =
        "'http://schemas.microsoft.com/windows/2003/08/printing/printschemaframework'";
    TicketTest test;
    // The prefixes are declared inside the tree, so the list taken from the root lacks them.
    // serialize has to find them by walking the nodes; without that, the output could not be read
    // again.
    const ptTicket& ticket = test.addXml(
        "<PrintTicket version='1' xmlns=" + framework +
        "><Feature name='a:One' xmlns:a='urn:one'><Option name='b:Two' xmlns:b='urn:two'/>"
        "</Feature><Property name='Plain'/></PrintTicket>");
    REQUIRE(test.loaded);
    const auto stream = cmnMake<cmnStreamMemGrow>();
    REQUIRE(ticket.serialize(stream.get()));
    const ptTicket& again = test.addXml(std::string(stream->text()));
    REQUIRE(test.loaded);
    REQUIRE(again.tree().children().size() == 2);
    for (size_t i = 0; i < 2; ++i)
        CHECK(again.tree().children()[i]->sameAs(*ticket.tree().children()[i]));
    CHECK(again.tree().children()[0]->firstOption()->name().ns->uri() == u"urn:two");
}

TEST_CASE("parameters live as long as someone uses them") {
    TicketTest test;
    const std::string gutter = Init("psk:Gutter", V(5)), unused = Init("psk:Unused", V(6));
    // The setting that takes the entry away is the last to refer to the parameter behind it.
    const ptTicket& none = test.add(
        F("psk:DocumentBinding", O("psk:None", S("psk:BindingGutter", Ref("psk:Gutter")))) +
        gutter + unused);
    CHECK(test.loaded);
    // The setting for psk:None doesn't hold on to the gutter, so the parameter lost its last user
    // with the entry and is gone. psk:Unused never had a user, which is no reason to drop it.
    CHECK(TicketTest::written(none) == unused + F("psk:DocumentBinding", O("psk:None")));

    // The second entry of a kind wins.
    const ptTicket& twice = test.add(
        F("psk:DocumentBinding", O("psk:Trim", S("psk:BindingGutter", Ref("psk:Gutter")))) +
        F("psk:DocumentBinding", O("psk:Fold")) + gutter + Init("psk:PageCopies", V(2)) +
        Init("psk:PageCopies", V(3)));
    CHECK(test.loaded);
    // The Fold entry replaces the Trim setting in its slot, which leaves the gutter without a
    // user. In the same way the parameter of 2 goes and that of 3 stays, in the tree and thus in
    // front.
    CHECK(TicketTest::written(twice) ==
          Init("psk:PageCopies", V(3)) + F("psk:DocumentBinding", O("psk:Fold")));
}

TEST_CASE("an option may have its name in a property") {
    TicketTest test;
    const ptTicket& ticket =
        test.add(F("psk:PageOrientation", O("", S("psk:OptionName", V("QName", "psk:Landscape")))));
    // resolve names the option before the entry is made a setting; otherwise there would be no
    // orientation to find here.
    REQUIRE(ticket.get<ptPageOrientation>());
    CHECK(ticket.get<ptPageOrientation>()->code() == ptLandscape);
}

TEST_CASE("getters") {
    TicketTest test;
    const ptTicket& empty = test.add("");
    CHECK(empty.documentCopiesGet() == 1);
    CHECK_FALSE(empty.duplexGet());
    CHECK(empty.jobNameGet() == nullptr);

    // Entries that are odd on purpose: copies below 1, a document name that is a number, two
    // duplex features that disagree, an unknown option for a known feature, and a feature that the
    // system doesn't know at all.
    const ptTicket& ticket =
        test.add(Init("psk:PageCopies", V(-1)) + Init("psk:JobCopiesAllDocuments", V(7)) +
                 Init("psk:JobComment", V("note")) + P("psk:DocumentName", V(5)) +
                 F("psk:DocumentDuplex", O("psk:TwoSidedLongEdge")) +
                 F("psk:JobDuplexAllDocumentsContiguously", O("psk:OneSided")) +
                 F("psk:PageOutputColor", O("ns0000:Sepia")) + F("ns0000:Punch", O("ns0000:Two")));
    CHECK(ticket.pageCopiesGet() == 1);
    CHECK(ticket.jobCopiesGet() == 7);
    CHECK(*ticket.jobCommentGet() == u"note");
    CHECK(ticket.documentNameGet() == nullptr);
    // The document asks for two sides and the job for one; the answer follows the job.
    CHECK_FALSE(ticket.duplexGet());
    // Only the getter turns -1 into 1; the ticket still says what it said.
    CHECK(TicketTest::written(ticket).starts_with(Init("psk:PageCopies", V(-1))));

    xmlName_t option;
    CHECK(ticket.featureOptionNameGet(test.keyword(u"DocumentDuplex"), &option));
    CHECK(option == ptKeyword(u"TwoSidedLongEdge"));
    // The entry is in the tree, for want of a setting, but a known feature is answered from its
    // slot alone.
    CHECK_FALSE(ticket.featureOptionNameGet(test.keyword(u"PageOutputColor"), &option));
    CHECK(ticket.featureOptionNameGet(
        {u"Punch", test.package.namespaces.find(u"http://printer.example/words")}, &option));
    CHECK(option.text == u"Two");
    CHECK_FALSE(ticket.featureOptionNameGet(test.keyword(u"PageMediaSize"), &option));
    CHECK(option == xmlName_t());
}

TEST_CASE("setters") {
    TicketTest test;
    ptTicket ticket(&test.package.package);
    CHECK(ticket.load());
    CHECK(ticket.pageCopiesSet(3));
    // The second call changes the setting that the first one made; the output below has a single
    // PageCopies, of 4.
    CHECK(ticket.pageCopiesSet(4));
    CHECK(ticket.pageMediaSizeSetValue(8500, 11000));
    CHECK(ticket.pageMediaTypeSetValue(u"Photo"));
    CHECK(ticket.pageInputBinSetValue(2));
    CHECK(ticket.pageForceFrontSet(true));
    CHECK(ticket.pageOrientationSet(ptLandscape));
    // 4 lies past ptReverseLandscape, the last code taken. The refused call must leave
    // psk:Landscape in place, as the markup below shows.
    CHECK_FALSE(ticket.pageOrientationSet(4));
    // After the parameter, which stands in the tree, the order is that of the slots, not of the
    // calls. The sizes come out in micrometres: 8500 thousandths of an inch are 8.5 times 25400,
    // or 215900.
    CHECK(TicketTest::written(ticket) ==
          Init("psk:PageCopies", V(4)) + F("psk:PageForceFrontSide", O("psk:ForceFrontSide")) +
              F("psk:PageInputBin", O("kel:UsePrinterSetting", P("kel:SelectionIndex", V(2)))) +
              F("psk:PageMediaSize",
                O("psk:CustomMediaSize",
                  S("psk:MediaSizeWidth", V(215900)) + S("psk:MediaSizeHeight", V(279400)))) +
              F("psk:PageMediaType", O("psk:Plain", P("kel:SelectionString", V("Photo")))) +
              F("psk:PageOrientation", O("psk:Landscape")));

    // A size from another ticket brings its parameters along, and takes them with it.
    const ptTicket& other =
        test.add(Init("psk:W", V(10)) +
                 F("psk:PageMediaSize", O("psk:ISOA4", S("psk:MediaSizeWidth", Ref("psk:W")))));
    CHECK(ticket.pageMediaSizeSet(other.get<ptPageMediaSize>()));
    CHECK(ticket.get<ptPageMediaSize>()->width() == 10);
    CHECK(ticket.pageMediaSizeSet(nullptr));
    CHECK(ticket.pageMediaTypeSet(nullptr));
    CHECK(ticket.pageInputBinSet(nullptr));
    CHECK(ticket.pageForceFrontSet(false));
    // Removing the size left its copy of psk:W without a user, so that went too.
    CHECK(TicketTest::written(ticket) ==
          Init("psk:PageCopies", V(4)) + F("psk:PageOrientation", O("psk:Landscape")));
}

TEST_CASE("colour profiles become related parts, and the ticket keeps their URIs as they came") {
    TicketTest test;
    const std::string xml = ticketXml(
        F("psk:PageOrientation", O("psk:Landscape")) + F("psk:PageMediaSize", O("psk:ISOA4")) +
        F("psk:PageBlendColorSpace", O("psk:ICCProfile", S("psk:URI", Ref("psk:Uri")))) +
        F("psk:PageDeviceColorSpaceUsage", O("psk:MatchToDefault")) +
        Init("psk:Uri", V("../Profiles/blend.icc")) +
        Init("psk:PageDeviceColorSpaceProfileURI", V("device.icc")));
    const auto stream = cmnMake<cmnStreamMem>(std::string_view(xml));
    ptTicketLocal ticket(u"/Tickets/page.tkt", stream.get(), &test.package.package);
    ticket.usedAt(ptScopeJob);
    REQUIRE(ticket.load());
    // The empty ticket adds no settings, but merging makes those of the first move. Their part
    // names have to come along, since they were resolved from the place of the ticket that was
    // read.
    const cmnRef<ptTicket> merged = ticket.merge(*new ptTicket(&test.package.package));
    const ptParameterUse& blend = merged->get<ptPageBlendColorSpace>()->profileUriGet();
    CHECK(blend.partName() == u"/Profiles/blend.icc");
    CHECK(merged->get<ptPageDeviceColorSpaceUsage>()->profileUriGet().partName() ==
          u"/Tickets/device.icc");
    const auto written = cmnMake<cmnStreamMemGrow>();
    REQUIRE(merged->serialize(written.get()));
    CHECK(written->text().find(">../Profiles/blend.icc<") != std::string_view::npos);
    // One for the blend space and one for the device; settings without a URI add none.
    REQUIRE(ticket.related().size() == 2);
    CHECK(ticket.related()[0]->kind() == opcKindProfile);
}

TEST_CASE("written into a package and read from there") {
    TicketTest test;
    ptTicket& ticket = test.add(F("psk:PageMirrorImage", O("psk:MirrorImageWidth")));
    ticket.setName(u"/a.tkt");
    const auto stream = cmnMake<cmnStreamMemGrow>();
    opcArchiveZip archive(stream.get(), opcOpenWrite, {});
    opcPackage output(archive, nullptr, test.package.table, test.package.namespaces, nullptr,
                      nullptr);
    CHECK(ticket.write(output));
    // A zip file has its directory at the end, so the archive must be finished before it is opened
    // for reading.
    CHECK(archive.finish());

    opcArchiveZip source(stream.get(), opcOpenRead, {});
    opcPackage input(source, nullptr, test.package.table, test.package.namespaces, nullptr,
                     nullptr);
    auto* again = new ptTicket(u"/a.tkt", &input);
    again->usedAt(ptScopePage);
    REQUIRE(again->load());
    CHECK(again->get<ptPageMirrorImage>()->code() == ptMirrorWidth);
}

namespace {

// Tickets of random shape, made of words that mean something somewhere.
class RandomTicket {
  public:
    explicit RandomTicket(uint32_t seed) : random_(seed) {}

    // One top-level entry, sound or not.
    std::string entry() {
        const char* feature = features[pick(std::size(features))];
        // Seven of eight entries are features, the others parameters under a feature's name. Half
        // of the features get inner ones, and a third get another lot of them.
        return pick(8) ? F(feature, option() + (pick(2) ? inner() : "") + (pick(3) ? "" : inner()))
                       : Init(feature, value());
    }
    // Parameters, and some of the given entries.
    std::string entries(const std::vector<std::string>& sound) {
        // The two names that references use are defined here, so they find a parameter, but the
        // number runs from -1 to 3 and need not suit.
        std::string all = Init("psk:Int", V(pick(5) - 1)) + Init("psk:Text", V("1,3"));
        // Counts down to 0 inclusive: one to eight entries, and the same may come twice. The list
        // must not be empty.
        for (int i = pick(8); i >= 0; --i)
            all += sound[pick(sound.size())];
        return all;
    }
    // From 0 to count - 1, for a count above 0. The result is an int so that pick(5) - 1 can be
    // -1.
    int pick(size_t count) { return static_cast<int>(random_() % count); }

  private:
    static constexpr const char* features[] = {"psk:DocumentBinding",
                                               "psk:JobBindAllDocuments",
                                               "psk:PageCopies",
                                               "psk:PageScaling",
                                               "psk:DocumentNUp",
                                               "psk:PageMediaSize",
                                               "kel:DocumentCoverFront",
                                               "kel:DocumentPageRanges",
                                               "psk:DocumentPageRanges",
                                               "kel:DocumentInterleaves",
                                               "kel:DocumentMediaException1",
                                               "kel:DocumentBlankSheetException2",
                                               "psk:PageSourceColorProfile",
                                               "psk:DocumentDuplex",
                                               "psk:PageBlendColorSpace",
                                               "psk:PageDestinationColorProfile",
                                               "ns0000:Own"};
    // The words are put together without regard to what fits, so entries may be unsound. The empty
    // name can meet psk:OptionName from the list below, which resolve then has to deal with.
    static constexpr const char* options[] = {"psk:None",
                                              "psk:BindLeft",
                                              "psk:Booklet",
                                              "psk:Custom",
                                              "psk:CustomSquare",
                                              "psk:ISOA4",
                                              "kel:PrintBoth",
                                              "kel:OddPages",
                                              "kel:SpecifiedPages",
                                              "kel:BlankInterleaves",
                                              "kel:AfterExceptionPages",
                                              "psk:RGB",
                                              "psk:TwoSidedLongEdge",
                                              "psk:ICCProfile",
                                              "psk:Application",
                                              "kel:Corner",
                                              "psk:TopLeft",
                                              "ns0000:Own",
                                              ""};
    static constexpr const char* properties[] = {"psk:BindingGutter",
                                                 "psk:OffsetWidth",
                                                 "psk:ScaleWidth",
                                                 "psk:ScaleHeight",
                                                 "psk:Scale",
                                                 "psk:PagesPerSheet",
                                                 "psk:MediaSizeWidth",
                                                 "kel:Pages",
                                                 "psk:SourceColorProfileURI",
                                                 "psk:URI",
                                                 "psk:DuplexMode",
                                                 "kel:BorderWidth",
                                                 "kel:BorderLength",
                                                 "psk:OptionName"};
    static constexpr const char* inners[] = {"kel:MediaType",
                                             "kel:InputBin",
                                             "kel:MediaSize",
                                             "kel:ExceptionUsage",
                                             "kel:Stage",
                                             "kel:NUpBorders",
                                             "psk:PresentationDirection",
                                             "psk:ScaleOffsetAlignment"};

    std::string value() {
        return pick(3) ? V(pick(9)) : pick(2) ? V("1-2") : V("QName", "psk:Manual");
    }
    std::string option() {
        std::string content;
        for (int i = pick(4); i > 0; --i)
            content += S(properties[pick(std::size(properties))],
                         pick(3) ? Ref(pick(3) ? "psk:Int" : "psk:Text") : value());
        return O(options[pick(std::size(options))], content);
    }
    std::string inner() {
        std::string all;
        for (int i = pick(4); i > 0; --i)
            all += F(inners[pick(std::size(inners))], option());
        return all;
    }

    std::minstd_rand random_;
};

}  // namespace

TEST_CASE("whatever a ticket holds, it is written as a ticket that says the same") {
    cfgSettings settings;
    settings.bookletEnabled = settings.bindingShiftEnabled = settings.scalingEnabled = true;
    const TestConfiguration configuration(settings);
    RandomTicket random(1);
    std::vector<std::string> sound;
    // Sorts out the single entries that load, beside the parameters they may refer to. One bad
    // entry fails a whole ticket, so unsorted ones would spoil the mixed tickets below.
    for (int i = 0; i < 2000; ++i) {
        const std::string entry = random.entry();
        TicketTest test;
        test.add(Init("psk:Int", V(2)) + Init("psk:Text", V("1,3")) + entry);
        if (test.loaded)
            sound.push_back(entry);
    }
    // Too few would test little, and with none pick would divide by 0.
    REQUIRE(sound.size() > 300);

    int unstable = 0, unmerged = 0;
    for (int i = 0; i < 600; ++i) {
        TicketTest test;
        ptTicket& job = test.add("");
        ptTicket& document = test.add(random.entries(sound));
        ptTicket& page = test.add(random.entries(sound));
        // The page's settings win over the document's, and the job's ticket takes part though it
        // says nothing: a merged ticket must itself bear merging and then filtering.
        const auto merged = document.merge(page);
        const auto twice = merged ? job.merge(*merged) : nullptr;
        if (!twice || !twice->filter(configuration, {})) {
            ++unmerged;
            continue;
        }
        for (const ptTicket* ticket : {&document, twice.get()}) {
            // Compared with the first output, not with the source, whose order and replaced
            // entries needn't survive. Text that was written once has to come out the same again.
            const std::string written = TicketTest::written(*ticket);
            const ptTicket& again = test.add(written);
            unstable += !test.loaded || TicketTest::written(again) != written;
        }
    }
    CHECK(unstable == 0);
    CHECK(unmerged == 0);
}
