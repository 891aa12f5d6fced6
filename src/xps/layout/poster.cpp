#include "xps/layout/poster.h"

#include "ticket/settings/poster.h"

// Sheets along one edge of the poster; 0 when the ticket asks for none that can be made.
static int32_t tilesAlong(const ptTicket* ticket) {
    const ptPagePoster* setting = ticket ? ticket->get<ptPagePoster>() : nullptr;
    for (int32_t n = 2; setting && n <= 5; ++n)
        if (n * n == setting->sheetsPerPage())
            return n;
    return 0;
}

bool xpsLayoutPoster::page(cmnRef<xpsPage> page) {
    const cmnRef<ptTicket> ticket = page->has(xpsPageBlank) ? nullptr : ticketOf(*page);
    const int32_t n = tilesAlong(ticket.get());
    if (!n)
        return pass(std::move(page));

    const cmnRect area = areaKept(*page, ticket.get());
    if (!xpsHasArea(area))
        return pass(std::move(page));
    page->setSize(page->mediaSize(ticket.get(), true));
    page->set(xpsPageFitted);
    const auto factor = static_cast<float>(n);
    const auto shift = [factor](float edge, int32_t tilesBefore, float step) {
        return edge - factor * edge - static_cast<float>(tilesBefore) * step;
    };
    for (int32_t i = 0; i < n * n; ++i) {
        cmnRef<xpsPage> tile =
            i + 1 < n * n ? cmnRef<xpsPage>::share(page->clone()) : std::move(page);
        tile->contentsWrap({factor, 0, 0, factor, shift(area.x0, i % n, cmnRectWidth(area)),
                            shift(area.y0, i / n, cmnRectHeight(area))},
                           &area);
        if (!pass(std::move(tile)))
            return false;
    }
    return true;
}
