#include "xps/layout/exceptions.h"

#include "xps/package.h"

bool xpsLayoutMediaException::page(cmnRef<xpsPage> page) {
    const ptMediaType* type = nullptr;
    const ptInputBin* bin = nullptr;
    for (const ptMediaException* entry : entriesFor(*page)) {
        const ptSheetMedia& media = entry->media();
        type = media.type ? &*media.type : type;
        bin = media.bin ? &*media.bin : bin;
    }
    if (type || bin) {
        const cmnRef<ptTicket> ticket =
            tickets_[{type, bin}].get(page->ticket(), document_.package, [&](ptTicket& own) {
                return (!type || own.pageMediaTypeSet(type)) && (!bin || own.pageInputBinSet(bin));
            });
        page->setTicket(ticket.get());
    }
    return pass(std::move(page));
}

bool xpsLayoutBlankException::page(cmnRef<xpsPage> page) {
    if (coverFront_) {
        cmnRef<xpsPage> sides[] = {std::move(coverFront_), std::move(page)};
        return surround(sides);
    }
    if (!document_.duplex || !page->has(xpsPageFrontCover))
        return surround({&page, 1});
    coverFront_ = std::move(page);
    return true;
}

bool xpsLayoutBlankException::surround(std::span<cmnRef<xpsPage>> sides) {
    std::vector<BlankSheet> behind;
    for (const cmnRef<xpsPage>& side : sides)
        for (const ptBlankException* entry : entriesFor(*side)) {
            BlankSheet blank = blankFor(*side, *entry);
            if (entry->placement() == ptAfterExceptionPages && !document_.reverse)
                behind.push_back(std::move(blank));
            else if (!passBlankSheet(blank.size, *blank.ticket))
                return false;
        }
    for (cmnRef<xpsPage>& side : sides)
        if (!pass(std::move(side)))
            return false;
    for (; !behind.empty(); behind.pop_back())
        if (!passBlankSheet(behind.back().size, *behind.back().ticket))
            return false;
    return true;
}

xpsLayoutBlankException::BlankSheet xpsLayoutBlankException::blankFor(
    const xpsPage& page, const ptBlankException& entry) {
    cmnRef<ptTicket> ticket = tickets_.try_emplace(&entry, entry.media()).first->second.get(page);
    return {page.mediaSize(ticket.get(), false), std::move(ticket)};
}
