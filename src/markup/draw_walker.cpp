/*
 * Builds walkers: one from its surroundings, and one for brush content, which delegates to the
 * first and so begins with fresh clips and origin.
 */
#include "markup/draw_walker.h"

xamlStDraw::xamlStDraw(pntColorMgr& colors, pntMemMgr& memory, pntOut& output,
                       const cfgBase& configuration, xpsPage* page, ptTicket* ticket)
    : pntDrawContext(colors, output, configuration),
      pntMemUser(memory),
      page(page),
      ticket(ticket),
      clips(colors.maskFormat) {}

xamlStDraw::xamlStDraw(const xamlStDraw& outer)
    : xamlStDraw(outer.colors, outer.manager, outer.output, outer.configuration, outer.page,
                 outer.ticket) {
    objectBounds = outer.objectBounds;
    // Above 0 even directly below the page.
    contentDepth = outer.contentDepth + 1;
}
