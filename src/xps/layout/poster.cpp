/*
 * Splits a side into n x n enlarged tiles and sends each on as a sheet of its own. A sheet with no
 * poster on either side passes unchanged; otherwise its sides part, front first.
 */
#include "xps/layout/poster.h"

#include "ticket/settings/poster.h"

int32_t xpsLayoutPoster::tilesAlong(const xpsPage& side) const {
    const cmnRef<ptTicket> ticket = side.has(xpsPageBlank) ? nullptr : ticketOf(side);
    const ptPagePoster* setting = ticket ? ticket->get<ptPagePoster>() : nullptr;
    for (int32_t n = 2; setting && n <= 5; ++n)
        if (n * n == setting->sheetsPerPage())
            return xpsHasArea(areaKept(side, ticket.get())) ? n : 0;
    return 0;
}

bool xpsLayoutPoster::sheet(xpsSheet sheet) {
    const int32_t front = tilesAlong(*sheet.front);
    const int32_t back = sheet.back ? tilesAlong(*sheet.back) : 0;
    if (!front && !back)
        return pass(std::move(sheet));
    const auto passSide = [this](cmnRef<xpsPage> side, int32_t n) {
        if (n)
            return passTiles(std::move(side), n);
        // A missing or blank side is dropped, since it has nothing to print.
        return !side || side->has(xpsPageBlank) || passAlone(std::move(side));
    };
    return passSide(std::move(sheet.front), front) && passSide(std::move(sheet.back), back);
}

bool xpsLayoutPoster::passTiles(cmnRef<xpsPage> side, int32_t n) {
    const cmnRef<ptTicket> ticket = ticketOf(*side);
    const cmnRect area = areaKept(*side, ticket.get());
    side->setSize(side->mediaSize(ticket.get(), true));
    side->set(xpsPageFitted);
    const auto factor = static_cast<float>(n);
    // With left edge 48, width 720 and n = 2 the second tile shifts by -768: the page's middle,
    // 408, is scaled to 816 and lands on 48.
    const auto shift = [factor](float edge, int32_t tilesBefore, float step) {
        return edge - factor * edge - static_cast<float>(tilesBefore) * step;
    };
    for (int32_t i = 0; i < n * n; ++i) {
        // Wrapping changes the content, so each tile needs its own copy; the last can use the side
        // itself.
        cmnRef<xpsPage> tile =
            i + 1 < n * n ? cmnRef<xpsPage>::share(side->clone()) : std::move(side);
        tile->contentsWrap({factor, 0, 0, factor, shift(area.x0, i % n, cmnRectWidth(area)),
                            shift(area.y0, i / n, cmnRectHeight(area))},
                           &area);
        if (!passAlone(std::move(tile)))
            return false;
    }
    return true;
}
