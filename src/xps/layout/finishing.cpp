/*
 * Works on sides whose content is complete. Some stages wrap the content in a transform and a
 * clip, worked out from the side's ticket, and leave the order alone. The others keep the content
 * and change which sides leave and in what order: the ranges drop sides and pair the rest anew,
 * and the reversal holds every sheet until the flush.
 */
#include "xps/layout/finishing.h"

#include "ticket/settings/binding.h"
#include "ticket/settings/page_image.h"
#include "ticket/settings/page_ranges.h"
#include "xps/package.h"

namespace {

// Scales the content so that the printable area becomes the area of another kind.
void fitArea(xpsPage& page, ptTicket* ticket, int32_t kind) {
    const cmnRect area = page.printableArea(ticket, cfgAreaMargins);
    cmnMatrix fit;
    // Where no fitting transform is found, the content stays as it is. The clip is the old area,
    // in the coordinates before scaling.
    if (xpsFitTransform(area, page.printableArea(ticket, kind), fit))
        page.contentsWrap(fit, &area);
}

}  // namespace

void xpsLayoutMirror::change(xpsPage& side) {
    const cmnRef<ptTicket> ticket = ticketOf(side);
    const ptPageMirrorImage* mirror = ticket ? ticket->get<ptPageMirrorImage>() : nullptr;
    if (mirror && mirror->code() != ptMirrorNone) {
        const cmnVec2 size = side.mediaSize(ticket.get(), true);
        // What has been fitted into an area stays in it.
        const cmnRect around =
            side.has(xpsPageFitted) ? areaKept(side, ticket.get()) : cmnRect{0, 0, size.x, size.y};
        // The shift is the sum of both edges, so that the area maps onto itself. On a sheet 800
        // wide, x = 100 goes to 700; in an area from 10 to 770 the shift is 780, and 10 goes to
        // 770.
        side.contentsWrap(mirror->code() == ptMirrorWidth
                              ? cmnMatrix(-1, 0, 0, 1, around.x0 + around.x1, 0)
                              : cmnMatrix(1, 0, 0, -1, 0, around.y0 + around.y1),
                          nullptr);
    }
}

bool xpsLayoutBindingShift::sheet(xpsSheet sheet) {
    shift(*sheet.front, false);
    if (sheet.back)
        shift(*sheet.back, true);
    return pass(std::move(sheet));
}

void xpsLayoutBindingShift::shift(xpsPage& side, bool isBack) {
    const cmnRef<ptTicket> ticket = ticketOf(side);
    const cmnRect area = side.printableArea(ticket.get());
    const cmnRect bound =
        ptBinding::of(*document_.ticket)
            ->applyGutter(document_.configuration, ticket.get(),
                          side.mediaSize(ticket.get(), false), side.orientation(ticket.get()),
                          isBack, xpsIsBorderless(ticket.get()));
    // Only a left or upper gutter moves the content; what then passes the far edge is cut.
    const float x = bound.x0 - area.x0, y = bound.y0 - area.y0;
    // The clip is given as the content lies before the shift. With an area from 10 to 770 and a
    // left gutter of 48, `bound` begins at 58 and x is 48, so 10 to 722 is kept and lands on 58 to
    // 770. A gutter at the far edge leaves x at 0 and only cuts.
    const cmnRect clip{bound.x0 - x, bound.y0 - y, bound.x1 - x, bound.y1 - y};
    // With nothing left to show, the side stays unshifted and uncut.
    if (!cmnRectIsEmpty(clip))
        side.contentsWrap({1, 0, 0, 1, x, y}, &clip);
}

void xpsLayoutDocumentMargins::change(xpsPage& side) {
    fitArea(side, ticketOf(side).get(), cfgAreaAlternate);
}

void xpsLayoutOverspray::change(xpsPage& side) {
    const cmnRef<ptTicket> ticket = ticketOf(side);
    const ptPageBorderless* borderless = ticket ? ticket->get<ptPageBorderless>() : nullptr;
    if (borderless && borderless->code() == ptBorderlessOverspray) {
        fitArea(side, ticket.get(), cfgAreaOverspray);
        // Set for each overspray page, even where fitArea() found nothing to change.
        side.set(xpsPageOverspray);
    }
}

bool xpsLayoutSideRanges::sheet(xpsSheet sheet) {
    const ptPageRanges& ranges = *document_.ranges;
    // Sides are counted as they arrive here, whatever their page numbers; a missing back takes no
    // number.
    if (!ranges.pageTest(++count_))
        sheet.front.reset();
    if (sheet.back && !ranges.pageTest(++count_))
        sheet.back.reset();
    // A full sheet may pass whole only while no front waits, or it would overtake that one. With
    // the range 2-3 and sheets 1/2 and 3/4, side 2 becomes a front, 3 its back, and 4 is dropped.
    if (!document_.duplex || (sheet.front && sheet.back && !pairing_.isOpen()))
        return passPaired(std::move(sheet));
    const auto place = [this](cmnRef<xpsPage> side) {
        if (!side)
            return true;
        // Taken before the call, in which `side` may be moved away before its ticket is read.
        cmnRef<ptTicket> ticket = ticketOf(*side);
        return passPaired(pairing_.add(std::move(side), std::move(ticket)));
    };
    return place(std::move(sheet.front)) && place(std::move(sheet.back));
}

bool xpsLayoutSideRanges::flush() {
    return passPaired(pairing_.finish()) && xpsLayout::flush();
}

bool xpsLayoutReverse::sheet(xpsSheet sheet) {
    sheets_.push_back(std::move(sheet));
    return true;
}

bool xpsLayoutReverse::flush() {
    for (; !sheets_.empty(); sheets_.pop_back()) {
        xpsSheet sheet = std::move(sheets_.back());
        // Sheets 1/2 and 3/4 come out as 4/3 and 2/1. A front without a back stays a front.
        if (sheet.back)
            std::swap(sheet.front, sheet.back);
        if (!pass(std::move(sheet)))
            return false;
    }
    return xpsLayout::flush();
}
