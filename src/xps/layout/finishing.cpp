#include "xps/layout/finishing.h"

#include "ticket/settings/binding.h"
#include "ticket/settings/page_image.h"
#include "ticket/settings/page_ranges.h"
#include "ticket/settings/sheet.h"
#include "xps/layout/duplex.h"
#include "xps/package.h"

namespace {

// Scales the content so that the printable area becomes the area of another kind.
void fitArea(xpsPage& page, ptTicket* ticket, int32_t kind) {
    const cmnRect area = page.printableArea(ticket, cfgAreaMargins);
    cmnMatrix fit;
    if (xpsFitTransform(area, page.printableArea(ticket, kind), fit))
        page.contentsWrap(fit, &area);
}

}  // namespace

bool xpsLayoutMirror::page(cmnRef<xpsPage> page) {
    const cmnRef<ptTicket> ticket = ticketOf(*page);
    const ptPageMirrorImage* mirror = ticket ? ticket->get<ptPageMirrorImage>() : nullptr;
    if (mirror && mirror->code() != ptMirrorNone) {
        const cmnVec2 size = page->mediaSize(ticket.get(), true);
        // What has been fitted into an area stays in it.
        const cmnRect around = page->has(xpsPageFitted) ? areaKept(*page, ticket.get())
                                                        : cmnRect{0, 0, size.x, size.y};
        page->contentsWrap(mirror->code() == ptMirrorWidth
                               ? cmnMatrix(-1, 0, 0, 1, around.x0 + around.x1, 0)
                               : cmnMatrix(1, 0, 0, -1, 0, around.y0 + around.y1),
                           nullptr);
    }
    return pass(std::move(page));
}

bool xpsLayoutBindingShift::page(cmnRef<xpsPage> page) {
    const cmnRef<ptTicket> ticket = ticketOf(*page);
    if (!ticket->duplexGet() || xpsStartsSheet(*page, ticket.get()))
        isBack_ = false;
    const cmnRect area = page->printableArea(ticket.get());
    const cmnRect bound =
        ptBinding::of(*document_.ticket)
            ->applyGutter(document_.configuration, ticket.get(),
                          page->mediaSize(ticket.get(), false), page->orientation(ticket.get()),
                          isBack_, true, xpsIsBorderless(ticket.get()));
    isBack_ = !isBack_;
    // Only a left or upper gutter moves the content; what then passes the far edge is cut.
    const float x = bound.x0 - area.x0, y = bound.y0 - area.y0;
    const cmnRect clip{bound.x0 - x, bound.y0 - y, bound.x1 - x, bound.y1 - y};
    if (!cmnRectIsEmpty(clip))
        page->contentsWrap({1, 0, 0, 1, x, y}, &clip);
    return pass(std::move(page));
}

bool xpsLayoutDocumentMargins::page(cmnRef<xpsPage> page) {
    fitArea(*page, ticketOf(*page).get(), cfgAreaAlternate);
    return pass(std::move(page));
}

bool xpsLayoutOverspray::page(cmnRef<xpsPage> page) {
    const cmnRef<ptTicket> ticket = ticketOf(*page);
    const ptPageBorderless* borderless = ticket ? ticket->get<ptPageBorderless>() : nullptr;
    if (borderless && borderless->code() == ptBorderlessOverspray) {
        fitArea(*page, ticket.get(), cfgAreaOverspray);
        page->set(xpsPageOverspray);
    }
    return pass(std::move(page));
}

bool xpsLayoutSideRanges::page(cmnRef<xpsPage> page) {
    return !document_.ranges->pageTest(++count_) || pass(std::move(page));
}

bool xpsLayoutReverse::page(cmnRef<xpsPage> page) {
    sides_.push_back(std::move(page));
    return true;
}

bool xpsLayoutReverse::flush() {
    while (!sides_.empty()) {
        cmnRef<xpsPage> side = xpsTakeSide(sides_, true);
        // What began a sheet ends one now.
        const ptTicket* own = side->ticket();
        if (own && own->get<ptPageForceFront>())
            side->setTicket(backTicket(own).get());
        if (!pass(std::move(side)))
            return false;
    }
    return xpsLayout::flush();
}
