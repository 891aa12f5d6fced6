/*
 * Joins successive sides into sheets by holding one front until the next side either goes on its
 * back or replaces it.
 */
#include "xps/layout/pairing.h"

#include "ticket/settings/sheet.h"

xpsSheet xpsSidePairing::add(cmnRef<xpsPage> side, cmnRef<ptTicket> ticket) {
    if (front_ && takesBack(*side, ticket.get()))
        return {std::move(front_), std::move(side)};
    // The old front has to be taken out before the new side overwrites it.
    xpsSheet ready = finish();
    // Needs side and ticket, so it comes before both are moved away.
    size_ = side->mediaSize(ticket.get(), false);
    ticket_ = std::move(ticket);
    front_ = std::move(side);
    return ready;
}

bool xpsSidePairing::takesBack(const xpsPage& side, const ptTicket* ticket) const {
    if (front_->has(xpsPageSingleSide))
        return false;
    // A blank side is made for its place: only its own ticket counts.
    const ptTicket* const asking = side.has(xpsPageBlank) ? side.ticket() : ticket;
    const auto* const forced = asking ? asking->get<ptPageForceFront>() : nullptr;
    return !(forced && forced->code() == ptForceFrontSide) &&
           side.sameMedia(ticket, size_, ticket_.get());
}
