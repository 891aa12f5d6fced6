/*
 * Builds small documents from strings, reads them through the package and page code, and checks
 * what comes out: event texts, reference counts, sizes and markup. A case first sets the parts,
 * relationships or tickets of a TestDocument, then runs it as a whole job or hands it to a
 * TestPages, whose constructor digests the package and which loads pages by name. Such a page has
 * gone through the first stage of reading; the cases that need its content then call xamlLoad() or
 * contentOf().
 */
#include <doctest/doctest.h>

#include <algorithm>
#include <random>

#include "markup/elements/canvas.h"
#include "markup/elements/fixed_page.h"
#include "ticket/settings/sheet.h"
#include "xps/dictionary_part.h"
#include "xps/test_document.h"

namespace {

// Three corners, (0,0), (9,0) and (9,9), closed and filled with opaque blue. It refers to no
// resource, so it adds nothing to a page's references.
const std::string square = "<Path Data='M0,0 L9,0 9,9 Z' Fill='#FF0000FF'/>";

// A job whose package is digested before a case goes on. Pages get the address of that package, so
// they must go before this object does; the cases declare them after it, which destroys them
// first.
struct TestPages : TestJob {
    explicit TestPages(const TestDocument& source, const cfgSettings& settings = {})
        : TestJob(source, settings) {
        REQUIRE(package.digest());
    }
    // Loaded; the markup only as far as layout stages get it.
    cmnRef<xpsPage> page(const char16_t* name) {
        // The result comes back even when loading failed, so a case that relies on it has to look
        // at `good` itself.
        auto made = cmnRef<xpsPage>::share(new xpsPage(name, &package));
        good = made->load() && made->xamlLoad(true);
        return made;
    }
    // Overwritten by each call of page(), so it tells about the latest page alone.
    bool good = false;
};

}  // namespace

TEST_CASE("Relationships of pages that break the rules") {
    struct Case {
        const char16_t* type;
        const char* target;
        const char* event;
    };
    // One relationship that breaks a rule, and a piece of the event that it must cause.
    const Case cases[] = {
        {opcRelPrintTicket, "/2.pt", "Page has existing ticket; exist: /1/1.fpage.pt, new: /2.pt"},
        {opcRelRequiredResource, "/1.fdoc", "Could not reference resource; uri: /1.fdoc"},
        {opcRelRequiredResource, "/none.png", "Could not reference resource; uri: /none.png"},
        {opcRelThumbnail, "/a.gif", "Thumbnail must be JPEG or PNG [M2.37a]"},
        {opcRelThumbnail, "/none.png", "Thumbnail part must exist in package [M2.77b]"},
        {opcRelDocumentStructure, "/_rels/.rels", "may not have relationships [M1.25a]"},
    };
    // A new document for each row, so that the relationship of one case can't cause the event of
    // the next.
    for (const Case& c : cases) {
        TestDocument source({1});
        // The GIF exists, so its row is refused for its type and not for being absent like
        // /none.png.
        source.parts["a.gif"] = "";
        // Gives the page the ticket that the first row then collides with.
        source.setTicket("1/1.fpage", Init("psk:PageCopies", V(3)));
        source.relate("1/1.fpage", c.type, c.target);
        const std::string result = TestJob(source).run();
        CAPTURE(result);
        CHECK(result.find(c.event) != result.npos);
    }
    // Kept out of the table because this page must have no ticket yet: the relationship to the GIF
    // is then the first of its type, not a second ticket.
    TestDocument source({1});
    source.relate("1/1.fpage", opcRelPrintTicket, "/a.gif");
    CHECK(TestJob(source).run().find("[M2.10b]") != std::string::npos);
}

TEST_CASE("Waiting pages hold no content") {
    TestDocument source({2});
    source.parts["1/1.fpage"] = pageXml(square);
    source.parts["1/2.fpage"] = pageXml("<Path Data='broken'/>");
    TestPages test(source);
    // Both pages are loaded here, the broken one last.
    const cmnRef<xpsPage> good = test.page(u"/1/1.fpage"), bad = test.page(u"/1/2.fpage");
    // Speaks of the broken page, which was loaded last: its bad path data goes unnoticed as long
    // as the markup waits.
    REQUIRE(test.good);
    // 8.5 inches at 96 units to the inch; the size is known although the content isn't read.
    CHECK(good->root()->width == 816);
    CHECK(good->root()->firstChild()->kind() == xamlKindDeferredPage);
    // Drawing and writing such a page would leave out what it shows.
    CHECK(!good->write(test.package));

    // Cloned while the page still waits. The copy must be able to produce the path by itself, and
    // the original must still give the same afterwards.
    const auto copy = cmnRef<xpsPage>::share(good->clone());
    CHECK(contentOf(*copy).find("<Path") != std::string::npos);
    CHECK(contentOf(*good) == contentOf(*copy));
    // Without the argument the markup is read in full, and now the broken path data counts.
    CHECK(!bad->xamlLoad());
    CHECK(test.log.text().find("/1/2.fpage[") != std::string::npos);
}

TEST_CASE("Pages put together keep their resources apart") {
    TestDocument source({2});
    // Both pages use the key 'b' for different colours, so dictionaries merged into one would
    // paint one page in the other's colour.
    auto page = [](const std::string& colour) {
        return pageXml(
            "<FixedPage.Resources><ResourceDictionary><SolidColorBrush x:Key='b' Color='" + colour +
            "'/></ResourceDictionary></FixedPage.Resources>"
            "<Path Data='M0,0 L9,0 9,9 Z' Fill='{StaticResource b}'/>");
    };
    source.parts["1/1.fpage"] = page("#FF111111");
    source.parts["1/2.fpage"] = page("#FF222222");
    TestPages test(source);
    // An empty sheet with no name. The size is given upright as 816 x 1056 and the orientation
    // turns it, hence the width of 1056.
    const auto sheet = cmnRef<xpsPage>::share(
        new xpsPage(cmnVec2{816, 1056}, ptLandscape, nullptr, &test.package));
    CHECK(sheet->root()->width == 1056);
    for (const char16_t* name : {u"/1/1.fpage", u"/1/2.fpage"})
        sheet->contentsMerge(*test.page(name));
    const std::string content = contentOf(*sheet);
    CAPTURE(content);
    const size_t first = content.find("111111"), second = content.find("222222");
    // doctest can't take an expression with && apart, so it needs the second pair of parentheses.
    REQUIRE((first != content.npos && second != content.npos && first < second));
    // The order must be 111111, a path, the end of a canvas, 222222: the first page's content is
    // closed off before the second page's brush is defined.
    CHECK(content.find("<Path") < second);
    CHECK(content.find("</Canvas>") < second);
    // Each brings its own allowance to the side.
    CHECK(sheet->root()->allowance.memory > 2 * cmnAllowance::ofPage(0).memory);
}

TEST_CASE("A cancel ends the reading of a page's markup") {
    TestDocument source({1});
    source.parts["1/1.fpage"] = pageXml(square);
    TestPages test(source);
    const cmnRef<xpsPage> page = test.page(u"/1/1.fpage");
    // Cancelled after page() has returned, so that the first stage succeeds and the full reading
    // is what meets the cancel.
    test.progress.cancel();
    // Damaged markup makes xamlLoad() return false; a cancel has to throw instead.
    CHECK_THROWS_AS(page->xamlLoad(), cmnException);
    CHECK(test.log.text() == "");  // the document is not at fault
}

TEST_CASE("A page keeps only the resources that it uses") {
    TestDocument source({1});
    source.parts["needed.png"] = source.parts["unneeded.png"] = "";
    // The page reaches needed.png through this brush and not by its own markup.
    source.parts["used.dict"] = "<ResourceDictionary " + xpsNames +
                                "><ImageBrush x:Key='b' ImageSource='/needed.png' "
                                "Viewbox='0,0,1,1' ViewboxUnits='Absolute' Viewport='0,0,1,1' "
                                "ViewportUnits='Absolute'/></ResourceDictionary>";
    source.parts["unused.dict"] =
        "<ResourceDictionary " + xpsNames +
        "><SolidColorBrush x:Key='b' Color='#FF123456'/></ResourceDictionary>";
    // The page is related to all four, in this order, though its markup names just /used.dict.
    for (const char* name : {"/needed.png", "/unneeded.png", "/used.dict", "/unused.dict"})
        source.relate("1/1.fpage", opcRelRequiredResource, name);
    source.parts["1/1.fpage"] = pageXml(
        "<FixedPage.Resources><ResourceDictionary Source='/used.dict'/>"
        "</FixedPage.Resources>" +
        square);
    TestPages test(source);
    const cmnRef<xpsPage> page = test.page(u"/1/1.fpage");
    const opcPart* used = test.table.find(u"/used.dict");
    const opcPart* unused = test.table.find(u"/unused.dict");
    // Before the full reading no use is known, so both dictionaries have the one reference that
    // comes from the relationship.
    CHECK((used->references() == 1 && unused->references() == 1));
    CHECK(page->xamlLoad());
    CHECK(used->references() > 0);
    CHECK(unused->references() == 0);
    // A written page has to name what its dictionaries need.
    std::u16string kept;
    // The first related part is the ticket's entry, which is null for this page. The names are
    // joined in the order in which the parts were related.
    for (const opcPart* part : page->related())
        kept += part ? part->name() : u"";
    CHECK(platformNarrow(kept) == "/needed.png/used.dict");
}

TEST_CASE("The stored bytes of a page's resources add to its allowance, once") {
    // The default seed gives the same bytes in each run.
    std::minstd_rand random;
    std::string photograph(100'000, 0);
    // Random bytes hardly compress, so the part takes up about 100,000 bytes in the archive too.
    std::generate(photograph.begin(), photograph.end(), [&] { return char(random() >> 8); });
    const auto workFor = [&](int uses) {
        TestDocument source({1});
        source.parts["a.png"] = photograph;
        // Related even with 0 uses, so the measurements differ by the use and not by the
        // relationship.
        source.relate("1/1.fpage", opcRelRequiredResource, "/a.png");
        std::string content = square;
        while (uses-- > 0)
            content +=
                "<Path Data='M0,0 L9,0 9,9 Z'><Path.Fill><ImageBrush ImageSource='/a.png' "
                "Viewbox='0,0,1,1' ViewboxUnits='Absolute' Viewport='0,0,1,1' "
                "ViewportUnits='Absolute'/></Path.Fill></Path>";
        source.parts["1/1.fpage"] = pageXml(content);
        TestPages test(source);
        const cmnRef<xpsPage> page = test.page(u"/1/1.fpage");
        REQUIRE(page->xamlLoad());
        return double(page->root()->allowance.work);
    };
    const double without = workFor(0), more = cmnAllowance::ofResources(photograph.size()).work;
    // The tolerance of one percent leaves room for the markup of the added paths, a few hundred
    // bytes beside 100,000.
    CHECK(workFor(1) - without == doctest::Approx(more).epsilon(0.01));
    // A picture counted once per use would give twice `more` here.
    CHECK(workFor(2) - without == doctest::Approx(more).epsilon(0.01));
}

TEST_CASE("Written elements name the parts that they are the last to use") {
    TestDocument source({1});
    source.parts["a.png"] = "";
    source.relate("1/1.fpage", opcRelRequiredResource, "/a.png");
    const std::string image =
        "<Path Data='M0,0 L9,0 9,9 Z'><Path.Fill><ImageBrush ImageSource='/a.png' "
        "Viewbox='0,0,1,1' ViewboxUnits='Absolute' Viewport='0,0,1,1' ViewportUnits='Absolute'/>"
        "</Path.Fill></Path>";
    // The same picture twice, so that the mark has a wrong place to go to: the first path.
    source.parts["1/1.fpage"] = pageXml(image + image);
    cfgSettings settings;
    settings.rutLastRefEnabled = true;
    TestPages test(source, settings);
    const cmnRef<xpsPage> page = test.page(u"/1/1.fpage");
    REQUIRE(page->xamlLoad());

    const auto file = cmnMake<cmnStreamMemGrow>();
    opcArchiveZip output(file.get(), opcOpenWrite, {});
    opcPackage target(output, &test.configuration, test.table, test.namespaces, &test.log, nullptr);
    // The archive is finished before it is opened again below, since a ZIP's directory stands at
    // its end.
    CHECK((page->write(target) && output.finish()));
    opcArchiveZip written(file.get(), opcOpenRead, {});
    const std::string text = readWhole(*written.partOpen(u"/1/1.fpage"));
    const size_t mark = text.find(":LastRef=\"/a.png\"");
    // The first and the last mark are the same one, and it stands behind the start of the last
    // path.
    CHECK((mark != text.npos && mark == text.rfind(":LastRef") && mark > text.rfind("<Path ")));
}

TEST_CASE("Dictionary parts pass their references on") {
    TestPages test(TestDocument({1}));
    xpsResourceDict dictionary(u"/a.dict", &test.package);
    opcPartManaged font(u"/a.ttf", opcKindFont, &test.package);
    // The counts run like this: 3 references on the dictionary pass to the font when it is
    // related, relating it again adds none, releasing 2 leaves 1, and clearing the relationships
    // takes that one too.
    dictionary.addRef(3);
    CHECK(dictionary.relate(&font));
    CHECK(dictionary.relate(&font));
    CHECK(font.references() == 3);
    dictionary.release(2);
    CHECK(font.references() == 1);
    dictionary.relationshipsClear();
    CHECK(font.references() == 0);
}

TEST_CASE("Content fitted into a place") {
    TestDocument source({1});
    source.parts["1/1.fpage"] = pageXml(square, 800, 1000);
    TestPages test(source);
    const cmnRef<xpsPage> page = test.page(u"/1/1.fpage");
    // Lying on its side, 1000 x 800 at half the size, in the middle.
    cmnRect place{100, 0, 600, 600};
    // The place is 500 wide and 600 high. The turned page of 1000 x 800 gets the smaller of
    // 500/1000 and 600/800, so it becomes 500 x 400, and the 200 left over are split into 100
    // above and 100 below. The rectangle is narrowed to that.
    page->contentsTransform(place, nullptr, 90, true);
    CHECK(place == cmnRect{100, 100, 600, 500});
    const std::string content = contentOf(*page);
    CAPTURE(content);
    // By this matrix the page's corner (0,0) goes to (600,100) and (800,1000) to (100,500), the
    // corners of the narrowed place.
    CHECK(content.find("RenderTransform=\"0,0.5,-0.5,0,600,100\"") != content.npos);

    // Places without room leave the page as it is.
    for (const cmnRect& nowhere :
         {cmnRect{}, cmnRect{9, 9, 0, 0}, cmnRect{0, 0, INFINITY, INFINITY}}) {
        // A copy, because the call may change the rectangle it gets.
        cmnRect same = nowhere;
        page->contentsTransform(same, nullptr, 0, true);
        CHECK(same == nowhere);
        CHECK(contentOf(*page) == content);
    }
}

TEST_CASE("Sheets of pages") {
    TestDocument source({1});
    source.parts["1/1.fpage"] = pageXml("", 1056, 816);
    TestPages test(source);
    const cmnRef<xpsPage> page = test.page(u"/1/1.fpage");
    // Sizes in tickets are in micrometres and rarely come out even in units of 1/96 inch.
    auto isSize = [](const cmnVec2& size, float x, float y) {
        return std::fabs(size.x - x) < 0.01f && std::fabs(size.y - y) < 0.01f;
    };
    // The page is 1056 wide and 816 high. With false the size comes upright; with true the
    // orientation counts.
    CHECK(isSize(page->mediaSize(nullptr, false), 816, 1056));
    CHECK(isSize(page->mediaSize(nullptr, true), 1056, 816));

    auto ticketOf = [&](const std::string& entries) {
        const std::string xml = ticketXml(entries);
        auto* ticket = new ptTicketLocal(u"@pt", cmnMake<cmnStreamMem>(std::string_view(xml)).get(),
                                         &test.package);
        ticket->usedAt(ptScopeJob);
        REQUIRE(ticket->load());
        return ticket;
    };
    auto a4 = [](int width) {
        return F("psk:PageMediaSize", O("psk:ISOA4", S("psk:MediaSizeWidth", V(width)) +
                                                         S("psk:MediaSizeHeight", V(297000))));
    };
    const std::string bin = F("psk:JobInputBin", O("psk:Manual"));
    ptTicket* portrait = ticketOf(a4(210000) + F("psk:PageOrientation", O("psk:Portrait")));
    // 210000 / 25400 * 96 is 793.70 and 297000 / 25400 * 96 is 1122.52. The ticket's portrait wins
    // over the page's own shape.
    CHECK(isSize(page->mediaSize(portrait, true), 793.7f, 1122.52f));
    // A width of 0 is no usable size, so the page's own counts.
    CHECK(isSize(page->mediaSize(ticketOf(a4(0)), false), 816, 1056));

    const cmnVec2 size = page->mediaSize(portrait, false);
    CHECK(page->sameMedia(portrait, size, portrait));
    CHECK(!page->sameMedia(nullptr, size, portrait));
    // The size agrees, but one ticket asks for an input bin and the other doesn't.
    CHECK(!page->sameMedia(ticketOf(a4(210000) + bin), size, portrait));
    // The bin is the same whether it is asked for as the job's or the page's, and the second
    // ticket needs no size, as that is passed beside it.
    CHECK(page->sameMedia(ticketOf(a4(210000) + bin), size,
                          ticketOf(F("psk:PageInputBin", O("psk:Manual")))));
}
