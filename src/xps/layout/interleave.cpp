#include "xps/layout/interleave.h"

#include "ticket/settings/interleaves.h"

// A copy keeps the size of its page.
xpsLayoutInterleave::xpsLayoutInterleave(xpsLayoutDocument& document)
    : xpsLayout(document),
      duplicates_(document.interleaves->code() == ptDuplicateInterleaves),
      tickets_(document.interleaves->media(), !duplicates_) {}

bool xpsLayoutInterleave::page(cmnRef<xpsPage> page) {
    const bool isCover = page->has(xpsPageFrontCover | xpsPageBackCover);
    if ((isCover || xpsStartsSheet(*page, page->ticket())) && !emit())
        return false;
    if (isCover)
        return pass(std::move(page));
    (front_ ? back_ : front_) = std::move(page);
    return (document_.duplex && !back_) || emit();
}

bool xpsLayoutInterleave::flush() {
    return emit() && xpsLayout::flush();
}

bool xpsLayoutInterleave::emit() {
    if (!front_)
        return true;
    const auto passSheet = [this] {
        return pass(std::move(front_)) && (!back_ || pass(std::move(back_)));
    };
    if (duplicates_)
        return passDuplicate(*front_, back_.get()) && passSheet();
    const cmnRef<ptTicket> ticket = tickets_.get(*front_);
    const cmnVec2 size = front_->mediaSize(ticket.get(), false);
    return passSheet() && passBlankSheet(size, *ticket, xpsPageInterleaf);
}

bool xpsLayoutInterleave::passDuplicate(const xpsPage& front, const xpsPage* back) {
    const auto copy = [](const xpsPage& side, const cmnRef<ptTicket>& ticket) {
        auto made = cmnRef<xpsPage>::share(side.clone());
        made->setTicket(ticket.get());
        made->set(xpsPageInterleaf);
        return made;
    };
    cmnRef<xpsPage> first = copy(front, tickets_.get(front));
    if (back)
        return pass(std::move(first)) && pass(copy(*back, backTicket(tickets_.get(*back).get())));
    // The page itself must not get on the back of its copy.
    const bool isWhole = !document_.duplex || front.has(xpsPageSingleSide);
    return isWhole ? pass(std::move(first)) : passWithBlankBack(std::move(first));
}
