#include "xps/layout/duplex.h"

#include "device/imo.h"
#include "xps/package.h"

cmnRef<xpsPage> xpsTakeSide(xpsSideQueue& sides, bool last) {
    cmnRef<xpsPage> side = std::move(last ? sides.back() : sides.front());
    if (last)
        sides.pop_back();
    else
        sides.pop_front();
    return side;
}

bool xpsLayoutDuplex::page(cmnRef<xpsPage> page) {
    cmnRef<ptTicket> ticket = ticketOf(*page);
    if (held_) {
        if (!xpsStartsSheet(*page, ticket.get()) &&
            page->sameMedia(ticket.get(), heldSize_, heldTicket_.get())) {
            passed_ = true;
            return pass(std::move(held_)) && pass(std::move(page));
        }
        if (!flushHeld())
            return false;
    }
    heldSize_ = page->mediaSize(ticket.get(), false);
    heldTicket_ = std::move(ticket);
    held_ = std::move(page);
    return true;
}

bool xpsLayoutDuplex::flush() {
    // In a stack that is turned by hand every sheet needs its back, and later stages add sheets.
    xpsConsumer& consumer = document_.consumer;
    const bool inStack =
        (document_.backCover || document_.interleaves) && consumer.hasManualDuplex();
    if (held_ && !passed_ && !inStack && consumer.hasCapsBit20()) {
        held_->set(xpsPageSingleSide);
        if (!pass(std::move(held_)))
            return false;
    }
    return (!held_ || flushHeld()) && xpsLayout::flush();
}

bool xpsLayoutDuplex::flushHeld() {
    passed_ = true;
    return passWithBlankBack(std::move(held_));
}

bool xpsLayoutManualDuplex::page(cmnRef<xpsPage> page) {
    const bool isBack = isBack_;
    isBack_ = !isBack_;
    if (!isBack && !document_.consumer.manualDuplexReverseFronts())
        return pass(std::move(page));
    (isBack ? backs_ : fronts_).push_back(std::move(page));
    return true;
}

bool xpsLayoutManualDuplex::flush() {
    while (!fronts_.empty())
        if (!pass(xpsTakeSide(fronts_, true)))
            return false;
    if (backs_.empty())
        return xpsLayout::flush();

    xpsConsumer& consumer = document_.consumer;
    if (!consumer.notify(IMO_NOTIFY_DUPLEX_FLIP))
        return false;
    const bool reverse = consumer.manualDuplexReverseBacks();
    while (!backs_.empty()) {
        cmnRef<xpsPage> side = xpsTakeSide(backs_, reverse);
        uint32_t bin;
        if (consumer.getManualDuplexBin(bin))
            side->setTicket(
                binTickets_
                    .get(side->ticket(), document_.package,
                         [bin](ptTicket& ticket) { return ticket.pageInputBinSetValue(bin); })
                    .get());
        if (!pass(std::move(side)))
            return false;
    }
    return xpsLayout::flush();
}

bool xpsLayoutCsmSideReorder::page(cmnRef<xpsPage> page) {
    if (!document_.consumer.wantsSideOrder())
        return pass(std::move(page));
    sides_.push_back(std::move(page));
    return true;
}

bool xpsLayoutCsmSideReorder::flush() {
    if (!sides_.empty() &&
        !document_.consumer.querySideOrder(document_.package, document_.ticket.get(), sides_))
        return false;
    while (!sides_.empty())
        if (!pass(xpsTakeSide(sides_, false)))
            return false;
    return xpsLayout::flush();
}
