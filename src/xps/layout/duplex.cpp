/*
 * Arranges sides for printing on both faces of the paper. Single pages are paired into sheets,
 * while sheets that already have a back go through whole. For turning by hand, sheets are split
 * again: the backs are held until the flush, and go out after all the fronts and a notice to flip
 * the stack. Where the device wants its own order, all sheets are gathered and shown to it before
 * the first one leaves.
 */
#include "xps/layout/duplex.h"

#include <algorithm>

#include "device/imo.h"
#include "xps/package.h"

bool xpsLayoutDuplex::sheet(xpsSheet sheet) {
    // A front that still waits for its back comes earlier in the document, so its sheet is
    // finished before this one passes.
    if (sheet.back)
        return passReady(pairing_.finish()) && passReady(std::move(sheet));
    // The ticket is taken in a statement of its own, because within the call the page might be
    // moved away first.
    cmnRef<ptTicket> ticket = ticketOf(*sheet.front);
    return passReady(pairing_.add(std::move(sheet.front), std::move(ticket)));
}

bool xpsLayoutDuplex::passReady(xpsSheet sheet) {
    // The pairing may return no sheet yet, and that does not count as one that has left.
    passed_ |= static_cast<bool>(sheet.front);
    return passPaired(std::move(sheet));
}

bool xpsLayoutDuplex::flush() {
    // In a stack that is turned by hand every sheet needs its back, and later stages add sheets.
    xpsDevice& device = document_.consumer.device;
    const bool inStack = (document_.backCover || document_.interleaves) && device.hasManualDuplex();
    xpsSheet last = pairing_.finish();
    // The mark is for a document whose only sheet is this last one. It has to be set before
    // passReady(), which sets passed_ and takes the sheet away.
    if (last.front && !passed_ && !inStack && device.hasCapsBit20())
        last.front->set(xpsPageSingleSide);
    return passReady(std::move(last)) && xpsLayout::flush();
}

bool xpsLayoutManualDuplex::sheet(xpsSheet sheet) {
    if (sheet.back) {
        // Both sides are needed here, so this comes before the back is moved into the list.
        matchCopies(*sheet.front, *sheet.back);
        backs_.push_back(std::move(sheet.back));
    }
    if (!document_.consumer.device.manualDuplexReverseFronts())
        return pass({std::move(sheet.front), nullptr});
    fronts_.push_back(std::move(sheet.front));
    return true;
}

// A sheet has one number of copies, that of its front.
void xpsLayoutManualDuplex::matchCopies(const xpsPage& front, xpsPage& back) {
    // A side without a ticket counts as one copy: behind a front with 3, such a back gets a ticket
    // that says 3.
    const auto copiesOf = [this](const xpsPage& side) {
        const cmnRef<ptTicket> ticket = ticketOf(side);
        return ticket ? ticket->pageCopiesGet() : 1;
    };
    const uint32_t copies = copiesOf(front);
    if (copiesOf(back) != copies)
        back.setTicket(xpsTicketCache()
                           .get(back.ticket(), document_.package,
                                [copies](ptTicket& own) { return own.pageCopiesSet(copies); })
                           .get());
}

bool xpsLayoutManualDuplex::flush() {
    // Fronts that have already left in sheet() are not in the list, and then this does nothing.
    if (!passSides(fronts_, true))
        return false;
    if (backs_.empty())
        return xpsLayout::flush();

    // Comes after the last front and before the first back; a false answer ends the job with no
    // back passed.
    if (!document_.consumer.notify(IMO_NOTIFY_DUPLEX_FLIP))
        return false;
    xpsDevice& device = document_.consumer.device;
    uint32_t bin;
    if (device.getManualDuplexBin(bin)) {
        // One cache serves all backs, as they all get the same bin.
        xpsTicketCache tickets;
        for (const cmnRef<xpsPage>& side : backs_)
            side->setTicket(tickets
                                .get(side->ticket(), document_.package,
                                     [bin](ptTicket& own) { return own.pageInputBinSetValue(bin); })
                                .get());
    }
    return passSides(backs_, device.manualDuplexReverseBacks()) && xpsLayout::flush();
}

bool xpsLayoutManualDuplex::passSides(std::vector<cmnRef<xpsPage>>& sides, bool lastFirst) {
    if (lastFirst)
        std::reverse(sides.begin(), sides.end());
    // Stops at the first side that fails. The entries are moved from, so the list serves only
    // once.
    return std::all_of(sides.begin(), sides.end(), [this](cmnRef<xpsPage>& side) {
        return pass({std::move(side), nullptr});
    });
}

bool xpsLayoutCsmSideReorder::sheet(xpsSheet sheet) {
    if (!document_.consumer.device.wantsSideOrder())
        return pass(std::move(sheet));
    sheets_.push_back(std::move(sheet));
    return true;
}

bool xpsLayoutCsmSideReorder::flush() {
    xpsDevice& device = document_.consumer.device;
    // The device is asked about the whole queue at once, hence the wait for the flush.
    if (!sheets_.empty() &&
        !device.querySideOrder(document_.package, document_.ticket.get(), sheets_))
        return false;
    for (; !sheets_.empty(); sheets_.pop_front())
        if (!pass(std::move(sheets_.front())))
            return false;
    return xpsLayout::flush();
}
