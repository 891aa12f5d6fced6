// A cover is one sheet. It carries one page of the document on its front or on its back, two, or
// none. Where the document is printed on one side only, so is the cover, and a second page stays an
// ordinary one.
#include "xps/layout/covers.h"

#include "ticket/settings/covers.h"
#include "xps/layout/duplex.h"
#include "xps/package.h"

bool xpsLayoutKelCover::insertCover() {
    if (held_.empty())
        return true;
    cmnRef<xpsPage> front = xpsTakeSide(held_, false);
    cmnRef<xpsPage> back = held_.empty() ? nullptr : xpsTakeSide(held_, false);
    const cmnRef<ptTicket> ticket = xpsSheetTickets(setting_.media()).get(*front);
    const cmnVec2 size = front->mediaSize(ticket.get(), false);

    if (setting_.code() == ptCoverBlank)
        return mark_ == xpsPageFrontCover
                   ? passBlankSheet(size, *ticket, mark_) && pass(std::move(front))
                   : pass(std::move(front)) && passBlankSheet(size, *ticket, mark_);
    if (!document_.duplex)
        return passSide(std::move(front), ticket.get()) && (!back || pass(std::move(back)));

    cmnRef<ptTicket> behind = backTicket(ticket.get());
    if (back) {
        // The second page comes under the first one's ticket, but still lies its own way.
        const uint32_t orientation = back->orientation(ticketOf(*back).get());
        back->setTicket(behind.get());
        if (back->orientation(ticketOf(*back).get()) != orientation)
            behind = xpsTicketCache().get(behind.get(), document_.package, [&](ptTicket& own) {
                return own.pageOrientationSet(orientation);
            });
    } else {
        back = createBlank(size, nullptr);
    }
    if (setting_.code() == ptCoverPrintBack)
        std::swap(front, back);
    return passSide(std::move(front), ticket.get()) && passSide(std::move(back), behind.get());
}

bool xpsLayoutKelCover::passSide(cmnRef<xpsPage> side, ptTicket* ticket) {
    side->setTicket(ticket);
    side->set(mark_);
    side->set(xpsPageSingleSide, false);
    return pass(std::move(side));
}

bool xpsLayoutKelCoverFront::page(cmnRef<xpsPage> page) {
    if (made_)
        return pass(std::move(page));
    held_.push_back(std::move(page));
    made_ = setting_.code() != ptCoverPrintBoth || held_.size() == 2;
    return !made_ || insertCover();
}

bool xpsLayoutKelCoverFront::flush() {
    return insertCover() && xpsLayout::flush();
}

bool xpsLayoutKelCoverBack::page(cmnRef<xpsPage> page) {
    const uint32_t option = setting_.code();
    const bool holdsTwo =
        option == ptCoverPrintBoth || (document_.duplex && option != ptCoverBlank);
    held_.push_back(std::move(page));
    return held_.size() <= (holdsTwo ? 2u : 1u) || pass(xpsTakeSide(held_, false));
}

bool xpsLayoutKelCoverBack::flush() {
    return (setting_.code() == ptCoverPrintBoth || keepLastPage()) && insertCover() &&
           xpsLayout::flush();
}

// Of the last two-sided sheet the cover takes one page: the front when the back is blank, else the
// back, and then the front stays behind on a sheet of its own.
bool xpsLayoutKelCoverBack::keepLastPage() {
    if (held_.size() < 2)
        return true;
    if (held_.back()->has(xpsPageBlank)) {
        held_.pop_back();
        return true;
    }
    return passWithBlankBack(xpsTakeSide(held_, false));
}
