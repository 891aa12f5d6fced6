/*
 * Holds what the stages share: working out the ticket that applies to a page, the area left beside
 * a binding, blank sides, derived tickets and the hand-over to the next stage. Sheets travel down
 * the chain through pass, which also adjusts the backs; passAlone and passPaired end in it.
 * Tickets of pages are not changed in place: a changed copy is made and remembered by its source.
 */
#include "xps/layout/stage.h"

#include "ticket/settings/binding.h"
#include "ticket/settings/media.h"
#include "ticket/settings/sheet.h"
#include "xps/package.h"

namespace {

cmnRef<ptTicket> merged(ptTicket* higher, ptTicket* lower) {
    bool failed = false;
    cmnRef<ptTicket> ticket = ptTicket::merge(higher, lower, &failed);
    if (failed)
        throw cmnException("xpsLayout::ticketOf", "Failed to merge print tickets; uri: %ls",
                           lower->name());
    return ticket;
}

}  // namespace

cmnRef<ptTicket> xpsLayout::ticketOf(const xpsPage& page) const {
    const cmnRef<ptTicket> ticket = merged(document_.ticket.get(), page.ticket());
    return merged(ticket.get(), document_.debugTicket);
}

cmnRect xpsLayout::areaBesideGutter(ptTicket* ticket, const cmnVec2& mediaSize,
                                    uint32_t orientation) const {
    const bool borderless = xpsIsBorderless(ticket);
    cmnRect area;
    // The same choice of borderless or margins goes into the area and the gutter, so that the two
    // fit together.
    document_.configuration.printableArea(mediaSize, orientation, &area, ticket, true,
                                          borderless ? cfgAreaBorderless : cfgAreaMargins);
    const ptBinding* binding = ticket ? ptBinding::of(*ticket) : nullptr;
    if (!binding || !binding->isEdgeBinding())
        return area;
    const cmnRect bound = binding->applyGutter(document_.configuration, ticket, mediaSize,
                                               orientation, false, borderless);
    if (!document_.bindingShift)
        return bound;
    // Only the size of the bound area counts here. If a gutter of 36 turns 48 to 768 into 84 to
    // 768, the answer is 48 to 732, and the later shift brings it to its place.
    return {area.x0, area.y0, area.x0 + cmnRectWidth(bound), area.y0 + cmnRectHeight(bound)};
}

cmnRect xpsLayout::areaKept(const xpsPage& page, ptTicket* ticket) const {
    const cmnRect area = page.printableArea(ticket);
    if (!document_.bindingShift)
        return area;
    const cmnRect kept =
        areaBesideGutter(ticket, page.mediaSize(ticket, false), page.orientation(ticket));
    return xpsHasArea(kept) ? kept : area;  // what has no room for its gutter stays where it is
}

cmnRef<xpsPage> xpsLayout::createBlank(const cmnVec2& mediaSize, ptTicket* ticket) const {
    const auto page =
        cmnRef<xpsPage>::share(new xpsPage(mediaSize, ptPortrait, ticket, &document_.package));
    page->set(xpsPageBlank);
    return page;
}

cmnRef<xpsPage> xpsLayout::createBlankBack(const xpsPage& front) const {
    return createBlank(front.mediaSize(ticketOf(front).get(), false), front.ticket());
}

cmnRef<ptTicket> xpsLayout::backTicket(const ptTicket& front) {
    return backTickets_.get(&front, document_.package,
                            [](ptTicket& back) { return back.pageForceFrontSet(false); });
}

bool xpsLayout::pass(xpsSheet sheet) {
    if (sheet.back) {
        xpsPage& back = *sheet.back;
        // With a back on the sheet neither side is single any more; a mark left on the front would
        // keep xpsSidePairing from giving it a back.
        sheet.front->set(xpsPageSingleSide, false);
        back.set(xpsPageSingleSide, false);
        if (xpsSelected<ptPageForceFront>(back.ticket()))
            back.setTicket(backTicket(*back.ticket()).get());
    }
    return next_->sheet(std::move(sheet));
}

bool xpsLayout::passAlone(cmnRef<xpsPage> side) {
    // Made before the side is moved into the sheet, since its size and ticket are read from it.
    cmnRef<xpsPage> back = document_.duplex ? createBlankBack(*side) : nullptr;
    return pass({std::move(side), std::move(back)});
}

bool xpsLayout::passPaired(xpsSheet sheet) {
    // A pairing that has nothing ready yet is no failure, and false would end the document.
    if (!sheet.front)
        return true;
    return sheet.back || sheet.front->has(xpsPageSingleSide) ? pass(std::move(sheet))
                                                             : passAlone(std::move(sheet.front));
}

xpsSheet xpsLayout::createBlankSheet(const xpsPage& page, ptTicket& ticket, uint32_t marks) const {
    const auto createSide = [&] {
        cmnRef<xpsPage> side = createBlank(page.mediaSize(&ticket, false), &ticket);
        side->set(marks);
        return side;
    };
    return {createSide(), document_.duplex ? createSide() : nullptr};
}

bool xpsSideLayout::sheet(xpsSheet sheet) {
    // Front before back: stages that count sides, such as xpsLayoutOverlay, depend on this order.
    change(*sheet.front);
    if (sheet.back)
        change(*sheet.back);
    return pass(std::move(sheet));
}

cmnRef<ptTicket> xpsSheetTickets::get(const xpsPage& page) {
    // A size that refers to the page's own leaves the ticket's size alone.
    const bool resizes = withSize_ && media_.size && !media_.size->usesPageMediaSize();
    // The first setter that fails stops the rest, and the cache then throws instead of keeping a
    // half-changed ticket.
    return cache_.get(page.ticket(), *page.package(), [&](ptTicket& ticket) {
        return (!media_.type || ticket.pageMediaTypeSet(&*media_.type)) &&
               (!media_.bin || ticket.pageInputBinSet(&*media_.bin)) &&
               (!resizes || ticket.pageMediaSizeSet(&*media_.size)) &&
               ticket.pageForceFrontSet(true);
    });
}

cmnRef<ptTicket> xpsTicketCache::copyOf(const ptTicket* source, opcPackage& package) {
    if (source)
        return cmnRef<ptTicket>::share(new ptTicket(*source, false));
    const ptTicket empty(&package);
    return cmnRef<ptTicket>::share(new ptTicket(empty, false));
}

// When every page of a long document brings its own ticket, none is asked for again.
void xpsTicketCache::keep(uint32_t key, const cmnRef<ptTicket>& ticket) {
    constexpr size_t limit = 256;
    // Dropping everything at 256 entries bounds the memory. Tickets already handed out live on
    // through their own references; a source that comes again is just derived anew.
    if (derived_.size() >= limit)
        derived_.clear();
    derived_.emplace(key, ticket);
}
