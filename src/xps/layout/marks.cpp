#include "xps/layout/marks.h"

bool xpsLayoutWatermark::page(cmnRef<xpsPage> page) {
    const cmnRef<ptTicket> ticket = page->has(xpsPageBlank) ? nullptr : ticketOf(*page);
    const ptPageWatermark* mark = ticket ? ticket->get<ptPageWatermark>() : nullptr;
    if (mark && mark->selects(page->number()))
        mark->apply(*page, ticket.get());
    return pass(std::move(page));
}

bool xpsLayoutOverlay::page(cmnRef<xpsPage> page) {
    ++count_;
    const cmnRef<ptTicket> ticket = page->has(xpsPageBlank) ? nullptr : ticketOf(*page);
    if (const ptDocumentOverlay* overlay = ticket ? ticket->get<ptDocumentOverlay>() : nullptr)
        overlay->apply(*page, count_);
    return pass(std::move(page));
}

bool xpsLayoutWatermarkException::page(cmnRef<xpsPage> page) {
    for (const ptWatermarkException* entry : entriesFor(*page))
        entry->mark().apply(*page, ticketOf(*page).get());
    return pass(std::move(page));
}

bool xpsLayoutOverlayException::page(cmnRef<xpsPage> page) {
    for (const ptOverlayException* entry : entriesFor(*page))
        entry->mark().apply(*page, page->number());
    return pass(std::move(page));
}
