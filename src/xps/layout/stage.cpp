#include "xps/layout/stage.h"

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

cmnRef<xpsPage> xpsLayout::createBlank(const cmnVec2& mediaSize, ptTicket* ticket) const {
    const auto page =
        cmnRef<xpsPage>::share(new xpsPage(mediaSize, ptPortrait, ticket, &document_.package));
    page->set(xpsPageBlank);
    return page;
}

// A blank side is made for its place: only its own ticket counts.
bool xpsStartsSheet(const xpsPage& page, const ptTicket* ticket) noexcept {
    if (page.has(xpsPageBlank))
        ticket = page.ticket();
    const ptPageForceFront* setting = ticket ? ticket->get<ptPageForceFront>() : nullptr;
    return setting && setting->code() == ptForceFrontSide;
}

bool xpsSetMedia(ptTicket& ticket, const ptSheetMedia& media) noexcept {
    return (!media.type || ticket.pageMediaTypeSet(&*media.type)) &&
           (!media.bin || ticket.pageInputBinSet(&*media.bin)) &&
           (!media.size || media.size->usesPageMediaSize() ||
            ticket.pageMediaSizeSet(&*media.size));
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
    if (derived_.size() >= limit)
        derived_.clear();
    derived_.emplace(key, ticket);
}
