/*
 * Applies page exceptions to sides on their way through, either by changing their tickets or by
 * putting blank sheets around them. The entries that match a page are looked up by its number, and
 * the tickets made for them are cached for later pages.
 */
#include "xps/layout/exceptions.h"

#include <algorithm>

#include "xps/package.h"

void xpsLayoutMediaException::change(xpsPage& side) {
    const ptMediaType* type = nullptr;
    const ptInputBin* bin = nullptr;
    // Type and bin are settled apart: if the first entry gives both and the second only a type,
    // the second's type goes with the first's bin.
    for (const ptMediaException* entry : entriesFor(side)) {
        const ptSheetMedia& media = entry->media();
        type = media.type ? &*media.type : type;
        bin = media.bin ? &*media.bin : bin;
    }
    if (type || bin) {
        const cmnRef<ptTicket> ticket =
            tickets_[{type, bin}].get(side.ticket(), document_.package, [&](ptTicket& own) {
                return (!type || own.pageMediaTypeSet(type)) && (!bin || own.pageInputBinSet(bin));
            });
        side.setTicket(ticket.get());
    }
}

bool xpsLayoutBlankException::sheet(xpsSheet sheet) {
    // Passed backwards at the end: of entries 1 and 2, the sheet of 2 comes first and so lies
    // nearer to the page. In a reversed document these sheets go ahead instead.
    std::vector<xpsSheet> behind;
    for (const cmnRef<xpsPage>& side : {sheet.front, sheet.back}) {
        if (!side)
            continue;
        for (const ptBlankException* entry : entriesFor(*side)) {
            xpsSheetTickets& tickets = tickets_.try_emplace(entry, entry->media()).first->second;
            xpsSheet blank = createBlankSheet(*side, *tickets.get(*side));
            if (entry->placement() == ptAfterExceptionPages && !document_.reverse)
                behind.push_back(std::move(blank));
            else if (!pass(std::move(blank)))
                return false;
        }
    }
    if (!pass(std::move(sheet)))
        return false;
    return std::all_of(behind.rbegin(), behind.rend(),
                       [this](xpsSheet& blank) { return pass(std::move(blank)); });
}
