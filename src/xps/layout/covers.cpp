// A cover is one sheet. It carries one page of the document on its front or on its back, two, or
// none. Where the document is printed on one side only, so is the cover, and a second page stays an
// ordinary one.
#include "xps/layout/covers.h"

#include "ticket/settings/covers.h"
#include "xps/package.h"

bool xpsLayoutKelCover::passCover(xpsSheet sheet) {
    const cmnRef<ptTicket> ticket = xpsSheetTickets(setting_.media()).get(*sheet.front);
    if (sheet.back) {
        // The second page comes under the first one's ticket, but still lies its own way.
        xpsPage& back = *sheet.back;
        const uint32_t orientation = back.orientation(ticketOf(back).get());
        back.setTicket(ticket.get());
        if (back.orientation(ticketOf(back).get()) != orientation)
            back.setTicket(xpsTicketCache()
                               .get(ticket.get(), document_.package,
                                    [orientation](ptTicket& own) {
                                        return own.pageOrientationSet(orientation);
                                    })
                               .get());
    }
    sheet.front->setTicket(ticket.get());
    if (document_.duplex && !sheet.back) {
        sheet.back = createBlankBack(*sheet.front);
        if (setting_.code() == ptCoverPrintBack)
            std::swap(sheet.front, sheet.back);
    }
    sheet.front->set(mark_);
    if (sheet.back)
        sheet.back->set(mark_);
    return pass(std::move(sheet));
}

xpsSheet xpsLayoutKelCover::createBlankCover(const xpsPage& page) const {
    return createBlankSheet(page, *xpsSheetTickets(setting_.media()).get(page), mark_);
}

bool xpsLayoutKelCoverFront::sheet(xpsSheet sheet) {
    if (made_)
        return pass(std::move(sheet));
    if (document_.duplex && setting_.code() == ptCoverPrintBoth && !sheet.back) {
        if (!first_) {
            first_ = std::move(sheet.front);
            return true;
        }
        sheet = {std::move(first_), std::move(sheet.front)};
    }
    made_ = true;
    return setting_.code() == ptCoverBlank
               ? pass(createBlankCover(*sheet.front)) && pass(std::move(sheet))
               : passCover(std::move(sheet));
}

bool xpsLayoutKelCoverFront::flush() {
    return (!first_ || passCover({std::move(first_), nullptr})) && xpsLayout::flush();
}

// The cover is the last sheet with a page, or a blank one behind all. In a one-sided document two
// pages are held for both of its sides; the second one stays an ordinary page.
bool xpsLayoutKelCoverBack::sheet(xpsSheet sheet) {
    candidates_ += mayBeCover(sheet);
    held_.push_back(std::move(sheet));
    const size_t pages = !document_.duplex && setting_.code() == ptCoverPrintBoth ? 2 : 1;
    while (candidates_ > pages || (candidates_ && !mayBeCover(held_.front()))) {
        candidates_ -= mayBeCover(held_.front());
        if (!pass(takeHeld()))
            return false;
    }
    return true;
}

bool xpsLayoutKelCoverBack::mayBeCover(const xpsSheet& sheet) const {
    return setting_.code() == ptCoverBlank || !sheet.front->has(xpsPageBlank) ||
           (sheet.back && !sheet.back->has(xpsPageBlank));
}

xpsSheet xpsLayoutKelCoverBack::takeHeld() {
    xpsSheet sheet = std::move(held_.front());
    held_.pop_front();
    return sheet;
}

bool xpsLayoutKelCoverBack::flush() {
    if (!held_.empty() && !passLast(takeHeld()))
        return false;
    while (!held_.empty())
        if (!pass(takeHeld()))
            return false;
    return xpsLayout::flush();
}

bool xpsLayoutKelCoverBack::passLast(xpsSheet last) {
    if (setting_.code() == ptCoverBlank) {
        xpsSheet cover = createBlankCover(last.back ? *last.back : *last.front);
        return pass(std::move(last)) && pass(std::move(cover));
    }
    // For one page the cover takes the front when the back is blank, else the back, and then the
    // front stays behind on a sheet of its own.
    if (last.back && setting_.code() != ptCoverPrintBoth && !document_.booklet) {
        cmnRef<xpsPage> back = std::move(last.back);
        if (!back->has(xpsPageBlank)) {
            if (!passAlone(std::move(last.front)))
                return false;
            last.front = std::move(back);
        }
    }
    return passCover(std::move(last));
}
