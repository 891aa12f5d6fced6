/*
 * Runs whole jobs on small documents in memory and checks how the content of each delivered page
 * was moved, scaled and clipped. The helper builds pages of 800 x 1000 with one path each,
 * attaches a ticket to the part named, and collects one line of text per page from the consumer.
 * The cases then compare these lines, so they also fix the order and the number of the printed
 * pages.
 */
#include <doctest/doctest.h>

#include <cmath>

#include "markup/elements/canvas.h"
#include "xps/test_document.h"

namespace {

// For each side the transform and the clip around its content: "1,0,0,1,9,0|0,0,100,100 ".
std::string run(const std::string& ticket, const cfgSettings& settings, int pages,
                const cmnRect& margins = {10, 20, 30, 40},
                const std::string& ticketOwner = "job.fdseq") {
    TestDocument document({pages});
    for (int p = 1; p <= pages; ++p)
        document.parts["1/" + std::to_string(p) + ".fpage"] =
            pageXml("<Path Data='M0,0 L9,0 9,9 Z'/>", 800, 1000);
    document.setTicket(ticketOwner, ticket);
    TestJob job(document, settings);
    job.configuration.margins = margins;
    std::string found;
    job.consumer.onPage = [&](xpsPage& page) {
        // Blank sides leave no line, so the results list only the document's own pages.
        if (page.has(xpsPageBlank))
            return true;
        const xamlElement* content = page.root()->firstChild();
        if (const xamlMatrix* transform = content->renderTransform()) {
            const cmnMatrix& m = transform->matrix;
            // In hundredths, so that a scale of 1.0526 reads 105 and a shift of 48 reads 4800. A
            // page without a transform adds nothing here.
            for (const float value : {m.m11, m.m12, m.m21, m.m22, m.dx, m.dy})
                found += std::to_string(std::lround(value * 100)) + " ";
        }
        // The clip is reported as its bounding box in whole units, not in hundredths.
        if (xamlGeometry* clip = content->clip()) {
            const cmnRect box = clip->localBounds({}, cmnRectUnbounded);
            for (const float value : {box.x0, box.y0, box.x1, box.y1})
                found += "|" + std::to_string(std::lround(value));
        }
        found += page.has(xpsPageOverspray) ? "o\n" : "\n";
        return true;
    };
    const std::string result = job.run();
    CHECK(result.starts_with("J(D("));
    return found;
}

}  // namespace

TEST_CASE("Mirrored pages") {
    cfgSettings settings;
    settings.mirrorImageEnabled = true;
    // Mirrored about the whole sheet: x becomes 800 - x, hence the shift of 80000 hundredths.
    CHECK(run(F("psk:PageMirrorImage", O("psk:MirrorImageWidth")), settings, 1) ==
          "-100 0 0 100 80000 0 \n");
    CHECK(run(F("psk:PageMirrorImage", O("psk:MirrorImageHeight")), settings, 1) ==
          "100 0 0 -100 0 100000 \n");
    // The option for no mirroring must leave the content without any transform, not with one that
    // changes nothing.
    CHECK(run(F("psk:PageMirrorImage", O("psk:None")), settings, 1) == "\n");
    // The only ticket is that of one page.
    CHECK(run(F("psk:PageMirrorImage", O("psk:MirrorImageWidth")), settings, 2, {}, "1/2.fpage") ==
          "\n-100 0 0 100 80000 0 \n");
}

TEST_CASE("Room for the binding") {
    cfgSettings settings;
    // Collation is switched on for the check with two collated copies below.
    settings.bindingShiftEnabled = settings.docCollateEnabled = true;
    // 12.7 mm are 48 units.
    const std::string left =
        Init("psk:Gutter", V(12700)) +
        F("psk:DocumentBinding", O("psk:BindLeft", S("psk:BindingGutter", Ref("psk:Gutter"))));
    // The margins leave 10 to 770 across. The gutter moves the content by 48, and the clip ends at
    // 770 - 48 = 722.
    const std::string front = "100 0 0 100 4800 0 |10|20|722|960\n";
    // On a back the gutter lies at the right: nothing moves, but the same 48 are cut off, so the
    // clip equals that of a front.
    const std::string back = "|10|20|722|960\n";
    // Printed on one side, the second page is a front too and shifts like the first.
    CHECK(run(left, settings, 2) == front + front);
    const std::string duplex = F("psk:DocumentDuplex", O("psk:TwoSidedLongEdge"));
    // The third page starts a new sheet and shifts again; its blank back leaves no line.
    CHECK(run(left + duplex, settings, 3) == front + back + front);
    // Each copy begins with a front.
    CHECK(run(left + duplex + F("psk:DocumentCollate", O("psk:Collated")) +
                  Init("psk:DocumentCopiesAllPages", V(2)),
              settings, 1) == front + front);
    // Nothing is left between such margins: better unshifted than blank.
    CHECK(run(left, settings, 1, {600, 0, 600, 0}) == "\n");
}

TEST_CASE("Pages fitted to other areas") {
    // The scale is the smaller of 800 / 760 and 1000 / 940, which is 1.0526. The left margin of 10
    // then gives a shift of -10.53. In height 10.53 are left over, and half of that less 20 x
    // 1.0526 gives -15.79.
    const std::string overspray = F("psk:PageBorderless", O("kel:BorderlessOverspray"));
    // 760 x 940 in the margins become the whole sheet of 800 x 1000.
    CHECK(run(overspray, {}, 1) == "105 0 0 105 -1053 -1579 |10|20|770|960o\n");
    // Plain borderless printing neither scales the page nor marks it.
    CHECK(run(F("psk:PageBorderless", O("psk:Borderless")), {}, 1) == "\n");
    // Both areas are the same here.
    CHECK(run(F("kel:DocumentMargins", O("kel:ScaleToAlternate")), {}, 1) == "|10|20|770|960\n");
}
