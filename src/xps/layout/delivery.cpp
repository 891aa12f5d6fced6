#include "xps/layout/delivery.h"

#include <algorithm>

#include "bitmap/consumer.h"

bool xpsPackage::PageLoad::page(cmnRef<xpsPage> page) {
    const xpsPackage& package = document_.package;
    return page->load() &&
           (package.errors ? package.errors->attach(*page) : page->xamlLoad(true)) &&
           !package.cancelled() && pass(std::move(page));
}

bool xpsPackage::PageSmartCollate::page(cmnRef<xpsPage> page) {
    if (passed_)
        return pass(std::move(page));
    if (!front_) {
        front_ = std::move(page);
        return true;
    }
    const cmnRef<ptTicket> ticket = ticketOf(*page);
    if (!back_ && ticket && ticket->duplexGet() && !xpsStartsSheet(*page, ticket.get())) {
        back_ = std::move(page);
        return true;
    }
    passed_ = true;
    return passSheet() && pass(std::move(page));
}

bool xpsPackage::PageSmartCollate::flush() {
    if (front_) {
        document_.collationDone = true;
        if (!passSheet())
            return false;
    }
    return xpsLayout::flush();
}

bool xpsPackage::PageSmartCollate::passSheet() {
    return pass(std::move(front_)) && (!back_ || pass(std::move(back_)));
}

bool xpsPackage::PageSink::page(cmnRef<xpsPage> page) {
    if (document_.package.cancelled() || !page->load())
        return false;
    const cmnRef<ptTicket> ticket = ticketOf(*page);
    // Sides that are turned by hand come one by one.
    const bool duplex = ticket && ticket->duplexGet() && !document_.consumer.hasManualDuplex();
    if (front_) {
        if (duplex && !xpsStartsSheet(*page, ticket.get()))
            return deliver(std::move(front_), std::move(page));
        if (!flush())
            return false;
    }
    if (!duplex)
        return deliver(std::move(page), nullptr);
    front_ = std::move(page);
    return true;
}

bool xpsPackage::PageSink::flush() {
    return !front_ || deliver(std::move(front_), nullptr);
}

bool xpsPackage::PageSink::deliver(cmnRef<xpsPage> front, cmnRef<xpsPage> back) {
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
