#include "xps/layout/marks.h"

#include "ticket/settings/page_image.h"
#include "ticket/settings/sheet.h"

namespace {

// Whether the page comes onto the sheet as it is read. Of a landscape page only the device settles
// which way round it lies, and so of the backs of sheets.
bool isUpright(const xpsPage& page, const ptTicket* ticket) {
    return page.orientation(ticket) == ptPortrait && !(ticket && ticket->duplexGet()) &&
           !xpsSelected<ptPageRotate180>(ticket) && !xpsSelected<ptPageMirrorImage>(ticket);
}

}  // namespace

void xpsWatermarkLayout::mark(xpsPage& page, ptTicket* ticket,
                              const ptPageWatermark& watermark) const {
    watermark.apply(page, ticket, areaForMarks(page, ticket));
}

// What of the page comes onto the paper whichever way it is turned. Where pages share a side, the
// gutter is left when they are put on it.
cmnRect xpsWatermarkLayout::areaForMarks(const xpsPage& page, ptTicket* ticket) const {
    cmnRect area = page.printableArea(ticket);
    const cmnRect kept = document_.nUp ? area : areaKept(page, ticket);
    // A fitted page is moved into the device's area.
    if (isUpright(page, ticket) || page.has(xpsPageFitted))
        return kept;
    const cmnVec2 gutter{area.x1 - kept.x1, area.y1 - kept.y1};
    const cmnVec2 media = page.mediaSize(ticket, true);
    area = cmnRectIntersectTo(
        area, {media.x - area.x1, media.y - area.y1, media.x - area.x0, media.y - area.y0});
    // What the gutter moves over the far edge lies at the near one of a mirrored page.
    const cmnVec2 near = xpsSelected<ptPageMirrorImage>(ticket) ? gutter : cmnVec2{};
    return {area.x0 + near.x, area.y0 + near.y, area.x1 - gutter.x, area.y1 - gutter.y};
}

void xpsLayoutWatermark::change(xpsPage& side) {
    const cmnRef<ptTicket> ticket = side.has(xpsPageBlank) ? nullptr : ticketOf(side);
    const ptPageWatermark* watermark = ticket ? ticket->get<ptPageWatermark>() : nullptr;
    if (watermark && watermark->selects(side.number()))
        mark(side, ticket.get(), *watermark);
}

void xpsLayoutOverlay::change(xpsPage& side) {
    ++count_;
    const cmnRef<ptTicket> ticket = side.has(xpsPageBlank) ? nullptr : ticketOf(side);
    if (const ptDocumentOverlay* overlay = ticket ? ticket->get<ptDocumentOverlay>() : nullptr)
        overlay->apply(side, count_);
}

void xpsLayoutWatermarkException::change(xpsPage& side) {
    for (const ptWatermarkException* entry : entriesFor(side))
        mark(side, ticketOf(side).get(), entry->mark());
}

void xpsLayoutOverlayException::change(xpsPage& side) {
    for (const ptOverlayException* entry : entriesFor(side))
        entry->mark().apply(side, side.number());
}
