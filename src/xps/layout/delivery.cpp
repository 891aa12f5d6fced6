#include "xps/layout/delivery.h"

#include <algorithm>

#include "bitmap/consumer.h"

bool xpsPackage::PageLoad::page(cmnRef<xpsPage> page) {
    const xpsPackage& package = document_.package;
    return page->load() &&
           (package.errors ? package.errors->attach(*page) : page->xamlLoad(true)) &&
           !package.cancelled() && pass(std::move(page));
}

bool xpsPackage::PageSmartCollate::sheet(xpsSheet sheet) {
    if (passed_)
        return passSheet(std::move(sheet));
    if (!first_.front) {
        first_ = std::move(sheet);
        return true;
    }
    passed_ = true;
    return passSheet(std::move(first_)) && passSheet(std::move(sheet));
}

bool xpsPackage::PageSmartCollate::flush() {
    if (first_.front) {
        document_.collationDone = true;
        if (!passSheet(std::move(first_)))
            return false;
    }
    return xpsLayout::flush();
}

bool xpsPackage::PageSink::sheet(xpsSheet sheet) {
    auto& [front, back] = sheet;
    if (document_.package.cancelled() || !front->load() || (back && !back->load()))
        return false;
    const cmnRef<ptTicket> ticket = ticketOf(*front);
    uint64_t copies = ticket ? ticket->pageCopiesGet() : 1;
    for (const uint32_t factor :
         {document_.uncollated, document_.collationDone ? document_.collated : 1})
        copies = std::min<uint64_t>(copies * factor, INT32_MAX);

    const bool own = document_.configuration.pageCopyCountEnabled();
    const auto device = static_cast<uint32_t>(own ? 1 : copies);
    setDeviceTicket(*front, device);
    if (back)
        setDeviceTicket(*back, device);
    for (uint64_t left = own ? copies : 1; left; --left)
        if (!deliverSide(front, left == 1) || (back && !deliverSide(back, left == 1)))
            return false;
    return true;
}

// The page's own ticket as the device is to see it, asking for that many copies.
void xpsPackage::PageSink::setDeviceTicket(xpsPage& page, uint32_t copies) {
    cmnRef<ptTicket> ticket;
    if (page.ticket() && !(ticket = page.ticket()->filter(document_.configuration)))
        throw cmnException("xpsPackage::PageSink::setDeviceTicket",
                           "Failed to create a filtered ticket for page; uri: %ls", page.name());
    page.setTicket(getCopyCountTicket(std::move(ticket), copies).get());
}

cmnRef<ptTicket> xpsPackage::PageSink::getCopyCountTicket(cmnRef<ptTicket> ticket,
                                                          uint32_t copies) {
    const uint32_t present = ticket ? ticket->pageCopiesGet() : 1;
    if (!document_.configuration.printTicketFilterEnabled() || present == copies)
        return ticket;
    return copyTickets_.get(ticket.get(), document_.package, [copies](ptTicket& changed) {
        if (!changed.pageCopiesSet(copies))
            throw cmnException("xpsPackage::PageSink::getCopyCountTicket",
                               "Failed to set page copy count in new ticket");
        return true;
    });
}

// Hands over a copy of the side, or at last the side itself.
bool xpsPackage::PageSink::deliverSide(cmnRef<xpsPage>& side, bool last) {
    xpsConsumer& consumer = document_.consumer;
    if (document_.package.cancelled() || !side->xamlLoad(consumer.reserved16()))
        return false;
    return consumer.deliverPage(last ? std::move(side) : cmnRef<xpsPage>::share(side->clone()));
}
