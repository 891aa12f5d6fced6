/*
 * Loads job tickets with watermarks and overlays and checks what becomes of them. With the marks
 * disabled, entries have to come back from the ticket exactly as they went in. With them enabled,
 * an entry is either left to the device or makes loading fail, depending on what is wrong with it.
 * The last tests cover a shortage of file descriptors and the measuring of a text with a font that
 * the ticket carries.
 */
#include <doctest/doctest.h>
#include <sys/resource.h>

#include "opentype/test_fonts.h"
#include "xps/marks/text_watermark.h"
#include "xps/test_document.h"

namespace {

// A job's ticket, loaded.
struct Loaded {
    // The default settings leave the marks disabled, so a test has to enable those that it wants
    // prepared.
    explicit Loaded(const std::string& entries, const cfgSettings& settings = {})
        : xml(ticketXml(entries)),
          job(TestDocument({1}), settings),
          ticket(*new ptTicketLocal(u"@pt", cmnMake<cmnStreamMem>(std::string_view(xml)).get(),
                                    &job.package)) {
        ticket.usedAt(ptScopeJob);
        good = ticket.load();
    }
    // The order of the members matters: the ticket's stream reads from a view of xml, and the
    // ticket takes the job's package, so both must be made before it.
    std::string xml;
    TestJob job;
    ptTicket& ticket;
    bool good;
};

std::string uses(const std::string& property, const std::string& more = "") {
    return S(property, Ref("kel:text") + more);
}
const std::string parameters = Init("kel:text", V("#102030")) + Init("kel:number", V(48));
const std::string carried = P("kel:Embedded", V("QUJD"));

std::string package(const std::string& name, const std::string& more = "") {
    // The file doesn't exist, so a test notices when something tries to open it. The option has no
    // name, as in the nodes that ptDocumentOverlay builds.
    return F(name, O("", S("kel:File", V("/no/such/file") + more)));
}

}  // namespace

TEST_CASE("Marks that the system doesn't apply reach the device whole, and nothing is opened") {
    const std::string position =
        F("psk:Layering", O("psk:Underlay")) +
        F("kel:Placement", O("kel:Tiled", S("kel:OffsetHeight", Ref("kel:number")))) +
        F("kel:Usage", O("kel:FirstPageOnly"));
    const std::string text =
        O("psk:Text", S("psk:OriginWidth", Ref("kel:number")) + uses("psk:FontColor") +
                          uses("kel:Font", carried) + S("kel:Italic", Ref("kel:number")));
    const std::string image = O("kel:Image", uses("kel:File"));
    const std::string overlays = O("kel:IncludeOddEven") + package("kel:Overlay") +
                                 package("kel:Overlay2", carried) +
                                 F("kel:Layering", O("kel:Underlay"));
    const std::string odd = F("kel:ExceptionUsage", O("kel:OddPages"));
    // The numbers at the end of the exceptions' names, 12 and 3, must survive the round trip too.
    for (const std::string& entry : {
             F("psk:PageWatermark", text + position),
             F("psk:PageWatermark", image + position),
             F("kel:DocumentOverlay", overlays),
             F("kel:DocumentOverlay",
               O("kel:Create",
                 S("kel:Directory", V("d")) + S("kel:FileExtension", V("e")) + uses("kel:Name"))),
             F("kel:DocumentWatermarkException12", odd + image + position),
             F("kel:DocumentOverlayException3", odd + overlays),
         }) {
        Loaded test(parameters + entry);
        CAPTURE(entry);
        REQUIRE(test.good);
        // No feature remains in the tree, so the entry was taken up as a setting. The text
        // compared next is therefore built anew from that setting, which shows that buildNode
        // loses nothing and keeps the order.
        CHECK(!test.ticket.tree().findChild(ptKindFeature));
        CHECK(TicketTest::written(*test.ticket.filter(test.job.configuration, {})) ==
              parameters + entry);
    }
}

TEST_CASE("Marks that are refused") {
    cfgSettings settings;
    settings.watermarksEnabled = settings.overlaysEnabled = true;
    const auto watermark = [](const std::string& content) {
        return F("psk:PageWatermark", content);
    };
    const auto overlay = [](const std::string& content) {
        return F("kel:DocumentOverlay", content);
    };
    // These are left to the device.
    for (const std::string& entry : {
             // Unknown options and sources that can't be used end up here. The carried text is
             // neither an image nor a package, and an overlay whose option has no name is read as
             // Include, whose file is then missing.
             watermark(O("psk:Other")),
             watermark(O("psk:Text") + F("psk:Layering", O("ns0000:Between"))),
             watermark(O("kel:Image", uses("kel:File", carried))),
             overlay(O("psk:Include")),
             overlay(O("") + package("kel:Overlay")),
             overlay(O("kel:Include") + package("kel:Overlay", carried)),
         }) {
        Loaded test(parameters + entry, settings);
        CAPTURE(entry);
        REQUIRE(test.good);
        CHECK(TicketTest::written(*test.ticket.filter(test.job.configuration, {})) ==
              parameters + entry);
        // An entry that was left alone stays in the tree as a feature, but gives no option name.
        xmlName_t option;
        CHECK(!test.ticket.featureOptionNameGet(test.ticket.tree().findChild(ptKindFeature)->name(),
                                                &option));
    }
    // These make loading fail: a string as font size, a short color, carried text that is no font,
    // a placement from the wrong namespace, an image without its file, a missing second package,
    // and a layering from the wrong namespace.
    for (const std::string& entry : {
             watermark(O("psk:Text", uses("psk:FontSize"))),
             watermark(O("psk:Text", S("psk:FontColor", Ref("kel:c")))) + Init("kel:c", V("#F00")),
             watermark(O("psk:Text", uses("kel:Font", carried))),
             watermark(O("psk:Text") + F("kel:Placement", O("psk:Center"))),
             watermark(O("kel:Image")),
             overlay(O("kel:IncludeOddEven") + package("kel:Overlay")),
             overlay(O("kel:Include") + package("kel:Overlay") +
                     F("kel:Layering", O("psk:Overlay"))),
         }) {
        CAPTURE(entry);
        CHECK(!Loaded(parameters + entry, settings).good);
    }
}

#if !defined(__SANITIZE_ADDRESS__)  // which needs descriptors of its own
TEST_CASE("An overlay is not taken for missing when the process has no descriptor left") {
    cfgSettings settings;
    settings.overlaysEnabled = true;
    const std::string entry = F("kel:DocumentOverlay", O("kel:Include") + package("kel:Overlay"));
    // A missing file alone still lets the ticket load, so a shortage must show itself in another
    // way.
    CHECK(Loaded(entry, settings).good);
    rlimit usual;
    REQUIRE(getrlimit(RLIMIT_NOFILE, &usual) == 0);
    // Only the soft limit drops to zero. The hard limit stays, so that the process may raise the
    // soft one again afterwards.
    const rlimit none{0, usual.rlim_max};
    REQUIRE(setrlimit(RLIMIT_NOFILE, &none) == 0);
    bool isShortage = false;
    try {
        const Loaded test(entry, settings);
    } catch (const std::bad_alloc&) {
        isShortage = true;
    }
    // The limit is restored before the result is checked, so that whatever runs next can open
    // files again.
    REQUIRE(setrlimit(RLIMIT_NOFILE, &usual) == 0);
    CHECK(isShortage);
}
#endif

TEST_CASE("A text is measured by its font's glyphs") {
    cfgSettings settings;
    settings.watermarksEnabled = true;
    const std::string font = base64(testFont(testDejaVu));
    // The font's text is split to test the joining: 77 characters, a line break and a space, 22
    // more, a number to be skipped, then the rest from 99 on. Neither 77 nor 99 is a multiple of
    // four, so the pieces can't be decoded as Base64 one by one.
    const std::string pieces =
        P("kel:Embedded",
          V(font.substr(0, 77) + "\r\n " + font.substr(77, 22)) + V(7) + V(font.substr(99)));
    const Loaded test(
        parameters + Init("kel:draft", V("DRAFT")) +
            F("psk:PageWatermark",
              O("psk:Text", S("psk:FontSize", Ref("kel:number")) + S("psk:Text", Ref("kel:draft")) +
                                uses("kel:Font", pieces))),
        settings);
    REQUIRE(test.good);
    // The size of 48 points is 64 units of 1/96 inch, and 2048 font units to the em make 2048 / 64
    // = 32. The top is negative because it lies above the baseline.
    const cmnRect ink =
        dynamic_cast<const ptPageWatermarkText&>(*test.ticket.get<ptPageWatermark>())
            .measure(test.job.configuration)
            .ink;
    // From 'glyf' and 'hmtx', as fontTools reads them; 32 units of the font are one of the page.
    CHECK(ink == cmnRect{201 / 32.0f, -1493 / 32.0f, 6836 / 32.0f, 0});
}
