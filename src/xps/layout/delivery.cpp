/*
 * Turns pages into loaded sheets at one end of the chain and hands finished ones to the consumer
 * at the other. Loading comes first, as the orientation is settled from the size in the page's
 * markup. In between, the first sheet may be held until a second one or the flush shows how many
 * there are. That answer travels in document_.isOneSheet, which the sink reads when it splits the
 * copies between itself and the device. A false result from a stage stops the work.
 */
#include "xps/layout/delivery.h"

#include <utility>

#include "markup/elements/fixed_page.h"
#include "ticket/settings/sheet.h"
#include "xps/consumer.h"

bool xpsPackage::PageLoad::sheet(xpsSheet sheet) {
    const xpsPackage& package = document_.package;
    xpsPage& page = *sheet.front;
    // load() has to succeed before the markup is read, and orient() needs the root element.
    // Cancellation is asked last, so that one which comes during loading still stops the page.
    if (!page.load() || !(package.errors ? package.errors->attach(page) : page.xamlLoad(true)) ||
        package.cancelled())
        return false;
    if (document_.usualOrientation)
        orient(page);
    return pass(std::move(sheet));
}

void xpsPackage::PageLoad::orient(xpsPage& page) {
    const xamlFixedPage& root = *page.root();
    // A square page has no long side to turn, and an orientation in the page's own ticket outranks
    // the usual one.
    if (root.width == root.height || (page.ticket() && page.ticket()->get<ptPageOrientation>()))
        return;
    const cmnRef<ptTicket> ticket = ticketOf(page);
    const uint32_t along = page.orientationAlongSheet(ticket.get());
    // Only the parity counts: with `along` 0, a page at orientation 2 stays as it is.
    if (page.orientation(ticket.get()) % 2 == along % 2)
        return;
    // `along` picks the cache because the change depends on it: pages of both forms may share one
    // ticket. It must be 0 or 1, the size of the array.
    cmnRef<ptTicket> own = tickets_[along].get(
        page.ticket(), document_.package,
        [along](ptTicket& changed) { return changed.pageOrientationSet(along); });
    page.setTicket(own.get());
}

bool xpsPackage::PageSmartCollate::sheet(xpsSheet sheet) {
    if (passed_)
        return pass(std::move(sheet));
    // Of three sheets, the first waits here, the second releases both in order, and the third goes
    // straight through.
    if (!first_.front) {
        first_ = std::move(sheet);
        return true;
    }
    passed_ = true;
    return pass(std::move(first_)) && pass(std::move(sheet));
}

bool xpsPackage::PageSmartCollate::flush() {
    if (first_.front) {
        // Must be set before the sheet is passed, since the sink reads it while the sheet goes
        // through. An empty document holds nothing and leaves it alone.
        document_.isOneSheet = true;
        if (!pass(std::move(first_)))
            return false;
    }
    return xpsLayout::flush();
}

bool xpsPackage::PageSink::sheet(xpsSheet sheet) {
    auto& [front, back] = sheet;
    if (document_.package.cancelled() || !front->load() || (back && !back->load()))
        return false;
    const cmnRef<ptTicket> ticket = ticketOf(*front);
    const ptOwnCopies own =
        xpsOwnCopies(ticket.get(), document_.configuration, document_.consumer.device);
    // The front's ticket settles the copies for both sides.
    const xpsCopies copies =
        xpsCopiesOfSheet(ticket.get(), own, document_.copies, document_.isOneSheet);
    front->set(xpsPageHasBack, static_cast<bool>(back));
    setDeviceTicket(*front, own, copies.told);
    if (back)
        setDeviceTicket(*back, own, copies.told);
    // Each round delivers front and back together, so copies come as whole sheets. With two to
    // send, clones go first and the originals last; with none, nothing is delivered and the result
    // is still true.
    for (uint32_t left = copies.sent; left; --left)
        if (!deliverSide(front, copies.told, left == 1) ||
            (back && !deliverSide(back, copies.told, left == 1)))
            return false;
    return true;
}

// The page's own ticket as the device is to see it: it says the same as the device is told.
void xpsPackage::PageSink::setDeviceTicket(xpsPage& page, const ptOwnCopies& own, uint32_t copies) {
    cmnRef<ptTicket> ticket;
    if (page.ticket() && !(ticket = page.ticket()->filter(document_.configuration, own)))
        throw cmnException("xpsPackage::PageSink::setDeviceTicket",
                           "Failed to create a filtered ticket for page; uri: %ls", page.name());
    page.setTicket(getCopyCountTicket(std::move(ticket), copies).get());
}

cmnRef<ptTicket> xpsPackage::PageSink::getCopyCountTicket(cmnRef<ptTicket> ticket,
                                                          uint32_t copies) {
    const bool isOwn = ticket && ticket->get<ptPageCopyCount>();
    // A page ticket that is silent on copies leaves the device ticket's count in force. If that
    // says 3 and the device is told 1, the page gets a ticket that says 1.
    const ptTicket* const valid = isOwn ? ticket.get() : document_.deviceTicket.get();
    const uint32_t present = valid ? valid->pageCopiesGet() : 1;
    if (!document_.configuration.printTicketFilterEnabled() || present == copies)
        return ticket;
    // The cached tickets hold one number of copies, so another number empties the cache.
    if (std::exchange(copyTicketsAsk_, copies) != copies)
        copyTickets_ = {};
    return copyTickets_.get(ticket.get(), document_.package, [copies](ptTicket& changed) {
        if (!changed.pageCopiesSet(copies))
            throw cmnException("xpsPackage::PageSink::getCopyCountTicket",
                               "Failed to set page copy count in new ticket");
        return true;
    });
}

// Hands over a copy of the side, or at last the side itself.
bool xpsPackage::PageSink::deliverSide(cmnRef<xpsPage>& side, uint32_t copies, bool last) {
    xpsConsumer& consumer = document_.consumer;
    if (document_.package.cancelled() || !side->xamlLoad(consumer.reserved16()))
        return false;
    // The last copy gives the side away, so the caller's reference must not be used afterwards.
    return consumer.deliverPage(last ? std::move(side) : cmnRef<xpsPage>::share(side->clone()),
                                copies);
}
